/*
 * Lists a directory by asking its file server for one batch of entries after another, each request
 * going on from the cookie that the last reply left in the ReaddirOp. ReaddirPages drops the dots,
 * remembers paths in the name caches, puts volume roots in place of volume links and hands each
 * batch to a callback; Readdir collects these batches. ReaddirLite drives an operation that its
 * caller has set up, stops at a count, and leaves volume links as they are.
 */
#include "fs/client/fileclient/cc/readdir.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "fs/client/fileclient/cc/cidcache.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/name_caches.h"
#include "fs/client/fileclient/cc/open.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kSnapshotsInode = 17;  // the directory that holds a volume's snapshots
constexpr uint32_t kMaxReplyBytes = 1 << 20;

bool IsDots(const VexClntFileAttr& entry) { return entry.name == "." || entry.name == ".."; }

bool MaySearch(const CredentialsMsg& user, const AttrMsg& dir) {
  if (user.uid() == 0) return true;
  // Mode bits alone can't decide when there is an ACE, so the answer is no; that only keeps paths
  // out of the cache.
  if (!dir.has_mode() || dir.hasace()) return false;
  const auto& gids = user.gids();
  // The first class that matches decides alone: with mode 0705 a member of the group is refused,
  // though others may search.
  const int shift = user.uid() == dir.uid()                                        ? 6
                    : std::find(gids.begin(), gids.end(), dir.gid()) != gids.end() ? 3
                                                                                   : 0;
  return dir.mode() >> shift & 1;
}

}  // namespace

int ReaddirOp::Prepare(VexClient& client) {
  route = {.procId = ReaddirProc, .fid = parent, .name = "ReaddirProc"};
  auto& request = Messages<ReaddirRequest, ReaddirResponse>();
  parent.CopyTo(request.mutable_parent());
  request.set_cookie(cookie);
  request.set_dircount(maxEntries);
  request.set_bytecount(maxBytes);
  request.set_needrespattrschild(needAttrs);
  // Finish needs the directory's owner and mode to work out `maySearch`.
  request.set_needrespattrsparent(true);
  if (dirOnlyAttrs) request.set_dironlyattrs(true);
  if (lite) request.set_readdirpluslite(true);
  if (showHidden) request.set_showhidden(true);
  return client.AddCredentials(request.mutable_creds());
}

int ReaddirOp::Finish(VexClient& client, int err) {
  entries.clear();
  if (err) return err;
  auto& reply = Reply<ReaddirResponse>();
  eod = reply.eod();
  maySearch = MaySearch(Request<ReaddirRequest>().creds(), reply.parentattr());
  // An empty reply before the end would leave the cookie where it was, and the callers' loops
  // would ask the same thing forever.
  if (reply.ent().empty()) return eod ? 0 : EPROTO;
  entries.reserve(static_cast<size_t>(reply.ent_size()));
  for (ReaddirEnt& ent : *reply.mutable_ent()) {
    VexClntFileAttr& entry = entries.emplace_back();
    if (ent.has_attr()) GetEntryFromMsg(ent.attr(), ent.node(), &entry);
    entry.name = std::move(*ent.mutable_name());
    entry.offset = ent.cookie();
    if (parent.cinum == kSnapshotsInode && !IsDots(entry)) {
      client.cidCache().AddSnapMapEntry(ent.node().cid(), parent.cid);
    }
  }
  // Taken before callers remove the dots, so a batch of nothing but dots still moves the listing
  // on.
  cookie = entries.back().offset;
  return 0;
}

// Small first, for short directories: 64 KiB would grow to 256 KiB, then to 1 MiB, and stay there.
void ReaddirOp::AskForMore() { maxBytes = std::min(maxBytes * 4, kMaxReplyBytes); }

