/*
 * Opens and closes a consumer, hands out the turns for changes of its subscription, and answers
 * questions about what it reads. A new consumer holds a share of itself, which Close gives up
 * before it passes the slow part of the work to Shut on a background thread. closing_ is set first
 * and refuses new changes; closed_ is set at the end, once partitions, commits and group are dealt
 * with. A turn works like a second lock, made of inTurn_, turnOwner_ and turnCv_, that can be held
 * while listenerMtx_ is free.
 */
#include "fs/client/ondrel/cc/listener/listener.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/ondrel/cc/listener/fetcher.h"
#include "fs/client/ondrel/cc/listener/turn.h"
#include "fs/common/clock.h"
#include "fs/common/guid.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

static std::string NewListenerId() {
  char text[37];
  GenerateGuidAsString(text);
  return text;
}

ListenerImpl::ListenerImpl(const Args& args)
    : OndrelClient(kConsumer, args.config),
      autoCommitCb_(args.autoCommitCb),
      owner_(args.owner),
      listenerId_(NewListenerId()) {}

// Defined here, where fetcher.h is included: the unique_ptrs in msgFetcherMap_ need the complete
// type to delete a fetcher.
ListenerImpl::~ListenerImpl() = default;

ListenerImpl* ListenerImpl::GetListener(const Args& args) {
  std::shared_ptr<ListenerImpl> listener(new ListenerImpl(args));
  if (const int err = listener->Connect(args.userInfo, args.creds)) {
    TRACE(Ondrel, ERROR, "ListenerImpl ctor returned %d", err);
    return nullptr;
  }
  {
    MutexLock lock(listener->listenerMtx_);
    TRACE(Ondrel, DEBUG, "Set the listener id to %s (client id %s)", listener->listenerId_.c_str(),
          listener->config_.clientId().c_str());
  }
  listener->changesOverInPoll_ = !listener->GetDefaultVexClient().asyncSubscriptionCallbackEnabled;
  // From here on the object keeps itself alive, so the bare pointer that the caller gets is valid
  // until Close. After a failed Connect this isn't reached, and the local share destroys it.
  listener->self_ = listener;
  listener->ScheduleRefresher();
  if (listener->config_.autoCommitEnabled_) listener->ScheduleAutoCommit();
  return listener.get();
}

// ---- Closing

int32_t ListenerImpl::Close(int64_t timeoutMs) {
  // A negative time counts as 0. A huge one is cut to kForEver, since INT64_MAX added to the clock
  // would overflow.
  const int64_t deadlineMs =
      clk::MonoMs() + std::clamp<int64_t>(timeoutMs, 0, SubscriptionTurn::kForEver);
  std::shared_ptr<ListenerImpl> last;  // released after the lock
  MutexLock lock(listenerMtx_);
  // A call from a callback that runs within a turn. It is refused before closing_ is set, so the
  // consumer stays open.
  if (inTurn_ && turnOwner_ == std::this_thread::get_id()) return EDEADLK;
  if (std::exchange(closing_, true)) return 0;
  last = std::move(self_);
  listenerFetchDataCv_.NotifyAll();
  turnCv_.NotifyAll();
  // In the callback of a commit, it would wait for itself.
  const bool isToWait = commitCallbackOwner_ != std::this_thread::get_id();
  lock.Unlock();
  const bool isRevoked = isToWait && RevokeToClose(deadlineMs);
  InvalidateMagic();  // not earlier: the callback may commit
  // Servers may take longer than this call.
  AsyncTaskExecutor::Run([listener = last, isRevoked] { listener->Shut(isRevoked); });
  lock.Lock();
  // Ends when Shut has set closed_ or the time is up. The end of Shut's turn signals turnCv_.
  while (isToWait && !closed_ && turnCv_.WaitUntil(listenerMtx_, deadlineMs)) {
  }
  return 0;
}

// Runs on the program's own thread, like other changes of its subscription, as callbacks may need
// locks that this thread has. False when another thread has the turn for too long.
bool ListenerImpl::RevokeToClose(int64_t untilMs) {
  const SubscriptionTurn turn(this, SubscriptionTurn::kToClose, untilMs);
  if (turn.err()) return false;
  RevokeSubscription();
  return true;
}

void ListenerImpl::Shut(bool isRevoked) {
  {
    // Declared first and so destroyed last: the lock is released, then the callbacks go, and then
    // the turn's end wakes Close, which finds closed_ set.
    const SubscriptionTurn turn(this, SubscriptionTurn::kToClose);
    if (!isRevoked) RevokeSubscription();
    EndCommits();
    LeaveGroup();
    std::shared_ptr<ListenerRebalanceCallback> callback;  // these are released after the lock
    TopicWatchRef listWatch, patternWatch;
    std::shared_ptr<OndrelJoinCallback> joinCallback;
    MutexLock lock(listenerMtx_);
    callback.swap(rebalanceCallback_);
    listWatch.swap(listWatch_);
    patternWatch.swap(patternWatch_);
    joinCallback.swap(joinCallback_);
    feedWithErrorList_.clear();
    closed_ = true;
    TRACE(Ondrel, INFO, "Closed ListenerImpl %s", listenerId_.c_str());
  }
  // Comes after the turn, so that Close doesn't wait for it.
  CloseClient();
}

