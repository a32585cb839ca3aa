/*
 * Runs each buffer through two stages: Enq puts it into the queue's own lanes, where a flusher
 * picks it up in Send, and Send passes it on to the lane of its container before it is flushed and
 * freed. Only buffers in the first stage count towards kFull, and Wait holds back writers while
 * there are too many.
 */
#include "fs/client/fileclient/cc/data/writequeue.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {
namespace {

constexpr int kUsualThreads = 16, kMaxThreads = 128;

// Send sets it and nothing resets it, as these threads do no other work.
thread_local bool onFlusher = false;

StatCounter& QueueSize() { return clientStats.load()->writequeuesize; }

}  // namespace

// Flushers use it while the process exits.
WriteQueue& g_WriteQueue = *new WriteQueue;

WriteQueue::WriteQueue()
    : lanes_({kUsualThreads, kUsualThreads}, ContainerLanes::kFindsLane,
             new Workers({.name = "WrFlusher", .kept = 1})) {}

void WriteQueue::Init(int numThreads) {
  if (isReady_.exchange(true)) return;
  const int threads = std::clamp(numThreads, 1, kMaxThreads);
  // With 1, flushes would keep their order, so that a slow server would hold up the others.
  lanes_.Limit({threads, std::max(threads, 2)});
}

bool WriteQueue::Enq(WriteBuffer* buffer) {
  QueueSize() += 1;
  buffer->link_.arg = buffer;
  buffer->link_.cb = [](void* arg, int) { g_WriteQueue.Send(static_cast<WriteBuffer*>(arg)); };
  buffer->isQueued_ = true;
  // Both the flag and the count must be set before Run, after which a flusher may already have
  // freed the buffer.
  const bool isFull = ++numQueued_ > kFull;
  lanes_.Run(nullptr, 0, &buffer->link_);
  return isFull;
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

void WriteQueue::Wait() {
  if (onFlusher || !IsFull()) return;
  MutexLock lock(mtx_);
  while (IsFull()) hasRoom_.Wait(mtx_);
}

bool WriteQueue::OnFlusher() { return onFlusher; }

void WriteQueue::Send(WriteBuffer* buffer) {
  static thread_local JNIEnv_* env = nullptr;
  onFlusher = true;
  AsyncTaskExecutor::NeverBlockHere();
  // Send may run twice for a buffer, but only the first pass counts it out. Going from 1001 to
  // 1000 is the moment when IsFull turns false, so waiters are woken just then.
  if (std::exchange(buffer->isQueued_, false) && --numQueued_ == kFull) {
    MutexLock lock(mtx_);
    hasRoom_.NotifyAll();
  }
  const WriteBuffer::Target target = buffer->ChooseTarget();
  // False means that the lane keeps the link and calls Send again later, so the buffer mustn't be
  // touched here any more.
  if (target.client && !ContainerLanes::GoOn(target.client, target.cid, &buffer->link_)) return;
  QueueSize() -= 1;
  if (const int err = buffer->FlushWrite(&env)) TRACE(Client, ERROR, "WriteBuf null/err. %d", err);
  buffer->Free(&env);
}

}  // namespace vexa::fs
