/* Every call of the C file API, with good and bad arguments, as a C program makes them. */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <fuse_files.h>
#include <fuse_mount.h>
#include <fuse_names.h>
#include <hdfs.h>
#include <limits.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

/* Counts failed checks over the whole run. A forked child raises only its own copy, and so has to
   report by its exit status. */
static int failures;
/* Stays NULL until Connecting sets it. The cases after that share it, together with its working
   directory. */
static hdfsFS fs;
/* main fills it with 4999 characters, more than the PATH_MAX of 4096 on Linux. WorkingDirectory
   shortens it for a moment. */
static char longPath[5000]; /* "/aaa..." */

/* Clears errno first, so a condition can test what the call itself has set. A failure is printed
   and counted, and the case goes on; later lines must bear that. */
#define CHECK(condition)                                                          \
  do {                                                                            \
    errno = 0;                                                                    \
    if (!(condition)) {                                                           \
      printf("%s:%d: %s (errno %d, %s)\n", __FILE__, __LINE__, #condition, errno, \
             strerror(errno));                                                    \
      ++failures;                                                                 \
    }                                                                             \
  } while (0)

/* Programs in other languages take a call for a failure, too, if it sets errno. */
#define EXPECT(condition) CHECK((condition) && errno == 0)
/* The call gives -1 or NULL, and leaves this error. */
#define EXPECT_ERROR(error, call) CHECK((long long)(call) == -1 && errno == (error))
#define EXPECT_NULL(error, call) CHECK((call) == NULL && errno == (error))

/* ---- Helpers, of good calls only */

static void Make(const char* path, const char* text) {
  /* Opens without O_APPEND, so an existing file is replaced. An empty text works too, because a
     write of 0 bytes gives 0. */
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  const int length = (int)strlen(text);
  EXPECT(file && hdfsWrite(fs, file, text, length) == length && hdfsCloseFile(fs, file) == 0);
}

/* Reads one byte less than the buffer holds, so the text stays terminated. The length is compared
   as well, or a zero byte in the file could hide what follows it. If the file can't be opened the
   length is -1, which fits no text. */
static int Holds(const char* path, const char* text) {
  char found[100] = "";
  hdfsFile file = hdfsOpenFile(fs, path, O_RDONLY, 0, 0, 0);
  const int length = file ? hdfsRead(fs, file, found, sizeof found - 1) : -1;
  if (file) hdfsCloseFile(fs, file);
  return length == (int)strlen(text) && strcmp(found, text) == 0;
}

static hdfsFileInfo InfoOf(const char* path) {
  hdfsFileInfo copy = {0};
  hdfsFileInfo* info = hdfsGetPathInfo(fs, path);
  EXPECT(info != NULL);
  if (info) {
    copy = *info;
    /* hdfsFreeFileInfo takes the strings away with the entry, so the copy must not point to them.
       Only its numbers are for use. After a failure everything is zero. */
    copy.mName = copy.mOwner = copy.mGroup = NULL;
    hdfsFreeFileInfo(info, 1);
  }
  return copy;
}

/* ---- Connections */

/* What a daemon prints after it has closed its streams mustn't get into a connection. */
static void ClosedStreams(void) {
  fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    /* A child that hangs is ended by the alarm after 20 seconds. Its status then isn't 0, and the
       parent fails instead of waiting for ever. */
    alarm(20);
    /* New descriptors get the lowest free number, so the library's next ones could become 0, 1 or
       2. What the loop below writes to stderr would then go into a connection and spoil it. */
    for (int stream = 0; stream <= 2; ++stream) close(stream);
    fs = hdfsConnect("default", 0);
    for (int i = 0; fs && i < 10; ++i) {
      fputs("Is anybody there?\n", stderr);
      EXPECT(hdfsExists2(fs, "/") == 0);
    }
    /* The streams are closed, so a failed check can't be read anywhere and only the status tells
       of it. As the first case, this one inherits a count of 0. The parent's fs stays NULL, since
       the child connected only its own copy. */
    _exit(!fs || failures);
  }
  int status = -1;
  EXPECT(child > 0 && waitpid(child, &status, 0) == child && status == 0);
}

/* The dynamic linker holds a lock meanwhile, which the library's new threads mustn't need. */
static void LoadingAPlugin(void) {
  fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    char path[PATH_MAX] = "";
    /* readlink adds no terminator, but the array is zeroed. The 40 bytes held back are enough for
       the name put in below, which takes 22 with its terminator. */
    if (readlink("/proc/self/exe", path, sizeof path - 40) < 0) _exit(1);
    /* Replaces the program's own name, so the plugin is looked for in the same directory. */
    strcpy(strrchr(path, '/'), "/connecting-plugin.so");
    /* dlopen runs the plugin's initializers before it returns, and the plugin connects in one of
       them. If the connection needed the linker's lock in another thread, this would hang until
       the alarm. */
    void* const plugin = dlopen(path, RTLD_NOW);
    const int* const found = plugin ? dlsym(plugin, "connectingPluginFoundRoot") : NULL;
    /* The plugin's number is 1 only if it connected and found the root directory. */
    _exit(!found || !*found);
  }
  int status = -1;
  EXPECT(child > 0 && waitpid(child, &status, 0) == child && status == 0);
}

static void Connecting(void) { EXPECT((fs = hdfsConnect("default", 0)) != NULL); }

