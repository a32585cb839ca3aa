// Keeps a repeated event from filling the log. After its first line, there is another one only
// after a pause (a minute) or many events (a hundred), which tells how many there were.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/clock.h"

namespace vexa::fs {

// Use one object for each kind of line. Any thread may use it.
class Throttle {
 public:
  explicit Throttle(int64_t pauseMs = 60'000, int many = 100) : pauseMs_(pauseMs), many_(many) {}

  // How many times the event has happened since the last line, or 0 when there should be no line.
  int Count() {
    const int64_t now = clk::MonoMs();
    const int n = count_.fetch_add(1, std::memory_order_relaxed) + 1;
    const int64_t last = lastMs_.load(std::memory_order_relaxed);
    if (last != 0 && now - last <= pauseMs_ && n <= many_) return 0;
    lastMs_.store(now, std::memory_order_relaxed);
    count_.store(0, std::memory_order_relaxed);
    return n;
  }

 private:
  const int64_t pauseMs_;
  const int many_;
  std::atomic<int64_t> lastMs_{0};
  std::atomic<int> count_{0};
};

}  // namespace vexa::fs
