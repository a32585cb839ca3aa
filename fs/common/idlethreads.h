// The idle threads of a queue. Waking a thread can take longer than creating work for it. So a
// caller that queues work wakes one thread at most, and that one wakes the next.
//
//   { MutexLock lock(mtx_); queue_.Append(work); wake = idle_.BeginWaking(); }
//   if (wake) idle_.Wake();
//
// and a thread, under the lock: while (queue_.Empty()) idle_.Wait(mtx_); take = queue_.PopFront();
// then it wakes another, in the same way, if the queue still isn't empty.
#pragma once

#include <utility>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Belongs to the queue, whose lock guards all but Wake.
class IdleThreads {
 public:
  int count() const { return count_; }

  void Wait(Mutex& mtx) VEXA_REQUIRES(mtx) {
    ++count_;
    cond_.Wait(mtx);
    --count_;
    isWaking_ = false;
  }
  // Call it when there is work. If it returns true, release the lock and call Wake.
  bool BeginWaking() { return count_ > 0 && !std::exchange(isWaking_, true); }
  void Wake() { cond_.NotifyOne(); }

 private:
  CondVar cond_;
  int count_ = 0;
  bool isWaking_ = false;  // a thread has been woken, but hasn't looked at the queue yet
};

}  // namespace vexa::fs
