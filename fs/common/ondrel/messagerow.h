// The rows that hold the messages of a partition. A producer writes up to 64 messages into one row
// under the partition's infinity key (keyformat.h); the server gives the row its place and, if the
// topic is set up so, its time.
//
// The value of a row is a document: the messages with their keys, values and headers, their number,
// the producer, and how to work out their times from that of the row.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/docvalue.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class Document;
enum OndrelTimestampType : int;

// ---- Writing

struct MessageRowArgs {
  OndrelTimestampType timestampType{};  // the topic's
  int64_t maxTimestamp = -1;            // the latest time of the messages; -1: they have none
  StringRef producer = {};              // its client id
  bool isIdempotent = false;            // the two below count
  int64_t producerId = 0;
  int64_t seqNum = 0;
  bool expiresProducerId = false;   // the row only says that the id isn't used any more
  uint32_t clientCompression = 31;  // of the stream's messages; 31: none
};

// Builds one row. Its memory comes from the arena; keys and values are copied once, by Finish.
class MessageRowWriter {
 public:
  static constexpr int kMaxMessages = 64;
  static constexpr int kMostHeaders = 43'500;  // of all messages; readers refuse rows with more

  MessageRowWriter(Arena* arena, const MessageRowArgs& args) : arena_(arena), args_(args) {}

  // An empty key isn't stored, an empty value is.
  void AddMessage(const StringRef& key, const StringRef& value, int64_t timestamp);
  // Adds a header to the last message. One without a key, or too many, make Finish fail: rows can't
  // hold them.
  void AddHeader(const StringRef& key, const StringRef& value);

  // The row's value. 0 or an errno.
  int Finish(StringRef* value);

 private:
  void EndMessage();

  Arena* const arena_;
  const MessageRowArgs args_;
  Document* message_ = nullptr;  // the last one
  std::vector<DocValue*> headers_;
  std::array<DocValue*, kMaxMessages> messages_;
  size_t numMessages_ = 0;
  int numHeaders_ = 0;
  bool isValid_ = true;
};

// The row's time; `now` if its messages have none. Returns false when the server sets the time.
bool MessageRowTimestamp(OndrelTimestampType type, int64_t maxTimestamp, int64_t now,
                         int64_t* timestamp);

// ---- Reading

struct StreamsRecordHeader {
  BinaryValue hKey;
  BinaryValue hVal;
};
struct StreamMessage {
  int64_t offset = 0;
  int64_t timestamp = 0;
  BinaryValue key = {};    // null: none
  BinaryValue value = {};  // in a topic with table changes: the raw change
  std::span<const StreamsRecordHeader> headers = {};
  int32_t err = 0;  // if not 0, there is no message
};
struct MessageRow {
  StringRef topic = {};
  int32_t feedId = 0;
  int32_t topicUniq = 0;
  int64_t seq = 0;           // offset of the row's first message when it was written
  int32_t numMsgsInKey = 0;  // number of messages then; 0: the key doesn't say
  int64_t timestamp = 0;
  int8_t timestampType = 0;
  StringRef producer = {};  // null: not known
  std::span<StreamMessage> messages = {};
};

// `value` is that of the messages' column family. The result refers to key, value and arena.
// EINVAL when the row doesn't hold messages, or more than a writer puts into one. Their offsets are
// always among those that the server gave to the row.
int DecodeMessageRow(Arena* arena, const StringRef& key, const StringRef& value, MessageRow* row);

}  // namespace vexa::fs
