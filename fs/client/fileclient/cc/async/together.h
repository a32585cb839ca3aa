// Several operations at the same time, as one step of an AsyncOp.
#pragma once

#include <atomic>
#include <cstddef>
#include <deque>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

// An operation for AsyncOp::Do. It ends, with 0, once all of its operations have ended; each of
// these keeps its own result.
template <typename Op>
class Together {
 public:
  std::deque<Op> ops;  // at least one; don't change it until they have ended

  int Wait(VexClient& client) {
    if (ops.size() == 1 || !WorkerPool::ReserveThread()) {
      for (Op& op : ops) op.Wait(client);
      return 0;
    }
    SyncWrapper done;
    Start(client, &SyncWrapper::Signal, &done);
    return done.Wait();
  }
  void Start(VexClient& client, DispatchCallback cb, void* arg) {
    cb_ = cb;
    cbarg_ = arg;
    const size_t count = ops.size();
    running_.store(count, std::memory_order_relaxed);
    // Once the last one is started, all may have ended and this object may be gone.
    for (size_t i = 0; i < count; ++i) ops[i].Start(client, &Ended, this);
  }

 private:
  static void Ended(void* arg, int) {
    auto* const self = static_cast<Together*>(arg);
    if (self->running_.fetch_sub(1, std::memory_order_acq_rel) == 1) self->cb_(self->cbarg_, 0);
  }

  std::atomic<size_t> running_{0};
  DispatchCallback cb_ = nullptr;
  void* cbarg_ = nullptr;
};

}  // namespace vexa::fs
