#include "fs/common/ossl_dyn.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <dlfcn.h>
#include <openssl/aes.h>
#include <openssl/bio.h>
#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/engine.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/objects.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/sha.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <atomic>
#include <cstdio>

#include "fs/common/libutils.h"

// Names of older versions, which the headers turn into others or don't have any more.
#undef EVP_MD_CTX_create
#undef EVP_MD_CTX_destroy
#undef EVP_MD_CTX_init
#undef SSL_library_init
extern "C" {
int EVP_MD_CTX_cleanup(EVP_MD_CTX* ctx);
EVP_MD_CTX* EVP_MD_CTX_create(void);
void EVP_MD_CTX_destroy(EVP_MD_CTX* ctx);
void EVP_MD_CTX_init(EVP_MD_CTX* ctx);
void HMAC_CTX_cleanup(HMAC_CTX* ctx);
void HMAC_CTX_init(HMAC_CTX* ctx);
int SSL_library_init(void);
const SSL_METHOD* TLSv1_2_client_method(void);
}

namespace vexa::fs {

namespace {

enum Function {
#define LIBSSL(result, name, failure, params, args) k_##name,
#define CRYPTO LIBSSL
#include "fs/common/ossl_functions.inc"
#undef CRYPTO
#undef LIBSSL
  kNumFunctions
};

enum Library { kSsl, kCrypto };

constexpr struct {
  const char* name;
  Library library;
} kFunctions[] = {
#define LIBSSL(result, name, failure, params, args) {#name, kSsl},
#define CRYPTO(result, name, failure, params, args) {#name, kCrypto},
#include "fs/common/ossl_functions.inc"
#undef CRYPTO
#undef LIBSSL
};

// The version with which this library was built comes first.
#if OPENSSL_VERSION_MAJOR == 3
#define CONST3 const
#define CONST4
#define FILES(name) name ".so.3", name ".so.4", name ".so"
#else
#define CONST3
#define CONST4 const
#define FILES(name) name ".so.4", name ".so.3", name ".so"
#endif
constexpr int kNumFiles = 3;
constexpr struct {
  const char* name;
  const char* files[kNumFiles];
} kLibraries[] = {{"libssl", {FILES("libssl")}}, {"libcrypto", {FILES("libcrypto")}}};

// Loading takes no lock. OpenSSL's own initialisation may call functions from here, on the thread
// that is loading it; and so may other libraries that other threads load under the dynamic loader's
// lock. If several threads load OpenSSL at the same time, all find the same addresses.
std::atomic<void*> bound[kNumFunctions];
std::atomic<bool> loaded[2];
std::atomic<int> version{0};  // which file libssl is; it needs the libcrypto of the same version
std::atomic<bool> isInitialised;

void Bind(Library library, void* handle) {
  for (int f = 0; f < kNumFunctions; ++f) {
    if (kFunctions[f].library == library) {
      // Never set back to null, because other threads may already be using the functions.
      void* address = dlsym(handle, kFunctions[f].name);
      if (address) bound[f].store(address, std::memory_order_release);
    }
  }
  // Pairs of an old and a new name for the same thing: one stands for the other.
  static constexpr Function kPairs[][2] = {{k_EVP_MD_CTX_new, k_EVP_MD_CTX_create},
                                           {k_EVP_MD_CTX_free, k_EVP_MD_CTX_destroy}};
  for (const auto& [a, b] : kPairs) {
    void* const first = bound[a];
    void* const second = bound[b];
    if (!first) bound[a] = second;
    if (!second) bound[b] = first;
  }
}

// OpenSSL would clean up when the process ends, although our threads still use it. This has to be
// prevented before its first use.
void KeepAtExit(void* handle) {
  using InitCrypto = int(uint64_t options, const OPENSSL_INIT_SETTINGS* settings);
  if (void* init = dlsym(handle, "OPENSSL_init_crypto")) {
    reinterpret_cast<InitCrypto*>(init)(OPENSSL_INIT_NO_ATEXIT, nullptr);
  }
}

// The program may use its OpenSSL before it calls this library.
__attribute__((constructor)) void KeepProgramsAtExit() {
  for (const char* file : kLibraries[kCrypto].files) {
    if (void* handle = dlopen(file, RTLD_NOW | RTLD_NOLOAD)) {
      KeepAtExit(handle);
      dlclose(handle);
    }
  }
}

bool Load(Library library, int flags, std::string* log) {
  const auto& [name, files] = kLibraries[library];
  if (loaded[library]) {
    *log += std::string(name) + " is already loaded \n";
    return true;
  }
  std::string errors;
  for (int i = library == kCrypto ? version.load() : 0; i < kNumFiles; ++i) {
    const char* const file = files[i];
    if (void* handle = dlopen(file, flags)) {
      KeepAtExit(handle);
      Bind(library, handle);
      if (library == kSsl) version = i;
      loaded[library] = true;
      *log += "Loaded " + std::string(name) + " dynamically from " + file + "\n";
      return true;
    }
    const char* error = dlerror();
    errors += error ? error : "Cannot load " + std::string(name) + ", at " + file;
    errors += "\n";
  }
  *log += errors;
  if (library == kSsl) {
    *log += "Cannot load libssl, file not found in common locations, Exiting...\n";
  }
  return false;
}

// Null when OpenSSL or the function is missing.
template <typename F>
F* Bound(Function f) {
  void* address = bound[f].load(std::memory_order_acquire);
  if (!address && !isInitialised && initOssl()) address = bound[f];
  return reinterpret_cast<F*>(address);
}

// An old and a new name for the same thing again, but with different parameters.
int InitSslOldWay() { return Bound<int()>(k_SSL_library_init) ? SSL_library_init() : -1; }
int InitSslNewWay() { return Bound<int()>(k_OPENSSL_init_ssl) ? OPENSSL_init_ssl(0, nullptr) : -1; }

}  // namespace

OsslDyn* OsslDyn::getInstance() {
  static OsslDyn instance;
  return &instance;
}

int OsslDyn::init(std::string* log) {
  if (isInitialised) {
    *log = "Dynamic Loading OpenSSL already initialised";
    return 0;
  }
  log->clear();
  bool bindDeep = HasRival();
  // libssl calls these, too, and programs may have their own.
  for (const char* name : {"MD5_Init", "SHA1_Init", "SHA512_Init"}) {
    if (dlsym(RTLD_DEFAULT, name)) bindDeep = true;
  }
  const int flags = RTLD_NOW | (bindDeep ? utils::DeepBind() : 0);
  // The dynamic loader loses memory when libssl brings libcrypto.
  for (const char* file : kLibraries[kCrypto].files) {
    if (dlopen(file, flags)) break;
  }
  if (!Load(kSsl, flags, log) || !Load(kCrypto, flags, log)) {
    *log += "Cannot Initialize OpenSSL";
    return -1;
  }
  isInitialised = true;
  return 0;
}

bool OsslDyn::HasRival() const {
  for (int f = 0; f < kNumFunctions; ++f) {
    void* const exported = dlsym(RTLD_DEFAULT, kFunctions[f].name);
    if (exported && exported != bound[f]) return true;
  }
  return false;
}

}  // namespace vexa::fs

using namespace vexa::fs;

extern "C" {

bool initOssl() {
  std::string log;
  if (OsslDyn::getInstance()->init(&log) == 0) return true;
  fprintf(stderr, "%s:%d: %s\n", __FILE__, __LINE__, log.c_str());
  return false;
}

// A version with one @ keeps programs' linkers from taking these names for their own calls.
#define CRYPTO(result, name, failure, params, args)                             \
  result name params {                                                          \
    if (auto* function = Bound<decltype(name)>(k_##name)) return function args; \
    return failure;                                                             \
  }                                                                             \
  __asm__(".symver " #name "," #name "@VEXA_OPENSSL");
#define LIBSSL CRYPTO
#include "fs/common/ossl_functions.inc"
#undef LIBSSL
#undef CRYPTO

}  // extern "C"
