// Reads of any range, chunk by chunk.

#include <cerrno>
#include <climits>
#include <optional>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/data/times.h"
#include "fs/common/errors.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// One read as a chain of steps. Run checks the arguments and sets up the walk, GoOn finds the
// chunk for the current offset, Ask sends one request, and Replied or TierReplied counts the bytes
// and goes back to GoOn. One request is under way at a time, so lookup_, op_ and tiered_ are used
// again for the next chunk.
class FileReadWA : public AsyncOp<FileReadWA> {
 public:
  static constexpr char kName[] = "feRead";

  FileRead* read = nullptr;

  void Reset() { walk_.reset(); }

 private:
  friend AsyncOp;

  void Run(int) {
    // The steps add to localBytesRead, so counts of an earlier use have to go first.
    read->outcome = {};
    if (const int err = Check()) return Complete(-err);
    const ReadArgs& args = read->args;
    op_.args = &args;
    if (Inode* const inode = args.inode) {
      // The kernel knows a mounted file's size better.
      walk_.emplace(args, args.readFromFid ? FileLayout() : LayoutOf(*inode), inode->fileSize(),
                    client().isFuseClient);
      lookup_.inode = inode;
    } else {
      // Without an inode the size isn't known here, so the largest value takes its place.
      walk_.emplace(args, FileLayout(), UINT64_MAX, true);
    }
    GoOn();
  }

  // Returns a positive errno, which Run negates, or 0.
  int Check() {
    const ReadArgs& args = read->args;
    // The result has to fit into an int.
    if (args.length > INT_MAX || args.startOff > INT64_MAX ||
        args.numIov < PagesIn(args.startOff, args.length)) {
      return EINVAL;
    }
    if (!args.inode) return 0;
    // Blocks are handed on as they are stored, so they have to be the file's pages.
    if (args.offloaded) return args.inode->chunkSize() % kPageSize == 0 ? 0 : EPROTO;
    // Reads of offloaded data have returned above and leave the access time alone.
    CheckAndUpdateAtime(client(), args.inode);
    return 0;
  }

  // Loops as long as Ask finds nothing to request. Once a request is sent it returns, and the
  // reply calls it again.
  void GoOn() {
    const ReadArgs& args = read->args;
    while (!walk_->done()) {
      ChunkFid chunk = {.fid = args.inode ? args.inode->primaryFid() : args.fid};
      // A read by fid already knows its chunk. Otherwise a failed quick lookup turns into an
      // asynchronous one, which goes on in ChunkFound.
      if (args.inode && !args.readFromFid &&
          !client().fidmap().TryGetFidForOffset(args.inode, walk_->offset(), false, &chunk,
                                                walk_->memo())) {
        lookup_.offset = walk_->offset();
        lookup_.memo = walk_->memo();
        return Do<&FileReadWA::ChunkFound>(&lookup_);
      }
      if (Ask(chunk)) return;
    }
    const int64_t bytes = walk_->bytesRead();
    // The end of the file is told by a short count: 1000 bytes of 4096 set eof, while a read of
    // length 0 doesn't.
    read->outcome.eof = bytes < args.length;
    clientStats.load()->brennReadSize += static_cast<uint64_t>(bytes);
    Complete(static_cast<int>(bytes));
  }
  void ChunkFound(int err) {
    if (err) return Complete(-err);
    if (!Ask(lookup_.chunk)) GoOn();
  }

  // False when there is nothing to request, so the next step can follow at once.
  bool Ask(const ChunkFid& chunk) {
    if (!walk_->Ask(chunk, &op_.buffers)) return false;
    op_.fid = chunk.fid;
    if (args().inode && args().inode->isOffloaded) {
      ReadTier();
    } else {
      Do<&FileReadWA::Replied>(&op_);
    }
    return true;
  }
  void Replied(int err) {
    // The chunk's data has moved, so the same piece is asked of the tier. That takes an inode;
    // without one this is a plain failure.
    if (err == EMOVED2 && args().inode) return ReadTier();
    if (err) return Failed(err);
    if (op_.local) read->outcome.localBytesRead += op_.count;
    walk_->Take(op_.count);
    GoOn();
  }

  // After the known end of the file there is nothing in the tier.
  void ReadTier() {
    tiered_ = {
        .inode = args().inode, .offset = walk_->offset(), .chunk = op_.fid, .buffers = op_.buffers};
    tiered_.buffers.length = walk_->KnownLength();
    // An empty request isn't sent but handled like a reply without an error.
    if (tiered_.buffers.length == 0) return TierReplied(0);
    Do<&FileReadWA::TierReplied>(&tiered_);
  }
  void TierReplied(int err) {
    if (err) return Failed(err);
    read->outcome.localBytesRead += tiered_.localBytesRead;
    walk_->Take(tiered_.count);
    GoOn();
  }

  // A stale chunk that MarkGone accepts is looked up again at the same offset, as Take wasn't
  // called for it. Its entry in the map has to go first, or the lookup could return the same
  // chunk. Other errors end the read, even if earlier chunks gave data.
  void Failed(int err) {
    const Fid& fid = op_.fid;
    if (err != ESTALE || !walk_->MarkGone(fid)) {
      TRACE_FAILURE(Client, err,
                    "Read: Failed for file %s, fid %u.%u.%u off %lu len %u, error %s(%d)",
                    FileName(args()).c_str(), fid.cid, fid.cinum, fid.uniq, op_.buffers.startOff,
                    op_.buffers.length, STRERROR(err), err);
      return Complete(-err);
    }
    client().fidmap().ClearEntryForOffset(read->args.inode, walk_->offset());
    GoOn();
  }

  const ReadArgs& args() const { return read->args; }

  std::optional<ReadWalk> walk_;
  GetFidForOffsetWA lookup_;
  ReadChunkOp op_;
  TieredRead tiered_;
};

}  // namespace

int FileRead::Wait(VexClient& client) {
  FileReadWA wa;
  wa.read = this;
  return wa.Wait(client);
}

// The work area keeps a pointer to this object, which therefore has to live until the callback.
void FileRead::Start(VexClient& client, DispatchCallback cb, void* arg) {
  FileReadWA* const wa = FileReadWA::New();
  wa->read = this;
  wa->Start(client, cb, arg);
}

}  // namespace vexa::fs
