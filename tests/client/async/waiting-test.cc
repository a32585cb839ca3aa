// Waiting together, blocking steps of asynchronous operations, work areas, and the table pools.

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <latch>
#include <semaphore>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/async/together.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"

namespace vexa::fs {
namespace {

// Runs real threads through the lanes, wait lists, executor, work area slabs and thread pool, to
// see who may block, who is refused and who goes first. Jobs mostly block on semaphores or latches
// that the test controls, so a missing thread shows up as a hang or as a time that is too long.
// Tests that forbid new threads run in a child process and report through its exit code. Thread
// pool tests set the process-wide clientInitParams before they call Init. Handles and semaphores
// are mostly local to a test, so it waits for its handles before it returns.
IdentityRef User(uint32_t uid) {
  auto user = std::make_shared<Identity>();
  user->uid = uid;
  return user;
}

// Two containers have a thread each; the system allows no third one. The first container always has
// another job for its thread.
TEST(ContainerLanes, JobsThatLackAThreadTakeHalfOfThem) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that has no threads yet
  const auto run = [](bool doHang) {
    // A child that gets stuck is ended by the signal, and then the expected exit code is missing.
    alarm(60);
    if (geteuid() == 0 && setuid(65534) != 0) _exit(1);  // limits don't apply to root
    // These are static so that lambdas without captures can use them, and the lanes are never
    // deleted because their threads run until the process exits.
    static auto& lanes = *new ContainerLanes(1);
    static std::binary_semaphore started{0}, first{0}, second{0}, hangs{0};
    static std::atomic<int> jobs{0};
    // Queues itself again each time, so container 1 never runs out of work. A thousand rounds end
    // the process with 7, which is success only when the other jobs hang.
    static const std::function<void()> again = [] {
      if (++jobs == 1000) _exit(7);
      lanes.Run(nullptr, 1, again);
    };
    const auto hang = [] {
      hangs.release();
      for (;;) pause();
    };
    lanes.Run(nullptr, 1, [] {
      started.release();
      first.acquire();
      again();
    });
    lanes.Run(nullptr, 2, [] {
      started.release();
      second.acquire();
    });
    // Both containers must have their threads before the limit is set, since none can be started
    // afterwards.
    started.acquire();
    started.acquire();
    const rlimit none = {1, 1};
    if (setrlimit(RLIMIT_NPROC, &none) != 0) _exit(2);
    if (doHang) {
      // None of these containers has a thread. The second thread is let go, takes one of the jobs
      // and is stuck; the acquire makes sure of that before the first thread goes on.
      for (const uint32_t cid : {3, 4, 5}) lanes.Run(nullptr, cid, hang);
      second.release();
      hangs.acquire();
    } else {
      // The second thread is still held here, so only the first can get to this job, and it must
      // do so before its own jobs have run 1000 times.
      lanes.Run(nullptr, 3, [] { _exit(0); });
    }
    first.release();
    for (;;) pause();
  };
  EXPECT_EXIT(run(false), testing::ExitedWithCode(0), "") << "the second thread has hung before";
  // Exit code 7 means that the first thread kept to its own jobs instead of getting stuck in a
  // hanging one as well.
  EXPECT_EXIT(run(true), testing::ExitedWithCode(7), "") << "the second thread hangs in such a job";
}

TEST(ContainerLanes, JobsOfOneContainerLeaveThreadsToOthers) {
  static auto& lanes = *new ContainerLanes(2);
  std::counting_semaphore<> gate(0), done(0), other(0);
  std::atomic<int> running = 0, most = 0;
  for (int i = 0; i < 1000; ++i) {
    lanes.Run(nullptr, 1, [&] {
      most = std::max<int>(most, ++running);
      gate.acquire();
      --running;
      done.release();
    });
  }
  lanes.Run(nullptr, 2, [&] { other.release(); });
  // Returns only if container 2 gets a thread while the jobs of container 1 are blocked or queued.
  other.acquire();
  gate.release(1000);
  // The jobs use locals of this test, so all 1000 must be through before it returns.
  for (int i = 0; i < 1000; ++i) done.acquire();
  EXPECT_LE(most, 2);
}

// A program that may start no threads can still read.
TEST(Together, TheCallerDoesWhatLacksAThread) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that has no threads yet
  struct Op : AsyncOp<Op> {
    // The operation ends in a second step that is posted, so something has to run that step even
    // where no thread can be started.
    void Run(int) { Post<&Op::End>(); }
    void End(int) { Complete(0); }
  };
  const auto run = [](bool hasWorker) {
    alarm(60);
    if (geteuid() == 0 && setuid(65534) != 0) _exit(1);  // limits don't apply to root
    clk::TestTime time;
    const auto both = [] {
      VexClient client({.clusterName = "c"});
      Together<Op> ops;
      for (int i = 0; i < 2; ++i) ops.ops.emplace_back();
      ops.Wait(client);
    };
    // With a worker, a first round goes through before the limit is set, so that the second finds
    // whatever threads it left; without one, the caller starts with none.
    if (hasWorker) both();
    const rlimit none = {1, 1};
    if (setrlimit(RLIMIT_NPROC, &none) != 0) _exit(2);
    both();
    _exit(0);
  };
  EXPECT_EXIT(run(false), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run(true), testing::ExitedWithCode(0), "");
}

