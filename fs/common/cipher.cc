/*
 * Wraps OpenSSL's AES-256 modes, SHA-256 and random bytes, and converts base64 by table. GCM calls
 * go through StartGcm, which reuses one context per thread and direction, then an update, then
 * FinishSeal or FinishOpen for the tag. The variants over vectors do the same, with two Cursors
 * that walk input and output side by side. The other modes make a fresh context for each call,
 * except LPEncrypt, which borrows the thread's sealing context. Sizes are checked before a cipher
 * is touched, because OpenSSL takes lengths as int.
 */
#include "fs/common/cipher.h"

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <openssl/sha.h>
#include <pthread.h>
#include <string.h>
#include <sys/random.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>

namespace vexa::fs {

namespace {

// ---- GCM contexts of a thread ----------------------------------------------------------------

struct GcmContext {
  EVP_CIPHER_CTX* ctx;
  uint8_t key[kAesKeyLen];
  // Set while ctx holds the key schedule for `key`.
  bool hasKey;
};
struct ThreadCiphers {
  GcmContext seal;
  GcmContext open;
  bool willBeFreed;
};

// Has no constructor or destructor, so that it works while the process or a thread is ending; at
// worst, a context isn't freed then.
thread_local ThreadCiphers threadCiphers;

// Runs when a thread ends. Either context may still be null, which EVP_CIPHER_CTX_free accepts.
// The wipe removes the keys and also resets the pointers and willBeFreed, so a cipher call made
// later in the thread's end starts afresh and registers again.
void FreeThreadCiphers(void* arg) {
  auto* ciphers = static_cast<ThreadCiphers*>(arg);
  EVP_CIPHER_CTX_free(ciphers->seal.ctx);
  EVP_CIPHER_CTX_free(ciphers->open.ctx);
  explicit_bzero(ciphers, sizeof(*ciphers));
}

void FreeAtThreadEnd(ThreadCiphers* ciphers) {
  // One key serves the whole process; each thread stores its own pointer under it, and the
  // destructor runs only for threads that stored one.
  static const pthread_key_t key = [] {
    pthread_key_t k;
    pthread_key_create(&k, FreeThreadCiphers);
    return k;
  }();
  pthread_setspecific(key, ciphers);
  ciphers->willBeFreed = true;
}

// Prepares the thread's context for a message. Null after a failure.
EVP_CIPHER_CTX* StartGcm(bool seal, const uint8_t* key, const uint8_t* iv) {
  ThreadCiphers& ciphers = threadCiphers;
  GcmContext& c = seal ? ciphers.seal : ciphers.open;
  const auto init = seal ? EVP_EncryptInit_ex : EVP_DecryptInit_ex;
  if (!c.ctx) {
    if (!ciphers.willBeFreed) FreeAtThreadEnd(&ciphers);
    c.ctx = EVP_CIPHER_CTX_new();
    if (!c.ctx) return nullptr;
    // Chooses the cipher without a key, because the vector length has to be set before a vector is
    // given: GCM's default is 12 bytes, not kIvLen.
    if (init(c.ctx, EVP_aes_256_gcm(), nullptr, nullptr, nullptr) != 1 ||
        EVP_CIPHER_CTX_ctrl(c.ctx, EVP_CTRL_GCM_SET_IVLEN, kIvLen, nullptr) != 1) {
      EVP_CIPHER_CTX_free(c.ctx);
      c.ctx = nullptr;
      return nullptr;
    }
  }
  const bool sameKey = c.hasKey && memcmp(c.key, key, kAesKeyLen) == 0;
  // Stays false if init fails, so the next call sets the key again instead of relying on a
  // half-prepared context.
  c.hasKey = false;
  // A null key keeps the key schedule in the context and changes only the vector, which is what
  // makes repeated use of a key cheap.
  if (init(c.ctx, nullptr, nullptr, sameKey ? nullptr : key, iv) != 1) return nullptr;
  if (!sameKey) memcpy(c.key, key, kAesKeyLen);
  c.hasKey = true;
  return c.ctx;
}

int FinishSeal(EVP_CIPHER_CTX* ctx, uint8_t* tag) {
  int none;
  uint8_t unused[kTagLen];
  // GCM has no padding, so this writes no bytes; it completes the tag, which can't be fetched
  // earlier.
  if (EVP_EncryptFinal_ex(ctx, unused, &none) != 1) return EIO;
  return EVP_CIPHER_CTX_ctrl(ctx, EVP_CTRL_GCM_GET_TAG, kTagLen, tag) == 1 ? 0 : EIO;
}

int FinishOpen(EVP_CIPHER_CTX* ctx, const uint8_t* tag) {
  int none;
  uint8_t unused[kTagLen];
  if (EVP_CIPHER_CTX_ctrl(ctx, EVP_CTRL_GCM_SET_TAG, kTagLen, const_cast<uint8_t*>(tag)) != 1) {
    return EIO;
  }
  // This is where the tag is compared: a message that was changed, or opened with another key,
  // ends here with EIO.
  return EVP_DecryptFinal_ex(ctx, unused, &none) == 1 ? 0 : EIO;
}

// ---- Vectors ---------------------------------------------------------------------------------

// Goes through the bytes of vectors. The caller has made sure that there are enough.
class Cursor {
 public:
  explicit Cursor(const iovec* iov) : iov_(iov) {}

