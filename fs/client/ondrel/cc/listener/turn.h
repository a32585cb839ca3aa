// Changes of what a consumer has subscribed to come one after the other.
#pragma once

#include <cstdint>
#include <memory>

#include "fs/client/ondrel/cc/listener/listener.h"

namespace vexa::fs {

// Waits until it is the caller's turn. It keeps no lock: who has the turn waits for servers and
// callbacks.
class ListenerImpl::SubscriptionTurn {
 public:
  enum Why { kToChange, kToClose };
  static constexpr int64_t kForEver = int64_t{1} << 50;
  explicit SubscriptionTurn(ListenerImpl* listener, Why why = kToChange,
                            int64_t untilMs = kForEver);
  ~SubscriptionTurn();
  SubscriptionTurn(const SubscriptionTurn&) = delete;
  SubscriptionTurn& operator=(const SubscriptionTurn&) = delete;

  // Without the turn: EDEADLK for a callback of the one who has it, EINVAL when the consumer is
  // being closed, EBUSY when others had it until that time.
  int err() const { return err_; }
  // The same for a call of the program's, which the trace names.
  int Refuse(const char* call) const;

 private:
  const std::shared_ptr<ListenerImpl> listener_;  // it may be closed while somebody waits
  int err_ = 0;
};

}  // namespace vexa::fs
