/*
 * Answers questions about paths: attributes, link targets, directory listings and the hosts of a
 * file's data. The operations on a path put their work in a callback for RunOnPath, which can
 * follow the path into another cluster. Callbacks therefore use the client and path of their
 * PathTry and not the arguments of the outer function.
 */
#include "fs/client/fileclient/cc/api_support/path_attr.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/api_support/file_blocks.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/readdir_async.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int lookupattr(VexClient* client, std::string_view path, VexClntFileAttr* attr, Fid* fid) {
  return RunOnPath(client, path, [&](PathTry& at) {
    VexClntFileAttr found;
    if (const int err = at.LookupAttr(&found)) return err;
    // Copied before `found` is moved from.
    if (fid) *fid = found.fid;
    if (attr) *attr = std::move(found);
    return 0;
  });
}

int readlink(VexClient* client, std::string_view path, std::string* target) {
  return RunOnPath(client, path, [&](PathTry& at) {
    WalkResult found;
    if (const int err = at.Lookup({.resolveLast = false, .needAttrs = true}, &found)) return err;
    // A table isn't a link, so its target is made up from its id. That is why the lookup asks for
    // attributes.
    if (!found.attr.isKvstore()) return Readlink(at.client, found.fid, target);
    *target = "vexa::table::" + found.fid.ToString();
    return 0;
  });
}

int readdirplus(VexClient* client, std::string_view path, const ListOptions& options,
                std::vector<VexClntFileAttr>* entries) {
  const int err = RunOnPath(client, path, [&](PathTry& at) {
    // Each run starts with an empty list, so nothing stays from an earlier one.
    entries->clear();
    WalkResult found;
    if (const int err = at.Lookup({}, &found)) return err;
    // Without a cookie the whole directory is read and maxEntries has no effect. A pointer to a
    // cookie of 0 still asks for a single page.
    if (!options.cookie) {
      return Readdir(
          at.client, found.fid,
          {.path = at.path, .showVols = options.showVols, .showHidden = options.showHidden},
          entries);
    }
    ClientReaddirWA page;
    page.op.parent = found.fid;
    page.op.cookie = *options.cookie;
    page.op.maxEntries = options.maxEntries;
    page.op.showHidden = options.showHidden;
    page.isFuseCall = true;
    page.showVols = options.showVols;
    const int err = page.Wait(at.client);
    *entries = std::move(page.op.entries);
    return err;
  });
  if (err) {
    TRACE_FAILURE(LibHdfsApiSupport, err, "readdirplus failed for dir %.*s, error = %s(%d)",
                  static_cast<int>(path.size()), path.data(), STRERROR(err), err);
  }
  return err;
}

// With a umask of 022, mode 0666 becomes 0644. The umask is the one from CoreSite.
uint32_t getModeBits(uint32_t mode) { return mode & ~static_cast<uint32_t>(CoreSite().umask()); }

// ---- Where a file is -------------------------------------------------------------------------

static int FindHosts(VexClient& client, Inode* file, const BlockRange& range,
                     std::vector<std::vector<std::string>>* hosts) {
  const VexClntFileAttr attr = file->fattr();
  // FindBlocks would report success without blocks here. An empty file fails for any start, since
  // even 0 isn't below its size.
  if (attr.isRegular() && range.start >= attr.fileSize) return EINVAL;
  std::vector<FileBlock> blocks;
  if (const int err = FindBlocks(client, file, range, &blocks)) return err;
  for (const FileBlock& block : blocks) {
    // Each block gets a list, even if it has no replicas, so the lists stay in step with the
    // blocks.
    std::vector<std::string>& names = hosts->emplace_back();
    for (const CidCache::HostPort& replica : block.replicas) names.push_back(HostOf(replica));
  }
  return 0;
}

int getBlockInfo(VexClient* client, std::string_view path, int64_t start, int64_t length,
                 bool usePrimaryFid, std::vector<std::vector<std::string>>* hosts) {
  // Has to come before the casts below, which would turn -1 into a huge offset.
  if (start < 0 || length < 0) return EINVAL;
  return RunOnPath(client, path, [&](PathTry& at) {
    hosts->clear();
    int err = 0;
    // Holds the inode while FindHosts works with the bare pointer.
    const InodeRef file = Open(at.client, at.path, nullptr, false, &at.trailPath, &err);
    if (err) return err;
    err = FindHosts(at.client, file.get(),
                    {.start = static_cast<uint64_t>(start),
                     .length = static_cast<uint64_t>(length),
                     .usePrimaryFid = usePrimaryFid},
                    hosts);
    if (err) {
      TRACE_FAILURE(LibHdfsApiSupport, err, "getBlockInfo failed for file %s, error %s(%d)",
                    at.path.c_str(), STRERROR(err), err);
    }
    return err;
  });
}

}  // namespace vexa::fs
