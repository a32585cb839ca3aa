// The data of files. A file is stored in chunks, each with an id of its own. A chunk is a row of
// blocks, which are kept as they were written, packed or plain, and sent without being copied.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "tests/cluster/store/piece.h"
#include "tests/cluster/store/user.h"

namespace vexa::fs {
class ReadFileResponse;
class WriteFileRequest;
}  // namespace vexa::fs

namespace vexa::cluster {

class Chunk {
 public:
  // Adds the bytes from `offset` on to `data`, and a block info for each block that they touch.
  // Blocks are sent packed when their type is at most `maxType`; -1: never. Bytes that were never
  // written are 0.
  void Read(uint64_t offset, uint32_t count, int maxType, fs::ReadFileResponse* response,
            std::vector<Piece>* data) const VEXA_EXCLUDES(mutex_);
  // Stores the blocks that the request describes. Returns an errno value; 119 when a block's
  // checksum is wrong.
  int Write(const fs::WriteFileRequest& request, const Piece& data) VEXA_EXCLUDES(mutex_);
  // Sets the bytes from `from` up to `to` to 0.
  void Clear(uint64_t from, uint64_t to) VEXA_EXCLUDES(mutex_);
  uint64_t UsedBlocks() const VEXA_EXCLUDES(mutex_);
  // A chunk with the same content, for a snapshot.
  std::shared_ptr<Chunk> Copy() const VEXA_EXCLUDES(mutex_);

 private:
  static constexpr uint32_t kPlain = ~0u;

  struct Block {
    std::shared_ptr<const void> owner;  // null: never written
    std::string_view bytes;  // a plain block may have only its first bytes; the others are 0
    uint32_t sum = 0;
    uint32_t type = kPlain;
  };

  static void Expand(const Block& block, char* bytes);
  static void Put(Block* block, size_t start, const Block& piece);
  static void AddPlain(const Block& block, size_t start, size_t end, fs::ReadFileResponse* response,
                       std::vector<Piece>* data);

  mutable fs::SharedMutex mutex_;
  std::vector<Block> blocks_ VEXA_GUARDED_BY(mutex_);
};

// In a divided file, this many bytes may be stored under the file's own id.
inline constexpr uint64_t kFirstPart = 64 << 10;

// What the servers know of a regular file besides its name. All times are in units of 100 us.
class File {
 public:
  struct State {
    Access access;
    uint64_t size = 0;
    uint64_t mtime = 0, ctime = 0;
    uint64_t chunkSize = 0;       // 0: not divided
    bool firstInPrimary = false;  // the first kFirstPart bytes are under the file's own id
  };

  explicit File(const State& state) : state_(state) {}

  State state() const VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    return state_;
  }
  template <typename Change>
  void Update(Change change) VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    change(&state_);
  }

  // The ids of the chunks, by index.
  std::map<uint64_t, fs::Fid> Chunks() const VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    return chunks_;
  }
  // Makes `fid` the chunk of `index` unless it has one. Returns the chunk's id.
  fs::Fid AddChunk(uint64_t index, const fs::Fid& fid) VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    return chunks_.emplace(index, fid).first->second;
  }
  // Removes and returns the chunks from `index` on.
  std::vector<fs::Fid> DropChunks(uint64_t index) VEXA_EXCLUDES(mutex_);

 private:
  mutable fs::Mutex mutex_;
  State state_ VEXA_GUARDED_BY(mutex_);
  std::map<uint64_t, fs::Fid> chunks_ VEXA_GUARDED_BY(mutex_);
};

// Finds data by its id, without a lock that all requests share.
class ChunkTable {
 public:
  struct Place {
    std::shared_ptr<Chunk> chunk;
    std::shared_ptr<File> file;
    uint64_t start = 0;    // where the chunk begins in the file
    bool primary = false;  // the id is the file's own
  };

  void Add(const fs::Fid& fid, Place place);
  void Remove(const fs::Fid& fid);
  Place Find(const fs::Fid& fid) const;  // without a chunk when there is none

 private:
  struct Shard {
    mutable fs::Mutex mutex;
    std::unordered_map<fs::Fid, Place, fs::Fid::Hash> places VEXA_GUARDED_BY(mutex);
  };

  Shard& Of(const fs::Fid& fid) const { return shards_[fs::Fid::Hash()(fid) % kShards]; }

  static constexpr size_t kShards = 64;
  mutable Shard shards_[kShards];
};

}  // namespace vexa::cluster