TEST(WaitList, OneEventWakesThreadsAndOperations) {
  Mutex mtx;
  auto* list = new WaitList;
  bool happened = false;
  std::atomic<int> waiting = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      // Counting happens under the mutex, which a thread gives up only inside Wait. Once the count
      // is 4 and the test has the mutex, all four threads are waiting and none can miss the event.
      MutexLock lock(mtx);
      ++waiting;
      while (!happened) list->Wait(mtx);
    });
  }
  struct Op {
    WaiterWA waiter;
    SyncWrapper done;
  } ops[3];
  while (waiting < 4) std::this_thread::yield();
  {
    MutexLock lock(mtx);
    for (Op& op : ops) list->Add(&op.waiter, &SyncWrapper::Signal, &op.done);
    // Set under the same mutex as the wake-up, because a woken thread checks it again before it
    // leaves its loop.
    happened = true;
    list->WakeAll(EIO);
  }
  for (std::thread& t : threads) t.join();
  EXPECT_TRUE(list->empty());
  // Deleted before the operations are checked: after WakeAll, neither the threads nor the waiters
  // may need the list.
  delete list;
  for (Op& op : ops) EXPECT_EQ(op.done.Wait(), EIO);
}

TEST(AsyncTaskExecutor, StepsWaitForEachOtherAndActForTheirUser) {
  struct Step {
    AsyncTask task;
    Step* next = nullptr;
    SyncWrapper done;
    uint32_t uid = 0;
  } steps[40];
  const auto run = [](void* arg, int err) {
    auto* const step = static_cast<Step*>(arg);
    step->uid = ThreadUser() ? ThreadUser()->uid : 0;
    // Step 0 waits for 1, 1 for 2 and so on up to 39, which alone can end by itself. The steps are
    // submitted from the front, so 39 are blocked at once and the executor still needs a thread
    // for the last.
    if (step->next) step->next->done.Wait();
    SyncWrapper::Signal(&step->done, err);
  };
  ActAs user(User(7));
  for (int i = 0; i < 40; ++i) {
    steps[i].next = i < 39 ? &steps[i + 1] : nullptr;
    steps[i].task.Init(run, &steps[i]);
    // A user set between Init and SubmitTask wins over that of the submitting thread.
    if (i == 39) steps[i].task.user = User(8);
    AsyncTaskExecutor::SubmitTask(&steps[i].task, i);
  }
  for (int i = 0; i < 40; ++i) {
    // Each step but the first is waited for twice, by the one before it and here, so Wait has to
    // leave the result in place.
    EXPECT_EQ(steps[i].done.Wait(), i);
    EXPECT_EQ(steps[i].uid, i == 39 ? 8u : 7u);
  }
}

struct TestWA : SlabWA {
  int uses = 0;
  void Reset() { ++uses; }
};

TEST(WASlab, KeepsAFewAndReportsThoseInUse) {
  static CWASlab<TestWA> slab("test", 2);
  TestWA* wa[4];
  for (TestWA*& w : wa) w = slab.Allocate();
  int arg = 0;
  for (int i : {0, 2, 3}) wa[i]->dbgInfo.Stamp({"some.cc", 10 + i});
  wa[2]->cbarg = &arg;
  slab.Free(wa[3]);
  std::vector<LiveOp> ops = BaseWASlab::Report();
  ASSERT_EQ(ops.size(), 2u);  // wa[1] has done no step yet
  EXPECT_EQ(ops[0].wa, wa[0]);
  EXPECT_EQ(ops[1].slab, "test");
  EXPECT_EQ(ops[1].cbarg, &arg);
  EXPECT_EQ(ops[1].fileName, "some.cc");
  EXPECT_EQ(ops[1].lineno, 12);

  slab.Free(wa[1]);
  slab.Free(wa[0]);  // one more than the slab keeps
  slab.Free(wa[2]);
  EXPECT_TRUE(BaseWASlab::Report().empty());
  TestWA* again = slab.Allocate();
  // Freed in the order 3, 1, 0, 2, the first two fill the slab's two places and the others find it
  // full. The one kept last is handed out first.
  EXPECT_EQ(again, wa[1]);
  // Allocated, freed and allocated again, it has been reset exactly once.
  EXPECT_EQ(again->uses, 1);
  slab.Free(again);
}

