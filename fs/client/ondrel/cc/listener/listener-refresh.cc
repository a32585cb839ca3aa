// Topics grow, disappear and come back. A consumer reads them again now and then, and when servers
// suggest it.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/turn.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

// ---- Timing

void ListenerImpl::ScheduleRefresher() {
  constexpr int64_t kLeastMs = 100;
  const int64_t ms = std::min(config_.unknownTopicsScanInterval(), config_.metadataMaxAgeMillis());
  WorkerPool::RunAfter(std::max(ms, kLeastMs), [weak = weak_from_this()] {
    if (const auto listener = weak.lock()) listener->Refresher();
  });
}

void ListenerImpl::Refresher() {
  RefreshTopics(Which::kMissingInGroup);
  {
    const SubscriptionTurn turn(this);
    if (turn.err()) return;
    bool isAll;
    {
      MutexLock lock(listenerMtx_);
      isAll = clk::MonoMs() - refreshedMs_ >= config_.metadataMaxAgeMillis();
    }
    RefreshTopics(isAll ? Which::kAll : Which::kUnknown);
  }
  ScheduleRefresher();
}

// Called when something couldn't be read, or has changed.
void ListenerImpl::RefreshSoon() {
  constexpr int64_t kLongestMs = 10'000;
  if (std::exchange(refreshesSoon_, true)) return;
  // Pauses grow, so that servers in trouble aren't asked for everything each time.
  if (clk::MonoMs() - refreshedMs_ >= kLongestMs) refreshPauseMs_ = kRefreshPauseMs;
  const int64_t pauseMs = std::exchange(refreshPauseMs_, std::min(2 * refreshPauseMs_, kLongestMs));
  WorkerPool::RunAfter(pauseMs, [weak = weak_from_this()] {
    const auto listener = weak.lock();
    if (!listener) return;
    const SubscriptionTurn turn(listener.get());
    if (turn.err()) return;
    {
      MutexLock lock(listener->listenerMtx_);
      listener->refreshesSoon_ = false;
    }
    listener->RefreshTopics(Which::kAll);
  });
}

// ---- Reading topics

void ListenerImpl::RefreshTopics(Which which) {
  if (which == Which::kAll) AddMatchingTopics();
  std::vector<ListenerTopicRef> topics;
  {
    MutexLock lock(listenerMtx_);
    if (which == Which::kAll) {
      refreshedMs_ = clk::MonoMs();
      AskForAll();
    }
    for (const auto& [name, topic] : topicSubscriptions_) {
      const bool isInGroup = topic->type() == LG_TOPIC_SUBSCRIPTION;
      if (isInGroup != (which == Which::kMissingInGroup)) continue;
      if (which == Which::kAll || topic->isOnUnknownList_) topics.push_back(topic);
    }
  }
  std::sort(topics.begin(), topics.end(), [](const auto& a, const auto& b) {
    return a->streamTopicName() < b->streamTopicName();
  });
  for (auto first = topics.begin(), end = first; first != topics.end(); first = end) {
    end = std::find_if(first, topics.end(), [&](const ListenerTopicRef& topic) {
      return topic->streamName() != (*first)->streamName();
    });
    RefreshTopicsOf((*first)->streamName(), {first, end});
  }
}

void ListenerImpl::RefreshTopicsOf(std::string_view streamName,
                                   std::span<const ListenerTopicRef> topics) {
  constexpr size_t kBatch = 100;
  bool isSecondTry = false;
  while (!topics.empty()) {
    OndrelStreamRef stream;
    int err = 0;
    if (OpenStreamAndCache(streamName, &stream, &err)) {
      for (const ListenerTopicRef& topic : topics) TopicFailed(topic, err);
      return;
    }
    const auto batch = topics.first(std::min(topics.size(), kBatch));
    err = RefreshBatch(stream, batch);
    CloseStream(stream, err);
    // That stream is gone, but there may be a new one of its name.
    if (err == ESTALE && !std::exchange(isSecondTry, true)) continue;
    if (err) {
      for (const ListenerTopicRef& topic : batch) TopicFailed(topic, err);
    }
    topics = topics.subspan(batch.size());
  }
}

