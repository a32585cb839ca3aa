/*
 * The C file API of the Vexa platform: files of a cluster from C programs.
 *
 *   hdfsFS fs = hdfsConnect("default", 0);
 *   hdfsFile file = hdfsOpenFile(fs, "/user/me/notes", O_WRONLY, 0, 0, 0);
 *   hdfsWrite(fs, file, "text", 4);
 *   hdfsCloseFile(fs, file);
 *   hdfsDisconnect(fs);
 *
 * Where nothing else is said, a call that fails returns -1 or NULL and sets errno; one that
 * succeeds leaves errno as it was, or 0. Errors that any call may report:
 *   EINVAL        a NULL handle, a NULL or empty path, a negative number
 *   ENAMETOOLONG  a path of more than 4095 bytes
 *   ENOENT        there is nothing at the path
 *   ENOTDIR       the path goes on below something that isn't a directory
 *   EACCES, EPERM the handle's user may not do this
 *   EIO, ETIMEDOUT, EHOSTDOWN and the like: no server could serve the request
 *   127           the user's ticket for the cluster has expired
 *   20020, 20021  the user has no ticket, or one that isn't valid
 *   ESTALE        the open file has been removed or replaced
 * The comments below name only errors that aren't in this list.
 *
 * A path is absolute, relative to the process's working directory, or a URI "vexafs:///path". The
 * handle alone says in which cluster it lies: a URI's host is ignored, and "/vexa/NAME" is a
 * directory like any other.
 *
 * Any number of threads may use a handle at the same time, until a call that releases it begins. A
 * thread that is cancelled never ends in the middle of a call.
 *
 * After fork(), only the parent may go on: in the child, calls that need a handle and new
 * connections fail with ESTALE. A child that wants to use a cluster is forked before the first
 * connect, or runs a program of its own.
 *
 * Daemons close inherited descriptors before the first call, not after it. Plugins don't call the
 * library while they are being loaded: that can hang for ever.
 *
 * When the line of a cluster in the cluster list gets the servers of another cluster, programs have
 * to start anew, as files of both may have the same ids.
 *
 * What other hosts change shows up late:
 *   - Names are remembered for up to 5 seconds. Until then, a file or directory that another host
 *     has moved is still found under its old name, and new files go there. The option
 *     "fs.vexa.disable.namecache" (see share/doc/vexa-client/OPTIONS.md) turns this off, but costs
 *     more requests. Removing, renaming and appending always act on what has the name now.
 *   - A file that is open for reading keeps the size that it had when it was opened. As long as the
 *     process has it open, opening it anew and hdfsGetPathInfo may give that size, too, for up to 5
 *     seconds after another process has changed it. Who follows a growing file closes it first.
 *   - While a file grows, readers in other processes may see zeros where data is still on its way.
 *   - Programs that append to the same file at the same time overwrite each other's data.
 *
 * When memory runs out, the program ends.
 */
#ifndef VEXA_HDFS_H
#define VEXA_HDFS_H

#include <fcntl.h> /* O_RDONLY, O_WRONLY, O_RDWR, O_APPEND */
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <time.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t tSize;   /* bytes that one call moves */
typedef int64_t tOffset; /* a place in a file, or a size */
typedef time_t tTime;    /* seconds since 1970 */
typedef uint16_t tPort;

typedef struct hdfs_internal* hdfsFS;       /* a connection to a cluster, as some user */
typedef struct hdfsFile_internal* hdfsFile; /* an open file with its position */
struct hdfsBuilder;                         /* what to connect to */

typedef enum tObjectKind {
  kObjectKindFile = 'F', /* everything but directories */
  kObjectKindDirectory = 'D'
} tObjectKind;

typedef struct {
  tObjectKind mKind;
  char* mName; /* the path */
  tTime mLastMod;
  tOffset mSize;
  short mReplication;
  tOffset mBlockSize;
  char* mOwner; /* a number when the user or group has no name */
  char* mGroup;
  short mPermissions; /* mode bits */
  tTime mLastAccess;
} hdfsFileInfo;

