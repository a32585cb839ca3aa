// Sends written data: a few threads take turns to flush files, table puts and stream records.
//
// A server that is slow or silent keeps the threads that wait for it, and others take their places.
// Further buffers for it wait in its lane without a thread, and those for other servers go on.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/idlethreads.h"
#include "fs/common/linkedlist.h"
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
  virtual Target FindTarget() { return {}; }
  // It has to wait in a lane, for the first time. Takes no lock.
  virtual void HeldUp() {}
  // Sends the data; runs on a flusher. 0 or an errno, which the queue only traces.
  virtual int FlushWrite(JniEnvSlot env) = 0;
  // The queue is done with it and won't touch it again, unless this queues it again.
  virtual void Free(JniEnvSlot env) = 0;

 private:
  friend class WriteQueue;
  GlobalDispatchWA link_;
  Lanes::Place place_;
  bool isHeldUp_ = false;  // has been in a lane
};

// One for the process. Any thread may call it.
class WriteQueue : Lanes {
 public:
  WriteQueue();

  static constexpr int kFull = 1000;

  // The most flushers, apart from those that wait for a slow server; they start when there is work
  // for them. Only the first call has an effect.
  void Init(int numThreads);

  // True when the queue is full: call Wait before queueing more. Never blocks, unless the system
  // allows the process no thread at all.
  bool Enq(WriteBuffer* buffer);
  // Queues it after a pause.
  void EnqAfter(int64_t ms, WriteBuffer* buffer);
  // Buffers in lanes don't count.
  bool IsFull() const { return numQueued_.load(std::memory_order_relaxed) > kFull; }
  // Whether that many are in lanes, or have just been released from them.
  bool HoldsMany() const { return numHeldUp_.load(std::memory_order_relaxed) > kFull; }
  // Waits until it isn't full. Returns at once on a flusher, which would wait for itself.
  void Wait();

  // Whether the calling thread is a flusher. It must not wait for memory or buffers that only
  // flushes release.
  static bool OnFlusher();

 private:
  struct Flusher {
    int64_t beganMs = 0;      // its present buffer; 0: none
    bool isReplaced = false;  // it takes long, so another may have been started
    ListLink<Flusher> link;
  };

  void Flush();  // the flushers' body
  bool HasWork() const VEXA_REQUIRES(qMtx_) { return !released_.Empty() || !queue_.Empty(); }
  WriteBuffer* Take() VEXA_REQUIRES(qMtx_);
  // Finds a thread for the next buffer, if there is one, and releases the lock.
  void Serve() VEXA_RELEASE(qMtx_);
  // Runs after 100 ms if no flusher was free.
  void Watch();

  // For a flusher whose buffer will take long.
  void Replace(Flusher* flusher);
  void Send(WriteBuffer* buffer, Flusher* self, JniEnvSlot env);

  void HasToWait(GlobalDispatchWA* buffer) override;
  void Begin(GlobalDispatchWA* buffer, const Place& place) override;
  void FindAgain(VexClient*, uint32_t, GlobalDispatchWA* buffer) override { Release(buffer); }
  void Release(GlobalDispatchWA* buffer);  // from a lane, to the flushers

  Mutex qMtx_;  // innermost
  CondVar qfullCond_;
  StepList queue_ VEXA_GUARDED_BY(qMtx_);
  std::atomic<int> numQueued_{0};             // in queue_; changed under the lock
  StepList released_ VEXA_GUARDED_BY(qMtx_);  // buffers that were in lanes
  std::atomic<int> numHeldUp_{0};
  int maxThreads_ VEXA_GUARDED_BY(qMtx_) = 0;
  int numThreads_ VEXA_GUARDED_BY(qMtx_) = 0;  // without replaced ones
  IdleThreads threadAvail_;
  int qfullWaiters_ VEXA_GUARDED_BY(qMtx_) = 0;

  LinkedList<Flusher, &Flusher::link> flushers_ VEXA_GUARDED_BY(qMtx_);
  GlobalDispatchWA watch_;
  bool watching_ VEXA_GUARDED_BY(qMtx_) = false;
};
extern WriteQueue& g_WriteQueue;

}  // namespace vexa::fs
