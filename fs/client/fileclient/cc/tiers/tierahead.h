// Reading ahead in the tier: gets to know where the data lies that a reader will want, and asks
// the servers that have it to get it ready.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/readrpc.h"

namespace vexa::fs {

// After each read there. Starts what is needed ahead of the reader and doesn't wait; it ends when
// nobody has the file open any more.
void UpdateTierReadAhead(const TieredRead& read, uint64_t ecStripeletSize);

}  // namespace vexa::fs
