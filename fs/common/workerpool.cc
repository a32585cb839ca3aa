#include "fs/common/workerpool.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/mutex.h"
#include "fs/common/thread.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

constexpr int kFreeThreads = 64;   // up to this many, a new thread starts at once,
constexpr int kManyThreads = 256;  // up to this many, for jobs that wait; above, for stuck ones
constexpr int64_t kMaxWaitMs = 100;
constexpr int kFewJobs = 8;  // if fewer were taken in that time, most threads are stuck
constexpr int64_t kIdleMs = 30'000;

// A thread without work gets its next job handed over directly; jobs queue only while no thread
// is idle.
class Pool {
 public:
  void Submit(GlobalDispatchWA* step);
  void SubmitAfter(int64_t ms, GlobalDispatchWA* step);
  bool TrySubmitAfter(int64_t ms, GlobalDispatchWA* step);
  int Threads();

 private:
  // A thread that is idle. Kept for the next one, since it may still be notified when it has woken.
  struct Idle {
    CondVar wake;
    GlobalDispatchWA* step = nullptr;
    Idle* below = nullptr;
  };

  // Returns the thread to wake, or null.
  Idle* SubmitLocked(GlobalDispatchWA* step) VEXA_REQUIRES(mtx_);
  void StartWorkers(int count) VEXA_REQUIRES(mtx_);
  // Waits until there is a watcher, without the lock meanwhile.
  void Watch(int64_t untilMs) VEXA_REQUIRES(mtx_);
  // False when no thread can be had.
  bool TryWatch(int64_t untilMs) VEXA_REQUIRES(mtx_);
  GlobalDispatchWA* NextStep();
  void WatchLoop();

  Mutex mtx_;
  StepList queue_ VEXA_GUARDED_BY(mtx_);  // dueMs: when the step was queued
  int queued_ VEXA_GUARDED_BY(mtx_) = 0;
  int taken_ VEXA_GUARDED_BY(mtx_) = 0;  // from the queue, since more threads were last wanted
  // The last one to become idle comes first, so that others can end.
  Idle* idle_ VEXA_GUARDED_BY(mtx_) = nullptr;
  Idle* spare_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int threads_ VEXA_GUARDED_BY(mtx_) = 0;
  int starting_ VEXA_GUARDED_BY(mtx_) = 0;  // those of them that have yet to ask for a step

  // The watcher is a thread that exists while there are timers or workers.
  StepList timers_ VEXA_GUARDED_BY(mtx_);
  CondVar watch_;
  bool watching_ VEXA_GUARDED_BY(mtx_) = false;
  int64_t watchUntil_ VEXA_GUARDED_BY(mtx_) = 0;
};

// Never destroyed: its threads may outlive main().
Pool& ThePool() {
  static Pool* const pool = new Pool;
  return *pool;
}

void Pool::Submit(GlobalDispatchWA* step) {
  MutexLock lock(mtx_);
  Idle* const worker = SubmitLocked(step);
  lock.Unlock();  // the worker needs it at once
  if (worker) worker->wake.NotifyOne();
}

Pool::Idle* Pool::SubmitLocked(GlobalDispatchWA* step) {
  if (Idle* const worker = idle_) {
    idle_ = worker->below;
    worker->step = step;
    return worker;
  }
  step->dueMs = clk::MonoMs();
  queue_.Append(step, step);
  ++queued_;
  if (queued_ <= starting_) return nullptr;
  if (threads_ < kFreeThreads) {
    StartWorkers(1);
  } else {
    Watch(step->dueMs + kMaxWaitMs);
  }
  return nullptr;
}

void Pool::SubmitAfter(int64_t ms, GlobalDispatchWA* step) {
  MutexLock lock(mtx_);
  step->dueMs = clk::MonoMsIn(ms);
  timers_.InsertByDue(step);
  Watch(step->dueMs + 1);
}

bool Pool::TrySubmitAfter(int64_t ms, GlobalDispatchWA* step) {
  MutexLock lock(mtx_);
  step->dueMs = clk::MonoMsIn(ms);
  if (!TryWatch(step->dueMs + 1)) return false;
  timers_.InsertByDue(step);
  return true;
}

int Pool::Threads() {
  MutexLock lock(mtx_);
  return threads_;
}

void Pool::StartWorkers(int count) {
  // Once workers take up all threads that the system allows, it would be too late.
  if (!watching_) Watch(clk::MonoMs() + kIdleMs);
  for (int i = 0; i < count; ++i) {
    const int err = StartThread("vexa.worker", [this] {
      {
        MutexLock lock(mtx_);
        --starting_;
      }
      while (GlobalDispatchWA* const step = NextStep()) step->cb(step->arg, step->err);
    });
    if (err != 0) {
      // Out of threads for now. The job stays queued; the watcher tries again.
      TRACE(FSCommon, ERROR, "Cannot start a worker thread, %d run, error %d", threads_, err);
      Watch(clk::MonoMs() + kMaxWaitMs);
      return;
    }
    ++threads_;
    ++starting_;
  }
}

