/*
 * Pins down the exact text of the Ondrel keys, since their order and fixed widths decide which
 * rows a scan finds. Expected keys are written out in full and decoded again, so encoder and
 * decoder are checked against the same literal and not just against each other. Keys come either
 * from the arena of the fixture or, for static methods without an arena, from the heap; the latter
 * must go through Take to be freed.
 */
#include "fs/common/ondrel/keyformat.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "fs/common/arena.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {
namespace {

using namespace std::string_literals;

// The largest sequence number. Written as 7fffffffffffffff, it sorts after every other key with
// the same prefix.
constexpr int64_t kInfinity = INT64_MAX;

class KeyFormat : public testing::Test {
 protected:
  static std::string Str(StringRef s) { return std::string(s.view()); }
  // Copies a key that was made without an arena, and frees it.
  static std::string Take(StringRef s) {
    const std::string text = Str(s);
    delete[] s.data();
    return text;
  }

  // Declared before format_, which keeps a pointer to it: the arena is then built first and
  // destroyed last. Keys made by format_ stay valid until the test ends.
  Arena arena_{ArenaDbg::TagOndrel};
  const OndrelKeyFormat format_{&arena_};
};

// A message key is byte 3, p, three hex digits of the feed, t, the topic, a colon, eight hex
// digits of uniq and sixteen of the sequence number. Negative uniq values appear as their 32-bit
// pattern, so -1 is ffffffff. With room, two null bytes follow, which must decode as a count of 0.
TEST_F(KeyFormat, MessageKeysThereAndBack) {
  const struct {
    const char* topic;
    int32_t feed, uniq;
    int64_t seq;
    bool room;
    std::string key;
  } cases[] = {
      {"t1", 5, 1, 42, false, "\3p005tt1:00000001000000000000002a"},
      {"t1", 5, 1, kInfinity, false, "\3p005tt1:000000017fffffffffffffff"},
      {"t1", 5, 1, kInfinity, true, "\3p005tt1:000000017fffffffffffffff\0\0"s},
      {"T-p.t_", 4095, INT32_MAX, 0, false, "\3pffftT-p.t_:7fffffff0000000000000000"},
      {"a", 0, -1, kInfinity - 1, false, "\3p000ta:ffffffff7ffffffffffffffe"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.key);
    EXPECT_EQ(Str(format_.EncodeMsgKey(c.topic, c.feed, c.uniq, c.seq, c.room)), c.key);
    StringRef topic, prefix;
    int32_t feed, uniq;
    int64_t seq, count;
    EXPECT_EQ(OndrelKeyFormat::DecodeMsgKey(c.key, &topic, &feed, &uniq, &prefix, &seq),
              c.seq == kInfinity ? ONDREL_MSG_KEY_INFINITY : ONDREL_MSG_KEY_SEQNUM);
    EXPECT_EQ(Str(topic), c.topic);
    EXPECT_EQ(feed, c.feed);
    EXPECT_EQ(uniq, c.uniq);
    EXPECT_EQ(seq, c.seq);
    // The prefix ends after uniq: 1 + 1 + 3 + 1 bytes, the topic, a colon and 8 digits make 15
    // plus the topic length.
    EXPECT_EQ(Str(prefix), c.key.substr(0, 15 + topic.size()));
    EXPECT_EQ(OndrelKeyFormat::DecodeMsgCount(c.key), 0);
    // The bare prefix, without a sequence number, is valid here too and has count 0. It is both
    // input and output of the call.
    EXPECT_TRUE(
        OndrelKeyFormat::DecodeSeqPrefixAndMsgCount(prefix, &topic, &feed, &uniq, &prefix, &count));
    EXPECT_EQ(count, 0);
    EXPECT_EQ(Str(format_.GetInfinityKeyFromSeqPrefix(prefix)),
              Str(format_.EncodeMsgKey(c.topic, c.feed, c.uniq)));
  }
  // Must not give a key of partition 0.
  EXPECT_EQ(Str(format_.EncodeMsgKey("t1", 4096, 1)), "\3p1000tt1:000000017fffffffffffffff");
}

// Lengths follow from the layout: the feed is complete after 5 bytes, the prefix of t1 after 15 +
// 2 = 17, and the whole key after 33. Each shorter piece must be refused without reading past its
// end.
TEST_F(KeyFormat, OtherKeysAreNoMessageKeys) {
  const std::string good = "\3p005tt1:00000001000000000000002a";
  for (size_t len = 0; len < good.size(); ++len) {
    // A buffer of exactly that length, for the address sanitizer.
    const std::vector<char> cut(good.begin(), good.begin() + static_cast<ptrdiff_t>(len));
    const StringRef key(cut.data(), len);
    EXPECT_EQ(OndrelKeyFormat::DecodeMsgKey(key, nullptr, nullptr, nullptr, nullptr, nullptr),
              ONDREL_MSG_KEY_INVALID);
    EXPECT_EQ(OndrelKeyFormat::DecodeSeqPrefix(key, nullptr, nullptr, nullptr, nullptr), len >= 17);
    EXPECT_EQ(OndrelKeyFormat::DecodeFeedId(key, nullptr), len >= 5);
  }
  for (const char* key : {
           "\3p005t:00000001000000000000002a",    // no name
           "\3p00Att1:00000001000000000000002a",  // upper case
           "\3p005tt1:0000000A000000000000002a",
           "\3p005tt1:00000001000000000000002A",
           "\3p005xt1:00000001000000000000002a",
           "\4p005tt1:00000001000000000000002a",
           "\3q005tt1:00000001000000000000002a",
           "\3Tt1",
       }) {
    EXPECT_EQ(OndrelKeyFormat::DecodeMsgKey(key, nullptr, nullptr, nullptr, nullptr, nullptr),
              ONDREL_MSG_KEY_INVALID)
        << key;
    // For a key that does not decode, the next key is empty.
    EXPECT_TRUE(format_.GetNextMsgKey(key, 1).empty()) << key;
  }
}

// The count is a varint, seven bits per byte with the lowest first, and each byte becomes two
// characters, low half first, as '0' plus the half. So 200 is the bytes c8 01: 8 and c give "8<",
// 1 and 0 give "10". The characters from '0' to '?' cover the 16 values of a half.
TEST_F(KeyFormat, StoredRowsTellTheirNumberOfMessages) {
  const std::string key = "\3p005tt1:00000001000000000000002a";
  const struct {
    uint64_t count;
    const char* suffix;
  } cases[] = {{0, "00"},
               {3, "30"},
               {64, "04"},
               {127, "?7"},
               {128, "0810"},
               {200, "8<10"},
               {16383,
                "??"
                "?7"},
               {16384, "080810"},
               {2097152, "08080810"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.count);
    // Enough for any count: 64 bits take at most 10 varint bytes, with two characters each.
    char chars[20];
    const size_t len = OndrelKeyFormat::EncodeMsgCount(c.count, chars);
    EXPECT_EQ(std::string(chars, len), c.suffix);
    EXPECT_EQ(OndrelKeyFormat::EncodeGetNumBytes(c.count), len);
    EXPECT_EQ(OndrelKeyFormat::DecodeMsgCount(key + c.suffix), static_cast<int64_t>(c.count));
    StringRef prefix;
    int64_t count;
    ASSERT_TRUE(OndrelKeyFormat::DecodeSeqPrefixAndMsgCount(key + c.suffix, nullptr, nullptr,
                                                            nullptr, &prefix, &count));
    EXPECT_EQ(count, static_cast<int64_t>(c.count));
  }
  // Damaged: more bytes than a number has, and half a number.
  EXPECT_GE(OndrelKeyFormat::DecodeMsgCount(key + std::string(100, '?')), 0);
  EXPECT_EQ(OndrelKeyFormat::DecodeMsgCount(key + "3"), 0);
}

// The number is added to the sequence number and a count suffix is dropped: 2a plus 3 is 2d,
// without the trailing 30. Near the end the sum would overflow, so 7ffffffffffffffe plus 3 stays
// at the infinity key.
TEST_F(KeyFormat, NextKeyHasNoCountAndStopsAtInfinity) {
  const std::string prefix = "\3p005tt1:00000001";
  EXPECT_EQ(Str(format_.GetNextMsgKey(prefix + "000000000000002a30", 3)),
            prefix + "000000000000002d");
  EXPECT_EQ(Str(format_.GetNextMsgKey(prefix + "7ffffffffffffffe", 3)),
            prefix + "7fffffffffffffff");
}

// A count of 3 takes two characters, just the room that the last argument of EncodeMsgKey
// reserves. Without that room the check has to end the process rather than let the count be
// written past the key.
TEST_F(KeyFormat, PutsNeedRoomForTheCount) {
  OndrelKeyFormat::VerifyBytesForMsgCountKey(format_.EncodeMsgKey("t1", 5, 1, true), 3);
  EXPECT_DEATH(
      OndrelKeyFormat::VerifyBytesForMsgCountKey(format_.EncodeMsgKey("t1", 5, 1, false), 3),
      "initColonPos");
  EXPECT_DEATH(OndrelKeyFormat::VerifyBytesForMsgCountKey(":", 3), "initColonPos");
}

// The letter after byte 3 tells the kind of key, and scans of one kind run from that letter to the
// next, such as T to U. Patterns are put in parentheses, which keeps t.* apart from a topic name.
TEST_F(KeyFormat, KeysOfTopicsAndGroups) {
  EXPECT_EQ(Str(format_.EncodeTopicMetaKey("t1", false)), "\3Tt1");
  EXPECT_EQ(Str(format_.EncodeTopicMetaKey("t.*", true)), "\3T(t.*)");
  EXPECT_EQ(Str(format_.EncodeTopicLcKey("t1", 1)), "\3Ltt1:00000001");
  EXPECT_EQ(Str(format_.EncodeTopicAssignKey("t1", 1, "g1")), "\3att1:00000001Gg1");
  EXPECT_EQ(Str(format_.EncodeListenerCommitOffsetKey("t1", 1, 10, "g1")),
            "\3ctt1:00000001p00aGg1");
  EXPECT_EQ(Str(format_.EncodeIdempotentProducerKey()), "\3ip");
  EXPECT_EQ(Take(OndrelKeyFormat::EncodeFeedId(4095)), "\3pfff");
  // Unlike in the row keys, uniq is not padded here: 26 is 1a and 0 is a single digit.
  EXPECT_EQ(Take(OndrelKeyFormat::EncodeTopicKeyFromTopicNameAndUniq("t1", 26)), "t1:1a");
  EXPECT_EQ(Take(OndrelKeyFormat::EncodeTopicKeyFromTopicNameAndUniq("t1", 0)), "t1:0");
  EXPECT_EQ(Take(OndrelKeyFormat::EncodeTopicKeyFromTopicNameAndUniq("t1", -2)), "t1:fffffffe");

  StringRef start, end;
  format_.EncodeTopicMetaBoundaries(&start, &end);
  EXPECT_EQ(Str(start) + Str(end), "\3T\3U");
  format_.EncodeTopicLcBoundaries(&start, &end);
  EXPECT_EQ(Str(start) + Str(end), "\3L\3M");
  format_.EncodeTopicAssignBoundaries(&start, &end);
  EXPECT_EQ(Str(start) + Str(end), "\3a\3b");

  StringRef topic, uniq, group;
  ASSERT_TRUE(OndrelKeyFormat::DecodeTopicMetaKey("\3Tt1", &topic));
  EXPECT_EQ(Str(topic), "t1");
  EXPECT_FALSE(OndrelKeyFormat::DecodeTopicMetaKey("\3T", &topic));
  EXPECT_FALSE(OndrelKeyFormat::DecodeTopicMetaKey("\3Ltt1:00000001", &topic));
  ASSERT_TRUE(OndrelKeyFormat::DecodeTopicLcKey("\3Ltt2:0000000a", &topic, &uniq));
  EXPECT_EQ(Str(topic) + ' ' + Str(uniq), "t2 0000000a");
  EXPECT_FALSE(OndrelKeyFormat::DecodeTopicLcKey("\3Lt:00000001", &topic, &uniq));

  const OndrelKeyFormat heap;
  // The first G after uniq separates the group, so the group itself may contain G and colons.
  // Without an arena the group is a heap copy, which Take frees; topic and uniq are only read.
  ASSERT_TRUE(heap.DecodeTopicAssignKey("\3att3:0000000bGG:g", &topic, &uniq, &group));
  EXPECT_EQ(Str(topic) + ' ' + Str(uniq) + ' ' + Take(group), "t3 0000000b G:g");
  // In turn: nothing after the colon, no G after uniq, a colon at the very end, no colon at all,
  // and the letter of another kind of key.
  for (const char* key : {"\3att3:", "\3att3:0000000b0000",
                          "\3attttttttttttt:", "\3att3456789Gabcd", "\3ctt3:0000000bGg"}) {
    EXPECT_FALSE(heap.DecodeTopicAssignKey(key, &topic, &uniq, &group)) << key;
  }
}

// An index key is the sequence prefix, the message key, a colon, sixteen hex digits of the offset
// and one digit for the tombstone. The message key may be empty or contain colons and null bytes,
// so its end cannot be found by looking for the first colon.
TEST_F(KeyFormat, IndexByMessageKey) {
  const struct {
    std::string msgKey;
    int64_t offset;
    bool tombstone;
    std::string key;
  } cases[] = {
      {"k", 42, false, "\3p005tt1:00000001k:000000000000002a0"},
      {"", 0, true, "\3p005tt1:00000001:00000000000000001"},
      {":\0:"s, kInfinity, true, "\3p005tt1:00000001:\0::7fffffffffffffff1"s},
  };
  StringRef start, end, msgKey, prefix;
  OndrelKeyFormat::EncodeIndexRowKeyBoundaries(5, "t1", 1, &start, &end);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.key);
    const StringRef key =
        OndrelKeyFormat::EncodeIndexRowKey(5, "t1", 1, c.msgKey, c.offset, c.tombstone, &arena_);
    EXPECT_EQ(Str(key), c.key);
    // Each row must fall into the range a scan would use; the end is the same prefix with uniq
    // raised by one.
    EXPECT_TRUE(start.le(key) && key.lt(end));
    int64_t offset;
    bool tombstone;
    ASSERT_TRUE(
        OndrelKeyFormat::DecodeIndexMsgKeyAndOffset(key, "t1", &msgKey, &offset, &tombstone));
    EXPECT_EQ(Str(msgKey), c.msgKey);
    EXPECT_EQ(offset, c.offset);
    EXPECT_EQ(tombstone, c.tombstone);
    ASSERT_TRUE(OndrelKeyFormat::DecodeKeyIndexPrefixNoAlloc(key, &prefix));
    EXPECT_TRUE(prefix.equals(start));
    // With another topic the key must be refused, even though t is the beginning of t1.
    EXPECT_FALSE(
        OndrelKeyFormat::DecodeIndexMsgKeyAndOffset(key, "t", &msgKey, &offset, &tombstone));
  }
  EXPECT_FALSE(OndrelKeyFormat::DecodeIndexMsgKeyAndOffset(start, "t1", nullptr, nullptr, nullptr));
  // Frees both boundaries, so it has to come after the last use of start.
  EXPECT_EQ(Take(start) + Take(end), "\3p005tt1:00000001\3p005tt1:00000002");
}