static void Connections(void) {
  /* A missing name and an unknown cluster are told apart by errno. */
  EXPECT_NULL(EINVAL, hdfsConnect(NULL, 0));
  EXPECT_NULL(ENOENT, hdfsConnect("nowhere", 0));
  EXPECT_ERROR(EINVAL, hdfsDisconnect(NULL));

  /* Whichever user is asked for, without impersonation it is the process's own. */
  hdfsFS all[] = {hdfsConnect("DEFAULT", 0),
                  hdfsConnect("local", 0),
                  hdfsConnectAsUser("local", 0, "alice"),
                  hdfsConnectAsUid("local", 0, 2002),
                  hdfsConnectNewInstance("local", 0),
                  hdfsConnectAsUserNewInstance("local", 0, "bob")};
  /* fs is still needed by later cases, so closing these handles must leave it working. */
  for (size_t i = 0; i < sizeof all / sizeof *all; ++i) {
    EXPECT(all[i] != NULL && hdfsExists(all[i], "/") == 0);
    EXPECT(hdfsDisconnect(all[i]) == 0);
  }

  struct hdfsBuilder* builder = hdfsNewBuilder();
  EXPECT(builder != NULL);
  hdfsBuilderSetNameNode(builder, "local");
  hdfsBuilderSetNameNodePort(builder, 0);
  /* This user doesn't exist, and the connection must succeed all the same. */
  hdfsBuilderSetUserName(builder, "nobody at all");
  hdfsBuilderSetKerbTicketCachePath(builder, "/nowhere");
  EXPECT(hdfsBuilderConfSetStr(builder, "key", "value") == 0);
  /* The first round takes the builder as it is, the second asks for a connection of its own.
     Connecting leaves the builder with the caller, who uses it twice and then frees it. */
  for (int own = 0; own < 2; ++own) {
    hdfsFS built = hdfsBuilderConnect(builder);
    EXPECT(built != NULL && hdfsExists(built, "/") == 0 && hdfsDisconnect(built) == 0);
    hdfsBuilderSetForceNewInstance(builder);
  }
  hdfsFreeBuilder(builder);
  hdfsFreeBuilder(NULL);
  EXPECT_NULL(EINVAL, hdfsBuilderConnect(NULL));
}

/* A child has none of the library's threads: its calls must fail, and not wait for them. */
static void Forking(void) {
  Make("/forked", "ours");
  /* Opened before the fork, so the child inherits a handle that was good in the parent. */
  hdfsFile file = hdfsOpenFile(fs, "/forked", O_RDONLY, 0, 0, 0);
  /* The child ends with exit, which writes out its copy of the buffer. Anything left in it here
     would be printed twice. */
  fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    /* The child starts with the parent's count, so only the difference tells whether its own
       checks failed. */
    const int before = failures;
    char byte;
    /* Every kind of call gives ESTALE: by the connection, by the open file, by a name, and also a
       new connection. */
    EXPECT_ERROR(ESTALE, hdfsExists2(fs, "/"));
    EXPECT_ERROR(ESTALE, hdfsRead(fs, file, &byte, 1));
    EXPECT_ERROR(ESTALE, hdfsTruncateFile(fs, "/forked", 0));
    EXPECT_NULL(ESTALE, hadoopReadZero(file, NULL, 1));
    EXPECT_ERROR(ESTALE, hdfsCloseFile(fs, file));
    EXPECT_ERROR(ESTALE, hdfsDisconnect(fs));
    EXPECT_NULL(ESTALE, hdfsConnect("default", 0));
    EXPECT_NULL(ESTALE, hdfsConnectNewInstance("default", 0));
#ifdef __SANITIZE_ADDRESS__
    _exit(failures != before); /* the leak checker misses what only the parent's threads know */
#endif
    /* exit and not _exit, so that the library's exit handlers run in the child as well. They too
       must not wait for threads it doesn't have; the alarm would end that. */
    exit(failures != before);
  }
  int status = -1;
  EXPECT(child > 0 && waitpid(child, &status, 0) == child && status == 0);
  /* The parent's handle still works, and the child's attempts to truncate and close have changed
     nothing. */
  EXPECT(hdfsCloseFile(fs, file) == 0 && Holds("/forked", "ours"));
}

/* Writes the same four bytes at the same place, so the file holds "text" wherever the thread is
   cancelled. */
static void* WriteForEver(void* file) {
  for (;;) {
    hdfsPwrite(fs, file, 0, "text", 4);
    hdfsFlush(fs, file);
  }
  return NULL;
}

static void Cancelling(void) {
#ifdef __SANITIZE_ADDRESS__
  return; /* it blames the next thread for what a cancelled one leaves on its stack */
#endif
  pthread_t threads[4];
  hdfsFile file = hdfsOpenFile(fs, "/cancelled", O_WRONLY, 0, 0, 0);
  /* Twenty rounds with four threads each. The 2 ms let the threads get into their calls, so that
     the cancelling hits them at different places. They are joined before the array is used again. */
  for (int round = 0; round < 20; ++round) {
    for (int i = 0; i < 4; ++i) EXPECT(!pthread_create(&threads[i], NULL, WriteForEver, file));
    usleep(2000);
    for (int i = 0; i < 4; ++i) EXPECT(pthread_cancel(threads[i]) == 0);
    for (int i = 0; i < 4; ++i) EXPECT(pthread_join(threads[i], NULL) == 0);
  }
  /* A thread that died with a lock of the library or with half-done work would leave this close
     waiting or failing. */
  EXPECT(hdfsCloseFile(fs, file) == 0 && Holds("/cancelled", "text"));
}

static void Settings(void) {
  EXPECT(hdfsSetRpcTimeout(30) == 0);
  /* 30 is accepted and 29 isn't. The 905 below is refused as well, but with -1 alone: EXPECT
     demands that errno stays 0. */
  EXPECT_ERROR(EINVAL, hdfsSetRpcTimeout(29));
  EXPECT(hdfsSetRpcTimeout(905) == -1);
  EXPECT(hdfsSetRpcTimeout(300) == 0);
  EXPECT_ERROR(EINVAL, hdfsSetThreads(0));
  /* The call returns the former number. It can be 0, which can't be set again, so 16 takes its
     place then. The second call must find the 5. */
  const int before = hdfsSetThreads(5);
  EXPECT(before >= 0 && hdfsSetThreads(before ? before : 16) == 5);
  /* Gives a positive number on failure and may set errno, so this is CHECK and not EXPECT. For
     NULL the error is the result itself, and errno stays 0. */
  CHECK(hdfsSetTicketAndKeyFile("/nowhere") > 0);
  EXPECT(hdfsSetTicketAndKeyFile(NULL) == EINVAL);
}

/* ---- Open files */

