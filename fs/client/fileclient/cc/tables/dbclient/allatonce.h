// The same request to many servers.
#pragma once

#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"

namespace vexa::fs {

// Calls `ask` for each item, all at the same time on threads that may wait, as the thread's user.
// Returns when all are done.
template <typename Item, typename F>
void AllAtOnce(std::vector<Item>* items, F ask) {
  std::vector<std::shared_ptr<WriteQueue::Job>> jobs;
  for (Item& item : *items) {
    jobs.push_back(g_WriteQueue.ScheduleAsyncRequest([&](JNIEnv_*) { ask(item); }));
  }
  for (const auto& job : jobs) job->WaitOnCompletion();
}

}  // namespace vexa::fs