  // How many contiguous bytes there are here. Only valid before the end.
  size_t Together() {
    // Steps over used-up and empty vectors. With lengths 16, 0 and 5, after 16 bytes were taken,
    // it moves to the third and returns 5. Nothing stops it at the last vector, so callers ask
    // only while bytes remain.
    for (; used_ == iov_->iov_len; used_ = 0) ++iov_;
    return iov_->iov_len - used_;
  }
  // `n` may be at most what Together returned; the position moves to the next vector only in the
  // following Together.
  uint8_t* Take(size_t n) {
    uint8_t* const data = static_cast<uint8_t*>(iov_->iov_base) + used_;
    used_ += n;
    return data;
  }

  void Write(const uint8_t* from, size_t len) {
    while (len > 0) {
      const size_t n = std::min(len, Together());
      memcpy(Take(n), from, n);
      from += n;
      len -= n;
    }
  }
  void Read(uint8_t* to, size_t len) {
    while (len > 0) {
      const size_t n = std::min(len, Together());
      memcpy(to, Take(n), n);
      to += n;
      len -= n;
    }
  }

 private:
  const iovec* iov_;
  size_t used_ = 0;
};

template <typename Update>
int Transform(Update update, EVP_CIPHER_CTX* ctx, Cursor* in, Cursor* out, size_t len) {
  while (len > 0) {
    // Input and output may be split at different places, so each step takes the longest piece that
    // is contiguous in both. Input of 10 and 6 bytes with output of 4 and 12 gives steps of 4, 6
    // and 6.
    const size_t n = std::min({len, in->Together(), out->Together()});
    int done;
    if (update(ctx, out->Take(n), &done, in->Take(n), static_cast<int>(n)) != 1) return EIO;
    len -= n;
  }
  return 0;
}

int RunCipher(const EVP_CIPHER* cipher, bool encrypt, const uint8_t* in, uint32_t len,
              const uint8_t* key, const uint8_t* iv, uint8_t* out, uint32_t capacity) {
  if (len == 0) return 0;
  if (capacity < len || len > INT_MAX) return EINVAL;
  EVP_CIPHER_CTX* ctx = EVP_CIPHER_CTX_new();
  if (!ctx) return EIO;
  const auto init = encrypt ? EVP_EncryptInit_ex : EVP_DecryptInit_ex;
  const auto update = encrypt ? EVP_EncryptUpdate : EVP_DecryptUpdate;
  int done;
  const bool ok = init(ctx, cipher, nullptr, key, iv) == 1 &&
                  update(ctx, out, &done, in, static_cast<int>(len)) == 1;
  EVP_CIPHER_CTX_free(ctx);
  return ok ? 0 : EIO;
}

int RunXts(bool encrypt, const uint8_t* in, uint32_t len, const uint8_t* keyC, const uint8_t* keyT,
           const uint8_t* tweak, uint8_t* out, uint32_t capacity) {
  uint8_t key[2 * kAesKeyLen];
  memcpy(key, keyT, kAesKeyLen);
  memcpy(key + kAesKeyLen, keyC, kAesKeyLen);
  const int err = RunCipher(EVP_aes_256_xts(), encrypt, in, len, key, tweak, out, capacity);
  // Wipes the joined copy of the keys from the stack, after failures too.
  explicit_bzero(key, sizeof(key));
  return err;
}

// Leaves room for vector and tag, so that the sealed length still fits an int and the sums below
// can't wrap.
constexpr uint32_t kMaxPlain = INT_MAX - kIvLen - kTagLen;

}  // namespace

// ---- GCM -------------------------------------------------------------------------------------

int gcmEncrypt(const uint8_t* plain, uint32_t len, const uint8_t* key, const uint8_t* iv,
               uint8_t* out, uint32_t* outLen) {
  const uint32_t capacity = *outLen;
  *outLen = 0;
  if (len == 0) return 0;
  if (len > kMaxPlain || capacity < kIvLen + len + kTagLen) return EINVAL;
  EVP_CIPHER_CTX* ctx = StartGcm(true, key, iv);
  int done;
  if (!ctx || EVP_EncryptUpdate(ctx, out + kIvLen, &done, plain, static_cast<int>(len)) != 1) {
    return EIO;
  }
  // The tag goes directly behind the ciphertext; *outLen stays 0 until everything has succeeded.
  if (int err = FinishSeal(ctx, out + kIvLen + len)) return err;
  memcpy(out, iv, kIvLen);
  *outLen = kIvLen + len + kTagLen;
  return 0;
}

int gcmDecrypt(const uint8_t* sealed, uint32_t len, const uint8_t* key, uint8_t* out,
               uint32_t* outLen) {
  const uint32_t capacity = *outLen;
  *outLen = 0;
  if (len == 0) return 0;
  // Keeps the subtraction below from wrapping. A length of 32 is valid: it holds an empty message,
  // of which only the tag is checked.
  if (len < kIvLen + kTagLen || len > INT_MAX) return EINVAL;
  const uint32_t plain = len - kIvLen - kTagLen;
  if (capacity < plain) return EINVAL;
  EVP_CIPHER_CTX* ctx = StartGcm(false, key, sealed);
  int done;
  if (!ctx || (plain > 0 &&
               EVP_DecryptUpdate(ctx, out, &done, sealed + kIvLen, static_cast<int>(plain)) != 1)) {
    return EIO;
  }
  // The plain text is already in `out` at this point, but it counts only once the tag matches.
  // Callers must not use it unless the result is 0.
  if (int err = FinishOpen(ctx, sealed + kIvLen + plain)) return err;
  *outLen = plain;
  return 0;
}

int gcmEncrypt(const iovec* in, int numIn, const uint8_t* key, const uint8_t* iv, const iovec* out,
               int numOut, uint32_t* outLen) {
  *outLen = 0;
  size_t len, capacity;
  // Unlike in the variant above, *outLen isn't read: the capacity is the sum of the output
  // vectors.
  if (findTotalLengthIov(in, numIn, &len) || findTotalLengthIov(out, numOut, &capacity)) {
    return EINVAL;
  }
  if (len == 0) return 0;
  if (len > kMaxPlain || capacity < kIvLen + len + kTagLen) return EINVAL;
  EVP_CIPHER_CTX* ctx = StartGcm(true, key, iv);
  if (!ctx) return EIO;
  Cursor from(in), to(out);
  to.Write(iv, kIvLen);
  if (int err = Transform(EVP_EncryptUpdate, ctx, &from, &to, len)) return err;
  uint8_t tag[kTagLen];
  if (int err = FinishSeal(ctx, tag)) return err;
  to.Write(tag, kTagLen);
  *outLen = static_cast<uint32_t>(kIvLen + len + kTagLen);
  return 0;
}

int gcmDecrypt(const iovec* in, int numIn, const uint8_t* key, const iovec* out, int numOut,
               uint32_t* outLen) {
  *outLen = 0;
  size_t len, capacity;
  if (findTotalLengthIov(in, numIn, &len) || findTotalLengthIov(out, numOut, &capacity)) {
    return EINVAL;
  }
  if (len == 0) return 0;
  if (len < kIvLen + kTagLen || len > INT_MAX) return EINVAL;
  const size_t plain = len - kIvLen - kTagLen;
  if (capacity < plain) return EINVAL;
  Cursor from(in), to(out);
  uint8_t iv[kIvLen], tag[kTagLen];
  // Vector and tag may be spread over several pieces, so they are collected in local arrays. The
  // order of reads follows the layout: vector, ciphertext, tag.
  from.Read(iv, kIvLen);
  EVP_CIPHER_CTX* ctx = StartGcm(false, key, iv);
  if (!ctx) return EIO;
  if (int err = Transform(EVP_DecryptUpdate, ctx, &from, &to, plain)) return err;
  from.Read(tag, kTagLen);
  if (int err = FinishOpen(ctx, tag)) return err;
  *outLen = static_cast<uint32_t>(plain);
  return 0;
}

// ---- Other modes -----------------------------------------------------------------------------

int LPEncrypt(const uint8_t* in, uint32_t len, const uint8_t* key, const uint8_t* iv, uint8_t* out,
              uint32_t capacity) {
  if (len == 0) return 0;
  if (capacity < len || len > INT_MAX) return EINVAL;
  // Seals without fetching a tag, so changed data goes unnoticed. LPDecrypt comes here as well,
  // hence the sealing context for both directions. The unfinished message does no harm to the next
  // one, since StartGcm sets a new vector.
  EVP_CIPHER_CTX* ctx = StartGcm(true, key, iv);
  int done;
  return ctx && EVP_EncryptUpdate(ctx, out, &done, in, static_cast<int>(len)) == 1 ? 0 : EIO;
}

int FPEncrypt(const uint8_t* in, uint32_t len, const uint8_t* key, const uint8_t* counter,
              uint8_t* out, uint32_t capacity) {
  return RunCipher(EVP_aes_256_ctr(), true, in, len, key, counter, out, capacity);
}

int XTSEncrypt(const uint8_t* in, uint32_t len, const uint8_t* keyC, const uint8_t* keyT,
               const uint8_t* tweak, uint8_t* out, uint32_t capacity) {
  return RunXts(true, in, len, keyC, keyT, tweak, out, capacity);
}

int XTSDecrypt(const uint8_t* in, uint32_t len, const uint8_t* keyC, const uint8_t* keyT,
               const uint8_t* tweak, uint8_t* out, uint32_t capacity) {
  return RunXts(false, in, len, keyC, keyT, tweak, out, capacity);
}

// ---- Random bytes, digests -------------------------------------------------------------------

int generateRandom(uint8_t* buf, size_t len) {
  if (len == 0) return 0;
  // RAND_bytes takes an int, so longer requests go straight to the kernel.
  if (len <= INT_MAX && RAND_bytes(buf, static_cast<int>(len)) == 1) return 0;
  while (len > 0) {
    // May return fewer bytes than asked for, or be interrupted by a signal; the loop goes on with
    // the rest.
    const ssize_t n = getrandom(buf, len, 0);
    if (n < 0 && errno != EINTR) return EIO;
    if (n > 0) {
      buf += n;
      len -= static_cast<size_t>(n);
    }
  }
  return 0;
}

int sha256(const uint8_t* in, size_t len, uint8_t* digest) {
  return SHA256(in, len, digest) ? 0 : EIO;
}

// ---- Base64 ----------------------------------------------------------------------------------

namespace {

constexpr char kBase64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto kBase64Values = [] {
  std::array<int8_t, 256> values;
  // Characters outside the alphabet, '=' among them, keep -1.
  values.fill(-1);
  for (int8_t i = 0; i < 64; ++i) values[static_cast<uint8_t>(kBase64[i])] = i;
  return values;
}();

}  // namespace

uint32_t getDecodedLength(const uint8_t* text, uint32_t len) {
  const uint32_t full = len / 4 * 3;
  // `full` is 0 for fewer than 4 characters, which keeps both looks at the end inside the text.
  // Eight characters ending in "==" give 6 - 2 = 4 bytes.
  if (full == 0 || text[len - 1] != '=') return full;
  return full - (text[len - 2] == '=' ? 2 : 1);
}

int encodeBase64(const uint8_t* in, uint32_t len, uint8_t* text, uint32_t* textLen) {
  if (*textLen < getEncodedLength(len)) return EINVAL;
  *textLen = getEncodedLength(len);
  const auto put = [](uint32_t bits, uint8_t* four) {
    for (int i = 0; i < 4; ++i) four[i] = static_cast<uint8_t>(kBase64[bits >> (18 - 6 * i) & 63]);
  };
  for (; len >= 3; in += 3, text += 4, len -= 3) put(in[0] << 16 | in[1] << 8 | in[2], text);
  if (len == 0) return 0;
  // Missing bytes count as zero, and the characters that stand for them are then replaced by '='.
  // The single byte 0x4D becomes 0x4D0000, whose groups 19 and 16 give "TQ==".
  put(in[0] << 16 | (len == 2 ? in[1] << 8 : 0), text);
  text[3] = '=';
  if (len == 1) text[2] = '=';
  return 0;
}

int decodeBase64(const uint8_t* text, uint32_t len, uint8_t* out, uint32_t* outLen) {
  const uint32_t size = getDecodedLength(text, len);
  if (*outLen < size) return EINVAL;
  *outLen = 0;
  if (len % 4 != 0) return EIO;
  for (uint32_t done = 0; done < size; done += 3, text += 4) {
    const uint32_t n = std::min(size - done, 3u);
    uint32_t bits = 0;
    // n bytes need n + 1 characters, so the padding is never looked up: "TQ==" reads two
    // characters for one byte. A '=' anywhere earlier is an error.
    for (uint32_t i = 0; i <= n; ++i) {
      const int value = kBase64Values[text[i]];
      if (value < 0) return EIO;
      bits |= static_cast<uint32_t>(value) << (18 - 6 * i);
    }
    for (uint32_t i = 0; i < n; ++i) out[done + i] = static_cast<uint8_t>(bits >> (16 - 8 * i));
  }
  *outLen = size;
  return 0;
}

int findTotalLengthIov(const iovec* iov, int num, size_t* total) {
  *total = 0;
  for (int i = 0; i < num; ++i) {
    // Applies to vectors of length 0 too.
    if (!iov[i].iov_base) return EINVAL;
    *total += iov[i].iov_len;
  }
  return 0;
}

}  // namespace vexa::fs
