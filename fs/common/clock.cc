/*
 * Reads the clocks, sleeps and waits on condition variables, in a way that tests can speed up.
 * Both clocks add offsetNs, which Advance and skipped sleeps move forward. Real waiting is cut
 * into short slices while a TestTime exists, so that a waiting thread soon notices a moved clock.
 */
#include "fs/common/clock.h"

#include <time.h>

#include <algorithm>
#include <atomic>

#include "fs/common/mutex.h"

namespace vexa::fs {
namespace clk {
namespace {

constexpr int64_t kTestSliceMs = 2;

std::atomic<int64_t> offsetNs{0};
std::atomic<int> testTimes{0};
std::atomic<bool> skipSleeps{false};

int64_t ReadClock(clockid_t id) {
  timespec ts;
  clock_gettime(id, &ts);
  return ts.tv_sec * 1000000000LL + ts.tv_nsec;
}

void RealSleepMs(int64_t ms) {
  const NoCancel wait;
  timespec left = {static_cast<time_t>(ms / 1000), static_cast<long>(ms % 1000 * 1000000)};
  while (nanosleep(&left, &left) != 0) {
  }
}

}  // namespace

int64_t MonoNs() { return ReadClock(CLOCK_MONOTONIC) + offsetNs.load(std::memory_order_relaxed); }

int64_t MonoMsIn(int64_t ms) {
  // Bounds the sum, so that a huge timeout can't overflow the deadline.
  constexpr int64_t kNever = int64_t{1} << 50;
  return MonoMs() + std::clamp<int64_t>(ms, 0, kNever);
}

int64_t WallNs() { return ReadClock(CLOCK_REALTIME) + offsetNs.load(std::memory_order_relaxed); }

int64_t WaitSliceMs(int64_t ms) {
  if (testTimes.load(std::memory_order_relaxed) == 0) return ms;
  // A negative time passes unchanged outside tests; here it becomes a slice as well.
  return ms < 0 ? kTestSliceMs : std::min(ms, kTestSliceMs);
}

void SleepMs(int64_t ms) {
  if (ms <= 0) return;
  if (skipSleeps.load(std::memory_order_relaxed)) {
    offsetNs.fetch_add(ms * 1000000, std::memory_order_relaxed);
    RealSleepMs(1);  // lets other threads run, as a real sleep does
    return;
  }
  RestMs(ms);
}

void RestMs(int64_t ms) {
  const int64_t until = MonoMs() + ms;
  // Measures against MonoMs after each slice, so Advance can end the rest early.
  for (int64_t left = ms; left > 0; left = until - MonoMs()) RealSleepMs(WaitSliceMs(left));
}

TestTime::TestTime() { testTimes.fetch_add(1); }

TestTime::~TestTime() {
  // The offset stays, because the monotonic clock must not go back.
  skipSleeps = false;
  testTimes.fetch_sub(1);
}

void TestTime::Advance(int64_t ms) { offsetNs.fetch_add(ms * 1000000); }

void TestTime::SkipSleeps(bool skip) { skipSleeps = skip; }

}  // namespace clk

CondVar::CondVar() {
  pthread_condattr_t attr;
  pthread_condattr_init(&attr);
  pthread_condattr_setclock(&attr, CLOCK_MONOTONIC);
  pthread_cond_init(&c_, &attr);
  pthread_condattr_destroy(&attr);
}

bool CondVar::WaitUntil(Mutex& m, int64_t deadlineMs) {
  const int64_t left = deadlineMs - clk::MonoMs();
  if (left <= 0) return false;
  timespec until;
  // The real clock without offsetNs, as the condition variable was set up to use.
  clock_gettime(CLOCK_MONOTONIC, &until);
  const int64_t slice = std::min<int64_t>(clk::WaitSliceMs(left), 1000LL * 86400 * 365);
  until.tv_sec += slice / 1000;
  until.tv_nsec += slice % 1000 * 1000000;
  // 900 ms plus a slice of 200 ms becomes one second and 100 ms; pthread_cond_timedwait refuses
  // larger nanoseconds.
  if (until.tv_nsec >= 1000000000) {
    until.tv_nsec -= 1000000000;
    ++until.tv_sec;
  }
  const NoCancel wait;
  pthread_cond_timedwait(&c_, &m.m_, &until);
  // True also after a mere slice or a spurious wake-up, so callers check their condition and wait
  // again.
  return clk::MonoMs() < deadlineMs;
}

}  // namespace vexa::fs
