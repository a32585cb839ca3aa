// Each member of a group sends its meta servers a heartbeat every second, or when the last one has
// been answered or has timed out. Heartbeats wait for nothing else, so slow callbacks and polls
// don't cost the membership. The servers decide when they take a member for dead.
#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "fs/client/ondrel/cc/listener/groupstream.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

// Runs one timer per listener and turns each tick into at most one request per meta server.
// Heartbeat gathers the distinct targets under listenerMtx_, rearms the timer through BeatSoon and
// hands each target to the worker pool. There, BeatForTopics or BeatForJoin sends without the lock
// and takes it again to apply the reply. Join and UpdateJoinerTarget provide the target for the
// second kind. Two flags prevent doubling: isBeating_ covers the timer, isBeating in a target
// covers its request under way. The timer holds a weak reference, so it doesn't keep a released
// listener alive.
void ListenerImpl::BeatSoon() {
  constexpr int64_t kIntervalMs = 1000;
  if (std::exchange(isBeating_, true)) return;
  WorkerPool::RunAfter(kIntervalMs, [weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->Heartbeat();
  });
}

void ListenerImpl::Heartbeat() {
  MutexLock lock(listenerMtx_);
  // Cleared first, or the BeatSoon below would take the timer that has just fired for a pending
  // one and the beats would end.
  isBeating_ = false;
  if (closed_) return;
  // Streams may share a target; the set gives it a single beat that covers them all.
  std::set<HeartbeatTargetRef> targets;
  for (const auto& [name, stream] : groupStreams_) {
    if (stream->target) targets.insert(stream->target);
  }
  if (joinerTarget_) targets.insert(joinerTarget_);
  for (const HeartbeatTargetRef& target : targets) {
    // The first call arms the timer and the others find it armed. Without targets nothing rearms
    // it, so whoever adds the first target has to call BeatSoon.
    BeatSoon();
    // The last request to this server is still under way. The target is looked at again on the
    // next tick.
    if (std::exchange(target->isBeating, true)) continue;
    const auto beat =
        target == joinerTarget_ ? &ListenerImpl::BeatForJoin : &ListenerImpl::BeatForTopics;
    // Unlike the timer, a running beat owns the listener and its target, so both outlive a close
    // or a replaced target.
    WorkerPool::Run([self = shared_from_this(), target, beat] { (*self.*beat)(target); });
  }
}

// Blocks for the length of the call, so callers must not hold listenerMtx_. The caller sets the
// type and the member id; the group id is added here.
int ListenerImpl::SendHeartbeat(const HeartbeatTarget& target, HeartbeatRequest* request,
                                HeartbeatResponse* reply) {
  request->set_listenergrpid(config_.groupId_);
  TRACE(Ondrel, DEBUG, "Sending heartbeat to server %p", target.server.binding);
  const ActAs user(target.user);
  const int err = OndrelHeartbeat(target.server, request, reply);
  if (err) {
    TRACE(Ondrel, DEBUG, "Got a heartbeat error %d from server %p", err, target.server.binding);
  }
  return err;
}

static void CountMissed(HeartbeatTarget* target, int err) {
  // Counts failures in a row: one success brings it back to 0.
  target->missed = err ? target->missed + 1 : 0;
}

// Whether to look for the meta server again.
static bool IsLost(const HeartbeatTarget& target, int err) {
  // ENOENT counts at once. Other errors have to exceed the threshold: if it were 3, the fourth
  // failure in a row would be the first to return true.
  return err == ENOENT || target.missed > HeartbeatTarget::kMissedHBThreshold;
}

// ---- For topics that the server deals out

