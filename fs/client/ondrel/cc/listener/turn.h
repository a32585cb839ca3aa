// Changes of what a consumer has subscribed to come one after the other. The code is in
// listener.cc.
#pragma once

#include <cstdint>
#include <memory>

#include "fs/client/ondrel/cc/listener/listener.h"

namespace vexa::fs {

// Waits for the caller's turn. It holds no lock, as the caller may then wait for servers and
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

  // Why there is no turn: EDEADLK in a callback of the thread that has it, EINVAL when the consumer
  // is being closed, EBUSY when others had it until `untilMs`.
  int err() const { return err_; }
  // The same, traced with the name of the program's call.
  int Refuse(const char* call) const;

 private:
  const std::shared_ptr<ListenerImpl> listener_;  // another thread may close it during the wait
  int err_ = 0;
};

}  // namespace vexa::fs
