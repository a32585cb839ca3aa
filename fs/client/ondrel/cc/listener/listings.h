// Lists a stream's topics and consumer groups, for callers that don't read it.
//
// All calls wait, and return 0 or an errno value: EINVAL for a stream that can't be opened. An
// empty stream name means the default one of the client's consumers.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/listener/assigninfo.h"
#include "fs/client/ondrel/cc/ondrelclient.h"

namespace vexa::fs {

struct ListedTopic {
  std::string fullName;
  int32_t numFeeds;
};
// `text`: a stream, or a stream with a pattern for its topics' names, as in /s1:or.*s. A pattern
// alone is for the default stream. Deleted topics are listed, too.
int GetTopicsFromStream(OndrelClient& client, std::string_view text,
                        std::vector<ListedTopic>* topics);

struct ConsumerGroupList {
  uint32_t numGroups = 0;
  std::vector<AssignInfo> entries;  // one for each group and topic
};
// `groupId`: empty for all groups. When the time is up it returns what it has found, or ETIME when
// no server has answered; without any time it finds nothing. After an error, the list has what was
// found before.
int GetConsumerGroupListFromStream(const std::shared_ptr<OndrelClient>& client,
                                   std::string_view streamName, std::string_view groupId,
                                   int32_t timeoutMs, ConsumerGroupList* list);

// The topic's number of partitions, or a negative error; -1 for a name that isn't valid.
int32_t FeedCount(OndrelClient& client, std::string_view topicFullName);

}  // namespace vexa::fs
