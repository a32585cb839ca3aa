// How many bytes of records may be on their way at a time.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// A producer's budget. A record claims its bytes when it is sent, and they come back after its
// callback. Callers that have to wait get their bytes in the order in which they came. Any thread
// may call it; its lock is taken alone.
class BufferPool {
 public:
  explicit BufferPool(int64_t bufferMemory);

  enum class WhenFull : uint8_t {
    kFail,
    kWait,
    kExceed,  // for callbacks, after which the bytes may have to come back
  };
  // 0 or ENOMEM. `claim`: what to release later; less than `size` for a record that is too large
  // for the pool.
  int GetClaimForRecord(size_t size, WhenFull whenFull, uint32_t* claim);
  void ReleaseClaim(uint64_t claim);
  // Waits until all claims have come back. Later claims wait behind the caller.
  void WaitUntilEmpty();

  uint64_t BytesUsed() const { return poolSz_.load(); }
  uint64_t MaxPoolSz() const { return maxSz_; }
  // Once this many bytes wait to be sent, some must be.
  uint64_t ForceFlushThreshSz() const { return forceFlushThreshSz_; }

 private:
  struct Waiter {
    uint64_t claim;
    bool isGranted = false;
    CondVar cv = {};
    ListLink<Waiter> link = {};
  };

  bool TryGrant(uint64_t claim);
  void WaitForGrant(uint64_t claim);
  void WakeWaiters() VEXA_REQUIRES(poolMutex_);

  const uint64_t maxSz_;
  const uint64_t forceFlushThreshSz_;
  const uint32_t maxGrantSz_;
  std::atomic<int> numWaiters_{0};  // changed under the lock
  // Every record of every thread changes it, so it has a cache line to itself.
  alignas(64) std::atomic<uint64_t> poolSz_{0};
  alignas(64) Mutex poolMutex_;
  LinkedList<Waiter, &Waiter::link> waiters_ VEXA_GUARDED_BY(poolMutex_);
};

}  // namespace vexa::fs
