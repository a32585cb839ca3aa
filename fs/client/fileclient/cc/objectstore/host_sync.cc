/*
 * Creates files without a name, syncs and confirms them, and deletes them. Each entry point checks
 * its arguments, fills a work area and starts it under a file id; the steps of the work area then
 * follow one another as completions. Results are written to the caller's pointers only on success
 * and before the callback is told. All three calls pass no user to the work area.
 */
#include "fs/client/fileclient/cc/objectstore/host_sync.h"

#include <cerrno>
#include <optional>
#include <utility>

#include "fs/client/fileclient/cc/async/filecall.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/syncfile.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/common/compressor.h"

namespace vexa::fs {
namespace {

// A total that the sync didn't supply leaves the caller's variable unchanged.
void Tell(const std::optional<uint64_t>& value, uint64_t* out) {
  if (value) *out = *value;
}

// Syncs one file. An inode from an open stream is synced directly; a file known only by its id is
// opened first, and its inode is held here until the work area is done.
struct SyncConfirmWA : FileCall<SyncConfirmWA> {
  static constexpr char kName[] = "SyncConfirm";
  ClientOpenWA open;  // for a file that is given by its id
  InodeRef inode;
  SyncFileWA sync;
  Fid parent;
  uint64_t* lblocks = nullptr;
  uint64_t* nblocks = nullptr;
  uint64_t* mtime = nullptr;
  uint64_t* size = nullptr;

  void Run(int) {
    if (inode) return Sync();
    open.fid = home;
    Do<&SyncConfirmWA::Opened>(&open);
  }
  void Opened(int err) {
    if (err) return Complete(err);
    inode = std::move(open.inode);
    Sync();
  }
  void Sync() {
    sync.inode = inode.get();
    // A zero container id means that no parent was given. The option points into this work area,
    // which lasts until the sync has completed.
    if (parent.cid != 0) sync.options.verifyParent = &parent;
    // A parent or a nonzero block count asks for confirmation. With neither it is a plain sync; 8
    // blocks and no parent still confirm.
    sync.options.confirmCreate = parent.cid != 0 || sync.options.verifyBlocks != 0;
    sync.confirmOwnId = true;
    Do<&SyncConfirmWA::Synced>(&sync);
  }
  void Synced(int err) {
    if (!err) {
      Tell(sync.totals.lblocks, lblocks);
      Tell(sync.totals.nblocks, nblocks);
      Tell(sync.totals.mtime, mtime);
      Tell(sync.totals.size, size);
    }
    Complete(err);
  }
};

// Makes the file in a single step and hands out its id and snapshot id, which are left alone if
// the step fails.
struct CreateFidWA : FileCall<CreateFidWA> {
  static constexpr char kName[] = "CreateFid";
  CreateDanglingOp op;
  ::Fid* fid = nullptr;
  uint64_t* snapId = nullptr;

  void Run(int) { Do<&CreateFidWA::Made>(&op); }
  void Made(int err) {
    if (!err) {
      *fid = HostFidOf(op.fid);
      *snapId = op.snapId;
    }
    Complete(err);
  }
};

struct DeleteFidWA : FileCall<DeleteFidWA> {
  static constexpr char kName[] = "DeleteFid";
  DeleteDanglingOp op;

  void Run(int) { Do<&DeleteFidWA::Deleted>(&op); }
  void Deleted(int err) { Complete(err); }
};

}  // namespace

void SyncHostFile(uint64_t handle, ::Fid* fid, ::Fid* verifyParent, int64_t verifyBlocks,
                  uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime, uint64_t* size,
                  CallbackFunc* cb, void* cbarg) {
  // A given id must name a container, as 0 stands for none. Leaving out the id altogether is
  // allowed.
  if (!handle || (fid && fid->cid == 0)) return cb(cbarg, EINVAL);
  // The handle has two meanings: with an id it is a file system, without one it is an open stream.
  VexClient& client = fid ? *ClientOf(handle) : StreamOf(handle)->client();
  SyncConfirmWA* const wa = SyncConfirmWA::Take(client, nullptr, cb, cbarg);
  // Takes a reference, so the inode outlasts a close of the stream during the sync.
  if (!fid) wa->inode = InodeRef::Share(StreamOf(handle)->inode());
  if (verifyParent) wa->parent = FidOf(*verifyParent);
  wa->sync.options.verifyBlocks = static_cast<uint64_t>(verifyBlocks);
  wa->lblocks = lblocks;
  wa->nblocks = nblocks;
  wa->mtime = mtime;
  wa->size = size;
  wa->Start(fid ? FidOf(*fid) : wa->inode->primaryFid());
}

void CreateDanglingFid(uint64_t fs, uint32_t cid, ::Fid* parent, int ftype, int fsubtype,
                       int compressType, int64_t chunkIdx, int64_t chunkSize, ::Fid* retFid,
                       uint64_t* retSnapId, CallbackFunc* cb, void* cbarg) {
  const bool isCompression =
      compressType >= CompressionType::LZ4 && compressType <= CompressionType::OFF;
  // Numbers outside the enums are refused before they are cast. FSTMax is a valid enum value but
  // still refused, and so is subtype 0.
  if (!fs || ftype < FTRegular || ftype > FTXattrInline || fsubtype < 1 ||
      !FileSubType_IsValid(fsubtype) || fsubtype == FSTMax || !isCompression) {
    return cb(cbarg, EINVAL);
  }
  *retFid = {};
  // The range check lets through more types than can be made here. Only regular files and filelets
  // go on; for the others the returned id has already been cleared.
  if (ftype != FTRegular && ftype != FTFilelet) return cb(cbarg, EINVAL);
  CreateFidWA* const wa = CreateFidWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->op.cid = cid;
  if (parent) wa->op.parent = FidOf(*parent);
  wa->op.type = static_cast<FileType>(ftype);
  wa->op.subType = static_cast<FileSubType>(fsubtype);
  // OFF isn't passed on as a compressor; the field keeps its default instead.
  if (compressType != CompressionType::OFF) wa->op.compressor = static_cast<uint8_t>(compressType);
  wa->op.chunkIndex = static_cast<uint64_t>(chunkIdx);
  wa->op.chunkSize = static_cast<uint64_t>(chunkSize);
  wa->fid = retFid;
  wa->snapId = retSnapId;
  // The file has no id yet, so the call starts under its container alone.
  wa->Start({cid, 0, 0});
}

void DeleteDanglingFid(uint64_t fs, ::Fid* fid, uint64_t minSnapId, CallbackFunc* cb, void* cbarg) {
  if (!fs || !fid) return cb(cbarg, EINVAL);
  DeleteFidWA* const wa = DeleteFidWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  // The id is copied, so the caller's Fid needn't last until the callback.
  wa->op.fid = FidOf(*fid);
  wa->op.minSnapId = minSnapId;
  wa->Start(wa->op.fid);
}

}  // namespace vexa::fs
