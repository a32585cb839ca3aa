/*
 * Copies the messages of a poll into one byte buffer and refers to them by offset and size, so the
 * buffer may move as it grows. The poll gets a partition's record from LookupOrCreateFeed and
 * hands messages to AddMessage until a limit is reached. Afterwards the records read keys, values
 * and producers back through the set they belong to, or the whole set is encoded for C or Java.
 * Messages and errors share one count, which decides when the set is full.
 */
#include "fs/client/ondrel/cc/listener/resultset.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace vexa::fs {
namespace {

// A poll stops here, unless it has to wait for more.
constexpr uint64_t kUsualBytes = 128 << 10;

// Widened before adding, so that the sum of two 32-bit lengths can't overflow. These bytes count
// towards the limits of the partition and of the whole fetch, but not towards kUsualBytes.
uint64_t HeaderBytes(const StreamMessage& message) {
  uint64_t bytes = 0;
  for (const StreamsRecordHeader& header : message.headers) {
    bytes += uint64_t{header.hKey.len} + header.hVal.len;
  }
  return bytes;
}

// A plain cast would turn -1 into a limit that is never reached. As 0, it still lets the first
// message in, since the limits are tested only once there are bytes.
uint64_t NotNegative(int32_t number) { return static_cast<uint64_t>(std::max(number, 0)); }

}  // namespace

// ---- One partition

void ListenerResultSetFeed::set_error(int32_t err) {
  // An error counts like a message. So a set with only an error isn't empty, and one with a limit
  // of one message is full after it.
  error_ = err;
  ++parentResultSet_->totalMsgCount_;
}

StringRef ListenerResultSetFeed::GetMsgKey(uint32_t index) const {
  return parentResultSet_->BytesOf(msgList_[index].key);
}

StringRef ListenerResultSetFeed::GetMsgValue(uint32_t index) const {
  return parentResultSet_->BytesOf(msgList_[index].value);
}

StringRef ListenerResultSetFeed::GetMsgProducer(uint32_t index) const {
  const MessageInfo& info = msgList_[index];
  // Without a producer the offset is kNoProducer, which is negative and must not be cast, so the
  // size is tested first.
  if (info.producerSz == 0) return {};
  return parentResultSet_->BytesOf({static_cast<uint32_t>(info.producerOff), info.producerSz});
}

// This object lies in a list inside the set, so it is gone as well when the call returns. The set
// must have been made by new.
void ListenerResultSetFeed::Release() { delete parentResultSet_; }

// ---- Taking messages in

ListenerResultSet::ListenerResultSet(const OndrelConfig& config, int32_t maxMsgs,
                                     bool needsProducers)
    : fetchMinBytes_(NotNegative(config.fetchMinBytes_)),
      fetchPartitionSize_(NotNegative(config.fetchMsgMaxBytesPerPartition_)),
      fetchSize_(NotNegative(config.fetchMsgMaxBytes_)),
      fetchMaxMsgs_(maxMsgs),
      needsProducers_(needsProducers) {}

ListenerResultSetFeed* ListenerResultSet::LookupOrCreateFeed(const TopicFeedRef& feed) {
  // A new slot of the map holds null and is filled through the reference. The records are in a
  // list because its elements never move: the map, and callers, keep pointers to them.
  ListenerResultSetFeed*& known = feedToMessages_[feed.get()];
  if (!known) known = &feeds_.emplace_back(this, feed, &memory_);
  return known;
}

// There are three outcomes. When the set is full, nothing is stored and `isFull` is true. When
// only the partition is full, nothing is stored either, but `isFull` is false and other partitions
// may go on. Otherwise the message is stored, and `isFull` is true if it alone exceeds fetchSize_,
// which only the first bytes of a set may do. Example: with fetchMinBytes_ 1 and 130000 bytes
// used, a message of 2000 bytes would pass 131072 and is refused.
int ListenerResultSet::AddMessage(ListenerResultSetFeed* feed, const MessageRow& row,
                                  const StreamMessage& message, bool* isFull) {
  const uint64_t size = uint64_t{message.key.len} + message.value.len;
  const uint64_t withHeaders = size + HeaderBytes(message);
  *isFull = HasExceededFetchMaxMsgs() ||
            (used_ && fetchMinBytes_ <= kUsualBytes && used_ + size > kUsualBytes) ||
            (used_ && used_ + withHeaders > fetchSize_);
  if (*isFull) return ENOSPC;
  // The first message of a poll, or of a partition, always fits.
  if (feed->numMsgBytes_ && feed->numMsgBytes_ + withHeaders > fetchPartitionSize_) return ENOSPC;
  *isFull = withHeaders > fetchSize_;

  // Nothing may fail from here on, as the bytes are already in the buffer. firstHeader is taken
  // before the headers are added, so it is the index of this message's first one.
  MessageInfo info{.key = AddBytesToBuffer(message.key.Ref()),
                   .value = AddBytesToBuffer(message.value.Ref()),
                   .firstHeader = static_cast<uint32_t>(headers_.size()),
                   .numHeaders = static_cast<uint32_t>(message.headers.size()),
                   .timestampType = row.timestampType,
                   .enclRowNumMsgs = row.numMsgsInKey,
                   .enclRowOffset = row.seq,
                   .seq = message.offset,
                   .timestamp = message.timestamp};
  // If this is skipped, the message keeps kNoProducer and size 0.
  if (needsProducers_ && !row.producer.empty()) AddProducer(row.producer, &info);
  // All messages share one vector of headers. Those of one message are adjacent because it is
  // added completely before the next.
  for (const StreamsRecordHeader& header : message.headers) {
    const MessageInfo::Part key = AddBytesToBuffer(header.hKey.Ref());
    headers_.push_back({key, AddBytesToBuffer(header.hVal.Ref())});
  }
  feed->msgList_.push_back(info);
  feed->numMsgBytes_ += withHeaders;
  ++totalMsgCount_;
  return 0;
}

