// Which partitions have records, and whose turn it is when some have to leave.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/ondrel/cc/producer/bufferpool.h"
#include "fs/client/ondrel/cc/producer/sendbuffer.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Part of a producer. Send buffers tell it of themselves, with their locks held, so that none of
// these is taken under its own one. A buffer that it lists holds itself. Any thread may call it.
class FlushSchedule {
 public:
  using SendBufferRef = std::shared_ptr<OndrelSendBuffer>;
  static constexpr int kBuckets = 20;
  // By the bytes that wait: 1 KiB, 2, 4, 8, and so on by 8 up to 128 KiB.
  static int BucketOf(size_t pending);

  // The pool's threshold is how many bytes may wait in all buffers together.
  explicit FlushSchedule(const BufferPool* pool) : pool_(*pool) {}

  // ---- For send buffers

  // It has records, or the last of them has had its callback.
  void Enter(OndrelSendBuffer* buffer);
  void Leave(OndrelSendBuffer* buffer);
  // So many of its bytes wait, and might leave at any time; `total` has the others, too.
  void SetPending(OndrelSendBuffer* buffer, size_t pending, size_t total);

  // ---- For the producer

  bool NeedsForceFlush() const { return Pending() >= Threshold(); }
  // The largest leave until few enough bytes wait, or none of them can go at present.
  void CheckAndForceFlush();
  // Those leave that have waited since the last call.
  void FlushIdleBuffers();
  // All that have records, also of topics that the producer has dropped.
  std::vector<SendBufferRef> Busy() const;

 private:
  std::vector<SendBufferRef> Largest() const;

  int64_t Threshold() const { return static_cast<int64_t>(pool_.ForceFlushThreshSz()); }
  // What all buffers together could send now. Records that are just going there count as well.
  int64_t Pending() const {
    return static_cast<int64_t>(pool_.BytesUsed()) - static_cast<int64_t>(held_.load());
  }

  const BufferPool& pool_;
  // Bytes that are on their way, or have to wait for those. Records come without changing it, so
  // their senders don't fight for it.
  std::atomic<uint64_t> held_{0};
  mutable Mutex bucketsMtx_;
  std::array<LinkedList<OndrelSendBuffer, &OndrelSendBuffer::sizeBucketLink>, kBuckets> sizeBuckets_
      VEXA_GUARDED_BY(bucketsMtx_);
  LinkedList<OndrelSendBuffer, &OndrelSendBuffer::busyLink> busy_ VEXA_GUARDED_BY(bucketsMtx_);
};

}  // namespace vexa::fs