static void Opening(void) {
  EXPECT_NULL(EINVAL, hdfsOpenFile(NULL, "/f", O_RDONLY, 0, 0, 0));
  EXPECT_NULL(EINVAL, hdfsOpenFile(fs, NULL, O_RDONLY, 0, 0, 0));
  EXPECT_NULL(EINVAL, hdfsOpenFile(fs, "", O_RDONLY, 0, 0, 0));
  EXPECT_NULL(EINVAL, hdfsOpenFile(fs, "http://f", O_RDONLY, 0, 0, 0));
  /* A chunk size must not be negative, and 65537 is refused while 65536 is accepted below. */
  EXPECT_NULL(EINVAL, hdfsOpenFile(fs, "/f", O_WRONLY, 0, 0, -65536));
  EXPECT_NULL(EINVAL, hdfsOpenFile(fs, "/f", O_WRONLY, 0, 0, 65537));
  EXPECT_NULL(ENAMETOOLONG, hdfsOpenFile(fs, longPath, O_WRONLY, 0, 0, 0));
  EXPECT_NULL(ENOENT, hdfsOpenFile(fs, "/none", O_RDONLY, 0, 0, 0));
  EXPECT_NULL(ENOENT, hdfsOpenFile(fs, "/none/at/all", O_RDONLY, 0, 0, 0));
  EXPECT_NULL(EINVAL, hdfsOpenFile(fs, "/", O_RDONLY, 0, 0, 0));
  /* None of the refused opens for writing has created the file. */
  EXPECT_ERROR(ENOENT, hdfsExists2(fs, "/f"));

  /* Missing directories are made; an existing file is emptied, unless it is opened to append. */
  Make("/open/deep/f", "first text");
  /* The shorter text replaces the longer one completely, and the path may have the form of a URI.
     Nothing of "first text" may be left behind the 6 bytes. */
  Make("vexafs:///open/deep/f", "second");
  EXPECT(Holds("/open/deep/f", "second"));
  EXPECT_NULL(ENOTDIR, hdfsOpenFile(fs, "/open/deep/f/g", O_WRONLY, 0, 0, 0));
  /* A handle for appending starts at the end, here 6, and not at 0. */
  hdfsFile file = hdfsOpenFile(fs, "/open/deep/f", O_WRONLY | O_APPEND, 0, 0, 0);
  EXPECT(file && hdfsTell(fs, file) == 6 && hdfsWrite(fs, file, " one", 4) == 4);
  EXPECT(hdfsCloseFile(fs, file) == 0);
  EXPECT(Holds("/open/deep/f", "second one"));

  tSize nameSize = 0;
  file = hdfsOpenFile2(fs, "/open/chunks", O_RDWR, 4096, 3, 65536, &nameSize);
  EXPECT(file && nameSize > 0 && hdfsCloseFile(fs, file) == 0);
  /* The chunk size given to the open comes back as the block size of the file. */
  EXPECT(InfoOf("/open/chunks").mBlockSize == 65536);
  file = hdfsOpenFileInternal(fs, "/open/mode", O_WRONLY, 0, 0, 0, NULL, 0);
  EXPECT(file && hdfsCloseFile(fs, file) == 0);
  EXPECT(InfoOf("/open/mode").mPermissions == 0755);

  EXPECT(getVexaAccessBits(O_RDONLY) == 1 && getVexaAccessBits(O_WRONLY) == 4);
  /* Both flags together give the access bits of O_RDWR, 5, yet the handle can only write: reading
     from it is refused. */
  file = hdfsOpenFile(fs, "/open/chunks", O_WRONLY | O_RDWR, 0, 0, 0);
  char byte;
  EXPECT(hdfsWrite(fs, file, "x", 1) == 1);
  EXPECT_ERROR(EINVAL, hdfsPread(fs, file, 0, &byte, 1));
  EXPECT(hdfsCloseFile(fs, file) == 0);
  EXPECT(getVexaAccessBits(O_RDWR) == 5 && getVexaAccessBits(O_RDWR | O_WRONLY) == 5);
  EXPECT_ERROR(EINVAL, hdfsCloseFile(fs, NULL));
}

