// Runs functions after a delay, on a separate thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>

namespace vexa::cluster {

class Later {
 public:
  Later() : thread_([this] { Run(); }) {}
  ~Later();

  // `fault`: the rule that causes the delay; 0: none.
  void After(int ms, int fault, std::function<void()> function);
  // From now on, these rules delay nothing: what waits for them runs right away.
  void Hurry(int firstFault, int lastFault);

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
  std::set<int> over_;  // rules that delay nothing any more
  bool ends_ = false;
  std::thread thread_;
};

}  // namespace vexa::cluster
