// Threads for work that has to wait: closes, reports of failed nodes, batched gets, and everything
// else that must not hold up a scheduler queue or a flusher.
//
// A job may block as long as it likes, even on another job: every job is started at once, on an
// idle thread or on a new one. A single call may give a thousand jobs at a time, so beyond 64
// threads, a new one is started only when a job has waited for 100 ms, and beyond 256 only while
// hardly any job ends. Threads without work end after a while.
//
// Jobs don't inherit the user of the thread that gives them: a job that acts for a user has to
// install that user itself. The process may exit at any time; jobs still running or waiting then
// end with it.
#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <functional>
#include <map>

#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

// A pool of threads. WorkerPool is one for all; another one has its own threads, for jobs that
// those of the first may wait for. Lives as long as the process.
class Workers {
 public:
  struct Options {
    const char* name;      // of its threads, before their number
    int atOnce = INT_MAX;  // up to this many, a new thread starts at once
    int kept = 0;          // this many stay, for a process that may start no further ones
  };
  explicit Workers(const Options& options) : options_(options) {}

  void Run(GlobalDispatchWA* step);  // see WorkerPool
  void RunAfter(int64_t ms, GlobalDispatchWA* step);
  bool TryRunAfter(int64_t ms, GlobalDispatchWA* step);
  bool ReserveThread();
  // Decides whether a step's thread goes on with other work. While threads lack, only half of them
  // do. The others take the next steps, which might wait for ever otherwise. Not all do that, or
  // steps that hang would take them all.
  bool DecideToGoOn() { return !LacksThreads() || JoinSmallerHalf(); }
  // A step that does the job once, and then frees itself.
  static GlobalDispatchWA* MakeStep(std::function<void()> job);

 private:
  // A thread that is idle. Kept for the next one, since it may still be notified when it has woken.
  struct Idle {
    CondVar wake;
    bool isWoken = false;
    Idle* below = nullptr;
  };

  void Append(GlobalDispatchWA* step) VEXA_REQUIRES(mtx_);
  // Finds threads for what is queued. Returns an idle one that the caller has to wake, or null.
  // Only one is being woken at a time, and that one wakes the next: it takes longer than queueing a
  // step.
  Idle* NextToWake() VEXA_REQUIRES(mtx_);
  // False after a long time without one.
  bool AwaitStep() VEXA_REQUIRES(mtx_);
  void StartWorkers(int count) VEXA_REQUIRES(mtx_);
  // Waits until there is a watcher, without the lock meanwhile.
  void Watch(int64_t untilMs) VEXA_REQUIRES(mtx_);
  // False when no thread can be had.
  bool TryWatch(int64_t untilMs) VEXA_REQUIRES(mtx_);
  GlobalDispatchWA* NextStep();
  // True while steps wait because the system allows no further thread.
  bool LacksThreads() const { return refusedMs_.load(std::memory_order_relaxed) != 0; }
  void TakeSide(int next) VEXA_REQUIRES(mtx_);
  bool JoinSmallerHalf();  // true: of those that go on
  void WatchLoop();

  const Options options_;
  Mutex mtx_;
  StepList queue_ VEXA_GUARDED_BY(mtx_);  // dueMs: when the step was queued
  int queued_ VEXA_GUARDED_BY(mtx_) = 0;
  int taken_ VEXA_GUARDED_BY(mtx_) = 0;  // from the queue, since more threads were last wanted
  // The last one to become idle comes first, so that others can end.
  Idle* idle_ VEXA_GUARDED_BY(mtx_) = nullptr;
  Idle* spare_ VEXA_GUARDED_BY(mtx_) = nullptr;
  bool isWaking_ VEXA_GUARDED_BY(mtx_) = false;
  int threads_ VEXA_GUARDED_BY(mtx_) = 0;
  // The last of them stays so long, even if idle.
  int64_t keptUntilMs_ VEXA_GUARDED_BY(mtx_) = 0;
  int starting_ VEXA_GUARDED_BY(mtx_) = 0;  // those of them that have yet to ask for a step
  // When the system last refused a thread; 0 once the queue has been empty again.
  std::atomic<int64_t> refusedMs_ = 0;
  int balance_ VEXA_GUARDED_BY(mtx_) = 0;  // the sum of all threads' `side`

  // The watcher is a thread that exists while there are timers or workers.
  std::map<int64_t, StepList> timers_ VEXA_GUARDED_BY(mtx_);  // by due time
  CondVar watch_;
  bool watching_ VEXA_GUARDED_BY(mtx_) = false;
  int64_t watchUntil_ VEXA_GUARDED_BY(mtx_) = 0;
};

class WorkerPool {
 public:
  static void Run(std::function<void()> job);

  // The same without allocating: the step is part of the caller's work area.
  static void Run(GlobalDispatchWA* step);  // its cb, arg and err are filled in
  static void Run(DispatchCallback cb, void* arg, int err, GlobalDispatchWA* step);

  // Runs the job after `ms` or a little later.
  static void RunAfter(int64_t ms, std::function<void()> job);
  static void RunAfter(int64_t ms, GlobalDispatchWA* step);
  // The others wait while the system allows no thread at all. This one returns false then.
  static bool TryRunAfter(int64_t ms, GlobalDispatchWA* step);

  // For threads that can also do without the pool. False while the system allows it too few
  // threads; otherwise, it has one for the next half minute at least.
  static bool ReserveThread();

  // `cb` gets the job's result on the queue that the calling thread serves, or on the pool if it
  // serves none. The scheduler has the code.
  static void RunForQueue(std::function<int()> job, DispatchCallback cb, void* arg);

  // Those of all pools, for statistics and tests.
  static int Threads();
};

}  // namespace vexa::fs
