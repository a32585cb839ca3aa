// Knows which partitions have records, and which to flush first when memory gets short.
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

// Part of a producer. Send buffers call it with their locks held, so it never takes one of these
// under its own lock. Any thread may call it. The buffers that it lists keep themselves alive.
class FlushSchedule {
 public:
  using SendBufferRef = std::shared_ptr<OndrelSendBuffer>;
  static constexpr int kBuckets = 20;
  // Buckets by the number of bytes that wait: 1 KiB, 2, 4, 8, and so on by 8 up to 128 KiB.
  static int BucketOf(size_t pending);

  // The pool's threshold is how many bytes may wait in all buffers together.
  explicit FlushSchedule(const BufferPool* pool) : pool_(*pool) {}

  // ---- For send buffers

  // Lists the buffer from its first record until the last one has had its callback.
  void Enter(OndrelSendBuffer* buffer);
  void Leave(OndrelSendBuffer* buffer);
  // `pending` bytes may leave at any time; `total` includes those on their way or held back.
  void SetPending(OndrelSendBuffer* buffer, size_t pending, size_t total);

  // ---- For the producer

  bool NeedsForceFlush() const { return Pending() >= Threshold(); }
  // Flushes the largest buffers until few enough bytes wait, or none can leave at present.
  void CheckAndForceFlush();
  // Flushes the buffers whose records have waited since the last call.
  void FlushIdleBuffers();
  // All buffers that have records, also those of topics that the producer has dropped.
  std::vector<SendBufferRef> Busy() const;

 private:
  std::vector<SendBufferRef> Largest() const;

  int64_t Threshold() const { return static_cast<int64_t>(pool_.ForceFlushThreshSz()); }
  // What all buffers together could send at once. Records on their way into a buffer count as well.
  int64_t Pending() const {
    return static_cast<int64_t>(pool_.BytesUsed()) - static_cast<int64_t>(held_.load());
  }

  const BufferPool& pool_;
  // Bytes that are on their way, or have to wait until others have arrived. New records don't
  // change it, so their senders don't compete for it.
  std::atomic<uint64_t> held_{0};
  mutable Mutex bucketsMtx_;
  std::array<LinkedList<OndrelSendBuffer, &OndrelSendBuffer::sizeBucketLink>, kBuckets> sizeBuckets_
      VEXA_GUARDED_BY(bucketsMtx_);
  LinkedList<OndrelSendBuffer, &OndrelSendBuffer::busyLink> busy_ VEXA_GUARDED_BY(bucketsMtx_);
};

}  // namespace vexa::fs
