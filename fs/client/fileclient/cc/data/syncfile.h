// Makes a file's data last, and keeps a file that was made without a name. An operation, which
// waits or calls back: async/steps.h. For callers who wait, sync.h has functions.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

// The request for one id.
class SyncAndConfirmOp : public FileServerOp {
 public:
  Fid fid;
  const SyncOptions* options = nullptr;  // null: none of them, for a chunk like any other
  bool needAttrs = false;

  std::optional<AttrMsg> attr;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// What the servers of a file's chunks have told, added up. What nobody told is missing.
struct SyncTotals {
  std::optional<uint64_t> size;
  std::optional<uint64_t> lblocks;
  std::optional<uint64_t> nblocks;
  std::optional<uint64_t> mtime;  // the latest, in ms since 1970

  // `isFile`: of the file's own id, which tells the whole size.
  void Add(const AttrMsg& attr, bool isFile);
};

// Flushes, syncs the chunks, several at a time, and then what confirms the file. A chunk that has
// gone is looked up once more; whatever else fails, also of the flush, ends the operation before
// the file is confirmed.
class SyncFileWA : public AsyncOp<SyncFileWA> {
 public:
  Inode* inode = nullptr;  // the caller holds it. What isn't a regular file is synced by itself
  SyncOptions options;     // what it points to has to last
  // Who confirms the file: the server of its first chunk or, in the way of the object-store
  // gateway, that of its own id. There all are asked for attributes, and a file that is divided
  // into chunks is confirmed without syncing these.
  bool confirmOwnId = false;

  SyncTotals totals;  // with confirmOwnId

 private:
  friend AsyncOp;
  static constexpr int kParallel = 4;

  // Syncs one chunk after the other, in turn with the others of its kind.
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
  void AddHole(uint64_t offset);  // of a chunk that was never written
  void ChunksSynced(int err);
  void Confirm();
  void Confirmed(int err);

  FileLayout layout_;
  bool firstIsOwn_ = false;  // the first chunk lies in the file's own id, which isn't asked for it
  Fid last_;                 // confirms the file
  Fid gone_;
  uint64_t next_ = 0;  // offset of the next chunk
  uint64_t end_ = 0;   // there are none from here on
  int running_ = 0;
  int err_ = 0;  // the first one of a chunk
  std::array<std::optional<ChunkWA>, kParallel> chunks_;
  GetFidForOffsetWA first_;
  SyncAndConfirmOp confirm_;
};

// ---- Files without a name, as requests for both roads: see sync.h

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
