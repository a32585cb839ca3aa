// Topics that a group shares: the meta servers deal their partitions out. See groupstream.h.
//
// When there is something to settle with a stream's server, one thread does it, and never waits for
// the program. Changing over to an assignment runs the program's callbacks: the next poll does that
// or, with asyncSubscriptionCallbackEnabled, that same thread.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/ondrel/cc/listener/cursor.h"
#include "fs/client/ondrel/cc/listener/groupstream.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/turn.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

TopicAssignment::TopicAssignment(OndrelStreamRef from, const TopicSubscription& told)
    : stream(std::move(from)), err(static_cast<int>(told.error())), isNew(told.newtopic()) {
  if (err) return;
  const std::set<int32_t> ids(told.feedids().begin(), told.feedids().end());
  const int32_t most = OndrelInternalDefaults::default_instance().maxfeedspertopic();
  if (!ids.empty() && (*ids.begin() < 0 || *ids.rbegin() > most)) {
    err = EPROTO;
    return;
  }
  meta.set_topicuniq(told.topicuniq());
  meta.set_updateseq(told.assignseqnum());
  for (const int32_t id : ids) meta.add_feedids(id);
  if (told.has_tag()) *meta.mutable_tag() = told.tag();
}

void GroupTopic::Assign(std::shared_ptr<TopicAssignment> assignment) {
  TRACE(Ondrel, DEBUG, "Server assignSeqNum %ld, nFeeds %d", assignment->meta.updateseq(),
        assignment->meta.feedids_size());
  lastNumber = assignment->number();
  assignment->mayHaveLapsed |= next && next->mayHaveLapsed;
  next = std::move(assignment);
}

// ---- What the program wants

void ListenerImpl::AddToGroup(const ListenerTopicRef& topic) {
  GroupStreamRef& stream = groupStreams_[std::string(topic->streamName())];
  if (!stream) stream = std::make_shared<GroupStream>(topic->streamName());
  stream->topics.emplace(topic->topicName(), GroupTopic{.topic = topic});
}

void ListenerImpl::SubscribeInGroup() {
  AddMatchingTopics();
  MutexLock lock(listenerMtx_);
  refreshedMs_ = clk::MonoMs();
  firstPollPending_ = true;
  if (!changesOverInPoll_) AskFirst();
}

// True when the poll has to wait for the subscription: see AwaitsGroup.
bool ListenerImpl::BeginGroupPoll(uint64_t timeoutMs) {
  if (!std::exchange(firstPollPending_, false)) return false;
  if (changesOverInPoll_) AskFirst();
  return timeoutMs == 0 || changesOverInPoll_;
}

bool ListenerImpl::AwaitsGroup() const {
  if (inTurn_ && turnOwner_ == std::this_thread::get_id()) return false;
  return hasAssignments_ ||
         std::any_of(groupStreams_.begin(), groupStreams_.end(), [](const auto& entry) {
           return entry.second->numTried != entry.second->numWanted;
         });
}

void ListenerImpl::AskFirst() {
  for (const auto& [name, stream] : groupStreams_) {
    ++stream->numWanted;
    SettleSoon(stream.get());
  }
}

// Called when a topic exists that was missing.
void ListenerImpl::AskAgain(const ListenerTopicRef& topic) {
  MutexLock lock(listenerMtx_);
  // Without a turn, it may have been found or given up meanwhile.
  if (!topic->isOnUnknownList_) return;
  GroupStream* const stream = groupStreams_.find(topic->streamName())->second.get();
  stream->topics.at(topic->topicName()).mustAskAgain = true;
  SettleSoon(stream);
}

void ListenerImpl::AskForAll() {
  for (const auto& [name, stream] : groupStreams_) {
    stream->wantsAll = true;
    SettleSoon(stream.get());
  }
}

void ListenerImpl::GiveTopicsBack() {
  for (const auto& [name, stream] : groupStreams_) {
    for (const auto& [topicName, topic] : stream->topics) {
      if (topic.isAsked) stream->left.emplace(topicName);
    }
    stream->topics.clear();
    SettleSoon(stream.get());
  }
}

