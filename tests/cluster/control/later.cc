/*
 * Keeps functions in a map ordered by the time they are due, and one thread sleeps until the first
 * is due and runs it. After() and Hurry() change the map under the mutex, then wake the thread to
 * look at it afresh. The destructor lets a running function finish and drops those still waiting.
 */
#include "tests/cluster/control/later.h"

#include <algorithm>
#include <utility>

namespace vexa::cluster {

Later::~Later() {
  {
    std::lock_guard<std::mutex> lock(mutex_);
    ends_ = true;
  }
  changed_.notify_one();
  thread_.join();
}

void Later::After(int ms, int fault, std::function<void()> function) {
  {
    std::lock_guard<std::mutex> lock(mutex_);
    if (over_.contains(fault)) ms = 0;
    due_.emplace(Clock::now() + std::chrono::milliseconds(ms), Step{fault, std::move(function)});
  }
  changed_.notify_one();
}

void Later::Hurry(int firstFault, int lastFault) {
  {
    std::lock_guard<std::mutex> lock(mutex_);
    for (int fault = firstFault; fault <= lastFault; ++fault) over_.insert(fault);
    std::multimap<Clock::time_point, Step> all;
    all.swap(due_);
    const auto now = Clock::now();
    for (auto& [when, step] : all) {
      // Keys can't change in place, hence the new map; an overdue step keeps its earlier time.
      due_.emplace(over_.contains(step.fault) ? std::min(when, now) : when, std::move(step));
    }
  }
  changed_.notify_one();
}

void Later::Run() {
  std::unique_lock<std::mutex> lock(mutex_);
  while (!ends_) {
    if (due_.empty()) {
      changed_.wait(lock);
    } else if (const auto first = due_.begin(); first->first > Clock::now()) {
      // A copy, because the wait unlocks the mutex and Hurry() may then destroy the element.
      const auto when = first->first;
      changed_.wait_until(lock, when);
    } else {
      const std::function<void()> function = std::move(first->second.function);
      due_.erase(first);
      // Unlocked, so that the function may itself call After().
      lock.unlock();
      function();
      lock.lock();
    }
  }
}

}  // namespace vexa::cluster
