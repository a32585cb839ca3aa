#include "fs/client/fileclient/cc/async/executor.h"

#include <utility>

#include "fs/common/cpuq.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

static thread_local bool neverBlockHere = false;

// Once `func` has started, it owns the task and may free it.
static void RunTask(void* arg, int err) {
  auto* const task = static_cast<AsyncTask*>(arg);
  ActAs user(std::move(task->user));
  task->func(task->arg, err);
}

void AsyncTaskExecutor::SubmitTask(AsyncTask* task) {
  if (!task->user) task->user = ThreadUser();
  WorkerPool::Run(&RunTask, task, task->err, &task->globWA);
}

void AsyncTaskExecutor::SubmitTask(void* task, int err) {
  auto* const submitted = static_cast<AsyncTask*>(task);
  submitted->err = err;
  SubmitTask(submitted);
}

void AsyncTaskExecutor::Run(std::function<void()> job) {
  WorkerPool::Run([job = std::move(job), user = ThreadUser()] {
    const ActAs as(user);
    job();
  });
}

void AsyncTaskExecutor::Run(std::function<int()> function, DispatchCallback cb, void* arg) {
  WorkerPool::RunForQueue(
      [function = std::move(function), user = ThreadUser()] {
        const ActAs as(user);
        return function();
      },
      cb, arg);
}

bool AsyncTaskExecutor::MayBlockHere() { return MyCpuQid() == 0 && !neverBlockHere; }

void AsyncTaskExecutor::NeverBlockHere() { neverBlockHere = true; }

void SyncWrapper::Signal(void* wrapper, int err) {
  auto* const self = static_cast<SyncWrapper*>(wrapper);
  // The waiting thread destroys the object as soon as it gets the lock.
  MutexLock lock(self->mtx_);
  self->done_ = true;
  self->err_ = err;
  self->cond_.NotifyOne();
}

int SyncWrapper::Wait() {
  MutexLock lock(mtx_);
  while (!done_) cond_.Wait(mtx_);
  return err_;
}

}  // namespace vexa::fs