// Null when the thread has been idle for long and has to end.
GlobalDispatchWA* Pool::NextStep() {
  MutexLock lock(mtx_);
  if (!queue_.Empty()) {
    --queued_;
    ++taken_;
    return queue_.PopFront();
  }
  Idle* const me = spare_ ? spare_ : new Idle;
  if (spare_) spare_ = spare_->below;
  me->below = idle_;
  idle_ = me;
  const int64_t until = clk::MonoMs() + kIdleMs;
  while (!me->step && me->wake.WaitUntil(mtx_, until)) {
  }
  GlobalDispatchWA* const step = std::exchange(me->step, nullptr);
  if (!step) {
    Idle** link = &idle_;
    while (*link != me) link = &(*link)->below;
    *link = me->below;
    --threads_;
  }
  me->below = spare_;
  spare_ = me;
  return step;
}

void Pool::Watch(int64_t untilMs) {
  while (!TryWatch(untilMs)) {
    // There is no worker either, so the caller has to wait until a thread can be had.
    mtx_.Unlock();
    clk::SleepMs(10);
    mtx_.Lock();
  }
}

bool Pool::TryWatch(int64_t untilMs) {
  if (!watching_) {
    if (StartThread("vexa.timer", [this] { WatchLoop(); }) != 0) return false;
    watching_ = true;
    watchUntil_ = untilMs;
  } else if (untilMs < watchUntil_) {
    watchUntil_ = untilMs;
    watch_.NotifyOne();
  }
  return true;
}

void Pool::WatchLoop() {
  MutexLock lock(mtx_);
  int64_t idleSince = clk::MonoMs(), lastGrown = 0;
  for (;;) {
    while (watch_.WaitUntil(mtx_, watchUntil_)) {
    }
    const int64_t now = clk::MonoMs();
    for (StepList due = timers_.TakeDue(now); !due.Empty();) {
      if (Idle* const worker = SubmitLocked(due.PopFront())) worker->wake.NotifyOne();
    }

    // The number grows by an eighth at a time. So jobs that wait for each other make progress, but
    // a flood of short jobs doesn't create thousands of threads.
    if (!queue_.Empty() && now >= std::max(queue_.head->dueMs, lastGrown) + kMaxWaitMs) {
      // While new threads still wait for a processor, jobs only look stuck.
      const bool areStuck = taken_ < kFewJobs && starting_ == 0;
      if (areStuck || threads_ < kManyThreads) {
        StartWorkers(std::min(threads_ / 8 + 1, queued_ - starting_));
      }
      taken_ = 0;
      lastGrown = now;
    }

    if (!timers_.Empty() || !queue_.Empty() || threads_ > 0) idleSince = now;
    if (now >= idleSince + kIdleMs) {
      watching_ = false;
      return;
    }
    watchUntil_ = idleSince + kIdleMs;
    if (!timers_.Empty()) watchUntil_ = std::min(watchUntil_, timers_.head->dueMs + 1);
    if (!queue_.Empty()) watchUntil_ = std::min(watchUntil_, now + kMaxWaitMs);
  }
}

struct Job {
  std::function<void()> body;
  GlobalDispatchWA step = {};

  static Job* Make(std::function<void()> body) {
    auto* const job = new Job{.body = std::move(body)};
    job->step.arg = job;
    job->step.cb = [](void* arg, int) {
      const std::unique_ptr<Job> self(static_cast<Job*>(arg));
      self->body();
    };
    return job;
  }
};

}  // namespace

void WorkerPool::Run(std::function<void()> job) { Run(&Job::Make(std::move(job))->step); }

void WorkerPool::Run(GlobalDispatchWA* step) { ThePool().Submit(step); }

void WorkerPool::Run(DispatchCallback cb, void* arg, int err, GlobalDispatchWA* step) {
  step->cb = cb;
  step->arg = arg;
  step->err = err;
  Run(step);
}

void WorkerPool::RunAfter(int64_t ms, std::function<void()> job) {
  RunAfter(ms, &Job::Make(std::move(job))->step);
}

void WorkerPool::RunAfter(int64_t ms, GlobalDispatchWA* step) { ThePool().SubmitAfter(ms, step); }

bool WorkerPool::TryRunAfter(int64_t ms, GlobalDispatchWA* step) {
  return ThePool().TrySubmitAfter(ms, step);
}

int WorkerPool::Threads() { return ThePool().Threads(); }

}  // namespace vexa::fs
