/*
 * Implements syncing and confirming as chained steps, each of which starts an operation and names
 * the method that gets its result. SyncFileWA flushes the inode, chooses the id that will confirm
 * the file, lets its ChunkWAs walk over the chunks, and sends the confirming request last. The
 * ChunkWAs share the next offset, the end, the first error and the totals through their
 * SyncFileWA, so they have to run one at a time between waits. The request classes fill in a
 * message in Prepare and interpret the reply in Finish.
 */
#include "fs/client/fileclient/cc/data/syncfile.h"

#include <algorithm>
#include <cerrno>
#include <limits>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/common/compressor.h"
#include "fs/common/cpuq.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

constexpr uint64_t kNoEnd = std::numeric_limits<uint64_t>::max();

// The chunk was cut off, and another one may be in its place; or the file was deleted.
bool HasGone(int err) { return err == ESTALE || err == ENOENT; }

}  // namespace

// ---- Requests

int SyncAndConfirmOp::Prepare(VexClient& client) {
  route = {.procId = SyncFileAndConfirmProc,
           .fid = fid,
           .isUpdate = true,
           .name = "SyncFileAndConfirmProc"};
  auto& request = Messages<SyncFileAndConfirmRequest, SyncFileAndConfirmResponse>();
  fid.CopyTo(request.mutable_fid());
  request.set_needrespattrs(needAttrs);
  if (options) {
    request.set_confirmcreate(options->confirmCreate);
    if (options->verifyParent) options->verifyParent->CopyTo(request.mutable_verifyparent());
    if (options->verifyBlocks) request.set_verifynumlogicalblocks(options->verifyBlocks);
    // Optional fields are left unset rather than sent as zero; minOff and maxOff count only with
    // rangeSync.
    if (options->setattr) *request.mutable_sattr() = *options->setattr;
    if (options->rangeSync) {
      request.set_minoff(options->minOff);
      request.set_maxoff(options->maxOff);
    }
  }
  return client.AddCredentials(request.mutable_creds());
}

int SyncAndConfirmOp::Finish(VexClient& client, int err) {
  // ChunkWA uses one operation for chunk after chunk, so attributes of the previous reply must not
  // remain.
  attr.reset();
  if (err) {
    TRACE_FAILURE(Client, err, "SyncFileAndConfirmProc, failed for fid %u.%u.%u, error %d(%s)",
                  fid.cid, fid.cinum, fid.uniq, err, STRERROR(err));
    return err;
  }
  const auto& reply = Reply<SyncFileAndConfirmResponse>();
  if (!reply.has_postopattr()) return 0;
  attr = reply.postopattr();
  // Chunks are synced without options, so their attributes, which describe only a part of the
  // file, stay in attr and don't reach the inode table.
  if (options && options->after) {
    GetAttrFromMsg(*attr, beganNs(), options->after);
    client.itab().Update(fid, *attr, beganNs());
  }
  return 0;
}

int CreateDanglingOp::Prepare(VexClient& client) {
  constexpr uint32_t kLifetimeSecs = 7200;
  route = {.procId = CreateDanglingWithTimeoutProc,
           .fid = {cid, 0, 0},
           .isUpdate = true,
           .name = "CreateDanglingWithTimeoutProc"};
  auto& request = Messages<CreateDanglingWithTimeoutRequest, CreateDanglingWithTimeoutResponse>();
  if (creds) {
    *request.mutable_creds() = *creds;
  } else if (const int err = client.AddCredentials(request.mutable_creds())) {
    return err;
  }
  // The first group becomes the file's, so gids(0) below needs at least one, also in credentials
  // from the caller.
  if (request.creds().gids().empty()) return EINVAL;
  request.set_cid(cid);
  request.set_ftype(type);
  request.set_fsubtype(subType);
  request.set_deleteaftersecs(kLifetimeSecs);
  request.set_deleteflags(DeleteTypeMe);
  request.set_needrespattrs(false);
  if (chunkIndex) request.set_chunkindex(*chunkIndex);
  if (parent.cid != 0) parent.CopyTo(request.mutable_parent());
  SetattrMsg& attr = *request.mutable_sattr();
  attr.set_mode(0666);
  attr.set_uid(request.creds().uid());
  attr.set_gid(request.creds().gids(0));
  attr.set_chunksize(chunkSize);
  if (compressor) {
    attr.set_cancompress(*compressor != CompressionType::OFF);
    if (attr.cancompress()) attr.set_compressortype(*compressor);
  }
  return 0;
}

