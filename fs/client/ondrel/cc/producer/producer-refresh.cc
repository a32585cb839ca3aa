// Topics grow, disappear and come back. A producer reads them again now and then, and when servers
// suggest it.
#include <algorithm>
#include <cerrno>
#include <span>

#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/client/ondrel/cc/producer/producertopicentry.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

constexpr int64_t kPruneIntervalMs = 5000;

// The waiting step has only a weak pointer, so it doesn't keep the producer alive; when the
// producer is gone, the step does nothing.
void OndrelProducer::ScheduleRefresher(int64_t ms) {
  WorkerPool::RunAfter(ms, [weak = weak_from_this()] {
    if (const auto producer = weak.lock()) producer->TopicMetadataRefresher();
  });
}

// Each run schedules the next one at its end, so runs don't overlap, and the two times need no
// lock. A run that finds the producer closing schedules nothing, which ends the chain.
void OndrelProducer::TopicMetadataRefresher() {
  if (shuttingDown_) return;
  const int64_t maxAgeMs = config_.metadataMaxAgeMillis();
  int64_t nowMs = clk::MonoMs();
  if (nowMs - lastPruneMs_ >= kPruneIntervalMs) {
    lastPruneMs_ = nowMs;
    PruneIdleTopics();
  }
  if (nowMs - lastRefreshMs_ >= maxAgeMs) {
    lastRefreshMs_ = nowMs;
    // Copied under the lock, read without it, because the reading waits for servers.
    std::vector<TopicEntryRef> all;
    {
      MutexLock lock(topicHashMapMtx_);
      for (const auto& [name, entry] : topicHashMap_) all.push_back(entry);
    }
    RefreshTopics(std::move(all));
    // The reading may have taken long, so the wait below is counted from now.
    nowMs = clk::MonoMs();
  }
  constexpr int64_t kLeastMs = 1000;
  // Waits for whatever is due first, but at least a second, also when something is overdue. With a
  // maximum age of 300000, a prune just done and a refresh 297000 ms ago, it is min(5000, 3000) =
  // 3000 ms.
  ScheduleRefresher(std::max(kLeastMs, std::min(kPruneIntervalMs - (nowMs - lastPruneMs_),
                                                maxAgeMs - (nowMs - lastRefreshMs_))));
}

// ---- On request

void OndrelProducer::RefreshTopicMetadataForTopic(const std::string& topicFullName) {
  {
    MutexLock lock(topicMetadataRefresherMtx_);
    // If the list has names already, a step is scheduled that will take this one along, so a burst
    // of requests leads to one step.
    const bool isUnderWay = !topicMetadataRefreshTopicList_.empty();
    topicMetadataRefreshTopicList_.insert(topicFullName);
    if (isUnderWay) return;
  }
  WorkerPool::RunAfter(0, [weak = weak_from_this()] {
    if (const auto producer = weak.lock()) producer->RefreshRequested();
  });
}

void OndrelProducer::RefreshRequested() {
  std::set<std::string> names;
  {
    MutexLock lock(topicMetadataRefresherMtx_);
    // Leaves the list empty, so a request that comes during the reading below schedules a step of
    // its own.
    names.swap(topicMetadataRefreshTopicList_);
  }
  std::vector<TopicEntryRef> entries;
  for (const std::string& name : names) {
    if (TopicEntryRef entry = FindTopic(name)) {
      entries.push_back(std::move(entry));
    } else {
      TRACE(Ondrel, INFO, "TopicEntry not found for requested refresh topic %s", name.c_str());
    }
  }
  RefreshTopics(std::move(entries));
}

// ---- Reading topics again

void OndrelProducer::RefreshTopics(std::vector<TopicEntryRef> entries) {
  // Brings the topics of a stream together, so that the loop below can pass each stream's topics
  // on as one range.
  std::sort(entries.begin(), entries.end(), [](const TopicEntryRef& a, const TopicEntryRef& b) {
    return a->streamName() < b->streamName();
  });
  for (auto first = entries.begin(), end = first; first != entries.end(); first = end) {
    end = std::find_if(first, entries.end(), [&](const TopicEntryRef& entry) {
      return entry->streamName() != (*first)->streamName();
    });
    if (!shuttingDown_) RefreshTopicsOf((*first)->streamName(), {first, end});
  }
}

