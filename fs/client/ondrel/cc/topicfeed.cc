/*
 * Keeps a partition's names, their hash and one producer's send buffer. The hash is computed from
 * the original names, and again if Normalize cuts off a prefix, so hash() and equals() fit
 * together only for handles that have all been normalized. The buffer has a lock of its own.
 */
#include "fs/client/ondrel/cc/topicfeed.h"

#include <utility>

#include "fs/client/ondrel/cc/topicname.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {
namespace {

uint64_t HashOf(std::string_view name, uint64_t seed) {
  return MurmurHash64A(name.data(), static_cast<int>(name.size()), seed);
}

std::string FullName(std::string_view stream, std::string_view topic) {
  std::string name;
  name.reserve(stream.size() + 1 + topic.size());
  return name.append(stream).append(1, ':').append(topic);
}

}  // namespace

OndrelTopicFeed::OndrelTopicFeed(std::string_view streamName, std::string_view topicName,
                                 int32_t feedId, bool cacheSendBuffer, int64_t maxSeqNumAtCreate)
    : OndrelMagic(kTopicPartition),
      fullName_(FullName(streamName, topicName)),
      streamLen_(streamName.size()),
      topicFeedID_(feedId),
      maxSeqNumAtCreate_(maxSeqNumAtCreate),
      shouldCacheSendBuffer_(cacheSendBuffer && feedId != -1) {
  PopulateHashCode();
}

void OndrelTopicFeed::Normalize(std::string_view clusterPath) {
  // Pairs with the release store below: who sees true also sees the final removed_ and hashCode_,
  // without the lock. The second check, under the lock, keeps a thread that had to wait from doing
  // the work again.
  if (normalized_.load(std::memory_order_acquire)) return;
  MutexLock lock(normalizedMtx_);
  if (normalized_.load(std::memory_order_relaxed)) return;
  removed_ = GetNormalizedStreamName({fullName_.data(), streamLen_}, clusterPath);
  if (removed_) PopulateHashCode();
  normalized_.store(true, std::memory_order_release);
}

void OndrelTopicFeed::PopulateHashCode() {
  // For partitions of the same topic only this seed differs; -1, the whole topic, becomes 2^64 -
  // 1.
  const auto seed = static_cast<uint64_t>(int64_t{topicFeedID_});
  hashCode_ = HashOf(streamName(), 0) + HashOf(topicName(), seed);
}

bool OndrelTopicFeed::equals(const OndrelTopicFeed& o) const {
  return hashCode_ == o.hashCode_ && topicFeedID_ == o.topicFeedID_ &&
         streamName() == o.streamName() && topicName() == o.topicName();
}

std::shared_ptr<OndrelSendBuffer> OndrelTopicFeed::GetCachedSendBufferWithRefCount(
    uint64_t producer) const {
  if (!shouldCacheSendBuffer_) return nullptr;
  MutexLock lock(cacheMtx_);
  // Copied under the lock, so the buffer lives on for the caller even if another one replaces it
  // right after.
  return producer == cacheProducer_ ? cacheSendBuffer_ : nullptr;
}

void OndrelTopicFeed::SetCachedSendBufferWithRefCount(uint64_t producer,
                                                      std::shared_ptr<OndrelSendBuffer> buffer) {
  if (!shouldCacheSendBuffer_) return;
  MutexLock lock(cacheMtx_);
  cacheProducer_ = producer;
  cacheSendBuffer_.swap(buffer);  // the old one goes with the parameter, after the lock is released
}

}  // namespace vexa::fs
