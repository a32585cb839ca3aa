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

  void After(int ms, std::function<void()> function);

 private:
  using Clock = std::chrono::steady_clock;

  void Run();

  std::mutex mutex_;  // guards what follows; a condition_variable takes no other kind of lock
  std::condition_variable changed_;
  std::multimap<Clock::time_point, std::function<void()>> due_;
  bool ends_ = false;
  std::thread thread_;
};

}  // namespace vexa::cluster
