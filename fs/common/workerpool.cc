#include "fs/common/workerpool.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/thread.h"
#include "fs/common/throttle.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

constexpr int kManyThreads = 256;  // up to this many, for jobs that wait; above, for stuck ones
constexpr int64_t kMaxWaitMs = 100;
constexpr int kFewJobs = 8;  // if fewer were taken in that time, most threads are stuck
constexpr int64_t kIdleMs = 30'000;

std::atomic<int> numThreads{0};  // of all pools
// While threads lack: 1 for one that goes on with its work, -1 for one that takes steps.
thread_local int side = 0;
thread_local bool isStarting = true;

// Never destroyed: its threads may outlive main().
Workers& ThePool() {
  static Workers& pool = *new Workers({.name = "vexa.worker", .atOnce = 64});
  return pool;
}

}  // namespace

GlobalDispatchWA* Workers::MakeStep(std::function<void()> job) {
  struct Job {
    std::function<void()> body;
    GlobalDispatchWA step = {};
  };
  auto* const made = new Job{std::move(job)};
  made->step.arg = made;
  made->step.cb = [](void* arg, int) {
    const std::unique_ptr<Job> self(static_cast<Job*>(arg));
    self->body();
  };
  return &made->step;
}

void Workers::Run(GlobalDispatchWA* step) {
  MutexLock lock(mtx_);
  Append(step);
  Idle* const worker = NextToWake();
  lock.Unlock();  // the worker needs it at once
  if (worker) worker->wake.NotifyOne();
}

void Workers::Append(GlobalDispatchWA* step) {
  step->dueMs = clk::MonoMs();
  queue_.Append(step, step);
  ++queued_;
}

Workers::Idle* Workers::NextToWake() {
  if (queued_ <= starting_ || isWaking_) return nullptr;
  if (Idle* const worker = idle_) {
    idle_ = worker->below;
    worker->isWoken = isWaking_ = true;
    return worker;
  }
  if (threads_ < options_.atOnce && clk::MonoMs() >= refusedMs_ + kMaxWaitMs) {
    StartWorkers(std::min(queued_ - starting_, options_.atOnce - threads_));
  } else {
    Watch(clk::MonoMs() + kMaxWaitMs);
  }
  return nullptr;
}

void Workers::RunAfter(int64_t ms, GlobalDispatchWA* step) {
  MutexLock lock(mtx_);
  step->dueMs = clk::MonoMsIn(ms);
  timers_[step->dueMs].Append(step, step);
  Watch(step->dueMs + 1);
}

bool Workers::TryRunAfter(int64_t ms, GlobalDispatchWA* step) {
  MutexLock lock(mtx_);
  step->dueMs = clk::MonoMsIn(ms);
  if (!TryWatch(step->dueMs + 1)) return false;
  timers_[step->dueMs].Append(step, step);
  return true;
}

bool Workers::ReserveThread() {
  MutexLock lock(mtx_);
  keptUntilMs_ = clk::MonoMs() + kIdleMs;
  if (threads_ == 0 && TryWatch(keptUntilMs_)) StartWorkers(1);
  return threads_ > 0 && !LacksThreads();
}

void Workers::StartWorkers(int count) {
  // Once workers take up all threads that the system allows, it would be too late.
  if (!watching_) Watch(clk::MonoMs() + kIdleMs);
  for (int i = 0; i < count; ++i) {
    const std::string name = options_.name + std::to_string(threads_);
    const int err = StartThread(name.c_str(), [this] {
      while (GlobalDispatchWA* const step = NextStep()) step->cb(step->arg, step->err);
    });
    if (err != 0) {
      // Out of threads for now. The job stays queued; the watcher tries again.
      refusedMs_ = clk::MonoMs();
      static Throttle throttle(5000, INT_MAX);
      if (throttle.Count()) {
        TRACE(FSCommon, ERROR, "Cannot start a worker thread, %d run, error %d", threads_, err);
      }
      Watch(clk::MonoMs() + kMaxWaitMs);
      return;
    }
    ++threads_;
    ++numThreads;
    ++starting_;
  }
}

