/*
 * Encrypts and authenticates byte strings with AES-256-GCM, and turns bytes into Base64 and hex
 * text. Seal and Open get their cipher from one helper that keeps a context per thread and
 * direction, so they need no lock. A sealed string is the IV, the ciphertext and the tag, in this
 * order, and an empty string stays empty both ways. Seal aborts the process when OpenSSL fails,
 * while Open returns false.
 */
#include "tests/cluster/seal.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <cstdlib>
#include <memory>

namespace vexa::cluster {
namespace {

constexpr int kIvSize = 16;
constexpr int kTagSize = 16;

struct FreeCipher {
  void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};

// The calling thread's cipher, set up for `key` and `iv`.
EVP_CIPHER_CTX* Cipher(std::string_view key, const char* iv, bool seal) {
  static const EVP_CIPHER* const kCipher = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
  thread_local std::unique_ptr<EVP_CIPHER_CTX, FreeCipher> contexts[2];
  // The flag is the index: opening uses slot 0, sealing slot 1.
  auto& context = contexts[seal];
  const auto* keyBytes = reinterpret_cast<const unsigned char*>(key.data());
  const auto* ivBytes = reinterpret_cast<const unsigned char*>(iv);
  bool good = key.size() == kKeySize;
  if (!context) {
    context.reset(EVP_CIPHER_CTX_new());
    // The IV length has to be set before an IV is given, because GCM takes 12 bytes by default and
    // kIvSize is 16.
    good = good &&
           EVP_CipherInit_ex(context.get(), kCipher, nullptr, nullptr, nullptr, seal) == 1 &&
           EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_IVLEN, kIvSize, nullptr) == 1;
  }
  good = good && EVP_CipherInit_ex(context.get(), nullptr, nullptr, keyBytes, ivBytes, seal) == 1;
  return good ? context.get() : nullptr;
}

unsigned char* Bytes(char* p) { return reinterpret_cast<unsigned char*>(p); }
const unsigned char* Bytes(const char* p) { return reinterpret_cast<const unsigned char*>(p); }

}  // namespace

std::string RandomBytes(size_t count) {
  std::string bytes(count, '\0');
  if (RAND_bytes(Bytes(bytes.data()), static_cast<int>(count)) != 1) abort();
  return bytes;
}

void Seal(std::string_view key, std::string_view plain, std::string* out) {
  if (plain.empty()) return;
  // What `out` already holds stays in front of the sealed bytes. `plain` must not point into
  // `out`, since the resize can move the buffer.
  const size_t start = out->size();
  out->resize(start + plain.size() + kSealOverhead);
  char* const iv = out->data() + start;
  char* const text = iv + kIvSize;
  int length = 0;
  if (RAND_bytes(Bytes(iv), kIvSize) != 1) abort();
  EVP_CIPHER_CTX* const cipher = Cipher(key, iv, true);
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
  // A copy, because the control call below takes a pointer to non-const bytes.
  std::string tag(sealed.substr(sealed.size() - kTagSize));
  plain->resize(text.size());
  int length = 0;
  EVP_CIPHER_CTX* const cipher = Cipher(key, sealed.data(), false);
  // The tag must be set before the final call, which compares it. Until that call returns 1, the
  // bytes in `plain` are unverified.
  return cipher &&
         EVP_CipherUpdate(cipher, Bytes(plain->data()), &length, Bytes(text.data()),
                          static_cast<int>(text.size())) == 1 &&
         EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_SET_TAG, kTagSize, tag.data()) == 1 &&
         EVP_CipherFinal_ex(cipher, Bytes(plain->data()) + length, &length) == 1;
}

std::string Base64(std::string_view bytes) {
  // EVP_EncodeBlock also writes a closing NUL, hence the extra byte: one byte of input needs room
  // for 5, and the resize leaves 4.
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
  text.resize(
      EVP_EncodeBlock(Bytes(text.data()), Bytes(bytes.data()), static_cast<int>(bytes.size())));
  return text;
}

std::string Hex(std::string_view bytes) {
  static constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (const char c : bytes) {
    // Without the cast, bytes from 0x80 up could give a negative index.
    text += kDigits[static_cast<uint8_t>(c) >> 4];
    text += kDigits[c & 15];
  }
  return text;
}

bool FromHex(std::string_view text, std::string* bytes) {
  const auto digit = [](char c) {
    return c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
  };
  bytes->clear();
  if (text.size() % 2 != 0) return false;
  // "4f" gives 4 and 15, so 4 << 4 | 15 = 79. Capital letters are refused, and bytes decoded
  // before a bad pair stay in `bytes`.
  for (size_t i = 0; i < text.size(); i += 2) {
    const int high = digit(text[i]), low = digit(text[i + 1]);
    if (high < 0 || low < 0) return false;
    *bytes += static_cast<char>(high << 4 | low);
  }
  return true;
}

}  // namespace vexa::cluster
