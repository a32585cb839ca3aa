/*
 * Names and attributes, for a daemon that serves the kernel's requests. fuse_types.h tells what all
 * calls named "..._ll" and "..._async_ll" have in common. The two of a pair do the same.
 *
 * Where nothing else is said, a blocking call returns 0, or -1 with errno set, and a callback gets
 * 0 or the errno. EINVAL stands for a NULL argument that isn't optional. Some callbacks get another
 * number than the errno; errno itself always holds the error there.
 *
 * Calls marked "blocking" aren't asynchronous, in spite of their names: they wait, return what the
 * call without "_async" returns, and never call back.
 */
#ifndef VEXA_FUSE_NAMES_H
#define VEXA_FUSE_NAMES_H

#include "fuse_types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Lookup ---------------------------------------------------------------------------------- */

/* Finds a name in a directory. `attr` may be NULL. Returns 0 or the errno, also in errno.
 *
 * Every directory has two files that no listing shows, ".dfs_attributes" and ".tier_attributes".
 * The daemon makes up their contents, which are as long as the size here says. Each lookup gives
 * such a file a new id; its attributes then come from special_getattr. */
int lookup_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid, FuseFileAttr* attr);
void lookup_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void* lcwa);

/* Both return 0 or EINVAL. */
int dfs_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr);
int tier_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr);
/* Returns 0 or the errno. */
int special_getattr_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr);
void special_getattr_async_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr,
                              void* creds, CallbackFunc* cb, void* cbArg, void* gswa);
/* The first two return inode numbers for such files, a new one each time; the last one returns the
 * length of the contents. */
uint32_t dfs_get_inum(void);
uint32_t tier_get_inum(void);
int special_get_nr_char_in_number(uint64_t number);
int special_attr_get_size(FuseFileAttr* attr);

typedef struct pathwalk_resp {
  uint64_t clusterid;
  uint64_t fuse_ino; /* the daemon's */
  FuseFid fid;
  FuseFileAttr attr;
} pathwalk_resp_t;

/* Follows a path from the root of the cluster. */
int pathwalk(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out);
int pathwalk_async(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out,
                   FuseCreds* creds, CallbackFunc* cb, void* cbArg, void* wa); /* blocking */

/* ---- Attributes and rights ------------------------------------------------------------------- */

typedef enum fetch_loc {
  DEFAULT = 0, /* from the cache, or else from the server */
  CACHE = 1,   /* only from the cache; `present` tells whether there was anything */
  SERVER = 2
} fetch_loc_t;

/* A `uniq` of 0 in `f` is filled in. `present` may be NULL. The callback gets -1 for any error.
 * A directory that remove_ll has removed keeps its last attributes, but has no links: programs may
 * still be in it. */
int getattr_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from);
void getattr_async_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from,
                      void* creds, CallbackFunc* cb, void* cbArg, void* gattrwa);
/* Only from the cache; errno is 1 when there is nothing. */
int getattrcache_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr);
/* `path` has to be "/". */
int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr);
void getattrpath_async_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr,
                          void* creds, CallbackFunc* cb, void* cbArg, void* gwa);
int getattr_by_name_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFileAttr* attr);
/* Permission bits, without the type. The callback gets -1 for any error. */
int inode_filetype_ll(hdfsFS fs, FuseFid* f, int* mode);
void inode_filetype_async_ll(hdfsFS fs, FuseFid* f, int* mode, void* creds, CallbackFunc* cb,
                             void* cbArg, void* ftwa);

/* Tells in `allowedAccess` which of the rights in `mask` (R_OK, W_OK, X_OK) the user has. The
 * callback gets -1 for any error. */
int access_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess);
void access_async_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess,
                     void* creds, CallbackFunc* cb, void* cbArg, void* acwa);

/* Changes the attributes that `mask` selects: owner (1), group (2), time of the last change (4) and
 * of the last access (8), mode (0x10), size (0x100), or either time set to the server's clock
 * (0x400, 0x8000). `outAttr` receives all attributes; it may be NULL only in the blocking call. The
 * callback gets 1 when the change fails. */
int setattr_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr, short replication,
               FuseFileAttr* outAttr, bool perm);
void setattr_async_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr,
                      short replication, FuseFileAttr* outAttr, bool perm, void* creds,
                      CallbackFunc* cb, void* cbArg, void* sattrwa);

/* These return 0 or the errno; ENODATA when the file has no such attribute. With `listxattr` they
 * list the names of all attributes, each with a terminating zero. `size` is the room that the
 * caller has. If that is enough, `*val` receives the value or the list, which free() frees; a list
 * that is too long is cut after the last name that fits. `*valLen` receives the full length in any
 * case. */
int getxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen, size_t size,
                bool listxattr);
void getxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen,
                       size_t size, bool listxattr, void* creds, CallbackFunc* cb, void* cbArg,
                       void* gxwa);
int setxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size);
void setxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size,
                       void* creds, CallbackFunc* cb, void* cbArg, void* sxwa);
int removexattr_ll(hdfsFS fs, FuseFid* fid, const char* name);
void removexattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, void* creds, CallbackFunc* cb,
                          void* cbArg, void* rxwa);

/* ---- Listings -------------------------------------------------------------------------------- */

typedef struct readdir_resp {
  ReadDirEntry* dirents; /* the daemon's */
  uint32_t numEntries;   /* how many fit in `buf`, for the asynchronous call */
  FuseFid* cFid;         /* with needsChildAttrs: the id of each entry */
  int* hasAce;           /* with needsChildAttrs: whether it has access control expressions */
  uint64_t* clusterId;   /* the daemon's */
  bool eod;              /* out: the directory ends here */
  char* buffer;          /* the rest is the daemon's */
  uint32_t bufSize;
  char* retbuf;
  uint32_t bufOff;
} readdir_resp_t;

