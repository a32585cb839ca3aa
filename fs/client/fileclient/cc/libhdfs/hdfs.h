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
 * succeeds may leave errno changed. Errors that any call may report:
 *   EINVAL        a NULL handle, a NULL or empty path, a negative number
 *   ENAMETOOLONG  a path of more than 4095 bytes
 *   ENOENT        nothing is there; ENOTDIR: a file is, where the path needs a directory
 *   EACCES, EPERM the handle's user may not do this
 *   EIO, ETIMEDOUT, EHOSTDOWN and the like: no server could serve the request
 *   127           the user's ticket for the cluster has expired
 *   20020, 20021  he has none, or one that isn't valid
 *   ESTALE        the open file has been removed or replaced
 * Only further ones are named below.
 *
 * A path is absolute, relative to the process's working directory, or a URI "vexafs:///path".
 *
 * Any thread may use any handle, several at a time. A handle must not be used after the call that
 * releases it has begun. A thread that is cancelled ends before a call, never during it.
 *
 * After fork(), only the parent may go on: in the child, calls that need a handle and new
 * connections fail with ESTALE. A child that wants to use a cluster is forked before the first
 * connect, or runs a program of its own.
 *
 * What other hosts do shows late:
 *   - Names are remembered for up to 5 seconds. A file or directory that another host has moved is
 *     still found under its old name meanwhile, and new files go there. The option
 *     "fs.vexa.disable.namecache" ends that, for more requests. What is removed, renamed or
 *     appended to is always what has the name now.
 *   - Who reads a file knows the size that it had when he opened it.
 *   - Two who append to a file at the same time write over each other.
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
  kObjectKindFile = 'F', /* all that is no directory */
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
 * All connections of a process to one cluster share what they know about it. Each call below
 * returns a handle for hdfsDisconnect, or NULL: ENOENT for an unknown cluster. `host` is a ZUVE
 * server of the cluster, or with port 0 the cluster's name; "default" stands for the first cluster
 * of the cluster list. Acting as another user needs impersonation rights; without them everything
 * is done as the process's own user. */

hdfsFS hdfsConnect(const char* host, tPort port);
hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user);
hdfsFS hdfsConnectAsUid(const char* host, tPort port, uid_t uid);
/* The same, sharing nothing with other connections. */
hdfsFS hdfsConnectNewInstance(const char* host, tPort port);
hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user);

/* Returns 0 and frees the handle; files must have been closed. */
int hdfsDisconnect(hdfsFS fs);

/* Returns an empty builder for hdfsFreeBuilder, or NULL with ENOMEM. */
struct hdfsBuilder* hdfsNewBuilder(void);
/* These return nothing. Texts are kept by address: they have to outlive the builder. The user name
 * and the ticket path are accepted and not used: the process's own user connects. */
void hdfsBuilderSetForceNewInstance(struct hdfsBuilder* bld);
void hdfsBuilderSetNameNode(struct hdfsBuilder* bld, const char* nn);
void hdfsBuilderSetNameNodePort(struct hdfsBuilder* bld, tPort port);
void hdfsBuilderSetUserName(struct hdfsBuilder* bld, const char* userName);
void hdfsBuilderSetKerbTicketCachePath(struct hdfsBuilder* bld, const char* kerbTicketCachePath);
/* Returns 0, or -ENOMEM. Options are accepted and not used: they come from the core-site file. */
int hdfsBuilderConfSetStr(struct hdfsBuilder* bld, const char* key, const char* val);
/* Returns a handle as hdfsConnect does. The builder stays, for more connections. */
hdfsFS hdfsBuilderConnect(struct hdfsBuilder* bld);
/* Returns nothing; frees the builder, which may be NULL. */
void hdfsFreeBuilder(struct hdfsBuilder* bld);

/* For the whole process. */

/* Returns 0, or a positive errno; the former tickets stay then. */
int hdfsSetTicketAndKeyFile(const char* fname);
/* Returns 0, or -1 unless `seconds` is between 30 and 904: what a request may take. */
int hdfsSetRpcTimeout(int seconds);
/* Returns the former number of threads that send written data, 0 for the usual one, or -1 with
 * EINVAL. Call it before the first connect. */
int hdfsSetThreads(int threads);

/* ---- Open files -------------------------------------------------------------------------------*/

/* Returns a file for hdfsCloseFile, or NULL. O_RDONLY opens a file that exists. O_WRONLY and O_RDWR
 * make it, and the directories above it, or cut an existing one to nothing; with O_APPEND it stays
 * as it is and writes begin at its end. Other flags, O_EXCL for instance, change nothing.
 * `blocksize` is 0 or a multiple of 65536 (EINVAL): the size of the chunks that are spread over
 * servers. `bufferSize` isn't used, and `replication` is up to the volume. For a directory EINVAL,
 * or EISDIR to write. */
hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize);
/* The same. When a file is opened for writing, `nameSizeInBytes`, which may be NULL, receives the
 * size of the container that holds its name. */
hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, tSize* nameSizeInBytes);
/* The same; `mode` isn't used. */
hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int bufferSize,
                              short replication, tSize blocksize, tSize* nameSizeInBytes, int mode);