static void Reading(void) {
  char buffer[100];
  Make("/read", "0123456789");
  hdfsFile file = hdfsOpenFile(fs, "/read", O_RDONLY, 0, 0, 0);
  EXPECT(file != NULL);
  /* None of these refused calls may move the position. The first good read below still has to
     begin at "0". */
  EXPECT_ERROR(EINVAL, hdfsRead(NULL, file, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsRead(fs, NULL, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsRead(fs, file, NULL, 1));
  EXPECT_ERROR(EINVAL, hdfsRead(fs, file, buffer, -1));
  EXPECT_ERROR(EINVAL, hdfsPread(fs, file, -1, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsPread(fs, NULL, 0, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsWrite(fs, file, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsPwrite(fs, file, 0, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsFlush(fs, file));
  EXPECT_ERROR(EINVAL, hdfsSeek(fs, file, -1));
  EXPECT_ERROR(EINVAL, hdfsSeek(fs, NULL, 0));
  EXPECT_ERROR(EINVAL, hdfsTell(fs, NULL));
  EXPECT_ERROR(EINVAL, hdfsAvailable(fs, NULL));

  EXPECT(hdfsRead(fs, file, buffer, 0) == 0);
  EXPECT(hdfsRead(fs, file, buffer, 4) == 4 && memcmp(buffer, "0123", 4) == 0);
  /* Only 2 of the 100 bytes exist behind offset 8. Reading at an offset leaves the position alone,
     so hdfsTell still gives 4 afterwards. */
  EXPECT(hdfsPread(fs, file, 8, buffer, 100) == 2 && memcmp(buffer, "89", 2) == 0);
  EXPECT(hdfsPread(fs, file, 10, buffer, 1) == 0);
  /* hdfsAvailable gives the whole size of 10, not the 6 bytes behind the position. */
  EXPECT(hdfsTell(fs, file) == 4 && hdfsAvailable(fs, file) == 10);
  EXPECT(hdfsSeek(fs, file, 7) == 0);
  EXPECT(hdfsRead(fs, file, buffer, 100) == 3 && memcmp(buffer, "789", 3) == 0);
  EXPECT(hdfsRead(fs, file, buffer, 100) == 0);
  /* The position may be set behind the end, where a read gives 0 and no error. */
  EXPECT(hdfsSeek(fs, file, 1000) == 0 && hdfsRead(fs, file, buffer, 1) == 0);

  struct hdfsReadStatistics* stats = NULL;
  EXPECT_ERROR(EINVAL, hdfsFileGetReadStatistics(NULL, &stats));
  EXPECT(hdfsFileGetReadStatistics(file, &stats) == 0);
  /* The reads above brought 4, 2 and 3 bytes; those at the end of the file add nothing. Reads at
     an offset count too. */
  EXPECT(stats->totalBytesRead == 9 && stats->totalShortCircuitBytesRead == 0);
  /* The server on this machine sent more than was wanted, which doesn't count. */
  EXPECT(stats->totalLocalBytesRead == 9 && hdfsReadStatisticsGetRemoteBytesRead(stats) == 0);
  hdfsFileFreeReadStatistics(stats);
  EXPECT(hdfsCloseFile(fs, file) == 0);

  /* Another connection makes the file longer. Opening it to append brings the new size to all
   * handles. */
  hdfsFS other = hdfsConnectNewInstance("local", 0);
  hdfsFile reader = hdfsOpenFile(fs, "/read", O_RDONLY, 0, 0, 0);
  hdfsFile writer = hdfsOpenFile(other, "/read", O_WRONLY | O_APPEND, 0, 0, 0);
  /* Reads up to the end, so the position is 10 and this connection has seen the old size. */
  EXPECT(reader && writer && hdfsRead(fs, reader, buffer, 100) == 10);
  EXPECT(hdfsWrite(other, writer, "abc", 3) == 3 && hdfsFlush(other, writer) == 0);
  EXPECT(hdfsCloseFile(other, writer) == 0 && hdfsDisconnect(other) == 0);
  /* This open finds the size of 13. After it the older reader goes on from 10 and gets the three
     new bytes. */
  writer = hdfsOpenFile(fs, "/read", O_WRONLY | O_APPEND, 0, 0, 0);
  EXPECT(writer && hdfsTell(fs, writer) == 13 && hdfsCloseFile(fs, writer) == 0);
  EXPECT(hdfsRead(fs, reader, buffer, 100) == 3 && memcmp(buffer, "abc", 3) == 0);
  EXPECT(hdfsPread(fs, reader, 10, buffer, 100) == 3 && memcmp(buffer, "abc", 3) == 0);
  EXPECT(hdfsCloseFile(fs, reader) == 0);
}

static void ReadingWithoutBuffer(void) {
  Make("/zero", "0123456789");
  hdfsFile file = hdfsOpenFile(fs, "/zero", O_RDONLY, 0, 0, 0);
  /* Reading this way moves the position like hdfsRead. The buffer has to be given back with the
     file it came from, while that is still open. */
  struct hadoopRzBuffer* buffer = hadoopReadZero(file, NULL, 4);
  EXPECT(buffer && hadoopRzBufferLength(buffer) == 4);
  EXPECT(memcmp(hadoopRzBufferGet(buffer), "0123", 4) == 0 && hdfsTell(fs, file) == 4);
  hadoopRzBufferFree(file, buffer);
  EXPECT_NULL(EINVAL, hadoopReadZero(file, NULL, -1));
  EXPECT_NULL(EBADF, hadoopReadZero(NULL, NULL, 1));
  EXPECT(hdfsCloseFile(fs, file) == 0);

  file = hdfsOpenFile(fs, "/zero", O_RDWR | O_APPEND, 0, 0, 0);
  /* A handle for both reading and writing gives 0 to both questions, and reading without a buffer
     refuses it. */
  EXPECT(hdfsFileIsOpenForRead(file) == 0 && hdfsFileIsOpenForWrite(file) == 0);
  EXPECT_NULL(EINVAL, hadoopReadZero(file, NULL, 1));
  hdfsFileDisableDirectRead(file);
  EXPECT(hdfsFileUsesDirectRead(file) == 0 && hdfsCloseFile(fs, file) == 0);
}

static void Writing(void) {
  char buffer[100];
  hdfsFile file = hdfsOpenFile(fs, "/write", O_WRONLY, 0, 0, 0);
  EXPECT(file != NULL);
  EXPECT_ERROR(EINVAL, hdfsWrite(NULL, file, "x", 1));
  EXPECT_ERROR(EINVAL, hdfsWrite(fs, NULL, "x", 1));
  EXPECT_ERROR(EINVAL, hdfsWrite(fs, file, NULL, 1));
  EXPECT_ERROR(EINVAL, hdfsWrite(fs, file, "x", -1));
  EXPECT_ERROR(EINVAL, hdfsPwrite(fs, file, -1, "x", 1));
  EXPECT_ERROR(EFBIG, hdfsPwrite(fs, file, INT64_MAX, "x", 1)); /* the size would be too large */
  EXPECT_ERROR(EINVAL, hdfsFlush(fs, NULL));
  EXPECT_ERROR(EINVAL, hdfsRead(fs, file, buffer, 1));
  EXPECT_ERROR(EINVAL, hdfsPread(fs, file, 0, buffer, 1));
  EXPECT(hdfsWrite(fs, file, "x", 0) == 0);
  /* The write leaves the position at 6 and the one at an offset doesn't move it, so "abcdef"
     becomes "aBCdef". Then 8 is sought and "ij" written, which leaves bytes 6 and 7 unwritten and
     makes the size 10. Read again below, the gap holds zeros. */
  EXPECT(hdfsWrite(fs, file, "abcdef", 6) == 6 && hdfsTell(fs, file) == 6);
  EXPECT(hdfsPwrite(fs, file, 1, "BC", 2) == 2 && hdfsTell(fs, file) == 6);
  EXPECT(hdfsSeek(fs, file, 8) == 0 && hdfsWrite(fs, file, "ij", 2) == 2);
  EXPECT(hdfsFlush(fs, file) == 0 && hdfsAvailable(fs, file) == 10);
  /* The size can't be cut while this process has the file open. */
  EXPECT_ERROR(EBUSY, hdfsTruncateFile(fs, "/write", 3));
  EXPECT(hdfsCloseFile(fs, file) == 0);

  file = hdfsOpenFile(fs, "/write", O_RDWR | O_APPEND, 0, 0, 0);
  EXPECT(file && hdfsPread(fs, file, 0, buffer, 100) == 10);
  EXPECT(memcmp(buffer, "aBCdef\0\0ij", 10) == 0);
  /* The "!" goes to the end, byte 10, though the read before it was at offset 0. From 9 on there
     are then two bytes, "j!". */
  EXPECT(hdfsWrite(fs, file, "!", 1) == 1 && hdfsSeek(fs, file, 9) == 0);
  EXPECT(hdfsRead(fs, file, buffer, 100) == 2 && memcmp(buffer, "j!", 2) == 0);
  EXPECT(hdfsCloseFile(fs, file) == 0);
}

/* Writes at offsets that no server can store. */
static void WritingFarBehind(void) {
  const int32_t chunkSizes[] = {0, 65536};
  const int64_t offsets[] = {INT64_MAX - 1, INT64_MAX - 70000, INT64_MAX / 2};
  /* Goes through all six pairs: i % 2 chooses the chunk size and i / 2 the offset. */
  for (size_t i = 0; i < 6; ++i) {
    hdfsFile file = hdfsOpenFile(fs, "/far", O_WRONLY, 0, 0, chunkSizes[i % 2]);
    const int written = hdfsPwrite(fs, file, offsets[i / 2], "x", 1);
    /* Kept at once, because EXPECT sets errno to 0 before it looks at its condition. */
    const int err = errno;
    /* The write may be refused at once or be accepted into memory. In the second case the flush
       has to report the error, or the byte would be lost in silence. */
    EXPECT(written == 1 || err == EFBIG);
    if (written == 1) EXPECT_ERROR(EFBIG, hdfsFlush(fs, file));
    hdfsCloseFile(fs, file);
  }
  EXPECT(hdfsDelete(fs, "/far", 0) == 0);
}

static void Truncating(void) {
  Make("/cut", "0123456789");
  /* Success is 1 here and not 0, unlike with most calls of this API. */
  EXPECT(hdfsTruncateFile(fs, "/cut", 4) == 1 && errno == 0);
  EXPECT(Holds("/cut", "0123"));
  EXPECT(hdfsSetWorkingDirectory(fs, "/") == 0);
  /* A relative name is taken from the working directory, which the line above sets because later
     code mustn't depend on what an earlier case left. */
  EXPECT(hdfsTruncateFile(fs, "cut", 2) == 1);
  EXPECT(Holds("/cut", "01"));
  /* The file has 2 bytes now, and this call can only shorten. */
  EXPECT_ERROR(EPERM, hdfsTruncateFile(fs, "/cut", 3));
  EXPECT_ERROR(EINVAL, hdfsTruncateFile(fs, "/cut", -1));
  EXPECT_ERROR(EINVAL, hdfsTruncateFile(fs, "", 1));
  EXPECT_ERROR(EBADF, hdfsTruncateFile(NULL, "/cut", 1));
  EXPECT_ERROR(ENOENT, hdfsTruncateFile(fs, "/none", 1));
  EXPECT_ERROR(EISDIR, hdfsTruncateFile(fs, "/", 0));
}

/* ---- Names */

static void Directories(void) {
  tSize nameSize = 0;
  /* Double slashes and one at the end don't matter, missing parents are made, and making a
     directory that exists is no error. */
  EXPECT(hdfsCreateDirectory(fs, "/dir//sub/") == 0 && hdfsExists2(fs, "/dir/sub") == 0);
  EXPECT(hdfsCreateDirectory(fs, "/dir/sub") == 0);
  EXPECT(hdfsCreateDirectory2(fs, "/dir/sized", &nameSize) == 0 && nameSize > 0);
  EXPECT(hdfsCreateDirectoryInternal(fs, "/dir/private", NULL, 0700) == 0);
  EXPECT(InfoOf("/dir/private").mPermissions == 0700);
  EXPECT_ERROR(EINVAL, hdfsCreateDirectory(NULL, "/dir/x"));
  EXPECT_ERROR(EINVAL, hdfsCreateDirectory(fs, ""));
  EXPECT_ERROR(ENAMETOOLONG, hdfsCreateDirectory(fs, longPath));
  Make("/dir/file", "text");
  EXPECT_ERROR(ENOTDIR, hdfsCreateDirectory(fs, "/dir/file/x"));

  int count = -1;
  hdfsFileInfo* list = hdfsListDirectory(fs, "/dir", &count);
  /* The four entries are sub, sized, private and file. */
  EXPECT(list && count == 4);
  int seen = 0;
  for (int i = 0; i < count; ++i) {
    /* The entries carry the full path and not only the last name. */
    if (strcmp(list[i].mName, "/dir/file") == 0) {
      ++seen;
      EXPECT(list[i].mKind == kObjectKindFile && list[i].mSize == 4);
      EXPECT(list[i].mOwner && *list[i].mOwner && list[i].mGroup && *list[i].mGroup);
    } else {
      EXPECT(list[i].mKind == kObjectKindDirectory);
    }
  }
  EXPECT(seen == 1);
  hdfsFreeFileInfo(list, count);
  list = hdfsListDirectory(fs, "/dir/sub", &count);
  /* An empty directory gives a list that isn't NULL, with a count of 0. That tells it from a
     failure. */
  EXPECT(list != NULL && count == 0);
  /* The function returns nothing, so the comma operator calls it first and then tests errno.
     Freeing a list of 0 entries sets EINVAL, as does NULL. */
  CHECK((hdfsFreeFileInfo(list, count), errno == EINVAL));
  CHECK((hdfsFreeFileInfo(NULL, 1), errno == EINVAL));
  EXPECT_NULL(ENOENT, hdfsListDirectory(fs, "/none", &count));
  EXPECT_NULL(EINVAL, hdfsListDirectory(fs, "", &count));
  EXPECT_NULL(EINVAL, hdfsListDirectory(fs, "/dir", NULL));
}

static void Existence(void) {
  Make("/here", "");
  /* 0 means that the name exists, so the result can't be used as a truth value. */
  EXPECT(hdfsExists(fs, "/here") == 0 && hdfsExists2(fs, "/here") == 0);
  EXPECT_ERROR(ENOENT, hdfsExists(fs, "/none"));
  EXPECT_ERROR(ENOENT, hdfsExists2(fs, "/none"));
  EXPECT_ERROR(EINVAL, hdfsExists(fs, NULL));
  EXPECT_ERROR(EINVAL, hdfsExists2(NULL, "/here"));
  EXPECT_ERROR(ENAMETOOLONG, hdfsExists(fs, longPath));

  hdfsFileInfo* info = hdfsGetPathInfo(fs, "/here");
  EXPECT(info && strcmp(info->mName, "/here") == 0 && info->mKind == kObjectKindFile);
  hdfsFreeFileInfo(info, 1);
  EXPECT_NULL(ENOENT, hdfsGetPathInfo(fs, "/none"));
  EXPECT_NULL(EINVAL, hdfsGetPathInfo(fs, ""));
}

static void Removing(void) {
  /* All of these lead to the root directory, also the last one, which goes through a directory
     that exists. A recursive deletion must refuse each of them. */
  const char* const roots[] = {"/", "//", "/.", "/..", "vexafs:///", "/gone/.."};
  EXPECT(hdfsCreateDirectory(fs, "/gone/a/b") == 0);
  Make("/gone/f", "");
  for (size_t i = 0; i < sizeof roots / sizeof *roots; ++i) {
    EXPECT_ERROR(EINVAL, hdfsDelete(fs, roots[i], 1));
  }
  /* The refused calls have removed nothing on their way. */
  EXPECT(hdfsExists2(fs, "/gone/f") == 0);
  EXPECT_ERROR(ENOTEMPTY, hdfsDelete(fs, "/gone", 0));
  EXPECT_ERROR(ENOENT, hdfsDelete(fs, "/none", 1));
  EXPECT_ERROR(EINVAL, hdfsDelete(fs, "", 1));
  EXPECT_ERROR(EINVAL, hdfsDelete(NULL, "/gone", 1));
  EXPECT_ERROR(ENAMETOOLONG, hdfsDelete(fs, longPath, 1));
  /* Removes only the last directory of the path; its parent stays. */
  EXPECT(hdfsDelete(fs, "/gone/a/b/", 0) == 0 && hdfsExists2(fs, "/gone/a") == 0);
  /* From here on the working directory is /gone, which is deleted two lines below. Cases that use
     relative names have to set their own. */
  EXPECT(hdfsSetWorkingDirectory(fs, "/gone") == 0 && hdfsDelete(fs, "a/", 0) == 0);
  EXPECT_ERROR(ENOENT, hdfsExists2(fs, "/gone/a"));
  EXPECT(hdfsDelete(fs, "/gone", 1) == 0);
  EXPECT_ERROR(ENOENT, hdfsExists(fs, "/gone/f"));
}

static void Moving(void) {
  Make("/old", "text");
  EXPECT(hdfsRename(fs, "/old", "/new") == 0 && Holds("/new", "text"));
  EXPECT_ERROR(ENOENT, hdfsRename(fs, "/old", "/new"));
  /* The failed rename has left the file at the target alone. */
  EXPECT(Holds("/new", "text"));
  EXPECT_ERROR(EINVAL, hdfsRename(fs, "", "/new"));
  EXPECT_ERROR(EINVAL, hdfsRename(fs, "/new", NULL));
  EXPECT_ERROR(ENAMETOOLONG, hdfsRename(fs, "/new", longPath));
  /* Removing left a deleted directory as the working one, and "second" below needs the root. */
  EXPECT(hdfsSetWorkingDirectory(fs, "/") == 0);
  EXPECT_ERROR(ENOENT, hdfsRename(fs, "vexafs:///new", "/other")); /* no URI */

  EXPECT(hdfsCreateHardlink(fs, "/new", "second") == 0 && Holds("/second", "text"));
  EXPECT_ERROR(EEXIST, hdfsCreateHardlink(fs, "/new", "/second"));
  EXPECT_ERROR(ENOENT, hdfsCreateHardlink(fs, "/none", "/third"));
  EXPECT_ERROR(EISDIR, hdfsCreateHardlink(fs, "/", "/third"));
  EXPECT_ERROR(EINVAL, hdfsCreateHardlink(fs, NULL, "/third"));
}

static void WorkingDirectory(void) {
  char buffer[100];
  /* Nobody has made /work. Setting the directory only keeps the name, and Make creates the
     directories when it writes there below. */
  EXPECT(hdfsSetWorkingDirectory(fs, "/work") == 0);
  EXPECT(hdfsSetWorkingDirectory(fs, "here") == 0);
  EXPECT(hdfsGetWorkingDirectory(fs, buffer, sizeof buffer) == buffer);
  EXPECT(strcmp(buffer, "/work/here") == 0);
  /* "/work/here" has 10 characters and needs 11 bytes with its terminator, so 11 is just enough
     and 10 is too small. */
  EXPECT(hdfsGetWorkingDirectory(fs, buffer, 11) == buffer);
  EXPECT_NULL(ERANGE, hdfsGetWorkingDirectory(fs, buffer, 10));
  EXPECT_NULL(ERANGE, hdfsGetWorkingDirectory(fs, buffer, 0));
  EXPECT_NULL(EINVAL, hdfsGetWorkingDirectory(fs, NULL, 10));
  EXPECT_ERROR(EINVAL, hdfsSetWorkingDirectory(fs, NULL));
  EXPECT_ERROR(ENAMETOOLONG, hdfsSetWorkingDirectory(fs, longPath));
  /* Leaves 4089 characters behind the slash, which alone stay below the limit. With "/work/here"
     and a slash before them they make 4100, which is too long. The full length is restored
     afterwards. */
  longPath[4090] = '\0';
  EXPECT_ERROR(ENAMETOOLONG,
               hdfsSetWorkingDirectory(fs, longPath + 1)); /* together with the current one */
  longPath[4090] = 'a';
  Make("relative", "text");
  EXPECT(Holds("/work/here/relative", "text"));
}

/* ---- Attributes */

static void Attributes(void) {
  Make("/attrs", "");
  EXPECT(hdfsChmod(fs, "/attrs", 0640) == 0 && InfoOf("/attrs").mPermissions == 0640);
  EXPECT_ERROR(EINVAL, hdfsChmod(fs, "", 0640));
  EXPECT_ERROR(ENOENT, hdfsChmod(fs, "/none", 0640));

  /* -1 leaves that side unchanged, so the two calls together set both. No user has these numbers
     as an account, and so they come back as text. */
  EXPECT(hdfsChown2(fs, "/attrs", 4321, -1) == 0 && hdfsChown2(fs, "/attrs", -1, 1234) == 0);
  hdfsFileInfo* info = hdfsGetPathInfo(fs, "/attrs");
  EXPECT(info && strcmp(info->mOwner, "4321") == 0 && strcmp(info->mGroup, "1234") == 0);
  hdfsFreeFileInfo(info, 1);
  EXPECT_ERROR(EINVAL, hdfsChown2(fs, "/attrs", -1, -1));
  EXPECT(hdfsChown(fs, "/attrs", "root", NULL) == 0 && hdfsChown(fs, "/attrs", NULL, "root") == 0);
  info = hdfsGetPathInfo(fs, "/attrs");
  EXPECT(info && strcmp(info->mOwner, "root") == 0 && strcmp(info->mGroup, "root") == 0);
  hdfsFreeFileInfo(info, 1);
  EXPECT_ERROR(EINVAL, hdfsChown(fs, "/attrs", "no such user", NULL));
  EXPECT_ERROR(EINVAL, hdfsChown(fs, "/attrs", NULL, NULL));

  /* The modification time comes first, then the access time, and 0 leaves one as it is. The second
     call changes only the access time, so 1000 and 10 remain. */
  EXPECT(hdfsUtime(fs, "/attrs", 1000, 2000) == 0 && hdfsUtime(fs, "/attrs", 0, 10) == 0);
  EXPECT(InfoOf("/attrs").mLastMod == 1000 && InfoOf("/attrs").mLastAccess == 10);
  /* 3999 ms are cut to 3 seconds, not rounded to 4. */
  EXPECT(hdfsUtimeMillis(fs, "/attrs", 3999, 0) == 0 && InfoOf("/attrs").mLastMod == 3);
  /* Two zeros would change nothing, which is an error. The 5,000,000,000 below is more than 32
     bits can hold. */
  EXPECT_ERROR(EINVAL, hdfsUtime(fs, "/attrs", 0, 0));
  EXPECT_ERROR(EINVAL, hdfsUtime(fs, "/attrs", -1, 0));
  EXPECT_ERROR(EINVAL, hdfsUtime(fs, "/attrs", 5000000000, 0));
  EXPECT_ERROR(EINVAL, hdfsUtime(fs, "/attrs", 0, INT64_MAX));
  EXPECT_ERROR(EINVAL, hdfsUtimeMillis(fs, "/attrs", UINT64_MAX, 0));
  EXPECT_ERROR(EINVAL, hdfsUtimeMillis(NULL, "/attrs", 1, 1));
  EXPECT_ERROR(ENOTSUP, hdfsSetReplication(fs, "/attrs", 2));
}

static void ExtendedAttributes(void) {
  char value[] = "value", found[10] = "---------";
  Make("/xattrs", "");
  /* The length of 8 counts, not the terminator, so the name that is stored is user.key. */
  EXPECT(hdfsSetXattr(fs, "/xattrs", "user.key and more", 8, value, 5) == 0);
  /* With no buffer and size 0 the call tells how large the value is. */
  EXPECT(hdfsGetXattr(fs, "/xattrs", "user.key", NULL, 0) == 5);
  EXPECT(hdfsGetXattr(fs, "/xattrs", "user.key", found, 5) == 5);
  /* Five bytes fit exactly and no terminator is added: the dashes behind them are still there. A
     buffer of 4 gives ERANGE instead of a part of the value. */
  EXPECT(strcmp(found, "value----") == 0);
  EXPECT_ERROR(ERANGE, hdfsGetXattr(fs, "/xattrs", "user.key", found, 4));
  EXPECT_ERROR(ENODATA, hdfsGetXattr(fs, "/xattrs", "user.other", found, 5));
  EXPECT_ERROR(EINVAL, hdfsGetXattr(fs, "/xattrs", "nobody.key", found, 5));
  EXPECT_ERROR(EINVAL, hdfsGetXattr(fs, "/xattrs", NULL, found, 5));
  EXPECT_ERROR(ENOENT, hdfsGetXattr(fs, "/none", "user.key", found, 5));
  EXPECT_ERROR(EINVAL, hdfsSetXattr(fs, "/xattrs", "user.key", 8, value, 0));
  EXPECT_ERROR(EINVAL, hdfsSetXattr(fs, "/xattrs", "user.key", 8, NULL, 5));
  EXPECT_ERROR(EINVAL, hdfsSetXattr(fs, "/xattrs", NULL, 8, value, 5));
  EXPECT_ERROR(EINVAL, hdfsSetXattr(fs, "", "user.key", 8, value, 5));
  /* 16 MiB of zeros, more than a value may have. */
  char* const tooMuch = calloc(1, 16 << 20);
  EXPECT_ERROR(E2BIG, hdfsSetXattr(fs, "/xattrs", "user.key", 8, tooMuch, 16 << 20));
  free(tooMuch);
}

static void AccessControl(void) {
  char buffer[100], expression[] = "u:77777 | g:88888";
  hdfsFileAces aces = {0}, found = {0};
  aces.writeAce = expression;
  Make("/aces", "");
  EXPECT(hdfsSetAces(fs, "vexafs:///aces", &aces, 1, 0) == 0);
  EXPECT(hdfsGetAces(fs, "/aces", buffer, sizeof buffer, &found) == 0);
  /* The text is written into the caller's buffer and writeAce points into it, so the buffer must
     outlive the structure. The expression comes back in brackets, and one that was never set is
     NULL. */
  EXPECT(found.writeAce == buffer && strcmp(buffer, "(u:77777 | g:88888)") == 0 && !found.readAce);
  EXPECT(hdfsDeleteAces(fs, "/aces") == 0);
  EXPECT_ERROR(ENODATA, hdfsDeleteAces(fs, "/aces"));
  /* This call returns the error itself as well as setting errno, and not -1. */
  CHECK(hdfsSetAces(fs, "/none", &aces, 1, 0) == ENOENT && errno == ENOENT);
}

/* ---- The cluster */

static void Places(void) {
  Make("/places/f", "text");
  char*** hosts = hdfsGetHosts(fs, "/places/f", 0, 4);
  /* The list ends with NULL. Four bytes lie in one block, so there is one entry with at least one
     host name. */
  EXPECT(hosts && hosts[0] && hosts[0][0] && *hosts[0][0] && !hosts[1]);
  hdfsFreeHosts(hosts);
  /* The file has 4 bytes, so a range that starts at 4 is already outside. */
  EXPECT_NULL(EINVAL, hdfsGetHosts(fs, "/places/f", 4, 1));
  EXPECT_NULL(EINVAL, hdfsGetHosts(fs, "/places/f", -1, 1));
  EXPECT_NULL(EINVAL, hdfsGetHosts(fs, "/places/f", 0, -1));
  EXPECT_NULL(ENOENT, hdfsGetHosts(fs, "/none", 0, 1));
  CHECK((hdfsFreeHosts(NULL), errno == EINVAL));

  EXPECT(hdfsGetDefaultBlockSize(fs) == 268435456);
  EXPECT_ERROR(EINVAL, hdfsGetDefaultBlockSize(NULL));
  hdfsFile file = hdfsOpenFile(fs, "/places/chunks", O_WRONLY, 0, 0, 131072);
  EXPECT(file && hdfsCloseFile(fs, file) == 0);
  EXPECT(hdfsGetDefaultBlockSizeAtPath(fs, "/places/chunks") == 131072);
  /* For a path that doesn't exist the nearest directory above it that does decides, here /places.
     For /none that gives the default of 256 MiB. */
  EXPECT(hdfsGetDefaultBlockSizeAtPath(fs, "/places/none/at/all") == InfoOf("/places").mBlockSize);
  EXPECT(hdfsGetDefaultBlockSizeAtPath(fs, "/none") == 268435456);
  EXPECT_ERROR(EINVAL, hdfsGetDefaultBlockSizeAtPath(fs, NULL));

  EXPECT(hdfsGetCapacity(fs) > 0 && hdfsGetUsed(fs) >= 0);
  EXPECT(hdfsGetUsed(fs) <= hdfsGetCapacity(fs));
  EXPECT_ERROR(EINVAL, hdfsGetCapacity(NULL));
  EXPECT_ERROR(EINVAL, hdfsGetUsed(NULL));
  EXPECT(hdfsGetNameContainerSizeBytes(fs, "/places/f") > 0);
  /* A missing file gives 0 without an error, unlike the empty path. */
  EXPECT(hdfsGetNameContainerSizeBytes(fs, "/none") == 0);
  EXPECT_ERROR(EINVAL, hdfsGetNameContainerSizeBytes(fs, ""));
}

static void Ids(void) {
  char path[PATH_MAX], twoNumbers[] = "2049.16", missing[] = "2049.9999.9";
  /* The root directory of the root volume's first container. */
  char root[] = "2049.16.2";
  EXPECT(hdfsGetPathFromFidStr(fs, root, path) == 0 && strcmp(path, "/") == 0);
  EXPECT(hdfsGetPathFromFid2(fs, 2049, 16, 2, path) == 0);
  /* An id that leads nowhere gives a positive number. Text that isn't an id, with two numbers
     instead of three, gives -1 and EINVAL. */
  EXPECT(hdfsGetPathFromFidStr(fs, missing, path) > 0);
  EXPECT_ERROR(EINVAL, hdfsGetPathFromFidStr(fs, twoNumbers, path));
  EXPECT_ERROR(EBADF, hdfsGetPathFromFid2(NULL, 1, 2, 3, path));
  EXPECT_ERROR(EBADF, hdfsGetIndexNameFromFids(NULL, 1, 2, 3, 1, 2, 4, path));
  EXPECT_NULL(EBADF, hdfsGetVolumeName(NULL, 1));
  EXPECT_NULL(ENOENT, hdfsGetVolumeName(fs, 999999));
}

static void Zuve(void) {
  EXPECT(updateZuveInfo(fs) == 0 && zuveInfoFileModTime(fs) >= 0);
  EXPECT_ERROR(EBADF, updateZuveInfo(NULL));
  EXPECT_ERROR(EBADF, zuveInfoFileModTime(NULL));
  /* These return nothing, so errno is the only sign. The comma makes the call come first. */
  CHECK((markAsHostStats(NULL), errno == EBADF));
  EXPECT((markAsHostStats(fs), errno == 0));
}

static void NotOffered(void) {
  EXPECT_ERROR(ENOTSUP, hdfsCopy(fs, "/a", fs, "/b"));
  EXPECT_ERROR(ENOTSUP, hdfsMove(NULL, NULL, NULL, NULL));
}

/* Writes a report for ./run test, like the other test programs. */
static void Report(size_t cases, int failed) {
  /* The variable has the form xml: and a path, and the + 4 skips the prefix. Without it, or if the
     file can't be opened, there is no report and the run is unaffected. */
  const char* const out = getenv("GTEST_OUTPUT");
  FILE* const file = out && strncmp(out, "xml:", 4) == 0 ? fopen(out + 4, "w") : NULL;
  if (!file) return;
  fprintf(file, "<testsuites tests=\"%zu\" failures=\"%d\"></testsuites>\n", cases, failed);
  fclose(file);
}

int main(void) {
  /* The order counts. The first two cases fork children that connect, which works only while the
     parent hasn't connected yet; Forking shows that a later child gets ESTALE. Connecting then
     sets fs for all the others. */
  static const struct {
    const char* name;
    void (*run)(void);
  } cases[] = {{"ClosedStreams", ClosedStreams},
               {"LoadingAPlugin", LoadingAPlugin},
               {"Connecting", Connecting},
               {"Settings", Settings},
               {"Connections", Connections},
               {"Forking", Forking},
               {"Cancelling", Cancelling},
               {"Opening", Opening},
               {"Reading", Reading},
               {"ReadingWithoutBuffer", ReadingWithoutBuffer},
               {"Writing", Writing},
               {"WritingFarBehind", WritingFarBehind},
               {"Truncating", Truncating},
               {"Directories", Directories},
               {"Existence", Existence},
               {"Removing", Removing},
               {"Moving", Moving},
               {"WorkingDirectory", WorkingDirectory},
               {"Attributes", Attributes},
               {"ExtendedAttributes", ExtendedAttributes},
               {"AccessControl", AccessControl},
               {"Places", Places},
               {"Ids", Ids},
               {"Zuve", Zuve},
               {"NotOffered", NotOffered}};
  const size_t count = sizeof cases / sizeof *cases;
  /* The last byte stays 0 from the static array and ends the text. */
  memset(longPath, 'a', sizeof longPath - 1);
  longPath[0] = '/';
  int failed = 0;
  /* The first three cases run without a connection. If the third one doesn't get it, the others
     are left out, since each would fail for the same reason. */
  for (size_t i = 0; i < count && (fs || i < 3); ++i) {
    const int before = failures;
    cases[i].run();
    printf("%s %s\n", failures == before ? "ok    " : "FAILED", cases[i].name);
    /* Counts a case once, however many of its checks failed. */
    failed += failures != before;
  }
  EXPECT(hdfsDisconnect(fs) == 0);
  Report(count, failed);
  /* The status also covers the last disconnect, which belongs to no case. */
  return failures != 0;
}
