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

#include <cstdint>
#include <functional>

#include "fs/common/workarea.h"

namespace vexa::fs {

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

  // `cb` gets the job's result on the queue that the calling thread serves, or on the pool if it
  // serves none. The scheduler has the code.
  static void RunForQueue(std::function<int()> job, DispatchCallback cb, void* arg);

  // For statistics and tests.
  static int Threads();
};

}  // namespace vexa::fs
