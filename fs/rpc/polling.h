// Looking out for the next answer or call instead of sleeping. Being woken takes longer than most
// calls do, so it saves time, but only while processors are idle.
#pragma once

#include <sched.h>

#include <atomic>
#include <cstdint>

#include "fs/common/clock.h"

namespace vexa::fs {

// To be called before each look but the first: lets threads that need the processor have it. False
// when it's time to sleep. So it is when others keep the processor for long: who sleeps gets it
// back as soon as there is something to do, and who polls has to wait for his turn.
inline bool PollOn(int64_t untilNs) {
  constexpr int64_t kLongNs = 500'000, kPauseNs = 1'000'000'000;
  static std::atomic<int64_t> notBeforeNs{0};  // of the process
  const int64_t before = clk::MonoNs();
  if (before >= untilNs || before < notBeforeNs.load(std::memory_order_relaxed)) return false;
  sched_yield();
  const int64_t after = clk::MonoNs();
  if (after - before > kLongNs) notBeforeNs.store(after + kPauseNs, std::memory_order_relaxed);
  return true;
}

}  // namespace vexa::fs
