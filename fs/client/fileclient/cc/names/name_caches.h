// What a client remembers of names, so that most paths need no request, or a shorter one.
//
// There are two memories: whole paths from the root, and entries of directories. Both last a few
// seconds. They answer only the user whose request has filled them, as only this user is known to
// have the right to go there.
//
// A server's answer may be outdated when it arrives: another thread may have removed or renamed the
// name. So every new entry comes with the time when its server was asked (clk::MonoNs).
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/names/lookup_cache.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// One for each client, which owns it. Any thread may call it.
class NameCaches {
 public:
  NameCaches(InodeTab* itab, bool dontCache, bool disableDirentCache);

  // ---- Whole paths from the root. Paths that end in a link are never kept, as some callers want
  // the link, and others what it leads to.

  bool GetFidFromCache(std::string_view path, uint32_t uid, Fid* fid);
  void CreateFidCacheEntry(std::string_view path, const Fid& fid, uint32_t uid, bool isPlain,
                           int64_t askedNs);
  // True when the path has no link, ".." or double slash in it. Only then does its text tell
  // whether it leads through a name that is removed or renamed. All other paths are forgotten
  // whenever a name is removed. This only looks at the remembered entries; false when they don't
  // tell.
  bool IsPlain(const Fid& root, std::string_view path, uint32_t uid);

  // ---- Directory entries

  // How far a path leads without asking a server.
  struct Found {
    Fid fid;                // of the last component that is known
    std::string_view rest;  // of the path; empty when all of it is known
    int volumeLinks = 0;    // crossed on the way
  };
  bool LookupDirentCache(const Fid& start, std::string_view path, uint32_t uid, Found* found);
  // Remembers an entry from a server. For a volume link (VOL_LNK), `child` is the root of the
  // volume.
  void UpdateDirentCache(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
                         uint32_t uid, int64_t askedNs);
  // The same for an entry that the user has just created. If another one was known there, somebody
  // has moved it away. Then all paths are forgotten, as they may lead to its new place.
  void AddNewEntry(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
                   uint32_t uid, int64_t askedNs);
  // To be called when the name is gone, or leads elsewhere.
  void RemoveEntry(const Fid& dir, std::string_view name);

  ShownFiles& shownFiles() { return shownFiles_; }
  RemovedDirs& removedDirs() { return removedDirs_; }
  // What GetPhantomFilesDirFidWA has found and checked, for each container and user. Mounts have it
  // even if they remember no other entries.
  LookupCache& phantomDirs() { return phantomDirs_; }

  // ---- Paths and entries

  // To be called when a remembered id proved stale, or the path was removed or renamed. Forgets the
  // path and all the entries on the way. `start` is where the path begins.
  void DeletePathFromCache(const Fid& start, std::string_view path);
  // Also forgets every path that begins like one of these, and invalidates the inodes of what was
  // there, unless they are in use.
  void PurgeFidCacheEntries(const Fid& root, const std::vector<std::string_view>& paths);

  // To be called after the rights in a directory have changed: users may have come through it to
  // places that they can't reach any more. Cheap, as only what was learned since the last call is
  // lost.
  void ForgetAll();

  // For the client's monitor thread.
  void ScanStaleEntries() { direntCache_.ScanStaleEntries(); }

 private:
  InodeTab* const itab_;
  const bool disableDirentCache_;
  FidCache fidCache_;     // plain paths
  FidCache linkedPaths_;  // all others
  LookupCache direntCache_;
  ShownFiles shownFiles_;
  RemovedDirs removedDirs_;
  LookupCache phantomDirs_;
};

}  // namespace vexa::fs
