// Which chunk of a file holds a byte. A file's data is divided into chunks of equal size, each with
// an id of its own, often in other containers than the file itself.
#pragma once

#include <memory>
#include <unordered_map>

#include "fs/client/fileclient/cc/fileserver_call.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/waitlist.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// ---- How a file is divided, without I/O ------------------------------------------------------

// The first 64 KiB are a piece of their own: most files keep them with their own id.
constexpr uint64_t kFirstPiece = 65536;

struct FileLayout {
  uint64_t chunkSize = 0;  // 0: the data isn't divided
  bool dataInPrimaryFid = true;
};
struct ChunkSlice {
  uint64_t chunkIdx = 0;
  uint64_t offset = 0;  // in the chunk
  uint64_t length = 0;
  bool inPrimaryFid = false;  // no lookup needed
};
// The part of a range that one request can read or write.
ChunkSlice SliceAt(const FileLayout& layout, uint64_t start, uint64_t length);

// ---- Requests, for both roads ----------------------------------------------------------------

// The ids of consecutive chunks. One with container 0 is a hole.
class FetchFidsOp : public FileServerOp {
 public:
  static constexpr int kMaxFids = 64;

  Fid primaryFid;
  uint64_t chunkIndex = 0;
  int nChunks = kMaxFids;
  int found = 0;  // fewer: the file ends there
  Fid fids[kMaxFids];

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// Makes the chunk that is about to be written.
class AllocateFidOp : public FileServerOp {
 public:
  Fid primaryFid;
  uint64_t chunkIndex = 0;
  Fid newFid;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// ----------------------------------------------------------------------------------------------

struct ChunkFid {
  Fid fid;           // container 0: a hole, reads as zeros
  bool eof = false;  // behind the last chunk; for readers only
};

// The last answer, kept by whoever asks for the same chunk again and again, such as a stream.
struct SecondaryFid {
  uint64_t chunkIdx = ~0ull;
  Fid fid;
};

struct GetFidForOffsetWA {
  WADebugInfo dbgInfo;
  GlobalDispatchWA globWA;
  WaiterWA waiter;
  FetchFidsOp fetch;
  AllocateFidOp allocate;
  Fidmap* map = nullptr;
  Inode* inode = nullptr;
  uint64_t offset = 0;
  bool isUpdate = false;
  ChunkFid* out = nullptr;
  SecondaryFid* memo = nullptr;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
};

// One for each client, which owns it. Any thread may call it. Readers ask for 64 chunks at a time,
// and whoever needs one of them meanwhile waits for that answer. Entries are trusted for a minute.
//
// mtx_ is held for the table only.
class Fidmap {
 public:
  explicit Fidmap(VexClient* client);
  ~Fidmap();

  // The chunk that holds the offset; made if need be when `isUpdate`. `memo` may be null. Waits.
  int GetFidForOffset(Inode* inode, uint64_t offset, bool isUpdate, ChunkFid* out,
                      SecondaryFid* memo);
  // The completion runs exactly once, perhaps before this returns.
  void GetFidForOffset(Inode* inode, uint64_t offset, bool isUpdate, ChunkFid* out,
                       SecondaryFid* memo, IdentityRef user, DispatchCallback cb, void* arg,
                       GetFidForOffsetWA* wa);

  // After a server said that the chunk is gone, and after a truncation.
  void ClearEntryForOffset(Inode* inode, uint64_t offset);
  void ClearAllEntriesForFid(const Fid& primaryFid);

 private:
  struct Group;  // 64 chunks of a file
  struct GroupId {
    Fid primaryFid;
    uint64_t number = 0;
    bool operator==(const GroupId&) const = default;
  };
  struct GroupIdHash {
    size_t operator()(const GroupId& id) const {
      return Fid::Hash()(id.primaryFid) + id.number * 0x9e3779b97f4a7c15;
    }
  };

  VexClient* const client_;
  Mutex mtx_;
  std::unordered_map<GroupId, std::unique_ptr<Group>, GroupIdHash> groups_ VEXA_GUARDED_BY(mtx_);
};

// By the number of the chunk rather than an offset: ENOENT behind the last one. Waits.
int GetIdxFid(VexClient& client, Inode* inode, uint64_t chunkIdx, Fid* fid);

}  // namespace vexa::fs