void OndrelProducer::RefreshTopicsOf(std::string_view streamName,
                                     std::span<const TopicEntryRef> entries) {
  constexpr size_t kBatch = 100;
  // There is one retry for the whole call. After a second ESTALE the batch is skipped, so the loop
  // comes to an end even if the stream stays stale.
  bool isSecondTry = false;
  while (!entries.empty()) {
    OndrelStreamRef stream;
    if (const int err = OpenStreamAndCache(streamName, &stream)) {
      TRACE(Ondrel, ERROR, "TopicMetadataRefresher: error opening stream %s (%d)",
            std::string(streamName).c_str(), err);
      return;
    }
    // 250 entries are read as 100, 100 and 50.
    const auto batch = entries.first(std::min(entries.size(), kBatch));
    const int err = RefreshBatch(*stream, batch);
    CloseStream(stream, err);
    // That stream is gone, but there may be a new one of its name.
    if (err == ESTALE && !std::exchange(isSecondTry, true)) continue;
    entries = entries.subspan(batch.size());
  }
}

int OndrelProducer::RefreshBatch(const OndrelStreamInfo& stream,
                                 std::span<const TopicEntryRef> entries) {
  std::vector<TopicLookup> topics;
  for (const TopicEntryRef& entry : entries) topics.push_back({.topicName = entry->topicName()});
  const int err = LookupTopicMetaEntries(stream, false, &topics);
  // Nothing has been changed yet, so the caller can try the same batch again with a newly opened
  // stream.
  if (err == ESTALE) return err;
  std::vector<TopicNews> news;
  for (size_t i = 0; i < entries.size(); ++i) {
    const TopicEntryRef& entry = entries[i];
    if (topics[i].err) {
      TRACE(Ondrel, ERROR, "LookupTopicMetaEntries for topic %s hit error %d",
            entry->topicFullName().c_str(), topics[i].err);
    }
    // Java programs don't keep topics whose changes can't be reported to them.
    if (entry->streamFid() != stream.fid() || (topics[i].err && onTopics_)) {
      // The next lookup of the topic then makes a new entry. Without onTopics_, a topic of this
      // stream that couldn't be read keeps its entry and its former state.
      DropTopic(entry);
    } else if (topics[i].err == 0) {
      // Must come before the update, as the news carries the number of partitions from before it.
      news.push_back({entry->topicFullName(), entry->numFeeds()});
      entry->UpdateTopicMetaEntry(topics[i].entry);
    }
  }
  if (onTopics_ && !news.empty()) onTopics_(news);
  return err;
}

// ---- Forgetting idle topics

void OndrelProducer::PruneIdleTopics() {
  constexpr size_t kMany = 1000;
  std::vector<TopicEntryRef> idle;
  {
    MutexLock lock(topicHashMapMtx_);
    // Passes are at least 5 s apart, so a topic is forgotten after some five minutes without use,
    // or after some ten seconds when there are more than 1000.
    const int32_t limit = topicHashMap_.size() <= kMany ? 60 : 2;
    for (auto it = topicHashMap_.begin(); it != topicHashMap_.end();) {
      ProducerTopicEntry& entry = *it->second;
      // One active pass sets the counter back to 0, so only idle passes in a row add up to the
      // limit.
      entry.inactiveCounter_ = entry.TakeTopicActive() ? 0 : entry.inactiveCounter_ + 1;
      if (entry.inactiveCounter_ < limit) {
        ++it;
        continue;
      }
      // The key is a view into the entry, so the entry has to outlive the erasing of its node; the
      // list keeps it until it is closed below, without the lock.
      idle.push_back(std::move(it->second));
      it = topicHashMap_.erase(it);
    }
  }
  std::vector<TopicNews> news;
  for (const TopicEntryRef& entry : idle) {
    entry->Close();
    news.push_back({entry->topicFullName(), 0});
  }
  if (onTopics_ && !news.empty()) onTopics_(news);
}

}  // namespace vexa::fs
