/*
 * Sets and counts down the failures of single rows; the order and Take change the counters under
 * one mutex.
 */
#include "tests/cluster/services/rowstatuses.h"

#include <istream>

#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

void RowStatuses::AddOrders(Orders* orders) {
  orders->Add("rows STATUS COUNT PASSING",
              "after so many rows that pass, COUNT rows of puts, gets and imports are refused with "
              "STATUS, such as 11, 19, 27 or 34",
              [this](std::istream& words, Orders::Lines*) {
                fs::MutexLock lock(mutex_);
                int count = 0;
                passing_ = 0;
                words >> status_ >> count >> passing_;
                left_ = count;
                return "";
              });
}

int RowStatuses::Take() {
  fs::MutexLock lock(mutex_);
  // Checked again under the mutex, since another thread may have taken the last failure after Next
  // looked. With "rows 11 2 3", three rows pass, then two fail with 11.
  if (left_ == 0 || (passing_ > 0 && passing_--)) return 0;
  --left_;
  return status_;
}

}  // namespace vexa::cluster
