// What a consumer knows of a topic that it reads or watches.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/cfidpathmap.h"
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

// The table whose changes a topic holds. One state of it never changes: whoever decodes rows shares
// the latest.
struct TopicCdcInfo {
  int32_t version = 0;    // 0: it holds messages, no changes
  bool isJson = false;    // a table of documents
  CfIdPathMap jsonPaths;  // of its column families
  CfIdPathMap cfNames;
};
using TopicCdcInfoRef = std::shared_ptr<const TopicCdcInfo>;

using TopicFeedRef = std::shared_ptr<OndrelTopicFeed>;

// In the tables of its consumer, under its full name; feed buffers of its partitions share it. All
// but the names is guarded by the consumer's listenerMtx_, and no call waits.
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

  // What was read of the topic itself. True when it isn't the one that was known: deleted, created
  // anew, or in another stream of that name. All partitions go then, and Reset comes before
  // UpdateTopic.
  bool IsOther(const OndrelTopicMetaEntry& meta, const Fid& streamFid) const;
  // Adds the partitions that are new, and returns them. `hasEnds`: the record has the last sequence
  // number of each.
  std::vector<TopicFeedRef> UpdateTopic(const OndrelTopicMetaEntry& meta, const Fid& streamFid,
                                        bool hasEnds);
  // Any thread, without a lock.
  TopicCdcInfoRef cdc() const VEXA_EXCLUDES(cdcMtx_);
  void UpdateTopicCDCInfo(const OndrelTopicMetaEntryTag& tag) VEXA_EXCLUDES(cdcMtx_);
  // Nothing is known of it any more.
  void Reset();

  std::vector<TopicFeedRef> feeds_;     // the partitions that the consumer reads
  std::vector<int32_t> explicitFeeds_;  // those that the program chose
  Fid streamFid_;
  int32_t topicUniq_ = 0;  // 0: not known
  // In a group that of the assignment, which commits have to name; else of the topic's record.
  int64_t updateSeqNum_ = 0;
  bool isOnUnknownList_ = false;
  // There was no such topic when the consumer looked last: it reads whatever comes there from the
  // beginning.
  bool wasMissing_ = false;
  // In a group that begins at the end: how many partitions there were when the consumer looked.
  // Unless something is committed, those that have come since are read from their beginning. 0: not
  // known.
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
