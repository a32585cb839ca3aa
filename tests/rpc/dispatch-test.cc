/*
 * Checks the dispatcher with real threads: posts between threads, timers, server queues, batches
 * and the table of thread ids. A thread claims a queue of an instance with SetMyCpuQid and then
 * runs its work with Dispatch, either for good in ServeForever or step by step inside OnThread.
 * Much of the work consists of Steps, which append their numbers to a log, so that the log shows
 * what has run and in which order. The log has no lock: the serving thread alone uses it until
 * OnThread has joined that thread.
 */
#include "fs/rpc/dispatch.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <limits>
#include <thread>
#include <vector>

#include "fs/common/clock.h"

namespace vexa::fs {
namespace {

// Each test uses a separate instance, as threads that serve worker queues run until the process
// ends.
void ServeForever(int instance, int qid) {
  // The thread is detached because its loop doesn't end, so it takes copies of both numbers rather
  // than references to parameters that are soon gone.
  std::thread([=] {
    if (GlobalDispatch::SetMyCpuQid(qid, instance)) GlobalDispatch::Dispatch(true);
  }).detach();
}

// A claim on a queue belongs to a thread and ends with it, so a short-lived thread leaves no claim
// behind on the test's main thread. Because of the join, fn may capture the caller's locals by
// reference.
void OnThread(const std::function<void()>& fn) { std::thread(fn).join(); }

// The work area is part of the step, so a step must neither move nor be destroyed while it is
// queued.
struct Step {
  GlobalDispatchWA wa;
  std::vector<int>* log = nullptr;
  int number = 0;

  static void Run(void* arg, int err) {
    auto* step = static_cast<Step*>(arg);
    step->log->push_back(step->number);
  }
};

// The vector gets its full size at once and doesn't grow later, so pointers to its steps and their
// work areas stay valid.
std::vector<Step> MakeSteps(int count, std::vector<int>* log) {
  std::vector<Step> steps(count);
  for (int i = 0; i < count; ++i) {
    steps[i].log = log;
    steps[i].number = i;
  }
  return steps;
}

std::vector<int> Numbers(int from, int to) {
  std::vector<int> out;
  for (int i = from; i < to; ++i) out.push_back(i);
  return out;
}

// A thread posts bursts of steps and waits for the last one of each burst, so that the queues fall
// asleep and are woken all the time. If a wake-up gets lost, the test hangs.
TEST(Dispatch, EveryPostRunsOnceAndInOrder) {
  constexpr int kInstance = 1, kPosters = 8, kQueues = 3, kRounds = 3000, kBurst = 4;
  for (int q = 0; q < kQueues; ++q) ServeForever(kInstance, GlobalDispatch::CpuQ_IOMgr + q);

  struct Post {
    GlobalDispatchWA wa;
    std::atomic<uint64_t>* done;
    uint64_t number;
  };
  std::atomic<int> disorder{0};
  // The callback is a plain function pointer and can't capture the local counter, so it reaches it
  // through this static.
  static std::atomic<int>* disorders;
  disorders = &disorder;
  std::vector<std::thread> posters;
  for (int p = 0; p < kPosters; ++p) {
    posters.emplace_back([p] {
      std::atomic<uint64_t> done{0};
      uint64_t posted = 0;
      Post posts[kBurst];
      for (int round = 0; round < kRounds; ++round) {
        // A whole burst goes to one queue, and the next burst to another. Poster 1 uses the queues
        // at offsets 1, 2, 0, 1 and so on.
        const int qid = GlobalDispatch::CpuQ_IOMgr + (p + round) % kQueues;
        for (Post& post : posts) {
          post.done = &done;
          post.number = posted++;
          GlobalDispatch::ExecuteAtInstance(
              kInstance, qid,
              [](void* arg, int err) {
                // The copy has to come before the count goes up: after the last fetch_add of a
                // burst, the poster may refill posts or return, which ends the life of done as
                // well.
                const Post post = *static_cast<Post*>(arg);
                // fetch_add returns the count before this post, so post number 5 has to find 5. A
                // post that overtakes another or runs twice finds a different count.
                if (post.done->fetch_add(1) != post.number) ++*disorders;
              },
              &post, 0, &post.wa);
        }
        while (done.load() != posted) std::this_thread::yield();
      }
    });
  }
  for (std::thread& t : posters) t.join();
  EXPECT_EQ(0, disorder.load());
}

TEST(Dispatch, OneThreadServesAQueueUntilItEnds) {
  OnThread([] {
    EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_None, 2));
    // The outer thread still holds CpuQ_None here, so this shows that several threads can have it
    // at once, unlike a real queue.
    OnThread([] { EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_None, 2)); });
  });
  OnThread([] {
    ASSERT_TRUE(GlobalDispatch::SetMyCpuQid(6, 2));
    EXPECT_EQ(6, MyCpuQid());
    EXPECT_EQ(2, MyInstance());
    OnThread([] {
      EXPECT_FALSE(GlobalDispatch::SetMyCpuQid(6, 2));
      // A refused claim leaves the thread on queue 0. Queue 6 of instance 3 is separate from queue
      // 6 of instance 2, so the next claim succeeds.
      EXPECT_EQ(0, MyCpuQid());
      EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(6, 3));
    });
    EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(6, 2));
    EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(7, 2));  // releases queue 6
    OnThread([] { EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(6, 2)); });
  });
  OnThread([] { EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(7, 2)); });
}

