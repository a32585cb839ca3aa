// The import of chunks: see host_sync.h.

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/filecall.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/client/fileclient/cc/objectstore/host_sync.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Asks for the import of one chunk. The request is routed by the file, not by the chunk. The work
// area below uses one op for all chunks and changes `index` and `chunk` in between.
class ImportChunkOp : public FileServerOp {
 public:
  Fid file;
  Fid chunk;
  uint64_t index = 0;

 protected:
  int Prepare(VexClient& client) override {
    route = {.procId = ImportFileChunkProc,
             .fid = file,
             .isUpdate = true,
             .name = "ImportFileChunkProc"};
    auto& request = Messages<AllocateFidRequest, AllocateFidResponse>();
    file.CopyTo(request.mutable_primaryfid());
    chunk.CopyTo(request.mutable_chunkfid());
    request.set_chunkindex(index);
    request.set_ipv6support(true);
    return client.AddCredentials(request.mutable_creds());
  }
  int Finish(VexClient&, int err) override { return err; }
};

// Imports one chunk after the other, beginning with the last. If one fails, those before it stay
// imported.
struct ImportFileChunksWA : FileCall<ImportFileChunksWA> {
  static constexpr char kName[] = "ImportFileChunk";
  InodeRef inode;
  // The caller's array, not a copy: it must stay valid until the callback.
  const ::Fid* fids = nullptr;
  int left = 0;  // chunks still to import
  uint64_t chunkSize = 0;
  SetAttrOp attr;
  ImportChunkOp import;
  GetAttrOp refresh;
  int refreshes = 0;
  int result = 0;

  void Run(int) {
    attr.fid = import.file = home;
    attr.attr.mask = ChunkSizeBit | ServerMtimeBit | ServerCtimeBit;
    attr.attr.chunkSize = chunkSize;
    Do<&ImportFileChunksWA::FileDivided>(&attr);
  }
  void FileDivided(int err) {
    // The op's attributes are looked at again after the call. If they hold another chunk size by
    // then, the import ends before any chunk has been imported.
    if (!err && attr.attr.chunkSize != chunkSize) {
      TRACE(Client, ERROR,
            "ImportFileChunks: ChunkSize mismatch for %u.%u.%u chunkSize %lu  attr chunkSize %lu",
            home.cid, home.cinum, home.uniq, chunkSize, attr.attr.chunkSize);
      err = EPERM;
    }
    if (err) return End(err);
    // The last chunk is the only one whose chunk size is set here. ImportFileChunks refuses an
    // empty list, so `left` is at least 1.
    attr.fid = FidOf(fids[left - 1]);
    // Clears the time bits left from the file's call, so that they aren't sent for the chunk.
    attr.attr = {};
    attr.attr.mask = ChunkSizeBit;
    attr.attr.chunkSize = chunkSize;
    Do<&ImportFileChunksWA::Import>(&attr);
  }
  // Is its own continuation. With three chunks it is first entered after the SetAttrOp with left =
  // 3 and sends index 2, then 1, then 0; the fourth entry finds left = 0 and ends. `left` is
  // lowered before sending, so a chunk that fails is no longer counted in it.
  void Import(int err) {
    if (err || left == 0) return End(err);
    import.index = static_cast<uint64_t>(--left);
    import.chunk = FidOf(fids[left]);
    Do<&ImportFileChunksWA::Import>(&import);
  }
  void End(int err) {
    if (err) {
      TRACE(Client, ERROR, "ImportFileChunks: Failed for %u.%u.%u chunkSize %lu, %d left, %s(%d)",
            home.cid, home.cinum, home.uniq, chunkSize, left, STRERROR(err), err);
    }
    // Even after a failure: the file's data may be elsewhere by now, and its size may have changed.
    result = err;
    // Done before the refresh, so that what it brings isn't thrown away with the old entries.
    client().fidmap().ClearAllEntriesForFid(home);
    client().itab().Invalidate(home, true);
    refresh.fid = home;
    Do<&ImportFileChunksWA::Refreshed>(&refresh);
  }
  // An error here doesn't change the result. But try again, as the open file would seem empty
  // without its size.
  void Refreshed(int err) {
    // Three retries at most, so four attempts in all.
    if (err && refreshes++ < 3) return Do<&ImportFileChunksWA::Refreshed>(&refresh);
    inode->incrVersion(0);
    Complete(result);
  }
};

}  // namespace

void ImportFileChunks(uint64_t fh, ::Fid* fids, int numFids, uint64_t chunkSize, CallbackFunc* cb,
                      void* cbarg) {
  if (!fh || !fids || numFids < 1) return cb(cbarg, EINVAL);
  InodePlus* const stream = StreamOf(fh);
  ImportFileChunksWA* const wa = ImportFileChunksWA::Take(stream->client(), nullptr, cb, cbarg);
  // Refreshed still needs the inode at the very end, so the work area has its own reference.
  wa->inode = InodeRef::Share(stream->inode());
  wa->fids = fids;
  wa->left = numFids;
  wa->chunkSize = chunkSize;
  wa->Start(wa->inode->primaryFid());
}

}  // namespace vexa::fs
