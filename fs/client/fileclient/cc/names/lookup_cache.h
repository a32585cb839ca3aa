// What a client remembers of directory entries. Any thread may call any operation.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/common/agingmap.h"
#include "fs/common/clock.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

enum LinkType { NO_LNK = 0, VOL_LNK = 1, SYM_LNK = 2, S3BUCKET = 3 };

// A name in a directory, as the key of a table. Lookups can use a string_view in place of the
// string.
struct DirentKey {
  Fid dir;
  std::string name;

  struct Ref {
    Fid dir;
    std::string_view name;
    Ref(const Fid& d, std::string_view n) : dir(d), name(n) {}
    Ref(const DirentKey& k) : dir(k.dir), name(k.name) {}  // NOLINT
    explicit operator DirentKey() const { return {dir, std::string(name)}; }
  };
  struct Hash {
    using is_transparent = void;
    size_t operator()(const Ref& k) const {
      return Fid::Hash()(k.dir) * 31 + std::hash<std::string_view>()(k.name);
    }
  };
  struct Equal {
    using is_transparent = void;
    bool operator()(const Ref& a, const Ref& b) const { return a.dir == b.dir && a.name == b.name; }
  };
};

// Directory entries seen within the last five seconds. A path walk asks here first, and sends only
// the rest of the path to a file server.
class LookupCache {
 public:
  using User = std::optional<uint32_t>;

  // `child` is what `name` in the directory leads to. A walk only goes through a volume link that
  // is resolved: the child is then the root of the volume. An entry made for a user is only found
  // by that user, and by callers that name no user. `askedNs` is when the server was asked: entries
  // removed since then don't come back.
  void Insert(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
              bool linkResolved, User uid, int64_t askedNs = clk::MonoNs());
  void Remove(const Fid& dir, std::string_view name);
  // Removes the entries of all components that are followed by a slash. So the last one stays.
  void RemovePath(const Fid& start, std::string_view path);

  void Clear();

  // Resolves as much of the path as is known. `fid` is what the last resolved component leads to,
  // and `rest` the part of `path` after it, without leading slashes. False, with no result, when
  // not even the first component is known, or when the path crosses more than 32 volumes. `path`
  // doesn't begin with a slash.
  bool LookupPath(const Fid& start, std::string_view path, Fid* fid, std::string_view* rest,
                  int* volumeLinks, User uid);

  // Frees the memory of old entries, which would otherwise stay until new ones come.
  void ScanStaleEntries();

 private:
  static constexpr int64_t kLifetimeMs = 5000;
  static constexpr int kMaxVolumeLinks = 32;
  static constexpr size_t kShards = 16;  // a power of two
  static constexpr size_t kMaxEntries = 65536;

  using KeyRef = DirentKey::Ref;
  struct Entry {
    Fid child;
    LinkType link = NO_LNK;
    bool linkResolved = false;
    User uid;
  };
  // Walks of all threads begin at the same few directories, so they would queue up for a single
  // lock.
  struct alignas(64) Shard {
    Mutex mutex;
    AgingMap<DirentKey, Entry, DirentKey::Hash, DirentKey::Equal> table VEXA_GUARDED_BY(mutex){
        kMaxEntries / kShards, kLifetimeMs};
    int64_t removedNs VEXA_GUARDED_BY(mutex) = 0;  // when an entry was last removed
  };

  Shard& ShardOf(const KeyRef& key) { return shards_[DirentKey::Hash()(key) / 64 % kShards]; }
  std::optional<Entry> Find(const KeyRef& key, User uid);

  std::array<Shard, kShards> shards_;
};

// Files that a mount has shown its kernel, which then opens them by their ids. So it can tell
// without a request which of them a rename replaces. It's only a hint, as others may have changed
// the name in the meantime.
class ShownFiles {
 public:
  // `askedNs` is when the server was asked. Later renames aren't undone by this.
  void Put(const Fid& dir, std::string_view name, const Fid& file, int64_t askedNs = clk::MonoNs());
  void Move(const Fid& srcDir, std::string_view srcName, const Fid& dstDir,
            std::string_view dstName);
  bool Find(const Fid& dir, std::string_view name, Fid* file);

 private:
  struct Shown {
    Fid file;
    int64_t asOfNs;
  };
  Mutex mutex_;
  AgingMap<DirentKey, Shown, DirentKey::Hash, DirentKey::Equal> table_ VEXA_GUARDED_BY(mutex_){
      16384};
};

// Directories that a mount has removed, with their last attributes. A program that is still in one,
// or has it open, finds it empty. When somebody else has removed a directory, looking at it has to
// fail, as a new one may have its name.
class RemovedDirs {
 public:
  void Put(const Fid& dir, VexClntFileAttr last);
  bool Has(const Fid& dir) { return Find(dir, nullptr); }
  bool Find(const Fid& dir, VexClntFileAttr* last);  // without links

 private:
  Mutex mutex_;
  AgingMap<Fid, VexClntFileAttr, Fid::Hash> table_ VEXA_GUARDED_BY(mutex_){4096};
};

}  // namespace vexa::fs
