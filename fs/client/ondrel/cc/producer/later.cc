/*
 * Hands a step to the worker pool inside a heap object that holds the work item too, and that the
 * callback frees once the step has run.
 */
#include "fs/client/ondrel/cc/producer/later.h"

#include <memory>
#include <utility>

#include "fs/common/workerpool.h"

namespace vexa::fs {

void RunLater(int64_t ms, std::function<void()> step) {
  struct Later {
    GlobalDispatchWA wa = {};
    std::function<void()> step;
  };
  auto* const later = new Later{.step = std::move(step)};
  later->wa.arg = later;
  later->wa.cb = [](void* arg, int) {
    const std::unique_ptr<Later> due(static_cast<Later*>(arg));
    due->step();
  };
  WorkerPool::RunAfter(ms, &later->wa);
}

}  // namespace vexa::fs
