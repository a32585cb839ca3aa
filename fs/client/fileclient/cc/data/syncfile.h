// Makes a file's data last, and confirms files that were made without a name. An operation, which
// waits or calls back: async/steps.h. Callers that can wait use the functions of sync.h.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/data/flush.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

// The request for one id.
class SyncAndConfirmOp : public FileServerOp {
 public:
  Fid fid;
  const SyncOptions* options = nullptr;  // null: an ordinary chunk, without any
  bool needAttrs = false;

  std::optional<AttrMsg> attr;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// The sum of what the servers of a file's chunks have reported. Missing: nobody has reported it.
struct SyncTotals {
  std::optional<uint64_t> size;
  std::optional<uint64_t> lblocks;
  std::optional<uint64_t> nblocks;
  std::optional<uint64_t> mtime;  // the latest, in ms since 1970

  // `isFile`: the attributes are for the file's own id, and have the size of the whole file.
  void Add(const AttrMsg& attr, bool isFile);
};

// Flushes the file, syncs its chunks, several at a time, and confirms it at last. A missing chunk
// is looked up once more. Any other failure, also of the flush, ends the operation before the file
// is confirmed.
class SyncFileWA : public AsyncOp<SyncFileWA> {
 public:
  Inode* inode = nullptr;  // kept by the caller. Only regular files have chunks to sync
  SyncOptions options;     // what its pointers refer to has to last
  // Which server confirms the file: that of its first chunk or, as the object-store gateway does
  // it, that of the file's own id. Then all servers are asked for attributes, and a file that is
  // divided into chunks is confirmed without syncing them.
  bool confirmOwnId = false;

  SyncTotals totals;  // with confirmOwnId

 private:
  friend AsyncOp;
  static constexpr int kParallel = 4;

  // Syncs one chunk after the other, side by side with others of its class.
  class ChunkWA : public AsyncOp<ChunkWA> {
   public:
    explicit ChunkWA(SyncFileWA* of) : file(of) {}

    SyncFileWA* const file;

   private:
    friend AsyncOp;
    void Run(int);
    void Find();
    void Found(int err);
    void Synced(int err);

    Fid gone_;
    GetFidForOffsetWA lookup_;
    SyncAndConfirmOp sync_;
  };

  void Run(int);
  void Flushed(int err);
  void FindFirst();
  void FirstFound(int err);
  void SyncChunks();
  void AddHole(uint64_t offset);  // for a chunk that was never written
  void ChunksSynced(int err);
  void Confirm();
  void Confirmed(int err);

  FlushFileWA flush_;
  FileLayout layout_;
  bool firstIsOwn_ = false;  // the first chunk has the file's own id; not asked for attributes
  Fid last_;                 // confirms the file
  Fid gone_;
  uint64_t next_ = 0;  // offset of the next chunk
  uint64_t end_ = 0;   // there are none from here on
  int running_ = 0;
  int err_ = 0;  // the first error of a chunk
  std::array<std::optional<ChunkWA>, kParallel> chunks_;
  GetFidForOffsetWA first_;
  SyncAndConfirmOp confirm_;
};

// ---- Requests for files without a name, blocking and asynchronous: see sync.h

class CreateDanglingOp : public FileServerOp {
 public:
  uint32_t cid = 0;
  FileType type = FTRegular;
  FileSubType subType = FSTInval;
  Fid parent;  // empty: none
  uint64_t chunkSize = 0;
  std::optional<uint64_t> chunkIndex;
  std::optional<uint8_t> compressor;      // a CompressionType; OFF: never
  const CredentialsMsg* creds = nullptr;  // the owner's, sent as they are

  Fid fid;
  uint64_t snapId = 0;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

class DeleteDanglingOp : public FileServerOp {
 public:
  Fid fid;
  uint64_t minSnapId = 0;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

}  // namespace vexa::fs
