#include "fs/client/fileclient/cc/tiers/transferqueue.h"

#include <cstdio>

#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

void TransferQueue::NewPendingFids(const std::vector<Fid>& fids, bool isLastSet, bool stopPrinter) {
  TRACE(Client, DEBUG, "TFT:Adding %zu fids.", fids.size());
  MutexLock lock(mtx_);
  pending_.insert(pending_.end(), fids.begin(), fids.end());
  stats_.total += static_cast<int64_t>(fids.size());
  stats_.stopPrinter = stopPrinter;
  allAdded_ |= isLastSet;
  changed_.NotifyAll();
}

std::vector<Fid> TransferQueue::GetNextBatch() {
  std::vector<Fid> batch;
  MutexLock lock(mtx_);
  while (pending_.empty() && !allAdded_) changed_.Wait(mtx_);
  for (auto it = pending_.begin(); it != pending_.end() && batch.size() < kMaxFidsPerBatch;) {
    if (!batch.empty() && it->cid != batch.front().cid) {
      ++it;
      continue;
    }
    batch.push_back(*it);
    it = pending_.erase(it);
  }
  TRACE(Client, DEBUG, "TFT:GNB3: returning %zu fids", batch.size());
  return batch;
}

void TransferQueue::NewCompletedFidCount(int count) {
  MutexLock lock(mtx_);
  stats_.completed += count;
}

TransferQueue::Stats TransferQueue::GetFileTransferStats() const {
  MutexLock lock(mtx_);
  Stats stats = stats_;
  stats.pending = static_cast<int64_t>(pending_.size());
  return stats;
}

void TransferQueue::PrinterThread() {
  for (bool stop = false; !stop;) {
    clk::RestMs(1000);
    const Stats stats = GetFileTransferStats();
    stop = stats.stopPrinter;
    if (stats.total == 0) continue;
    printf("%lld completed/%lld queued/%lld total\n", static_cast<long long>(stats.completed),
           static_cast<long long>(stats.total - stats.pending - stats.completed),
           static_cast<long long>(stats.total));
    fflush(stdout);
  }
}

void* TransferQueue::PrinterThreadStatic(void* queue) {
  static_cast<TransferQueue*>(queue)->PrinterThread();
  return nullptr;
}

}  // namespace vexa::fs
