// What a consumer reads: topics that the program names, topics that match a pattern, or single
// partitions.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/topicpattern.h"
#include "fs/client/ondrel/cc/listener/turn.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- One kind at a time

void ListenerImpl::TraceOtherKind(Kind wanted, Kind present) {
  const bool hasTopics = present == Kind::kTopics, hasPattern = present == Kind::kPattern,
             hasFeeds = present == Kind::kFeeds;
  if (wanted == Kind::kTopics) {
    TRACE(Ondrel, ERROR,
          "Can not subscribe to topics after subscribing to partitions (%d) or regex (%d/%d)",
          hasFeeds, hasPattern, false);
  } else if (wanted == Kind::kPattern) {
    TRACE(Ondrel, ERROR,
          "Can not subscribe to regex after subscribing to topics (%d) or partitions (%d)",
          hasTopics, hasFeeds);
  } else {
    TRACE(Ondrel, ERROR,
          "Can not subscribe to partitions after subscribing to topics (%d) or regex (%d)",
          hasTopics, hasPattern);
  }
}

// The check comes first, so that a refused call leaves the present subscription as it was. The
// lock is free in between, but the caller's turn keeps kind_ from changing. With a pattern
// present, a call for topics gives EINVAL; after Unsubscribe, kind_ is kNone and the call passes.
int ListenerImpl::Take(Kind kind, bool isToReplace,
                       std::shared_ptr<ListenerRebalanceCallback> callback) {
  {
    MutexLock lock(listenerMtx_);
    if (kind_ != Kind::kNone && kind_ != kind) {
      TraceOtherKind(kind, kind_);
      return EINVAL;
    }
  }
  // The old callback is still in place here and so hears of the revocation of its own partitions.
  // The new one takes over below.
  if (isToReplace) DropSubscription();
  MutexLock lock(listenerMtx_);
  kind_ = kind;
  rebalanceCallback_.swap(callback);  // the old one is released after the lock
  return 0;
}

// The last commit lies between the two halves: after the revocation, when polls can't move
// positions any more, and before the removal, which empties the map that Feeds() reads.
void ListenerImpl::DropSubscription() {
  RevokeSubscription();
  {
    MutexLock lock(listenerMtx_);
    CommitLast(Feeds());
  }
  RemoveSubscription();
}

std::vector<ListenerTopicRef> ListenerImpl::Topics() {
  MutexLock lock(listenerMtx_);
  std::vector<ListenerTopicRef> topics;
  for (const auto& [name, topic] : topicSubscriptions_) topics.push_back(topic);
  return topics;
}

std::vector<TopicFeedRef> ListenerImpl::Feeds() const {
  std::vector<TopicFeedRef> feeds;
  for (const auto& [feed, buffer] : subscrToFeedBufferMap_) feeds.push_back(buffer->feedInfo_);
  return feeds;
}

// The program's callback runs once for each topic, with an empty list for a topic that has no
// partitions yet.
void ListenerImpl::RevokeSubscription() {
  for (const ListenerTopicRef& topic : Topics()) RevokePartitions(topic->feeds_);
}

void ListenerImpl::RemoveSubscription() {
  // Declared before the lock, so that these shares outlive it and clear() doesn't destroy entries
  // under the lock.
  const std::vector<ListenerTopicRef> topics = Topics();
  for (const ListenerTopicRef& topic : topics) RemovePartitions(topic->feeds_);
  MutexLock lock(listenerMtx_);
  GiveTopicsBack();
  for (const ListenerTopicRef& topic : topics) topic->isOnUnknownList_ = false;
  pattern_.reset();
  topicSubscriptions_.clear();
  kind_ = Kind::kNone;
}

int32_t ListenerImpl::Unsubscribe() {
  const SubscriptionTurn turn(this);
  if (turn.err()) return turn.Refuse("Unsubscribe");
  DropSubscription();
  return 0;
}

// ---- Topics

std::vector<std::string_view> ListenerImpl::ValidTopics(
    const std::vector<std::string>& names) const {
  // The views point into the strings of `names`, which must outlive the result. Duplicates stay
  // in; AddTopic merges them.
  std::vector<std::string_view> valid;
  for (const std::string& text : names) {
    const std::string_view name =
        std::string_view(text).substr(GetNormalizedStreamName(text, clusterPath()));
    std::string_view stream, topic;
    if (CheckFullPathIsValid(name, &stream, &topic)) {
      valid.push_back(name);
    } else {
      TRACE(Ondrel, ERROR, "Invalid stream/topic name %s, unable to subscribe", text.c_str());
    }
  }
  return valid;
}

