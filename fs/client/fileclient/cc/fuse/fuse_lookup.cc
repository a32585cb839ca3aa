// Lookups, attributes and access checks for a mount.

#include <fcntl.h>

#include <atomic>
#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// Answers a mount's lookups, attribute queries and access checks. Each kind of call is a struct:
// Set checks and keeps the arguments, Run starts the work with Do, and the last step hands an
// errno value to Finish. The C functions at the end enter these structs through Wait, which
// returns the result, or through CallBack, which takes a callback instead. The structs keep the
// caller's out-pointers, so that storage must live until Finish. pathwalk and getattrcache_ll work
// without a struct, and two special names are answered with made-up fids and attributes borrowed
// from their directory.
int TellFound(VexClient& client, LookupFidWA* lookup, FuseFid* fid, FuseFileAttr* attr) {
  *fid = FuseFidOf(lookup->result.fid);
  // The conversion gets the attributes alone, so the fid that the walk found has to be in them
  // first.
  lookup->result.attr.fid = lookup->result.fid;
  return attr ? TellWithOpenSize(client, &lookup->result.attr, attr) : 0;
}

// ---- Files that only the daemon knows --------------------------------------------------------

constexpr char kDfsAttributes[] = ".dfs_attributes";
constexpr char kTierAttributes[] = ".tier_attributes";

// Keeps 20 bits: dfs numbers run from 0 to 1048575 and then start again at 0.
constexpr uint32_t kInumMask = (1 << 20) - 1;
// Atomic because lookups may draw numbers at the same time. The counter wraps at 2^32, a multiple
// of 2^20, so the masked sequence has no jump there.
std::atomic<uint32_t> dfsInum{0};
std::atomic<uint32_t> tierInum{0};

// No container ever has such a number. Each library of a daemon has its own.
int NewSpecialFid(const std::string& name, FuseFid* fid) {
  // Library 0 uses container 2047 and library 15 uses 2032. A higher index is refused before a
  // number is drawn or *fid is written.
  const uint32_t index = g_clientSettings.libIndex;
  const bool isDfs = name == kDfsAttributes;
  if (index > 15) {
    TRACE(FuseAPI, ERROR, "Special(%s) CID is invalid %d", isDfs ? "dfs" : "tier",
          2047 - static_cast<int>(index));
    return EINVAL;
  }
  *fid = {2047 - index, isDfs ? dfs_get_inum() : tier_get_inum(), 0xC0FFEE};
  return 0;
}

// Presents it as a small file of the directory's owner, which nobody can execute.
int TellSpecial(VexClntFileAttr dir, const FuseFid& child, FuseFileAttr* attr) {
  // dir is a copy, so the caller's attributes keep their own fid. What is not replaced below, such
  // as the owner, stays the directory's.
  dir.fid = FidOf(child);
  if (const int err = fuseConvertToFuseFileAttrs(&dir, attr)) return err;
  struct stat& st = attr->stbuf;
  // Needs the converted attributes, because the size depends on the chunk size and the compression
  // flag in attr.
  st.st_size = special_attr_get_size(attr);
  st.st_blksize = 512;
  // The size is at most 29 + 20 digits = 49 bytes, so the division gives 0 blocks.
  st.st_blocks = st.st_size / 512;
  st.st_nlink = 1;
  st.st_atim.tv_sec = st.st_mtim.tv_sec = st.st_ctim.tv_sec = 1454911765;
  // A directory of mode 041755 becomes 0100644. S_IFDIR has to be cleared before S_IFREG is set,
  // since both bits together (0140000) mean a socket.
  st.st_mode = (st.st_mode & ~(S_IFDIR | S_ISVTX | 0111u)) | S_IFREG;
  return 0;
}

// Nobody is asked about the child, whose fid was made up by NewSpecialFid. The parent directory is
// read, and TellSpecial turns its attributes into the child's.
struct SpecialGetattrCall : FuseTwin<SpecialGetattrCall> {
  static constexpr char kName[] = "getAttrSpecialll";
  GetAttrWA dir;
  FuseFid child = {};
  FuseFileAttr* attr = nullptr;

  int Set(const FuseFid* pFid, FuseFid childFid, FuseFileAttr* out) {
    if (!pFid || !out) return EINVAL;
    home = dir.fid = FidOf(*pFid);
    child = childFid;
    attr = out;
    return 0;
  }
  void Run(int) { Do<&SpecialGetattrCall::DirRead>(&dir); }
  void DirRead(int err) { Finish(err ? err : TellSpecial(dir.attr, child, attr)); }
};

