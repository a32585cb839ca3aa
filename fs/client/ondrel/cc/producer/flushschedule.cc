#include "fs/client/ondrel/cc/producer/flushschedule.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace vexa::fs {

int FlushSchedule::BucketOf(size_t pending) {
  if (pending < 8192) return std::bit_width(pending / 1024);
  return static_cast<int>(std::min<size_t>(pending / 8192 + 3, kBuckets - 1));
}

static int64_t LeastIn(size_t bucket) {
  if (bucket == 0) return 1;
  return bucket < 4 ? int64_t{1024} << (bucket - 1) : 8192 * (static_cast<int64_t>(bucket) - 3);
}

void FlushSchedule::Enter(OndrelSendBuffer* buffer) {
  MutexLock lock(bucketsMtx_);
  busy_.PushBack(buffer);
}

void FlushSchedule::Leave(OndrelSendBuffer* buffer) {
  MutexLock lock(bucketsMtx_);
  busy_.Remove(buffer);
}

void FlushSchedule::SetPending(OndrelSendBuffer* buffer, size_t pending, size_t total) {
  const size_t before = buffer->bucketSize;
  buffer->bucketSize = pending;
  const size_t held = total - pending, heldBefore = std::exchange(buffer->heldSize, held);
  if (held != heldBefore) held_ += held - heldBefore;  // wraps around, as the sum does
  if (pending < before) buffer->markedForIdleFlush.store(false, std::memory_order_relaxed);
  const int bucket = BucketOf(pending);
  if (before > 0 && pending > 0 && BucketOf(before) == bucket) return;
  MutexLock lock(bucketsMtx_);
  sizeBuckets_[0].Unlink(buffer);
  if (pending > 0) sizeBuckets_[static_cast<size_t>(bucket)].PushFront(buffer);
}

std::vector<FlushSchedule::SendBufferRef> FlushSchedule::Largest() const {
  std::vector<SendBufferRef> largest;
  const int64_t surplus = Pending() - Threshold();
  int64_t chosen = 0;
  MutexLock lock(bucketsMtx_);
  for (size_t i = kBuckets; i-- > 0;) {
    for (OndrelSendBuffer* b = sizeBuckets_[i].Front(); b; b = sizeBuckets_[i].Next(b)) {
      if (chosen > surplus) return largest;
      largest.push_back(b->shared_from_this());
      chosen += LeastIn(i);  // its exact size is guarded by its own lock
    }
  }
  return largest;
}

void FlushSchedule::CheckAndForceFlush() {
  while (NeedsForceFlush()) {
    size_t flushed = 0;
    for (const SendBufferRef& buffer : Largest()) flushed += buffer->FlushNonBlocking();
    // They wait for flushes under way, which call this again when they are done.
    if (flushed == 0) return;
  }
}

void FlushSchedule::FlushIdleBuffers() {
  std::vector<SendBufferRef> idle;
  {
    MutexLock lock(bucketsMtx_);
    for (const auto& bucket : sizeBuckets_) {
      for (OndrelSendBuffer* b = bucket.Front(); b; b = bucket.Next(b)) {
        if (b->markedForIdleFlush.exchange(true)) idle.push_back(b->shared_from_this());
      }
    }
  }
  for (const SendBufferRef& buffer : idle) buffer->FlushNonBlocking();
}

std::vector<FlushSchedule::SendBufferRef> FlushSchedule::Busy() const {
  std::vector<SendBufferRef> all;
  MutexLock lock(bucketsMtx_);
  for (OndrelSendBuffer* b = busy_.Front(); b; b = busy_.Next(b)) {
    all.push_back(b->shared_from_this());
  }
  return all;
}

}  // namespace vexa::fs
