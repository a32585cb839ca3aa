#include "fs/client/fileclient/cc/java/readdiriter.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

static std::string Join(const std::string& dir, const std::string& name) {
  return dir.ends_with('/') ? dir + name : dir + '/' + name;
}

int ReaddirIter::ForEachDirEntry(VexClient* client, const std::string& path) {
  if (path.size() >= kMaxPath) return EINVAL;
  Place start;
  if (const int err = LookupFid(client, path, &start)) return err;
  Visit(std::move(start), Fid(), path);
  while (!way_.empty() && !shouldAbort_) {
    Level& dir = *way_.back();
    if (dir.next < dir.entries.size()) {
      VisitEntry(dir, std::move(dir.entries[dir.next++]));
    } else if (dir.eod || !ReadPage(&dir)) {
      way_.pop_back();
    }
  }
  return result_;
}

// Follows links, also a final one.
int ReaddirIter::LookupFid(VexClient* client, const std::string& path, Place* place) {
  const auto lookup = [&](PathTry& at) {
    WalkResult found;
    // Callbacks change the file and rely on its attributes, so neither may come from a cache.
    if (const int err = at.Lookup({.needAttrs = true, .skipCache = true}, &found)) return err;
    place->path = at.path;
    place->fid = found.fid;
    place->attr = std::move(found.attr);
    return 0;
  };
  const int err = RunOnPath(client, path, lookup, &place->use);
  place->client = place->use ? place->use.get() : client;
  return err;
}

void ReaddirIter::Visit(Place place, const Fid& parent, std::string name) {
  Note(cb_({.vexClnt = *place.client,
            .parentFid = parent,
            .fid = place.fid,
            .name = name,
            .fattr = place.attr,
            .iter = *this}));
  if (!recursive_ || !place.attr.isDirectory() || IsOnTheWay(place)) return;
  auto level = std::make_unique<Level>();
  level->place = std::move(place);
  level->name = std::move(name);
  way_.push_back(std::move(level));
}

// `dir` stays valid: way_ may grow meanwhile, but its levels don't move.
void ReaddirIter::VisitEntry(const Level& dir, VexClntFileAttr entry) {
  std::string name = Join(dir.name, entry.name);
  const Fid& parent = dir.place.fid;
  if (name.size() >= kMaxPath) {
    TRACE(Client, ERROR,
          "readdirlite failed, File Path too long,Parent Fid %u.%u.%u, Parent Path: %s FileName: "
          "%s",
          parent.cid, parent.cinum, parent.uniq, dir.name.c_str(), entry.name.c_str());
    return Note(ENAMETOOLONG);
  }
  Place place;
  place.path = Join(dir.place.path, entry.name);
  // The server leaves attributes out when it can't get them at once. Without them, a file looks as
  // if it had no policies.
  if (entry.isSymboliclink() || !entry.valid) {
    const std::string path = std::move(place.path);
    if (const int err = LookupFid(dir.place.client, path, &place)) {
      TRACE(Client, ERROR, "ForEachDirEntry: File %s, LookupFid rpc error = %d", name.c_str(), err);
      return Note(err);
    }
  } else {
    place.client = dir.place.client;
    place.fid = entry.fid;
    place.attr = std::move(entry);
  }
  Visit(std::move(place), parent, std::move(name));
}

// False when it can't be read.
bool ReaddirIter::ReadPage(Level* dir) {
  constexpr uint32_t kEntriesPerPage = 5000;
  ReaddirOp page(dir->place.fid);
  page.cookie = dir->cookie;
  page.showHidden = true;
  page.lite = true;
  if (const int err = ReaddirLite(*dir->place.client, &page, kEntriesPerPage)) {
    TRACE(Client, ERROR, "readdirlite failed for dir %s, error = %s(%d)", dir->name.c_str(),
          STRERROR(err), err);
    Note(err);
    return false;
  }
  dir->entries = std::move(page.entries);
  dir->next = 0;
  dir->cookie = page.cookie;
  dir->eod = page.eod;
  return true;
}

// Links may lead back up.
bool ReaddirIter::IsOnTheWay(const Place& dir) const {
  return std::any_of(way_.begin(), way_.end(), [&](const auto& level) {
    return level->place.fid == dir.fid &&
           level->place.client->clusterId() == dir.client->clusterId();
  });
}

void ReaddirIter::Note(int err) {
  if (!result_) result_ = err;
}

}  // namespace vexa::fs