int CreateDanglingOp::Finish(VexClient& client, int err) {
  const auto& reply = Reply<CreateDanglingWithTimeoutResponse>();
  fid = {};
  // Success thus guarantees a usable fid. It was cleared above, so a failure doesn't leave that of
  // an earlier run.
  if (!err && reply.child().cid() == 0) err = EPROTO;
  if (err) {
    TRACE(Client, ERROR, "CreateDanglingWithTimeoutProc failed with error %s(%d) for cid %u",
          STRERROR(err), err, cid);
    return err;
  }
  fid = reply.child();
  snapId = reply.snapid();
  return 0;
}

int DeleteDanglingOp::Prepare(VexClient& client) {
  route = {
      .procId = DeleteDanglingProc, .fid = fid, .isUpdate = true, .name = "DeleteDanglingProc"};
  auto& request = Messages<DeleteDanglingRequest, DeleteDanglingResponse>();
  fid.CopyTo(request.mutable_childfid());
  request.set_ftype(FTRegular);
  request.set_needsconfirm(false);
  request.set_minsnapid(minSnapId);
  return client.AddCredentials(request.mutable_creds());
}

int DeleteDanglingOp::Finish(VexClient&, int err) {
  // The file is gone, which is what was wanted, so this counts as success if the request may have
  // been carried out before.
  if (HasGone(err) && mayBeDone()) err = 0;
  if (err) {
    TRACE_FAILURE(Client, err, "DeleteDangling failed with error %s(%d) for FID %u.%u.%u",
                  STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
  }
  return err;
}

// ---- Totals

static void AddTo(std::optional<uint64_t>* sum, uint64_t value) { *sum = sum->value_or(0) + value; }

void SyncTotals::Add(const AttrMsg& attr, bool isFile) {
  if (attr.has_lblocks()) AddTo(&lblocks, attr.lblocks());
  if (attr.has_nblocks()) AddTo(&nblocks, attr.nblocks());
  // The file's own size is that of the whole file and only serves if no chunk gave one. Chunks of
  // 100 and 40 give 140, and a file size of 140 doesn't make it 280.
  if (attr.has_size() && !(isFile && size)) AddTo(&size, attr.size());
  if (attr.has_mtime()) mtime = std::max(mtime.value_or(0), FileTimeMsgTo64(attr.mtime()));
}

// ---- A file

void SyncFileWA::Run(int) {
  totals = {};
  gone_ = {};
  if (!inode->writesIfAny()) return Flushed(0);
  flush_.inode = inode;
  Do<&SyncFileWA::Flushed>(&flush_);
}

void SyncFileWA::Flushed(int err) {
  if (err) return Complete(err);
  last_ = inode->primaryFid();
  if (!inode->isRegular()) return Confirm();
  layout_ = LayoutOf(*inode);
  if (confirmOwnId && options.confirmCreate && layout_.chunkSize != 0) return Confirm();
  // In these cases the own id, already in last_, confirms the file. Otherwise its first chunk does
  // and has to be found.
  if (confirmOwnId || layout_.chunkSize == 0 || layout_.dataInPrimaryFid) return SyncChunks();
  FindFirst();
}

void SyncFileWA::FindFirst() {
  first_.inode = inode;
  Do<&SyncFileWA::FirstFound>(&first_);
}

void SyncFileWA::FirstFound(int err) {
  if (err) return Complete(err);
  const ChunkFid& chunk = first_.chunk;
  // With no chunk at offset 0, because the file is empty or has a hole there, the own id has to
  // do.
  last_ = chunk.eof || chunk.fid.cid == 0 ? inode->primaryFid() : chunk.fid;
  SyncChunks();
}

void SyncFileWA::SyncChunks() {
  if (layout_.chunkSize == 0 && layout_.dataInPrimaryFid) return Confirm();
  // The own id holds the data before kFirstPiece, and Confirm syncs that.
  next_ = layout_.dataInPrimaryFid ? kFirstPiece : 0;
  firstIsOwn_ = layout_.dataInPrimaryFid && layout_.chunkSize == kFirstPiece;
  // At least 1, so that offset 0 is looked up even in an empty file. Without confirmOwnId the walk
  // goes on until a lookup reports eof.
  end_ = confirmOwnId ? std::max<uint64_t>(inode->fileSize(), 1) : kNoEnd;
  err_ = 0;
  // On a queue, operations run one at a time.
  running_ = waits() || MyCpuQid() == 0 ? 1 : kParallel;
  // running_ is complete before the first start, and n is a copy, because an operation that ends
  // at once lowers running_ during the loop.
  for (int i = 0, n = running_; i < n; ++i) {
    ChunkWA& chunk = chunks_[static_cast<size_t>(i)].emplace(this);
    Do<&SyncFileWA::ChunksSynced>(&chunk);
  }
}

void SyncFileWA::AddHole(uint64_t offset) {
  // The offset may lie inside the chunk, as kFirstPiece can. With chunks of 100 and a size of 250,
  // offset 130 adds 100, offset 200 adds 50, and a hole past the end adds 0.
  const uint64_t start = layout_.chunkSize == 0 ? 0 : offset - offset % layout_.chunkSize;
  const uint64_t length = inode->fileSize() - std::min(start, inode->fileSize());
  AddTo(&totals.size, layout_.chunkSize == 0 ? length : std::min(length, layout_.chunkSize));
}

void SyncFileWA::ChunksSynced(int err) {
  if (err_ == 0) err_ = err;
  // Even after an error the others have to end first, since they live in chunks_. They stop before
  // their next chunk, when Run sees err_.
  if (--running_ > 0) return;
  if (err_) return Complete(err_);
  Confirm();
}

void SyncFileWA::Confirm() {
  confirm_.fid = last_;
  confirm_.options = &options;
  confirm_.needAttrs = confirmOwnId ? LayoutOf(*inode).dataInPrimaryFid : options.after != nullptr;
  Do<&SyncFileWA::Confirmed>(&confirm_);
}

void SyncFileWA::Confirmed(int err) {
  // Looks for a new first chunk, but not twice for the same id. If the own id is gone, so is the
  // file. With confirmOwnId last_ is the own id, so the chunks aren't walked again and totals
  // aren't counted twice.
  if (HasGone(err) && last_ != inode->primaryFid() && last_ != gone_) {
    gone_ = last_;
    client().fidmap().ClearEntryForOffset(inode, 0);
    return FindFirst();
  }
  // The first chunk wasn't asked for its size. Since others have been counted after it, it is
  // taken as full.
  if (!err && totals.size && firstIsOwn_) *totals.size += kFirstPiece;
  if (!err && confirm_.attr) totals.Add(*confirm_.attr, true);
  Complete(err);
}

// ---- Its chunks

void SyncFileWA::ChunkWA::Run(int) {
  if (file->err_ || file->next_ >= file->end_) return Complete(0);
  const uint64_t chunkSize = file->layout_.chunkSize;
  lookup_.inode = file->inode;
  lookup_.offset = file->next_;
  // Claims the chunk before the lookup can wait, so that the others take later ones. With chunks
  // of 100, offset 30 leads to 100, then 200. Without chunks one lookup covers everything.
  file->next_ = chunkSize == 0 ? kNoEnd : (lookup_.offset / chunkSize + 1) * chunkSize;
  gone_ = {};
  Find();
}

void SyncFileWA::ChunkWA::Find() { Do<&ChunkWA::Found>(&lookup_); }

void SyncFileWA::ChunkWA::Found(int err) {
  if (err) return Complete(err);
  const ChunkFid& chunk = lookup_.chunk;
  // Ends the walk for all ChunkWAs, not just this one.
  if (chunk.eof) file->end_ = 0;
  if (!chunk.eof && chunk.fid.cid == 0) file->AddHole(lookup_.offset);
  // Holes need no sync, and last_ is left to Confirm. Run(0) moves on to the next chunk or
  // completes.
  if (chunk.eof || chunk.fid.cid == 0 || chunk.fid == file->last_) return Run(0);
  sync_.fid = chunk.fid;
  sync_.needAttrs = file->confirmOwnId;
  Do<&ChunkWA::Synced>(&sync_);
}

void SyncFileWA::ChunkWA::Synced(int err) {
  // The cached entry is dropped, so that the lookup can find a replacement. If it yields the same
  // id again, the error stands.
  if (HasGone(err) && sync_.fid != gone_) {
    gone_ = sync_.fid;
    client().fidmap().ClearEntryForOffset(file->inode, lookup_.offset);
    return Find();
  }
  if (err) return Complete(err);
  if (sync_.attr) file->totals.Add(*sync_.attr, false);
  Run(0);
}

}  // namespace vexa::fs