struct Handle : ClientAsyncHandle {
  // The tests own their handles, and one that has run may get new work and be queued again.
  std::function<void()> work;
  void doWork() override { work(); }
};

TEST(VexaThreadPool, BoundedForCallersButNotForItsOwnThreads) {
  clientInitParams->numThreadPoolThreads = 1;
  // With one thread and two places, a single blocked handle is enough to fill the pool.
  clientInitParams->maxThreadPoolQueueSize = 2;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  ASSERT_EQ(VexaThreadPool::InitForClient(), 0);

  std::binary_semaphore started{0}, goOn{0};
  std::counting_semaphore<10> done{0};
  Handle more[3];
  for (Handle& h : more) h.work = [&] { done.release(); };
  Handle first, second[2];
  first.work = [&] {
    started.release();
    goOn.acquire();
    // These come from a thread of the pool, so all three are taken even though the queue has only
    // two places and may be full.
    for (Handle& h : more) EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&h, true));
  };
  EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&first, true));
  // Once the first handle runs, it no longer takes a place in the queue, and the next two fill it
  // exactly.
  started.acquire();
  for (Handle& h : second) {
    h.work = [&] { done.release(); };
    EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&h, true));
  }
  EXPECT_EQ(clientStats.load()->thrpoolsize, 2u);
  Handle refused;
  refused.work = [&] { done.release(); };
  // With true, a full queue refuses the handle at once; with false, as further down, the caller
  // waits for room.
  EXPECT_FALSE(VexaThreadPool::EnqueueHandle(&refused, true));
  EXPECT_FALSE(VexaThreadPool::enqueueOrWait(true));
  // Completions get through, whatever the normal pool does.
  Handle urgent;
  urgent.work = [&] { goOn.release(); };
  // The only normal thread is blocked, so this must run elsewhere. It releases that thread,
  // without which the waiting calls below would never return.
  VexaThreadPool::EnqueueHighPriHandle(&urgent);
  EXPECT_TRUE(VexaThreadPool::enqueueOrWait(false));
  EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&refused, false));
  // Two from second, three from more, and the one that was refused at first.
  for (int i = 0; i < 6; ++i) done.acquire();
  EXPECT_EQ(clientStats.load()->thrpoolsize, 0u);

  // A line takes one place in the pool's queue, and has as many places of its own as the pool.
  const auto line = std::make_shared<WorkLine>(nullptr);
  first.work = [&] {
    started.release();
    goOn.acquire();
  };
  EXPECT_TRUE(line->Enqueue(&first, true));
  started.acquire();
  for (Handle& h : second) EXPECT_TRUE(line->Enqueue(&h, true));
  EXPECT_FALSE(line->Enqueue(&refused, true));
  // Must return although the line is full, because the handle that blocks it is let go only below.
  // For a line, false means that the limit doesn't apply.
  EXPECT_TRUE(line->Enqueue(&refused, false));
  // The line is already being worked on, so it has left the pool's queue, and its own handles
  // aren't counted there.
  EXPECT_EQ(clientStats.load()->thrpoolsize, 0u);
  goOn.release();
  for (int i = 0; i < 3; ++i) done.acquire();

  // A thread that waits until the pool takes the line holds up nobody who adds to it.
  EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&first, true));
  started.acquire();
  for (Handle& h : second) EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&h, true));
  // The pool is full again, so this thread waits with the line. The loop below is refused until
  // that wait has begun, and then gets its handle in although the pool still has no room.
  std::thread waiting([&] { EXPECT_TRUE(line->Enqueue(&more[0], false)); });
  while (!line->Enqueue(&more[1], true)) std::this_thread::yield();
  goOn.release();
  waiting.join();
  // Two from second and two through the line.
  for (int i = 0; i < 4; ++i) done.acquire();
}

