#include "fs/client/fileclient/cc/data/writequeue.h"

#include <algorithm>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/stats.h"
#include "fs/common/thread.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

constexpr int kUsualThreads = 16, kMaxThreads = 128;

thread_local bool onFlusher = false;

StatCounter& QueueSize() { return clientStats.load()->writequeuesize; }

}  // namespace

// Flushers wait on it while the process exits.
WriteQueue& g_WriteQueue = *new WriteQueue;

void WriteQueue::Init(int numThreads) {
  MutexLock lock(qMtx_);
  if (maxThreads_ == 0) maxThreads_ = std::clamp(numThreads, 1, kMaxThreads);
}

bool WriteQueue::Enq(WriteBuffer* buffer) {
  buffer->nextbuf_ = nullptr;
  QueueSize() += 1;
  MutexLock lock(qMtx_);
  if (maxThreads_ == 0) maxThreads_ = kUsualThreads;
  (qHead_ ? qTail_->nextbuf_ : qHead_) = buffer;
  qTail_ = buffer;
  const int queued = numQueued_.fetch_add(1, std::memory_order_relaxed) + 1;
  if (queued > threadAvail_.count() && numThreads_ < maxThreads_) {
    const std::string name = "WrFlusher" + std::to_string(numThreads_);
    if (const int err = StartThread(name.c_str(), [this] { Flusher(); })) {
      TRACE(Client, ERROR, "Thread %s start failed (%d)", name.c_str(), err);
    } else {
      ++numThreads_;
    }
  }
  const bool wakes = threadAvail_.WantsWaking();
  lock.Unlock();
  if (wakes) threadAvail_.Wake();
  return queued > kFull;
}

void WriteQueue::Wait() {
  if (onFlusher || !IsFull()) return;
  MutexLock lock(qMtx_);
  ++qfullWaiters_;
  while (IsFull()) qfullCond_.Wait(qMtx_);
  --qfullWaiters_;
}

bool WriteQueue::OnFlusher() { return onFlusher; }

void WriteQueue::Flusher() {
  onFlusher = true;
  AsyncTaskExecutor::NeverBlockHere();
  JNIEnv_* env = nullptr;
  MutexLock lock(qMtx_);
  for (;;) {
    while (!qHead_) threadAvail_.Wait(qMtx_);
    WriteBuffer* const buffer = qHead_;
    qHead_ = buffer->nextbuf_;
    numQueued_.fetch_sub(1, std::memory_order_relaxed);
    if (qfullWaiters_ > 0 && !IsFull()) qfullCond_.NotifyAll();
    const bool wakes = qHead_ && threadAvail_.WantsWaking();
    lock.Unlock();
    if (wakes) threadAvail_.Wake();
    QueueSize() -= 1;
    if (const int err = buffer->FlushWrite(&env)) {
      TRACE(Client, ERROR, "WriteBuf null/err. %d", err);
    }
    buffer->Free(&env);
    lock.Lock();
  }
}

}  // namespace vexa::fs
