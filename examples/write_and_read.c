/* Writes a file to the cluster, lists its directory and reads the file back. */
#include <hdfs.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

enum { kSize = 64 << 20, kPiece = 1 << 20 };

/* Ends the program at the first failure. perror reads errno, so no other call may come between the
   failed one and this. */
static void check(int ok, const char* what) {
  if (ok) return;
  perror(what);
  exit(1);
}

/* The monotonic clock doesn't jump when the system's time is set. */
static double seconds(void) {
  struct timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec + now.tv_nsec / 1e9;
}

static void report(const char* what, double since) {
  printf("%s %d MiB, %.0f MiB/s\n", what, kSize >> 20, (kSize >> 20) / (seconds() - since));
}

int main(void) {
  /* Static, as 128 MiB would overflow a usual stack. */
  static char written[kSize], found[kSize];
  /* The quotient shifts the pattern every 997 bytes, so that pieces in the wrong place are
     noticed. The largest sum, 2,080,442,063, still fits an int; twice the size wouldn't. */
  for (int i = 0; i < kSize; ++i) written[i] = (char)(i * 31 + i / 997);

  hdfsFS fs = hdfsConnect("default", 0);
  check(fs != NULL, "connect");

  double start = seconds();
  hdfsFile file = hdfsOpenFile(fs, "/examples/numbers", O_WRONLY, 0, 0, 0);
  check(file != NULL, "create");
  for (int at = 0; at < kSize; at += kPiece) {
    check(hdfsWrite(fs, file, written + at, kPiece) == kPiece, "write");
  }
  check(hdfsCloseFile(fs, file) == 0, "close"); /* tells whether all has arrived */
  report("Wrote", start);

  int count = 0;
  hdfsFileInfo* list = hdfsListDirectory(fs, "/examples", &count);
  check(list != NULL, "list");
  for (int i = 0; i < count; ++i) printf("%10lld %s\n", (long long)list[i].mSize, list[i].mName);
  hdfsFreeFileInfo(list, count);

  start = seconds();
  file = hdfsOpenFile(fs, "/examples/numbers", O_RDONLY, 0, 0, 0);
  check(file != NULL, "open");
  int size = 0;
  /* A read may bring less than was asked for, so this goes on until one returns 0. A negative
     result enters the body too, where check exits before it is added to `size`. */
  for (int bytes; (bytes = hdfsRead(fs, file, found + size, kSize - size)) != 0; size += bytes) {
    check(bytes > 0, "read");
  }
  check(hdfsCloseFile(fs, file) == 0, "close");
  report("Read ", start);
  check(hdfsDisconnect(fs) == 0, "disconnect");

  /* The sizes are compared first, so a short file counts as changed. */
  if (size != kSize || memcmp(written, found, kSize) != 0) {
    fprintf(stderr, "The file came back changed.\n");
    return 1;
  }
  printf("The same bytes came back.\n");
  return 0;
}