void ListenerImpl::BeatForTopics(const HeartbeatTargetRef& target) {
  constexpr int kTraceEach = 60;
  struct Covered {
    GroupStreamRef stream;
    uint64_t asks;
  };
  std::vector<Covered> covered;
  HeartbeatRequest request;
  HeartbeatResponse reply;
  {
    MutexLock lock(listenerMtx_);
    request.set_listenerid(listenerId_);
    for (const auto& [name, stream] : groupStreams_) {
      // Until the last commits have ended, nobody else may get the partitions.
      const bool isNeeded = !stream->topics.empty() || HasLastCommits(*stream);
      if (stream->target != target || !isNeeded) continue;
      // Remembers how often the stream had asked when the request was built, to recognise a reply
      // that a newer request has overtaken.
      covered.push_back({stream, stream->asks});
      stream->tablet.CopyTo(request.add_streamfids());
    }
  }
  request.set_hbtype(HB_SUBSCRIPTION);
  // With nothing to cover, no request is sent. That counts as a success and resets the missed
  // count.
  const int err = covered.empty() ? 0 : SendHeartbeat(*target, &request, &reply);

  MutexLock lock(listenerMtx_);
  target->isBeating = false;
  CountMissed(target.get(), err);
  if (IsLost(*target, err)) {
    const int over = target->missed - HeartbeatTarget::kMissedHBThreshold;
    // In a long outage this traces the 1st, 61st and 121st failure past the threshold, but each
    // ENOENT.
    if (err == ENOENT || over % kTraceEach == 1) {
      TRACE(Ondrel, ERROR, "Running full rediscovery because server %p sent err %d and missHBs %d",
            target->server.binding, err, target->missed);
    }
    for (const Covered& one : covered) {
      // The missed count isn't reset here, so each further failure marks the streams again until a
      // heartbeat succeeds.
      one.stream->wantsAll = true;
      SettleSoon(one.stream.get());
    }
  }
  // After a failure the reply says nothing. Below the threshold, the next tick is simply another
  // try.
  if (err) return;
  for (const SubscriptionResponse& told : reply.perstreamsubscrresp()) {
    const Fid fid(told.fid());
    const auto one = std::find_if(covered.begin(), covered.end(),
                                  [&](const Covered& c) { return c.stream->tablet == fid; });
    if (one == covered.end()) {
      TRACE(Ondrel, ERROR,
            "Ondrelserver sent subscription updates for an unknown stream. Fid %u.%u.%u", fid.cid,
            fid.cinum, fid.uniq);
    } else if (one->asks == one->stream->asks) {
      // Skipped if the stream has asked again since the request was built: the reply may then
      // describe an older state, and a later heartbeat brings the current one.
      TakeNews(one->stream.get(), told);
    }
  }
}

// Needs listenerMtx_. An error status applies to the whole stream, so its subscriptions are
// ignored and everything is asked for again.
void ListenerImpl::TakeNews(GroupStream* stream, const SubscriptionResponse& told) {
  if (told.status()) {
    TRACE(Ondrel, DEBUG, "Got stream err %d on hb response for stream %s", told.status(),
          stream->name.c_str());
    stream->wantsAll = true;
    return SettleSoon(stream);
  }
  for (const TopicSubscription& one : told.subscriptions()) {
    const auto it = stream->topics.find(one.topic());
    if (it == stream->topics.end() || !it->second.isAsked) continue;
    GroupTopic& topic = it->second;
    auto next = std::make_shared<TopicAssignment>(stream->stream, one);
    // The number is a pair of topic id and update count. If (7, 3) was the last, (7, 4) is new and
    // gets assigned. A repeated (7, 3) is acknowledged again if the topic already stands at (7,
    // 3), and skipped if it is still at (7, 2).
    if (next->number() != topic.lastNumber) {
      topic.Assign(std::move(next));
    } else if (topic.next ||
               topic.lastNumber != std::pair(topic.topic->topicUniq_, topic.topic->updateSeqNum_)) {
      continue;  // the consumer is about to change over
    } else {
      topic.owesAck = true;
    }
    SettleSoon(stream);
  }
}

// ---- For members that share topics out among themselves

void ListenerImpl::Join(const JoinGroupDesc& desc, std::shared_ptr<OndrelJoinCallback> callback,
                        JoinGroupResponse* response) {
  JoinGroupRequest request;
  *request.mutable_joindesc() = desc;
  if (!desc.has_groupid()) request.mutable_joindesc()->set_groupid(config_.groupId_);
  OndrelJoinGroupRequest(*this, &request, response);
  // The caller finds the reason in the response; the listener keeps its former member id and
  // callback.
  if (response->joinstatus() != STATUS_OK) return;
  {
    MutexLock lock(listenerMtx_);
    if (closing_) return;
    listenerId_ = response->memberid();
    joinCallback_.swap(callback);  // the old one is released after the lock
    if (joinerTarget_) return;
  }
  // Called after the lock is released, since it takes the lock itself. On failure the member id
  // and callback stay set, though the caller is told that the join failed.
  if (UpdateJoinerTarget() != 0) response->set_joinstatus(STREAM_UNAVAILABLE);
}

