// Large directories for tests and benchmarks.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::test {

// Creates empty files "entry0", "entry1", ... asynchronously, many at a time. Returns how many were
// created.
int MakeFiles(fs::VexClient& client, const fs::Fid& dir, int count);

}  // namespace vexa::test
