#include "fs/client/fileclient/cc/async/waitlist.h"

#include <utility>

#include "fs/rpc/dispatch.h"

namespace vexa::fs {

void WaitList::Wait(Mutex& lock) {
  ++threads_;
  cond_.Wait(lock);
  --threads_;
}

void WaitList::Add(WaiterWA* waiter, DispatchCallback cb, void* arg) {
  waiter->next = nullptr;
  waiter->instance = MyInstance();
  waiter->qid = MyCpuQid();
  waiter->globWA.cb = cb;
  waiter->globWA.arg = arg;
  (first_ ? last_->next : first_) = waiter;
  last_ = waiter;
}

void WaitList::WakeAll(int err) {
  if (threads_ > 0) cond_.NotifyAll();
  WaiterWA* waiter = std::exchange(first_, nullptr);
  while (waiter) {
    // Once posted, the operation may free itself.
    WaiterWA* const next = waiter->next;
    GlobalDispatchWA& wa = waiter->globWA;
    GlobalDispatch::ExecuteAtInstance(waiter->instance, waiter->qid, wa.cb, wa.arg, err, &wa);
    waiter = next;
  }
}

}  // namespace vexa::fs
