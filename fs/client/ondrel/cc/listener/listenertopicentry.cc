/*
 * Keeps what a consumer knows of one topic: the partitions it reads, the topic's identity and a
 * snapshot of its change data for the threads that decode rows. UpdateTopic fills it from the
 * topic's record, and later calls add the partitions that are not there yet. IsOther compares a
 * new record with the stored identity; when it returns true, Reset has to empty the entry before
 * the next UpdateTopic.
 */
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"

#include <algorithm>
#include <utility>

#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

static size_t StreamNameSize(std::string_view fullName) {
  std::string_view stream, topic;
  CheckFullPathIsValid(fullName, &stream, &topic);
  return stream.size();
}

ListenerTopicEntry::ListenerTopicEntry(std::string_view streamTopicName, TopicSubscriptionType type)
    : streamTopicName_(streamTopicName),
      streamNameSz_(StreamNameSize(streamTopicName)),
      type_(type) {}

TopicFeedRef ListenerTopicEntry::Find(int32_t feedId) const {
  const auto it = std::find_if(feeds_.begin(), feeds_.end(), [feedId](const TopicFeedRef& feed) {
    return feed->topicFeedID() == feedId;
  });
  return it == feeds_.end() ? nullptr : *it;
}

bool ListenerTopicEntry::IsOther(const OndrelTopicMetaEntry& meta, const Fid& streamFid) const {
  // Before the first UpdateTopic and after Reset, topicUniq_ is 0, and then no record counts as
  // another topic, not even a deleted one.
  return topicUniq_ != 0 &&
         (meta.isdeleted() || meta.topicuniq() != topicUniq_ || streamFid != streamFid_);
}

std::vector<TopicFeedRef> ListenerTopicEntry::UpdateTopic(const OndrelTopicMetaEntry& meta,
                                                          const Fid& streamFid, bool hasEnds) {
  std::vector<TopicFeedRef> added;
  for (int i = 0; i < meta.feedids_size(); ++i) {
    const int32_t id = meta.feedids(i);
    if (Find(id)) continue;
    if (type_ == EXPLICIT_FEED_SUBSCRIPTION &&
        std::find(explicitFeeds_.begin(), explicitFeeds_.end(), id) == explicitFeeds_.end()) {
      continue;
    }
    // The two lists run in parallel, so index i serves both. The end is one past the last sequence
    // number: 41 gives 42, and -1 means that the end is not known.
    const int64_t end =
        hasEnds && i < meta.perfeedmaxseqnum_size() ? meta.perfeedmaxseqnum(i) + 1 : -1;
    added.push_back(std::make_shared<OndrelTopicFeed>(streamName(), topicName(), id, false, end));
    // The names already lack the cluster's path.
    added.back()->Normalize({});
  }
  feeds_.insert(feeds_.end(), added.begin(), added.end());
  streamFid_ = streamFid;
  topicUniq_ = meta.topicuniq();
  updateSeqNum_ = meta.updateseq();
  if (meta.has_tag()) {
    UpdateTopicCDCInfo(meta.tag());
  } else if (type_ != LG_TOPIC_SUBSCRIPTION && cdc()->version != 0) {  // meta servers may omit it
    SetCdc(std::make_shared<const TopicCdcInfo>());
  }
  return added;
}

TopicCdcInfoRef ListenerTopicEntry::cdc() const {
  MutexLock lock(cdcMtx_);
  return cdc_;
}

void ListenerTopicEntry::SetCdc(TopicCdcInfoRef cdc) {
  MutexLock lock(cdcMtx_);
  cdc_.swap(cdc);  // the old one is released after the lock
}

// Keeps old names of families, as there may still be rows written under them.
void ListenerTopicEntry::UpdateTopicCDCInfo(const OndrelTopicMetaEntryTag& tag) {
  // Readers may still hold the current object, so a copy is changed and swapped in. cdc() and
  // SetCdc lock separately, so two calls at once could lose the changes of one; the consumer's
  // listenerMtx_ has to keep them apart.
  auto next = std::make_shared<TopicCdcInfo>(*cdc());
  for (const ColumnFamily& family : tag.srccolumnfamilymap()) {
    const auto id = static_cast<uint32_t>(family.id());
    next->cfNames.InsertOrReplace(id, family.name());
    if (!family.has_jsonpath()) continue;
    next->jsonPaths.InsertOrReplace(id, family.jsonpath());
    next->isJson = true;
  }
  if (tag.has_cdcinfo()) next->version = tag.cdcinfo().version();
  SetCdc(std::move(next));
}

void ListenerTopicEntry::Reset() {
  TRACE(Ondrel, DEBUG, "RestoringTopic stream %s #", streamTopicName_.c_str());
  // explicitFeeds_ stays, because the next UpdateTopic picks the partitions by it again.
  feeds_.clear();
  streamFid_ = {};
  topicUniq_ = 0;
  updateSeqNum_ = 0;
  numFeeds_ = 0;
  lateFamilies_.Forget();
  SetCdc(std::make_shared<const TopicCdcInfo>());
}

}  // namespace vexa::fs