bool Workers::AwaitStep() {
  Idle* const me = spare_ ? spare_ : new Idle;
  if (spare_) spare_ = spare_->below;
  me->below = idle_;
  idle_ = me;
  int64_t until = clk::MonoMs() + kIdleMs;
  while (!me->isWoken) {
    if (me->wake.WaitUntil(mtx_, until)) continue;
    if (threads_ > std::max(options_.kept, clk::MonoMs() < keptUntilMs_ ? 1 : 0)) break;
    until += kIdleMs;
  }
  const bool isWoken = std::exchange(me->isWoken, false);
  if (isWoken) {
    isWaking_ = false;
  } else {
    Idle** link = &idle_;
    while (*link != me) link = &(*link)->below;
    *link = me->below;
  }
  me->below = spare_;
  spare_ = me;
  return isWoken;
}

// Null when the thread has been idle for long and has to end.
GlobalDispatchWA* Workers::NextStep() {
  MutexLock lock(mtx_);
  // Only now, when it takes a step, or another thread would be started for that step.
  if (std::exchange(isStarting, false)) --starting_;
  while (queue_.Empty()) {
    refusedMs_ = 0;
    TakeSide(0);
    if (AwaitStep()) continue;
    --threads_;
    --numThreads;
    return nullptr;
  }
  TakeSide(LacksThreads() ? -1 : 0);
  GlobalDispatchWA* const step = queue_.PopFront();
  --queued_;
  ++taken_;
  Idle* const worker = NextToWake();
  lock.Unlock();
  if (worker) worker->wake.NotifyOne();
  return step;
}

void Workers::TakeSide(int next) {
  balance_ += next - side;
  side = next;
}

bool Workers::JoinSmallerHalf() {
  MutexLock lock(mtx_);
  TakeSide(0);
  TakeSide(balance_ < 0 ? 1 : -1);
  return side > 0;
}

void Workers::Watch(int64_t untilMs) {
  while (!TryWatch(untilMs)) {
    // There is no worker either, so the caller has to wait until a thread can be had.
    mtx_.Unlock();
    clk::SleepMs(10);
    mtx_.Lock();
  }
}

bool Workers::TryWatch(int64_t untilMs) {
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

void Workers::WatchLoop() {
  MutexLock lock(mtx_);
  int64_t idleSince = clk::MonoMs(), lastGrown = 0;
  for (;;) {
    while (watch_.WaitUntil(mtx_, watchUntil_)) {
    }
    const int64_t now = clk::MonoMs();
    while (!timers_.empty() && timers_.begin()->first < now) {
      for (StepList due = timers_.extract(timers_.begin()).mapped(); !due.Empty();) {
        Append(due.PopFront());
        if (Idle* const worker = NextToWake()) worker->wake.NotifyOne();
      }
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

    if (!timers_.empty() || !queue_.Empty() || threads_ > 0) idleSince = now;
    if (now >= idleSince + kIdleMs) {
      watching_ = false;
      return;
    }
    watchUntil_ = idleSince + kIdleMs;
    if (!timers_.empty()) watchUntil_ = std::min(watchUntil_, timers_.begin()->first + 1);
    if (!queue_.Empty()) watchUntil_ = std::min(watchUntil_, now + kMaxWaitMs);
  }
}

void WorkerPool::Run(std::function<void()> job) { Run(Workers::MakeStep(std::move(job))); }

void WorkerPool::Run(GlobalDispatchWA* step) { ThePool().Run(step); }

void WorkerPool::Run(DispatchCallback cb, void* arg, int err, GlobalDispatchWA* step) {
  step->cb = cb;
  step->arg = arg;
  step->err = err;
  Run(step);
}

void WorkerPool::RunAfter(int64_t ms, std::function<void()> job) {
  RunAfter(ms, Workers::MakeStep(std::move(job)));
}

void WorkerPool::RunAfter(int64_t ms, GlobalDispatchWA* step) { ThePool().RunAfter(ms, step); }

bool WorkerPool::TryRunAfter(int64_t ms, GlobalDispatchWA* step) {
  return ThePool().TryRunAfter(ms, step);
}

bool WorkerPool::ReserveThread() { return ThePool().ReserveThread(); }

int WorkerPool::Threads() { return numThreads; }

}  // namespace vexa::fs