// If a server can't be told in time, it takes the consumer for dead after a while.
void ListenerImpl::LeaveGroup() {
  constexpr int64_t kLongestMs = 5000;  // no new try begins after that
  const auto isBusy = [](const auto& entry) { return entry.second->isBusy; };
  const int64_t deadlineMs = clk::MonoMs() + kLongestMs;
  for (int64_t pauseMs = 100;; pauseMs *= 2) {
    MutexLock lock(listenerMtx_);
    GiveTopicsBack();
    while (std::any_of(groupStreams_.begin(), groupStreams_.end(), isBusy)) {
      turnCv_.Wait(listenerMtx_);
    }
    if (groupStreams_.empty() || clk::MonoMs() + pauseMs > deadlineMs) return;
    lock.Unlock();
    clk::SleepMs(pauseMs);
  }
}

// ---- Settling things with the meta servers

void ListenerImpl::SettleSoon(GroupStream* stream) {
  stream->hasNews = true;
  if ((stream->isPaused && !closing_) || std::exchange(stream->isBusy, true)) return;
  WorkerPool::Run(
      [self = shared_from_this(), shared = stream->shared_from_this()] { self->Settle(shared); });
}

void ListenerImpl::Settle(const GroupStreamRef& stream) {
  constexpr int64_t kPauseMs = 1000;
  constexpr int (ListenerImpl::* kSteps[])(GroupStream*) = {
      &ListenerImpl::TellWhatWasLeft,    &ListenerImpl::AskForTopics, &ListenerImpl::UpdateTarget,
      &ListenerImpl::PrepareAssignments, &ListenerImpl::ChangeOver,   &ListenerImpl::Acknowledge};
  int err = 0;
  MutexLock lock(listenerMtx_);
  while (stream->hasNews && err == 0) {
    stream->hasNews = false;
    const uint32_t tries = stream->numWanted;
    lock.Unlock();
    for (const auto step : kSteps) {
      if (const int stepErr = (this->*step)(stream.get())) err = stepErr;
    }
    lock.Lock();
    stream->numTried = tries;
    listenerFetchDataCv_.NotifyAll();
  }
  stream->isBusy = false;
  if (stream->topics.empty() && stream->left.empty()) {
    // A heartbeat's news may have brought this here late, when another entry has the name.
    const auto current = groupStreams_.find(stream->name);
    if (current != groupStreams_.end() && current->second == stream) groupStreams_.erase(current);
  } else if (err && !closing_) {
    stream->isPaused = true;
    WorkerPool::RunAfter(kPauseMs, [weak = weak_from_this(), stream] {
      const auto self = weak.lock();
      if (!self) return;
      MutexLock again(self->listenerMtx_);
      stream->isPaused = false;
      if (!self->closing_) self->SettleSoon(stream.get());
    });
  }
  turnCv_.NotifyAll();
  listenerFetchDataCv_.NotifyAll();
}

int ListenerImpl::OpenGroupStream(const GroupStream& stream, OndrelStreamRef* open) {
  int cause = 0;
  return OpenStreamAndCache(stream.name, open, &cause) ? cause : 0;
}

int ListenerImpl::TellWhatWasLeft(GroupStream* stream) {
  SubscriptionRequest request;
  {
    MutexLock lock(listenerMtx_);
    while (!stream->left.empty() && HasLastCommits(*stream)) commitCv_.Wait(listenerMtx_);
    if (stream->left.empty()) return 0;
    Introduce(&request);
    for (const std::string& topic : stream->left) {
      TRACE(Ondrel, DEBUG, "sending unsubscription request for topic %s", topic.c_str());
      request.add_unsubscriptiontopics(topic);
    }
  }
  request.set_fulldiscovery(false);
  OndrelStreamRef open;
  SubscriptionResponse reply;
  int err = OpenGroupStream(*stream, &open);
  if (err == 0) err = OndrelSubscriptionRequest(*this, open, &request, &reply);
  // If the stream is gone or refused, there is nothing to take back.
  if (err && !IsStreamGone(err) && !LacksRight(err)) return err;
  MutexLock lock(listenerMtx_);
  for (const std::string& topic : request.unsubscriptiontopics()) stream->left.erase(topic);
  return 0;
}

