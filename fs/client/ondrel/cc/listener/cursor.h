// What a consumer group has committed: a row for each partition. FetchCursor and PutCursor wait,
// and act for the stream's user.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "fs/client/ondrel/cc/ondrelclient.h"

namespace vexa::fs {

class OndrelTopicFeed;

// The key of a group's row for a partition.
std::string CursorKey(const OndrelTopicFeed& feed, int32_t topicUniq, const std::string& groupId);

// 0 or an errno: ENOMSG when nothing was committed, EINVAL for a record that can't be understood.
// `metadata` may be null, and so may `assignSeqNum`, which gets the number of the assignment under
// which the offset was committed.
int FetchCursor(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed, int32_t topicUniq,
                const std::string& groupId, int64_t* offset, std::string* metadata,
                int64_t* assignSeqNum = nullptr);

struct NewCursor {
  int64_t offset = 0;     // of the next message that the group is to read
  int64_t previous = -1;  // offset in the row, as far as known; -1: unknown, perhaps no row
  int64_t timestamp = 0;  // time of the row with the last message that was read
  std::optional<std::string> metadata = {};
  // The assignment that gave the partition to the consumer. With `isAssigned`, nothing is written
  // once another member has committed under a later assignment.
  int64_t assignSeqNum = 0;
  bool isAssigned = false;
};
// 0 or an errno: EPERM when the partition has gone to another member.
int PutCursor(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed, int32_t topicUniq,
              const std::string& groupId, const NewCursor& cursor);

}  // namespace vexa::fs
