// The requests that the servers received, in the order of their arrival. Kept only while a test
// asks for it, so that benchmarks don't wait for its lock. What clients did wrong on the wire is
// always kept.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::cluster {

class Orders;

class RequestLog {
 public:
  void AddOrders(Orders* orders);

  struct Entry {
    std::string server;
    uint64_t connection;
    int program;
    int procedure;
    uint32_t callId;
    size_t dataLen;
    bool hit;  // by a fault rule
    std::string body;
  };

  bool on() const { return on_.load(std::memory_order_relaxed); }
  void Add(Entry entry) VEXA_EXCLUDES(mutex_);

  void Complain(const std::string& server, std::string_view what) VEXA_EXCLUDES(mutex_);

 private:
  std::string Obey(const std::string& what, std::vector<std::string>* answer) VEXA_EXCLUDES(mutex_);

  std::atomic<bool> on_{false};
  fs::Mutex mutex_;
  std::vector<Entry> entries_ VEXA_GUARDED_BY(mutex_);
  std::vector<std::string> complaints_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