// ---- Names and paths -------------------------------------------------------------------------

struct LookupCall : FuseTwin<LookupCall> {
  static constexpr char kName[] = "lookupll";
  LookupFidWA lookup;
  GetAttrWA dir;  // for special names
  int64_t askedNs = 0;
  FuseFid* child = nullptr;
  FuseFileAttr* attr = nullptr;

  // attr may be null; then the fid alone is told and no attributes are fetched.
  int Set(const FuseFid* pFid, const char* name, FuseFid* retFid, FuseFileAttr* out) {
    if (!pFid || !name || !retFid) return EINVAL;
    home = FidOf(*pFid);
    lookup.path = name;
    SetSubject(home, lookup.path);
    child = retFid;
    attr = out;
    return 0;
  }
  void Run(int) {
    // Checked before the walk and in whatever directory is asked, so a real entry with one of
    // these names can't be reached through this call.
    if (lookup.path == kDfsAttributes || lookup.path == kTierAttributes) {
      const int err = NewSpecialFid(lookup.path, child);
      // The fid is already in *child here. The directory is read only if attributes are wanted
      // too.
      if (err || !attr) return Finish(err);
      dir.fid = home;
      return Do<&LookupCall::DirRead>(&dir);
    }
    // A symbolic link is returned itself, not followed.
    lookup.options = {.startFid = &home, .resolveLast = false, .needAttrs = attr != nullptr};
    // Taken before the question goes out, so the time given to the cache is not later than the
    // state that the answer describes.
    askedNs = clk::MonoNs();
    Do<&LookupCall::Found>(&lookup);
  }
  void DirRead(int err) {
    if (!err) err = TellSpecial(dir.attr, *child, attr);
    // A failed directory read or conversion is told as EINVAL, whatever the cause was.
    Finish(err ? EINVAL : 0);
  }
  void Found(int err) {
    if (err) return Finish(err);
    const WalkResult& found = lookup.result;
    // Without attr the type wasn't asked for, so the name is put into the cache whatever it is;
    // with attr, only regular files are.
    if (!attr || found.attr.isRegular()) {
      client().names().shownFiles().Put(home, lookup.path, found.fid, askedNs);
    }
    Finish(TellFound(client(), &lookup, child, attr));
  }
};

// Answers for the root alone: Set refuses a path other than "/" with EINVAL.
struct GetAttrPathCall : FuseTwin<GetAttrPathCall> {
  static constexpr char kName[] = "getAttrPathll";
  LookupFidWA lookup;
  FuseFid* fid = nullptr;
  FuseFileAttr* attr = nullptr;

  int Set(const char* path, FuseFid* retFid, FuseFileAttr* out) {
    // The null test must come first, because a string_view can't be built from a null pointer.
    if (!path || std::string_view(path) != "/" || !retFid || !out) return EINVAL;
    lookup.path = path;
    SetSubject(home, lookup.path);
    lookup.options = {.resolveLast = false, .needAttrs = true};
    fid = retFid;
    attr = out;
    return 0;
  }
  void Run(int) { Do<&GetAttrPathCall::Found>(&lookup); }
  void Found(int err) { Finish(err ? err : TellFound(client(), &lookup, fid, attr)); }
};

// ---- Attributes and rights -------------------------------------------------------------------

// Uses the known attributes of an open file, however old they are.
bool TellKnown(VexClient& client, FuseFid* fid, FuseFileAttr* attr, int* err) {
  VexClntFileAttr known;
  // On a miss neither *attr nor *err is touched, so the caller has to give *err a meaning
  // beforehand.
  if (!client.itab().FillFattrFromInodeCache(FidOf(*fid), false, &known)) return false;
  known.fid = FidOf(*fid);
  *err = fuseConvertToFuseFileAttrs(&known, attr);
  // True means that attributes were known, even if their conversion failed; callers must look at
  // *err as well.
  return true;
}

struct GetAttrCall : FuseTwin<GetAttrCall> {
  static constexpr char kName[] = "getattrll";
  static constexpr int kRefusal = -1;
  static constexpr int kFailure = -1;
  FuseFid* fid = nullptr;
  FuseFileAttr* attr = nullptr;
  // May be null. It becomes 1 only when a CACHE query finds and converts attributes; a successful
  // answer from elsewhere leaves it at 0.
  int* present = nullptr;
  fetch_loc_t from = DEFAULT;
  GetAttrWA known;
  GetAttrOp asked;

