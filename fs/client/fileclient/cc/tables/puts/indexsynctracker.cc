/*
 * Asks a tablet's server again and again whether the indexes have caught up, using timers and
 * asynchronous requests instead of a waiting thread. CheckTabletSyncState sends a request,
 * Answered judges the reply, and TakeReply chooses between another pause and the end. The thread
 * that sets kBusy owns the members without a lock until it sets kWaiting or kEnded, which is also
 * what Abort waits for. A registry in the client holds the running trackers, so that closing the
 * client can abort them.
 */
#include "fs/client/fileclient/cc/tables/puts/indexsynctracker.h"

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {
namespace {

// While the indexes lag behind, the pauses are 300, 600, 1200, 2400, 4800 and then 5000 ms. After
// a failed request the verdict sets the pause instead.
constexpr int64_t kFirstPauseMs = 300, kLongestPauseMs = 5000;

// The running trackers of a client.
class IndexSyncTrackers final : public ClientExtension {  // VexClient::kIndexSync
 public:
  static IndexSyncTrackers& Of(VexClient& client) {
    ClientExtension* present = client.extension(VexClient::kIndexSync);
    if (!present) {
      present = client.SetExtension(VexClient::kIndexSync, std::make_unique<IndexSyncTrackers>());
    }
    return static_cast<IndexSyncTrackers&>(*present);
  }
  // Aborts from a copy and without the lock, because each tracker's End calls Remove, which takes
  // the lock and changes the set. Once isClosing_ is set, Add refuses new trackers, so the copy
  // misses none.
  ~IndexSyncTrackers() override {
    std::set<std::shared_ptr<TabletSyncStateTracker>> all;
    {
      MutexLock lock(mtx_);
      isClosing_ = true;
      all = trackers_;
    }
    for (const auto& tracker : all) tracker->Abort();
  }

  // False when the client is closing.
  bool Add(std::shared_ptr<TabletSyncStateTracker> tracker) {
    MutexLock lock(mtx_);
    if (!isClosing_) trackers_.insert(std::move(tracker));
    return !isClosing_;
  }
  // Does nothing for a tracker that Add has refused, which also comes here when Start aborts it.
  void Remove(const std::shared_ptr<TabletSyncStateTracker>& tracker) {
    MutexLock lock(mtx_);
    trackers_.erase(tracker);
  }

 private:
  Mutex mtx_;  // innermost
  std::set<std::shared_ptr<TabletSyncStateTracker>> trackers_ VEXA_GUARDED_BY(mtx_);
  bool isClosing_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace

std::shared_ptr<TabletSyncStateTracker> TabletSyncStateTracker::Start(
    Inode* table, ApiCommonIndexSyncStateTracker* parent, const StringRef& startKey,
    const StringRef& endKey, TabletRef tablet, int64_t maxPutTs, TabletTries tries) {
  std::shared_ptr<TabletSyncStateTracker> tracker(new TabletSyncStateTracker(
      table, parent, startKey, endKey, std::move(tablet), maxPutTs, tries));
  // A refused tracker is still returned, but it has already ended with ECANCELED.
  if (IndexSyncTrackers::Of(*table->client()).Add(tracker)) {
    tracker->RunAfter(0);
  } else {
    tracker->Abort();
  }
  return tracker;
}

// The user is taken from the calling thread, since later steps run on other threads.
TabletSyncStateTracker::TabletSyncStateTracker(Inode* table, ApiCommonIndexSyncStateTracker* parent,
                                               const StringRef& startKey, const StringRef& endKey,
                                               TabletRef tablet, int64_t maxPutTs,
                                               TabletTries tries)
    : parent_(parent),
      startKey_(startKey.view()),
      endKey_(endKey.view()),
      tablet_(std::move(tablet)),
      maxPutTs_(maxPutTs),
      user_(ThreadUser()),
      table_(InodeRef::Share(table)),
      tries_(tries),
      waitIntervalMs_(kFirstPauseMs) {}

// ---- Results

bool TabletSyncStateTracker::HasIndexes() const {
  // With a latest put at 1000, a synced time of 999 isn't enough, but 1000 is. Before the first
  // good answer there is no synced time, so the result is false.
  return replicaCaughtUp_ || (minReplTs_ && *minReplTs_ >= maxPutTs_);
}

bool TabletSyncStateTracker::IsDone() {
  MutexLock lock(mtx_);
  // May be true shortly before the tracker has ended, because TakeReply stores the answer before
  // End runs.
  return HasIndexes();
}

bool TabletSyncStateTracker::IsAborted() {
  MutexLock lock(mtx_);
  // Also true after a failed request or when the keys were passed to the parent, not only after
  // Abort.
  return state_ == kEnded && !HasIndexes();
}

int TabletSyncStateTracker::err() {
  MutexLock lock(mtx_);
  return err_;
}

int64_t TabletSyncStateTracker::EstimatedWaitMs() {
  MutexLock lock(mtx_);
  if (HasIndexes()) return 0;
  // With a latest put at 10000, a synced time of 9900 and an interval of 600, this gives the lag
  // of 100. A synced time of 2000 leaves a lag of 8000, so it gives 300, half the interval. The
  // interval was doubled when the current pause began, so half of it is that pause until the cap
  // is reached.
  const int64_t lagMs = std::max<int64_t>(maxPutTs_, 0) - minReplTs_.value_or(0);
  return lagMs > waitIntervalMs_ ? waitIntervalMs_ / 2 : lagMs;
}

// ---- Asking

void TabletSyncStateTracker::RunAfter(int64_t ms) {
  // A pending timer can't do without step_, so the tracker refers to itself until the callback
  // takes the reference away.
  self_ = shared_from_this();
  step_.cb = [](void* arg, int) {
    // It may have been aborted, and this may be the last reference.
    const auto tracker = std::move(static_cast<TabletSyncStateTracker*>(arg)->self_);
    tracker->CheckTabletSyncState();
  };
  step_.arg = this;
  WorkerPool::RunAfter(ms, &step_);
}

void TabletSyncStateTracker::CheckTabletSyncState() {
  {
    MutexLock lock(mtx_);
    // Abort doesn't cancel the timer, so a tracker that was ended during its pause is found here
    // and left alone.
    if (state_ != kWaiting) return;
    state_ = kBusy;
  }
  const ActAs user(user_);
  // The last answer asked for a lookup, and its pause is over now. The parent is called while the
  // state is kBusy; if it aborted this tracker, it would wait for its own thread.
  if (verdict_.step == TabletStep::kLookUp) {
    parent_->reenqueueKeyRange(this);
    return End();
  }
  // There may be thousands of trackers, so none of them keeps a thread.
  self_ = shared_from_this();
  question_.emplace(table_.get(), tablet_->fid_, startKey_, endKey_);
  const auto answered = [](void* arg, int err) {
    const auto tracker = std::move(static_cast<TabletSyncStateTracker*>(arg)->self_);
    tracker->Answered(err);
  };
  // The answer may arrive on another thread at once, so the members belong to Answered from here
  // on.
  question_->Start(*table_->client(), answered, this);
}

void TabletSyncStateTracker::Answered(int err) {
  // A good answer ends a series of failures, so the next failure is judged as a first one.
  if (!err) tries_ = {};
  verdict_ = JudgeTabletReply(err, table_->client()->mountMode().IsHard(), clk::MonoMs(), &tries_);
  if (verdict_.step == TabletStep::kLookUp) {
    // The entry is dropped before the pause, so lookups don't find the outdated tablet meanwhile.
    Table::Of(*table_).tablets().InvalidateTabletEntry(*tablet_);
  }
  if (const int64_t pauseMs = TakeReply(err)) {
    RunAfter(pauseMs);
  } else {
    End();
  }
}

int64_t TabletSyncStateTracker::TakeReply(int err) {
  int64_t pauseMs = verdict_.delayMs;
  MutexLock lock(mtx_);
  err_ = err;
  if (!err) {
    minReplTs_ = question_->syncedTs;
    replicaCaughtUp_ = question_->hasAll;
    if (!HasIndexes()) {
      pauseMs = waitIntervalMs_;
      waitIntervalMs_ = std::min(2 * waitIntervalMs_, kLongestPauseMs);
    }
  }
  // Returning 0 leaves the state at kBusy, so Abort keeps waiting until End has finished.
  if (shouldAbort_ || pauseMs == 0) return 0;
  state_ = kWaiting;
  cv_.NotifyAll();
  return pauseMs;
}

void TabletSyncStateTracker::End() {
  // Must come first, because the client may close as soon as this isn't busy any more.
  IndexSyncTrackers::Of(*table_->client()).Remove(shared_from_this());
  question_.reset();
  // Remove reaches the client through table_, so this can't come earlier. It comes before kEnded,
  // so that the table is released by the time Abort returns.
  table_.reset();
  MutexLock lock(mtx_);
  // An error of the last request is kept; only an end without error and without indexes counts as
  // cancelled.
  if (!err_ && !HasIndexes()) err_ = ECANCELED;
  state_ = kEnded;
  cv_.NotifyAll();
}

void TabletSyncStateTracker::Abort() {
  MutexLock lock(mtx_);
  // Makes a running request end instead of pausing again. If the tracker is in a pause, this
  // thread takes it over by setting kBusy and ends it here.
  shouldAbort_ = true;
  while (state_ == kBusy) cv_.Wait(mtx_);
  if (state_ == kEnded) return;
  state_ = kBusy;
  // End takes the same mutex, so it must be free by then.
  lock.Unlock();
  End();
}

}  // namespace vexa::fs
