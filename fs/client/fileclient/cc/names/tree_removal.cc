/*
 * Empties a directory tree depth first as a state machine that names one step at a time: a request
 * to send or an entry to look up. The driver reports each outcome through TakeAnswer or TakeEntry,
 * and these choose the next step, mostly by way of GoOn. The stack `way_` holds the directories
 * from the top to the one being emptied, each with its current page of entries and the position in
 * it. A directory that is done is removed and popped, and its parent's page goes on where it
 * stopped.
 */
#include "fs/client/fileclient/cc/names/tree_removal.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

TreeRemoval::TreeRemoval(const Fid& parent, std::string name, bool keepGoing)
    : keepGoing_(keepGoing) {
  remove_.isKnown = true;
  if (name.empty()) {
    Enter(parent, parent, {});
    GoOn();
  } else {
    LookUp(parent, std::move(name));
  }
}

void TreeRemoval::Enter(const Fid& dir, const Fid& parent, std::string name) {
  // Levels are allocated one by one because `request_` may point to the page inside, and that
  // address must hold while `way_` grows.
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
    // A new level has no entries yet, so this also brings about its first listing. Later it asks
    // for the next page with the same request, until `eod`.
    if (level.next == level.page.entries.size()) {
      if (level.page.eod) return RemoveLastOfWay();
      need_ = Need::kRequest;
      request_ = &level.page;
      return;
    }
    // `next` moves on before the entry is handled, so an entry that can't be removed isn't tried
    // again from this page.
    const VexClntFileAttr& entry = level.page.entries[level.next++];
    if (entry.name == "." || entry.name == "..") continue;
    const Fid dir = level.page.parent;
    if (entry.isDirectory()) {
      Enter(entry.fid, dir, entry.name);
    } else if (entry.isVolLink() || entry.fileType == FTInval) {
      return LookUp(dir, entry.name);
    } else {
      return Remove(dir, entry.name, kFile);
    }
  }
}

void TreeRemoval::LookUp(const Fid& dir, std::string name) {
  entry_ = {dir, std::move(name)};
  need_ = Need::kEntry;
}

// The top, or below it a volume link or an entry whose type the server has left out.
void TreeRemoval::TakeEntry(int err, const WalkResult& found) {
  const bool isTop = way_.empty();
  const bool isVolume = found.attr.volAttr != nullptr;
  const bool isFile = !isVolume && !found.attr.isDirectory();
  // A file under the top name is refused here, before any removal has been requested.
  if (!err && isTop && isFile) err = ENOTDIR;
  if (err && (isTop || !keepGoing_)) return Finish(err);
  if (err) return GoOn();
  if (isFile) return Remove(entry_.directory, entry_.name, kFile);
  // Only the link goes if it leads nowhere or back to a directory on the way. If volume v holds a
  // link to itself, v's root is already in `way_`, and entering it again would never end.
  if (isVolume && (found.fid == Fid() || IsOnTheWay(found.fid))) {
    return Remove(entry_.directory, entry_.name, kVolumeLink);
  }
  // With `keepGoing_`, a volume below the top is neither entered nor removed; GoOn passes to the
  // next entry.
  if (isTop || !keepGoing_ || !isVolume) Enter(found.fid, entry_.directory, entry_.name);
  GoOn();
}

void TreeRemoval::Remove(const Fid& dir, std::string name, Kind kind) {
  remove_.parent = dir;
  remove_.name = std::move(name);
  remove_.isDirectory = kind == kDirectory;
  remove_.isVolumeLink = kind == kVolumeLink;
  need_ = Need::kRequest;
  request_ = &remove_;
}

// To be called when the last directory is as empty as it can be.
void TreeRemoval::RemoveLastOfWay() {
  Level& level = *way_.back();
  if (level.name.empty()) return Finish(0);  // the top
  removesLastOfWay_ = true;
  Remove(level.parent, level.name, kDirectory);
}

void TreeRemoval::TakeAnswer(int err) {
  const bool isListing = request_ != &remove_;
  // The level is popped even if its removal failed, or GoOn would try the same directory for ever.
  if (std::exchange(removesLastOfWay_, false)) {
    way_.pop_back();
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
    // A subdirectory that can't be listed may still be empty, so its removal is tried anyway.
    if (err && keepGoing_) return RemoveLastOfWay();
  }
  // `way_` is empty once the top itself has been dealt with, and the answer to that removal
  // becomes the result, even with `keepGoing_`.
  if (way_.empty() || (err && !keepGoing_)) return Finish(err);
  GoOn();
}

void TreeRemoval::Finish(int err) {
  result_ = err;
  need_ = Need::kNothing;
  // This frees the pages, and `request_` may have pointed to one. The request counts only while
  // `need_` is kRequest.
  way_.clear();
}

bool TreeRemoval::IsOnTheWay(const Fid& dir) const {
  return std::any_of(way_.begin(), way_.end(),
                     [&](const auto& level) { return level->page.parent == dir; });
}

}  // namespace vexa::fs
