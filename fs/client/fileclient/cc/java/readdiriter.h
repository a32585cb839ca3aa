// Walks through a tree. The path to its top may lead through links, and into another cluster. Below
// that, links aren't followed, as users may leave some that lead anywhere.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class ReaddirIter;

// The file that a walk has reached. Valid only during the callback.
struct DirEntryCtx {
  VexClient& vexClnt;  // of the tree's cluster
  Fid parentFid;       // of its directory; empty where the walk begins
  Fid fid;
  const std::string& name;  // the whole path, as the caller of the walk sees it
  const VexClntFileAttr& fattr;
  ReaddirIter& iter;
};
// 0 or an errno. The walk goes on after errors.
using DirEntryCb = std::function<int(const DirEntryCtx& entry)>;

// For one walk, on the thread that calls it, as that thread's user. It waits for servers. Deep
// trees cost memory, not stack.
class ReaddirIter {
 public:
  ReaddirIter(DirEntryCb cb, bool recursive) : cb_(std::move(cb)), recursive_(recursive) {}

  // Calls back for the path and, in a recursive walk, for everything below it. 0 or the first
  // error: of a callback, or of what can't be read.
  int ForEachDirEntry(VexClient* client, const std::string& path);

  // Lets a callback end the walk.
  void setShouldAbort(bool shouldAbort) { shouldAbort_ = shouldAbort; }

 private:
  // A directory that is being read.
  struct Level {
    Fid fid;
    std::string name;  // the path as the caller sees it
    std::vector<VexClntFileAttr> entries;
    size_t next = 0;      // of these
    uint64_t cookie = 0;  // where the next page begins
    bool eod = false;
  };

  void Visit(const VexClntFileAttr& attr, const Fid& parent, std::string name);
  void VisitEntry(const Level& dir, VexClntFileAttr entry);
  bool ReadPage(Level* dir);
  void Note(int err);

  const DirEntryCb cb_;
  const bool recursive_;
  VexClient* client_ = nullptr;
  bool shouldAbort_ = false;
  int result_ = 0;
  std::vector<std::unique_ptr<Level>> way_;  // the directories being read, from the top down
};

}  // namespace vexa::fs
