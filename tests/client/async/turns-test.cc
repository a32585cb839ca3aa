// The rules of lanes, with jobs that only pass simulated time.

#include "fs/client/fileclient/cc/async/turns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <queue>
#include <vector>

namespace vexa::fs {
namespace {

// Plays loads of jobs against Turns in simulated time and checks how many get done, how long quick
// ones wait and how many run at once. Simulation keeps a queue of events sorted by time: an event
// ends a job, brings one or ticks the lanes. After each event, Begin starts whatever Turns hands
// out and queues the end of it, so the loop feeds itself until the time is over. The last two
// tests call Turns directly for single rules.
constexpr int64_t kQuickUs = 100, kHangs = std::numeric_limits<int64_t>::max() / 2;

// Some of the servers or containers take longer than the others.
struct Load {
  const char* name;
  int servers, containers;
  int64_t slowUs;
  int slowServers;     // the first ones,
  int slowContainers;  // or the first ones of each server
  int lateMs;          // when the quick jobs come
  int jobs;            // each begins anew when it has ended
  // What is expected. Simulated processors manage 100,000 jobs a second.
  int quickPerSec, slowPerSec;
  int longestMs;  // for which a quick job may wait
  // The most jobs that may run at one time, as each running job holds a thread.
  int threads;
  int slowJobs = 0;             // the first ones; others wait in their containers
  bool isOneContainer = false;  // has all quick jobs
};

struct Job {
  GlobalDispatchWA link;
  Turns::LaneKey lane;
  int64_t us = 0;  // how long it takes
  // When it last began to wait: at its arrival, or at the end of its previous round.
  int64_t sinceUs = 0;
};

struct Event {
  int64_t atUs;
  Job* job;  // that has ended, or comes without a place; null: time to look again
  Turns::Place place = {};
  // Reversed, because a priority_queue has its largest element on top and the earliest event must
  // come first.
  bool operator<(const Event& other) const { return atUs > other.atUs; }
};

class Simulation {
 public:
  explicit Simulation(const Load& load) : jobs_(load.jobs) {
    for (size_t i = 0; i < jobs_.size(); ++i) {
      const int container = static_cast<int>(i) % load.containers;
      // With 12 servers, container 13 belongs to server 1 and is the second one there (13 / 12 =
      // 1, counted from 0).
      const int server = container % load.servers, ofServer = container / load.servers;
      const bool isSlow = server < load.slowServers || ofServer < load.slowContainers ||
                          static_cast<int>(i) < load.slowJobs;
      Job& job = jobs_[i];
      // Turns gives back only the link, so it has to lead to its job. The vector gets its full
      // size at once and never grows, which keeps these pointers valid.
      job.link.arg = &job;
      job.lane = {nullptr, server, static_cast<uint32_t>(container + 1)};
      if (load.isOneContainer && !isSlow) job.lane.cid = 1;
      job.us = isSlow ? load.slowUs : kQuickUs;
      job.sinceUs = isSlow ? 0 : load.lateMs * 1000;
    }
  }

  void Run(int seconds) {
    events_.push({0, nullptr});
    // These events have no place yet, which tells an arrival from an end.
    for (Job& job : jobs_) events_.push({job.sinceUs, &job});
    while (!events_.empty() && events_.top().atUs < seconds * int64_t{1'000'000}) {
      const Event event = events_.top();
      events_.pop();
      nowUs_ = event.atUs;
      if (Job* const job = event.job) {
        if (event.place.lane) {
          ++(job->us == kQuickUs ? quick : slow);
          --running_;
          job->sinceUs = nowUs_;
          // The place is given back before the job is added anew, so that it doesn't count as
          // running while it waits.
          turns_.End(event.place);
        }
        turns_.Add(job->lane, &job->link);
      } else {
        // Ticks start at 0 and are kTickMs apart, so one falls on each full second as long as
        // kTickMs divides 1000.
        if (nowUs_ % 1'000'000 == 0) RequeueWaiting();
        turns_.Tick();
        events_.push({nowUs_ + Turns::kTickMs * 1000, nullptr});
      }
      Begin();
    }
    // Jobs still under way when time runs out count too; otherwise a quick job that never got a
    // turn would go unnoticed.
    for (const Job& job : jobs_) {
      if (job.us == kQuickUs) longestUs = std::max(longestUs, nowUs_ - job.sinceUs);
    }
  }

  int quick = 0, slow = 0, threads = 0;
  int64_t longestUs = 0;

 private:
  // As ContainerLanes does each second.
  void RequeueWaiting() {
    turns_.Second();
    Begin();
    for (auto& [lane, jobs] : turns_.TakeWaiting()) {
      while (!jobs.Empty()) {
        // Jobs return one by one, and whatever may begin does so before the next one is added.
        turns_.Add(lane, jobs.PopFront());
        Begin();
      }
    }
  }
  void Begin() {
    constexpr int64_t kProcessorUs = 80;
    Turns::Place place;
    while (GlobalDispatchWA* const link = turns_.Next(&place)) {
      Job* const job = static_cast<Job*>(link->arg);
      threads = std::max(threads, ++running_);
      if (job->us == kQuickUs) longestUs = std::max(longestUs, nowUs_ - job->sinceUs);
      int64_t& processor = *std::min_element(std::begin(processors_), std::end(processors_));
      // The job takes the processor that is free first for 80 µs, and its own time passes after
      // that without one. Eight processors at 80 µs each make 100,000 jobs a second. If nine quick
      // jobs begin at 0, the ninth waits until 80, has its processor until 160 and ends at 260.
      processor = std::max(processor, nowUs_) + kProcessorUs;
      // A job that hangs gets no end event, so it keeps its place and its thread for the rest of
      // the run.
      if (job->us != kHangs) events_.push({processor + job->us, job, place});
    }
  }

