// Opening tables. The functions wait for servers and act for the thread's user.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

// Null, with an errno in `err`; EINVAL for what isn't a table. `trailPath` receives what is left of
// a path that leads into another cluster; may be null.
InodeRef OpenTable(VexClient& client, std::string_view path, std::string* trailPath, int* err);
// `attr`: fresh ones, if the caller has them, else null.
InodeRef OpenTableWithFid(VexClient& client, const Fid& fid, const VexClntFileAttr* attr,
                          bool forceRefresh, int* err);

// The directory that holds the last name of the path. EINVAL for a path without one.
int GetParentFid(VexClient& client, std::string_view path, Fid* parent, VexClntFileAttr* attr);

// For CallRoute::refreshTable: whether data has to be sealed may have changed.
int RefreshTableAttrs(Inode* table);

}  // namespace vexa::fs