  int Set(FuseFid* f, FuseFileAttr* out, int* isPresent, fetch_loc_t where) {
    if (isPresent) *isPresent = 0;
    if (!f || !out) return EINVAL;
    // Both operations get the fid, since Run decides only later which one is used.
    home = known.fid = asked.fid = FidOf(*f);
    fid = f;
    attr = out;
    present = isPresent;
    from = where;
    return 0;
  }
  void Run(int) {
    if (from == SERVER) return Do<&GetAttrCall::Asked>(&asked);
    if (from != CACHE) return Do<&GetAttrCall::Known>(&known);
    int err = 0;
    if (TellKnown(client(), fid, attr, &err) && !err && present) *present = 1;
    // A miss is no error: the caller gets 0 and learns from *present whether *attr was filled.
    Finish(0);
  }
  void Asked(int err) {
    if (err) return Failed(err);
    Tell(fuseConvertToFuseFileAttrs(&asked.attr, attr), asked.attr.fid);
  }
  void Known(int err) {
    if (err) return Failed(err);
    // A full fid from the caller is kept in the answer. With uniq 0 the found fid stays, so that
    // Tell can complete the caller's.
    if (home.uniq) known.attr.fid = home;
    Tell(TellWithOpenSize(client(), &known.attr, attr), known.attr.fid);
  }
  void Failed(int err) {
    VexClntFileAttr last;
    // A removed directory may still be in use, for instance as a working directory. Its last known
    // attributes then replace ESTALE, and the result is that of their conversion.
    if (err == ESTALE && client().names().removedDirs().Find(home, &last)) {
      err = fuseConvertToFuseFileAttrs(&last, attr);
    }
    Finish(err);
  }
  void Tell(int err, const Fid& found) {
    // Writes into the caller's own fid: one that came with uniq 0 leaves with the uniq that was
    // found.
    if (!err && fid->uniq == 0) fid->uniq = found.uniq;
    Finish(err);
  }
};

struct FileTypeCall : FuseTwin<FileTypeCall> {
  static constexpr char kName[] = "inodefiletypell";
  static constexpr int kRefusal = -1;
  static constexpr int kFailure = -1;
  GetAttrWA attrs;
  int* mode = nullptr;

  int Set(const FuseFid* f, int* out) {
    if (!f || !out) return EINVAL;
    home = attrs.fid = FidOf(*f);
    mode = out;
    return 0;
  }
  void Run(int) { Do<&FileTypeCall::Found>(&attrs); }
  void Found(int err) {
    // This is the mode as the attributes hold it, without the conversion to a stat buffer. On
    // failure *mode stays as it was.
    if (!err) *mode = static_cast<int>(attrs.attr.mode);
    Finish(err);
  }
};

struct AccessCall : FuseTwin<AccessCall> {
  static constexpr char kName[] = "accessll";
  static constexpr int kRefusal = -1;
  static constexpr int kFailure = -1;
  PermissionOp op;
  bool isDirectory = false;
  int* allowed = nullptr;

  int Set(const FuseFid* fid, int mask, bool isDir, int* allowedAccess) {
    if (!fid || !allowedAccess) return EINVAL;
    home = op.fid = FidOf(*fid);
    // The same bit can mean different rights, as x is execution for a file and search for a
    // directory. So isDir goes into this translation and into the one back.
    op.asked = posix2vexa_access(mask, isDir);
    isDirectory = isDir;
    allowed = allowedAccess;
    return 0;
  }
  void Run(int) { Do<&AccessCall::Answered>(&op); }
  void Answered(int err) {
    // A result of 0 says only that the question was answered; what is allowed stands in *allowed,
    // which a failure leaves untouched.
    if (!err) *allowed = vexa2posix_access(op.granted, isDirectory);
    Finish(err);
  }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Files that only the daemon knows

uint32_t dfs_get_inum() { return dfsInum++ & kInumMask; }
// Has its own counter and adds the mask, so the first number is 1048575 and the second 1048576.
uint32_t tier_get_inum() { return (tierInum++ & kInumMask) + kInumMask; }

// Zero counts as one digit; 268435456 gives 9.
int special_get_nr_char_in_number(uint64_t number) {
  return static_cast<int>(std::to_string(number).size());
}

// A chunk size of 268435456 gives 29 + 9 = 38, or 37 if the file can be compressed.
int special_attr_get_size(FuseFileAttr* attr) {
  return 29 + special_get_nr_char_in_number(static_cast<uint64_t>(attr->chunkSize)) -
         (attr->canCompress ? 1 : 0);
}

int dfs_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr) {
  return LookupCall::Wait(fs, pFid, kDfsAttributes, retFid, attr);
}

