// Statuses that tests want for single rows: a request succeeds, but some of its rows don't.
#pragma once

#include <atomic>

#include "fs/common/mutex.h"

namespace vexa::cluster {

class Orders;

class RowStatuses {
 public:
  void AddOrders(Orders* orders);

  // Of the next row: 0, or the status with which it is refused.
  int Next() VEXA_EXCLUDES(mutex_) {
    return left_.load(std::memory_order_relaxed) == 0 ? 0 : Take();
  }

 private:
  int Take() VEXA_EXCLUDES(mutex_);

  fs::Mutex mutex_;
  std::atomic<int> left_{0};  // so many rows, after those that pass, get the status
  int passing_ VEXA_GUARDED_BY(mutex_) = 0;
  int status_ VEXA_GUARDED_BY(mutex_) = 0;
};

}  // namespace vexa::cluster
