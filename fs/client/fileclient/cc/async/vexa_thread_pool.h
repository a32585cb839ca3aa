// The threads behind the asynchronous calls of this process: those that serve the scheduler's
// queues for requests, and two pools that run the work items of the table API.
#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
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

// Whose servers a handle will wait for. The client has to last until the handle has run.
struct HandleTarget {
  VexClient* client = nullptr;  // null: it needs no server
  // 0: several containers. Turns::Urgent(cid): it only looks up something there.
  uint32_t cid = 0;
  auto operator<=>(const HandleTarget&) const = default;
};

// Lives while the thread runs callbacks of rows that were put, or something for which such a
// callback may wait. Flushes wait for these callbacks, and the pools' workers for flushes; so this
// thread must never wait for a worker.
class RunsCallbacks {
 public:
  RunsCallbacks();
  ~RunsCallbacks();
  RunsCallbacks(const RunsCallbacks&) = delete;
  RunsCallbacks& operator=(const RunsCallbacks&) = delete;

  static bool Here();
  // Keeps a handle for the high-priority pool, which gets all of them together when the object is
  // destroyed.
  static void Defer(ClientAsyncHandle* handle);

 private:
  std::vector<ClientAsyncHandle*> deferred_;
};

class VexaThreadPool {
 public:
  // Starts the pools, and one thread for each queue that asynchronous requests use: 4 and 5 for the
  // ZUVE, from 6 on for file servers. This function and the next one may be called repeatedly and
  // in any order: each pool and queue gets its threads once. 0 or an errno.
  static int Init();
  static int InitForClient();  // only the queues
  // The number of queues for file servers. It stays the same after the first call, even if the
  // setting changes.
  static uint32_t NumFileServerQueues();

  // False when too many handles wait for the same container, and the caller doesn't want to wait.
  // The pool's own workers, flushers and callbacks of rows never wait and are never refused,
  // because only they can make room.
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull,
                            const HandleTarget& target = {});
  // For a handle that runs, and has found out for which container it has to wait. It stays before
  // those that are behind it, so that a single thread keeps the order of requests. It may run
  // again, and end, before this returns.
  static void MoveHandle(ClientAsyncHandle* handle, const HandleTarget& target);
  // For completions that call the program. This queue is never full.
  static void EnqueueHighPriHandle(ClientAsyncHandle* handle);
  static void EnqueueHighPriHandles(const std::vector<ClientAsyncHandle*>& handles);
  // Whether so many completions wait there that the program should put no more rows. Takes no lock.
  // Always false on threads that may be running its callbacks, because only those make room.
  static bool HasTooManyCallbacks();
  // Waits for room as EnqueueHandle does, without taking it.
  static bool enqueueOrWait(bool failIfQueueFull, const HandleTarget& target = {});
};

// The queue on which the steps for a file run, so that they keep their order.
int GetBrennCpuQid(const Fid& fid);

// A line of handles that the pool runs one after the other, in their order. It has to last until
// the last of them has begun.
class WorkLine final : public ClientAsyncHandle, public std::enable_shared_from_this<WorkLine> {
 public:
  explicit WorkLine(VexClient* client) : target_{client} {}

  // Like VexaThreadPool::EnqueueHandle, but only the first handle may wait for room.
  bool Enqueue(ClientAsyncHandle* handle, bool failIfQueueFull);
  // Whether all handles that this thread knows of have run.
  bool IsIdle() const { return !isScheduled_.load(std::memory_order_acquire); }
  // From Hold to Release, the handles only gather. To be called before the first one.
  void Hold() { isScheduled_ = true; }
  void Release();
  void doWork() override;

 private:
  const HandleTarget target_;
  Mutex mtx_;
  std::vector<ClientAsyncHandle*> waiting_ VEXA_GUARDED_BY(mtx_);
  // The pool has queued the line or is running it, or it is held. Changed under the lock.
  std::atomic<bool> isScheduled_{false};
};

}  // namespace vexa::fs
