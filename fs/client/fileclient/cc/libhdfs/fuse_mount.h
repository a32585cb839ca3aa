/*
 * Start-up for a daemon that mounts clusters, and its calls on paths. Call fuseInit once,
 * fuseConnectCluster for each cluster, fuseRegister for each mount, and then fuseHeartbeat as often
 * as the cluster wants it, for as long as the mount lives. A daemon has to go into the background
 * before fuseInit: in a child that is forked later, all calls fail with ESTALE.
 *
 * fuse_types.h says what all calls of a mount have in common. Where nothing else is said, a call
 * returns 0, or -1 with errno set. Calls named "...Async..." and "..._async" are not asynchronous:
 * they wait, return what the call without "async" returns, and never call back. Only
 * statfs_async_ll does.
 */
#ifndef VEXA_FUSE_MOUNT_H
#define VEXA_FUSE_MOUNT_H

#include "fuse_types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Start and registration ------------------------------------------------------------------ */

/* Functions of an NFS server: the first takes external servers to which it refers clients, the
 * second makes it forget them. */
typedef int (*add_referrals_fn)(int count, char** names, char** addresses);
typedef int (*clear_referrals_fn)(void);

typedef struct init_params_ {
  uint32_t ra_sessions;   /* files that may be read ahead at the same time */
  uint32_t stats_shmid;   /* the daemon's shared memory; only written to the log */
  uint64_t chunksize;     /* out: bytes in each shard of a mounted file system */
  bool flushInline;       /* send written data at once */
  bool fastLocalDirectIO; /* this data reaches servers of this host through shared memory */
  bool evenlySpreadData;
  uint32_t lib_index;   /* of this library among those that the daemon has loaded */
  char* ticket_path;    /* these three may be NULL */
  char* conf_file;      /* the file that lists the clusters */
  char* core_site_path; /* the file with the options */
  bool isNFS4Client;
  bool usePhantomFilesDir; /* files that are removed while they are open go to a hidden directory */
  bool asyncMode;          /* the daemon makes asynchronous calls */
  int num_async_queues;    /* not used */
  uint32_t numRpcThreads;  /* 0: one */
  add_referrals_fn addReferralsCb; /* with isNFS4Client */
  clear_referrals_fn clearReferralsCb;
} init_params_t;

int fuseInit(const char* logFile, init_params_t* config); /* EIO for any failure */

/* `clusterid` may be NULL. All calls of a mount take the handle `fs`. Once its files are closed,
 * hdfsDisconnect releases it, after finishing what is still under way; callbacks that have begun
 * may still be running then. Within a callback it returns at once, and the rest follows. */
int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterid);

/* `fsId` identifies the mount: pass 0 the first time, and later what came back. `fuse_home`, which
 * may be NULL, is the directory of the files that tell the host's name and id. Returns 0 or an
 * errno; -1 for refused arguments. If `shutdown` is set, trying again is of no use. */
int fuseRegister(hdfsFS fs, const char* fusemnt, int unused, uint64_t* fsId, int* shutdown,
                 bool registerAsNfs, uint32_t hb_interval, char* fuse_home);
/* If `reRegister` is set afterwards, call fuseRegister again with the same id. `heartbeatInterval`,
 * in milliseconds, changes when the cluster wants another one. */
int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                  uint32_t* heartbeatInterval);
int fuseAsyncRegister(hdfsFS fs, const char* fusemnt, int unused, uint64_t* fsId, int* shutdown,
                      bool registerAsNfs, uint32_t hb_interval, char* fuse_home, FuseCreds* creds,
                      CallbackFunc* cb, void* cbArg, void* wa);
int fuseAsyncHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                       uint32_t* heartbeatInterval, FuseCreds* creds, CallbackFunc* cb, void* cbArg,
                       void* wa);
int fuseMarkClient(hdfsFS fs, uint32_t maxRASessions);

/* Stores the names of up to `num` clusters in `list`; free() frees each. After a failure `count` is
 * -1, and the result is an errno, or -1 before fuseInit. */
int fuseGetClusters(char** list, int num, int* count);
int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid); /* 1 or 0; -1 without a client */
int fuseAsyncIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid, FuseCreds* creds, CallbackFunc* cb,
                           void* cbArg, void* wa);
/* Returns an object to pass to a fuse...Secondary call, which frees it. */
void* fuseGetFid(hdfsFS fs, const char* path);
void* fuseAsyncGetFid(hdfsFS fs, const char* path, FuseCreds* creds, CallbackFunc* cb, void* cbArg,
                      void* wa);

uint64_t get_time_of_day(void); /* milliseconds since 1970 */

/* Writes a line of the daemon to the library's log, or before fuseInit to standard error. `file` is
 * a number for the daemon's source file; `level` goes from 0, fatal, to 4. */
void fuseLogging(int file, uint16_t line, uint8_t level, const char* fmt, ...)
    __attribute__((format(printf, 4, 5)));

/* ---- Size and use, in bytes ------------------------------------------------------------------ */

/* Of the volume that holds `f`, if it has a quota; else of the cluster. `f` may be NULL. */
int statfs_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used);
void statfs_async_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used, void* creds,
                     CallbackFunc* cb, void* cbArg, void* wa);
/* Of the cluster. */
int get_diskstatus(hdfsFS fs, uint64_t* cap, uint64_t* used);
int get_diskstatus_async(hdfsFS fs, uint64_t* cap, uint64_t* used, FuseCreds* creds,
                         CallbackFunc* cb, void* cbArg, void* wa);
int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used);
/* Of the container that holds the file's name. All ones with errno after a failure. */
uint64_t getNameContainerSize_ll(hdfsFS fs, FuseFid* f);

/* ---- Tiers ----------------------------------------------------------------------------------- */

/* `cmd` is "offload", "recall", "tierjobabort" or "tierjobstatus". Returns 0 or an errno, also for
 * the state of a job: EEXIST while it runs, ENOENT when there is none. */
int tierop_ll(hdfsFS fs, FuseFid* fid, char* file, char* cmd);
int tierop_async_ll(hdfsFS fs, FuseFid* fid, char* file, char* cmd, FuseCreds* creds,
                    CallbackFunc* cb, void* cbArg, void* wa);

/* ---- Calls on paths -------------------------------------------------------------------------- */

/* NULL with errno after a failure. */
hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode, uint8_t createFile);
hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask, mode_t mode);
int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* ffa);
int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode);
int fuseChown(hdfsFS fs, const char* path, int uid, int gid);
int fuseTruncate(hdfsFS fs, const char* path, tOffset newSize);
int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int mask);
struct timespec;
/* Access time, then the time of the last change, as for utimensat. */
int fuseUtimens(hdfsFS fs, const char* path, const struct timespec* tv);

/* `buf` has three areas of `bufSize` bytes each. For each entry, the first gets a struct stat, the
 * second a byte with the length of its name, the name and a zero, and the third a uint64_t, its
 * cookie. Pass a `cookie` of 0 at first, and afterwards that of the last entry. Without further
 * entries, `numEntries` is 0. */
int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie, char* buf,
                      uint32_t bufSize);

/* These return an errno when the operation fails, and -1 only for refused arguments. */
int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode, dev_t dev);
int fuseReadLink(hdfsFS fs, const char* path, char* buf, size_t bufsize);
int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath);

#ifdef __cplusplus
}
#endif

#endif
