// Steps of asynchronous operations that may block: flushing a file's buffers, closing a stream,
// dropping the last reference of an inode. They run on the worker pool, which starts a thread when
// none is free, so one step may wait for another.
//
// Which thread runs my job?
//
//   it is given to     may wait for  and runs
//   -----------------  ------------  ------------------------------------------------------------
//   GlobalDispatch     nothing       on the one thread of its queue, after those before it
//   WorkerPool         anything      at once, on a thread of its own
//   AsyncTaskExecutor  anything      likewise, for the calling thread's user
//   ContainerLanes     a container   in its turn, so that a silent server keeps few threads
//   VexaThreadPool     a table       likewise; on other threads if it calls the program
//
// Threads without a queue, such as the program's own, have WorkerPool in place of GlobalDispatch.
#pragma once

#include <functional>

#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

// A member of the operation's work area.
struct AsyncTask {
  DispatchCallback func = nullptr;
  void* arg = nullptr;
  int err = 0;
  // The task acts for this user; null: for the user of the thread that submits it.
  IdentityRef user;
  GlobalDispatchWA globWA;

  void Init(DispatchCallback f, void* a) {
    func = f;
    arg = a;
  }
};

class AsyncTaskExecutor {
 public:
  // Runs task->func(arg, err) on a thread that may wait.
  static void SubmitTask(AsyncTask* task);
  // The same, as the completion of another operation.
  static void SubmitTask(void* task, int err);

  // Runs the job as the calling thread's user, on a thread that may wait for flushes and other
  // jobs.
  static void Run(std::function<void()> job);

  // The asynchronous form of a function that waits, for rare operations that would take many steps:
  // `cb` gets its result, on the queue of the calling thread (on a worker if that serves none), and
  // not before this has returned. The function runs as the calling thread's user.
  static void Run(std::function<int()> function, DispatchCallback cb, void* arg);

  // Whether the calling thread may wait: false on scheduler queues, RPC servers and flushers.
  static bool MayBlockHere();
  // For threads on which other threads wait, such as flushers: from now on, the calling thread
  // mustn't wait.
  static void NeverBlockHere();
};

// Turns an asynchronous operation into a blocking one, for callers whose thread may wait:
//   SyncWrapper done;
//   StartSomething(..., &SyncWrapper::Signal, &done);
//   int err = done.Wait();
class SyncWrapper {
 public:
  static void Signal(void* wrapper, int err);
  int Wait();

 private:
  Mutex mtx_;
  CondVar cond_;
  bool done_ VEXA_GUARDED_BY(mtx_) = false;
  int err_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
