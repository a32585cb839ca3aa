// All use of time goes through here: everything in the library that reads a clock, sleeps or waits
// with a limit (for a condition: CondVar::WaitUntil). So a test can let ninety seconds of back-off
// pass at once.
#pragma once

#include <cstdint>

namespace vexa::fs::clk {

// Never set back; for deadlines and durations.
int64_t MonoNs();
inline int64_t MonoMs() { return MonoNs() / 1000000; }
// MonoMs() in `ms` from now, or now if `ms` is negative. Some programs pass the largest number for
// "never".
int64_t MonoMsIn(int64_t ms);

// Time since 1970; for time stamps that others see.
int64_t WallNs();
inline int64_t WallUs() { return WallNs() / 1000; }
inline int64_t WallMs() { return WallNs() / 1000000; }
inline int64_t WallSec() { return WallNs() / 1000000000; }

void SleepMs(int64_t ms);
// Sleeps between the rounds of a periodic thread. Tests can't skip this sleep: the clocks would
// race ahead, and requests would time out.
void RestMs(int64_t ms);

// How long a system call (epoll_wait, poll) may wait at a stretch when `ms` are left until
// something is due; -1, for ever, stays -1 outside tests. Call again until it is due.
int64_t WaitSliceMs(int64_t ms);

// While an object of this class lives, a test controls time. The clocks go on running and can be
// moved forward; all sleeps and timed waits of the process notice that within milliseconds.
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