// ---- Turns

ListenerImpl::SubscriptionTurn::SubscriptionTurn(ListenerImpl* listener, Why why, int64_t untilMs)
    : listener_(listener->shared_from_this()) {
  MutexLock lock(listener_->listenerMtx_);
  // This thread already has the turn, as in a rebalance callback, and would wait for itself.
  if (listener_->inTurn_ && listener_->turnOwner_ == std::this_thread::get_id()) {
    err_ = EDEADLK;
    return;
  }
  const bool isToClose = why == kToClose;
  // Once the consumer is closing, ordinary changes stop waiting and get EINVAL below, while a turn
  // to close waits on. After a wake-up the condition is tested again, as another thread may have
  // been faster.
  while (listener_->inTurn_ && (isToClose || !listener_->closing_)) {
    if (listener_->turnCv_.WaitUntil(listener_->listenerMtx_, untilMs)) continue;
    err_ = EBUSY;
    return;
  }
  if (listener_->closing_ && !isToClose) {
    err_ = EINVAL;
    return;
  }
  listener_->inTurn_ = true;
  listener_->turnOwner_ = std::this_thread::get_id();
}

ListenerImpl::SubscriptionTurn::~SubscriptionTurn() {
  // A refused turn was not taken, and ending it would end another thread's.
  if (err_) return;
  MutexLock lock(listener_->listenerMtx_);
  listener_->inTurn_ = false;
  listener_->turnOwner_ = {};
  listener_->turnCv_.NotifyAll();
  // A poll may be waiting to change over to new assignments, which needs the turn that is now
  // free.
  if (listener_->hasAssignments_) listener_->listenerFetchDataCv_.NotifyAll();
}

int ListenerImpl::SubscriptionTurn::Refuse(const char* call) const {
  if (err_ == EINVAL) {
    TRACE(Ondrel, ERROR, "%s failed as ListenerImpl is marked for close", call);
  }
  return err_;
}

// ---- What it reads

FeedBuffer* ListenerImpl::FindFeed(const OndrelTopicFeed& feed) const {
  // Compares partitions, not pointers, so another handle of the same partition will do, if its
  // name is normalized. The result may be used while the lock is held; a seek or a removal can
  // replace the buffer afterwards.
  const auto it = subscrToFeedBufferMap_.find(&feed);
  return it == subscrToFeedBufferMap_.end() ? nullptr : it->second.get();
}

int32_t ListenerImpl::UniqIfReading(const OndrelTopicFeed& feed) {
  MutexLock lock(listenerMtx_);
  const FeedBuffer* const buffer = FindFeed(feed);
  return buffer ? buffer->topicUniq_ : 0;
}

int32_t ListenerImpl::GetSubscriptionList(std::vector<std::string>* topicFullNames) {
  topicFullNames->clear();
  MutexLock lock(listenerMtx_);
  if (closing_) {
    TRACE(Ondrel, ERROR, "GetSubscriptionList failed as ListenerImpl is marked for close");
    return EINVAL;
  }
  if (kind_ != Kind::kTopics && kind_ != Kind::kPattern) {
    TRACE(Ondrel, ERROR,
          "GetSubscriptionList failed as Listener does not have topic or regex subscription");
    return EINVAL;
  }
  for (const auto& [name, topic] : topicSubscriptions_) topicFullNames->emplace_back(name);
  return 0;
}

int32_t ListenerImpl::GetAssignmentList(std::vector<TopicFeedRef>* feeds) {
  feeds->clear();
  MutexLock lock(listenerMtx_);
  // Revoke callbacks during a close may still ask.
  if (closed_ || (closing_ && turnOwner_ != std::this_thread::get_id())) {
    TRACE(Ondrel, ERROR, "GetAssignmentList failed as ListenerImpl is marked for close");
    return EINVAL;
  }
  *feeds = Feeds();
  return 0;
}

bool ListenerImpl::ExtractClientIdFromListener(std::string_view listener,
                                               std::string_view* clientId) {
  const size_t colon = listener.rfind(':');
  // The last colon counts: "a:b:c" gives "c", and "a:" gives an empty id. ":c" and "c" are
  // refused. The result is a view into `listener`.
  if (colon == 0 || colon == std::string_view::npos) return false;
  *clientId = listener.substr(colon + 1);
  return true;
}

}  // namespace vexa::fs