struct hdfsReadStatistics {
  uint64_t totalBytesRead;
  uint64_t totalLocalBytesRead; /* from servers on this machine */
  uint64_t totalShortCircuitBytesRead;
  uint64_t totalZeroCopyBytesRead;
};

/* ---- Connections ------------------------------------------------------------------------------
 *
 * All connections of a process to one cluster share their caches. Each call below returns a handle,
 * which hdfsDisconnect releases, or NULL: ENOENT for an unknown cluster, EAGAIN while the default
 * cluster can't be asked about it or has host names that can't be looked up. `host` is a ZUVE
 * server of the cluster, or with port 0 the cluster's name; "default" stands for the first cluster
 * of the cluster list. Acting as another user needs impersonation rights. A process that never had
 * them does everything as its own user. One that has or had them, but lacks them on this cluster,
 * gets EACCES. So do calls on secure clusters with a handle for another user from before it got
 * them. On clusters without security, such a process acts as the other user all the same, unless
 * VEXA_IMPERSONATION_ENABLED is set and this machine doesn't list the process's user. */

hdfsFS hdfsConnect(const char* host, tPort port);
hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user);
hdfsFS hdfsConnectAsUid(const char* host, tPort port, uid_t uid);
/* The same, but with caches of their own. */
hdfsFS hdfsConnectNewInstance(const char* host, tPort port);
hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user);

/* Returns 0 and frees the handle. Close its files first. */
int hdfsDisconnect(hdfsFS fs);

/* Returns an empty builder, which hdfsFreeBuilder frees, or NULL with ENOMEM. */
struct hdfsBuilder* hdfsNewBuilder(void);
/* Strings aren't copied: they have to outlive the builder. The user name and the ticket path are
 * ignored: the process's own user connects. */
void hdfsBuilderSetForceNewInstance(struct hdfsBuilder* bld);
void hdfsBuilderSetNameNode(struct hdfsBuilder* bld, const char* nn);
void hdfsBuilderSetNameNodePort(struct hdfsBuilder* bld, tPort port);
void hdfsBuilderSetUserName(struct hdfsBuilder* bld, const char* userName);
void hdfsBuilderSetKerbTicketCachePath(struct hdfsBuilder* bld, const char* kerbTicketCachePath);
/* Returns 0, or -ENOMEM. The option is ignored: options come from the core-site file. */
int hdfsBuilderConfSetStr(struct hdfsBuilder* bld, const char* key, const char* val);
/* Returns a handle as hdfsConnect does. The builder can be used again. */
hdfsFS hdfsBuilderConnect(struct hdfsBuilder* bld);
/* `bld` may be NULL. */
void hdfsFreeBuilder(struct hdfsBuilder* bld);

/* These are settings of the whole process. */

/* Returns 0, or a positive errno; then the former tickets stay in use. */
int hdfsSetTicketAndKeyFile(const char* fname);
/* How long a request may take. Returns 0, or -1 unless `seconds` is between 30 and 904. */
int hdfsSetRpcTimeout(int seconds);
/* How many writes a server gets at a time, or more if it is slow. Returns the former number, 0 for
 * the default, or -1 with EINVAL. Call it before the first connect. */
int hdfsSetThreads(int threads);

/* ---- Open files -------------------------------------------------------------------------------*/

/* Returns an open file, which hdfsCloseFile closes, or NULL. O_RDONLY opens a file that exists.
 * O_WRONLY and O_RDWR create it, with the directories above it, or truncate an existing one; with
 * O_APPEND its data stays and writes begin at its end. Other flags, such as O_EXCL, are ignored.
 * `blocksize` is 0 or a multiple of 65536 (else EINVAL): the size of the chunks that are spread
 * over servers. `bufferSize` and `replication` are ignored; the volume decides on replication. A
 * directory gives EINVAL, or EISDIR when it is opened for writing. */
hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize);
/* The same. When a file is opened for writing, `nameSizeInBytes`, which may be NULL, receives the
 * size of the container that holds its name. */
hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, tSize* nameSizeInBytes);
/* The same; `mode` is ignored. */
hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int bufferSize,
                              short replication, tSize blocksize, tSize* nameSizeInBytes, int mode);

