// The result of one poll: copies of the messages, so it may outlast the consumer.
//
//   ListenerResultSet results(consumer->config());
//   consumer->Poll(&results, 1000);
//   for (ListenerResultSetFeed* feed : results.Reported()) ...
//
// Belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <memory_resource>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/messagerow.h"

namespace vexa::fs {

// A message. Its bytes lie in the buffer of the result set; empty parts have offset 0.
struct MessageInfo {
  struct Part {
    uint32_t offset = 0;
    uint32_t size = 0;
  };
  struct Header {
    Part key, value;
  };
  static constexpr int32_t kNoProducer = -1001;

  Part key, value;
  int32_t producerOff = kNoProducer;
  uint32_t producerSz = 0;
  uint32_t firstHeader = 0;  // its index among all headers of the set
  uint32_t numHeaders = 0;
  int32_t timestampType = 0;
  int32_t enclRowNumMsgs = 0;
  int64_t enclRowOffset = 0;
  int64_t seq = 0;
  int64_t timestamp = 0;
};

// What a poll got from one partition: messages, an error, or both. Its set owns it.
class ListenerResultSetFeed final : public OndrelMagic {
 public:
  ListenerResultSetFeed(ListenerResultSet* parent, TopicFeedRef feed,
                        std::pmr::memory_resource* memory)
      : OndrelMagic(kConsumerRecord),
        parentResultSet_(parent),
        topicFeed_(std::move(feed)),
        msgList_(memory) {}

  const TopicFeedRef& topicFeed() const { return topicFeed_; }
  int32_t error() const { return error_; }
  void set_error(int32_t err);

  // ---- Messages. Empty parts have a null pointer. The index has to be below the count.

  uint32_t getMessageCount() const { return static_cast<uint32_t>(msgList_.size()); }
  StringRef GetMsgKey(uint32_t index) const;
  StringRef GetMsgValue(uint32_t index) const;
  StringRef GetMsgProducer(uint32_t index) const;
  int64_t GetMsgOffset(uint32_t index) const { return msgList_[index].seq; }
  int64_t GetMsgTimestamp(uint32_t index) const { return msgList_[index].timestamp; }
  int32_t GetMsgTimestampType(uint32_t index) const { return msgList_[index].timestampType; }
  // The row that held the message: its first offset, and how many messages it had at first.
  int64_t GetMsgEnclRowOffset(uint32_t index) const { return msgList_[index].enclRowOffset; }
  int32_t GetMsgEnclRowNumMsgs(uint32_t index) const { return msgList_[index].enclRowNumMsgs; }

  // Deletes the whole set. For C callers, which got only one record.
  void Release();

 private:
  friend class ListenerResultSet;

  // Programs needn't hear of ESTALE: the stream is being looked up again.
  bool IsReported() const { return error_ != ESTALE && (error_ || !msgList_.empty()); }

  ListenerResultSet* const parentResultSet_;
  const TopicFeedRef topicFeed_;
  std::pmr::vector<MessageInfo> msgList_;
  uint64_t numMsgBytes_ = 0;
  int32_t error_ = 0;
};

// Holds many partitions and messages, within the limits of the consumer's settings.
class ListenerResultSet {
 public:
  explicit ListenerResultSet(const OndrelConfig& config)
      : ListenerResultSet(config, config.maxPollRecords_, true) {}
  virtual ~ListenerResultSet() = default;
  ListenerResultSet(const ListenerResultSet&) = delete;
  ListenerResultSet& operator=(const ListenerResultSet&) = delete;

  // ---- For Poll

  ListenerResultSetFeed* LookupOrCreateFeed(const TopicFeedRef& feed);
  // ENOSPC when there is no room for the message; `isFull`: nor for those of any other partition.
  int AddMessage(ListenerResultSetFeed* feed, const MessageRow& row, const StreamMessage& message,
                 bool* isFull);
  bool IsEmpty() const { return totalMsgCount_ == 0; }
  bool HasBytes() const { return used_ > 0; }
  bool HasExceededFetchMaxMsgs() const {
    return fetchMaxMsgs_ != -1 && totalMsgCount_ >= fetchMaxMsgs_;
  }
  // `hasWaited`: the poll has waited as long as the settings allow when there are few messages.
  bool ShouldWaitForMoreRows(bool hasWaited) const {
    return !HasExceededFetchMaxMsgs() && !(hasWaited && used_) && used_ < fetchMinBytes_;
  }

  // ---- For the program

  // Those with messages or an error.
  std::vector<ListenerResultSetFeed*> Reported();
  // For Java: all as numbers, some of them offsets into `bytes`, which also has the names.
  //   For each partition: size and offset of the stream's name and of the topic's, id, error,
  //   number of messages; for each message: offset, time and its type, size and offset of key,
  //   value and producer, number of headers; for each header: size and offset of key and value.
  void EncodeJniResultSet(std::vector<int64_t>* longs, std::span<const char>* bytes);
  // The size of all keys and values.
  uint64_t ByteSize(uint32_t* numMessages);

 protected:
  ListenerResultSet(const OndrelConfig& config, int32_t maxMsgs, bool needsProducers);

  ListenerResultSetFeed* FirstReported();

 private:
  friend ListenerResultSetFeed;

  MessageInfo::Part AddBytesToBuffer(const StringRef& bytes);
  void AddProducer(const StringRef& name, MessageInfo* info);
  StringRef BytesOf(const MessageInfo::Part& part) const {
    return part.size ? StringRef(buf_ + part.offset, part.size) : StringRef();
  }

  const uint64_t fetchMinBytes_, fetchPartitionSize_, fetchSize_;
  const int32_t fetchMaxMsgs_;  // -1: no limit
  const bool needsProducers_;
  int32_t totalMsgCount_ = 0;  // messages and errors

  // For small results, which need no other memory.
  char firstBuffer_[2048];
  std::unique_ptr<Arena> heap_;
  char* buf_ = firstBuffer_;
  size_t capacity_ = sizeof firstBuffer_;
  size_t used_ = 0;
  MessageInfo::Part curProducer_;  // the last one in the buffer

  alignas(8) std::byte firstMemory_[768];
  std::pmr::monotonic_buffer_resource memory_{firstMemory_, sizeof firstMemory_};
  std::pmr::list<ListenerResultSetFeed> feeds_{&memory_};
  std::pmr::unordered_map<const OndrelTopicFeed*, ListenerResultSetFeed*, TopicFeedHash,
                          TopicFeedEqual>
      feedToMessages_{&memory_};
  std::pmr::vector<MessageInfo::Header> headers_{&memory_};
};

// For C programs, which take one message, or one error, at a time. Must be made by new.
class OneMessageListenerResultSet final : public ListenerResultSet {
 public:
  explicit OneMessageListenerResultSet(const OndrelConfig& config)
      : ListenerResultSet(config, 1, false) {}

  // An array of one record. The record's Release deletes the set, and the array with it. Returns
  // null and deletes the set at once when there is nothing to report.
  OndrelHandle* EncodeCResultSet();

 private:
  OndrelHandle record_ = nullptr;
};

}  // namespace vexa::fs
