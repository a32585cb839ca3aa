/*
 * Tests the pool that runs jobs and timers on shared threads, and the signals that new threads
 * receive. Jobs count in atomics that the tests poll, because the pool offers no way here to wait
 * for a job. Jobs and timers refer to local variables, so each test waits for all of its own
 * before it returns. Where time matters, a test clock is advanced by hand instead of waiting.
 */
#include "fs/common/workerpool.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <latch>
#include <limits>
#include <thread>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/sparememory.h"
#include "fs/common/thread.h"

namespace vexa::fs {
namespace {

// Polls until the condition holds, without a limit. With a test clock each round also moves it by
// 10 ms, so whatever waits for a timeout gets on.
template <typename Condition>
void WaitFor(Condition condition, clk::TestTime* time = nullptr) {
  while (!condition()) {
    if (time) time->Advance(10);
    usleep(100);  // dozens of threads may wait here for one that needs a processor
  }
}

// The tests with forked children have to run first, as these would lack the threads of the pool.
TEST(WorkerPool, JobsRunWithoutNewThreads) {
  const auto run = [] {
    // A child that hangs is ended by SIGALRM after a minute and so fails the check for exit code
    // 0. The other exit codes tell which step failed.
    alarm(60);
    if (geteuid() == 0 && setuid(65534) != 0) _exit(1);  // limits don't apply to root
    constexpr int kBusy = 64;
    std::atomic<int> started{0}, finished{0};
    std::atomic<bool> goOn{false};
    for (int i = 0; i < kBusy; ++i) {
      WorkerPool::Run([&] {
        ++started;
        WaitFor([&] { return goOn.load(); });
        ++finished;
      });
    }
    // All 64 jobs must hold a thread before the limit is set. Otherwise their own threads might be
    // refused, too.
    WaitFor([&] { return started == kBusy; });
    const rlimit none = {1, 1};
    if (setrlimit(RLIMIT_NPROC, &none) != 0) _exit(2);
    // No thread can be started for this job. It runs once goOn lets the busy ones finish and a
    // thread becomes free.
    WorkerPool::Run([&] { ++finished; });  // must not wait: other jobs may depend on it
    goOn = true;
    WaitFor([&] { return finished == kBusy + 1; });
    _exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

// Memory may be freed by a thread that others wait for.
TEST(WorkerPool, SpareMemoryNeverWaitsForThreads) {
  const auto run = [] {
    alarm(60);
    if (geteuid() == 0 && setuid(65534) != 0) _exit(1);  // limits don't apply to root
    clk::TestTime time;
    time.SkipSleeps();
    std::atomic<bool> submits{false}, ran{false};
    // Has to exist before the limit, which would prevent this thread as well.
    std::thread submitter([&] {
      WaitFor([&] { return submits.load(); });
      WorkerPool::Run([&] { ran = true; });
    });
    rlimit before;
    getrlimit(RLIMIT_NPROC, &before);
    // Only the soft limit drops, so it can be raised again below.
    const rlimit none = {1, before.rlim_max};
    if (setrlimit(RLIMIT_NPROC, &none) != 0) _exit(2);

    auto& spare = *new SpareMemory(10);
    const auto keep = [&spare] { spare.Keep(new (::operator new(100)) SpareMemory::Block); };
    keep();
    // Without a thread that could free it later, the block is not kept.
    if (spare.chains() != 0) _exit(3);
    submits = true;
    const int64_t start = clk::MonoMs();
    // Nothing here advances the clock. It moves by the skipped sleeps of the submitter, which
    // tries again and again to get a thread.
    WaitFor([&] { return clk::MonoMs() > start + 5'000; });  // it sleeps again and again
    // Must return at once even now, while another thread is stuck in the pool.
    keep();
    if (spare.chains() != 0 || ran) _exit(4);

    setrlimit(RLIMIT_NPROC, &before);
    submitter.join();
    WaitFor([&] { return ran.load(); });
    time.SkipSleeps(false);
    keep();
    // Threads can be started again, so the block is kept, in builds that keep memory at all. It
    // goes as the clock advances.
    if (spare.chains() != (SpareMemory::kIsUsed ? 1 : 0)) _exit(5);
    WaitFor([&] { return spare.chains() == 0; }, &time);
    _exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(WorkerPool, EveryJobRunsOnce) {
  constexpr int kSubmitters = 8, kJobs = 5000;
  std::atomic<int> ran{0};
  std::vector<std::thread> submitters;
  for (int i = 0; i < kSubmitters; ++i) {
    submitters.emplace_back([&ran] {
      for (int j = 0; j < kJobs; ++j) {
        WorkerPool::Run([&ran] { ++ran; });
        if (j % 50 == 0) std::this_thread::yield();
      }
    });
  }
  for (std::thread& t : submitters) t.join();
  // A lost job would leave the count below 40,000 and the test would hang here.
  WaitFor([&] { return ran == kSubmitters * kJobs; });
  EXPECT_LE(WorkerPool::Threads(), 64 + 16);
}

TEST(Threads, GetSignalsOfGarbageCollectorsOnly) {
  using Signals = std::vector<int>;
  const Signals all = {SIGPWR, SIGXCPU, SIGRTMIN, SIGRTMAX, SIGTERM};
  // Those that a new thread gets if the program handles `handled`.
  const auto got = [&](const Signals& handled, const struct sigaction& action) {
    // Installs the handlers first, as a new thread's mask depends on those present when it starts.
    // All are reset to the default before the next case.
    for (const int sig : handled) sigaction(sig, &action, nullptr);
    sigset_t blocked;
    std::latch isKnown(1);
    const auto tell = [&] {
      pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
      isKnown.count_down();
    };
    EXPECT_EQ(StartThread("test", tell), 0);
    // The thread writes `blocked` before it counts down, so the mask may be read only after this.
    isKnown.wait();
    Signals result = all;
    std::erase_if(result, [&](int sig) { return sigismember(&blocked, sig) == 1; });
    for (const int sig : all) signal(sig, SIG_DFL);
    return result;
  };
  struct sigaction brief = {}, full = {}, resume, fault = {}, before;
  brief.sa_handler = full.sa_handler = fault.sa_handler = [](int) {};
  sigfillset(&full.sa_mask);
  resume = full;
  // Any other function of the right type would do: what counts is that SIGPWR's handler differs
  // from that of the rest.
  resume.sa_handler = _exit;
  EXPECT_EQ(got({}, brief), Signals{});
  EXPECT_EQ(got(all, brief), Signals{});
  EXPECT_EQ(got({SIGRTMIN}, full), Signals{});  // a timer's
  const Signals collectors = {SIGPWR, SIGXCPU, SIGRTMIN, SIGRTMAX};
  EXPECT_EQ(got(all, full), Signals{});  // Go's
  sigaction(SIGPWR, &resume, nullptr);
  EXPECT_EQ(got({SIGXCPU, SIGRTMIN, SIGRTMAX}, full), collectors);

  sigaddset(&fault.sa_mask, SIGRTMIN);  // as in .NET and Mono
  sigaction(SIGSEGV, &fault, &before);
  // The same handlers as in the case that gave nothing. The difference is the handler for SIGSEGV,
  // whose mask names SIGRTMIN.
  EXPECT_EQ(got(all, full), collectors);
  EXPECT_EQ(got(all, brief), Signals{SIGRTMIN});
  // A mask that blocks everything says nothing about SIGRTMIN in particular, so it doesn't count.
  sigaction(SIGSEGV, &full, nullptr);
  EXPECT_EQ(got(all, brief), Signals{});
  sigaction(SIGSEGV, &before, nullptr);
}

// True for any length of the queue, even if the watcher often wakes for timers or the machine is
// busy.
TEST(WorkerPool, SlowJobsShareThreads) {
  // The jobs sleep for 80 seconds in total, and a timer falls due in each of the first 500
  // milliseconds.
  constexpr int kJobs = 4000, kTimers = 500;
  std::atomic<int> ran{0};
  GlobalDispatchWA timers[kTimers];
  for (int ms = 0; ms < kTimers; ++ms) {
    timers[ms].cb = [](void* count, int) { ++*static_cast<std::atomic<int>*>(count); };
    timers[ms].arg = &ran;
    WorkerPool::RunAfter(ms, &timers[ms]);
  }
  for (int i = 0; i < kJobs; ++i) {
    WorkerPool::Run([&] {
      usleep(20'000);
      ++ran;
    });
  }
  int most = 0;
  WaitFor([&] {
    most = std::max(most, WorkerPool::Threads());
    return ran == kJobs + kTimers;
  });
  EXPECT_LT(most, 1000);
}

TEST(WorkerPool, JobsThatWaitForLaterOnesGetOn) {
  clk::TestTime time;
  constexpr int kJobs = 300;
  std::latch allStarted(kJobs);
  std::atomic<int> finished{0};
  for (int i = 0; i < kJobs; ++i) {
    WorkerPool::Run([&] {
      // No job gets past this before all 300 have started, so the pool has to add threads while
      // all it has are blocked.
      allStarted.arrive_and_wait();
      ++finished;
    });
  }
  WaitFor([&] { return finished == kJobs; }, &time);

  // After a long time without work, no thread is left.
  WaitFor([&] {
    time.Advance(1000);
    return WorkerPool::Threads() == 0;
  });
}

TEST(WorkerPool, TimersRunByDueTime) {
  // Static, because the pool still holds the pointer when the test is over. The largest delay also
  // must not overflow into a due time in the past.
  static GlobalDispatchWA never;
  never.cb = [](void*, int) { ADD_FAILURE() << "not in this life"; };
  WorkerPool::RunAfter(std::numeric_limits<int64_t>::max(), &never);
  clk::TestTime time;
  struct Timer {
    GlobalDispatchWA step;
    int64_t ranAt = 0;
    std::atomic<bool> ran{false};
  } timers[3];
  const int64_t start = clk::MonoMs();
  const int delays[] = {60'000, 5'000, 90'000};
  for (int i = 0; i < 3; ++i) {
    timers[i].step.arg = &timers[i];
    timers[i].step.cb = [](void* arg, int) {
      auto* timer = static_cast<Timer*>(arg);
      // A plain field: it is written before the atomic `ran`, so the test may read it once that is
      // true.
      timer->ranAt = clk::MonoMs();
      timer->ran = true;
    };
    WorkerPool::RunAfter(delays[i], &timers[i].step);
  }
  // By due time: 5, 60, 90 seconds, though queued as 60, 5, 90. Each round moves the clock to one
  // millisecond past the next due time, first to start + 5001.
  for (int i : {1, 0, 2}) {
    EXPECT_FALSE(timers[i].ran);
    time.Advance(start + delays[i] + 1 - clk::MonoMs());
    WaitFor([&] { return timers[i].ran.load(); });
    EXPECT_GE(timers[i].ranAt - start, delays[i]);
  }
}

}  // namespace
}  // namespace vexa::fs
