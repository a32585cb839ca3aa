// The database of events that a volume for buckets needs when it has inline erasure coding. It lies
// in the volume where the tier keeps its tables.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// What is there already of it will do. 0 or an errno; `why` explains a failure. Waits, and acts for
// the thread's user.
int createZelkEventDB(VexClient& client, const std::string& volumeName, std::string* why);

}  // namespace vexa::fs
