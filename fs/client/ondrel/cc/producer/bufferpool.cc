#include "fs/client/ondrel/cc/producer/bufferpool.h"

#include <algorithm>
#include <cerrno>
#include <limits>

namespace vexa::fs {

// The largest grant must fit beside the bytes that may wait without being flushed.
static uint32_t LargestGrant(uint64_t max, uint64_t threshold) {
  return static_cast<uint32_t>(
      std::min<uint64_t>(max - 1000 - threshold, std::numeric_limits<uint32_t>::max()));
}

BufferPool::BufferPool(int64_t bufferMemory)
    : maxSz_(static_cast<uint64_t>(std::max<int64_t>(bufferMemory, 10240))),
      forceFlushThreshSz_(static_cast<uint64_t>(static_cast<double>(maxSz_) * 0.7)),
      maxGrantSz_(LargestGrant(maxSz_, forceFlushThreshSz_)) {}

bool BufferPool::TryGrant(uint64_t claim) {
  // Threads that come at the same time may each exceed the limit by a record.
  if (poolSz_.load() + claim > maxSz_) return false;
  poolSz_ += claim;
  return true;
}

int BufferPool::GetClaimForRecord(size_t size, WhenFull whenFull, uint32_t* claim) {
  const auto wanted = static_cast<uint32_t>(std::clamp<size_t>(size, 1, maxGrantSz_));
  *claim = wanted;
  if (numWaiters_.load() == 0 && TryGrant(wanted)) return 0;
  if (whenFull == WhenFull::kExceed) {
    poolSz_ += wanted;
    return 0;
  }
  if (whenFull == WhenFull::kFail) {
    *claim = 0;
    return ENOMEM;
  }
  WaitForGrant(wanted);
  return 0;
}

void BufferPool::WaitForGrant(uint64_t claim) {
  Waiter waiter{.claim = claim};
  MutexLock lock(poolMutex_);
  ++numWaiters_;  // later releases see it; WakeWaiters takes earlier ones into account
  waiters_.PushBack(&waiter);
  WakeWaiters();
  while (!waiter.isGranted) waiter.cv.Wait(poolMutex_);
}

void BufferPool::WaitUntilEmpty() {
  WaitForGrant(maxSz_);
  ReleaseClaim(maxSz_);
}

void BufferPool::WakeWaiters() {
  while (Waiter* const oldest = waiters_.Front()) {
    if (!TryGrant(oldest->claim)) return;
    waiters_.Remove(oldest);
    --numWaiters_;
    oldest->isGranted = true;
    oldest->cv.NotifyOne();
  }
}

void BufferPool::ReleaseClaim(uint64_t claim) {
  if (claim == 0) return;
  poolSz_ -= claim;
  if (numWaiters_.load() == 0) return;
  MutexLock lock(poolMutex_);
  WakeWaiters();
}

}  // namespace vexa::fs