int ListenerImpl::AskForTopics(GroupStream* stream) {
  SubscriptionRequest request;
  std::map<std::string_view, ListenerTopicRef> asked;
  {
    MutexLock lock(listenerMtx_);
    // A consumer that doesn't poll would only keep partitions from others.
    if (closing_ || (firstPollPending_ && changesOverInPoll_)) return 0;
    const bool isAll = std::exchange(stream->wantsAll, false);
    for (auto& [name, topic] : stream->topics) {
      const bool mustAskAgain = std::exchange(topic.mustAskAgain, false);
      if (std::exchange(topic.isAsked, true) && !mustAskAgain && !isAll) continue;
      TRACE(Ondrel, DEBUG, "sending subscription request for topic %s",
            topic.topic->streamTopicName().c_str());
      request.add_subscriptiontopics(name.data(), name.size());
      asked.emplace(name, topic.topic);
      stream->left.erase(std::string(name));
    }
    if (asked.empty()) return 0;
    Introduce(&request);
    request.set_fulldiscovery(isAll);
    ++stream->asks;
  }
  OndrelStreamRef open;
  SubscriptionResponse reply;
  int err = OpenGroupStream(*stream, &open);
  if (err == 0) err = OndrelSubscriptionRequest(*this, open, &request, &reply);
  const bool isGone = !open && IsStreamGone(err);

  MutexLock lock(listenerMtx_);
  ++stream->asks;
  // On other errors the consumer keeps its partitions.
  if (err && !isGone && !LacksRight(err)) {
    TRACE(Ondrel, DEBUG, "Got a %d error from server, calling full rediscovery for  stream %s", err,
          stream->name.c_str());
    stream->wantsAll = true;
    return err;
  }
  if (!open) stream->target = nullptr;  // heartbeats for it would be useless
  stream->stream = open;
  stream->isMoved = err == 0 && (stream->isMoved || request.fulldiscovery() || !stream->target);
  // Leaves out topics that the program has given up since, even if it has subscribed to them again.
  const auto assign = [&](const ListenerTopicRef& topic, const auto& told) {
    const auto it = stream->topics.find(topic->topicName());
    if (it != stream->topics.end() && it->second.topic == topic) {
      auto next = std::make_shared<TopicAssignment>(open, told);
      next->mayHaveLapsed = request.fulldiscovery();
      it->second.Assign(std::move(next));
    }
  };
  if (err) {
    for (const auto& [name, topic] : asked) assign(topic, err);
  }
  for (const TopicSubscription& told : reply.subscriptions()) {
    const auto topic = asked.find(told.topic());
    if (topic != asked.end()) {
      assign(topic->second, told);
    } else {
      TRACE(Ondrel, ERROR, "Server sent an unknown topic %s", told.topic().c_str());
    }
  }
  return 0;
}

void ListenerImpl::Introduce(SubscriptionRequest* request) const {
  request->set_listenerid(listenerId_);
  request->set_listenergrpid(config_.groupId_);
  request->set_clientid(config_.clientId());
  request->set_clientpid(getpid());
}

// Looks the server for heartbeats up again when it may be another one.
int ListenerImpl::UpdateTarget(GroupStream* stream) {
  {
    MutexLock lock(listenerMtx_);
    if (!stream->isMoved) return 0;
  }
  MetaServer server;
  if (const int err = FindMetaServer(*this, stream->name, &server)) return err;
  MutexLock lock(listenerMtx_);
  stream->isMoved = false;
  stream->tablet = server.tablet;
  const auto isIt = [&](const HeartbeatTargetRef& target) {
    return target && target->server.binding == server.binding &&
           target->server.vexclient == server.vexclient;
  };
  if (isIt(stream->target)) return 0;
  const auto known = std::find_if(groupStreams_.begin(), groupStreams_.end(),
                                  [&](const auto& entry) { return isIt(entry.second->target); });
  if (known != groupStreams_.end()) {
    stream->target = known->second->target;
  } else {
    TRACE(Ondrel, INFO, "Created heartbeat WI for server %p", server.binding);
    stream->target =
        std::make_shared<HeartbeatTarget>(HeartbeatTarget{server, stream->stream->user_});
  }
  BeatSoon();
  return 0;
}

