// Extended attributes by path, and the access control expressions that one of them, "ace", holds.
// Shared by the natives of Java clients and the C file API. The functions wait for servers; they
// act for the thread's user and return 0 or an errno.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class FileACEs;

// Of a link, the link's own. A path into another cluster isn't followed there: `trailPath` tells
// how it goes on, with ErrOtherCluster. `serverIndex` asks one particular replica, by its position.
int GetXAttr(VexClient& client, std::string_view path, std::string_view name,
             GetXAttrResponse* found, std::string* trailPath, int serverIndex = -1);

// Adds those expressions of the file for which `aces` has none. Only the ones that grant access.
int MergeCurrentFileAces(VexClient& client, std::string_view path, FileACEs* aces);

// As files keep them: one for each kind of access, the last, and in one order.
FileACEs AcesToStore(const FileACEs& aces);

}  // namespace vexa::fs
