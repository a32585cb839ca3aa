// Waiting for an event that ends all waits at once: a page being filled, a chunk being looked up,
// a buffer reaching its server. Threads and asynchronous operations wait in the same list, so
// whoever brings the event wakes both.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// An asynchronous operation's place in a list; a member of its work area.
struct WaiterWA {
  WaiterWA* next = nullptr;
  int instance = 0;  // where the operation goes on
  int qid = 0;
  GlobalDispatchWA globWA;
};

// Guarded by a lock of its owner, which every function needs held.
class WaitList {
 public:
  // Blocks until the next WakeAll, or a little less: test the condition again.
  void Wait(Mutex& lock) VEXA_REQUIRES(lock);
  // Runs the callback on the caller's queue after the next WakeAll, with its error. The list may
  // be gone by then.
  void Add(WaiterWA* waiter, DispatchCallback cb, void* arg);

  // Only posts; no callback runs inside.
  void WakeAll(int err = 0);
  // Threads count until they have come back from Wait: an empty list can be destroyed.
  bool empty() const { return first_ == nullptr && threads_ == 0; }

 private:
  WaiterWA* first_ = nullptr;
  WaiterWA* last_ = nullptr;
  int threads_ = 0;
  CondVar cond_;
};

}  // namespace vexa::fs
