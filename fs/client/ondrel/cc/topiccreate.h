// Creates topics, and binds them to the tables whose changes they get.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// The table whose changes a topic gets. The caller owns what the pointers refer to.
struct TopicSource {
  std::vector<ColumnFamily> families = {};          // by ascending id
  const TableUpstreamDesc* upstreamDesc = nullptr;  // null: not known
  const CDCInfo* cdcInfo = nullptr;                 // null: plain rows
  bool useExistingTopic = false;  // may take over a topic that has no table recorded
};
struct TopicArgs {
  int32_t numFeeds = 0;                                 // 0: as many as the stream's topics have
  OndrelTimestampType timestampType = NoTimestampType;  // NoTimestampType: the stream's
  bool isAutoCreate = false;            // for a producer: EPERM unless the stream allows it
  const TopicSource* source = nullptr;  // null: a topic for messages
};

// ---- The rules, without I/O

// What to do when a topic is wanted, given what exists.
struct TopicPlan {
  int result = 0;
  bool mustWrite = false;           // write `entry`, if nothing has changed; else `result` is final
  OndrelTopicMetaEntry entry = {};  // the topic to write, or as it is
};
// `old`: null when no topic of that name ever existed. All fields of the arguments are set.
TopicPlan PlanTopic(const OndrelTopicMetaEntry* old, const TopicArgs& args);

// Unites the tag's families with those of the list; where both have one, the list's counts. False
// when nothing but paths has changed. All lists are sorted by id.
bool MergeColumnFamily(const std::vector<ColumnFamily>& families,
                       const OndrelTopicMetaEntryTag& tag, std::vector<ColumnFamily>* merged);

// Compares everything but the version.
bool CDCInfoEquals(const CDCInfo& a, const CDCInfo& b);

// ---- These wait for servers. 0 or an errno

// EEXIST when the topic exists and can't be taken over; `entry`, which may be null, gets the topic
// then, too. When several callers create the same topic at a time, one succeeds.
int MatchOrCreateTopic(OndrelClient& client, std::string_view streamName,
                       std::string_view topicName, const TopicArgs& args,
                       OndrelTopicMetaEntry* entry);
// For callers that know only the stream's fid. 0 also when the topic exists.
int CreateNewTopicWithStreamFid(VexClient& client, const Fid& stream, std::string_view topicName,
                                int32_t numFeeds, OndrelTimestampType type);
// Changes an existing topic as `rule` says, and calls `rule` again when somebody else has changed
// the topic meanwhile.
int ChangeTopic(const OndrelStreamInfo& stream, std::string_view topicName,
                const std::function<TopicPlan(const OndrelTopicMetaEntry& old)>& rule);
// For when the topic's table has got new column families, or new names for them.
int MergeTopicEntryColumnFamily(OndrelClient& client, std::string_view topicFullName,
                                const std::vector<ColumnFamily>& families);

}  // namespace vexa::fs