/* Returns 0 when all written data has reached the servers, else -1 with the error of a write. Frees
 * the file in both cases. */
int hdfsCloseFile(hdfsFS fs, hdfsFile file);

/* Return the number of bytes read, or -1. It is less than `length` only when the file ends there,
 * and 0 at the end. EINVAL for a file that was opened with O_WRONLY. hdfsPread reads at `position`
 * and leaves the file's own position alone. */
tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length);

/* Return `length`, or -1; EINVAL for a file that was opened with O_RDONLY. The data may still be on
 * its way: hdfsFlush and hdfsCloseFile tell whether it has arrived. If it can't be stored (ENOSPC,
 * EDQUOT), these two and all further writes to the file fail, until all handles that write to the
 * file are closed.
 * hdfsPwrite writes at `position` and leaves the file's own position alone. */
tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length);
tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length);

/* Return 1 for a file that was opened with O_RDONLY, or with O_WRONLY; else 0. */
int hdfsFileIsOpenForRead(hdfsFile file);
int hdfsFileIsOpenForWrite(hdfsFile file);

/* Returns 0 when the servers have all written data, else -1 with the error of a write. */
int hdfsFlush(hdfsFS fs, hdfsFile file);
/* Returns 0; the position may lie beyond the end of the file. */
int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos);
tOffset hdfsTell(hdfsFS fs, hdfsFile file);
/* Returns the low 32 bits of the file's size, wherever the position is. */
int hdfsAvailable(hdfsFS fs, hdfsFile file);

/* Returns 0 and a new record, which hdfsFileFreeReadStatistics frees; ENOMEM. */
int hdfsFileGetReadStatistics(hdfsFile file, struct hdfsReadStatistics** stats);
/* Returns how many bytes came from other machines. */
int64_t hdfsReadStatisticsGetRemoteBytesRead(const struct hdfsReadStatistics* stats);
/* `stats` may be NULL. */
void hdfsFileFreeReadStatistics(struct hdfsReadStatistics* stats);

/* Returns 1, or -1: EPERM when the file is shorter, EBUSY while this process has it open. */
int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength);

/* Returns the rights (1 to read, 4 to modify) that a file opened with these flags needs. */
int getVexaAccessBits(int flags);

/* ---- Reading into buffers of the library ------------------------------------------------------*/

struct hadoopRzOptions;
struct hadoopRzBuffer;

/* Returns a buffer with the next bytes of a file that was opened with O_RDONLY, at most
 * `maxLength`, or NULL with an errno. hadoopRzBufferFree frees it. `opts` may be NULL. */
struct hadoopRzBuffer* hadoopReadZero(hdfsFile file, struct hadoopRzOptions* opts,
                                      int32_t maxLength);
/* Returns the number of bytes: 0 at the end of the file, and for NULL. */
int32_t hadoopRzBufferLength(const struct hadoopRzBuffer* buffer);
/* Returns the bytes; NULL at the end of the file, and for NULL. */
const void* hadoopRzBufferGet(const struct hadoopRzBuffer* buffer);
void hadoopRzBufferFree(hdfsFile file, struct hadoopRzBuffer* buffer);

/* The same as hdfsRead, but EBADF for a NULL file. */
tSize readDirect(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
/* Always returns 0. */
int hdfsFileUsesDirectRead(hdfsFile file);
/* Does nothing. */
void hdfsFileDisableDirectRead(hdfsFile file);

/* ---- Names ------------------------------------------------------------------------------------*/

/* Return 0 when the path exists. hdfsExists may answer from a cache, whose entries live for some
 * seconds; hdfsExists2 always asks the servers. */
int hdfsExists(hdfsFS fs, const char* path);
int hdfsExists2(hdfsFS fs, const char* path);
/* hdfsExists, or with `skipCache` hdfsExists2. */
int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache);

/* Returns 0. A directory has to be empty unless `recursive` is given (ENOTEMPTY). The root can't be
 * deleted: EINVAL. */
int hdfsDelete(hdfsFS fs, const char* path, int recursive);
/* Returns 0. If `newPath` is a file, it is replaced; if it is a directory, `oldPath` moves into it.
 * Neither path may be a URI. EXDEV between clusters. */
