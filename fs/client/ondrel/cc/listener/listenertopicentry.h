// What a consumer knows of a topic that it reads or watches.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/ondrel/cc/listener/latefamilies.h"
#include "fs/client/ondrel/cc/topicfeed.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class ListenerImpl;
class OndrelTopicMetaEntry;
class OndrelTopicMetaEntryTag;

enum TopicSubscriptionType : uint8_t {
  EXPLICIT_FEED_SUBSCRIPTION = 0,  // to partitions that the program chose
  LG_TOPIC_SUBSCRIPTION = 1,       // in a group: the meta server chooses them
  NONE_LG_TOPIC_SUBSCRIPTION = 3,  // to all partitions
};

// The table whose changes a topic holds. An object never changes: threads that decode rows share
// the latest one.
struct TopicCdcInfo {
  int32_t version = 0;    // 0: it holds messages, no changes
  bool isJson = false;    // a table of documents
  CfIdPathMap jsonPaths;  // of its column families
  CfIdPathMap cfNames;
};
using TopicCdcInfoRef = std::shared_ptr<const TopicCdcInfo>;

using TopicFeedRef = std::shared_ptr<OndrelTopicFeed>;

// The consumer's tables have it under its full name; feed buffers of its partitions share it.
// Everything but the names is guarded by the consumer's listenerMtx_, and no call waits.
class ListenerTopicEntry {
 public:
  // The name is normalized and valid.
  ListenerTopicEntry(std::string_view streamTopicName, TopicSubscriptionType type);

  const std::string& streamTopicName() const { return streamTopicName_; }
  std::string_view streamName() const { return {streamTopicName_.data(), streamNameSz_}; }
  std::string_view topicName() const {
    return std::string_view(streamTopicName_).substr(streamNameSz_ + 1);
  }
  TopicSubscriptionType type() const { return type_; }

  TopicFeedRef Find(int32_t feedId) const;  // null: the consumer doesn't read that partition

  // Whether `meta` is another topic than the known one: deleted, created again, or in another
  // stream of that name. Then all partitions have to go, and Reset comes before UpdateTopic.
  bool IsOther(const OndrelTopicMetaEntry& meta, const Fid& streamFid) const;
  // Adds the partitions that are new, and returns them. `hasEnds`: `meta` has the last sequence
  // number of each.
  std::vector<TopicFeedRef> UpdateTopic(const OndrelTopicMetaEntry& meta, const Fid& streamFid,
                                        bool hasEnds);
  // For any thread, without a lock.
  TopicCdcInfoRef cdc() const VEXA_EXCLUDES(cdcMtx_);
  void UpdateTopicCDCInfo(const OndrelTopicMetaEntryTag& tag) VEXA_EXCLUDES(cdcMtx_);
  LateFamilies lateFamilies_;  // for any thread
  // Forgets everything that was read of the topic.
  void Reset();

  std::vector<TopicFeedRef> feeds_;     // the partitions that the consumer reads
  std::vector<int32_t> explicitFeeds_;  // those that the program chose
  Fid streamFid_;
  int32_t topicUniq_ = 0;  // 0: not known
  // In a group, the assignment's number, which commits have to name; else that of the topic's
  // record.
  int64_t updateSeqNum_ = 0;
  bool isOnUnknownList_ = false;
  // The topic didn't exist when the consumer last looked, so it is read from the beginning.
  bool wasMissing_ = false;
  // For groups that begin at the end: how many partitions there were when the consumer looked.
  // Partitions that were added later are read from the beginning, unless something is committed. 0:
  // not known.
  int32_t numFeeds_ = 0;

 private:
  void SetCdc(TopicCdcInfoRef cdc) VEXA_EXCLUDES(cdcMtx_);

  const std::string streamTopicName_;
  const size_t streamNameSz_;
  const TopicSubscriptionType type_;

  mutable Mutex cdcMtx_;  // innermost
  TopicCdcInfoRef cdc_ VEXA_GUARDED_BY(cdcMtx_) = std::make_shared<const TopicCdcInfo>();
};
using ListenerTopicRef = std::shared_ptr<ListenerTopicEntry>;

}  // namespace vexa::fs
