/*
 * Tests waiting under a `TestTime`, where sleeps of minutes end because another thread advances
 * the clock or because sleeps are skipped. Real time only serves to give up on waits that don't
 * react.
 */
#include "fs/common/clock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

TEST(ClockTest, AdvancingEndsSleepsAndTimedWaits) {
  clk::TestTime time;
  Mutex m;
  CondVar changed;
  std::thread sleeper([] { clk::SleepMs(90'000); });
  std::thread waiter([&] {
    MutexLock lock(m);
    const int64_t deadline = clk::MonoMs() + 60'000;
    while (changed.WaitUntil(m, deadline)) {
    }
    EXPECT_GE(clk::MonoMs(), deadline);
  });
  const auto start = std::chrono::steady_clock::now();
  std::thread advance([&] {
    // 100 steps of 1 s exceed both the sleep of 90 s and the wait of 60 s.
    for (int i = 0; i < 100; ++i) {
      time.Advance(1000);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  sleeper.join();
  waiter.join();
  advance.join();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(ClockTest, SkippedSleepsMoveTheClocks) {
  clk::TestTime time;
  time.SkipSleeps();
  const int64_t mono = clk::MonoMs(), wall = clk::WallMs();
  clk::SleepMs(90'000);
  EXPECT_GE(clk::MonoMs() - mono, 90'000);
  EXPECT_GE(clk::WallMs() - wall, 90'000);

  std::atomic<bool> rested{false};
  std::thread thread([&] {
    clk::RestMs(86'400'000);
    rested = true;
  });
  // This sleep is skipped at once, but the rest in the other thread must last until the clock is
  // advanced by the full day.
  clk::SleepMs(1000);
  EXPECT_FALSE(rested);
  time.Advance(86'400'000);
  thread.join();
}

}  // namespace
}  // namespace vexa::fs