// FirstLook tests the same setting, and the two must agree: topics of the group type are
// registered by AddTopic and asked for by SubscribeInGroup, others are looked up by RefreshTopics.
TopicSubscriptionType ListenerImpl::TypeOfTopics() const {
  return config_.groupId_.empty() ? NONE_LG_TOPIC_SUBSCRIPTION : LG_TOPIC_SUBSCRIPTION;
}

// Returns the new entry, or the existing one.
ListenerTopicRef ListenerImpl::AddTopic(std::string_view name, TopicSubscriptionType type) {
  const auto known = topicSubscriptions_.find(name);
  if (known != topicSubscriptions_.end()) return known->second;
  const auto topic = std::make_shared<ListenerTopicEntry>(name, type);
  // The key is a view of the entry's own name, which lives as long as the value in the same slot.
  // A view of `name` could dangle once the caller's strings are gone.
  topicSubscriptions_.emplace(topic->streamTopicName(), topic);
  if (type == LG_TOPIC_SUBSCRIPTION) AddToGroup(topic);
  return topic;
}

void ListenerImpl::FirstLook() {
  if (config_.groupId_.empty()) {
    RefreshTopics(Which::kAll);
  } else {
    SubscribeInGroup();
  }
}

int32_t ListenerImpl::SubscribeTopics(const std::vector<std::string>& topicFullNames,
                                      std::shared_ptr<ListenerRebalanceCallback> callback) {
  // Held until the return, so that no other change of the subscription slips in while the lock is
  // free between the steps.
  const SubscriptionTurn turn(this);
  if (turn.err()) return turn.Refuse("Subscribe");
  if (const int err = Take(Kind::kTopics, true, std::move(callback))) return err;
  {
    MutexLock lock(listenerMtx_);
    for (const std::string_view name : ValidTopics(topicFullNames)) {
      AddTopic(name, TypeOfTopics());
    }
  }
  FirstLook();
  return 0;
}

int32_t ListenerImpl::SubscribeRegex(std::string_view pattern, std::string_view blacklist,
                                     std::shared_ptr<ListenerRebalanceCallback> callback) {
  // Parsed before anything is touched: a bad pattern gives EINVAL, and the present subscription
  // goes on.
  const auto parsed = std::make_shared<TopicPattern>();
  if (!ParseTopicPattern(pattern, blacklist, clusterPath(), parsed.get())) return EINVAL;
  const SubscriptionTurn turn(this);
  if (turn.err()) return turn.Refuse("subscribe");
  if (const int err = Take(Kind::kPattern, true, std::move(callback))) return err;
  {
    MutexLock lock(listenerMtx_);
    pattern_ = parsed;
    hasMatched_ = false;
  }
  FirstLook();
  return 0;
}

// Topics that don't match any more stay, unless they are deleted.
void ListenerImpl::AddMatchingTopics() {
  std::shared_ptr<const TopicPattern> pattern;
  {
    MutexLock lock(listenerMtx_);
    pattern = pattern_;
  }
  if (!pattern) return;
  std::vector<std::string> names;
  const int err = ListMatchingTopics(this, *pattern, &names);
  MutexLock lock(listenerMtx_);
  for (const std::string& name : names) {
    const size_t numBefore = topicSubscriptions_.size();
    const ListenerTopicRef topic = AddTopic(name, TypeOfTopics());
    // Tells topics that appeared later from those found up to the first complete listing. If that
    // one finds a and b, hasMatched_ is still false, and so is their wasMissing_. When c turns up
    // in a later listing, the size goes from 2 to 3 and c gets true.
    if (topicSubscriptions_.size() > numBefore) topic->wasMissing_ = hasMatched_;
  }
  // Names that were found before an error have been added all the same. A stream that is gone
  // counts as a complete answer; after another error, hasMatched_ keeps its value and a refresh
  // follows soon.
  if (err && !IsStreamGone(err)) {
    RefreshSoon();
  } else {
    hasMatched_ = true;
  }
}

// ---- Partitions

