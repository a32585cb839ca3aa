// Sends written data: a few threads take turns to flush files, table puts and stream records.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/idlethreads.h"
#include "fs/common/mutex.h"

struct JNIEnv_;

namespace vexa::fs {

// The calling thread's environment in a Java process; null in others. A flusher keeps it from one
// buffer to the next.
using JniEnvSlot = JNIEnv_**;

// What the queue sends. Enq hands it over, and Free gives it back to its owner.
class WriteBuffer {
 public:
  virtual ~WriteBuffer() = default;

  // Sends the data; runs on a flusher. 0 or an errno, which the queue only traces.
  virtual int FlushWrite(JniEnvSlot env) = 0;
  // The queue is done with it and won't touch it again.
  virtual void Free(JniEnvSlot env) = 0;

 private:
  friend class WriteQueue;
  WriteBuffer* nextbuf_ = nullptr;
};

// One for the process. Any thread may call it.
class WriteQueue {
 public:
  static constexpr int kFull = 1000;

  // The most flushers; they start when there is work for them. Only the first call has an effect.
  void Init(int numThreads);

  // Never blocks. True when the queue is full: call Wait before queueing more.
  bool Enq(WriteBuffer* buffer);
  bool IsFull() const { return numQueued_.load(std::memory_order_relaxed) > kFull; }
  // Waits until it isn't full. Returns at once on a flusher, which would wait for itself.
  void Wait();

  // Whether the calling thread is a flusher. It must not wait for memory or buffers that only
  // flushes release.
  static bool OnFlusher();

 private:
  void Flusher();

  Mutex qMtx_;  // innermost
  CondVar qfullCond_;
  WriteBuffer* qHead_ VEXA_GUARDED_BY(qMtx_) = nullptr;
  WriteBuffer* qTail_ VEXA_GUARDED_BY(qMtx_) = nullptr;
  std::atomic<int> numQueued_{0};  // changed under the lock
  int maxThreads_ VEXA_GUARDED_BY(qMtx_) = 0;
  int numThreads_ VEXA_GUARDED_BY(qMtx_) = 0;
  IdleThreads threadAvail_;
  int qfullWaiters_ VEXA_GUARDED_BY(qMtx_) = 0;
};
extern WriteQueue& g_WriteQueue;

}  // namespace vexa::fs