  std::vector<Job> jobs_;
  Turns turns_{{.ofContainer = 16, .ofServer = 16}};
  std::priority_queue<Event> events_;
  int64_t processors_[8] = {};
  int64_t nowUs_ = 0;
  int running_ = 0;
};

TEST(Turns, NoServerTakesThoseOfOthers) {
  // The bounds fit the load: with one server at 40 ms, 800 jobs a second need 32 running at once,
  // and 80 threads are allowed. In the last row 320 jobs share 40 containers, so seven others are
  // in the container of the one that hangs.
  const Load loads[] = {
      {"all are quick", 12, 1000, 0, 0, 0, 0, 1000, 99'000, 0, 40, 250},
      {"many servers", 1000, 5000, 0, 0, 0, 0, 5000, 99'000, 0, 100, 1100},
      {"a tenth takes 40 ms", 200, 1000, 40'000, 20, 0, 0, 1000, 95'000, 1500, 20, 500},
      {"most take 40 ms", 200, 1000, 40'000, 199, 0, 0, 1000, 2000, 12'000, 60, 1000},
      {"twelve take 5 ms", 12, 240, 5000, 12, 0, 0, 240, 0, 35'000, 0, 250},
      {"eight of nine take 40 ms", 9, 360, 40'000, 8, 0, 0, 360, 80'000, 3000, 20, 250},
      {"one takes 5 ms", 1, 200, 5000, 1, 0, 0, 200, 0, 3000, 0, 32},
      {"one takes 40 ms", 1, 5000, 40'000, 1, 0, 0, 5000, 0, 800, 0, 80},
      {"one takes 300 ms", 1, 200, 300'000, 1, 0, 0, 200, 0, 550, 0, 200},
      {"one takes 2 s", 1, 5000, 2'000'000, 1, 0, 0, 5000, 0, 35, 0, 300},
      {"one is silent", 2, 5000, kHangs, 1, 0, 0, 5000, 85'000, 0, 100, 100},
      {"half of the servers are silent", 200, 5000, kHangs, 100, 0, 0, 5000, 90'000, 0, 200, 1300},
      {"one is busy, 17 hang", 18, 1800, kHangs, 17, 0, 1000, 1800, 65'000, 0, 20, 1100, 0, true},
      {"200 containers hang before others", 1, 220, kHangs, 0, 200, 2000, 220, 5000, 0, 3000, 220},
      {"half of the containers hang", 1, 1000, kHangs, 0, 500, 0, 1000, 75'000, 0, 900, 550},
      {"one job hangs", 1, 40, kHangs, 0, 0, 0, 320, 80'000, 0, 100, 40, 1},
  };
  for (const Load& load : loads) {
    SCOPED_TRACE(load.name);
    constexpr int kSeconds = 5;
    Simulation simulation(load);
    simulation.Run(kSeconds);
    EXPECT_GE(simulation.quick / kSeconds, load.quickPerSec);
    EXPECT_GE(simulation.slow / kSeconds, load.slowPerSec);
    EXPECT_LE(simulation.longestUs / 1000, load.longestMs);
    EXPECT_LE(simulation.threads, load.threads);
  }
}

TEST(Turns, ASingleJobAtATime) {
  Turns turns({.ofContainer = 1, .ofServer = 1});
  GlobalDispatchWA job, lookUp;
  turns.Add({.cid = 1}, &job);
  // Added later and for the same container, yet the urgent lane goes first.
  turns.Add({.cid = Turns::Urgent(1)}, &lookUp);
  Turns::Place place;
  for (int i = 0; i < 7; ++i) turns.Tick();
  EXPECT_EQ(turns.Next(&place), &lookUp);
  int ticks = 0;
  // The look-up never ends, so the only place stays taken and the job can begin only because time
  // passes. The seven ticks before must not shorten the 100 ms.
  for (; !turns.Next(&place); turns.Tick()) {
    ASSERT_TRUE(turns.NeedsTick());
    ++ticks;
  }
  EXPECT_EQ(ticks * Turns::kTickMs, 100);
}

TEST(Turns, AJobThatMovesStaysBehindThoseThatWait) {
  Turns turns({.ofContainer = 2});
  GlobalDispatchWA moves, waits;
  Turns::Place place;
  turns.Add({.cid = 1}, &moves);
  EXPECT_EQ(turns.Next(&place), &moves);
  turns.Add({.cid = 2}, &waits);
  // Container 2 already has a job waiting, so the move is refused and that job comes next. Nobody
  // waits in container 3, so the later move succeeds at once.
  EXPECT_FALSE(turns.Move(&place, {.cid = 2}));
  EXPECT_EQ(turns.Next(&place), &waits);
  EXPECT_TRUE(turns.Move(&place, {.cid = 3}));
}

}  // namespace
}  // namespace vexa::fs
