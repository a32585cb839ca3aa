// The rules that all operations on paths share, written once.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/names/open.h"

namespace vexa::fs {

// One attempt of an operation, in the cluster to which the path leads.
struct PathTry {
  VexClient& client;
  std::string path = {};          // in that cluster
  const Fid* startFid = nullptr;  // the directory where it begins; null: the root
  std::string trailPath = {};     // out: the rest of the path, for ErrOtherCluster
  bool usedCaches = false;        // out: ENOENT may only mean that a remembered id is outdated

  // Look up the path, or the directory and name at its end, even if that name is a link. The second
  // is for removals and renames: it ignores what is remembered, and returns EINVAL for the root.
  // For ErrOtherCluster, the trail path is complete.
  int Lookup(const LookupOptions& options, WalkResult* found);
  int LookupParent(Fid* dir, std::string* name);
  // Attributes of what the path leads to. If it ends in a link, they describe the link itself. The
  // size of a file that is open here includes data that is still being written.
  int LookupAttr(VexClntFileAttr* attr);
};
using PathOp = std::function<int(PathTry& at)>;

// The path within the client's cluster, from a path or URI that may name the cluster.
std::string PathIn(const VexClient& client, std::string_view uri);

// Releases a client that a path led to.
struct ClientRelease {
  void operator()(VexClient* client) const { ReleaseClient(client); }
};
using ClientUse = std::unique_ptr<VexClient, ClientRelease>;

// Runs the operation, and again
//  - in the other cluster, when the path leads there: with the rest of the path; ELOOP after 31;
//  - once without what is remembered of the path, when that proved old (ESTALE, or ENOENT from an
//    id that came from a cache).
// `other`, which may be null, receives the last client used, unless that is the first one.
int RunOnPath(VexClient* client, std::string_view path, const PathOp& op,
              ClientUse* other = nullptr);
// The same for callers that continue in other clusters themselves. With ErrOtherCluster,
// `trailPath` is the rest of the path. `startFid`: see PathTry.
int RunOnPathHere(VexClient& client, std::string_view path, const PathOp& op,
                  std::string* trailPath, const Fid* startFid = nullptr);

// Forgets what is remembered of the path. Unless it is a file, this includes all paths that begin
// with it, which takes longer. Links are followed.
void ForgetPath(VexClient& client, std::string_view path, bool isFile = false);

}  // namespace vexa::fs