TEST(VexaThreadPool, AMovedHandleStaysBeforeLaterOnes) {
  clientInitParams->numThreadPoolThreads = 1;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  std::binary_semaphore goOn{0}, done{0};
  std::string order;
  bool isMoved = false;
  Handle first, second;
  first.work = [&] {
    // The handle runs twice: the first time it moves itself to container 2, the second time it
    // only leaves its mark.
    if (std::exchange(isMoved, true)) {
      order += '1';
      return;
    }
    goOn.acquire();
    VexaThreadPool::MoveHandle(&first, {nullptr, 2});
  };
  second.work = [&] {
    order += '2';
    done.release();
  };
  EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&first, false, {nullptr, 1}));
  // Queued for container 2 before the first handle moves there, yet it has to run after it, since
  // the first was queued earlier.
  EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&second, false, {nullptr, 2}));
  goOn.release();
  done.acquire();
  EXPECT_EQ(order, "12");
}

// Although those that wait look for their servers again after a second.
TEST(VexaThreadPool, ASingleThreadKeepsTheOrder) {
  constexpr int kHandles = 100'000;
  clientInitParams->numThreadPoolThreads = 1;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  clk::TestTime time;
  std::latch done(kHandles);
  std::atomic<int> last = 0, overtaken = 0;
  std::vector<Handle> handles(kHandles);
  Handle first;
  // Queuing from the pool's own thread avoids the limit for callers, and lets handles pile up
  // while that thread is busy.
  first.work = [&] {
    for (int i = 0; i < kHandles; ++i) {
      handles[i].work = [&, i] {
        // The previous number is larger only if a later handle has begun before this one.
        if (last.exchange(i) > i) ++overtaken;
        done.count_down();
      };
      // Ten times, at 0, 10,000 and so on, the clock jumps by a second, so that the check for
      // waiting handles comes due in between.
      if (i % (kHandles / 10) == 0) time.Advance(1000);
      VexaThreadPool::EnqueueHandle(&handles[i], false);
    }
  };
  VexaThreadPool::EnqueueHandle(&first, false);
  done.wait();
  EXPECT_LT(overtaken, 10);  // on a busy machine, a handle may take so long that others begin
}

TEST(VexaThreadPool, HandlesThatMoveOnLeaveTheirPlacesToOthers) {
  constexpr uint32_t kHandles = 20;
  clientInitParams->numThreadPoolThreads = 2;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  std::latch allMoved(kHandles), done(kHandles);
  std::vector<Handle> handles(kHandles), moved(kHandles);
  const int64_t beganMs = clk::MonoMs();
  for (uint32_t i = 0; i < kHandles; ++i) {
    handles[i].work = [&, i] { VexaThreadPool::MoveHandle(&moved[i], {nullptr, 2 + i}); };
    moved[i].work = [&] {
      // Nobody passes until all 20 are here, so the pool has to run 20 at once with an option of 2
      // threads.
      allMoved.arrive_and_wait();
      done.count_down();
    };
    EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&handles[i], false, {nullptr, 1}));
  }
  done.wait();
  // Two more threads each second would need about 9 s for the other 18.
  EXPECT_LT(clk::MonoMs() - beganMs, 5000);  // not two more each second
}

TEST(VexaThreadPool, HandlesOfOneContainerLeaveThreadsAndRoomToOthers) {
  clientInitParams->numThreadPoolThreads = 1;
  clientInitParams->maxThreadPoolQueueSize = 2;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  std::counting_semaphore<> started{0}, goOn{0}, done{0}, otherDone{0};
  Handle silent[3], refused, other;
  other.work = [&] { otherDone.release(); };
  for (Handle& h : silent) {
    h.work = [&] {
      started.release();
      goOn.acquire();
      done.release();
    };
    EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&h, true, {nullptr, 1}));
    // Only when the first one runs are both places free for the next two; otherwise the third
    // might be refused.
    if (&h == silent) started.acquire();
  }
  EXPECT_FALSE(VexaThreadPool::EnqueueHandle(&refused, true, {nullptr, 1}));
  // Container 1 has used up its room and its thread is blocked, but container 2 still gets both a
  // place and a thread.
  EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&other, true, {nullptr, 2}));
  otherDone.acquire();
  EXPECT_EQ(clientStats.load()->thrpoolsize, 2u);
  goOn.release(3);
  for (int i = 0; i < 3; ++i) done.acquire();
}