TEST(Dispatch, TimersRunByDueTimeAndNotBefore) {
  clk::TestTime time;
  OnThread([&time] {
    ASSERT_TRUE(GlobalDispatch::SetMyCpuQid(6, 4));
    std::vector<int> log;
    std::vector<Step> steps = MakeSteps(5, &log);
    const int64_t start = clk::MonoMs();
    const int delays[] = {50000, 90000, 10000, 50000, 0};
    EXPECT_EQ(-1, GlobalDispatch::TimeTillFirstEvent());
    // It is static because its timer is still pending when the thread and the test end.
    static GlobalDispatchWA never;
    const auto ran = [](void*, int) { ADD_FAILURE() << "not in this life"; };
    // The current time plus this delay exceeds the range of int64_t. If the sum wrapped around,
    // the timer would be due at once and fail the test.
    GlobalDispatch::AddTimed(std::numeric_limits<int64_t>::max(), ran, nullptr, 0, &never);
    for (Step& s : steps) GlobalDispatch::AddTimed(delays[s.number], Step::Run, &s, 0, &s.wa);
    // The delay of 0 still counts as 1 ms, so that a timer can't run within the millisecond in
    // which it was set.
    EXPECT_EQ(1, GlobalDispatch::TimeTillFirstEvent());
    while (log.empty()) GlobalDispatch::Dispatch(false);
    EXPECT_GT(clk::MonoMs(), start);
    EXPECT_GT(GlobalDispatch::TimeTillFirstEvent(), 5000);
    // Now steps 2 (10000 ms), 0 and 3 (both 50000 ms) are due, but not step 1 (90000 ms). Steps 0
    // and 3 have the same delay and run in the order in which they were added.
    time.Advance(51000);
    GlobalDispatch::Dispatch(false);
    EXPECT_EQ((std::vector<int>{4, 2, 0, 3}), log);
    time.Advance(50000);
    GlobalDispatch::Dispatch(false);
    EXPECT_EQ((std::vector<int>{4, 2, 0, 3, 1}), log);
  });
}

TEST(Dispatch, ASleepingWorkerWakesForItsTimer) {
  clk::TestTime time;
  ServeForever(5, 6);
  static std::atomic<int> armed, fired;
  GlobalDispatchWA post, timer;
  GlobalDispatch::ExecuteAtInstance(
      5, 6,
      [](void* arg, int) {
        // AddTimed has no parameter for a queue, so the timer is set from a callback that runs on
        // the worker itself.
        GlobalDispatch::AddTimed(
            3600 * 1000, [](void*, int err) { fired = err; }, nullptr, 42,
            static_cast<GlobalDispatchWA*>(arg));
        armed = 1;
      },
      &timer, 0, &post);
  while (!armed) std::this_thread::yield();
  EXPECT_EQ(0, fired);
  time.Advance(3601 * 1000);
  while (!fired) std::this_thread::yield();
  EXPECT_EQ(42, fired);
}

