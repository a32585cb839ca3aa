/* Writes a file to the cluster and reads it back. */
#include <hdfs.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

enum { kSize = 5 << 20, kPiece = 64 << 10 };

static void check(int ok, const char* what) {
  if (ok) return;
  perror(what);
  exit(1);
}

int main(void) {
  static char written[kSize], found[kSize];
  for (int i = 0; i < kSize; ++i) written[i] = (char)(i * 31 + i / 997);

  hdfsFS fs = hdfsConnect("default", 0);
  check(fs != NULL, "connect");

  hdfsFile file = hdfsOpenFile(fs, "/examples/numbers", O_WRONLY, 0, 0, 0);
  check(file != NULL, "create");
  for (int at = 0; at < kSize; at += kPiece) {
    check(hdfsWrite(fs, file, written + at, kPiece) == kPiece, "write");
  }
  check(hdfsCloseFile(fs, file) == 0, "close"); /* tells whether all has arrived */

  file = hdfsOpenFile(fs, "/examples/numbers", O_RDONLY, 0, 0, 0);
  check(file != NULL, "open");
  int size = 0;
  for (int bytes; (bytes = hdfsRead(fs, file, found + size, kSize - size)) != 0; size += bytes) {
    check(bytes > 0, "read");
  }
  check(hdfsCloseFile(fs, file) == 0, "close");
  check(hdfsDisconnect(fs) == 0, "disconnect");

  if (size != kSize || memcmp(written, found, kSize) != 0) {
    fprintf(stderr, "The file came back changed.\n");
    return 1;
  }
  printf("Wrote %d bytes and read the same back.\n", kSize);
  return 0;
}