// With one container, the option tells how many wait. With more, there are fewer places for each.
TEST(VexaThreadPool, ContainersShareRoomButAlwaysHaveSome) {
  clientInitParams->numThreadPoolThreads = 1;
  clientInitParams->maxThreadPoolQueueSize = 10;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  // The option allows 10. One container gets all 10 places, 25 get two each, which makes 50, and
  // 400 get one each.
  for (const auto& [containers, most] : {std::pair{1u, 10}, {25u, 50}, {400u, 400}}) {
    std::atomic<bool> goesOn{false};
    std::counting_semaphore<> done{0};
    Handle handle;
    handle.work = [&] {
      goesOn.wait(false);
      done.release();
    };
    int taken = 0;
    // Goes round all containers until a whole round adds nothing, which means that each one is
    // full.
    for (int before = -1; before != taken;) {
      before = taken;
      for (uint32_t cid = 1; cid <= containers; ++cid) {
        taken += VexaThreadPool::EnqueueHandle(&handle, true, {nullptr, cid});
      }
    }
    EXPECT_GE(taken, most);
    EXPECT_LT(taken, 2 * most);  // a few don't wait any more
    goesOn = true;
    goesOn.notify_all();
    // The handle and the semaphore belong to this round, so each one taken must end before the
    // next round begins.
    for (int i = 0; i < taken; ++i) done.acquire();
  }
}

TEST(VexaThreadPool, ManyHandlesMayWaitForEachOther) {
  VexClient client({.clusterName = "c"});
  const struct {
    int threads, handles;
    VexClient* client;  // null: two handles for each container
  } cases[] = {
      {30, 30, nullptr}, {10, 64, &client},  // each for several containers
  };
  for (const auto& c : cases) {
    clientInitParams->numThreadPoolThreads = c.threads;
    ASSERT_EQ(VexaThreadPool::Init(), 0);
    std::latch allRun(c.handles), done(c.handles);
    std::vector<Handle> handles(c.handles);
    const int64_t beganMs = clk::MonoMs();
    for (uint32_t i = 0; i < handles.size(); ++i) {
      handles[i].work = [&] {
        // Lets nobody through until all have begun, so 64 handles need 64 threads although the
        // option says 10.
        allRun.arrive_and_wait();
        done.count_down();
      };
      // Without a client, handles 0 and 1 share container 0, handles 2 and 3 container 1, and so
      // on. With one, all of them have the same target.
      const HandleTarget target = {c.client, c.client ? 0 : i / 2};
      EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&handles[i], false, target));
    }
    done.wait();
    // One more thread each second would take 54 s to get from 10 to 64.
    EXPECT_LT(clk::MonoMs() - beganMs, 10'000) << c.handles;  // not one more each second
  }
}

// After a pause, more of them wait for their server than can begin, and each has further work.
TEST(VexaThreadPool, ContainersTakeTurns) {
  constexpr uint32_t kContainers = 100, kEach = 4;
  clientInitParams->numThreadPoolThreads = 10;
  clientInitParams->maxThreadPoolQueueSize = 1000;
  ASSERT_EQ(VexaThreadPool::Init(), 0);
  std::atomic<bool> isPaused{true}, isOver{false};
  std::atomic<int> ran[kContainers] = {};
  std::latch done(kContainers * kEach);
  std::vector<Handle> handles(kContainers * kEach);
  for (uint32_t i = 0; i < handles.size(); ++i) {
    const HandleTarget target = {nullptr, 1 + i % kContainers};
    handles[i].work = [&, i, target] {
      isPaused.wait(true);
      usleep(1000);
      ++ran[i % kContainers];
      // Each handle counts down once, in its last round, and isn't queued again; the latch needs
      // exactly these 400.
      if (isOver) return done.count_down();
      VexaThreadPool::EnqueueHandle(&handles[i], false, target);
    };
    EXPECT_TRUE(VexaThreadPool::EnqueueHandle(&handles[i], false, target));
  }
  usleep(300'000);  // other threads take the places of those that wait
  isPaused = false;
  isPaused.notify_all();
  while (*std::max_element(std::begin(ran), std::end(ran)) < 100) usleep(1000);
  // When the busiest container has run 100 times, the least served must have more than 10 runs, so
  // none is left behind while others queue again.
  EXPECT_GT(*std::min_element(std::begin(ran), std::end(ran)), 10);
  isOver = true;
  done.wait();
}

}  // namespace
}  // namespace vexa::fs
