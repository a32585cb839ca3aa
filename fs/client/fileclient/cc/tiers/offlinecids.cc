/*
 * Keeps a small ring of container ids with one common age, which each lookup checks before it
 * searches.
 */
#include "fs/client/fileclient/cc/tiers/offlinecids.h"

#include <algorithm>

#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

void OfflineCidCache::MarkContainerOffline(uint32_t cid) {
  MutexLock lock(mtx_);
  // A known container takes no second slot. The lookup also drops an expired list, so the next
  // line can start a new period.
  if (IsContainerOfflineLocked(cid)) return;
  if (count_ == 0) firstMs_ = clk::MonoMs();
  // The ninth goes to 8 % 8 = 0, in place of the first.
  cids_[count_++ % cids_.size()] = cid;
  TRACE(Client, DEBUG, "OfflineCidCache: Container %u Marked Offline", cid);
}

bool OfflineCidCache::IsContainerOffline(uint32_t cid) {
  MutexLock lock(mtx_);
  return IsContainerOfflineLocked(cid);
}

bool OfflineCidCache::IsContainerOfflineLocked(uint32_t cid) {
  constexpr int64_t kTrustedMs = 300'000;
  if (clk::MonoMs() - firstMs_ > kTrustedMs) count_ = 0;
  const auto end = cids_.begin() + static_cast<ptrdiff_t>(std::min(count_, cids_.size()));
  return std::find(cids_.begin(), end, cid) != end;
}

}  // namespace vexa::fs
