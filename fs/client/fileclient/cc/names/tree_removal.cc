#include "fs/client/fileclient/cc/names/tree_removal.h"

#include <algorithm>
#include <utility>

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

TreeRemoval::TreeRemoval(const Fid& dir, const Fid& parent, std::string name, bool keepGoing)
    : keepGoing_(keepGoing) {
  remove_.isKnown = true;
  Enter(dir, parent, std::move(name));
  GoOn();
}

void TreeRemoval::Enter(const Fid& dir, const Fid& parent, std::string name) {
  auto level = std::make_unique<Level>();
  level->parent = parent;
  level->name = std::move(name);
  level->page.parent = dir;
  level->page.needAttrs = !keepGoing_;
  way_.push_back(std::move(level));
}

void TreeRemoval::GoOn() {
  for (;;) {
    Level& level = *way_.back();
    if (level.next == level.page.entries.size()) {
      if (level.page.eod) return RemoveLastOfWay();
      need_ = Need::kRequest;
      request_ = &level.page;
      return;
    }
    const VexClntFileAttr& entry = level.page.entries[level.next++];
    if (entry.name == "." || entry.name == "..") continue;
    const Fid dir = level.page.parent;
    if (entry.isDirectory()) {
      Enter(entry.fid, dir, entry.name);
    } else if (entry.isVolLink() && !keepGoing_) {
      volume_ = VolumeLinkOf(entry, dir);
      need_ = Need::kVolumeRoot;
      return;
    } else {
      return Remove(dir, entry.name, false);
    }
  }
}

void TreeRemoval::TakeVolumeRoot(int err, const Fid& root) {
  const Level& level = *way_.back();
  const Fid dir = level.page.parent;
  const std::string& name = level.page.entries[level.next - 1].name;
  if (err || IsOnTheWay(root)) return Remove(dir, name, true);
  Enter(root, dir, name);
  GoOn();
}

void TreeRemoval::Remove(const Fid& dir, std::string name, bool isDirectory) {
  remove_.parent = dir;
  remove_.name = std::move(name);
  remove_.isDirectory = isDirectory;
  need_ = Need::kRequest;
  request_ = &remove_;
}

// To be called when the last directory is as empty as it can be.
void TreeRemoval::RemoveLastOfWay() {
  Level& level = *way_.back();
  if (level.name.empty()) return Finish(0);  // the top
  removesLastOfWay_ = true;
  Remove(level.parent, level.name, true);
}

void TreeRemoval::TakeAnswer(int err) {
  const bool isListing = request_ != &remove_;
  if (std::exchange(removesLastOfWay_, false)) {
    way_.pop_back();
    if (way_.empty()) return Finish(err);
  } else if (isListing) {
    Level& level = *way_.back();
    level.next = 0;
    if (err) {
      const Fid& dir = level.page.parent;
      TRACE_FAILURE(Client, err,
                    "Rmdirs failed for dir %s, Readdirplus rpc error %s(%d) fid %u.%u.%u",
                    level.name.c_str(), STRERROR(err), err, dir.cid, dir.cinum, dir.uniq);
    }
    if (err && way_.size() == 1) return Finish(err);
    if (err && keepGoing_) return RemoveLastOfWay();
  }
  if (err && !keepGoing_) return Finish(err);
  GoOn();
}

void TreeRemoval::Finish(int err) {
  result_ = err;
  need_ = Need::kNothing;
  way_.clear();
}

bool TreeRemoval::IsOnTheWay(const Fid& dir) const {
  return std::any_of(way_.begin(), way_.end(),
                     [&](const auto& level) { return level->page.parent == dir; });
}

}  // namespace vexa::fs
