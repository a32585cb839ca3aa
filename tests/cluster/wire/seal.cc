/*
 * Encrypts and authenticates byte strings with AES-256-GCM. Seal and Open each keep a Cipher per
 * thread, so that threads share no libcrypto context and need no lock. Seal takes its IV from
 * NextIv and stores it in front of the ciphertext, where Open reads it again. Errors during set-up
 * or sealing end the process, whereas input that doesn't verify makes Open return false.
 */
#include "tests/cluster/wire/seal.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <cstdlib>
#include <cstring>
#include <memory>

namespace vexa::cluster {
namespace {

constexpr int kIvSize = 16;
constexpr int kTagSize = 16;

unsigned char* Bytes(char* p) { return reinterpret_cast<unsigned char*>(p); }
const unsigned char* Bytes(const char* p) { return reinterpret_cast<const unsigned char*>(p); }

// Seals or opens for one thread. It keeps the last key, as each connection has its own thread and
// mostly uses the same key.
class Cipher {
 public:
  // The IV length is set before Start passes in a key or IV. GCM's default is 12 bytes, so without
  // this the last 4 of the 16 would be ignored.
  explicit Cipher(bool seals) : seals_(seals), context_(EVP_CIPHER_CTX_new()) {
    if (!context_ ||
        EVP_CipherInit_ex(context_.get(), EVP_aes_256_gcm(), nullptr, nullptr, nullptr, seals) !=
            1 ||
        EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_GCM_SET_IVLEN, kIvSize, nullptr) != 1) {
      abort();
    }
  }

  // Prepares for one message; null if the key is invalid.
  EVP_CIPHER_CTX* Start(std::string_view key, const char* iv) {
    if (key.size() != kKeySize) return nullptr;
    const bool known = key == key_;
    // With a null key, the context keeps the key it has and takes only the new IV. As key_ starts
    // empty and valid keys have 32 bytes, the first key always gets loaded.
    if (EVP_CipherInit_ex(context_.get(), nullptr, nullptr, known ? nullptr : Bytes(key.data()),
                          Bytes(iv), seals_) != 1) {
      abort();
    }
    if (!known) key_ = key;
    return context_.get();
  }

 private:
  struct Free {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
  };

  const bool seals_;
  const std::unique_ptr<EVP_CIPHER_CTX, Free> context_;
  std::string key_;
};

// Never gives the same IV twice: each thread starts at a random one and counts up.
void NextIv(char* iv) {
  thread_local std::string next = RandomBytes(kIvSize);
  memcpy(iv, next.data(), kIvSize);
  uint64_t count;
  // The first 8 bytes are the counter, in host byte order; the other 8 keep the thread's random
  // value.
  memcpy(&count, next.data(), sizeof(count));
  ++count;
  memcpy(next.data(), &count, sizeof(count));
}

}  // namespace

std::string RandomBytes(size_t count) {
  std::string bytes(count, '\0');
  if (RAND_bytes(Bytes(bytes.data()), static_cast<int>(count)) != 1) abort();
  return bytes;
}

void Seal(std::string_view key, std::string_view plain, std::string* out) {
  if (plain.empty()) return;
  const size_t start = out->size();
  // Resizing comes before taking pointers, as it may move the buffer. A plain text of 5 bytes adds
  // 37: IV at 0, text at 16, tag at 21.
  out->resize(start + plain.size() + kSealOverhead);
  char* const iv = out->data() + start;
  char* const text = iv + kIvSize;
  int length = 0;
  NextIv(iv);
  thread_local Cipher sealing(true);
  EVP_CIPHER_CTX* const cipher = sealing.Start(key, iv);
  // The tag can be fetched only after the final step, which completes it.
  if (!cipher ||
      EVP_CipherUpdate(cipher, Bytes(text), &length, Bytes(plain.data()),
                       static_cast<int>(plain.size())) != 1 ||
      EVP_CipherFinal_ex(cipher, Bytes(text) + length, &length) != 1 ||
      EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_GET_TAG, kTagSize, text + plain.size()) != 1) {
    abort();
  }
}

bool Open(std::string_view key, std::string_view sealed, std::string* plain) {
  plain->clear();
  if (sealed.empty()) return true;
  if (sealed.size() < kSealOverhead) return false;
  const std::string_view text = sealed.substr(kIvSize, sealed.size() - kSealOverhead);
  char* const tag = const_cast<char*>(text.data() + text.size());  // const_cast: it is only read
  plain->resize(text.size());
  int length = 0;
  thread_local Cipher opening(false);
  EVP_CIPHER_CTX* const cipher = opening.Start(key, sealed.data());
  // The final step compares the tag, so the tag has to be set before it. When this returns false,
  // `plain` may already hold unverified bytes, which callers must not use.
  return cipher &&
         EVP_CipherUpdate(cipher, Bytes(plain->data()), &length, Bytes(text.data()),
                          static_cast<int>(text.size())) == 1 &&
         EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_SET_TAG, kTagSize, tag) == 1 &&
         EVP_CipherFinal_ex(cipher, Bytes(plain->data()) + length, &length) == 1;
}

std::string Base64(std::string_view bytes) {
  // EVP_EncodeBlock also writes a terminating null, hence the extra byte; its result doesn't count
  // it. For 4 bytes, the buffer has 9 and the text ends up with 8.
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
  text.resize(
      EVP_EncodeBlock(Bytes(text.data()), Bytes(bytes.data()), static_cast<int>(bytes.size())));
  return text;
}

}  // namespace vexa::cluster
