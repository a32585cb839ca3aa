// The queue of written data and the jobs beside it.

#include "fs/client/fileclient/cc/data/writequeue.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <future>
#include <memory>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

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
  void Await(int Gate::* count, int value) {
    MutexLock lock(mtx);
    while (this->*count < value) changed.Wait(mtx);
  }
};

class TestBuffer : public WriteBuffer {
 public:
  explicit TestBuffer(Gate* gate, Target target = {}) : gate_(gate), target_(target) {}
  Target ChooseTarget() override { return target_; }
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
  const Target target_;
};

TEST(WriteQueue, SlowsWritersDownButNotJobs) {
  constexpr int kFlushers = 3;
  g_WriteQueue.Init(kFlushers);
  g_WriteQueue.Init(100);
  Gate gate;
  constexpr int kMostFlushes = 256;  // as long as the queue doesn't know their server
  int numBuffers = 1;
  while (!g_WriteQueue.Enq(new TestBuffer(&gate)) && numBuffers < 2 * WriteQueue::kFull) {
    ++numBuffers;
  }
  EXPECT_GT(numBuffers, WriteQueue::kFull);
  EXPECT_LE(numBuffers, WriteQueue::kFull + kMostFlushes + 50);
  gate.Await(&Gate::flushing, kFlushers);
  for (int i = 0; i < kMostFlushes; ++i, ++numBuffers) g_WriteQueue.Enq(new TestBuffer(&gate));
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
  gate.Await(&Gate::freed, numBuffers);
  EXPECT_FALSE(g_WriteQueue.IsFull());
}

// The system refuses threads for a while.
TEST(WriteQueue, ThreadsAreAskedForAgain) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that has no threads yet
  const auto run = [](bool hasWorker) {
    alarm(60);
    if (geteuid() == 0 && setuid(65534) != 0) _exit(1);  // limits don't apply to root
    rlimit before;
    getrlimit(RLIMIT_NPROC, &before);
    std::promise<void> workerRuns, jobRan;
    if (hasWorker) {
      AsyncTaskExecutor::Run([&] { workerRuns.set_value(); });
      workerRuns.get_future().wait();
    }
    std::thread allow([&] {
      usleep(300'000);
      if (hasWorker) jobRan.get_future().wait();  // the only one isn't taken
      setrlimit(RLIMIT_NPROC, &before);
    });
    const rlimit none = {1, before.rlim_max};
    if (setrlimit(RLIMIT_NPROC, &none) != 0) _exit(2);
    VexClient client({.clusterName = "c"});
    std::promise<void> ran;
    client.threads().StartPeriodic("a", 600, [&] { ran.set_value(); });
    AsyncTaskExecutor::Run([&] { jobRan.set_value(); });
    Gate gate;
    gate.Open();
    g_WriteQueue.Enq(new TestBuffer(&gate));
    ran.get_future().wait();
    gate.Await(&Gate::freed, 1);
    allow.join();
    _exit(0);
  };
  EXPECT_EXIT(run(false), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run(true), testing::ExitedWithCode(0), "");
}

using WriteQueueLanes = test::ClientTest;

// However many containers it has, and however many buffers wait for them.
TEST_F(WriteQueueLanes, AnAbsentServerKeepsFewThreads) {
  constexpr uint32_t kFirst = 900'000, kContainers = 500, kBuffers = 4;
  constexpr int kMostFlushes = 64 + 20;  // another one begins each second
  Server server;
  server.add_ips()->set_host(0x7F000001);
  for (uint32_t i = 0; i < kContainers + 10; ++i) {
    server.mutable_ips(0)->set_port(i < kContainers ? 1 : 2);
    client_->cidCache().AddEntryForCid(kFirst + i, server);
  }
  Gate absent, open;
  open.Open();
  int answered = 0;
  const auto others = [&] {
    for (uint32_t i = 0; i < 1000; ++i) {
      g_WriteQueue.Enq(new TestBuffer(&open, {client_, kFirst + kContainers + i % 10}));
      g_WriteQueue.Wait();
    }
    open.Await(&Gate::freed, answered += 1000);
  };
  for (uint32_t i = 0; i < kContainers * kBuffers; ++i) {
    g_WriteQueue.Enq(new TestBuffer(&absent, {client_, kFirst + i % kContainers}));
  }
  others();
  EXPECT_FALSE(g_WriteQueue.IsFull());
  others();
  {
    MutexLock lock(absent.mtx);
    EXPECT_LE(absent.flushing, kMostFlushes);
  }
  absent.Open();
  absent.Await(&Gate::freed, kContainers * kBuffers);
}

