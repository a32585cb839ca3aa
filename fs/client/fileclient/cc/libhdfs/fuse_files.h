/*
 * Files and their data, for a daemon that serves the kernel's requests. fuse_types.h tells what all
 * calls named "..._ll" and "..._async_ll" have in common.
 *
 * Written data may stay in the library for a while. If it can't be stored then, the next flush or
 * close returns the error.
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

/* Functions with which the daemon locks a file while the library reads ahead. The asynchronous one
 * calls `cb` once it has the lock; until then it may use `wa` as it likes. */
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

/* Opens regular files only, without checking rights. Returns NULL with errno after a failure. The
 * locks may be NULL; the asynchronous pair is for daemons that serve NFS version 4. */
hdfsFile open_ll(hdfsFS fs, FuseFid* f, int flags, int mode, void (*ralockcb)(uint64_t),
                 void (*raunlockcb)(uint64_t), FuseAsyncLockCbFunc* ralockacb,
                 FuseAsyncUnlockCbFunc* raunlockacb, uint64_t cbarg, bool skipOwnerPermCheck);
void open_async_ll(hdfsFS fs, FuseFid* f, int flags, int mode, FuseAsyncLockCbFunc* lockCb,
                   FuseAsyncUnlockCbFunc* unlockCb, uint64_t racbArg, bool skipOwnerPermCheck,
                   hdfsFile* outHFile, void* creds, CallbackFunc* cb, void* cbArg, void* owa);

/* Creates a file, or a device if `mode` says so and `dev` is given, but doesn't open it. `mask` is
 * the umask. If there is a regular file of that name, the call succeeds all the same, provided that
 * `attr` is given and `flags` has no O_EXCL. The last four arguments may be NULL. Returns 0 or the
 * errno, also in errno. */
int create_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask, mode_t mode,
              uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid, FuseFileAttr* attr);
void create_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask,
                     mode_t mode, uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void* cwa);

/* ---- Reading --------------------------------------------------------------------------------- */

/* Reads without copying: `iov` points to the data in the library's own pages. `iov` and `pageList`
 * need room for every page of 8 KiB that the range touches; `outIovCount` tells how many are used.
 * After a read that returned data, call release_pages once, with that count and `pread`, before the
 * file is closed.
 *
 * With `dora` the library chooses, by how the file is read, whether to use its cache; `skip_cache`
 * rules the cache out. `eofp` is set when there is no more data. Returns the number of bytes, or -1
 * with errno. The callback gets the number of bytes or a negative errno; -1 for refused
 * arguments. */
tSize read_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* outIovCount, uint64_t offset,
              uint32_t length, bool* eofp, void* pageList, int* pread, int dora, int skip_cache);
void read_async_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* outIovCount, uint64_t offset,
                   uint32_t length, bool* eofp, void* pageList, int* pread, int dora,
                   int skip_cache, void* creds, CallbackFunc* cb, void* cbArg, void* rwa);
void release_pages(hdfsFile file, void* pageList, int pageCount, int pread);
void fuseSetMaxCachedPages(uint64_t val); /* of 8 KiB, for all files */

/* Copies the data to `buffer`. Returns the number of bytes, or -1 with errno. */
tSize fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset, int dora,
               int skip_cache);
/* Starts to fetch the bytes from `start` up to and including `end`, in pieces of `rasize` bytes. */
void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t rasize);

/* ---- Writing --------------------------------------------------------------------------------- */

/* These take all of the data, or none. They return the number of bytes, or -1 with errno; the
 * callback gets the same. */
tSize writev_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int iovCount, uint64_t offset,
                uint32_t length);
tSize fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset);
void writev_async_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int iovCount, uint64_t offset,
                     uint32_t length, void* creds, CallbackFunc* cb, void* cbArg, void* wwa);

/* Send written data to the servers, and with `do_disk_flush` to their disks. Callbacks get -1 for
 * any error, but that of flush_async_ll gets EINVAL for a NULL handle. The calls on ids do nothing
 * for files that this client doesn't know. */
int flush_ll(hdfsFS fs, hdfsFile file, bool do_disk_flush);
int fuseFlushBuffers(hdfsFS fs, hdfsFile file); /* returns the errno of a failed flush */
void flush_async_ll(hdfsFS fs, hdfsFile file, CallbackFunc* cb, void* cbArg, void* flwa);
int flush_ino_ll(hdfsFS fs, FuseFid* fuseFid);
void flush_ino_async_ll(hdfsFS fs, FuseFid* fuseFid, CallbackFunc* cb, void* cbArg, void* fiwa);

/* ---- Close ----------------------------------------------------------------------------------- */

/* These first wait for reads and writes under way. The handle is gone afterwards, also after an
 * error, unless the arguments were refused. Without `flush`, written data is still sent, but its
 * errors are lost. */
int closefile_ll(hdfsFS fs, hdfsFile file, bool flush);
int fuseCloseFile(hdfsFS fs, hdfsFile file);
void closefile_async_ll(hdfsFS fs, hdfsFile file, bool flush, void* creds, CallbackFunc* cb,
                        void* cbArg, void* clwa);

/* ---- The library's caches, for a daemon that has its own ------------------------------------- */

int inode_has_pending_bufs(hdfsFS fs, FuseFid* fid); /* 1 when written data isn't sent yet */
/* Forgets the file's attributes; those of an open file only if `forced`. Returns 0 or EINVAL. */
int invalidate_inode(hdfsFS fs, FuseFid* f, bool forced);
/* Tells the library that the data has changed from `offset` on. */
int fuseIncrVersion(hdfsFS fs, FuseFid* fid, uint64_t offset);
uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file); /* all ones without a file */
/* Can only make the file longer; `retSize` receives the resulting size. */
int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t filesize, uint64_t* retSize);
/* Always returns NULL. */
char*** getBlockInfo_ll(hdfsFS fs, FuseFid* f, long start, long len, bool usePrimaryFid);

#ifdef __cplusplus
}
#endif

#endif
