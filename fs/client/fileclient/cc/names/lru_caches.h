// What a client remembers of paths and volumes, to spare requests to file servers and the ZUVE. Any
// thread may call any operation. Entries that are too old or made for another user count as absent.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/agingmap.h"
#include "fs/common/clock.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Only shorter paths and volume names are kept.
constexpr size_t kMaxCachedText = 4096;

// Path -> file id, for 3 seconds after a server's answer. Using an entry doesn't extend its life,
// as others may move the file. An entry is only found by the user that it was made for, or by
// everybody when it was made for no one.
class FidCache {
 public:
  using User = std::optional<uint32_t>;

  // To be called before other threads use the cache. A disabled cache is always empty.
  void Init(bool dontCache) { dontCache_ = dontCache; }

  bool GetFidFromCache(std::string_view path, Fid* fid, User uid);
  // `askedNs` is when the server was asked: entries removed since then don't come back.
  void CreateFidCacheEntry(std::string_view path, const Fid& fid, User uid,
                           int64_t askedNs = clk::MonoNs());
  // Deletes the entry, whichever user it was made for. Stores its id if `fid` isn't null.
  bool DeleteFidCacheEntry(std::string_view path, Fid* fid = nullptr);
  // Removes all paths that begin with one of these texts ("/a/b" also covers "/a/bc"). Returns
  // their ids, as the caller has to invalidate the inodes.
  std::vector<Fid> PurgeFidCacheEntries(const std::vector<std::string_view>& prefixes);

 private:
  static constexpr int64_t kLifetimeMs = 3000;
  struct Entry {
    Fid fid;
    User uid;
    int64_t madeMs = 0;
  };

  static constexpr size_t kShards = 16;  // threads that look up different paths rarely meet
  static constexpr size_t kMaxEntries = 16416;
  struct alignas(64) Shard {
    Mutex mutex;
    AgingMap<std::string, Entry, StringHash> table VEXA_GUARDED_BY(mutex){kMaxEntries / kShards,
                                                                          kLifetimeMs};
    int64_t removedNs VEXA_GUARDED_BY(mutex) = 0;  // when an entry was last removed
    // Null if there is none, or it was too old, which removes it.
    const Entry* Find(std::string_view path) VEXA_REQUIRES(mutex);
  };
  Shard& ShardOf(std::string_view path) { return shards_[StringHash()(path) / 64 % kShards]; }

  bool dontCache_ = false;
  std::array<Shard, kShards> shards_;
};

// File id -> path, for 15 minutes after it was found. Using an entry doesn't extend its life, as
// others may move the file.
class PathCache {
 public:
  void CreatePathCacheEntry(const Fid& fid, std::string_view path);
  bool GetPathFromCache(const Fid& fid, std::string* path);
  bool DeletePathCacheEntry(const Fid& fid);
  // To be called after a rename, as everything below a directory moves with it. Costs nothing when
  // nobody asks for paths.
  void Clear();

 private:
  Mutex mutex_;
  AgingMap<Fid, std::string, Fid::Hash> table_ VEXA_GUARDED_BY(mutex_){32779, 900'000};
};

// Volume id -> name and mount point, for 10 minutes after they were found.
class VolumeCache {
 public:
  void CreateVolumeCacheEntry(uint32_t volId, const Fid& mountPoint, std::string_view name,
                              bool isClusterRoot);
  bool GetVolNameFromCache(uint32_t volId, std::string* name);
  bool GetMountPathFromCache(uint32_t volId, Fid* mountPoint, bool* isClusterRoot);
  bool DeleteVolCacheEntry(uint32_t volId);

 private:
  struct Entry {
    std::string name;
    Fid mountPoint;
    bool isClusterRoot = false;
  };

  Mutex mutex_;
  AgingMap<uint32_t, Entry> table_ VEXA_GUARDED_BY(mutex_){16411, 600'000};
};

}  // namespace vexa::fs
