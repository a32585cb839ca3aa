// The messages of a stream, as the cluster has stored them.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/inode.h"

namespace vexa::test {

using StoredMessages = std::map<int64_t, std::string>;  // values by offset

// For one partition. `numCounted`: adds the number of messages according to the keys of their rows.
StoredMessages ReadStoredMessages(fs::Inode* stream, std::string_view topic, int32_t feedId,
                                  int32_t topicUniq = 1, int64_t* numCounted = nullptr);

}  // namespace vexa::test
