// Which partitions have records, and whose turn it is when some have to leave.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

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

  // `threshold`: so many bytes may wait in all buffers together.
  explicit FlushSchedule(uint64_t threshold) : threshold_(threshold) {}

  // ---- For send buffers

  // It has records, or the last of them has had its callback.
  void Enter(OndrelSendBuffer* buffer);
  void Leave(OndrelSendBuffer* buffer);
  // So many of its bytes wait, and might leave at any time.
  void SetPending(OndrelSendBuffer* buffer, size_t pending);

  // ---- For the producer

  bool NeedsForceFlush() const { return flushPendingSize_.load() >= threshold_; }
  // The largest leave until few enough bytes wait, or none of them can go at present.
  void CheckAndForceFlush();
  // Those leave that have waited since the last call.
  void FlushIdleBuffers();
  // All that have records, also of topics that the producer has dropped.
  std::vector<SendBufferRef> Busy() const;

 private:
  std::vector<SendBufferRef> Largest() const;

  const uint64_t threshold_;
  std::atomic<uint64_t> flushPendingSize_{0};
  mutable Mutex bucketsMtx_;
  std::array<LinkedList<OndrelSendBuffer, &OndrelSendBuffer::sizeBucketLink>, kBuckets> sizeBuckets_
      VEXA_GUARDED_BY(bucketsMtx_);
  LinkedList<OndrelSendBuffer, &OndrelSendBuffer::busyLink> busy_ VEXA_GUARDED_BY(bucketsMtx_);
};

}  // namespace vexa::fs
