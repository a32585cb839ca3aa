// AES-256 in the modes that the system uses, digests, random bytes and base64. Sealing data goes
// through fs/common/security.h, which draws the initialisation vectors.
//
// Keys are 32 bytes, vectors and counter blocks 16. Functions return 0 or an errno: EINVAL for
// sizes that don't fit, EIO when the cipher library fails or data was changed. After a failure the
// output holds nothing to be trusted. Capacities that are passed by pointer become the length.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

constexpr uint32_t kAesKeyLen = 32;
constexpr uint32_t kIvLen = 16;
constexpr uint32_t kTagLen = 16;

// GCM. The output is the vector, the ciphertext and the tag. Each thread keeps its cipher contexts
// and the key that it used last, so sealing one message after another with the same key costs no
// set-up.
int gcmEncrypt(const uint8_t* plain, uint32_t len, const uint8_t* key, const uint8_t* iv,
               uint8_t* out, uint32_t* outLen);
int gcmDecrypt(const uint8_t* sealed, uint32_t len, const uint8_t* key, uint8_t* out,
               uint32_t* outLen);
// The same over vectors, from their start, with less than 2 GiB in all.
int gcmEncrypt(const iovec* in, int numIn, const uint8_t* key, const uint8_t* iv, const iovec* out,
               int numOut, uint32_t* outLen);
int gcmDecrypt(const iovec* in, int numIn, const uint8_t* key, const iovec* out, int numOut,
               uint32_t* outLen);

// Only GCM's ciphertext. Doing it twice gives the plain text back: it is a key stream.
int LPEncrypt(const uint8_t* in, uint32_t len, const uint8_t* key, const uint8_t* iv, uint8_t* out,
              uint32_t capacity);
inline int LPDecrypt(const uint8_t* in, uint32_t len, const uint8_t* key, const uint8_t* iv,
                     uint8_t* out, uint32_t capacity) {
  return LPEncrypt(in, len, key, iv, out, capacity);
}

// Counter mode; `counter` is the first block.
int FPEncrypt(const uint8_t* in, uint32_t len, const uint8_t* key, const uint8_t* counter,
              uint8_t* out, uint32_t capacity);
inline int FPDecrypt(const uint8_t* in, uint32_t len, const uint8_t* key, const uint8_t* counter,
                     uint8_t* out, uint32_t capacity) {
  return FPEncrypt(in, len, key, counter, out, capacity);
}

// Takes at least 16 bytes. The cipher library knows the two keys as `keyT` followed by `keyC`.
int XTSEncrypt(const uint8_t* in, uint32_t len, const uint8_t* keyC, const uint8_t* keyT,
               const uint8_t* tweak, uint8_t* out, uint32_t capacity);
int XTSDecrypt(const uint8_t* in, uint32_t len, const uint8_t* keyC, const uint8_t* keyT,
               const uint8_t* tweak, uint8_t* out, uint32_t capacity);

// Random bytes from the cipher library, or from the kernel when that fails.
int generateRandom(uint8_t* buf, size_t len);
int sha256(const uint8_t* in, size_t len, uint8_t* digest);

// RFC 4648, one line, padded; without a NUL at the end.
constexpr uint32_t getEncodedLength(uint32_t len) { return (len + 2) / 3 * 4; }
uint32_t getDecodedLength(const uint8_t* text, uint32_t len);
int encodeBase64(const uint8_t* in, uint32_t len, uint8_t* text, uint32_t* textLen);
int decodeBase64(const uint8_t* text, uint32_t len, uint8_t* out, uint32_t* outLen);

// Sum of the lengths; EINVAL for a vector without memory.
int findTotalLengthIov(const iovec* iov, int num, size_t* total);

}  // namespace vexa::fs
