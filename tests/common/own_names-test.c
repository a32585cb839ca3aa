/* A program with functions that are called like some of the library's: here those of an OpenSSL of
 * its own, as a static one would bring them. Neither the library may call them nor the OpenSSL that
 * it loads, which may be of another version. */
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

/* As a program has it whose OpenSSL gives its names no versions: the library's isn't meant. */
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
