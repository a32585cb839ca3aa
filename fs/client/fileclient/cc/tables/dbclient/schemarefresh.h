// Tells servers that the schema of a table has changed, so that they needn't find out themselves.
// The functions wait.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// `vn`: the schema version that the server has to reach. 0 or an error; also 0 for a snapshot or
// mirror when no server could be asked.
int SchemaRefresh(VexClient& client, const Fid& tablet, uint64_t vn);

// To be called after a change, with its schema version. Errors are ignored: servers that miss this
// learn of the change later.
void RefreshSchemaOnAllTablets(VexClient& client, const Fid& table, uint64_t vn);

}  // namespace vexa::fs
