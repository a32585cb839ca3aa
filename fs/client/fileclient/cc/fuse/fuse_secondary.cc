// Takes a mount's news about changes that other clients have made: see libhdfs/fuse_names.h.

#include <cerrno>
#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

namespace {

// The parent's path is what precedes the last slash, but at least one character, so "/a" gives "/"
// and not an empty path, and "/d/a" gives "/d". A path without a slash is EINVAL and leaves dir
// alone; a failed lookup still writes to it, so callers must test the result before using dir.
int FindParent(VexClient& client, std::string_view path, Fid* dir) {
  const size_t slash = path.rfind('/');
  if (slash == path.npos) return EINVAL;
  WalkResult found;
  const int err = LookupFid(client, path.substr(0, std::max<size_t>(slash, 1)), {}, &found);
  *dir = found.fid;
  return err;
}

// Both forms of the call share these steps. The change goes through inOrder, whose lambda holds
// `this`, so the call has to live until Done.
struct SetAttrSecondaryCall : FuseTwin<SetAttrSecondaryCall> {
  static constexpr char kName[] = "setattrsecondary";
  int mask = 0;
  uint64_t size = 0;
  ChangeFileWA inOrder;

  // A null attr is fine unless the size is to change, as nothing else is read from it. The size is
  // copied here, so later steps don't need the caller's struct.
  int Set(const FuseFid* fid, int changed, const struct stat* attr) {
    if (!fid || (!attr && changed & TruncateBit)) return EINVAL;
    home = FidOf(*fid);
    mask = changed;
    if (mask & TruncateBit) size = static_cast<uint64_t>(attr->st_size);
    return 0;
  }
  void Run(int) {
    inOrder.file = home;
    inOrder.change = [this] {
      const bool isNewToReaders = mask & (UserBit | GroupBit | ModeBit);
      int err = 0;
      // A truncation comes first, before read pages are invalidated for a new owner, group or
      // mode. On its own it needs no flush and its result is the answer. With none of these bits
      // set, the buffers are only flushed.
      if (mask & TruncateBit) err = LocalTruncate(client(), home, size);
      if (isNewToReaders) return FlushAndInvalidateReadPages(client(), home, 0);
      return mask & TruncateBit ? err : FlushBuffers(client(), home);
    };
    Do<&SetAttrSecondaryCall::Done>(&inOrder);
  }
  void Done(int err) { Finish(err); }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

// The handle must be open and have an inode. The flag is kept on the inode, not on the handle.
int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t value) {
  Inode* const inode = fs && file && file->file ? file->file->inode() : nullptr;
  if (!inode) return Fail(EINVAL);
  inode->primary = value != 0;
  return 0;
}

int fuseSetPrimary(hdfsFS fs, hdfsFile file, uint8_t value) {
  return set_primary_ll(fs, file, value);
}

// ---- By path

int fuseTruncateSecondary(hdfsFS fs, const char* path, void* obj, uint64_t filesize, uint8_t free) {
  // The file is the one named by obj, a FidMsg; path only has to be non-null. With free set the
  // message is deleted here, so it must come from new and can't be used afterwards. A refusal
  // leaves it with the caller.
  VexClient* const client = FuseClient(fs);
  if (!client || !path || !obj) return Fail(EINVAL);
  auto* const fid = static_cast<FidMsg*>(obj);
  LocalTruncate(*client, Fid(*fid), filesize);
  if (free) delete fid;
  return 0;
}

int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* obj, uint8_t free) {
  VexClient* const client = FuseClient(fs);
  if (!client || !path || !obj) return Fail(EINVAL);
  Fid dir;
  // The parent is looked up before the file is marked, so an error here returns with the file
  // unmarked and obj still the caller's, even if free is set.
  if (const int err = FindParent(*client, path, &dir)) return Fail(err);
  auto* const fid = static_cast<FidMsg*>(obj);
  client->itab().MarkDelete(Fid(*fid));
  // The purge gets the whole path, so it goes with the root's fid and not with the parent's.
  client->names().PurgeFidCacheEntries(client->GetRootFid(), {path});
  client->itab().Invalidate(dir);
  if (free) delete fid;
  return 0;
}

int fuseRenameSecondary(hdfsFS fs, const char* src, const char* dst) {
  VexClient* const client = FuseClient(fs);
  if (!client || !src || !dst) return Fail(EINVAL);
  Fid dir;
  if (const int err = FindParent(*client, src, &dir)) return Fail(err);
  // dir serves for both parents in turn: the source's has to be invalidated before the next lookup
  // overwrites it.
  client->itab().Invalidate(dir, true);
  // If the destination's parent can't be looked up, only this step is skipped; both paths are
  // purged all the same.
  if (FindParent(*client, dst, &dir) == 0) client->itab().Invalidate(dir, true);
  client->names().PurgeFidCacheEntries(client->GetRootFid(), {src, dst});
  return 0;
}

// ---- By id

int flush_ll_secondary(hdfsFS fs, FuseFid* cFid, uint64_t filesize) {
  VexClient* const client = FuseClient(fs);
  if (!client || !cFid) return Fail(EINVAL);
  return FlushAndInvalidateReadPages(*client, FidOf(*cFid), filesize);
}

int rename_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid) {
  VexClient* const client = FuseClient(fs);
  if (!client || !spFid || !dpFid) return Fail(EINVAL);
  client->itab().Invalidate(FidOf(*spFid), true);
  client->itab().Invalidate(FidOf(*dpFid), true);
  return 0;
}

// Done by the time it returns: the result is the return value, and the callback and credentials
// are ignored.
int rename_async_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid, FuseCreds*, CallbackFunc*,
                              void*, void*) {
  return rename_ll_secondary(fs, spFid, dpFid);
}

// Both ids come with the call, so unlike fuseUnlinkSecondary this looks nothing up and purges no
// names.
int unlink_ll_secondary(hdfsFS fs, FuseFid* pFid, FuseFid* cFid) {
  VexClient* const client = FuseClient(fs);
  if (!client || !pFid || !cFid) return Fail(EINVAL);
  client->itab().MarkDelete(FidOf(*cFid));
  client->itab().Invalidate(FidOf(*pFid));
  return 0;
}

int setattr_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr) {
  if (!FuseClient(fs) || !cFid || (!attr && to_set & TruncateBit)) return Fail(EINVAL);
  SetAttrSecondaryCall::Wait(fs, cFid, to_set, attr);
  return 0;
}

// Set reads attr before this returns, so the struct may be a local of the caller.
void setattr_async_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr,
                                void* creds, CallbackFunc* cb, void* cbArg, void*) {
  SetAttrSecondaryCall::CallBack(fs, {creds, cb, cbArg}, cFid, to_set, attr);
}
