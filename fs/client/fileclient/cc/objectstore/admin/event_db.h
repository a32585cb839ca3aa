// The database of events that a volume for buckets needs for inline erasure coding. It is in the
// volume where the tier keeps its tables.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// Creates what is missing of it. 0 or an errno; `why` explains a failure. Waits, and acts for the
// thread's user.
int createZelkEventDB(VexClient& client, const std::string& volumeName, std::string* why);

}  // namespace vexa::fs
