// Which partition the records of a key go to.
#pragma once

#include <cstdint>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

// Below 2^31. All producers of a topic have to agree on it, or a key's records lose their order.
uint32_t CalculateTopicFeedHashFromKey(const StringRef& key);

}  // namespace vexa::fs
