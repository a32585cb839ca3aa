// What a client remembers of names, so that most paths need no request, or a shorter one.
//
// There are two memories: whole paths from the root, and entries of directories. Both hold for a
// few seconds, and answer only the user whose request filled them, for only he was found to have
// the right to walk there.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class FidCache;     // lru_caches.h
class LookupCache;  // lookup_cache.h

// An entry of a directory as a server showed it.
struct LearnedEntry {
  Fid dir;
  std::string name;
  Fid child;  // for a volume link that was crossed: the root of the volume
  enum Kind : uint8_t { kPlain, kSymlink, kVolumeLink, kVolumeRoot } kind = kPlain;
};

// One for each client, which owns it. Any thread may call it.
class NameCaches {
 public:
  NameCaches(VexClient* client, bool dontCache, bool disableDirentCache);
  ~NameCaches();

  // ---- Whole paths from the root. Never those that end in a symbolic link: some callers want the
  // link and some its target.

  bool GetFidFromCache(std::string_view path, uint32_t uid, Fid* fid);
  void CreateFidCacheEntry(std::string_view path, const Fid& fid, uint32_t uid);

  // ---- Directory entries

  // How far a path leads without asking a server.
  struct Found {
    Fid fid;                // of the last component that is known
    std::string_view rest;  // of the path; empty when all of it is known
    int volumeLinks = 0;    // crossed on the way
  };
  bool LookupDirentCache(const Fid& start, std::string_view path, uint32_t uid, Found* found);
  void Learn(const std::vector<LearnedEntry>& entries, uint32_t uid);
  void RemoveEntry(const Fid& dir, std::string_view name);

  // ---- Both

  // After a cached id proved stale, or the path was removed or renamed: forgets it with its last
  // name. `start` is where a relative path begins.
  void DeletePathFromCache(const Fid& start, std::string_view path);
  // Also everything below these paths, and the inodes of what was there.
  void PurgeFidCacheEntries(const std::vector<std::string_view>& paths);

  // For the client's monitor thread.
  void ScanStaleEntries();

 private:
  VexClient* const client_;
  const bool disableDirentCache_;
  std::unique_ptr<FidCache> fidCache_;
  std::unique_ptr<LookupCache> direntCache_;
};

}  // namespace vexa::fs
