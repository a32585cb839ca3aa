// What a client remembers of names, so that most paths need no request, or a shorter one.
//
// There are two memories: whole paths from the root, and entries of directories. Both hold for a
// few seconds, and answer only the user whose request filled them, for only he was found to have
// the right to walk there.
//
// What a server answers may be old when it arrives: another thread may have removed or renamed the
// name meanwhile. So whoever fills the memories says when he began to ask (clk::MonoNs).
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

  // ---- Whole paths from the root. Never those that end in a link: some callers want the link and
  // some what it leads to.

  bool GetFidFromCache(std::string_view path, uint32_t uid, Fid* fid);
  void CreateFidCacheEntry(std::string_view path, const Fid& fid, uint32_t uid, bool isPlain,
                           int64_t askedNs);
  // No link, ".." or double slash on the way: only then does the text of a path tell whether it
  // leads through a name that is removed or renamed. Other paths are forgotten when any name is.
  // Asks what is remembered of directories; false when that doesn't tell.
  bool IsPlain(const Fid& root, std::string_view path, uint32_t uid);

  // ---- Directory entries

  // How far a path leads without asking a server.
  struct Found {
    Fid fid;                // of the last component that is known
    std::string_view rest;  // of the path; empty when all of it is known
    int volumeLinks = 0;    // crossed on the way
  };
  bool LookupDirentCache(const Fid& start, std::string_view path, uint32_t uid, Found* found);
  // An entry as a server showed it. For a volume link (VOL_LNK) `child` is the root of the volume.
  void UpdateDirentCache(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
                         uint32_t uid, int64_t askedNs);
  // The same for one that the user has just made. If another was known there, somebody has taken it
  // away: paths that led through it are forgotten, for they may lead to where it is now.
  void AddNewEntry(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
                   uint32_t uid, int64_t askedNs);
  // The name has gone, or leads elsewhere.
  void RemoveEntry(const Fid& dir, std::string_view name);

  ShownFiles& shownFiles() { return shownFiles_; }
  RemovedDirs& removedDirs() { return removedDirs_; }

  // ---- Paths and entries

  // After a remembered id proved stale, or the path was removed or renamed: forgets it, and all
  // the entries by which it was reached. `start` is where the path begins.
  void DeletePathFromCache(const Fid& start, std::string_view path);
  // Also every path that begins like one of these, with the inodes of what was there, unless they
  // are in use.
  void PurgeFidCacheEntries(const Fid& root, const std::vector<std::string_view>& paths);

  // After the rights in a directory have changed, for users may have come through it to places that
  // they can't reach any more. Cheap: only what was learned since the last time is lost.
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
};

}  // namespace vexa::fs
