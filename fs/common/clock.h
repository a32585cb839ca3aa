// The one door to time. Everything in the library that reads a clock, sleeps or waits with a
// limit does it through here (timed waits on a condition: CondVar::WaitUntil), so that a test
// can let ninety seconds of back-off pass at once.
#pragma once

#include <cstdint>

namespace vexa::fs::clk {

// Never set back; for deadlines and durations.
int64_t MonoNs();
inline int64_t MonoMs() { return MonoNs() / 1000000; }
// What it will be in `ms`; now, when that is below 0. For some programs the largest number means
// never.
int64_t MonoMsIn(int64_t ms);

// Time since 1970; for time stamps that others see.
int64_t WallNs();
inline int64_t WallUs() { return WallNs() / 1000; }
inline int64_t WallMs() { return WallNs() / 1000000; }
inline int64_t WallSec() { return WallNs() / 1000000000; }

void SleepMs(int64_t ms);
// Between the passes of a thread that does something now and then. A test can't skip it: the clocks
// would race on, and the requests of others run out of time.
void RestMs(int64_t ms);

// How long a system call (epoll_wait, poll) may wait at a stretch when `ms` are left until
// something is due; -1, for ever, stays -1 outside tests. Call again until it is due.
int64_t WaitSliceMs(int64_t ms);

// Takes time into a test's hands for its lifetime. The clocks go on running and can be moved
// forward; all sleeps and timed waits of the process notice it within milliseconds.
class TestTime {
 public:
  TestTime();
  ~TestTime();
  TestTime(const TestTime&) = delete;
  TestTime& operator=(const TestTime&) = delete;

  void Advance(int64_t ms);
  // From now on SleepMs moves the clocks on instead of sleeping.
  void SkipSleeps(bool skip = true);
};

}  // namespace vexa::fs::clk
