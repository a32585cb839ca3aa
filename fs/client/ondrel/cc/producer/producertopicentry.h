// What a producer knows of a topic.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/producer/sendbuffer.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class OndrelTopicMetaEntry;
class OndrelTopicMetaEntryTag;

// The topic as it was last read, and a send buffer for each partition. The producer's table has it
// under its full name; senders share it while they choose a partition. An entry that leaves the
// table retires its buffers and gives out none any more.
//
// topicLock_ is free during requests and while buffers retire. Any thread may call it.
class ProducerTopicEntry {
 public:
  // `streamFid`: the table from which the topic is read. Once the stream has another table, the
  // entry is of no use.
  ProducerTopicEntry(std::shared_ptr<OndrelProducer> producer, std::string_view topicFullName,
                     const Fid& streamFid);
  ~ProducerTopicEntry();

  const std::string& topicFullName() const { return topicFullName_; }
  std::string_view streamName() const;
  std::string_view topicName() const;
  const Fid& streamFid() const { return streamFid_; }

  // Takes over what was read, unless it already has something newer.
  void UpdateTopicMetaEntry(const OndrelTopicMetaEntry& meta);
  // Called when it leaves the table.
  void Close();

  using SendBufferRef = std::shared_ptr<OndrelSendBuffer>;
  // 0, EINVAL for a partition that the topic doesn't have, ENOENT when it was deleted, ESTALE for a
  // closed entry.
  int GetSendBufferForStickyRR(SendBufferRef* buffer);  // 64 records to each partition in turn
  int GetSendBufferForKey(uint32_t keyHash, SendBufferRef* buffer);
  int GetSendBufferAtIndex(int32_t index, SendBufferRef* buffer);

  bool isDeleted() const;
  int32_t numFeeds() const;
  int32_t topicUniq() const;
  // All of the same time. `tag` may be null. Returns 0, ENOENT or ESTALE as above.
  int GetTopic(int32_t* numFeeds, int32_t* topicUniq, OndrelTopicMetaEntryTag* tag) const;

  // Whether there were records since the last call. Only for the thread that prunes idle topics.
  bool TakeTopicActive();
  int32_t inactiveCounter_ = 0;  // only for that thread

 private:
  int GetSendBuffer(uint64_t index, bool mayWrap, SendBufferRef* buffer);
  // Whether the topic still has the partitions that are known.
  bool Continues(const OndrelTopicMetaEntry& meta) const VEXA_REQUIRES(topicLock_);
  void AddSendBuffers(const OndrelTopicMetaEntry& meta) VEXA_REQUIRES(topicLock_);

  const std::shared_ptr<OndrelProducer> producer_;
  const std::string topicFullName_;
  const Fid streamFid_;
  std::atomic<uint64_t> msgCntrForStickyRR_;

  mutable SharedMutex topicLock_;
  bool closed_ VEXA_GUARDED_BY(topicLock_) = false;
  int64_t version_ VEXA_GUARDED_BY(topicLock_) = -1;  // `updateseq`; -1: not read yet
  bool isDeleted_ VEXA_GUARDED_BY(topicLock_) = false;
  int32_t topicUniq_ VEXA_GUARDED_BY(topicLock_) = 0;
  std::vector<int32_t> feedIds_ VEXA_GUARDED_BY(topicLock_);
  std::vector<SendBufferRef> sendBuffers_ VEXA_GUARDED_BY(topicLock_);        // one for each feed
  std::unique_ptr<OndrelTopicMetaEntryTag> tag_ VEXA_GUARDED_BY(topicLock_);  // null: none
};

}  // namespace vexa::fs
