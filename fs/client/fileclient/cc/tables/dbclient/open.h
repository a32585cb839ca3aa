// Opening tables. The functions wait for servers and act for the thread's user.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/names/path_walk.h"

namespace vexa::fs {

// Null, with an errno in `err`; EINVAL when it isn't a table. If the path leads into another
// cluster, `trailPath` gets the rest of it; may be null, as may `place`.
InodeRef OpenTable(VexClient& client, std::string_view path, std::string* trailPath, int* err,
                   NamePlace* place = nullptr);
// `attr`: new attributes, if the caller has them, otherwise null.
InodeRef OpenTableWithFid(VexClient& client, const Fid& fid, const VexClntFileAttr* attr,
                          bool forceRefresh, int* err);

// The directory that contains the last name of the path. EINVAL for a path without one.
int GetParentFid(VexClient& client, std::string_view path, Fid* parent, VexClntFileAttr* attr);

// For CallRoute::refreshTable. Fetches the attributes that tell whether data has to be encrypted.
int RefreshTableAttrs(Inode* table);

}  // namespace vexa::fs
