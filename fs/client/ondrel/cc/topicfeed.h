// Names a partition of a topic, or with partition -1 the whole topic. Callers make them to say
// which partition they mean; a consumer uses them as the keys of its partitions. Names and
// partition never change, so threads may share one.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "fs/client/ondrel/cc/magic.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class OndrelSendBuffer;

class OndrelTopicFeed : public OndrelMagic {
 public:
  static constexpr int64_t kUnknownEnd = -2;

  // Copies the names. `maxSeqNumAtCreate` is where the partition ended at that time, one after its
  // last message; -1 where that doesn't matter, or kUnknownEnd. A handle for the whole topic never
  // caches a send buffer, since its records go to many partitions.
  OndrelTopicFeed(std::string_view streamName, std::string_view topicName, int32_t feedId,
                  bool cacheSendBuffer, int64_t maxSeqNumAtCreate = -1);

  // Removes the path of the client's default cluster from the names; only the first call does
  // anything. Each thread calls this before it uses the functions of the next group.
  void Normalize(std::string_view clusterPath);

  std::string_view topicFullName() const { return originalTopicFullName().substr(removed_); }
  std::string_view streamName() const { return topicFullName().substr(0, streamLen_ - removed_); }
  uint64_t hash() const { return hashCode_; }
  bool equals(const OndrelTopicFeed& o) const;

  // Also before any Normalize: the original name then.
  std::string_view knownFullName() const {
    return normalized_.load(std::memory_order_acquire) ? topicFullName() : originalTopicFullName();
  }
  std::string_view topicName() const { return originalTopicFullName().substr(streamLen_ + 1); }
  std::string_view originalTopicFullName() const { return fullName_; }
  int32_t topicFeedID() const { return topicFeedID_; }
  int64_t maxSeqNumAtCreate() const { return maxSeqNumAtCreate_; }
  bool shouldCacheSendBuffer() const { return shouldCacheSendBuffer_; }

  // Spares a producer the search for the partition's send buffer. `producer` is a number that is
  // never used for another producer of the process. A producer finds only its own buffer; setting
  // one replaces that of any other producer. These calls release a buffer that nobody else refers
  // to, without a lock held.
  std::shared_ptr<OndrelSendBuffer> GetCachedSendBufferWithRefCount(uint64_t producer) const;
  void SetCachedSendBufferWithRefCount(uint64_t producer, std::shared_ptr<OndrelSendBuffer> buffer);
  void ReleaseCachedSendBuffer() { SetCachedSendBufferWithRefCount(0, nullptr); }

 private:
  void PopulateHashCode();

  const std::string fullName_;
  const size_t streamLen_;
  const int32_t topicFeedID_;
  const int64_t maxSeqNumAtCreate_;
  const bool shouldCacheSendBuffer_;

  // Written once, before normalized_ is set.
  Mutex normalizedMtx_;  // innermost
  std::atomic<bool> normalized_{false};
  size_t removed_ = 0;  // bytes at the front of the full name
  uint64_t hashCode_;

  mutable Mutex cacheMtx_;
  uint64_t cacheProducer_ VEXA_GUARDED_BY(cacheMtx_) = 0;
  std::shared_ptr<OndrelSendBuffer> cacheSendBuffer_ VEXA_GUARDED_BY(cacheMtx_);
};

}  // namespace vexa::fs