int ListenerImpl::Acknowledge(GroupStream* stream) {
  SubscriptionUpdateAck ack;
  {
    MutexLock lock(listenerMtx_);
    while (HasLastCommits(*stream)) commitCv_.Wait(listenerMtx_);
    ack.set_listenerid(listenerId_);
    for (auto& [name, topic] : stream->topics) {
      if (!std::exchange(topic.owesAck, false)) continue;
      TopicSubscription& one = *ack.add_topicacks();
      one.set_topic(name.data(), name.size());
      one.set_assignseqnum(topic.topic->updateSeqNum_);
    }
  }
  if (ack.topicacks().empty()) return 0;
  ack.set_listenergrpid(config_.groupId_);
  OndrelStreamRef open;
  int err = OpenGroupStream(*stream, &open);
  if (IsStreamGone(err) || LacksRight(err)) return 0;  // nobody needs the acknowledgement
  if (err == 0) err = OndrelSubscriptionAck(*this, open, &ack);
  if (err == 0) return 0;
  MutexLock lock(listenerMtx_);
  stream->wantsAll |= err == ENOENT;  // the server doesn't know this consumer
  for (const TopicSubscription& one : ack.topicacks()) {
    const auto topic = stream->topics.find(one.topic());
    if (topic != stream->topics.end()) topic->second.owesAck = true;
  }
  return err;
}

// ---- Changing over to an assignment

// Finds out where their partitions begin: with "latest", those without a commit at their present
// end. Those that the consumer already has go on, unless another member has committed meanwhile.
int ListenerImpl::PrepareAssignments(GroupStream* stream) {
  struct Topic {
    ListenerTopicRef entry;
    std::shared_ptr<TopicAssignment> next;
    int64_t formerSeqNum;
    bool wantsCount = false;
  };
  struct Feed {
    size_t topic;
    int index;
    TopicFeedRef kept = {};  // null: look up the partition's end
    int64_t seq = 0;
    bool isTaken = false;
  };
  const bool isLatest = config_.autoOffsetReset_ == RESET_LATEST_OFFSET;
  std::vector<Topic> topics;
  std::vector<Feed> feeds;
  {
    MutexLock lock(listenerMtx_);
    for (const auto& [name, topic] : stream->topics) {
      if (!topic.next || topic.next->isReady) continue;
      topics.push_back({topic.topic, topic.next, topic.topic->updateSeqNum_});
      const ListenerTopicEntry& entry = *topic.topic;
      const TopicAssignment& next = *topic.next;
      if (next.err || entry.IsOther(next.meta, next.stream->fid())) continue;
      // With automatic commits, each partition that was ever read has a commit. Otherwise,
      // partitions that were added long ago may have been read without one.
      topics.back().wantsCount =
          isLatest && (entry.numFeeds_ == 0 || (next.mayHaveLapsed && !config_.autoCommitEnabled_));
      const bool wantsEnds = isLatest && !next.isNew && !entry.wasMissing_;
      const bool wantsCursors = next.mayHaveLapsed && next.meta.updateseq() != entry.updateSeqNum_;
      for (int i = 0; i < next.meta.feedids_size(); ++i) {
        const int32_t id = next.meta.feedids(i);
        const TopicFeedRef known = entry.Find(id);
        const bool isAdded = entry.numFeeds_ > 0 && id >= entry.numFeeds_;
        if (known && wantsCursors) {
          // Its position takes the place of the end, should nothing be committed.
          int64_t offset = known->maxSeqNumAtCreate();
          if (const FeedBuffer* const feed = FindFeed(*known)) feed->GetNextSeqNum(&offset);
          feeds.push_back({topics.size() - 1, i, known, offset - 1});
        } else if (wantsEnds && !isAdded && (inTurn_ || !known)) {
          // The thread that is changing over may be about to drop it.
          feeds.push_back({topics.size() - 1, i});
        }
      }
    }
  }
  AllAtOnce(&topics, [](Topic& topic) {
    OndrelTopicMetaEntry meta;
    if (!topic.wantsCount) return;
    LookupTopicMetaEntry(*topic.next->stream, topic.entry->topicName(), &meta);
    topic.next->numFeeds = meta.feedids_size();
  });
  AllAtOnce(&feeds, [&](Feed& feed) {
    const Topic& topic = topics[feed.topic];
    const OndrelTopicMetaEntry& meta = topic.next->meta;
    const ActAs user(topic.next->stream->user_);
    if (feed.kept) {
      int64_t offset = 0, seqNum = 0;
      const int err = FetchCursor(*topic.next->stream, *feed.kept, meta.topicuniq(),
                                  config_.groupId_, &offset, nullptr, &seqNum);
      // If this can't be found out, the partition is read from its commit again, too.
      feed.isTaken = err == 0 ? seqNum > topic.formerSeqNum : err != ENOMSG && err != EINVAL;
      return;
    }
    const int err = FindLastSeqNum(topic.next->stream->inode_.get(), topic.entry->topicName(),
                                   meta.feedids(feed.index), meta.topicuniq(), &feed.seq);
    if (err) feed.seq = kUnknownLast;  // looked up again later, so that the others needn't wait
  });
  for (const Feed& feed : feeds) {
    const Topic& topic = topics[feed.topic];
    OndrelTopicMetaEntry& meta = topic.next->meta;
    meta.mutable_perfeedmaxseqnum()->Resize(meta.feedids_size(), -1);
    meta.set_perfeedmaxseqnum(feed.index, feed.seq);
    if (feed.isTaken) topic.next->taken.insert(meta.feedids(feed.index));
  }
  MutexLock lock(listenerMtx_);
  for (const Topic& topic : topics) topic.next->isReady = true;
  hasAssignments_ |= !topics.empty() && changesOverInPoll_;
  return 0;
}