bool TakeVolumeRoot(int err, VexClntFileAttr root, const Fid& dir, bool showVols,
                    VexClntFileAttr* entry) {
  if (err) {
    TRACE(Client, INFO, "Failed to fetch attributes for volume %s, error %d for fid %u.%u.%u",
          entry->volAttr->volName.c_str(), err, dir.cid, dir.cinum, dir.uniq);
    return false;
  }
  // The root takes over the link's name and offset, since the listing shows it in the link's
  // place.
  root.name = std::move(entry->name);
  root.offset = entry->offset;
  if (showVols) {
    root.fileType = FTVolLink;
    root.volAttr = std::move(entry->volAttr);
  }
  *entry = std::move(root);
  return true;
}

// A volume whose root can't be fetched is left out; the rest of the listing still succeeds.
void ResolveVolumeLinks(VexClient& client, const Fid& dir, bool showVols,
                        std::vector<VexClntFileAttr>* entries) {
  std::erase_if(*entries, [&](VexClntFileAttr& entry) {
    if (!entry.isVolLink()) return false;
    VexClntFileAttr root;
    Fid fid;
    const int err = GetVolumeRootFidAndAttr(client, VolumeLinkOf(entry, dir), &fid, &root);
    return !TakeVolumeRoot(err, std::move(root), dir, showVols, &entry);
  });
}

int ReaddirPages(VexClient& client, const Fid& dir, const ReaddirOptions& options,
                 const std::function<bool(std::vector<VexClntFileAttr>& page)>& page) {
  // More would only push out what others need.
  size_t pathsToKeep = 4096;
  uint32_t uid = 0;
  if (options.path.empty() || client.GetCallerUid(&uid) != 0) pathsToKeep = 0;
  std::string path = options.path;
  const bool isPlain = pathsToKeep != 0 && client.names().IsPlain(client.GetRootFid(), path, uid);
  if (!path.ends_with('/')) path += '/';
  const size_t dirLength = path.size();

  ReaddirOp op(dir);
  op.needAttrs = options.needAttrs;
  op.showHidden = options.showHidden;
  do {
    if (const int err = CallFileServer(client, &op)) return err;
    op.AskForMore();
    std::erase_if(op.entries, IsDots);
    for (const VexClntFileAttr& entry : op.entries) {
      // Paths are remembered for this uid, so one who may not search the directory gets none.
      if (pathsToKeep == 0 || !op.maySearch) break;
      if (!entry.valid || entry.isVolLink() || entry.isSymboliclink()) continue;
      path.resize(dirLength);
      client.names().CreateFidCacheEntry(path += entry.name, entry.fid, uid, isPlain);
      --pathsToKeep;
    }
    // Only after the caching above, which recognizes volume links by their type and skips them.
    ResolveVolumeLinks(client, dir, options.showVols, &op.entries);
    if (!page(op.entries)) return 0;
  } while (!op.eod);
  return 0;
}

int Readdir(VexClient& client, const Fid& dir, const ReaddirOptions& options,
            std::vector<VexClntFileAttr>* entries) {
  return ReaddirPages(client, dir, options, [&](std::vector<VexClntFileAttr>& page) {
    if (entries->empty()) {
      entries->swap(page);
    } else {
      entries->insert(entries->end(), std::make_move_iterator(page.begin()),
                      std::make_move_iterator(page.end()));
    }
    return true;
  });
}

int ReaddirLite(VexClient& client, ReaddirOp* op, uint32_t count) {
  std::vector<VexClntFileAttr> found;
  int err = 0;
  do {
    // Dots don't count: if 10 are wanted and 2 of 10 were dots, the next request asks for 2.
    if (count) op->maxEntries = count - static_cast<uint32_t>(found.size());
    err = CallFileServer(client, op);
    if (err) break;
    std::erase_if(op->entries, IsDots);
    found.insert(found.end(), std::make_move_iterator(op->entries.begin()),
                 std::make_move_iterator(op->entries.end()));
  } while (!op->eod && (count == 0 || found.size() < count));
  if (count && found.size() > count) {
    found.resize(count);
    // The cookie goes back to the last entry kept, so that a later call begins with the first one
    // cut off.
    op->cookie = found.back().offset;
    op->eod = false;
  }
  // Also after an error: the caller gets what was found before it.
  op->entries = std::move(found);
  return err;
}

}  // namespace vexa::fs
