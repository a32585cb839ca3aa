#include "fs/client/fileclient/cc/data/writequeue.h"

#include <algorithm>
#include <climits>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"
#include "fs/common/thread.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {
namespace {

constexpr int kUsualThreads = 16, kMaxThreads = 128;
constexpr int kMostOfServer = 64;  // flushes at the same time
constexpr int64_t kWatchMs = 100;
constexpr int64_t kSilentMs = 1000;

thread_local bool onFlusher = false;

StatCounter& QueueSize() { return clientStats.load()->writequeuesize; }

}  // namespace

// Flushers wait on it while the process exits.
WriteQueue& g_WriteQueue = *new WriteQueue;

void WriteQueue::Init(int numThreads) {
  MutexLock lock(qMtx_);
  if (maxThreads_ == 0) maxThreads_ = std::clamp(numThreads, 1, kMaxThreads);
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
  const bool watches = (isStuck || numWaiting_ > 0) && !std::exchange(watching_, true);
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
  // Some of the data may have to go to other servers by now.
  if (numWaiting_ > 0 && now - emptiedMs_ >= kSilentMs) {
    emptiedMs_ = now;
    numWaiting_ = 0;
    for (auto& [place, lane] : lanes_) released_.Append(&lane.waiting);
    std::erase_if(lanes_, [](const auto& lane) { return lane.second.running == 0; });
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
    const Place place = Find(buffer);
    qMtx_.Lock();
    if (Enter(place, buffer)) {
      qMtx_.Unlock();
      QueueSize() -= 1;
      if (const int err = buffer->FlushWrite(&env)) {
        TRACE(Client, ERROR, "WriteBuf null/err. %d", err);
      }
      buffer->Free(&env);
      qMtx_.Lock();
      Leave(place);
    } else {
      Serve();  // the lane has to be watched, even if nothing else is queued
      qMtx_.Lock();
    }
    self.beganMs = 0;
  }
  flushers_.Remove(&self);
  Serve();
}

// ---- Lanes

WriteQueue::Place WriteQueue::Find(WriteBuffer* buffer) {
  const WriteBuffer::Target target = buffer->FindTarget();
  if (!target.client) return {};
  return {target.client, target.client->cidCache().MasterOf(target.cid), target.cid};
}

bool WriteQueue::Enter(const Place& place, WriteBuffer* buffer) {
  if (!place.client) return true;
  const Place serverPlace = place.ofServer();
  Lane* const lanes[] = {&lanes_[place], &lanes_[serverPlace]};
  const int64_t now = clk::MonoMs();
  if (lanes[0]->running == 0) lanes[0]->answeredMs = now;
  if (lanes[1]->running == 0) lanes[1]->answeredMs = now - kSilentMs;  // it has yet to answer
  if (Room(place, *lanes[0]) > 0 && Room(serverPlace, *lanes[1]) > 0) {
    for (Lane* const lane : lanes) ++lane->running;
    return true;
  }
  Lane* const full = Room(place, *lanes[0]) > 0 ? lanes[1] : lanes[0];
  full->waiting.Append(&buffer->link_, &buffer->link_);
  ++numWaiting_;
  // If this one came from the server's lane, it hasn't used the room there.
  Release(place);
  Release(serverPlace);
  return false;
}

void WriteQueue::Leave(const Place& place) {
  if (!place.client) return;
  for (const Place& left : {place, place.ofServer()}) {
    Lane& lane = lanes_[left];
    --lane.running;
    lane.answeredMs = clk::MonoMs();
    Release(left);
  }
}

// A lane whose flushes end is wide. A silent one has few of them, but one more each second, because
// perhaps only some wait: for a busy file, or for the master of their container.
int WriteQueue::Room(const Place& place, const Lane& lane) const {
  const bool isServer = place.cid == 0;
  if (isServer && place.server == 0) return INT_MAX;  // these may be many servers
  const int few = isServer ? maxThreads_ : 1;
  const int most = isServer ? std::max(maxThreads_, kMostOfServer) : maxThreads_;
  const int64_t silentSecs = (clk::MonoMs() - lane.answeredMs) / kSilentMs;
  if (silentSecs == 0) return most - lane.running;
  const int64_t more = place.server ? silentSecs : 0;  // all wait for the same look-up
  return static_cast<int>(std::min<int64_t>(few + more, most)) - lane.running;
}

void WriteQueue::Release(const Place& place) {
  const auto found = lanes_.find(place);
  Lane& lane = found->second;
  for (int room = Room(place, lane); room > 0 && !lane.waiting.Empty(); --room) {
    GlobalDispatchWA* const next = lane.waiting.PopFront();
    released_.Append(next, next);
    --numWaiting_;
  }
  if (lane.running == 0 && lane.waiting.Empty()) lanes_.erase(found);
}

}  // namespace vexa::fs