// An RPC server's thread has to return to its sockets regularly, and is only poked while it sleeps.
TEST(Dispatch, ServerQueueRunsInBoundedPasses) {
  static std::atomic<int> pokes;
  GlobalDispatch::SetServerPoke([](int instance, int server) {
    EXPECT_EQ(6, instance);
    EXPECT_EQ(2, server);
    ++pokes;
  });
  OnThread([] {
    ASSERT_TRUE(GlobalDispatch::SetMyCpuQid(GlobalDispatch::ServerQid(2), 6));
    std::vector<int> log;
    std::vector<Step> steps = MakeSteps(50, &log);
    const auto post = [&steps](int from, int to) {
      OnThread([&] {
        for (int i = from; i < to; ++i) {
          GlobalDispatch::ExecuteAtInstance(6, GlobalDispatch::CpuQ_Rpc2, Step::Run, &steps[i], 0,
                                            &steps[i].wa);
        }
      });
    };
    EXPECT_FALSE(GlobalDispatch::Dispatch(true));
    EXPECT_TRUE(GlobalDispatch::MarkIdle());
    post(0, 40);
    // Only the first of the 40 posts pokes, as the server no longer counts as idle after it.
    EXPECT_EQ(1, pokes);
    GlobalDispatch::MarkInDispatch();
    EXPECT_TRUE(GlobalDispatch::Dispatch(true));
    EXPECT_FALSE(GlobalDispatch::MarkIdle());
    // One pass ran steps 0 to 30 and left 9, which is why Dispatch returned true and MarkIdle
    // refused. With the 5 posted next, 14 are waiting, few enough for a single pass.
    EXPECT_EQ(Numbers(0, 31), log);
    post(40, 45);
    EXPECT_FALSE(GlobalDispatch::Dispatch(true));
    EXPECT_EQ(Numbers(0, 45), log);

    post(45, 46);
    EXPECT_EQ(1, pokes);

    // After a step that posts to its own queue, the sockets get a turn before the next step.
    Step* last = &steps[46];
    GlobalDispatchWA wa;
    GlobalDispatch::Execute(
        [](void* arg, int) {
          auto* step = static_cast<Step*>(arg);
          GlobalDispatch::Execute(Step::Run, step, 0, &step->wa);
        },
        last, 0, &wa);
    EXPECT_TRUE(GlobalDispatch::Dispatch(true));
    EXPECT_EQ(Numbers(0, 46), log);
    EXPECT_FALSE(GlobalDispatch::Dispatch(true));
    EXPECT_EQ(Numbers(0, 47), log);
  });
  GlobalDispatch::SetServerPoke(nullptr);
}

TEST(Dispatch, BatchesKeepTheirOrder) {
  std::vector<int> log;
  std::vector<Step> steps = MakeSteps(10, &log);
  for (int i = 0; i < 10; ++i) {
    steps[i].wa.cb = Step::Run;
    steps[i].wa.arg = &steps[i];
    steps[i].wa.next = i < 9 ? &steps[i + 1].wa : nullptr;
  }
  // No thread serves the queue yet, so the batch has to wait. The link of step 4 still leads to
  // step 5, so it's the last argument that ends the batch, not a null link.
  GlobalDispatch::ExecuteBatch(9, &steps[0].wa, &steps[4].wa);  // by another thread, instance 0
  OnThread([&] {
    ASSERT_TRUE(GlobalDispatch::SetMyCpuQid(9));
    steps[5].wa.next = &steps[6].wa;
    GlobalDispatch::ExecuteBatch(9, &steps[5].wa, &steps[9].wa);  // by the queue's own thread
    EXPECT_FALSE(GlobalDispatch::Dispatch(false));
    DispatchCallback last[20];
    // Ten callbacks ran and there is room for 20, but the history goes back only 8.
    EXPECT_EQ(8, GlobalDispatch::GetDispatchHistory(9, last, 20));
    EXPECT_EQ(&Step::Run, last[0]);
  });
  EXPECT_EQ(Numbers(0, 10), log);
}

TEST(Dispatch, HostsSeeTheThreadsThatServeQueues) {
  static BrennTidDB db;
  ThreadIdDBInit(&db, 1);
  ThreadIdDBSetBrennPID(77);
  pid_t tid = 0;
  OnThread([&tid] {
    tid = gettid();
    EXPECT_TRUE(GlobalDispatch::SetMyCpuQid(12, 7));
  });
  // The table is indexed by instance first and then by queue, the reverse of SetMyCpuQid's
  // parameters. The entry outlives its thread, which has been joined by now.
  EXPECT_EQ(tid, db.tid[7][12]);
  EXPECT_EQ(77, db.brennPid);
}

}  // namespace
}  // namespace vexa::fs
