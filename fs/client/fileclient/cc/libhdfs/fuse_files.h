/*
 * Files and their data, for a daemon that serves the kernel's requests: what fuse_types.h says of
 * "..._ll" and "..._async_ll" holds here.
 *
 * A handle belongs to the daemon from open to close. Written data may stay in the library for a
 * while; an error that it meets then comes back from the next flush or close.
 *
 * Where nothing else is said, a blocking call returns 0, or -1 with errno set.
 */
#ifndef VEXA_FUSE_FILES_H
#define VEXA_FUSE_FILES_H

#include <sys/uio.h>

#include "fuse_types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Open and create ------------------------------------------------------------------------- */

/* How the daemon locks a file while the library reads ahead of its reader. The asynchronous form
 * calls `cb` once it has the lock; `wa` is memory for the daemon until then. */
typedef struct fuse_lock_wa {
  int qid;
  int mode;
  void* task;
  CallbackFunc* cb;
  void* cbArg;
  struct fuse_lock_wa* wnext;
} FuseLockWA;
typedef void FuseAsyncLockCbFunc(uint64_t arg, CallbackFunc* cb, void* cbArg, FuseLockWA* wa);
typedef void FuseAsyncUnlockCbFunc(uint64_t arg);

/* Regular files only; rights aren't checked. Of the locks, which may be NULL, the asynchronous pair
 * is for daemons that serve NFS version 4. NULL with errno after a failure. */
hdfsFile open_ll(hdfsFS fs, FuseFid* f, int flags, int mode, void (*ralockcb)(uint64_t),
                 void (*raunlockcb)(uint64_t), FuseAsyncLockCbFunc* ralockacb,
                 FuseAsyncUnlockCbFunc* raunlockacb, uint64_t cbarg, bool skipOwnerPermCheck);
void open_async_ll(hdfsFS fs, FuseFid* f, int flags, int mode, FuseAsyncLockCbFunc* lockCb,
                   FuseAsyncUnlockCbFunc* unlockCb, uint64_t racbArg, bool skipOwnerPermCheck,
                   hdfsFile* outHFile, void* creds, CallbackFunc* cb, void* cbArg, void* owa);

/* A new file, or with `dev` and a mode that says so a special one. It isn't open afterwards.
 * `mask` is the umask. An existing regular file will do, if there is `attr` and O_EXCL isn't in
 * `flags`. The last four may be NULL. Returns 0 or the errno, also in errno. */
int create_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask, mode_t mode,
              uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid, FuseFileAttr* attr);
void create_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask,
                     mode_t mode, uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void* cwa);

/* ---- Reading --------------------------------------------------------------------------------- */

/* Hands out the library's own pages: `iov` describes their bytes. `iov` and `pageList` have room for
 * each piece of 8 KiB that the range touches; `outIovCount` tells how many are used. After a read
 * that returned data the daemon calls release_pages, once, with that count and `pread`, before it
 * closes the file.
 *
 * `dora` lets the library choose whether to go through its cache, by how the file is read;
 * `skip_cache` rules that out. `eofp` is set when there is no more data. Returns the bytes, or -1
 * with errno. The callback gets the bytes or a negative errno; -1 for refused arguments. */
tSize read_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* outIovCount, uint64_t offset,
              uint32_t length, bool* eofp, void* pageList, int* pread, int dora, int skip_cache);
void read_async_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* outIovCount, uint64_t offset,
                   uint32_t length, bool* eofp, void* pageList, int* pread, int dora,
                   int skip_cache, void* creds, CallbackFunc* cb, void* cbArg, void* rwa);
void release_pages(hdfsFile file, void* pageList, int pageCount, int pread);
void fuseSetMaxCachedPages(uint64_t val); /* of 8 KiB, for all files */

/* Copies. Returns the bytes, or -1 with errno. */
tSize fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset, int dora,
               int skip_cache);
/* Fetches that range in pieces of `rasize` bytes, last byte included, without waiting. */
void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t rasize);

/* ---- Writing --------------------------------------------------------------------------------- */

/* All of the data is taken, or none. They return the bytes, or -1 with errno; the callback gets the
 * same. */
tSize writev_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int iovCount, uint64_t offset,
                uint32_t length);
tSize fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset);
void writev_async_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int iovCount, uint64_t offset,
                     uint32_t length, void* creds, CallbackFunc* cb, void* cbArg, void* wwa);

/* Sends what was written; with `do_disk_flush`, it lasts afterwards. Callbacks get -1 for any
 * error; flush_async_ll tells EINVAL without a handle. The calls on ids do nothing for files that
 * aren't known here. */
int flush_ll(hdfsFS fs, hdfsFile file, bool do_disk_flush);
int fuseFlushBuffers(hdfsFS fs, hdfsFile file); /* returns the errno of a failed flush */
void flush_async_ll(hdfsFS fs, hdfsFile file, CallbackFunc* cb, void* cbArg, void* flwa);
int flush_ino_ll(hdfsFS fs, FuseFid* fuseFid);
void flush_ino_async_ll(hdfsFS fs, FuseFid* fuseFid, CallbackFunc* cb, void* cbArg, void* fiwa);

/* ---- Close ----------------------------------------------------------------------------------- */

/* Wait for reads and writes under way. Whatever they return, the handle is gone; only refused
 * arguments leave it. Without `flush`, data is still sent, but nobody learns of errors. */
int closefile_ll(hdfsFS fs, hdfsFile file, bool flush);
int fuseCloseFile(hdfsFS fs, hdfsFile file);
void closefile_async_ll(hdfsFS fs, hdfsFile file, bool flush, void* creds, CallbackFunc* cb,
                        void* cbArg, void* clwa);

/* ---- What the library remembers of files, so that the daemon's caches agree with it ---------- */

int inode_has_pending_bufs(hdfsFS fs, FuseFid* fid); /* 1 when written data isn't sent yet */
/* Attributes are asked for anew; of an open file only if `forced`. 0 or EINVAL. */
int invalidate_inode(hdfsFS fs, FuseFid* f, bool forced);
/* The data has changed from `offset` on. */
int fuseIncrVersion(hdfsFS fs, FuseFid* fid, uint64_t offset);
uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file); /* all ones without a file */
/* The size only grows; `retSize` is the resulting one. */
int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t filesize, uint64_t* retSize);
/* Always NULL: a mount isn't told where blocks lie. */
char*** getBlockInfo_ll(hdfsFS fs, FuseFid* f, long start, long len, bool usePrimaryFid);

#ifdef __cplusplus
}
#endif

#endif
