#include "fs/common/ossl_dyn.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <openssl/sha.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "fs/common/cipher.h"
#include "tests/support/tempdir.h"

#undef EVP_MD_CTX_create
#undef SSL_library_init
extern "C" EVP_MD_CTX* EVP_MD_CTX_create(void);
extern "C" int SSL_library_init(void);

// Of the files that the library loads first.
#define VERSION ".so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION)

namespace vexa::fs {
namespace {

// Runs one test of this program again in a separate process, which loads the libraries in the
// folder `libraries` instead of the system's.
int RunAlone(const std::string& test, const std::string& libraries) {
  const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  return system(("env -u GTEST_OUTPUT ALONE=1 LD_LIBRARY_PATH=" + libraries + " '" + self +
                 "' --gtest_filter=" + test + " >&2")
                    .c_str());
}
bool Alone() { return getenv("ALONE"); }

TEST(OsslDynTest, FirstUseByManyThreads) {
  if (!Alone()) {
    EXPECT_EQ(RunAlone("OsslDynTest.FirstUseByManyThreads", ""), 0);
    return;
  }
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      uint8_t digest[32] = {};
      EXPECT_EQ(sha256(digest, 3, digest), 0);
      EXPECT_EQ(digest[0], 0x70);  // the digest of three zero bytes
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::string log;
  EXPECT_EQ(OsslDyn::getInstance()->init(&log), 0);
  EXPECT_EQ(log, "Dynamic Loading OpenSSL already initialised");
}

// Like a program that is linked to OpenSSL: it is there before the library starts.
__attribute__((constructor(101))) void LoadProgramsOpenSsl() {
  if (getenv("LINKED")) dlopen("libcrypto" VERSION, RTLD_NOW);
}

// Threads that aren't stopped use it until the process ends.
TEST(OsslDynTest, WorksWhileTheProcessEnds) {
  if (!Alone()) {
    EXPECT_EQ(RunAlone("OsslDynTest.WorksWhileTheProcessEnds", ""), 0);
    setenv("LINKED", "1", 1);
    EXPECT_EQ(RunAlone("OsslDynTest.WorksWhileTheProcessEnds", ""), 0);
    unsetenv("LINKED");
    return;
  }
  uint8_t digest[32] = {};
  atexit([] {  // runs after OpenSSL's own exit handler
    uint8_t late[32] = {};
    _exit(sha256(late, 1, late) == 0 ? 0 : 1);
  });
  // Such a program may use it first.
  if (void* program = dlopen("libcrypto" VERSION, RTLD_NOW | RTLD_NOLOAD)) {
    reinterpret_cast<decltype(&SHA256)>(dlsym(program, "SHA256"))(digest, 1, digest);
  }
  EXPECT_EQ(sha256(digest, 1, digest), 0);
}

// With a program's own TLS, libssl and libcrypto call each other through the functions here.
TEST(OsslDynTest, TheLibrariesWorkTogether) {
  SSL_CTX* tls = SSL_CTX_new(TLS_client_method());
  ASSERT_TRUE(tls);
  SSL_CTX_free(tls);
}

// A small OpenSSL with old function names. While it is loaded, it calls functions of this program.
TEST(OsslDynTest, OldNamesAndMissingFunctions) {
  if (!Alone()) {
    const std::string dir = test::MakeTempDir();
    std::ofstream(dir + "/crypto.c") << "void* EVP_MD_CTX_create(void) { return (void*)7; }\n";
    std::ofstream(dir + "/ssl.c")
        << "#include <stdlib.h>\n"
           "static void* made;\n"
           "__attribute__((constructor)) static void Start(void) {\n"
           "  const unsigned long make = strtoul(getenv(\"MAKE\"), 0, 10);\n"
           "  made = ((void* (*)(void))make)();\n"
           "}\n"
           "int SSL_library_init(void) { return made ? 11 : 0; }\n";
    for (const std::string lib : {"crypto", "ssl"}) {
      const std::string file = dir + "/lib" + lib + VERSION;
      ASSERT_EQ(system(("cc -shared -fPIC -o " + file + " " + dir + "/" + lib + ".c").c_str()), 0);
    }
    EXPECT_EQ(RunAlone("OsslDynTest.OldNamesAndMissingFunctions", dir), 0);
    return;
  }
  setenv("MAKE", std::to_string(reinterpret_cast<uintptr_t>(&EVP_MD_CTX_new)).c_str(), 1);
  EXPECT_EQ(reinterpret_cast<intptr_t>(EVP_MD_CTX_new()), 7);
  EXPECT_EQ(reinterpret_cast<intptr_t>(EVP_MD_CTX_create()), 7);
  EXPECT_EQ(OPENSSL_init_ssl(0, nullptr), 11);
  EXPECT_EQ(SSL_library_init(), 11);
  uint8_t bytes[32] = {}, none[32] = {};
  EXPECT_EQ(RAND_bytes(bytes, 32), -1);
  EXPECT_EQ(EVP_sha256(), nullptr);
  EXPECT_EQ(sha256(bytes, 1, bytes), EIO);
  // Random numbers come from the kernel instead.
  EXPECT_EQ(generateRandom(bytes, 32), 0);
  EXPECT_NE(memcmp(bytes, none, 32), 0);
}

}  // namespace
}  // namespace vexa::fs
