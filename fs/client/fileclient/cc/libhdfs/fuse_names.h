/*
 * Names and attributes, for a daemon that serves the kernel's requests: what fuse_types.h says of
 * "..._ll" and "..._async_ll" holds here. Each pair does the same.
 *
 * Where nothing else is said, a blocking call returns 0, or -1 with errno set, and a callback gets
 * 0 or the errno. EINVAL stands for a NULL argument that isn't optional. In a callback, errno
 * always holds the error; some callbacks get another number.
 *
 * Calls named "..._async" without "_ll" and those marked "blocking" wait, return the result of
 * their twin and never call back.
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
 * The daemon serves their text, whose length is their size. Each lookup gives such a file a new id;
 * its attributes then come from special_getattr. */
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
/* Parts of the ids, another one each time, and the length of the text. */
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
  DEFAULT = 0, /* what is known of the file, else what the server says */
  CACHE = 1,   /* only what is known; `present` tells whether that was anything */
  SERVER = 2
} fetch_loc_t;

/* A `uniq` of 0 in `f` is filled in. `present` may be NULL. The callback gets -1 for any error. */
int getattr_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from);
void getattr_async_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from,
                      void* creds, CallbackFunc* cb, void* cbArg, void* gattrwa);
/* errno 1 when nothing is known of the file. */
int getattrcache_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr);
/* The path is "/". */
int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr);
void getattrpath_async_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr,
                          void* creds, CallbackFunc* cb, void* cbArg, void* gwa);
int getattr_by_name_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFileAttr* attr);
/* Permission bits, without the type. The callback gets -1 for any error. */
int inode_filetype_ll(hdfsFS fs, FuseFid* f, int* mode);
void inode_filetype_async_ll(hdfsFS fs, FuseFid* f, int* mode, void* creds, CallbackFunc* cb,
                             void* cbArg, void* ftwa);

/* Which of R_OK, W_OK and X_OK in `mask` the user has. The callback gets -1 for any error. */
int access_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess);
void access_async_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess,
                     void* creds, CallbackFunc* cb, void* cbArg, void* acwa);

/* Changes what `mask` selects (BitMask in file_attr.h) and tells all attributes in `outAttr`, which
 * only the first form may omit. The callback gets 1 for errors of the change. */
int setattr_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr, short replication,
               FuseFileAttr* outAttr, bool perm);
void setattr_async_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr,
                      short replication, FuseFileAttr* outAttr, bool perm, void* creds,
                      CallbackFunc* cb, void* cbArg, void* sattrwa);

/* These return 0 or the errno; ENODATA for an attribute that the file doesn't have. `size` is the
 * room that the caller has. If that is enough, `*val` receives what was asked for, for free();
 * `*valLen` is its length in any case. A list has a zero behind each name; when the room isn't
 * enough for all, it holds those that fit. */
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
  uint32_t numEntries;   /* room, for the asynchronous form */
  FuseFid* cFid;         /* with needsChildAttrs: of each entry */
  int* hasAce;           /* the same */
  uint64_t* clusterId;   /* the daemon's */
  bool eod;              /* out: the directory ends here */
  char* buffer;          /* the rest is the daemon's */
  uint32_t bufSize;
  char* retbuf;
  uint32_t bufOff;
} readdir_resp_t;

/* The entries behind `offset`, which is 0 or that of an earlier entry, "." and ".." included. `buf`
 * is an array of ReadDirEntry with room for `*numEntries`, or resp->numEntries in the second form;
 * both tell in `*numEntries` how many there are. `bufsize` bounds the server's reply in bytes.
 * Errors are in `*perr`, which may be NULL; the result is always NULL. */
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

/* `childFid` and `attr` may be NULL, `mask` isn't used. Both tell -1 for refused arguments, else
 * the errno. */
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

/* The target is a text for free(); that of a table is "vexa::table::" and its id. NULL with errno
 * after a failure. */
const char* readlink_ll(hdfsFS fs, FuseFid* f);
void readlink_async_ll(hdfsFS fs, FuseFid* f, const char** target, void* creds, CallbackFunc* cb,
                       void* cbArg, void* rlwa);

/* ---- Names that go or change ----------------------------------------------------------------- */

/* Removes a file, or a directory (with all that is in it if it is `recursive`). `cFid` is what the
 * name leads to; without it, the name has to be a file's that nobody has open. An open file lives
 * on until its last user has gone. Both tell -1 for refused arguments, and with EPERM for a table
 * if those are to be spared (needToCheckKvstoreTable), else the errno. */
int remove_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
              bool needToCheckKvstoreTable);
void remove_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
                     bool needToCheckKvstoreTable, void* creds, CallbackFunc* cb, void* cbArg,
                     void* rmwa);

/* The same in steps: mark_delete tells whether a file may be unlinked; make_hidden is for those
 * that are open. Both steps belong on one thread. */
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

/* A `dstName` of NULL: the name stays. Returns 0 or the errno, also in errno. */
int rename_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
              const char* dstName);
void rename_async_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
                     const char* dstName, void* creds, CallbackFunc* cb, void* cbArg,
                     void* renamewa);

/* ---- Changes that another client has made ----------------------------------------------------
 * They bring what this one remembers up to date; servers are told nothing. */

/* Whether this client removes the hidden name of a removed file when its last user has gone. */
int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t value);
int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t value);

/* `obj` is the file, as fuseGetFid returned it; it goes if `free` is set. It stays after a
 * failure. */
int fuseTruncateSecondary(hdfsFS fs, const char* path, void* obj, uint64_t filesize, uint8_t free);
int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* obj, uint8_t free);
int fuseRenameSecondary(hdfsFS fs, const char* src, const char* dst);

/* Also writes what the file still holds. Returns its write error. */
int flush_ll_secondary(hdfsFS fs, FuseFid* cFid, uint64_t filesize);
int rename_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid);
int rename_async_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid, FuseCreds* creds,
                              CallbackFunc* cb, void* cbArg, void* wa); /* blocking */
int unlink_ll_secondary(hdfsFS fs, FuseFid* pFid, FuseFid* cFid);
/* The first form returns 0 also when data could not be written; the callback gets that error. */
int setattr_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr);
void setattr_async_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr,
                                void* creds, CallbackFunc* cb, void* cbArg, void* sswa);

#ifdef __cplusplus
}
#endif

#endif
