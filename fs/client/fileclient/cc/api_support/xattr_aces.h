// Extended attributes by path, and the access control expressions in one of them, "ace". Shared by
// the natives of Java clients and the C file API. The functions wait for servers, act for the
// thread's user, and return 0 or an errno.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class FileACEs;

// If the path ends in a link, gets the link's own attribute. Doesn't follow paths into another
// cluster: then it returns ErrOtherCluster, and `trailPath` is the rest of the path. `serverIndex`
// chooses a replica by its position.
int GetXAttr(VexClient& client, std::string_view path, std::string_view name,
             GetXAttrResponse* found, std::string* trailPath, int serverIndex = -1);

// Adds the file's expressions for those kinds of access that `aces` lacks. Only those that grant
// access.
int MergeCurrentFileAces(VexClient& client, std::string_view path, FileACEs* aces);

// The form in which files keep them: sorted, and only the last one for each kind of access.
FileACEs AcesToStore(const FileACEs& aces);

}  // namespace vexa::fs
