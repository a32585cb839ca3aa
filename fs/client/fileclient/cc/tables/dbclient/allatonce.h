// Requests to many servers, or for many rows.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/servers/backoff.h"

namespace vexa::fs {

// Calls `ask` for each item, as the thread's user and as patiently: here, and at the same time on
// other threads that may wait. Returns when all are done.
template <typename Item, typename F>
void AllAtOnce(std::vector<Item>* items, F ask) {
  constexpr size_t kMostAtATime = 16;
  std::atomic<size_t> nextItem{0};
  const auto work = [&] {
    for (size_t i; (i = nextItem.fetch_add(1, std::memory_order_relaxed)) < items->size();) {
      ask((*items)[i]);
    }
  };
  const auto help = [&work, patience = SoftTries::Current()](JNIEnv_*) {
    const SoftTries soft(patience);
    work();
  };
  std::vector<std::shared_ptr<WriteQueue::Job>> helpers;
  for (size_t i = 1; i < std::min(items->size(), kMostAtATime); ++i) {
    helpers.push_back(g_WriteQueue.ScheduleAsyncRequest(help));
  }
  work();
  for (const auto& helper : helpers) helper->WaitOnCompletion();
}

}  // namespace vexa::fs
