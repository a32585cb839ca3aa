// Polling for the next answer or call instead of sleeping. Waking a thread takes longer than most
// calls, so polling saves time, but only while processors are idle.
#pragma once

#include <sched.h>

#include <atomic>
#include <cstdint>

#include "fs/common/clock.h"

namespace vexa::fs {

// Call it before each check except the first one: it lets other threads use the processor. Returns
// false when it's time to sleep. That is also the case when other threads use the processor for
// long: a thread that sleeps gets it back as soon as there is something to do, but a thread that
// polls has to wait for its turn.
inline bool PollOn(int64_t untilNs) {
  constexpr int64_t kLongNs = 500'000, kPauseNs = 1'000'000'000;
  static std::atomic<int64_t> notBeforeNs{0};  // for the whole process
  const int64_t before = clk::MonoNs();
  if (before >= untilNs || before < notBeforeNs.load(std::memory_order_relaxed)) return false;
  sched_yield();
  const int64_t after = clk::MonoNs();
  if (after - before > kLongNs) notBeforeNs.store(after + kPauseNs, std::memory_order_relaxed);
  return true;
}

}  // namespace vexa::fs