// When it returns an error, it has done nothing for any of the topics.
int ListenerImpl::RefreshBatch(const OndrelStreamRef& stream,
                               std::span<const ListenerTopicRef> topics) {
  const bool wantsEnds = config_.autoOffsetReset_ == RESET_LATEST_OFFSET;
  std::vector<TopicLookup> lookups;
  for (const ListenerTopicRef& topic : topics) lookups.push_back({.topicName = topic->topicName()});
  if (const int err = LookupTopicMetaEntries(*stream, wantsEnds, &lookups)) return err;
  for (size_t i = 0; i < topics.size(); ++i) {
    if (lookups[i].err) {
      TopicFailed(topics[i], lookups[i].err);
    } else if (topics[i]->type() == LG_TOPIC_SUBSCRIPTION) {
      if (!lookups[i].entry.isdeleted()) AskAgain(topics[i]);
    } else {
      UpdateTopic(topics[i], stream, lookups[i].entry, wantsEnds);
    }
  }
  return 0;
}

// ---- Results

void ListenerImpl::DropTopic(const ListenerTopicRef& topic) {
  UnsubscribePartitions(topic->feeds_);
  MutexLock lock(listenerMtx_);
  topic->Reset();
}

// A missing topic loses its partitions. Those of a refused one keep their places until the right is
// given again, except in a group: there, others may get them, and go on from the last commit.
void ListenerImpl::TopicFailed(const ListenerTopicRef& topic, int err) {
  const bool isGone = IsStreamGone(err);
  const bool lacksRight = LacksRight(err);
  bool wasUnknown;
  {
    MutexLock lock(listenerMtx_);
    wasUnknown = topic->isOnUnknownList_;
    // Without a turn, a missing topic may have been found or given up meanwhile.
    if (!wasUnknown && turnOwner_ != std::this_thread::get_id()) return;
    if (!isGone && !lacksRight) {
      topic->isOnUnknownList_ = topic->topicUniq_ == 0;
      RefreshSoon();
      return;
    }
    // A pattern also finds topics that were deleted long ago.
    if (isGone && topic->topicUniq_ == 0 && !topic->wasMissing_ && kind_ != Kind::kPattern) {
      TRACE(Ondrel, WARN, "Topic %s does not exist: %s(%d)", topic->streamTopicName().c_str(),
            STRERROR(err), err);
    }
    if (lacksRight) {
      AddFeedWithError(
          std::make_shared<OndrelTopicFeed>(topic->streamName(), topic->topicName(), 0, false),
          EACCES);
      if (topic->topicUniq_ != 0 && topic->type() != LG_TOPIC_SUBSCRIPTION) {
        // Partitions that the program has added since can't begin yet.
        topic->isOnUnknownList_ = topic->feeds_.size() < topic->explicitFeeds_.size();
        return;
      }
    }
    topic->isOnUnknownList_ = true;
    topic->wasMissing_ |= isGone;
  }
  // Of chosen partitions, some may have been read all the same.
  if (!wasUnknown || topic->type() == EXPLICIT_FEED_SUBSCRIPTION) DropTopic(topic);
}

void ListenerImpl::UpdateTopic(const ListenerTopicRef& topic, const OndrelStreamRef& stream,
                               const OndrelTopicMetaEntry& meta, bool hasEnds) {
  if (meta.isdeleted()) return TopicFailed(topic, ENOENT);
  const bool isOther = topic->IsOther(meta, stream->fid());
  if (isOther) DropTopic(topic);
  std::vector<TopicFeedRef> added;
  {
    MutexLock lock(listenerMtx_);
    // Partitions that didn't exist at the last look are read from their beginning.
    const bool hasGrown = topic->topicUniq_ != 0 && topic->type() != EXPLICIT_FEED_SUBSCRIPTION;
    added = topic->UpdateTopic(meta, stream->fid(),
                               hasEnds && !isOther && !topic->wasMissing_ && !hasGrown);
    topic->isOnUnknownList_ = topic->wasMissing_ = false;
  }
  if (!added.empty()) SubscribePartitions(topic, stream, added);
}

}  // namespace vexa::fs
