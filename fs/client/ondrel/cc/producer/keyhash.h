// Chooses the partition for the records of a key.
#pragma once

#include <cstdint>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

// Below 2^31. All producers of a topic must calculate the same hash, or a key's records lose their
// order.
uint32_t CalculateTopicFeedHashFromKey(const StringRef& key);

}  // namespace vexa::fs
