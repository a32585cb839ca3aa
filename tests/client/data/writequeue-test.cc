// The queue of written data and the jobs beside it.

#include "fs/client/fileclient/cc/data/writequeue.h"

#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/users/identity.h"

namespace vexa::fs {
namespace {

// Holds its flusher until the gate opens.
struct Gate {
  Mutex mtx;
  CondVar changed;
  bool open VEXA_GUARDED_BY(mtx) = false;
  int flushing VEXA_GUARDED_BY(mtx) = 0;
  int freed VEXA_GUARDED_BY(mtx) = 0;

  void Open() {
    MutexLock lock(mtx);
    open = true;
    changed.NotifyAll();
  }
  void Await(int Gate::*count, int value) {
    MutexLock lock(mtx);
    while (this->*count < value) changed.Wait(mtx);
  }
};

class TestBuffer : public WriteBuffer {
 public:
  explicit TestBuffer(Gate* gate) : gate_(gate) {}
  int FlushWrite(JniEnvSlot) override {
    EXPECT_TRUE(WriteQueue::OnFlusher());
    EXPECT_FALSE(AsyncTaskExecutor::MayBlockHere());
    MutexLock lock(gate_->mtx);
    ++gate_->flushing;
    gate_->changed.NotifyAll();
    while (!gate_->open) gate_->changed.Wait(gate_->mtx);
    lock.Unlock();
    g_WriteQueue.Wait();  // doesn't wait for itself
    return 0;
  }
  void Free(JniEnvSlot) override {
    MutexLock lock(gate_->mtx);
    ++gate_->freed;
    gate_->changed.NotifyAll();
    lock.Unlock();
    delete this;
  }

 private:
  Gate* const gate_;
};

TEST(WriteQueue, SlowsWritersDownButNotJobs) {
  constexpr int kFlushers = 3;
  g_WriteQueue.Init(kFlushers);
  g_WriteQueue.Init(100);
  Gate gate;
  for (int i = 0; i < kFlushers; ++i) EXPECT_FALSE(g_WriteQueue.Enq(new TestBuffer(&gate)));
  gate.Await(&Gate::flushing, kFlushers);
  for (int i = 0; i < WriteQueue::kFull; ++i) EXPECT_FALSE(g_WriteQueue.Enq(new TestBuffer(&gate)));
  EXPECT_FALSE(g_WriteQueue.IsFull());
  EXPECT_TRUE(g_WriteQueue.Enq(new TestBuffer(&gate)));
  EXPECT_TRUE(g_WriteQueue.IsFull());

  // Jobs that wait for each other, and in the end for the flushes, run although no flusher is free.
  const ActAs user(std::make_shared<Identity>(Identity{.uid = 77}));
  std::vector<std::promise<void>> jobs(100);
  AsyncTaskExecutor::Run([&] {
    EXPECT_EQ(ThreadUser()->uid, 77u);
    EXPECT_TRUE(AsyncTaskExecutor::MayBlockHere());
    g_WriteQueue.Wait();
    jobs.front().set_value();
  });
  for (size_t i = 1; i < jobs.size(); ++i) {
    AsyncTaskExecutor::Run([&jobs, i] {
      jobs[i - 1].get_future().wait();
      jobs[i].set_value();
    });
  }
  gate.Open();
  jobs.back().get_future().wait();
  gate.Await(&Gate::freed, kFlushers + WriteQueue::kFull + 1);
  EXPECT_FALSE(g_WriteQueue.IsFull());
}

}  // namespace
}  // namespace vexa::fs
