// Finds where partitions end, and the first offset of a given time. The functions wait, and ask
// again after ever longer pauses until everything is known or the time is up, also while servers
// are away.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/ondrel/cc/topicfeed.h"

namespace vexa::fs {

class OndrelClient;

// A partition, and the question about it.
struct FeedOffset {
  OndrelTopicFeed* feed = nullptr;  // normalized
  int64_t time = 0;                 // ms
  // The first message that isn't older than `time`, and its own time. If there is none: the
  // partition's end and INT64_MAX when the client is a consumer that reads it, else -1 and -1.
  int64_t outOffset = -1;
  int64_t outTime = -1;
  int err = 0;
};
// 0, the first error in the list, or ETIME. Entries without an answer then have the reason as their
// error.
int OffsetsForTimes(const std::shared_ptr<OndrelClient>& client, int64_t timeoutMs,
                    std::vector<FeedOffset>* feeds);

// The offsets that the next messages will get, one for each partition. 0; EINVAL when a stream
// can't be opened; ETIME.
int EndOffsetsSync(const std::shared_ptr<OndrelClient>& client,
                   const std::vector<OndrelTopicFeed*>& feeds, int64_t timeoutMs,
                   std::vector<int64_t>* offsets);

}  // namespace vexa::fs
