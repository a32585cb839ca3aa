#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

#include "fs/common/clock.h"

namespace vexa::test {

// How much time tests have skipped. Real time doesn't count, so a slow machine doesn't matter. Not
// quite exact.
inline int64_t SkippedMs() {
  const auto real = std::chrono::steady_clock::now().time_since_epoch();
  return fs::clk::MonoMs() - std::chrono::duration_cast<std::chrono::milliseconds>(real).count();
}

// Lives from the program's start, or else waits that began before a test moved the clocks would go
// on in real time.
inline fs::clk::TestTime testTime;

// Makes time run fifty times as fast, which leaves each call six real seconds.
class FastTime {
 public:
  FastTime() : thread_([this] { Run(); }) {}
  ~FastTime() {
    stop_ = true;
    thread_.join();
  }

 private:
  void Run() {
    while (!stop_) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      testTime.Advance(50);
    }
  }

  std::atomic<bool> stop_{false};
  std::thread thread_;
};

}  // namespace vexa::test