int ListenerImpl::ChangeOver(GroupStream* stream) {
  if (changesOverInPoll_) return 0;
  const SubscriptionTurn turn(this);
  if (turn.err() == 0) ChangeOverTopics(stream);
  return 0;
}

// Doesn't wait when another thread has the turn, which may take long. Polls try again when it has
// ended.
void ListenerImpl::ChangeOverAll() {
  const SubscriptionTurn turn(this, SubscriptionTurn::kToChange, 0);
  if (turn.err()) return;
  std::vector<GroupStreamRef> streams;
  {
    MutexLock lock(listenerMtx_);
    hasAssignments_ = false;
    for (const auto& [name, stream] : groupStreams_) streams.push_back(stream);
  }
  for (const GroupStreamRef& stream : streams) {
    if (!ChangeOverTopics(stream.get())) continue;
    MutexLock lock(listenerMtx_);
    SettleSoon(stream.get());
  }
}

bool ListenerImpl::ChangeOverTopics(GroupStream* stream) {
  std::vector<std::pair<ListenerTopicRef, std::shared_ptr<TopicAssignment>>> ready;
  {
    MutexLock lock(listenerMtx_);
    for (auto& [name, topic] : stream->topics) {
      if (topic.next && topic.next->isReady) {
        ready.emplace_back(topic.topic, std::move(topic.next));
      }
    }
  }
  for (const auto& [topic, next] : ready) {
    ChangeOverTopic(topic, *next);
    MutexLock lock(listenerMtx_);
    stream->topics.at(topic->topicName()).owesAck = true;
  }
  return !ready.empty();
}

void ListenerImpl::ChangeOverTopic(const ListenerTopicRef& topic, const TopicAssignment& next) {
  if (next.err) return TopicFailed(topic, next.err);
  const Fid& fid = next.stream->fid();
  const bool isOther = topic->IsOther(next.meta, fid);
  const auto& ids = next.meta.feedids();
  std::vector<TopicFeedRef> dropped, added;
  bool isChange;
  {
    MutexLock lock(listenerMtx_);
    std::vector<TopicFeedRef>& feeds = topic->feeds_;
    const auto lost = std::stable_partition(feeds.begin(), feeds.end(), [&](const auto& feed) {
      const int32_t id = feed->topicFeedID();
      return !isOther && !next.taken.contains(id) &&
             std::find(ids.begin(), ids.end(), id) != ids.end();
    });
    dropped.assign(lost, feeds.end());
    feeds.erase(lost, feeds.end());
    isChange = !dropped.empty() || feeds.size() != static_cast<size_t>(ids.size());
    TRACE(Ondrel, DEBUG, "%s:Adding %d feeds and removing %zu feeds. newTopic %d. err %d",
          topic->streamTopicName().c_str(), ids.size() - static_cast<int>(feeds.size()),
          dropped.size(), next.isNew, next.err);
  }
  // Commits of the callback still belong to the former assignment.
  if (isChange) UnsubscribePartitions(dropped);
  {
    MutexLock lock(listenerMtx_);
    if (isOther) topic->Reset();
    added = topic->UpdateTopic(next.meta, fid, true);
    if (next.numFeeds > 0) topic->numFeeds_ = next.numFeeds;
    topic->isOnUnknownList_ = false;
    topic->wasMissing_ &= ids.empty();  // others may have to give up its partitions first
  }
  if (isChange) SubscribePartitions(topic, next.stream, added);
}

}  // namespace vexa::fs