/* Returns 0 when all that was written has reached the servers, else -1 with the error of a write.
 * Frees the file in both cases. */
int hdfsCloseFile(hdfsFS fs, hdfsFile file);

/* Return the bytes read, which are fewer than `length` at the end of the file and 0 behind it, or
 * -1; EINVAL for a file that was opened with O_WRONLY. hdfsPread reads at `position` and leaves the
 * file's own position alone. */
tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length);

/* Return `length`, or -1; EINVAL for a file that was opened with O_RDONLY. The data may still be on
 * its way: hdfsFlush and hdfsCloseFile tell whether it has arrived. If it can't (ENOSPC, EDQUOT),
 * they and all further writes to the file fail, until all handles that write to it are closed.
 * hdfsPwrite writes at `position` and leaves the file's own position alone. */
tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length);
tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length);

/* Return 1 for a file that was opened with O_RDONLY, or with O_WRONLY; else 0. */
int hdfsFileIsOpenForRead(hdfsFile file);
int hdfsFileIsOpenForWrite(hdfsFile file);

/* Returns 0 when the servers have all that was written, else -1 with the error of a write. */
int hdfsFlush(hdfsFS fs, hdfsFile file);
/* Returns 0; the position may lie behind the end of the file. */
int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos);
/* Returns the position. */
tOffset hdfsTell(hdfsFS fs, hdfsFile file);
/* Returns the low 32 bits of the file's size, wherever the position is. */
int hdfsAvailable(hdfsFS fs, hdfsFile file);

/* Returns 0 and stores a record for hdfsFileFreeReadStatistics; ENOMEM. */
int hdfsFileGetReadStatistics(hdfsFile file, struct hdfsReadStatistics** stats);
/* Returns the bytes that came from other machines. */
int64_t hdfsReadStatisticsGetRemoteBytesRead(const struct hdfsReadStatistics* stats);
/* Returns nothing; frees the record, which may be NULL. */
void hdfsFileFreeReadStatistics(struct hdfsReadStatistics* stats);

/* Returns 1, or -1: EPERM when the file is shorter, EBUSY while this process has it open. */
int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength);

/* Returns the rights (1 to read, 4 to modify) that a file opened with these flags needs. */
int getVexaAccessBits(int flags);

/* ---- Reading into buffers of the library ------------------------------------------------------*/

struct hadoopRzOptions;
struct hadoopRzBuffer;

/* Returns the next bytes of a file that was opened with O_RDONLY, at most `maxLength`, for
 * hadoopRzBufferFree; NULL with an errno. No options are needed: `opts` may be NULL. */
struct hadoopRzBuffer* hadoopReadZero(hdfsFile file, struct hadoopRzOptions* opts,
                                      int32_t maxLength);
/* Returns how many there are: 0 at the end of the file, and for NULL. */
int32_t hadoopRzBufferLength(const struct hadoopRzBuffer* buffer);
/* Returns the bytes; NULL at the end of the file, and for NULL. */
const void* hadoopRzBufferGet(const struct hadoopRzBuffer* buffer);
/* Returns nothing. */
void hadoopRzBufferFree(hdfsFile file, struct hadoopRzBuffer* buffer);

/* As hdfsRead; EBADF without a file. */
tSize readDirect(hdfsFS fs, hdfsFile file, void* buffer, tSize length);
/* Whether hdfsRead reads with readDirect: returns 0, as there is no difference. */
int hdfsFileUsesDirectRead(hdfsFile file);
/* Returns nothing, and does nothing. */
void hdfsFileDisableDirectRead(hdfsFile file);

/* ---- Names ------------------------------------------------------------------------------------*/

/* Return 0 when the path exists. hdfsExists may answer for some seconds from what is remembered;
 * hdfsExists2 asks the servers, always. */
int hdfsExists(hdfsFS fs, const char* path);
int hdfsExists2(hdfsFS fs, const char* path);
/* The first of them, or with `skipCache` the second. */
int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache);

/* Returns 0. A directory has to be empty unless `recursive` is given (ENOTEMPTY). The root can't be
 * deleted: EINVAL. */
int hdfsDelete(hdfsFS fs, const char* path, int recursive);
/* Returns 0. An existing file is replaced, and into an existing directory the source is moved.
 * Neither path may be a URI. EXDEV between clusters. */
int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath);
/* Returns 0. Links a second name to a file: EISDIR for a directory, EEXIST. Neither path may be a
 * URI. */
int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath);

/* Returns 0, also when the directory exists; makes those above it too. */
int hdfsCreateDirectory(hdfsFS fs, const char* path);
/* The same; `nameSizeInBytes`, which may be NULL, receives the size of the container that holds the
 * name. */
int hdfsCreateDirectory2(hdfsFS fs, const char* path, tSize* nameSizeInBytes);
int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, tSize* nameSizeInBytes, int mode);

/* Returns the entries for hdfsFreeFileInfo, and their number in `numEntries`. An empty directory
 * gives 0 of them and isn't NULL; nothing has to be freed then. */
hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries);
/* Returns one record for hdfsFreeFileInfo; a link is described itself. */
hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path);
/* Returns nothing; frees records with their texts. Sets EINVAL, and frees nothing, unless
 * `numEntries` is their number. */
void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries);

/* One directory for the whole process, where relative paths begin. */

/* Returns `buffer`, or NULL with ERANGE when it is too small. */
char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize);
/* Returns 0; doesn't look whether the directory exists. "$USERNAME" in it stands for the process's
 * user. */
int hdfsSetWorkingDirectory(hdfsFS fs, const char* path);

/* ---- Attributes -------------------------------------------------------------------------------*/

/* Returns 0. A NULL owner or group stays. EINVAL for unknown names. */
int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group);
/* Returns 0. An id of -1 stays; EINVAL when both are. */
int hdfsChown2(hdfsFS fs, const char* path, int uid, int gid);
/* Returns 0. */
int hdfsChmod(hdfsFS fs, const char* path, short mode);
/* Return 0. A time of 0 stays; EINVAL when both are, and for times after 2105. */
int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime);
int hdfsUtimeMillis(hdfsFS fs, const char* path, uint64_t mtime, uint64_t atime);

/* Returns 0. `name` has a prefix such as "user." and needs no end; the value must not be empty.
 * E2BIG when a request has no room for it. */
int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, char* value,
                 int valueLen);
/* Returns the length of the value, which is copied without a zero behind it unless `val` is NULL.
 * ERANGE when `size` is less; ENODATA without such an attribute. */
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size);

/* ---- Access control expressions ---------------------------------------------------------------
 *
 * They say who may do what with a file or directory, besides its mode, as in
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

/* Points the fields of `faces` at texts in `aceBuf`; fields without an expression stay as they are.
 * ERANGE unless the buffer has room for all texts and 10 bytes for each. */
int hdfsGetAces(hdfsFS fs, const char* path, void* aceBuf, int bufLen, hdfsFileAces* faces);
/* `isSet` replaces all expressions of the file; otherwise those for which `faces` has NULL stay.
 * `isRecursive` gives what results to everything below a directory, too, also through links; the
 * first failure ends that. EINVAL for a malformed expression, ENOENT for an unknown user or group,
 * ENOSYS when the cluster doesn't support them. */
int hdfsSetAces(hdfsFS fs, const char* path, hdfsFileAces* faces, int isSet, int isRecursive);

/* Returns 0. Removes all expressions of a file; ENODATA when it has none, EBADF as above. */
int hdfsDeleteAces(hdfsFS fs, const char* path);

/* ---- Where things are -------------------------------------------------------------------------*/

/* Returns, for hdfsFreeHosts, the names of the hosts that hold each chunk of the range: lists that
 * end with NULL, in a list that ends with NULL. EINVAL for a range that begins behind the end. */
char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length);
/* Returns nothing. */
void hdfsFreeHosts(char*** blockHosts);

/* Returns 268435456. */
tOffset hdfsGetDefaultBlockSize(hdfsFS fs);
/* Returns the chunk size of the path, or else of the nearest directory above it that exists. */
tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path);
/* Return bytes of the whole cluster. */
tOffset hdfsGetCapacity(hdfsFS fs);
tOffset hdfsGetUsed(hdfsFS fs);

/* Returns the low 32 bits of the size of the container that holds the path's name; 0 when it can't
 * be found out. */
tSize hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path);
/* Returns a text for free(). ENOENT for an unknown volume, EBADF for a NULL handle. */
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
 * In others these fail with errno 255. Java exceptions are printed; errno tells the kind. */

/* Return 0 or a positive errno: what Java's configuration says. */

/* `val` receives a text for hdfsConfStrFree, or NULL when the key has no value. */
int hdfsConfGetStr(const char* key, char** val);
/* `val` holds the default, and stays when the key has no value. */
int hdfsConfGetInt(const char* key, int32_t* val);
/* Returns nothing. */
void hdfsConfStrFree(char* val);

/* Returns 0. Java's local sockets may then lie in any directory. */
int hdfsDisableDomainSocketSecurity(void);

/* Returns options for hadoopRzOptionsFree, or NULL. hadoopReadZero accepts and doesn't use them. */
struct hadoopRzOptions* hadoopRzOptionsAlloc(void);
/* Return 0. `className` is a Java class, "java/lang/Object", or NULL for none; EINVAL when there is
 * no such class. */
int hadoopRzOptionsSetSkipChecksum(struct hadoopRzOptions* opts, int skip);
int hadoopRzOptionsSetByteBufferPool(struct hadoopRzOptions* opts, const char* className);
/* Returns nothing. */
void hadoopRzOptionsFree(struct hadoopRzOptions* opts);

/* ---- For services of the platform -------------------------------------------------------------*/

/* Returns 0 when the ZUVE has told its present addresses. EBADF for a NULL handle. */
int updateZuveInfo(hdfsFS fs);
/* Returns when the file with these addresses was written, 0 without one. EBADF as above. */
int zuveInfoFileModTime(hdfsFS fs);
/* Returns nothing. This process is the machine's host-statistics service. EBADF as above. */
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