// The requests of a server's other containers hang. One more begins after a while although nobody
// queues another buffer, and although no other container may have a second one by then. Once it has
// ended, those that don't hang wait for nobody.
TEST_F(WriteQueueLanes, NoContainerIsForgotten) {
  constexpr uint32_t kFirst = 910'000, kMost = 200, kOthers = 20;
  Server server;
  server.add_ips()->set_host(0x7F000001);
  server.mutable_ips(0)->set_port(3);
  for (uint32_t i = 0; i <= kMost + kOthers; ++i) {
    client_->cidCache().AddEntryForCid(kFirst + i, server);
  }
  Gate busy, open;
  open.Open();
  const auto await = [](Gate* gate, int Gate::* count, int value) {
    const test::FastTime fast;
    EXPECT_TRUE(test::Eventually([&] {
      MutexLock lock(gate->mtx);
      return gate->*count >= value;
    }));
  };
  for (uint32_t i = 0; i < 2 * kMost; ++i) {
    g_WriteQueue.Enq(new TestBuffer(&busy, {client_, kFirst + i % kMost}));
  }
  await(&busy, &Gate::flushing, 64);
  for (uint32_t i = 0; i < kOthers; ++i) {
    g_WriteQueue.Enq(new TestBuffer(&open, {client_, kFirst + kMost}));
  }
  await(&open, &Gate::freed, 1);
  const int64_t beganMs = clk::MonoMs();
  open.Await(&Gate::freed, kOthers);
  for (uint32_t i = 1; i <= kOthers; ++i) {
    g_WriteQueue.Enq(new TestBuffer(&open, {client_, kFirst + kMost + i}));
    open.Await(&Gate::freed, kOthers + i);
  }
  EXPECT_LT(clk::MonoMs() - beganMs, 15'000);  // not one each second, which takes 20
  busy.Open();
  busy.Await(&Gate::freed, 2 * kMost);
}

// They wait for servers before they know where they have to go.
TEST_F(WriteQueueLanes, BuffersThatFindNoTargetHoldUpNoOthers) {
  struct Lost : TestBuffer {
    using TestBuffer::TestBuffer;
    Target ChooseTarget() override {
      FlushWrite(nullptr);
      return {};
    }
  };
  constexpr int kLost = 200;
  Gate lost, open;
  open.Open();
  for (int i = 0; i < kLost; ++i) g_WriteQueue.Enq(new Lost(&lost));
  lost.Await(&Gate::flushing, kLost);
  g_WriteQueue.Enq(new TestBuffer(&open));
  open.Await(&Gate::freed, 1);
  lost.Open();
  lost.Await(&Gate::freed, kLost);
}

// Each of its flushes takes longer than a flusher may be missed.
TEST_F(WriteQueueLanes, ASlowServerLeavesFlushersToOthers) {
  struct SlowBuffer : TestBuffer {
    using TestBuffer::TestBuffer;
    int FlushWrite(JniEnvSlot env) override {
      usleep(150'000);
      return TestBuffer::FlushWrite(env);
    }
  };
  constexpr uint32_t kFirst = 920'000, kSlow = 300;
  Server server;
  server.add_ips()->set_host(0x7F000001);
  for (uint32_t i = 0; i <= kSlow; ++i) {
    server.mutable_ips(0)->set_port(i < kSlow ? 4 : 5);
    client_->cidCache().AddEntryForCid(kFirst + i, server);
  }
  Gate slow, other;
  slow.Open();
  other.Open();
  for (uint32_t i = 0; i < kSlow; ++i) {
    g_WriteQueue.Enq(new SlowBuffer(&slow, {client_, kFirst + i}));
  }
  g_WriteQueue.Enq(new TestBuffer(&other, {client_, kFirst + kSlow}));
  other.Await(&Gate::freed, 1);
  {
    MutexLock lock(slow.mtx);
    EXPECT_LT(slow.freed, static_cast<int>(kSlow / 2));
  }
  slow.Await(&Gate::freed, kSlow);
}

}  // namespace
}  // namespace vexa::fs
