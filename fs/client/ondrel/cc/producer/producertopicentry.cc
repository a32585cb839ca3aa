#include "fs/client/ondrel/cc/producer/producertopicentry.h"

#include <algorithm>
#include <cerrno>
#include <random>
#include <utility>

#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

ProducerTopicEntry::ProducerTopicEntry(std::shared_ptr<OndrelProducer> producer,
                                       std::string_view topicFullName, const Fid& streamFid)
    : producer_(std::move(producer)),
      topicFullName_(topicFullName),
      streamFid_(streamFid),
      msgCntrForStickyRR_(std::random_device()()) {}  // many producers don't begin with the same

ProducerTopicEntry::~ProducerTopicEntry() = default;

std::string_view ProducerTopicEntry::streamName() const {
  return std::string_view(topicFullName_).substr(0, topicFullName_.rfind(':'));
}
std::string_view ProducerTopicEntry::topicName() const {
  return std::string_view(topicFullName_).substr(topicFullName_.rfind(':') + 1);
}

// ---- Taking over what was read

bool ProducerTopicEntry::Continues(const OndrelTopicMetaEntry& meta) const {
  return !meta.isdeleted() && meta.topicuniq() == topicUniq_ &&
         static_cast<size_t>(meta.feedids_size()) >= feedIds_.size() &&
         std::equal(feedIds_.begin(), feedIds_.end(), meta.feedids().begin());
}

void ProducerTopicEntry::AddSendBuffers(const OndrelTopicMetaEntry& meta) {
  feedIds_.assign(meta.feedids().begin(), meta.feedids().end());
  sendBuffers_.reserve(feedIds_.size());
  for (size_t i = sendBuffers_.size(); i < feedIds_.size(); ++i) {
    sendBuffers_.push_back(
        std::make_shared<OndrelSendBuffer>(producer_,
                                           SendTarget{.topicFullName = topicFullName_,
                                                      .streamNameSz = streamName().size(),
                                                      .streamFid = streamFid_,
                                                      .topicUniq = meta.topicuniq(),
                                                      .feedIndex = static_cast<int32_t>(i),
                                                      .feedId = feedIds_[i]},
                                           meta.timestamptype()));
  }
}

void ProducerTopicEntry::UpdateTopicMetaEntry(const OndrelTopicMetaEntry& meta) {
  std::vector<SendBufferRef> dropped;
  auto why = OndrelSendBuffer::Why::kReplaced;
  {
    WriteLock lock(topicLock_);
    if (closed_ || meta.updateseq() < version_) return;
    if (!Continues(meta)) {
      if (meta.isdeleted() || meta.topicuniq() != topicUniq_) {
        why = OndrelSendBuffer::Why::kTopicDeleted;
      }
      dropped.swap(sendBuffers_);
      feedIds_.clear();
    }
    version_ = meta.updateseq();
    topicUniq_ = meta.topicuniq();
    isDeleted_ = meta.isdeleted();
    if (!isDeleted_) {
      AddSendBuffers(meta);
      for (const SendBufferRef& buffer : sendBuffers_) {
        buffer->SetTimestampType(meta.timestamptype());
      }
      if (meta.has_tag()) tag_ = std::make_unique<OndrelTopicMetaEntryTag>(meta.tag());
    }
  }
  for (const SendBufferRef& buffer : dropped) buffer->Retire(why);
}

void ProducerTopicEntry::Close() {
  std::vector<SendBufferRef> dropped;
  {
    WriteLock lock(topicLock_);
    closed_ = true;
    dropped.swap(sendBuffers_);
    feedIds_.clear();
  }
  for (const SendBufferRef& buffer : dropped) buffer->Retire(OndrelSendBuffer::Why::kReplaced);
}

// ---- Choosing a partition

int ProducerTopicEntry::GetSendBuffer(uint64_t index, bool mayWrap, SendBufferRef* buffer) {
  ReadLock lock(topicLock_);
  if (closed_) return ESTALE;
  if (isDeleted_) return ENOENT;
  const size_t numFeeds = sendBuffers_.size();
  if (numFeeds == 0) return EINVAL;
  if (index >= numFeeds && !mayWrap) {
    TRACE(Ondrel, ERROR, "Partition id is out of bounds, got %d, numPartitions %zu",
          static_cast<int>(index), numFeeds);
    return EINVAL;
  }
  *buffer = sendBuffers_[index % numFeeds];
  return 0;
}

int ProducerTopicEntry::GetSendBufferForStickyRR(SendBufferRef* buffer) {
  constexpr uint64_t kRun = 64;  // enough to fill a row
  const uint64_t count = msgCntrForStickyRR_.fetch_add(1, std::memory_order_relaxed) + 1;
  return GetSendBuffer(count / kRun, true, buffer);
}

int ProducerTopicEntry::GetSendBufferForKey(uint32_t keyHash, SendBufferRef* buffer) {
  return GetSendBuffer(keyHash, true, buffer);
}

int ProducerTopicEntry::GetSendBufferAtIndex(int32_t index, SendBufferRef* buffer) {
  if (index < 0) {
    TRACE(Ondrel, ERROR, "Partition id cannot be negative, %d", index);
    return EINVAL;
  }
  return GetSendBuffer(static_cast<uint64_t>(index), false, buffer);
}

bool ProducerTopicEntry::TakeTopicActive() {
  ReadLock lock(topicLock_);
  bool isActive = false;
  for (const SendBufferRef& buffer : sendBuffers_) isActive |= buffer->TakeActive();
  return isActive;
}

// ----

bool ProducerTopicEntry::isDeleted() const {
  ReadLock lock(topicLock_);
  return isDeleted_;
}
int32_t ProducerTopicEntry::numFeeds() const {
  ReadLock lock(topicLock_);
  return static_cast<int32_t>(feedIds_.size());
}
int32_t ProducerTopicEntry::topicUniq() const {
  ReadLock lock(topicLock_);
  return topicUniq_;
}
int ProducerTopicEntry::GetTopic(int32_t* numFeeds, int32_t* topicUniq,
                                 OndrelTopicMetaEntryTag* tag) const {
  ReadLock lock(topicLock_);
  if (closed_) return ESTALE;
  if (isDeleted_) return ENOENT;
  *numFeeds = static_cast<int32_t>(feedIds_.size());
  *topicUniq = topicUniq_;
  if (tag) tag_ ? tag->CopyFrom(*tag_) : tag->Clear();
  return 0;
}

}  // namespace vexa::fs
