/*
 * What the calls of a mount have in common: file ids, attributes, users and completions. The calls
 * themselves are for a daemon that serves the kernel's requests through this library.
 *
 * There are three kinds.
 * - Calls on paths, "fuse...": they return -1 or NULL, with errno, after a failure.
 * - Blocking calls on file ids, "..._ll": the calling thread first tells with fusePopulateUserInfo
 *   for which user it acts. Each call says how it reports errors.
 * - Asynchronous calls, "..._async_ll": they return at once. The callback runs exactly once, and
 *   gets 0 or a positive errno. It runs on a thread of the library and must not wait there; only
 *   when the arguments are refused does it run before the call returns. Out-pointers have to stay
 *   valid until the callback; names and ids are copied. The last argument of each call is ignored.
 */
#ifndef VEXA_FUSE_TYPES_H
#define VEXA_FUSE_TYPES_H

#include <stdbool.h>
#include <stdint.h>
#include <sys/stat.h>
#include <sys/types.h>

#include "hdfs.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct fuse_fid {
  uint32_t cid;   /* container */
  uint32_t cinum; /* inode in the container */
  uint32_t uniq;  /* tells the file from earlier ones with the same inode */
} FuseFid;

typedef struct fuse_file_attr {
  bool hasAce; /* the file has access control expressions */
  int64_t chunkSize;
  uint32_t compressorType;
  bool canCompress;
  struct stat stbuf; /* without an inode number: the daemon numbers files for the kernel */
} FuseFileAttr;

typedef struct fuse_creds_s {
  uid_t uid;
  gid_t gid;
  uint32_t clientIp; /* of the machine that the request comes from; 0 for this machine */
} FuseCreds;

typedef struct read_dir_entry {
  int namelen;
  char filename[256];
  uint64_t offset; /* where a listing that goes on after this entry starts */
  struct stat stbuf;
} ReadDirEntry;

/* `err` is 0 or a positive errno. */
typedef void CallbackFunc(void* cbArg, int err);

/* From now on the calling thread acts for this user. Returns 0, or -1 with EINVAL. */
int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp);

/* Looks up a user and stores the credentials in `outCreds`, or NULL after a failure. They serve any
 * number of asynchronous calls, and have to outlast them; clear_client_creds frees them. */
void get_client_creds(hdfsFS fs, FuseCreds* inCreds, void** outCreds, CallbackFunc* cb, void* cbArg,
                      void* unused);
void clear_client_creds(hdfsFS fs, void* creds);

#ifdef __cplusplus
}
#endif

#endif
