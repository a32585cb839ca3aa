// Lets time pass between two steps of an AsyncOp, without holding up a queue.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/clock.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

// An operation, for AsyncOp::Do; its result is 0.
struct Pause {
  int64_t ms = 0;
  GlobalDispatchWA globWA = {};

  int Wait(VexClient&) {
    clk::SleepMs(ms);
    return 0;
  }
  void Start(VexClient&, DispatchCallback cb, void* arg) {
    GlobalDispatch::AddTimed(static_cast<uint64_t>(ms), cb, arg, 0, &globWA);
  }
};

}  // namespace vexa::fs
