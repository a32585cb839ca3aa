// What a consumer group has committed.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/ondrel/cc/client.h"

namespace vexa::fs {

class OndrelTopicFeed;

// Of one partition. Waits, and acts for the stream's user. 0 or an errno: ENOMSG when nothing was
// committed, EINVAL for a record that can't be understood. `metadata` may be null.
int FetchCursor(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed, int32_t topicUniq,
                const std::string& groupId, int64_t* offset, std::string* metadata);

}  // namespace vexa::fs
