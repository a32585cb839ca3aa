// The threads behind the asynchronous faces of this process: those that serve the scheduler's
// queues for requests, and two pools that run the work items of the table API.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// A piece of work. The pool never frees it.
class ClientAsyncHandle {
 public:
  virtual void doWork() = 0;

 protected:
  ~ClientAsyncHandle() = default;
};

// While it lives, the thread runs callbacks of rows that were put. Flushes wait for these, and the
// pools' workers for flushes: so it never waits for a worker.
class RunsCallbacks {
 public:
  RunsCallbacks();
  ~RunsCallbacks();
  RunsCallbacks(const RunsCallbacks&) = delete;
  RunsCallbacks& operator=(const RunsCallbacks&) = delete;

  static bool Here();
  // For the high-priority pool, which gets all of them together when the thread's scope ends.
  static void Defer(ClientAsyncHandle* handle);

 private:
  std::vector<ClientAsyncHandle*> deferred_;
};

class VexaThreadPool {
 public:
  // Starts the pools, and one thread for each queue that asynchronous requests use: 4 and 5 for
  // the ZUVE, from 6 on for file servers. Both may be called, in any order and often: each pool
  // and queue gets its threads once. 0 or an errno.
  static int Init();
  static int InitForClient();  // the queues alone
  // Queues for file servers. Whatever becomes of the setting, it stays as first asked for.
  static uint32_t NumFileServerQueues();

  // False when the queue is full and the caller doesn't want to wait. The pool's own workers,
  // flushers and callbacks of rows never wait and are never refused, for only they can make room.
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull);
  // For completions that call the user: never full.
  static void EnqueueHighPriHandle(ClientAsyncHandle* handle);
  static void EnqueueHighPriHandles(const std::vector<ClientAsyncHandle*>& handles);
  // Waits for room as EnqueueHandle does, without taking it.
  static bool enqueueOrWait(bool failIfQueueFull);
};

// The queue on which the steps for a file run, so that they keep their order.
int GetBrennCpuQid(const Fid& fid);

// Handles that the pool works on one after the other, in the order in which they came. Has to last
// until the last of them has begun.
class WorkLine final : public ClientAsyncHandle, public std::enable_shared_from_this<WorkLine> {
 public:
  // As VexaThreadPool::EnqueueHandle; but only the first one may wait.
  bool Enqueue(ClientAsyncHandle* handle, bool failIfQueueFull);
  // All that the thread knows to have come has been worked on.
  bool IsIdle() const { return !isScheduled_.load(std::memory_order_acquire); }
  void doWork() override;

 private:
  Mutex mtx_;
  std::vector<ClientAsyncHandle*> waiting_ VEXA_GUARDED_BY(mtx_);
  // The pool has the line, or works on it. Changed under the lock.
  std::atomic<bool> isScheduled_{false};
};

}  // namespace vexa::fs
