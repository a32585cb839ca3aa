/*
 * Lists directories in steps: each Do starts an operation and names the method that goes on with
 * its result. ClientReaddirWA fetches a page, remembers its paths and has its volume links
 * resolved, again and again until the directory ends or, for a mount, a page has entries left.
 * ResolveVolumeLinksWA works in place on the same vector, from `first` on, and closes the gaps of
 * the links that it drops.
 */
#include "fs/client/fileclient/cc/names/readdir_async.h"

#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

// ---- Volume links

void ResolveVolumeLinksWA::Run(int) {
  next_ = end_ = first;
  volume_.needAttrs = true;
  GoOn();
}

// Passes plain entries in a loop and leaves it at a link. `next_` stays on that link, as
// VolumeFound looks it up there. If entry 1 of 4 is a dead link, entries 2 and 3 move to 1 and 2,
// and the resize cuts the vector to 3.
void ResolveVolumeLinksWA::GoOn() {
  while (next_ < entries->size()) {
    const VexClntFileAttr& entry = (*entries)[next_];
    if (entry.isVolLink()) {
      volume_.link = VolumeLinkOf(entry, dir);
      return Do<&ResolveVolumeLinksWA::VolumeFound>(&volume_);
    }
    Keep();
  }
  entries->resize(end_);
  Complete(0);
}

void ResolveVolumeLinksWA::Keep() {
  // Without a gap the entry would be moved onto itself.
  if (end_ != next_) (*entries)[end_] = std::move((*entries)[next_]);
  ++end_;
  ++next_;
}

void ResolveVolumeLinksWA::VolumeFound(int err) {
  VexClntFileAttr& entry = (*entries)[next_];
  if (err) {
    TRACE(Client, INFO, "Failed to fetch attributes for volume %s, error %d for fid %u.%u.%u",
          entry.volAttr->volName.c_str(), err, dir.cid, dir.cinum, dir.uniq);
    // `end_` stays behind, so the next entry that is kept takes this place.
    ++next_;
    return GoOn();
  }
  VexClntFileAttr root = std::move(volume_.attr);
  // The entry keeps the link's name, and its offset, which is the cookie to continue after it.
  root.name = std::move(entry.name);
  root.offset = entry.offset;
  if (showVols) {
    root.fileType = FTVolLink;
    root.volAttr = std::move(entry.volAttr);
  }
  entry = std::move(root);
  Keep();
  GoOn();
}

// ---- Directories

void ClientReaddirWA::Run(int) {
  op.dots = isFuseCall;
  op.append = !isFuseCall;
  op.entries.clear();
  links_.dir = op.parent;
  links_.showVols = showVols;
  links_.entries = &op.entries;
  links_.first = 0;
  // The limit holds for the whole listing, not for each page.
  pathsToKeep_ = path.empty() ? 0 : 4096;  // more would push out what others need
  Do<&ClientReaddirWA::Listed>(&op);
}

void ClientReaddirWA::Listed(int err) {
  if (err) return Complete(err);
  // Has to come before the links are resolved: afterwards they may look like directories, and
  // RememberPaths couldn't skip them.
  RememberPaths();
  Do<&ClientReaddirWA::LinksResolved>(&links_);
}

void ClientReaddirWA::RememberPaths() {
  uint32_t uid = 0;
  // Paths are stored under the caller's uid, so there is nothing to store when that is unknown or
  // the right to search isn't proven.
  if (pathsToKeep_ == 0 || !op.maySearch || client().GetCallerUid(&uid) != 0) return;
  NameCaches& names = client().names();
  Fid root;
  client().TryGetRootFid(&root);
  const bool isPlain = names.IsPlain(root, path, uid);
  std::string entryPath = path;
  if (!entryPath.ends_with('/')) entryPath += '/';
  const size_t dirLength = entryPath.size();
  for (size_t i = links_.first; i < op.entries.size() && pathsToKeep_ != 0; ++i) {
    const VexClntFileAttr& entry = op.entries[i];
    if (!entry.valid || entry.isVolLink() || entry.isSymboliclink()) continue;
    // Cuts off the previous name: "/a/b" becomes "/a/" again before the next one is added.
    entryPath.resize(dirLength);
    names.CreateFidCacheEntry(entryPath += entry.name, entry.fid, uid, isPlain, op.beganNs());
    --pathsToKeep_;
  }
}

void ClientReaddirWA::LinksResolved(int) {
  // A page without entries would mean the end of the directory.
  if (op.eod || (isFuseCall && !op.entries.empty())) return Complete(0);
  // Only the new page is to be resolved. For a mount this is 0, since it gets here only without
  // entries.
  links_.first = op.entries.size();
  op.AskForMore();
  Do<&ClientReaddirWA::Listed>(&op);
}

}  // namespace vexa::fs
