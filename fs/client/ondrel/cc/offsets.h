// Where partitions end, and where a time begins in them. The functions wait, and ask again, after
// ever longer pauses, until all is known or the time is over, also while servers are away.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/ondrel/cc/topicfeed.h"

namespace vexa::fs {

class OndrelClient;

// A partition, and what is asked of it.
struct FeedOffset {
  OndrelTopicFeed* feed = nullptr;  // normalized
  int64_t time = 0;                 // ms
  // The first message that isn't older, and its time. Without one: where the partition ends, with
  // INT64_MAX, if the client is a consumer that reads it; else -1 and -1.
  int64_t outOffset = -1;
  int64_t outTime = -1;
  int err = 0;
};
// 0, the first error in the list, or ETIME: what has no answer then has the reason as its error.
int OffsetsForTimes(const std::shared_ptr<OndrelClient>& client, int64_t timeoutMs,
                    std::vector<FeedOffset>* feeds);

// The offsets that the next messages will get, as many as feeds. 0; EINVAL when a stream can't be
// opened; ETIME.
int EndOffsetsSync(const std::shared_ptr<OndrelClient>& client,
                   const std::vector<OndrelTopicFeed*>& feeds, int64_t timeoutMs,
                   std::vector<int64_t>* offsets);

}  // namespace vexa::fs
