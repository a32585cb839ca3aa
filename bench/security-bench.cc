// Sealing and opening, compared with the bare cipher library and a context that is kept.
#include <dlfcn.h>
#include <openssl/evp.h>

#include <cstdlib>
#include <vector>

#include "bench/ratio.h"
#include "fs/common/security.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {
namespace {

// Finds the function in the library itself: in this program, its name belongs to the forwarding
// function.
template <typename F>
F* Bare(const char* name, F*) {
  static void* const library =
      dlopen("libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION), RTLD_NOW);
  void* const function = library ? dlsym(library, name) : nullptr;
  if (!function) abort();
  return reinterpret_cast<F*>(function);
}
// The address only tells Bare the function's type. The pointer that is called comes from dlsym.
#define BARE(name) Bare(#name, &name)

class BareGcm {
 public:
  // The order matters: the cipher comes first, then the IV length, as GCM would otherwise take 12
  // bytes, and then the key. The key stays in the context, so Seal needn't set it up again.
  explicit BareGcm(const uint8_t* key) {
    BARE(EVP_EncryptInit_ex)(ctx_, BARE(EVP_aes_256_gcm)(), nullptr, nullptr, nullptr);
    BARE(EVP_CIPHER_CTX_ctrl)(ctx_, EVP_CTRL_GCM_SET_IVLEN, 16, nullptr);
    BARE(EVP_EncryptInit_ex)(ctx_, nullptr, nullptr, key, nullptr);
  }
  ~BareGcm() { BARE(EVP_CIPHER_CTX_free)(ctx_); }

  // Writes a 16 byte IV, the ciphertext and a 16 byte tag, so `out` needs len + 32 bytes: 132 for
  // a message of 100.
  void Seal(const uint8_t* in, int len, uint8_t* out) {
    int n;
    ++out[0];
    // Null for the cipher and the key keeps those of the constructor; only the IV is new.
    init_(ctx_, nullptr, nullptr, nullptr, out);
    update_(ctx_, out + 16, &n, in, len);
    final_(ctx_, out + 16 + len, &n);
    // The tag exists only after the final call, which adds no bytes of its own in GCM, so the tag
    // follows the ciphertext directly.
    ctrl_(ctx_, EVP_CTRL_GCM_GET_TAG, 16, out + 16 + len);
  }

 private:
  // Members are initialized before the constructor's body runs, so the context is there when the
  // body uses it.
  EVP_CIPHER_CTX* const ctx_ = BARE(EVP_CIPHER_CTX_new)();
  // Looked up once and kept, so that the timed loops don't include the search for the symbols.
  decltype(&EVP_EncryptInit_ex) init_ = BARE(EVP_EncryptInit_ex);
  decltype(&EVP_EncryptUpdate) update_ = BARE(EVP_EncryptUpdate);
  decltype(&EVP_EncryptFinal_ex) final_ = BARE(EVP_EncryptFinal_ex);
  decltype(&EVP_CIPHER_CTX_ctrl) ctrl_ = BARE(EVP_CIPHER_CTX_ctrl);
};

int Main() {
  Key key;
  Security::GenerateRandomKey(&key);
  BareGcm bare(reinterpret_cast<const uint8_t*>(key.key().data()));
  for (const int len : {100, 4096, 65536, 1 << 20}) {
    // The added 2000 holds down the rounds of short messages: 100 bytes get 31,956 rounds instead
    // of 671,088, while 1 MiB still gets 63.
    const int rounds = (64 << 20) / (len + 2000);
    const auto bytes = static_cast<size_t>(len) * static_cast<size_t>(rounds);
    std::vector<uint8_t> in(static_cast<size_t>(len), 'x'), out(in.size() + 32), opened(in.size());
    std::vector<iovec> pages, sealedPages;
    // The last page takes what is left. 65,536 bytes make eight pages here, but the sealed form is
    // 32 bytes longer and makes nine, the last of 32 bytes. The entries point into the vectors,
    // which therefore mustn't be resized.
    for (size_t at = 0; at < in.size(); at += 8192) {
      pages.push_back({&in[at], std::min<size_t>(8192, in.size() - at)});
    }
    for (size_t at = 0; at < out.size(); at += 8192) {
      sealedPages.push_back({&out[at], std::min<size_t>(8192, out.size() - at)});
    }
    const auto baseline = [&] {
      for (int i = 0; i < rounds; ++i) bare.Seal(in.data(), len, out.data());
    };
    char what[64];
    snprintf(what, sizeof(what), "seal %d bytes", len);
    bench::Compare(
        what, "bare EVP", bytes,
        [&] {
          for (int i = 0; i < rounds; ++i) {
            Security::Encrypt(&key, in.data(), len, out.data(), len + 32, nullptr);
          }
        },
        baseline);
    snprintf(what, sizeof(what), "seal %d bytes in pages", len);
    bench::Compare(
        what, "bare EVP", bytes,
        [&] {
          for (int i = 0; i < rounds; ++i) {
            Security::Encrypt(&key, pages.data(), static_cast<int>(pages.size()),
                              sealedPages.data(), static_cast<int>(sealedPages.size()), nullptr);
          }
        },
        baseline);
    // The baselines wrote to `out` as well, so it is sealed once more to give Decrypt something
    // that it can open.
    Security::Encrypt(&key, in.data(), len, out.data(), len + 32, nullptr);
    // The baseline below writes here, because `out` must stay as it is for each round of opening.
    std::vector<uint8_t> scratch(out.size());
    snprintf(what, sizeof(what), "open %d bytes", len);
    bench::Compare(
        what, "sealing with bare EVP", bytes,
        [&] {
          for (int i = 0; i < rounds; ++i) {
            if (Security::Decrypt(&key, out.data(), len + 32, opened.data(), len, nullptr)) abort();
          }
        },
        [&] {
          for (int i = 0; i < rounds; ++i) bare.Seal(in.data(), len, scratch.data());
        });
  }
  return 0;
}

}  // namespace
}  // namespace vexa::fs

int main() { return vexa::fs::Main(); }
