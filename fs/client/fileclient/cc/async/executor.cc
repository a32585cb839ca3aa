#include "fs/client/fileclient/cc/async/executor.h"

#include <utility>

#include "fs/common/cpuq.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

static thread_local bool neverBlockHere = false;

// From the start of `func` on the task belongs to it, and may be gone.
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

namespace {

struct FunctionTask {
  std::function<int()> function;
  DispatchCallback cb;
  void* arg;
  int qid = MyCpuQid();
  int instance = MyInstance();
  AsyncTask task = {};

  static void Run(void* arg, int) {
    auto* const self = static_cast<FunctionTask*>(arg);
    const int err = self->function();
    GlobalDispatch::ExecuteAtInstance(self->instance, self->qid, &Done, self, err,
                                      &self->task.globWA);
  }
  static void Done(void* arg, int err) {
    auto* const self = static_cast<FunctionTask*>(arg);
    const DispatchCallback cb = self->cb;
    void* const cbarg = self->arg;
    delete self;
    cb(cbarg, err);
  }
};

}  // namespace

void AsyncTaskExecutor::Run(std::function<int()> function, DispatchCallback cb, void* arg) {
  auto* const call = new FunctionTask{.function = std::move(function), .cb = cb, .arg = arg};
  call->task.Init(&FunctionTask::Run, call);
  SubmitTask(&call->task);
}

bool AsyncTaskExecutor::MayBlockHere() { return MyCpuQid() == 0 && !neverBlockHere; }

void AsyncTaskExecutor::NeverBlockHere() { neverBlockHere = true; }

void SyncWrapper::Signal(void* wrapper, int err) {
  auto* const self = static_cast<SyncWrapper*>(wrapper);
  // The waiter destroys the object as soon as it gets the lock.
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