// The key is the three numbers in decimal, joined by dots. The last is printed as signed, so
// UINT32_MAX becomes -1 and must be read back as the same 32 bits.
TEST_F(KeyFormat, EventsOfLogCompaction) {
  for (const auto& [uniq, text] :
       {std::pair(65538u, "2049.32.65538"), {UINT32_MAX, "2049.32.-1"}}) {
    FidMsg fid;
    fid.set_cid(2049);
    fid.set_cinum(32);
    fid.set_uniq(uniq);
    EXPECT_EQ(Take(OndrelKeyFormat::EncodeEventMsgKey(fid)), text);
    EXPECT_EQ(OndrelKeyFormat::DecodeEventMsgKey(text).SerializeAsString(),
              fid.SerializeAsString());
  }
  // Too few or too many parts, something that is no number, or one beyond 32 bits: failure shows
  // only as a message without a cid.
  for (const char* text : {"", "1.2", "1.2.x", "1.2.3.4", "1..3", "1.2.99999999999"}) {
    EXPECT_FALSE(OndrelKeyFormat::DecodeEventMsgKey(text).has_cid()) << text;
  }
  LogCompactionEventMsgVal value;
  value.set_compactionconfig(CompactionEnable);
  value.set_topicname("t1");
  value.set_topicuniq(3);
  // The value is the plain protobuf encoding: field 1 is 1, field 2 is a string of 2 bytes, and
  // field 3 is 3.
  EXPECT_EQ(Take(OndrelKeyFormat::EncodeEventMsgValue(value)), "\x08\x01\x12\x02t1\x18\x03");
}

}  // namespace
}  // namespace vexa::fs
