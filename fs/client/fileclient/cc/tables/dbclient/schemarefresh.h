// Tells servers that the schema of a table has changed, so that they needn't find out by
// themselves. The functions wait.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// `vn`: the schema version that the server has to reach. 0 or an error; a snapshot or mirror that
// nobody can be asked about counts as done.
int SchemaRefresh(VexClient& client, const Fid& tablet, uint64_t vn);

// After a change that gave this version. The change has been made: what a server misses of it, it
// learns later.
void RefreshSchemaOnAllTablets(VexClient& client, const Fid& table, uint64_t vn);

}  // namespace vexa::fs