int tier_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr) {
  return LookupCall::Wait(fs, pFid, kTierAttributes, retFid, attr);
}

int special_getattr_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr) {
  return SpecialGetattrCall::Wait(fs, pFid, childFid, attr);
}

void special_getattr_async_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr,
                              void* creds, CallbackFunc* cb, void* cbArg, void*) {
  SpecialGetattrCall::CallBack(fs, {creds, cb, cbArg}, pFid, childFid, attr);
}

// ---- Names and paths

int lookup_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid, FuseFileAttr* attr) {
  return LookupCall::Wait(fs, pFid, name, retFid, attr);
}

void lookup_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  LookupCall::CallBack(fs, {creds, cb, cbArg}, pFid, name, retFid, attr);
}

int pathwalk(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out) {
  VexClient* const client = FuseClient(fs);
  if (!client) return Fail(EINVAL);
  if (!name || !out) return Refuse("Invalid client argument");
  LookupFidWA lookup;
  lookup.path = name;
  lookup.options = {.resolveLast = resolve_symlink != 0, .needAttrs = true};
  // A path of exactly kMaxPath characters still passes.
  if (lookup.path.size() > kMaxPath) return Fail(ENAMETOOLONG);
  if (const int err = lookup.Wait(*client)) {
    TRACE_FAILURE(FuseAPI, err, "Could not find the path %s, error %d", name, err);
    return Fail(err);
  }
  // Written only after the walk succeeded, so a failure leaves *out untouched.
  out->clusterid = client->clusterId();
  return Result(TellFound(*client, &lookup, &out->fid, &out->attr));
}

// Does the whole walk before it returns. The callback is not called; the answer is the return
// value.
int pathwalk_async(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out,
                   FuseCreds*, CallbackFunc*, void*, void*) {
  return pathwalk(fs, name, resolve_symlink, out);
}

// ---- Attributes and rights

int getattr_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from) {
  return GetAttrCall::Wait(fs, f, attr, present, from);
}

void getattr_async_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present, fetch_loc_t from,
                      void* creds, CallbackFunc* cb, void* cbArg, void*) {
  GetAttrCall::CallBack(fs, {creds, cb, cbArg}, f, attr, present, from);
}

int getattrcache_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr) {
  VexClient* const client = FuseClient(fs);
  if (!client) return Fail(EINVAL);
  if (!f || !attr) return Refuse("getattrcache failed because stat buffer is not allocated");
  // Stays 1 if TellKnown finds nothing, so that a miss can't pass for success; a hit replaces it
  // with the result of the conversion.
  int err = 1;
  TellKnown(*client, f, attr, &err);
  return Result(err);
}

int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr) {
  return GetAttrPathCall::Wait(fs, path, fid, attr) ? -1 : 0;
}

void getattrpath_async_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr,
                          void* creds, CallbackFunc* cb, void* cbArg, void*) {
  GetAttrPathCall::CallBack(fs, {creds, cb, cbArg}, path, fid, attr);
}

int getattr_by_name_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFileAttr* attr) {
  // lookup_ll insists on a place for the fid, so it gets one that is dropped afterwards.
  FuseFid child;
  return lookup_ll(fs, pFid, name, &child, attr) ? -1 : 0;
}

int inode_filetype_ll(hdfsFS fs, FuseFid* f, int* mode) { return FileTypeCall::Wait(fs, f, mode); }

void inode_filetype_async_ll(hdfsFS fs, FuseFid* f, int* mode, void* creds, CallbackFunc* cb,
                             void* cbArg, void*) {
  FileTypeCall::CallBack(fs, {creds, cb, cbArg}, f, mode);
}

int access_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess) {
  return AccessCall::Wait(fs, fid, mask, isDirectory, allowedAccess);
}

void access_async_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess,
                     void* creds, CallbackFunc* cb, void* cbArg, void*) {
  AccessCall::CallBack(fs, {creds, cb, cbArg}, fid, mask, isDirectory, allowedAccess);
}
