/* A program whose functions have the same names as some that the library uses: here those of its
 * own OpenSSL, as if that were linked statically. Neither the library nor the OpenSSL that it
 * loads, which may be another version, may call them. */
#define _GNU_SOURCE
#include <dlfcn.h>

#include "hdfs.h"
#include "tests/support/c_test.h"

static int calls;

int RAND_bytes(unsigned char* bytes, int count);
int RAND_bytes(unsigned char* bytes, int count) {
  (void)bytes;
  (void)count;
  ++calls;
  return 0;
}

const void* EVP_aes_256_gcm(void);
const void* EVP_aes_256_gcm(void) {
  ++calls;
  return NULL;
}

/* This one is exported, so that OpenSSL would find it. With sanitizers, it does. */
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
int OPENSSL_init_crypto(unsigned long options, const void* settings);
int OPENSSL_init_crypto(unsigned long options, const void* settings) {
  (void)options;
  (void)settings;
  ++calls;
  return 0;
}
#endif

/* A reference without a symbol version must not lead to the library's function. */
void RAND_seed(const void* bytes, int count) __attribute__((weak));

int main(void) {
  EXPECT(RAND_seed == NULL);
  hdfsFS fs = hdfsConnect("default", 0);
  EXPECT(fs != NULL);
  EXPECT_ERR(0, hdfsCreateDirectory(fs, "/sealed"));
  EXPECT_ERR(0, hdfsDisconnect(fs));
  EXPECT_ERR(0, calls);

  int (*offered)(unsigned char*, int) = NULL;
  *(void**)&offered = dlsym(RTLD_DEFAULT, "RAND_bytes");
  EXPECT(offered != RAND_bytes);
  return failures != 0;
}
