// Runs functions after a delay, on a separate thread.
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

  // `fault`: the rule that causes the delay; 0: none.
  void After(int ms, int fault, std::function<void()> function);
  // Runs what this rule delays right away; 0: what any rule delays.
  void Hurry(int fault);

 private:
  using Clock = std::chrono::steady_clock;

  struct Step {
    int fault;
    std::function<void()> function;
  };

  void Run();

  std::mutex mutex_;  // guards what follows; a std::mutex, as condition_variable needs one
  std::condition_variable changed_;
  std::multimap<Clock::time_point, Step> due_;
  bool ends_ = false;
  std::thread thread_;
};

}  // namespace vexa::cluster