int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* Gives a file a second name. Returns 0; EISDIR for a directory, EEXIST when `newPath` exists.
 * Neither path may be a URI. */
int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath);

/* Returns 0, also when the directory exists. Creates the directories above it, too. */
int hdfsCreateDirectory(hdfsFS fs, const char* path);
/* The same; `nameSizeInBytes`, which may be NULL, receives the size of the container that holds the
 * name. */
int hdfsCreateDirectory2(hdfsFS fs, const char* path, tSize* nameSizeInBytes);
int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, tSize* nameSizeInBytes, int mode);

/* Returns the entries, which hdfsFreeFileInfo frees, and their number in `numEntries`. For an empty
 * directory that is 0, and the result isn't NULL; it needn't be freed. */
hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries);
/* Returns one record, which hdfsFreeFileInfo frees. Links aren't followed. */
hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path);
/* Frees records and their strings. Unless `numEntries` is their number, it frees nothing and sets
 * errno to EINVAL. */
void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries);

/* The working directory, where relative paths begin. The whole process has only one. */

/* Returns `buffer`, or NULL with ERANGE when it is too small. */
char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize);
/* Returns 0, also when there is no such directory. "$USERNAME" in the path stands for the process's
 * user. */
int hdfsSetWorkingDirectory(hdfsFS fs, const char* path);

/* ---- Attributes -------------------------------------------------------------------------------*/

/* Returns 0. NULL leaves the owner or group as it is. EINVAL for unknown names. */
int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group);
/* Returns 0. -1 leaves the owner or group as it is; EINVAL when both are -1. */
int hdfsChown2(hdfsFS fs, const char* path, int uid, int gid);
/* Returns 0. */
int hdfsChmod(hdfsFS fs, const char* path, short mode);
/* Return 0. 0 leaves a time as it is; EINVAL when both are 0, and for times after 2105. */
int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime);
int hdfsUtimeMillis(hdfsFS fs, const char* path, uint64_t mtime, uint64_t atime);

/* Returns 0. `name` has a prefix such as "user.", and no terminating zero is needed; the value must
 * not be empty. E2BIG when it is too long for a request. */
int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, char* value,
                 int valueLen);
/* Returns the length of the value. Unless `val` is NULL, the value is copied there, without a
 * terminating zero. ERANGE when `size` is too small; ENODATA when there is no such attribute. */
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size);

/* ---- Access control expressions ---------------------------------------------------------------
 *
 * Besides the mode, they say who may do what with a file or directory, as in
 * "u:alice | (g:staff & !r:guest)". The terms are a user, group or role (u:, g:, r:), times since
 * the last change or read in days or seconds (m:30d, a:60s), a size in b, k, m or g (s:10k), and
 * everybody (p), by itself.
 *
 * Links are followed, at most 8 to a file (EINVAL). */

typedef struct {
  char* readAce;
  char* writeAce;
  char* executeAce;
  char* addChildAce; /* the last four are for directories */
  char* deleteChildAce;
  char* lookupAce;
  char* readDirAce;
} hdfsFileAces;

/* These two return 0 or a positive errno, and set errno to it; EBADF for a NULL handle. */

/* Points the fields of `faces` at strings in `aceBuf`; fields without an expression stay as they
 * are. ERANGE unless the buffer has room for all strings and another 10 bytes for each. */
int hdfsGetAces(hdfsFS fs, const char* path, void* aceBuf, int bufLen, hdfsFileAces* faces);
/* With `isSet`, all expressions of the file are replaced; without it, those for which `faces` has
 * NULL stay. With `isRecursive`, everything below a directory gets the resulting expressions, too,
 * until something fails; links, tables and devices there are left out. Files that others remove or
 * rename meanwhile don't end it, but give ENOENT or ESTALE once all others have theirs. EINVAL for
 * a malformed expression, ENOENT for an unknown user or group, ENOSYS when the cluster doesn't
 * support expressions. */
int hdfsSetAces(hdfsFS fs, const char* path, hdfsFileAces* faces, int isSet, int isRecursive);

