// The rules that all operations on paths share, written once.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// One attempt: the path to work on, in this client's cluster. For ErrOtherCluster it leaves in
// `trailPath` where the path goes on.
using PathOp =
    std::function<int(VexClient& client, const std::string& path, std::string* trailPath)>;

// Runs the operation, and again
//  - in the other cluster, when the path leads there: with the rest of the path; ELOOP after 31;
//  - once without what is remembered of the path, when that proved stale (ESTALE, or ENOENT from
//    an id that came from a cache).
// `used`, which may be null, receives the client that it ended with; release it if it isn't the
// first one.
int RunOnPath(VexClient* client, std::string_view path, const PathOp& op,
              VexClient** used = nullptr);

}  // namespace vexa::fs
