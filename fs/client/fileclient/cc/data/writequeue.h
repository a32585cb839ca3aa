// Sends written data of files, table puts and stream records, on threads of its own: others may
// wait for them. Each buffer goes through the lane of its container, so that a server which is slow
// or silent holds up no others.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

struct JNIEnv_;

namespace vexa::fs {

// The calling thread's environment in a Java process; null in others. A flusher keeps it from one
// buffer to the next.
using JniEnvSlot = JNIEnv_**;

// What the queue sends. Enq hands it over, and Free gives it back to its owner.
class WriteBuffer {
 public:
  virtual ~WriteBuffer() = default;

  // The container whose master FlushWrite will ask. Without a client, none is known or needed.
  struct Target {
    VexClient* client = nullptr;
    uint32_t cid = 0;
  };
  // Runs on a flusher before FlushWrite, and again every second while the buffer waits, because the
  // data may have to go elsewhere by then.
  virtual Target ChooseTarget() { return {}; }
  // Sends the data; runs on a flusher. 0 or an errno, which the queue only traces.
  virtual int FlushWrite(JniEnvSlot env) = 0;
  // The queue is done with it and won't touch it again, unless this queues it again.
  virtual void Free(JniEnvSlot env) = 0;

 private:
  friend class WriteQueue;
  GlobalDispatchWA link_;
  bool isQueued_ = false;  // counts as such
};

// One for the process. Any thread may call it.
class WriteQueue {
 public:
  WriteQueue();

  static constexpr int kFull = 1000;

  // How many flushes a server gets at a time, or more if it is slow. Only the first call counts.
  void Init(int numThreads);

  // Takes the buffer in any case. True when the queue is full: call Wait before queueing more.
  // Never blocks, unless the system allows the process no thread at all.
  bool Enq(WriteBuffer* buffer);
  // Queues it after a pause.
  void EnqAfter(int64_t ms, WriteBuffer* buffer);
  // Buffers in the lanes of containers don't count.
  bool IsFull() const { return numQueued_.load(std::memory_order_relaxed) > kFull; }
  // Waits until it isn't full. Returns at once on a flusher, which would wait for itself.
  void Wait();

  // Whether the calling thread is a flusher. It must not wait for memory or buffers that only
  // flushes release.
  static bool OnFlusher();

 private:
  void Send(WriteBuffer* buffer);

  ContainerLanes lanes_;
  std::atomic<bool> isReady_{false};
  std::atomic<int> numQueued_{0};
  Mutex mtx_;  // innermost
  CondVar hasRoom_;
};
extern WriteQueue& g_WriteQueue;

}  // namespace vexa::fs
