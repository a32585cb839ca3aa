// The files that a tool moves to the tier or back. The tool adds their ids in sets, its workers
// take them in small batches, and a printer shows the progress.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// For one run, and any number of threads. The tool owns it, and has to join its threads first.
class TransferQueue {
 public:
  static constexpr size_t kMaxFidsPerBatch = 4;

  struct Stats {
    int64_t completed = 0;
    int64_t total = 0;    // added in all
    int64_t pending = 0;  // not taken yet
    bool stopPrinter = false;
  };

  void NewPendingFids(const std::vector<Fid>& fids, bool isLastSet, bool stopPrinter);
  // Waits for the next files, which are all in one container, and takes them out. Empty: the last
  // set is done.
  std::vector<Fid> GetNextBatch();
  void NewCompletedFidCount(int count);
  Stats GetFileTransferStats() const;

  // Prints the progress once a second, on a thread of its own, until the flag is set.
  void PrinterThread();
  static void* PrinterThreadStatic(void* queue);

 private:
  mutable Mutex mtx_;
  CondVar changed_;
  std::deque<Fid> pending_ VEXA_GUARDED_BY(mtx_);
  Stats stats_ VEXA_GUARDED_BY(mtx_);  // `pending` is the queue's length
  bool allAdded_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace vexa::fs
