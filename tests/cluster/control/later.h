// Runs functions after a delay, on one thread of its own.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

namespace vexa::cluster {

class Later {
 public:
  Later() : thread_([this] { Run(); }) {}
  ~Later();

  // `fault`: the rule that wants it so; 0: none.
  void After(int ms, int fault, std::function<void()> function);
  // What waits for a rule's sake is due now. 0: for any.
  void Hurry(int fault);

 private:
  using Clock = std::chrono::steady_clock;

  struct Step {
    int fault;
    std::function<void()> function;
  };

  void Run();

  std::mutex mutex_;  // guards what follows; a condition_variable takes no other kind of lock
  std::condition_variable changed_;
  std::multimap<Clock::time_point, Step> due_;
  bool ends_ = false;
  std::thread thread_;
};

}  // namespace vexa::cluster
