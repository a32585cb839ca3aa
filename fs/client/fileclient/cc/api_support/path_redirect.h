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

// One attempt of an operation, in the cluster where the path leads.
struct PathTry {
  VexClient& client;
  std::string path = {};          // in that cluster
  const Fid* startFid = nullptr;  // the directory where it begins; null: the root
  std::string trailPath = {};     // out: where the path goes on, for ErrOtherCluster
  bool usedCaches = false;        // out: ENOENT may only mean that a remembered id is old

  // Walk the path, or the way to its last name, with links that end it. The second is for what
  // removes or renames, and relies on nothing that is remembered; EINVAL for the root. The trail
  // path is complete.
  int Lookup(const LookupOptions& options, WalkResult* found);
  int LookupParent(Fid* dir, std::string* name);
  // What the path leads to; a final link is described itself. The size of a file that is open here
  // is the one that its writers know.
  int LookupAttr(VexClntFileAttr* attr);
};
using PathOp = std::function<int(PathTry& at)>;

// A path or URI that led to the client's cluster, without that cluster's name.
std::string PathIn(const VexClient& client, std::string_view uri);

// A client that a path led to. Gives it back.
struct ClientRelease {
  void operator()(VexClient* client) const { ReleaseClient(client); }
};
using ClientUse = std::unique_ptr<VexClient, ClientRelease>;

// Runs the operation, and again
//  - in the other cluster, when the path leads there: with the rest of the path; ELOOP after 31;
//  - once without what is remembered of the path, when that proved old (ESTALE, or ENOENT from an
//    id that came from a cache).
// `other`, which may be null, receives the client that it ended with, unless that is the first one.
int RunOnPath(VexClient* client, std::string_view path, const PathOp& op,
              ClientUse* other = nullptr);
// The same for callers who go on in other clusters themselves: `trailPath` says where, with
// ErrOtherCluster. `startFid`: see PathTry.
int RunOnPathHere(VexClient& client, std::string_view path, const PathOp& op,
                  std::string* trailPath, const Fid* startFid = nullptr);

// What is remembered of the path; and, which takes longer, of what begins with it, unless it is a
// file. Links lead on.
void ForgetPath(VexClient& client, std::string_view path, bool isFile = false);

}  // namespace vexa::fs