/* Lists the entries after `offset`, which is 0 or the offset of an earlier entry; "." and ".." are
 * included. `buf` is an array of ReadDirEntry with room for `*numEntries`, or in the asynchronous
 * call for resp->numEntries; afterwards `*numEntries` is the number of entries in it. `bufsize`
 * limits the server's reply, in bytes. With `showVols`, volumes are listed as links instead of
 * directories, so programs that walk through a mount leave out what is in them. Errors are in
 * `*perr`, which may be NULL; the result is always NULL. */
hdfsFileInfo* readdir_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool needSlashVexa,
                         bool showHidden, int* numEntries, int* perr, uint64_t offset,
                         bool needsChildAttrs, char* buf, uint32_t bufsize, readdir_resp_t* resp);
void readdir_async_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool needSlashVexa, bool showHidden,
                      int* numEntries, int* perr, uint64_t offset, bool needsChildAttrs, char* buf,
                      uint32_t bufsize, readdir_resp_t* resp, void* creds, CallbackFunc* cb,
                      void* cbArg, void* rdirwa);

/* ---- New names ------------------------------------------------------------------------------- */

/* `mask` selects compression (0x40) and chunk size (0x80). The callback gets 1 for errors other
 * than refused arguments. */
int mkdir_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode, bool compress,
             FuseFid* childFid, FuseFileAttr* attr);
void mkdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode, bool compress,
                    FuseFid* childFid, FuseFileAttr* attr, void* creds, CallbackFunc* cb,
                    void* cbArg, void* mkdirwa);

/* `childFid` and `attr` may be NULL, `mask` is ignored. The result and the callback's number are -1
 * for refused arguments, else the errno. */
int symlink_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname, int mask,
               FuseFid* childFid, FuseFileAttr* attr);
void symlink_async_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname,
                      int mask, FuseFid* childFid, FuseFileAttr* attr, void* creds,
                      CallbackFunc* cb, void* cbArg, void* slinkwa);

/* EXDEV unless the file and the directory lie in the same container. `attr` may be NULL. */
int link_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* linkname,
            FuseFileAttr* attr);
void link_async_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* linkname,
                   FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void* linkwa);

/* The target is a string, which free() frees, or NULL with errno after a failure. For a table it is
 * "vexa::table::" and the table's id. */
const char* readlink_ll(hdfsFS fs, FuseFid* f);
void readlink_async_ll(hdfsFS fs, FuseFid* f, const char** target, void* creds, CallbackFunc* cb,
                       void* cbArg, void* rlwa);

/* ---- Names that go or change ----------------------------------------------------------------- */

/* Removes a file or a directory; with `recursive`, also everything in the directory. `cFid` is the
 * id of what the name leads to; it may be NULL only for a file that isn't open. An open file lives
 * on until it is closed everywhere. The result and the callback's number are -1 for refused
 * arguments, else the errno. With needToCheckKvstoreTable, tables aren't removed: -1 with EPERM. */
int remove_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
              bool needToCheckKvstoreTable);
void remove_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
                     bool needToCheckKvstoreTable, void* creds, CallbackFunc* cb, void* cbArg,
                     void* rmwa);

/* The same in two steps, which have to run on the same thread. mark_delete tells whether the file
 * can be removed at once. If so, call unlink_ll; if not, because it is open, make_hidden. */
int mark_delete(hdfsFS fs, FuseFid* cFid, FuseFid* pFid, bool* canDelete);
int unlink_ll(hdfsFS fs, FuseFid* pFid, const char* name);
int rmdir_ll(hdfsFS fs, FuseFid* pFid, const char* name);
int make_hidden(hdfsFS fs, FuseFid* pFid, const char* name);
int unlink_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds* creds, CallbackFunc* cb,
                    void* cbArg, void* wa); /* blocking */
int rmdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds* creds, CallbackFunc* cb,
                   void* cbArg, void* wa); /* blocking */
int make_hidden_async(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds* creds,
                      CallbackFunc* cb, void* cbArg, void* wa); /* blocking */

/* With a `dstName` of NULL the name stays the same. Returns 0 or the errno, also in errno. */
int rename_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
              const char* dstName);
void rename_async_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
                     const char* dstName, void* creds, CallbackFunc* cb, void* cbArg,
                     void* renamewa);

/* ---- Changes that another client has made ----------------------------------------------------
 * These calls bring this client's caches up to date; they change nothing on the servers. */

/* Sets whether this client deletes a file that was removed while it was open, when it is closed. */
int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t value);
int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t value);

/* `obj` is what fuseGetFid returned for the file. With `free` it is freed, but not after a
 * failure. */
int fuseTruncateSecondary(hdfsFS fs, const char* path, void* obj, uint64_t filesize, uint8_t free);
int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* obj, uint8_t free);
int fuseRenameSecondary(hdfsFS fs, const char* src, const char* dst);

/* Also sends data that was written and not yet sent, and returns the error of that. */
int flush_ll_secondary(hdfsFS fs, FuseFid* cFid, uint64_t filesize);
int rename_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid);
int rename_async_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid, FuseCreds* creds,
                              CallbackFunc* cb, void* cbArg, void* wa); /* blocking */
int unlink_ll_secondary(hdfsFS fs, FuseFid* pFid, FuseFid* cFid);
/* Also sends written data. The callback gets the error of that; the blocking call returns 0 all the
 * same. */
int setattr_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr);
void setattr_async_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr,
                                void* creds, CallbackFunc* cb, void* cbArg, void* sswa);

#ifdef __cplusplus
}
#endif

#endif