// Stores it with a NUL after it. Most messages have the same producer as the one before.
void ListenerResultSet::AddProducer(const StringRef& name, MessageInfo* info) {
  // Compares only with the name stored last: for producers A, A, B, A the buffer gets A, B, A. The
  // NUL isn't part of producerSz.
  if (!BytesOf(curProducer_).equals(name)) {
    curProducer_ = AddBytesToBuffer(name);
    AddBytesToBuffer({"", 1});
  }
  info->producerOff = static_cast<int32_t>(curProducer_.offset);
  info->producerSz = curProducer_.size;
}

// `bytes` must not lie in this buffer, since growing frees the old memory before they are copied.
// Empty input takes no room and gives offset 0, which BytesOf turns into a null pointer.
MessageInfo::Part ListenerResultSet::AddBytesToBuffer(const StringRef& bytes) {
  if (bytes.empty()) return {};
  const size_t needed = used_ + bytes.size();
  if (needed > capacity_) {
    // Room for twice the need keeps copies rare: a need of 3000 bytes gives 131072, one of 200000
    // gives 400000.
    capacity_ = std::max<size_t>(2 * needed, kUsualBytes);
    auto heap = std::make_unique<Arena>(ArenaDbg::TagOndrel);
    char* const bigger = heap->Allocate(capacity_);
    memcpy(bigger, buf_, used_);
    // Frees the previous arena, so it has to follow the copy out of `buf_`.
    heap_ = std::move(heap);
    buf_ = bigger;
  }
  memcpy(buf_ + used_, bytes.data(), bytes.size());
  const MessageInfo::Part part{static_cast<uint32_t>(used_), static_cast<uint32_t>(bytes.size())};
  used_ = needed;
  return part;
}

// ---- Results for the program

std::vector<ListenerResultSetFeed*> ListenerResultSet::Reported() {
  // The pointers lead into the set and are valid only as long as it is.
  std::vector<ListenerResultSetFeed*> reported;
  for (ListenerResultSetFeed& feed : feeds_) {
    if (feed.IsReported()) reported.push_back(&feed);
  }
  return reported;
}

ListenerResultSetFeed* ListenerResultSet::FirstReported() {
  for (ListenerResultSetFeed& feed : feeds_) {
    if (feed.IsReported()) return &feed;
  }
  return nullptr;
}

OndrelHandle* OneMessageListenerResultSet::EncodeCResultSet() {
  // The handle is kept in the set because the caller gets its address as an array. Null stays
  // null.
  record_ = ToHandle(FirstReported());
  if (record_) return &record_;
  delete this;
  return nullptr;
}

// A partition takes 7 numbers, a message 10 and a header 4, so one partition with one message
// without headers gives 17. The names go into the same buffer as the messages and may move it, so
// `bytes` is set at the very end. Each call appends the names again, and the span is valid until
// the buffer next grows or the set is deleted.
void ListenerResultSet::EncodeJniResultSet(std::vector<int64_t>* longs,
                                           std::span<const char>* bytes) {
  longs->clear();
  const auto add = [longs](const MessageInfo::Part& part) {
    longs->push_back(part.size);
    longs->push_back(part.offset);
  };
  for (const ListenerResultSetFeed* const feed : Reported()) {
    add(AddBytesToBuffer(feed->topicFeed_->streamName()));
    add(AddBytesToBuffer(feed->topicFeed_->topicName()));
    longs->insert(longs->end(), {feed->topicFeed_->topicFeedID(), feed->error_,
                                 static_cast<int64_t>(feed->msgList_.size())});
    for (const MessageInfo& info : feed->msgList_) {
      longs->insert(longs->end(), {info.seq, info.timestamp, info.timestampType});
      add(info.key);
      add(info.value);
      longs->insert(longs->end(), {info.producerSz, info.producerOff, info.numHeaders});
      for (uint32_t i = 0; i < info.numHeaders; ++i) {
        add(headers_[info.firstHeader + i].key);
        add(headers_[info.firstHeader + i].value);
      }
    }
  }
  *bytes = {buf_, used_};
}

// Headers, producers and errors don't count here. `numMessages` may be null.
uint64_t ListenerResultSet::ByteSize(uint32_t* numMessages) {
  uint64_t bytes = 0;
  uint32_t count = 0;
  for (const ListenerResultSetFeed* const feed : Reported()) {
    for (const MessageInfo& info : feed->msgList_) bytes += info.key.size + info.value.size;
    count += feed->getMessageCount();
  }
  if (numMessages) *numMessages = count;
  return bytes;
}

}  // namespace vexa::fs