/* Returns 0. Removes all expressions of a file; ENODATA when it has none, EBADF as above. */
int hdfsDeleteAces(hdfsFS fs, const char* path);

/* ---- Where things are -------------------------------------------------------------------------*/

/* Returns a list with an entry for each chunk in the range: the list of the hosts that hold it. All
 * lists end with NULL; hdfsFreeHosts frees them. EINVAL for a range that begins beyond the end of
 * the file. */
char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length);
void hdfsFreeHosts(char*** blockHosts);

/* Always returns 268435456. */
tOffset hdfsGetDefaultBlockSize(hdfsFS fs);
/* Returns the chunk size of the path, or else of the nearest directory above it that exists. */
tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path);
/* Return bytes of the whole cluster. */
tOffset hdfsGetCapacity(hdfsFS fs);
tOffset hdfsGetUsed(hdfsFS fs);

/* Returns the low 32 bits of the size of the container that holds the path's name; 0 after a
 * failure. */
tSize hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path);
/* Returns a string, which free() frees. ENOENT for an unknown volume, EBADF for a NULL handle. */
char* hdfsGetVolumeName(hdfsFS fs, uint32_t volid);

/* These return 0, a positive errno, or -1 with errno set (EBADF for a NULL handle). `path` has room
 * for 4096 bytes. A file's id is written "container.number.uniquifier". */
int hdfsGetPathFromFid2(hdfsFS fs, uint32_t c, uint32_t i, uint32_t u, char* path);
int hdfsGetPathFromFidStr(hdfsFS fs, char* fidStr, char* path);
/* The name of a table's index; ENOENT for one without a name. `name` has room for 256 bytes. */
int hdfsGetIndexNameFromFids(hdfsFS fs, uint32_t Tc, uint32_t Ti, uint32_t Tu, uint32_t Ic,
                             uint32_t Ii, uint32_t Iu, char* name);

/* ---- For programs with a Java virtual machine ---------------------------------------------------
 *
 * In other programs these calls fail with errno 255. Java exceptions are printed; errno tells their
 * kind. */

/* These two read Java's configuration. They return 0 or a positive errno. */

/* `val` receives a string, which hdfsConfStrFree frees, or NULL when the key has no value. */
int hdfsConfGetStr(const char* key, char** val);
/* `val` stays as it is when the key has no value. */
int hdfsConfGetInt(const char* key, int32_t* val);
void hdfsConfStrFree(char* val);

/* Returns 0. Allows Java's local sockets to lie in any directory. */
int hdfsDisableDomainSocketSecurity(void);

/* Returns options, which hadoopRzOptionsFree frees, or NULL. hadoopReadZero ignores them. */
struct hadoopRzOptions* hadoopRzOptionsAlloc(void);
/* Return 0. `className` is a Java class, "java/lang/Object", or NULL for none; EINVAL when there is
 * no such class. */
int hadoopRzOptionsSetSkipChecksum(struct hadoopRzOptions* opts, int skip);
int hadoopRzOptionsSetByteBufferPool(struct hadoopRzOptions* opts, const char* className);
void hadoopRzOptionsFree(struct hadoopRzOptions* opts);

/* ---- For services of the platform -------------------------------------------------------------*/

/* Asks the ZUVE for its present addresses. Returns 0 when it has answered; EBADF for a NULL
 * handle. */
int updateZuveInfo(hdfsFS fs);
/* Returns when the file with these addresses was last written, or 0 if there is none. EBADF as
 * above. */
int zuveInfoFileModTime(hdfsFS fs);
/* Tells the library that this process is the machine's host-statistics service. EBADF as above. */
void markAsHostStats(hdfsFS fs);

/* ---- Not offered: all return -1 with ENOTSUP --------------------------------------------------*/

int hdfsCopy(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
int hdfsMove(hdfsFS srcFS, const char* src, hdfsFS dstFS, const char* dst);
/* Replication is a property of volumes. */
int hdfsSetReplication(hdfsFS fs, const char* path, int16_t replication);

#ifdef __cplusplus
}
#endif

#endif
