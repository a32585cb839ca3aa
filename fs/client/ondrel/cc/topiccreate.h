// Creates topics, and binds them to the tables whose changes they get.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// The table whose changes a topic gets. What it points to is the caller's.
struct TopicSource {
  std::vector<ColumnFamily> families = {};          // by ascending id
  const TableUpstreamDesc* upstreamDesc = nullptr;  // null: not known
  const CDCInfo* cdcInfo = nullptr;                 // null: plain rows
  bool useExistingTopic = false;  // one may be taken over of which no table is recorded
};
struct TopicArgs {
  int32_t numFeeds = 0;                                 // 0: as many as the stream's topics have
  OndrelTimestampType timestampType = NoTimestampType;  // that one: the stream's
  bool isAutoCreate = false;            // for a producer: EPERM unless the stream allows it
  const TopicSource* source = nullptr;  // null: a topic for messages
};

// ---- The rules, without I/O

// What to do about a topic that is wanted, as things stand.
struct TopicPlan {
  int result = 0;
  bool mustWrite = false;  // `entry`, on condition that nothing has changed; else `result` is final
  OndrelTopicMetaEntry entry = {};  // otherwise as it is
};
// `old`: null when there never was one of that name. The arguments are complete.
TopicPlan PlanTopic(const OndrelTopicMetaEntry* old, const TopicArgs& args);

// The families of the tag and of the list; where both have one, that of the list. False when
// nothing has changed but paths. All lists are sorted by id.
bool MergeColumnFamily(const std::vector<ColumnFamily>& families,
                       const OndrelTopicMetaEntryTag& tag, std::vector<ColumnFamily>* merged);

// But for the version.
bool CDCInfoEquals(const CDCInfo& a, const CDCInfo& b);

// ---- These wait for servers. 0 or an errno

// EEXIST for a topic that is there and can't be taken over. `entry`, which may be null, gets the
// topic then, too. Of several who create the same one at a time one succeeds.
int MatchOrCreateTopic(OndrelClient& client, std::string_view streamName,
                       std::string_view topicName, const TopicArgs& args,
                       OndrelTopicMetaEntry* entry);
// For one who has only the fid of the stream. 0 also when the topic is there.
int CreateNewTopicWithStreamFid(VexClient& client, const Fid& stream, std::string_view topicName,
                                int32_t numFeeds, OndrelTimestampType type);
// Does with a topic that is there what `rule` says, and asks it again when somebody else has
// changed the topic meanwhile.
int ChangeTopic(const OndrelStreamInfo& stream, std::string_view topicName,
                const std::function<TopicPlan(const OndrelTopicMetaEntry& old)>& rule);
// The source of the topic has got new column families, or other names for them.
int MergeTopicEntryColumnFamily(OndrelClient& client, std::string_view topicFullName,
                                const std::vector<ColumnFamily>& families);

}  // namespace vexa::fs