int ListenerImpl::UpdateJoinerTarget() {
  const std::string& name = config_.consumerDefaultStreamName_;
  MetaServer server;
  OndrelStreamRef stream;
  int err = FindMetaServer(*this, name, &server);
  if (err == 0) err = OpenStreamAndCache(name, &stream);
  if (err) return err;
  MutexLock lock(listenerMtx_);
  // Checked under the lock, as another thread may have created the target during the lookups
  // above.
  if (!joinerTarget_) {
    TRACE(Ondrel, INFO, "Created Joiner heartbeat WI for server %p", server.binding);
    joinerTarget_ = std::make_shared<HeartbeatTarget>(HeartbeatTarget{server, stream->user_});
    if (!config_.groupId_.empty()) BeatSoon();
  } else if (joinerTarget_->server.binding != server.binding ||
             joinerTarget_->server.vexclient != server.vexclient) {
    TRACE(Ondrel, INFO, "InitJoinerHBWorkItem: reinit of binding and vexclient");
    // A new object, because a beat may be reading the old one without the lock. The missed count
    // and isBeating carry over, so no second beat starts beside the one that is still running.
    joinerTarget_ = std::make_shared<HeartbeatTarget>(
        HeartbeatTarget{server, stream->user_, joinerTarget_->missed, joinerTarget_->isBeating});
  }
  return 0;
}

static bool HasToRejoin(JoinStatusCode status) {
  return status == ILLEGAL_GENERATION || status == UNKNOWN_MEMBER_ID ||
         status == REBALANCE_IN_PROGRESS;
}

void ListenerImpl::BeatForJoin(const HeartbeatTargetRef& target) {
  HeartbeatRequest request;
  HeartbeatResponse reply;
  {
    MutexLock lock(listenerMtx_);
    request.set_listenerid(listenerId_);
    request.set_groupgenerationid(groupGenerationID_);
  }
  request.set_hbtype(HB_JOIN);
  const int err = SendHeartbeat(*target, &request, &reply);
  JoinGroupInfo& info = *reply.mutable_joininfo();
  // Drops whatever a failed call left in the reply, so that it isn't taken for news.
  if (err) info.Clear();
  // A server that doesn't know the group any more is treated like one that doesn't know the
  // member: the callback is told to rejoin.
  if (err == ENOENT) info.set_joinstatus(UNKNOWN_MEMBER_ID);
  bool isLost;
  {
    MutexLock lock(listenerMtx_);
    CountMissed(target.get(), err);
    isLost = IsLost(*target, err);
  }
  // The result can be ignored: the missed count stays, so the next failure looks again. The target
  // still counts as beating, which keeps the timer from starting another beat meanwhile.
  if (isLost) UpdateJoinerTarget();

  const bool isJoin = info.joinstatus() == LEADER_ELECTED;
  std::shared_ptr<OndrelJoinCallback> callback;
  {
    MutexLock lock(listenerMtx_);
    joinerTarget_->isBeating = false;  // it may have been replaced
    // Only one callback at a time. The server repeats its news at the next heartbeat.
    if (closing_ || isInJoinCallback_ || !(isJoin || HasToRejoin(info.joinstatus()))) return;
    // Stored only together with news that is accepted, since later heartbeats send this generation
    // back.
    if (isJoin) groupGenerationID_ = info.groupgenerationid();
    callback = joinCallback_;
    isInJoinCallback_ = callback != nullptr;
  }
  if (!callback) return;
  if (isJoin) {
    // Runs without the lock, so the callback may call the listener. The local reference keeps it
    // alive even if Join swaps in another.
    callback->OnJoin(info);
  } else {
    callback->OnRejoin(info);
  }
  MutexLock lock(listenerMtx_);
  isInJoinCallback_ = false;
}

}  // namespace vexa::fs
