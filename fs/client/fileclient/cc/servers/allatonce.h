// Requests to many servers, or for many rows.
#pragma once

#include <algorithm>
#include <atomic>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Calls `ask` for each item, on this thread and at the same time on other threads that may wait.
// All act for this thread's user and are as patient as this thread. Returns when all items are
// done.
template <typename Item, typename F>
void AllAtOnce(std::vector<Item>* items, F ask) {
  constexpr size_t kMostAtATime = 16;
  std::atomic<size_t> nextItem{0};
  const auto work = [&] {
    for (size_t i; (i = nextItem.fetch_add(1, std::memory_order_relaxed)) < items->size();) {
      ask((*items)[i]);
    }
  };
  struct {
    Mutex mtx;
    CondVar isOver;
    size_t count = 0;
  } helpers;
  const auto help = [&, patience = SoftTries::Current()] {
    {
      const SoftTries soft(patience);
      work();
    }
    // The waiting thread destroys this as soon as it gets the lock.
    MutexLock lock(helpers.mtx);
    if (--helpers.count == 0) helpers.isOver.NotifyOne();
  };
  const size_t atATime = std::min(items->size(), kMostAtATime);
  if (atATime > 1) helpers.count = atATime - 1;
  for (size_t i = 1; i < atATime; ++i) AsyncTaskExecutor::Run(help);
  work();
  MutexLock lock(helpers.mtx);
  while (helpers.count > 0) helpers.isOver.Wait(helpers.mtx);
}

}  // namespace vexa::fs
