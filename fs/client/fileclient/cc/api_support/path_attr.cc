#include "fs/client/fileclient/cc/api_support/path_attr.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/readdir_async.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int lookupattr(VexClient* client, std::string_view path, VexClntFileAttr* attr, Fid* fid) {
  return RunOnPath(client, path, [&](PathTry& at) {
    VexClntFileAttr found;
    if (const int err = at.LookupAttr(&found)) return err;
    if (fid) *fid = found.fid;
    if (attr) *attr = std::move(found);
    return 0;
  });
}

int readlink(VexClient* client, std::string_view path, std::string* target) {
  return RunOnPath(client, path, [&](PathTry& at) {
    WalkResult found;
    if (const int err = at.Lookup({.resolveLast = false, .needAttrs = true}, &found)) return err;
    if (!found.attr.isKvstore()) return Readlink(at.client, found.fid, target);
    *target = "vexa::table::" + found.fid.ToString();
    return 0;
  });
}

int readdirplus(VexClient* client, std::string_view path, const ListOptions& options,
                std::vector<VexClntFileAttr>* entries) {
  return RunOnPath(client, path, [&](PathTry& at) {
    entries->clear();
    WalkResult found;
    if (const int err = at.Lookup({}, &found)) return err;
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
}

uint32_t getModeBits(uint32_t mode) { return mode & ~static_cast<uint32_t>(CoreSite().umask()); }

// ---- Where a file lies -----------------------------------------------------------------------

namespace {

// The part of the range from `offset` on that lies on the same servers. `where` is an offset by
// which they are found.
uint64_t NextSpan(const FileLayout& layout, uint64_t fileSize, bool usePrimaryFid, uint64_t offset,
                  uint64_t left, uint64_t* where) {
  *where = offset;
  const bool hasFirstPiece = layout.dataInPrimaryFid;
  if (layout.chunkSize == 0 || (hasFirstPiece && fileSize <= kFirstPiece)) return left;
  uint64_t span = layout.chunkSize - offset % layout.chunkSize;
  if (hasFirstPiece && offset < kFirstPiece) {
    if (usePrimaryFid) {
      span = kFirstPiece - offset;
    } else {
      *where = kFirstPiece;
    }
  }
  return std::min(span, left);
}

std::vector<std::string> HostsOf(const std::vector<CidCache::HostPort>& replicas) {
  std::vector<std::string> hosts;
  for (const CidCache::HostPort& replica : replicas) {
    hosts.push_back(replica.host.empty() ? replica.ip.toString() : replica.host);
  }
  return hosts;
}

int FindHosts(VexClient& client, Inode* file, uint64_t start, uint64_t length, bool usePrimaryFid,
              std::vector<std::vector<std::string>>* hosts) {
  const VexClntFileAttr attr = file->fattr();
  const FileLayout layout = LayoutOf(*file);
  const uint64_t size = attr.isRegular() ? attr.fileSize : 0;
  if (attr.isRegular() && start >= size) return EINVAL;
  if (layout.chunkSize <= kFirstPiece && layout.dataInPrimaryFid) usePrimaryFid = true;

  Fid fid;
  std::vector<CidCache::HostPort> replicas;
  CidCache::HostPort master;
  if (const int err = GetFidMap(client, file, 0, true, &fid, &replicas, &master)) return err;
  const std::vector<std::string> own = HostsOf(replicas);
  uint64_t left = attr.isRegular() ? std::min(length, size - start) : 0;
  for (uint64_t offset = start;;) {
    uint64_t where;
    const uint64_t span = NextSpan(layout, size, usePrimaryFid, offset, left, &where);
    replicas.clear();
    const bool ownFid = layout.dataInPrimaryFid && where < kFirstPiece;
    if (!ownFid) {
      if (const int err = GetFidMap(client, file, where, false, &fid, &replicas, &master)) {
        return err;
      }
    }
    hosts->push_back(replicas.empty() ? own : HostsOf(replicas));
    left -= span;
    offset += span;
    if (left == 0) return 0;
  }
}

}  // namespace

int getBlockInfo(VexClient* client, std::string_view path, int64_t start, int64_t length,
                 bool usePrimaryFid, std::vector<std::vector<std::string>>* hosts) {
  if (start < 0 || length < 0) return EINVAL;
  return RunOnPath(client, path, [&](PathTry& at) {
    hosts->clear();
    int err = 0;
    const InodeRef file = Open(at.client, at.path, nullptr, false, &at.trailPath, &err);
    if (err) return err;
    err = FindHosts(at.client, file.get(), static_cast<uint64_t>(start),
                    static_cast<uint64_t>(length), usePrimaryFid, hosts);
    if (err) {
      TRACE_FAILURE(LibHdfsApiSupport, err, "getBlockInfo failed for file %s, error %s(%d)",
                    at.path.c_str(), STRERROR(err), err);
      hosts->clear();
    }
    return err;
  });
}

}  // namespace vexa::fs
