// Whole operations on absolute paths that remove, move or change something: see path_attr.h.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// The root can't be removed: EINVAL.
int remove(VexClient* client, std::string_view path, bool recursive);
int removeRecursive(VexClient* client, std::string_view path);  // removes the directory's contents

// Replaces an existing file at the destination, which stays if the rename fails. EXDEV between
// clusters.
int rename(VexClient* client, std::string_view from, std::string_view to);

int truncate(VexClient* client, std::string_view path, uint64_t size);  // EPERM for a larger size
int setattr(VexClient* client, std::string_view path, const VexClntFileAttr& attr);  // see `mask`

// ---- For callers that continue in other clusters themselves: see path_redirect.h

struct PathTry;
// `entry` receives what is removed. `keepGoing`: remove from a directory whatever can be removed,
// and leave the files of volumes that links lead to.
int RemoveAt(PathTry& at, bool recursive, bool keepGoing, VexClntFileAttr* entry);
int TruncateAt(PathTry& at, uint64_t size);
int SetAttrAt(PathTry& at, const VexClntFileAttr& attr, bool resolveLast);
// EEXIST for a file at the destination if the server doesn't replace it. Both paths begin in the
// directory `startFid`, or at the root.
int RenameHere(VexClient& client, std::string_view from, std::string_view to,
               std::string* trailPath, const Fid* startFid = nullptr);

}  // namespace vexa::fs
