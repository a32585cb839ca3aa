// Threads for work that has to wait: closes, reports of failed nodes, batched gets, whatever must
// not hold up a scheduler queue or a flusher.
//
// A job may block for as long as it likes, also on another job: one is started as soon as it is
// given, on an idle thread or on a new one. Beyond 64 threads, new ones come only once a job has
// waited for 100 ms, for a single call can give a thousand jobs at a time, and beyond 256 only
// while hardly any job comes to an end. Threads without work end after a while.
//
// Jobs run as nobody in particular: one that acts for a user has to bring that user along. The
// process may exit at any time; jobs still running or waiting then end with it.
#pragma once

#include <cstdint>
#include <functional>

#include "fs/common/workarea.h"

namespace vexa::fs {

class WorkerPool {
 public:
  static void Run(std::function<void()> job);

  // The same without allocating: the link is part of the caller's work area.
  static void Run(GlobalDispatchWA* step);  // its cb, arg and err are filled in
  static void Run(DispatchCallback cb, void* arg, int err, GlobalDispatchWA* step);

  // Runs it not before `ms` have passed.
  static void RunAfter(int64_t ms, std::function<void()> job);
  static void RunAfter(int64_t ms, GlobalDispatchWA* step);

  // `cb` gets the job's result on the queue that the calling thread serves, or on the pool if it
  // serves none. The scheduler has the code.
  static void RunForQueue(std::function<int()> job, DispatchCallback cb, void* arg);

  // For statistics and tests.
  static int Threads();
};

}  // namespace vexa::fs
