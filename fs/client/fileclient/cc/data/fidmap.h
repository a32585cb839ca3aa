// Finds the chunk of a file that holds a byte. A file's data is divided into chunks of equal size,
// each with an id of its own, often in other containers than the file itself.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/fid.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// ---- How a file is divided, without I/O ------------------------------------------------------

struct FileLayout {
  uint64_t chunkSize = 0;  // 0: the data isn't divided
  bool dataInPrimaryFid = true;
};
FileLayout LayoutOf(const VexClntFileAttr& attr);
FileLayout LayoutOf(const Inode& inode);

struct ChunkSlice {
  uint64_t chunkIdx = 0;
  uint64_t offset = 0;  // in the chunk
  uint64_t length = 0;
  bool inPrimaryFid = false;  // no lookup needed
};
// The part of a range that one request can read or write, from the range's start on.
ChunkSlice SliceAt(const FileLayout& layout, uint64_t start, uint64_t length);

// ---- Requests, blocking and asynchronous -----------------------------------------------------

// Fetches the ids of consecutive chunks. An id with container 0 is a hole.
class FetchFidsOp : public FileServerOp {
 public:
  static constexpr int kMaxFids = 64;

  Fid primaryFid;
  uint64_t chunkIndex = 0;
  int nChunks = kMaxFids;
  bool cutSurplus = false;  // drop ids that weren't asked for; else they give EPROTO
  int found = 0;            // ids found; fewer than asked for: the file ends there
  bool eof = false;         // the file ends with the last of them
  Fid fids[kMaxFids];

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// Creates the chunk that is about to be written.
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
  bool eof = false;  // after the last chunk; for readers only
};

// The last answer. Callers keep it when they ask for the same chunk again and again, as streams do.
struct SecondaryFid {
  uint64_t chunkIdx = ~0ull;
  Fid fid;
};

// One for each client, which owns it. Any thread may call it. Readers ask for 64 chunks at a time.
// Other callers that need one of these wait for the answer; when it fails, they ask themselves. On
// soft mounts they take over an EAGAIN, as otherwise one would give up after the other.
// Entries are trusted for a minute. Holes are trusted only for some seconds, and not when the file
// is opened again: another client may have filled them.
//
// mtx_ is held for the table only.
class Fidmap {
 public:
  explicit Fidmap(VexClient* client);
  ~Fidmap();

  // Finds the chunk that holds the offset. With `isUpdate`, creates it if necessary. `memo` may be
  // null. Waits; callers that can't wait use the operation in chunk_lookup.h.
  int GetFidForOffset(Inode* inode, uint64_t offset, bool isUpdate, ChunkFid* out,
                      SecondaryFid* memo);
  // The same from what is known, without waiting: false when a server has to be asked.
  bool TryGetFidForOffset(Inode* inode, uint64_t offset, bool isUpdate, ChunkFid* out,
                          SecondaryFid* memo);

  // To be called after a server said that the chunk is gone, and after a truncation.
  void ClearEntryForOffset(Inode* inode, uint64_t offset);
  void ClearAllEntriesForFid(const Fid& primaryFid);
  // To be called when the file is opened.
  void ForgetHoles(const Fid& primaryFid);

 private:
  friend class GetFidForOffsetWA;

  static constexpr int kGroupSize = FetchFidsOp::kMaxFids;

  struct GroupId {
    Fid primaryFid;
    uint64_t number = 0;
    auto operator<=>(const GroupId&) const = default;
  };
  // Consecutive chunks of a file.
  struct Group {
    explicit Group(const GroupId& i) : id(i) {}

    const GroupId id;
    std::vector<Fid> fids;
    uint64_t valid = 0;  // a bit for each id that is known
    int64_t filledMs = 0;
    int64_t fetchedMs = 0;  // when the holes were read
    bool filling = false;   // a caller is filling it, and it can't be removed
    bool outdated = false;  // a chunk was forgotten during the fill
    int err = 0;            // of the last fill
    WaitList filled;
    ListLink<Group> lruLink;  // in the list of those that can be removed
  };
  // For chunks that need no lookup.
  static bool IsGiven(const Inode& inode, uint64_t offset, ChunkFid* out, const SecondaryFid* memo,
                      uint64_t* chunkIdx);

  Group* Find(const Fid& primaryFid, uint64_t chunkIdx) VEXA_REQUIRES(mtx_);
  // Null when the chunk was found. Otherwise the group is being filled, or the caller has to do it:
  // then it isn't in lru_.
  Group* Look(const Fid& primaryFid, uint64_t chunkIdx, bool isUpdate, Fid* fid)
      VEXA_REQUIRES(mtx_);
  void Fill(Group* group, const FetchFidsOp& fetch, int err) VEXA_REQUIRES(mtx_);
  void Fill(Group* group, const AllocateFidOp& allocate, int err) VEXA_REQUIRES(mtx_);
  void EndFill(Group* group, int err) VEXA_REQUIRES(mtx_);

  VexClient* const client_;
  Mutex mtx_;
  std::map<GroupId, std::unique_ptr<Group>> groups_ VEXA_GUARDED_BY(mtx_);
  LinkedList<Group, &Group::lruLink> lru_ VEXA_GUARDED_BY(mtx_);  // least recently used first
};

// Finds a chunk by its number: ENOENT after the last one. Waits.
int GetIdxFid(VexClient& client, Inode* inode, uint64_t chunkIdx, Fid* fid);

// Calls `visit` with the id of each chunk, except holes and those that lie with the file's own id.
// ESTALE from `visit` means that the chunk was cut off; there may be another in its place. Any
// other result but 0 ends the walk. Waits.
int ForEachChunk(VexClient& client, Inode* inode, const std::function<int(const Fid&)>& visit);

// Finds the chunk that holds an offset, and the servers that have it: none for a hole, or after the
// end. `ownFid`: the chunk at offset 0 is the file's own id, whatever its layout. Waits.
int GetFidMap(VexClient& client, Inode* inode, uint64_t start, bool ownFid, Fid* fid,
              std::vector<CidCache::HostPort>* replicas, CidCache::HostPort* master);

}  // namespace vexa::fs
