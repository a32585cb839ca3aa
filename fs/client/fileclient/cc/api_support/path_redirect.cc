/*
 * Repeats operations on paths when the path leads to another cluster or when remembered names
 * proved outdated. Each run gets a fresh PathTry, in which the operation reports back: `trailPath`
 * says where to go on, and `usedCaches` whether ENOENT can be believed. ForgetStalePath judges the
 * result and clears the name caches before a repeat, which happens at most once per cluster.
 * RunOnPath connects to further clusters itself, whereas RunOnPathHere leaves that to its caller.
 * Operations therefore have to tolerate being run more than once.
 */
#include "fs/client/fileclient/cc/api_support/path_redirect.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/common/clusterconf.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int PathTry::Lookup(const LookupOptions& options, WalkResult* found) {
  LookupOptions way = options;
  way.startFid = startFid;
  const int err = LookupFid(client, path, way, found);
  if (err == ErrOtherCluster) trailPath = found->trailPath;
  // Adds to the flag instead of setting it: an operation may look up several paths, and one
  // remembered id is enough to make ENOENT doubtful.
  usedCaches |= found->fromCaches;
  return err;
}

int PathTry::LookupParent(Fid* dir, std::string* name) {
  std::string_view parent, last;
  if (!SplitPath(path, &parent, &last)) return EINVAL;
  *name = last;
  WalkResult found;
  // A remembered directory may have been moved away, with a file of that name in it.
  const int err = LookupFid(client, parent, {.startFid = startFid, .skipCache = true}, &found);
  // The lookup ended at the directory, so the name is added to make the trail path complete.
  // `usedCaches` stays as it is, because this lookup skipped the caches and its ENOENT is final.
  if (err == ErrOtherCluster) trailPath = found.trailPath + '/' + *name;
  *dir = found.fid;
  return err;
}

int PathTry::LookupAttr(VexClntFileAttr* attr) {
  WalkResult found;
  if (const int err = Lookup({.resolveLast = false, .needAttrs = true}, &found)) return err;
  client.itab().FileSizeFromCache(&found.attr);
  *attr = std::move(found.attr);
  return 0;
}

void ForgetPath(VexClient& client, std::string_view path, bool isFile) {
  NameCaches& names = client.names();
  const Fid root = client.GetRootFid();
  std::string_view parent = path, name;
  uint32_t uid = 0;
  std::string plain;  // the path without extra slashes
  if (SplitPath(path, &parent, &name)) {
    plain = parent;
    // Avoids "//b" for a name in the root. `path` then points into `plain`, which must live until
    // the end of the function.
    if (parent != "/") plain += '/';
    path = plain += name;
  }
  // Without the caller's uid, IsPlain can't be asked, so everything is forgotten in that case as
  // well.
  if (client.GetCallerUid(&uid) != 0 || !names.IsPlain(root, parent, uid)) {
    names.ForgetAll();  // other paths may lead there, too
  } else if (isFile) {
    names.DeletePathFromCache(root, path);
  } else {
    names.PurgeFidCacheEntries(root, {path});
  }
}

std::string PathIn(const VexClient& client, std::string_view uri) {
  std::string_view path = parsePath(uri);
  bool namesCluster = false;
  const std::string cluster = parseClusterName(path, &namesCluster);
  // The prefix is removed only if it names this client's own cluster. If clusterPath() is
  // /vexa/c1, then /vexa/c1/u/f becomes /u/f, and /vexa/c1 alone becomes "/".
  if (namesCluster && SameCluster(cluster, client.clusterName())) {
    path.remove_prefix(client.clusterPath().size());
  }
  return path.empty() ? "/" : std::string(path);
}

// Forgets the path if what was remembered of it proved old, but only once. If it returns true, the
// operation has to run again.
static bool ForgetStalePath(const PathTry& at, int err, bool* forgot) {
  // ESTALE always shows an outdated id. ENOENT does so only if a cache was used; otherwise the
  // file is really missing and a repeat would change nothing.
  if (*forgot || !(err == ESTALE || (err == ENOENT && at.usedCaches))) return false;
  const Fid start = at.startFid ? *at.startFid : at.client.GetRootFid();
  std::string_view parent, name;
  if (SplitPath(at.path, &parent, &name)) {
    // The outdated id may be the directory's. For /a/b/f, this drops /a/b, while ForgetPath below
    // drops /a/b/f and what lies under it, unless it has to forget everything.
    at.client.names().DeletePathFromCache(start, parent);
  }
  // Names looked up from `startFid` are remembered under that directory, and ForgetPath only
  // clears those under the root.
  if (at.startFid) at.client.names().DeletePathFromCache(start, at.path);
  ForgetPath(at.client, at.path);
  return *forgot = true;
}

// Runs the operation at most twice. `trailPath` is written in any case, also when empty, so it
// can't be null.
int RunOnPathHere(VexClient& client, std::string_view path, const PathOp& op,
                  std::string* trailPath, const Fid* startFid) {
  for (bool forgot = false;;) {
    PathTry at{.client = client, .path = std::string(path), .startFid = startFid};
    const int err = op(at);
    if (ForgetStalePath(at, err, &forgot)) continue;
    *trailPath = std::move(at.trailPath);
    return err;
  }
}

int RunOnPath(VexClient* client, std::string_view path, const PathOp& op, ClientUse* other) {
  constexpr int kMaxClusters = 31;
  ClientUse use;
  std::string way(path);
  bool forgot = false;
  for (int clusters = 0;;) {
    PathTry at{.client = use ? *use : *client, .path = way};
    int err = op(at);
    // Without a trail path there is nowhere to go on, and ErrOtherCluster is returned like other
    // errors.
    if (err == ErrOtherCluster && !at.trailPath.empty()) {
      // The 31st change of cluster is still allowed and the 32nd gives ELOOP, which ends links
      // that lead back and forth between clusters.
      if (++clusters > kMaxClusters) return ELOOP;
      TRACE(LibHdfsApiSupport, DEBUG, "%s goes on at %s", way.c_str(), at.trailPath.c_str());
      ClientUse next(connectPath(at.trailPath, &err));
      // Covers a failed connection for which connectPath left 0 in `err`, so that it isn't
      // returned as success.
      if (!next) return err ? err : ErrOtherCluster;
      // Has to come before the move, which leaves `next` empty. Assigning `use` releases the
      // client of the previous cluster, so at most one besides the first is held.
      way = PathIn(*next, at.trailPath);
      use = std::move(next);
      // The new client has name caches of its own, so it gets its own repeat.
      forgot = false;
      continue;
    }
    if (ForgetStalePath(at, err, &forgot)) continue;
    // Null if the path never left the first cluster. If `other` isn't given, `use` releases the
    // client on return, as it does on the error returns above.
    if (other) *other = std::move(use);
    return err;
  }
}

}  // namespace vexa::fs
