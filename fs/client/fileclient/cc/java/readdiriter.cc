#include "fs/client/fileclient/cc/java/readdiriter.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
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
  WalkResult found;
  // Callbacks change the file and rely on its attributes, so neither may come from a cache.
  const auto lookup = [&](PathTry& at) {
    return at.Lookup({.needAttrs = true, .skipCache = true}, &found);
  };
  ClientUse other;
  if (const int err = RunOnPath(client, path, lookup, &other)) return err;
  client_ = other ? other.get() : client;
  Visit(found.attr, Fid(), path);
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

void ReaddirIter::Visit(const VexClntFileAttr& attr, const Fid& parent, std::string name) {
  Note(cb_({.vexClnt = *client_,
            .parentFid = parent,
            .fid = attr.fid,
            .name = name,
            .fattr = attr,
            .iter = *this}));
  if (!recursive_ || !attr.isDirectory()) return;
  auto level = std::make_unique<Level>();
  level->fid = attr.fid;
  level->name = std::move(name);
  way_.push_back(std::move(level));
}

// `dir` stays valid: way_ may grow meanwhile, but its levels don't move.
void ReaddirIter::VisitEntry(const Level& dir, VexClntFileAttr entry) {
  std::string name = Join(dir.name, entry.name);
  const Fid& parent = dir.fid;
  if (name.size() >= kMaxPath) {
    TRACE(Client, ERROR,
          "readdirlite failed, File Path too long,Parent Fid %u.%u.%u, Parent Path: %s FileName: "
          "%s",
          parent.cid, parent.cinum, parent.uniq, dir.name.c_str(), entry.name.c_str());
    return Note(ENAMETOOLONG);
  }
  // The server leaves attributes out when it can't get them at once. Without them, a file looks as
  // if it had no policies.
  if (!entry.valid) {
    const LookupOptions options = {.startFid = &parent,
                                   .resolveLast = false,
                                   .needAttrs = true,
                                   .skipCache = true,
                                   .staysInVolume = true};
    WalkResult found;
    const int err = LookupFid(*client_, entry.name, options, &found);
    if (err && err != EXDEV) {
      TRACE(Client, ERROR, "ForEachDirEntry: File %s, LookupFid rpc error = %d", name.c_str(), err);
      return Note(err);
    }
    entry = std::move(found.attr);
  }
  if (!entry.isSymboliclink()) Visit(entry, parent, std::move(name));
}

// False when it can't be read.
bool ReaddirIter::ReadPage(Level* dir) {
  constexpr uint32_t kEntriesPerPage = 5000;
  ReaddirOp page(dir->fid);
  page.cookie = dir->cookie;
  page.showHidden = true;
  page.lite = true;
  if (const int err = ReaddirLite(*client_, &page, kEntriesPerPage)) {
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

void ReaddirIter::Note(int err) {
  if (!result_) result_ = err;
}

}  // namespace vexa::fs
