// Large directories for tests and benchmarks.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::test {

// New empty files "entry0", "entry1", ..., made on the asynchronous road, many at a time. Returns
// how many were made.
int MakeFiles(fs::VexClient& client, const fs::Fid& dir, int count);

}  // namespace vexa::test
