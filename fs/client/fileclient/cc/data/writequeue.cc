#include "fs/client/fileclient/cc/data/writequeue.h"

#include <algorithm>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"
#include "fs/common/thread.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {
namespace {

constexpr int kUsualThreads = 16, kMaxThreads = 128;
constexpr int64_t kWatchMs = 100;

thread_local bool onFlusher = false;

StatCounter& QueueSize() { return clientStats.load()->writequeuesize; }

}  // namespace

// Flushers wait on it while the process exits.
WriteQueue& g_WriteQueue = *new WriteQueue;

WriteQueue::WriteQueue()
    : Lanes({.ofContainer = kUsualThreads, .atOnce = kUsualThreads, .ofServer = 64}) {}

void WriteQueue::Init(int numThreads) {
  MutexLock lock(qMtx_);
  if (maxThreads_ != 0) return;
  maxThreads_ = std::clamp(numThreads, 1, kMaxThreads);
  Limit(maxThreads_, kUsualThreads);
}

// ---- The queue

bool WriteQueue::Enq(WriteBuffer* buffer) {
  buffer->link_.arg = buffer;
  QueueSize() += 1;
  qMtx_.Lock();
  if (maxThreads_ == 0) maxThreads_ = kUsualThreads;
  queue_.Append(&buffer->link_, &buffer->link_);
  const int queued = numQueued_.fetch_add(1, std::memory_order_relaxed) + 1;
  Serve();
  return queued > kFull;
}

void WriteQueue::EnqAfter(int64_t ms, WriteBuffer* buffer) {
  if (ms == 0) {
    Enq(buffer);
    return;
  }
  buffer->link_.arg = buffer;
  buffer->link_.cb = [](void* arg, int) { g_WriteQueue.Enq(static_cast<WriteBuffer*>(arg)); };
  WorkerPool::RunAfter(ms, &buffer->link_);
}

WriteBuffer* WriteQueue::Take() {
  if (!released_.Empty()) return static_cast<WriteBuffer*>(released_.PopFront()->arg);
  numQueued_.fetch_sub(1, std::memory_order_relaxed);
  if (qfullWaiters_ > 0 && !IsFull()) qfullCond_.NotifyAll();
  return static_cast<WriteBuffer*>(queue_.PopFront()->arg);
}

void WriteQueue::Wait() {
  if (onFlusher || !IsFull()) return;
  MutexLock lock(qMtx_);
  ++qfullWaiters_;
  while (IsFull()) qfullCond_.Wait(qMtx_);
  --qfullWaiters_;
}

// ---- Threads

bool WriteQueue::OnFlusher() { return onFlusher; }

void WriteQueue::Serve() {
  const int idle = threadAvail_.count();
  bool isStuck = HasWork() && idle == 0 && numThreads_ == maxThreads_;
  if (std::max<int>(numQueued_, HasWork()) > idle && numThreads_ < maxThreads_) {
    const std::string name = "WrFlusher" + std::to_string(numThreads_);
    if (const int err = StartThread(name.c_str(), [this] { Flush(); })) {
      TRACE(Client, ERROR, "Thread %s start failed (%d)", name.c_str(), err);
      isStuck = true;  // it may be allowed a little later
    } else {
      ++numThreads_;
    }
  }
  const bool wakes = HasWork() && threadAvail_.WantsWaking();
  const bool watches = isStuck && !std::exchange(watching_, true);
  qMtx_.Unlock();
  if (wakes) threadAvail_.Wake();
  if (watches) {
    watch_.cb = [](void* queue, int) { static_cast<WriteQueue*>(queue)->Watch(); };
    watch_.arg = this;
    WorkerPool::RunAfter(kWatchMs, &watch_);
  }
}

void WriteQueue::Watch() {
  qMtx_.Lock();
  watching_ = false;
  const int64_t now = clk::MonoMs();
  for (Flusher* f = flushers_.Front(); f && HasWork(); f = flushers_.Next(f)) {
    if (f->isReplaced || f->beganMs == 0 || now - f->beganMs < kWatchMs) continue;
    f->isReplaced = true;
    --numThreads_;
  }
  Serve();
}

void WriteQueue::Flush() {
  onFlusher = true;
  AsyncTaskExecutor::NeverBlockHere();
  JNIEnv_* env = nullptr;
  Flusher self;
  qMtx_.Lock();
  flushers_.PushBack(&self);
  while (!self.isReplaced || numThreads_ < maxThreads_) {
    if (std::exchange(self.isReplaced, false)) ++numThreads_;
    while (!HasWork()) threadAvail_.Wait(qMtx_);
    WriteBuffer* const buffer = Take();
    self.beganMs = clk::MonoMs();
    Serve();
    Send(buffer, &self, &env);
    qMtx_.Lock();
    self.beganMs = 0;
  }
  flushers_.Remove(&self);
  Serve();
}

void WriteQueue::Replace(Flusher* flusher) {
  qMtx_.Lock();
  if (!std::exchange(flusher->isReplaced, true)) --numThreads_;
  Serve();
}

void WriteQueue::Send(WriteBuffer* buffer, Flusher* self, JniEnvSlot env) {
  const WriteBuffer::Target target = buffer->FindTarget();
  Place place = std::exchange(buffer->place_, {});
  const bool mustEnter = !place && target.client && target.cid;
  if (mustEnter && !(place = Enter(target.client, target.cid, &buffer->link_))) return;
  if (std::exchange(buffer->isHeldUp_, false)) --numHeldUp_;
  if (place) Started(place);
  if (place.isSlow) Replace(self);
  QueueSize() -= 1;
  if (const int err = buffer->FlushWrite(env)) TRACE(Client, ERROR, "WriteBuf null/err. %d", err);
  buffer->Free(env);
  if (!place) return;
  if (GlobalDispatchWA* const next = Leave(&place)) Begin(next, place);
}

// ---- Lanes

void WriteQueue::HasToWait(GlobalDispatchWA* link) {
  auto* const buffer = static_cast<WriteBuffer*>(link->arg);
  if (std::exchange(buffer->isHeldUp_, true)) return;
  ++numHeldUp_;
  buffer->HeldUp();
}

void WriteQueue::Begin(GlobalDispatchWA* buffer, const Place& place) {
  static_cast<WriteBuffer*>(buffer->arg)->place_ = place;
  Release(buffer);
}

void WriteQueue::Release(GlobalDispatchWA* buffer) {
  qMtx_.Lock();
  released_.Append(buffer, buffer);
  Serve();
}

}  // namespace vexa::fs
