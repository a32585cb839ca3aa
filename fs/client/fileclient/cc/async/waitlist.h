// Waiting for an event that ends all waits at once: a page being filled, a chunk being looked up,
// a buffer reaching its server. Threads and asynchronous operations wait in the same list, so one
// call wakes both.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// An asynchronous operation's place in a list; a member of its work area.
struct WaiterWA {
  WaiterWA* next = nullptr;
  int instance = 0;  // where the operation continues
  int qid = 0;
  GlobalDispatchWA globWA;
};

// Guarded by its owner's lock, which has to be held for every function.
class WaitList {
 public:
  // Blocks until the next WakeAll. May return earlier, so test the condition again.
  void Wait(Mutex& lock) VEXA_REQUIRES(lock);
  // Runs the callback on the caller's queue after the next WakeAll, with its error. The list may
  // be gone by then.
  void Add(WaiterWA* waiter, DispatchCallback cb, void* arg);

  // Only posts the callbacks; none runs inside this call.
  void WakeAll(int err = 0);
  // A thread is counted until it has returned from Wait, so an empty list can be destroyed.
  bool empty() const { return first_ == nullptr && threads_ == 0; }

 private:
  WaiterWA* first_ = nullptr;
  WaiterWA* last_ = nullptr;
  int threads_ = 0;
  CondVar cond_;
};

}  // namespace vexa::fs
