// Reads ahead in the tier: finds out where the data is that a reader will want, and asks its
// servers to get it ready.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/readrpc.h"

namespace vexa::fs {

// To be called after each read in the tier. Starts what is needed ahead of the reader, and doesn't
// wait. The work ends when the file isn't open any more.
void UpdateTierReadAhead(const TieredRead& read, uint64_t ecStripeletSize);

}  // namespace vexa::fs