int32_t ListenerImpl::SubscribeFeeds(const TopicFeeds& feeds, AssignMode mode) {
  const SubscriptionTurn turn(this);
  if (turn.err()) return turn.Refuse("subscribe");
  // INCREMENTAL keeps the partitions that are there and adds to them. The callback is null, so the
  // program isn't told about partitions that it has picked itself.
  if (const int err = Take(Kind::kFeeds, mode == REPLACE, nullptr)) return err;
  {
    MutexLock lock(listenerMtx_);
    for (OndrelTopicFeed* const feed : feeds) {
      // Changes the caller's handle in place. This has to come before the check and the lookup,
      // since topicSubscriptions_ is keyed by normalized names.
      feed->Normalize(clusterPath());
      std::string_view stream, topic;
      if (!CheckFullPathIsValid(feed->topicFullName(), &stream, &topic)) {
        TRACE(Ondrel, ERROR, "Invalid stream/topic name %s, unable to subscribe",
              std::string(feed->topicFullName()).c_str());
        continue;
      }
      std::vector<int32_t>& ids =
          AddTopic(feed->topicFullName(), EXPLICIT_FEED_SUBSCRIPTION)->explicitFeeds_;
      const int32_t id = feed->topicFeedID();
      // Partitions 0, 1 and again 0 of one topic leave the ids 0 and 1.
      if (std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(id);
    }
  }
  RefreshTopics(Which::kAll);
  return 0;
}

// kind_ stays kFeeds even when the last partition goes, so topics or a pattern need an Unsubscribe
// first.
int32_t ListenerImpl::UnsubscribeFeeds(const TopicFeeds& feeds) {
  const SubscriptionTurn turn(this);
  if (turn.err()) return turn.err();
  std::vector<TopicFeedRef> gone;
  {
    MutexLock lock(listenerMtx_);
    for (OndrelTopicFeed* const feed : feeds) {
      feed->Normalize(clusterPath());
      const auto it = topicSubscriptions_.find(feed->topicFullName());
      if (it == topicSubscriptions_.end()) continue;
      // A share of its own, since the erase below may drop the map's while feeds_ is still needed.
      // With the ids 3 and 4, giving up 3 keeps the entry; giving up 4 as well removes it.
      const ListenerTopicRef topic = it->second;
      // Without partitions, its stream needn't be asked any more.
      if (std::erase(topic->explicitFeeds_, feed->topicFeedID()) && topic->explicitFeeds_.empty()) {
        topicSubscriptions_.erase(it);
      }
      const auto known = std::find_if(topic->feeds_.begin(), topic->feeds_.end(),
                                      [&](const TopicFeedRef& f) { return f->equals(*feed); });
      if (known == topic->feeds_.end()) continue;
      gone.push_back(std::move(*known));
      topic->feeds_.erase(known);
    }
  }
  if (!gone.empty()) UnsubscribePartitions(gone);
  return 0;
}

// ---- For all kinds of subscription

void ListenerImpl::SubscribePartitions(const ListenerTopicRef& topic, const OndrelStreamRef& stream,
                                       const std::vector<TopicFeedRef>& added) {
  std::vector<FeedBufferRef> buffers;
  for (const TopicFeedRef& feed : added) {
    buffers.push_back(std::make_shared<FeedBuffer>(config_, stream, feed, topic, nullptr));
  }
  // Declared before the lock and so destroyed after it: scanners and what may be the last share of
  // the callback must be released without the lock.
  std::shared_ptr<ListenerRebalanceCallback> callback;
  TopicFeeds all;
  Released released;
  MutexLock lock(listenerMtx_);
  callback = rebalanceCallback_;
  // The callback gets the topic's whole list, unless a group's servers deal the topic out. If
  // partition 2 joins 0 and 1, it gets 0, 1 and 2, but in a group just 2. topic->feeds_ must
  // already hold the added partitions, or this list would lack them.
  const bool isAll = callback && topic->type() != LG_TOPIC_SUBSCRIPTION;
  for (const FeedBufferRef& buffer : buffers) {
    TRACE(Ondrel, DEBUG, "Subscribing %s to topic %s partition %d", listenerId_.c_str(),
          topic->streamTopicName().c_str(), buffer->feedInfo_->topicFeedID());
    subscrToFeedBufferMap_.emplace(buffer->feedInfo_.get(), buffer);
    feedsByPrefix_.emplace(buffer->seqPrefix_, buffer.get());
    GoOnAfterCommit(buffer.get());
  }
  if (callback) {
    for (const TopicFeedRef& feed : isAll ? topic->feeds_ : added) {
      all.push_back(feed.get());
      FeedBuffer* const buffer = FindFeed(*feed);
      if (!buffer) continue;
      DisablePolling(buffer, &released);
      // Lets Resume start the partition even within the callback. Otherwise polls get nothing from
      // it until the callback has returned, which leaves time for a seek.
      buffer->paused_ = true;
    }
    lock.Unlock();
    callback->DoPartitionAssignCallback(all);
    lock.Lock();
  }
  // A seek may have replaced buffers during the callback.
  for (const TopicFeedRef& feed : isAll ? topic->feeds_ : added) {
    if (FeedBuffer* const buffer = FindFeed(*feed)) EnablePolling(buffer);
  }
}

// The same order as in DropSubscription, for some partitions: the callback can still commit, the
// last commit comes after it, and then the buffers go.
void ListenerImpl::UnsubscribePartitions(const std::vector<TopicFeedRef>& feeds) {
  RevokePartitions(feeds);
  {
    MutexLock lock(listenerMtx_);
    CommitLast(feeds);
  }
  RemovePartitions(feeds);
}

// The buffers stay in the map, so that calls from the callback still find them. RemovePartitions
// takes them out later.
void ListenerImpl::RevokePartitions(const std::vector<TopicFeedRef>& feeds) {
  std::shared_ptr<ListenerRebalanceCallback> callback;
  Released released;
  {
    MutexLock lock(listenerMtx_);
    // Polls get nothing more from them, so that the callback can commit what was read.
    for (const TopicFeedRef& feed : feeds) {
      if (FeedBuffer* const buffer = FindFeed(*feed)) DisablePolling(buffer, &released);
    }
    callback = rebalanceCallback_;
  }
  if (!callback) return;
  TopicFeeds all;
  for (const TopicFeedRef& feed : feeds) all.push_back(feed.get());
  callback->DoPartitionRevokeCallback(all);
}

// Called when another buffer takes the partition's place, or none.
void ListenerImpl::Forget(FeedBuffer* feed) {
  // endMarks_ and feedsByPrefix_ hold bare pointers, which mustn't outlast the buffer.
  if (feed->endMarkLink_.linked()) endMarks_.Remove(feed);
  const auto [first, last] = feedsByPrefix_.equal_range(feed->seqPrefix_);
  // Erasing by key would also take partitions of other streams that share the prefix. The buffer
  // must be in the map, since this form of erase needs an existing entry.
  feedsByPrefix_.erase(
      std::find_if(first, last, [&](const auto& entry) { return entry.second == feed; }));
}

void ListenerImpl::RemovePartitions(const std::vector<TopicFeedRef>& feeds) {
  Released released;
  std::vector<FeedBufferRef> gone;  // released after the lock
  MutexLock lock(listenerMtx_);
  for (const TopicFeedRef& feed : feeds) {
    const auto it = subscrToFeedBufferMap_.find(feed.get());
    if (it == subscrToFeedBufferMap_.end()) continue;
    FeedBuffer* const buffer = it->second.get();
    TRACE(Ondrel, DEBUG, "Unsubscribing %s from topic %s partition %d", listenerId_.c_str(),
          buffer->parentTopic_->streamTopicName().c_str(), feed->topicFeedID());
    DisablePolling(buffer, &released);  // the callback may have resumed it
    Forget(buffer);
    // Moved out before the erase: the key is a bare pointer to the handle that the buffer keeps
    // alive, and it has to be valid while the map erases the entry.
    gone.push_back(std::move(it->second));
    subscrToFeedBufferMap_.erase(it);
  }
}

// ---- Pauses

void ListenerImpl::EnablePolling(FeedBuffer* feed) {
  feed->paused_ = false;
  // Activates just on a change from off to on, so a second call doesn't start the partition again.
  if (!std::exchange(feed->pollingEnabled_, true)) ActivateAsNews(feed);
}

// Callers declare `released` before their lock, so that the scanners go after it. paused_ is left
// to them, since pauses and revocations both come through here.
void ListenerImpl::DisablePolling(FeedBuffer* feed, Released* released) {
  if (std::exchange(feed->pollingEnabled_, false)) DropRows(feed, released);
}

int32_t ListenerImpl::Pause(const TopicFeeds& feeds) {
  Released released;
  MutexLock lock(listenerMtx_);
  for (OndrelTopicFeed* const feed : feeds) {
    feed->Normalize(clusterPath());
    FeedBuffer* const buffer = FindFeed(*feed);
    if (!buffer) continue;
    DisablePolling(buffer, &released);
    buffer->paused_ = true;
  }
  return 0;
}

int32_t ListenerImpl::Resume(const TopicFeeds& feeds) {
  MutexLock lock(listenerMtx_);
  for (OndrelTopicFeed* const feed : feeds) {
    feed->Normalize(clusterPath());
    FeedBuffer* const buffer = FindFeed(*feed);
    // Partitions that are about to go aren't paused.
    if (buffer && buffer->paused_) EnablePolling(buffer);
  }
  return 0;
}

// Adds to the list without clearing it, unlike GetAssignmentList.
int32_t ListenerImpl::Paused(std::vector<TopicFeedRef>* feeds) {
  MutexLock lock(listenerMtx_);
  if (closing_) {
    TRACE(Ondrel, ERROR, "Paused failed as ListenerImpl is marked for close");
    return EINVAL;
  }
  for (const auto& [feed, buffer] : subscrToFeedBufferMap_) {
    if (buffer->paused_) feeds->push_back(buffer->feedInfo_);
  }
  return 0;
}

}  // namespace vexa::fs
