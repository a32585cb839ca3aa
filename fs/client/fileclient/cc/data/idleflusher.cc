/*
 * Sends idle buffers and deferred updates of file times from a periodic thread. Files with buffers
 * are listed in pending_. An update waits in ops_, is found through waiting_, and moves to
 * running_ while it is sent. Due updates go to jobs by container, while a sync or close runs its
 * own at once; both ways lead to Process, which gives up the lock during the request. StopAndFlush
 * drains all of this at the end.
 */
#include "fs/client/fileclient/cc/data/idleflusher.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/times.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

constexpr int64_t kOpDelayMs = 3000;

void IdleFlusherList::StartIdleFlusherThread() {
  client_->threads().StartPeriodic("IdleFlusher", 1, [this] {
    const int64_t now = clk::MonoMs();
    // The setting concerns buffers alone; updates of times are sent in either case.
    if (clientInitParams->idleFlusherEnabled) FlushIdle(now);
    RunDueOps(now);
  });
}

void IdleFlusherList::StopAndFlush() {
  // With the largest time as now, every open buffer counts as idle.
  FlushIdle(std::numeric_limits<int64_t>::max());
  // Nothing else needs to know when they are gone, and this is rare, so it polls.
  while (numBuffers_.load(std::memory_order_acquire) > 0) clk::SleepMs(1);
  // Jobs whose update has already been sent still count themselves off in this object, so they
  // have to end, too.
  MutexLock lock(inodeDeferredOpListLock_);
  while (!ops_.empty()) Process(ops_.begin());
  while (numJobs_ > 0) opDone_.Wait(inodeDeferredOpListLock_);
}

// ---- Buffers

void IdleFlusherList::Append(InodeWrites* writes) {
  MutexLock lock(idleListLock_);
  pending_.PushBack(writes);
}

void IdleFlusherList::Remove(InodeWrites* writes) {
  MutexLock lock(idleListLock_);
  pending_.Remove(writes);
}

void IdleFlusherList::FlushIdle(int64_t nowMs) {
  const int64_t timeoutMs = int64_t{1000} * clientInitParams->idleFlusherTimeout;
  std::vector<InodeRef> idle;
  {
    MutexLock lock(idleListLock_);
    for (InodeWrites* w = pending_.Front(); w; w = pending_.Next(w)) {
      // Zero means that no buffer is open. With a timeout of 5 seconds, a buffer opened at 10,000
      // is sent once the clock shows 15,000.
      const int64_t openedMs = w->openedMs_.load(std::memory_order_relaxed);
      // A listed file has buffers, which keep it alive.
      if (openedMs && nowMs - openedMs >= timeoutMs) idle.push_back(InodeRef::Share(w->inode_));
    }
  }
  // FlushBuffersNoWait takes the file's lock, and writers hold that one when they call Append
  // here. Under idleListLock_ this could deadlock.
  for (const InodeRef& inode : idle) inode->writes().FlushBuffersNoWait();
}

// ---- Updates of times

void IdleFlusherList::EnqueueInodeDeferredOp(Inode* inode, InodeDeferredOpType type,
                                             IdentityRef user) {
  MutexLock lock(inodeDeferredOpListLock_);
  const auto [place, isNew] = waiting_.try_emplace({inode, type});
  // The first request keeps its user and its time. If it came at 1,000 it is due at 4,000, and
  // another at 2,500 doesn't put it off.
  if (!isNew) return;
  // The delay is the same for all and the clock is read under the lock, so the list stays sorted
  // by due time.
  ops_.push_back({InodeRef::Share(inode), type, std::move(user), clk::MonoMs() + kOpDelayMs});
  place->second = std::prev(ops_.end());
}

void IdleFlusherList::Process(OpList::iterator op) {
  // The key goes before the request starts, so a change during the request can queue a new update.
  waiting_.erase({op->inode.get(), op->type});
  running_.splice(running_.end(), ops_, op);
  inodeDeferredOpListLock_.Unlock();
  {
    const ActAs user(op->user);
    if (op->type == SETMTIME) {
      SetMtime(*client_, op->inode.get());
    } else {
      SetAtime(*client_, op->inode.get());
    }
  }
  OpList done;  // released without the lock, as it may have the file's last reference
  inodeDeferredOpListLock_.Lock();
  done.splice(done.end(), running_, op);
  opDone_.WakeAll();
  inodeDeferredOpListLock_.Unlock();
  done.clear();
  inodeDeferredOpListLock_.Lock();
}

void IdleFlusherList::RunInodeDeferredOp(Inode* inode, InodeDeferredOpType type) {
  MutexLock lock(inodeDeferredOpListLock_);
  const auto waiting = waiting_.find({inode, type});
  // Process returns with the lock held. The loop then covers an update that another thread is
  // sending.
  if (waiting != waiting_.end()) Process(waiting->second);
  while (IsRunning(inode, type)) opDone_.Wait(inodeDeferredOpListLock_);
}

bool IdleFlusherList::HasInodeDeferredOp(Inode* inode, InodeDeferredOpType type) {
  MutexLock lock(inodeDeferredOpListLock_);
  return waiting_.contains({inode, type}) || IsRunning(inode, type);
}

bool IdleFlusherList::IsRunning(const Inode* inode, InodeDeferredOpType type) {
  return std::any_of(running_.begin(), running_.end(), [&](const InodeDeferredOp& op) {
    return op.inode.get() == inode && op.type == type;
  });
}

void IdleFlusherList::RunDueOps(int64_t nowMs) {
  static auto& lanes = *new ContainerLanes(1);
  std::vector<std::pair<uint32_t, OpKey>> due;  // with their containers
  {
    MutexLock lock(inodeDeferredOpListLock_);
    for (InodeDeferredOp& op : ops_) {
      // The list is sorted, so the rest is due later.
      if (op.dueMs > nowMs) break;
      // An update stays listed until its job starts, which may take longer than one round. The
      // flag prevents a second job.
      if (std::exchange(op.hasJob, true)) continue;
      // The key holds no reference and serves just to look up the update again. If the address
      // belongs to a new inode by then, that one's update is merely sent early.
      due.emplace_back(op.inode->primaryFid().cid, OpKey(op.inode.get(), op.type));
      ++numJobs_;
    }
  }
  for (const auto& [cid, key] : due) {
    lanes.Run(client_, cid, [this, key = key] {
      MutexLock lock(inodeDeferredOpListLock_);
      // A flush or a close may have been faster.
      const auto waiting = waiting_.find(key);
      if (waiting != waiting_.end()) Process(waiting->second);
      if (--numJobs_ == 0) opDone_.WakeAll();
    });
  }
}

}  // namespace vexa::fs
