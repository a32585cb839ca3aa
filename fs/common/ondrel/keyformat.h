// The row keys of a stream's table. Each kind of row has its own prefix, and numbers are written in
// lower-case hexadecimal of a fixed width, so that rows of one kind sort by their numbers:
//
//   \3p005tNAME:00000001000000000000002a   a message: partition 5 of topic NAME, whose uniq is 1,
//                                          from sequence number 42 on
//   \3TNAME                                what describes a topic
//   \3LtNAME:00000001                      its log compaction
//   \3atNAME:00000001GGROUP                which consumers of a group read which partitions
//   \3ctNAME:00000001p005GGROUP            what the group has committed for a partition
//   \3p005tNAME:00000001KEY:000000000000002a0
//                                          in the index by message key: at offset 42, no deletion
//   \3ip                                   producer ids
//
// A feed is a partition. The uniq tells a topic from earlier ones with its name. All rows of a
// partition begin with the same bytes, up to and including the uniq: the sequence prefix. Topic
// names contain no colon.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class FidMsg;
class LogCompactionEventMsgVal;

enum OndrelMsgKeyType {
  ONDREL_MSG_KEY_INFINITY = 0,  // after all messages of the partition
  ONDREL_MSG_KEY_SEQNUM = 1,
  ONDREL_MSG_KEY_INVALID = 2,
};

// Keys are allocated in the arena. Without one, and from static functions that take none, the
// caller frees them with delete[]. Decoded names are views into the key. Decoders take any bytes,
// return false for keys of another kind, and accept null for what the caller doesn't need.
class OndrelKeyFormat {
 public:
  OndrelKeyFormat() = default;
  explicit OndrelKeyFormat(Arena* arena) : arena_(arena) {}

  // Messages. The server replaces the infinity key of a put by the row's own. Newer servers want
  // room there for the number of messages in the row: `countPlaceholder`.
  StringRef EncodeMsgKey(StringRef topic, int32_t feedId, int32_t topicUniq, int64_t seq,
                         bool countPlaceholder) const;
  StringRef EncodeMsgKey(StringRef topic, int32_t feedId, int32_t topicUniq,
                         bool countPlaceholder = false) const;                  // the infinity key
  StringRef EncodeMsgKey(StringRef, int32_t, int32_t, int64_t) const = delete;  // no flag
  // The key whose sequence number is higher by n, at most the infinity key; empty if `msgKey` isn't
  // a message key.
  StringRef GetNextMsgKey(StringRef msgKey, int64_t n) const;
  StringRef GetInfinityKeyFromSeqPrefix(StringRef seqPrefix) const;
  static bool DecodeSeqPrefix(StringRef key, StringRef* topic, int32_t* feedId, int32_t* topicUniq,
                              StringRef* seqPrefix);
  static OndrelMsgKeyType DecodeMsgKey(StringRef key, StringRef* topic, int32_t* feedId,
                                       int32_t* topicUniq, StringRef* seqPrefix, int64_t* seq);

  // The number of messages, at the end of a stored row's key; 0 when the key has none.
  static int64_t DecodeMsgCount(StringRef key);
  // Also returns false when the pointer for the prefix or the count is null.
  static bool DecodeSeqPrefixAndMsgCount(StringRef key, StringRef* topic, int32_t* feedId,
                                         int32_t* topicUniq, StringRef* seqPrefix, int64_t* count);
  // Seven bits to a byte, the lowest first, and each byte as two characters from '0' to '?', its
  // low half first. `out` has room for EncodeGetNumBytes(count) characters, which are written.
  static size_t EncodeGetNumBytes(uint64_t count);
  static size_t EncodeMsgCount(uint64_t count, char* out);
  static int64_t DecodeCount(const char* chars, size_t len);
  // Ends the process if a key for a put has no room for its count: the server would store the rows
  // where no consumer finds them.
  static void VerifyBytesForMsgCountKey(StringRef key, uint32_t numRecords);

  // The beginning of a partition's keys, the same for all topics.
  static StringRef EncodeFeedId(int32_t feedId);
  static bool DecodeFeedId(StringRef key, int32_t* feedId);

  // Topics. With `regex` the name is a pattern for servers to match. Boundaries enclose all rows of
  // a kind; the end is excluded.
  StringRef EncodeTopicMetaKey(StringRef topic, bool regex) const;
  void EncodeTopicMetaBoundaries(StringRef* start, StringRef* end) const;
  static bool DecodeTopicMetaKey(StringRef key, StringRef* topic);
  StringRef EncodeTopicLcKey(StringRef topic, int32_t topicUniq) const;
  void EncodeTopicLcBoundaries(StringRef* start, StringRef* end) const;
  static bool DecodeTopicLcKey(StringRef key, StringRef* topic, StringRef* uniqText);
  // NAME:1a, by which programs tell topics apart; no row has such a key.
  static StringRef EncodeTopicKeyFromTopicNameAndUniq(StringRef topic, int32_t topicUniq);

  // Consumer groups. A decoded group id is a copy, owned like a key.
  StringRef EncodeTopicAssignKey(StringRef topic, int32_t topicUniq, StringRef groupId) const;
  void EncodeTopicAssignBoundaries(StringRef* start, StringRef* end) const;
  bool DecodeTopicAssignKey(StringRef key, StringRef* topic, StringRef* uniqText,
                            StringRef* groupId) const;
  StringRef EncodeListenerCommitOffsetKey(StringRef topic, int32_t topicUniq, int32_t feedId,
                                          StringRef groupId) const;

  StringRef EncodeIdempotentProducerKey() const;

  // The index by message key.
  static StringRef EncodeIndexRowKey(int32_t feedId, StringRef topic, int32_t topicUniq,
                                     StringRef msgKey, int64_t offset, bool tombstone,
                                     Arena* arena);
  static void EncodeIndexRowKeyBoundaries(int32_t feedId, StringRef topic, int32_t topicUniq,
                                          StringRef* start, StringRef* end);
  static bool DecodeIndexMsgKeyAndOffset(StringRef key, StringRef topic, StringRef* msgKey,
                                         int64_t* offset, bool* tombstone);
  static bool DecodeKeyIndexPrefixNoAlloc(StringRef key, StringRef* prefix);

  // Events of log compaction: the stream's fid, as in 2049.32.65538, and a message. A text of
  // another form gives an empty fid.
  static StringRef EncodeEventMsgKey(const FidMsg& fid);
  static FidMsg DecodeEventMsgKey(StringRef text);
  static StringRef EncodeEventMsgValue(const LogCompactionEventMsgVal& value);

  // Reads exactly `width` digits, at most 16; upper case is refused.
  static bool DecodeHexString(const char* bytes, size_t len, size_t width, uint64_t* value);

 private:
  Arena* arena_ = nullptr;
};

}  // namespace vexa::fs
