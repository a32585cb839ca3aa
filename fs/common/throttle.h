// Somebody who keeps doing what is worth a line must not fill the log: after the first line there
// is one for each pause (a minute, as a rule) or each hundred, which says how many there were.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/clock.h"

namespace vexa::fs {

// One for each kind of line; any thread.
class Throttle {
 public:
  explicit Throttle(int64_t pauseMs = 60'000) : pauseMs_(pauseMs) {}

  // How many times the event has happened since the last line, or 0 when nothing is to be said.
  int Count() {
    const int64_t now = clk::MonoMs();
    const int n = count_.fetch_add(1, std::memory_order_relaxed) + 1;
    const int64_t last = lastMs_.load(std::memory_order_relaxed);
    if (last != 0 && now - last <= pauseMs_ && n <= 100) return 0;
    lastMs_.store(now, std::memory_order_relaxed);
    count_.store(0, std::memory_order_relaxed);
    return n;
  }

 private:
  const int64_t pauseMs_;
  std::atomic<int64_t> lastMs_{0};
  std::atomic<int> count_{0};
};

}  // namespace vexa::fs
