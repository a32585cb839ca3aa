// The scheduler, compared with a queue made of a mutex and a condition, and trace points, compared
// with printing.
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/common/gtrace.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {
namespace {

// Times three things: floods of posts to a queue, single posts that wait for their answer, and
// trace points. Scheduler runs the same load through GlobalDispatch and through PlainQueue, each
// served by one detached thread. Callers own the steps they post, and a step can't be used again
// until its callback has run; counters on the caller's stack tell when that is. Trace comes
// afterwards and sets up tracing before it measures.
constexpr int kPosts = 200'000;
constexpr int kRoundTrips = 10'000;

// What one would write without a scheduler.
class PlainQueue {
 public:
  PlainQueue() {
    // Started in the body of the constructor, when the mutex, the condition and the deque already
    // exist. The thread never ends and holds `this`, so the queue must never be destroyed.
    std::thread([this] {
      for (;;) {
        std::unique_lock lock(mtx_);
        posted_.wait(lock, [this] { return !steps_.empty(); });
        const GlobalDispatchWA* step = steps_.front();
        steps_.pop_front();
        // Unlocks before the callback, so that other threads can post while it runs and the
        // callback itself could post too. The step isn't touched after the call, which lets its
        // owner use it again.
        lock.unlock();
        step->cb(step->arg, 0);
      }
    }).detach();
  }
  // The queue keeps just the pointer, so a step that is still waiting must not be posted again:
  // its callback and argument would be overwritten.
  void Post(GlobalDispatchWA* step, DispatchCallback cb, void* arg) {
    step->cb = cb;
    step->arg = arg;
    {
      const std::lock_guard lock(mtx_);
      steps_.push_back(step);
    }
    // Notifies after the lock is released, so the woken thread doesn't have to wait for it.
    posted_.notify_one();
  }

 private:
  std::mutex mtx_;
  std::condition_variable posted_;
  std::deque<GlobalDispatchWA*> steps_;
};

void Scheduler() {
  constexpr int kQueue = GlobalDispatch::CpuQ_IOMgr;
  // This thread takes on the queue's number and then serves what is posted there.
  std::thread([] {
    if (GlobalDispatch::SetMyCpuQid(kQueue)) GlobalDispatch::Dispatch(true);
  }).detach();
  static PlainQueue& plain = *new PlainQueue;  // its thread outlives main()
  const auto postPlain = [](GlobalDispatchWA* step, DispatchCallback cb, void* arg) {
    plain.Post(step, cb, arg);
  };
  const auto postOurs = [](GlobalDispatchWA* step, DispatchCallback cb, void* arg) {
    GlobalDispatch::ExecuteAt(kQueue, cb, arg, 0, step);
  };

  // One step for each post, because in a flood many of them wait at the same time.
  std::vector<GlobalDispatchWA> steps(kPosts);
  for (const int posters : {1, 8}) {
    const auto flood = [&](auto post) {
      return [&steps, posters, post] {
        std::atomic<int> left{kPosts};
        bench::InThreads(posters, [&](int t) {
          // Thread t takes every posters-th step: of 8 threads, number 3 posts steps 3, 11, 19 and
          // so on, so no step is posted twice in a flood.
          for (int i = t; i < kPosts; i += posters) {
            post(&steps[i], [](void* arg, int) { --*static_cast<std::atomic<int>*>(arg); }, &left);
          }
        });
        while (left > 0) std::this_thread::yield();
      };
    };
    char name[64];
    snprintf(name, sizeof name, "posts from %d threads", posters);
    bench::Compare(name, "mutex and condition", kPosts, flood(postOurs), flood(postPlain),
                   "million/s");
  }

  const auto roundTrips = [](auto post) {
    return [post] {
      // One step is enough here, as each post waits for its answer before the next.
      GlobalDispatchWA step;
      for (int i = 0; i < kRoundTrips; ++i) {
        std::atomic<int> done{0};
        const auto answer = [](void* arg, int) {
          auto* done = static_cast<std::atomic<int>*>(arg);
          *done = 1;
          done->notify_one();
        };
        post(&step, answer, &done);
        // Sleeps while the value is 0, and returns at once if the callback has already stored 1.
        done.wait(0);
      }
    };
  };
  bench::Compare("wake-ups of a sleeping queue", "mutex and condition", kRoundTrips,
                 roundTrips(postOurs), roundTrips(postPlain), "million/s");
}

void Trace() {
  constexpr int kPoints = 200'000;
  if (InitGT(nullptr, "/dev/null", 64) != 0) abort();
  // An atomic has to be loaded in each turn, so the comparison can't be worked out beforehand. As
  // 1 is not above 3, Keep is never reached.
  static std::atomic<uint32_t> limit{1};
  bench::Compare(
      "trace points that are off", "a comparison", 100 * kPoints,
      [] {
        for (int i = 0; i < 100 * kPoints; ++i) TRACE(Client, DEBUG, "%d", i);
      },
      [] {
        for (int i = 0; i < 100 * kPoints; ++i) {
          if (limit.load(std::memory_order_relaxed) > 3) bench::Keep(i);
        }
      },
      "million/s");
  for (const int threads : {1, 16}) {
    const auto points = [threads] {
      bench::InThreads(threads, [&](int) {
        // The total stays at 200,000 for both: 16 threads write 12,500 each.
        for (int i = 0; i < kPoints / threads; ++i) {
          TRACE(Client, ERROR, "read of %s at %d, error %d", "/some/file", i, 5);
        }
      });
    };
    // Opened once and shared by all the threads, which take turns at it since stdio locks a stream
    // for each call.
    static FILE* const null = fopen("/dev/null", "w");
    const auto prints = [threads] {
      bench::InThreads(threads, [&](int) {
        for (int i = 0; i < kPoints / threads; ++i) {
          timespec now;
          clock_gettime(CLOCK_REALTIME, &now);
          fprintf(null, "%ld.%ld ERROR Client file.cc:12 Thread: %d read of %s at %d, error %d\n",
                  now.tv_sec, now.tv_nsec, 1234, "/some/file", i, 5);
        }
      });
    };
    char name[64];
    snprintf(name, sizeof name, "trace points on %d threads", threads);
    bench::Compare(name, "fprintf", kPoints, points, prints, "million/s");
  }
}

}  // namespace
}  // namespace vexa::fs

int main() {
  vexa::fs::Scheduler();
  vexa::fs::Trace();
}
