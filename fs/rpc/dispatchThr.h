// The run queue behind one scheduler queue. Only dispatch.cc uses it; see dispatch.h.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/workarea.h"

namespace vexa::fs {

// Other threads push steps on the inbox without a lock; the one thread that owns the queue
// takes all of them at once. An owner that has nothing to do marks the empty inbox before it
// sleeps, and the thread whose post replaces that mark has to wake it. So no wake-up gets lost, and
// posting to a busy queue costs no system call.
//
// Objects start as zero bytes and have no destructor. So they work before main() and while threads
// still run at the exit of the process, and unused ones take no memory.
class DispatchThreaded {
 public:
  // Any thread. True when the caller has to wake the owner.
  [[nodiscard]] bool Push(GlobalDispatchWA* first, GlobalDispatchWA* last);
  // Wakes an owner that sleeps in RunForever.
  void WakeWorker();

  // One thread at a time can own the queue; `tid` is its kernel thread id.
  bool Own(int32_t tid);
  void Disown() { owner_.store(0, std::memory_order_release); }

  // For the owner only.
  void PushOwn(GlobalDispatchWA* first, GlobalDispatchWA* last) { own_.Append(first, last); }
  void AddTimer(GlobalDispatchWA* wa) { timers_.InsertByDue(wa); }
  int MsTillTimer() const;
  void RunForever();
  void RunUntilIdle();
  // At most kStepsPerPass steps; returns whether more wait.
  bool RunPass();
  // False when there is something to run. Otherwise new posts wake the owner, until it calls Awake.
  bool MarkAsleep();
  void Awake();

  int History(DispatchCallback* out, int capacity) const;

 private:
  static constexpr int kStepsPerPass = 31;
  static constexpr int kHistory = 8;
  static constexpr uintptr_t kAsleep = 1;

  void TakeInbox();
  void Sleep();

  // The newest step posted by other threads, linked to older ones. When there is none, it is 0, or
  // kAsleep while the owner sleeps.
  alignas(64) std::atomic<uintptr_t> inbox_;

  // The rest belongs to the owner.
  alignas(64) StepList ready_;  // taken from the lists below, in the order to run
  StepList own_;                // the owner's posts to itself
  StepList timers_;             // by due time
  bool pollFirst_ = false;      // the last sleep ended at once
  std::atomic<int32_t> owner_;
  std::atomic<uint32_t> started_;  // steps since the start
  std::atomic<DispatchCallback> history_[kHistory];
};

}  // namespace vexa::fs
