// Makes single rows fail for tests: the request succeeds, but some of its rows don't.
#pragma once

#include <atomic>

#include "fs/common/mutex.h"

namespace vexa::cluster {

class Orders;

class RowStatuses {
 public:
  void AddOrders(Orders* orders);

  // For the next row: 0, or the status that it fails with.
  int Next() VEXA_EXCLUDES(mutex_) {
    return left_.load(std::memory_order_relaxed) == 0 ? 0 : Take();
  }

 private:
  int Take() VEXA_EXCLUDES(mutex_);

  fs::Mutex mutex_;
  std::atomic<int> left_{0};  // this many rows fail, after those that pass
  int passing_ VEXA_GUARDED_BY(mutex_) = 0;
  int status_ VEXA_GUARDED_BY(mutex_) = 0;
};

}  // namespace vexa::cluster
