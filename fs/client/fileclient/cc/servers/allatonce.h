// Requests to many servers, or for many rows.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// How many threads help at present, in the whole process.
inline std::atomic<int> helpersOfAllAtOnce{0};

// Calls `ask` for each item, on this thread and at the same time on other threads that may wait.
// All act for this thread's user and are as patient as this thread. Returns when all items are
// done. While too many threads help others, this one does more itself.
//
// `helpers`: a count of their own for calls whose threads may hang after the caller has given up,
// so that others still get help. It has to last as long as the process.
template <typename Item, typename F>
void AllAtOnce(std::vector<Item>* items, F ask, std::atomic<int>* helpers = &helpersOfAllAtOnce) {
  constexpr size_t kMostAtATime = 16;
  constexpr int kMostHelpers = 128;
  if (items->size() <= 1) {
    for (Item& item : *items) ask(item);
    return;
  }
  // A helper may start when all is over. Then it finds no item, and uses nothing but this.
  struct Work {
    explicit Work(size_t items) : count(items) {}
    const size_t count;
    std::atomic<size_t> nextItem{0};
    Mutex mtx;
    CondVar isOver;
    size_t done VEXA_GUARDED_BY(mtx) = 0;
  };
  const auto work = std::make_shared<Work>(items->size());
  const auto help = [work, items, &ask] {
    size_t done = 0;
    for (size_t i; (i = work->nextItem.fetch_add(1, std::memory_order_relaxed)) < work->count;) {
      ask((*items)[i]);
      ++done;
    }
    MutexLock lock(work->mtx);
    work->done += done;
    if (work->done == work->count) work->isOver.NotifyOne();
  };
  for (size_t i = 1; i < std::min(items->size(), kMostAtATime); ++i) {
    if (++*helpers > kMostHelpers) {
      --*helpers;
      break;
    }
    AsyncTaskExecutor::Run([help, helpers, patience = SoftTries::Current()] {
      {
        const SoftTries soft(patience);
        help();
      }
      --*helpers;
    });
  }
  help();
  MutexLock lock(work->mtx);
  while (work->done < work->count) work->isOver.Wait(work->mtx);
}

}  // namespace vexa::fs
