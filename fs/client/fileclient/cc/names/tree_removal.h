// Decides which entry of a tree to remove next, without I/O. RmdirsWA drives it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/client/fileclient/cc/names/remove.h"

namespace vexa::fs {

// For one thread at a time. Depth costs memory, not stack.
class TreeRemoval {
 public:
  // Removes the directory of this name in `parent`, or if the name is empty, what is in `parent`.
  // `keepGoing`: go on after failures with what can be removed, and leave volumes alone.
  TreeRemoval(const Fid& parent, std::string name, bool keepGoing);

  enum class Need { kNothing, kRequest, kEntry };
  Need need() const { return need_; }

  // kRequest: to be sent.
  FileServerOp* request() { return request_; }
  void TakeAnswer(int err);

  // kEntry: to be looked up by LookupInTreeWA.
  const NamePlace& entry() const { return entry_; }
  void TakeEntry(int err, const WalkResult& found);

  // kNothing: 0 or an errno
  int result() const { return result_; }

 private:
  struct Level {
    Fid parent;        // has the directory's name,
    std::string name;  // which is removed at the end
    ReaddirOp page;
    size_t next = 0;  // entry of the page
  };

  void Enter(const Fid& dir, const Fid& parent, std::string name);
  void GoOn();
  void LookUp(const Fid& dir, std::string name);
  enum Kind { kFile, kDirectory, kVolumeLink };
  void Remove(const Fid& dir, std::string name, Kind kind);
  void RemoveLastOfWay();
  void Finish(int err);
  // Guards against a volume that is mounted in itself.
  bool IsOnTheWay(const Fid& dir) const;

  const bool keepGoing_;
  std::vector<std::unique_ptr<Level>> way_;  // from the top to the directory that is being emptied
  Need need_ = Need::kNothing;
  FileServerOp* request_ = nullptr;
  RemoveOp remove_;
  bool removesLastOfWay_ = false;
  NamePlace entry_;
  int result_ = 0;
};

}  // namespace vexa::fs
