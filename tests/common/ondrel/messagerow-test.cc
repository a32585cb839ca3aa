#include "fs/common/ondrel/messagerow.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <random>
#include <string>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

using namespace std::string_literals;

using Offsets = std::vector<int64_t>;
using Header = std::pair<std::string, std::string>;
struct Message {
  std::string key, value;
  int64_t timestamp = -1;
  std::vector<Header> headers = {};
};

class MessageRowTest : public testing::Test {
 protected:
  // The parser reports damaged documents on standard output.
  void SetUp() override { testing::internal::CaptureStdout(); }
  void TearDown() override {
    const std::string said = testing::internal::GetCapturedStdout();
    if (HasFailure()) fputs(said.c_str(), stdout);
  }

  std::string Write(const std::vector<Message>& messages, MessageRowArgs args) {
    for (const Message& m : messages) args.maxTimestamp = std::max(args.maxTimestamp, m.timestamp);
    MessageRowWriter writer(&arena_, args);
    for (const Message& m : messages) {
      writer.AddMessage(m.key, m.value, m.timestamp);
      for (const Header& h : m.headers) writer.AddHeader(h.first, h.second);
    }
    StringRef row;
    return writer.Finish(&row) == 0 ? std::string(row.view()) : "refused";
  }
  // The row as a server stores it, with this time.
  std::string Store(const std::string& row, int64_t time) {
    const TimeAndUniq rowTime{static_cast<uint64_t>(time), 0};
    Document* doc = nullptr;
    EXPECT_EQ(
        DecodeJsonDocFromBuffer(&arena_, row.data(), row.size(), true, &rowTime, nullptr, 0, &doc),
        0u);
    doc->RootTimes().timeStamp_ = rowTime;
    std::string bytes(doc->GetRowColSerializedSize(true), '\0');
    ByteWriter out(bytes.data(), bytes.size());
    EXPECT_EQ(doc->RowColSerialize(&out, true), 0u);
    return bytes;
  }
  // A row whose messages follow each other with these gaps.
  std::string WriteGaps(const Offsets& gaps, int64_t count = 0) {
    Document* const doc = Document::Alloc(&arena_, true, false);
    std::vector<DocValue*> messages;
    for (const int64_t gap : gaps) {
      Document* const m = Document::Alloc(&arena_, false, false);
      m->set("v", "x", 1);
      if (gap) m->set("e", gap);
      messages.push_back(m->AsDocValue());
    }
    doc->setArray("m", messages.data(), static_cast<int>(messages.size()));
    if (count) doc->set("c", count);
    std::string row(doc->GetRowColSerializedSize(false), '\0');
    ByteWriter out(row.data(), row.size());
    EXPECT_EQ(doc->RowColSerialize(&out, false), 0u);
    return row;
  }
  static Offsets OffsetsOf(const MessageRow& row) {
    Offsets offsets;
    for (const StreamMessage& m : row.messages) offsets.push_back(m.offset);
    return offsets;
  }
  int Read(const std::string& key, const std::string& value, MessageRow* row) {
    // Buffers of exactly that length, for the address sanitizer.
    return DecodeMessageRow(&arena_, Copy(key), Copy(value), row);
  }
  StringRef Copy(const std::string& bytes) {
    copies_.push_back(std::vector<char>(bytes.begin(), bytes.end()));
    return {copies_.back().data(), bytes.size()};
  }

  Arena arena_{ArenaDbg::TagOndrel};
  std::vector<std::vector<char>> copies_;
};

std::string Text(const BinaryValue& v) { return std::string(v.Ref().view()); }

// That of a row at offset 100, which had this many messages at first.
std::string KeyOf(size_t numMessages) {
  char count[8];
  return "\3p005tt1:000000010000000000000064" +
         std::string(count, OndrelKeyFormat::EncodeMsgCount(numMessages, count));
}

TEST_F(MessageRowTest, RandomBatchesThereAndBack) {
  std::mt19937 random(7);
  const auto bytes = [&](size_t most) {
    std::string s(random() % (most + 1), '\0');
    for (char& c : s) c = static_cast<char>(random());
    return s;
  };
  for (int round = 0; round < 200; ++round) {
    SCOPED_TRACE(round);
    const bool hasTimes = random() % 4 != 0;
    const OndrelTimestampType type = random() % 3 ? CreateTime : LogAppendTime;
    std::vector<Message> sent(1 + random() % MessageRowWriter::kMaxMessages);
    for (Message& m : sent) {
      m = {bytes(9), bytes(300),
           hasTimes ? 1'700'000'000'000 + static_cast<int>(random() % 30001) : -1};
      for (auto n = random() % 3; n > 0; --n) m.headers.push_back({"h" + bytes(5), bytes(3)});
    }
    int64_t latest = -1, time = 1'800'000'000'000;
    for (const Message& m : sent) latest = std::max(latest, m.timestamp);
    EXPECT_EQ(MessageRowTimestamp(type, latest, time, &time), type == CreateTime);
    EXPECT_EQ(time, type == CreateTime && hasTimes ? latest : 1'800'000'000'000);

    const std::string row = Write(sent, {.timestampType = type, .producer = "me"});
    MessageRow read;
    ASSERT_EQ(Read(KeyOf(sent.size()), Store(row, time), &read), 0);
    EXPECT_EQ(read.topic.view(), "t1");
    EXPECT_EQ(read.feedId, 5);
    EXPECT_EQ(read.topicUniq, 1);
    EXPECT_EQ(read.numMsgsInKey, static_cast<int>(sent.size()));
    EXPECT_EQ(read.timestamp, time);
    EXPECT_EQ(read.timestampType, type);
    EXPECT_EQ(read.producer.view(), "me");
    ASSERT_EQ(read.messages.size(), sent.size());
    for (size_t i = 0; i < sent.size(); ++i) {
      const StreamMessage& m = read.messages[i];
      EXPECT_EQ(m.offset, 100 + static_cast<int64_t>(i));
      EXPECT_EQ(m.timestamp, type == CreateTime && hasTimes ? sent[i].timestamp : time);
      EXPECT_EQ(Text(m.key), sent[i].key);
      EXPECT_EQ(Text(m.value), sent[i].value);
      std::vector<Header> headers;
      for (const auto& h : m.headers) headers.push_back({Text(h.hKey), Text(h.hVal)});
      EXPECT_EQ(headers, sent[i].headers);
    }
  }
}

TEST_F(MessageRowTest, WhatARowCantHold) {
  const MessageRowArgs args{.timestampType = CreateTime};
  const std::vector<Message> full(MessageRowWriter::kMaxMessages, {"k", "v"});
  EXPECT_NE(Write(full, args), "refused");
  std::vector<Message> tooMany = full;
  tooMany.push_back({"k", "v"});
  EXPECT_EQ(Write(tooMany, args), "refused");
  EXPECT_EQ(Write({{"", "", -1, {{"", "value"}}}}, args), "refused");
  EXPECT_EQ(Write({{"", "", 1}, {"", "", 40000}}, args), "refused");
}

// Servers look at these fields.
TEST_F(MessageRowTest, FieldsOfIdempotentProducers) {
  const MessageRowArgs args{.timestampType = CreateTime,
                            .producer = "me",
                            .isIdempotent = true,
                            .producerId = 17,
                            .seqNum = 4,
                            .expiresProducerId = true};
  const std::string row = Write({{"", ""}}, args);
  Document* doc = nullptr;
  ASSERT_EQ(
      DecodeJsonDocFromBuffer(&arena_, row.data(), row.size(), true, nullptr, nullptr, 0, &doc),
      0u);
  int64_t id = 0, seq = 0;
  int8_t count = 0;
  bool expires = false;
  EXPECT_EQ(doc->getLong("i", &id), 0);
  EXPECT_EQ(doc->getLong("s", &seq), 0);
  EXPECT_EQ(doc->getInt8("c", &count), 0);
  EXPECT_EQ(doc->getBoolean("expireIdProd", &expires), 0);
  EXPECT_EQ(std::tie(id, seq, count, expires), std::make_tuple(17, 4, 1, true));
}

// The remaining offsets of a row whose messages were deleted one by one.
TEST_F(MessageRowTest, GapsBetweenMessages) {
  const std::string row = WriteGaps({0, 0, 3});
  MessageRow read;
  ASSERT_EQ(Read(KeyOf(6), row, &read), 0);
  EXPECT_EQ(read.timestampType, LogAppendTime);  // the default when the row has none
  EXPECT_EQ(OffsetsOf(read), (Offsets{100, 101, 105}));

  const std::string last = "\3p005tt1:000000017ffffffffffffffe";
  EXPECT_EQ(Read(last, row, &read), EINVAL);  // the largest possible offset
  EXPECT_TRUE(read.messages.empty());
}

// A writer may claim what he wants. Readers go on behind the last offset, so the offsets of later
// rows must never be in his, if the server tells how many there are.
TEST_F(MessageRowTest, OffsetsOfOthers) {
  constexpr int64_t kMost = INT64_MAX, kLeast = INT64_MIN;
  const std::string noCount = KeyOf(1).substr(0, KeyOf(1).size() - 2);
  const struct {
    std::string key;
    Offsets gaps;
    int64_t count;  // by the writer's account
    Offsets offsets;
  } cases[] = {
      {KeyOf(1), {1}, 64, {100}},
      {KeyOf(2), {kMost, kLeast}, 2, {101, 101}},
      {KeyOf(2), {0, 0, 0}, 3, {100, 101, 101}},
      {KeyOf(64), {63}, 1, {163}},
      {KeyOf(100), {99}, 1, {163}},
      // The writer's number tells how many messages are left.
      {noCount, {0, 9, 18}, 3, {100, 110, 120}},
      {noCount, {0, kMost}, 2, {100, 163}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.key + " " + std::to_string(c.gaps.back()));
    MessageRow read;
    EXPECT_EQ(Read(c.key, WriteGaps(c.gaps, c.count), &read), 0);
    EXPECT_EQ(OffsetsOf(read), c.offsets);
  }
}

// These would take hundreds of times their size.
TEST_F(MessageRowTest, MillionsOfElements) {
  MessageRow read;
  EXPECT_EQ(Read(KeyOf(64), WriteGaps(Offsets(64)), &read), 0);
  EXPECT_EQ(Read(KeyOf(64), WriteGaps(Offsets(65)), &read), EINVAL);
  const std::string huge = WriteGaps(Offsets(300'000));
  Arena arena(ArenaDbg::TagOndrel);
  EXPECT_EQ(DecodeMessageRow(&arena, KeyOf(1), huge, &read), EINVAL);
  EXPECT_LT(arena.blocksMemSz(), 64u << 20);
  // Messages may have more headers than most programs would ever think of. What is written can be
  // read.
  const MessageRowArgs args{
      .timestampType = CreateTime, .isIdempotent = true, .expiresProducerId = true};
  std::vector<Message> messages(MessageRowWriter::kMaxMessages, {"k", "v", 1});
  messages.back().headers.assign(MessageRowWriter::kMostHeaders - messages.size() + 1, {"h", "v"});
  for (size_t i = 1; i < messages.size(); ++i) messages[i - 1].headers = {{"h", "v"}};
  ASSERT_EQ(Read(KeyOf(64), Write(messages, args), &read), 0);
  EXPECT_EQ(read.messages.back().headers.size(), messages.back().headers.size());
  messages.front().headers.push_back({"h", "v"});
  EXPECT_EQ(Write(messages, args), "refused");
}

TEST_F(MessageRowTest, DamagedRows) {
  const std::string row = Store(Write({{"key", "value", 1000, {{"h", "v"}}}, {"", "other", 1200}},
                                      {.timestampType = CreateTime, .producer = "me"}),
                                1200);
  MessageRow read;
  ASSERT_EQ(Read(KeyOf(2), row, &read), 0);
  for (size_t len = 0; len < row.size(); ++len) {
    EXPECT_EQ(Read(KeyOf(2), row.substr(0, len), &read), EINVAL) << len;
  }
  for (const std::string& key : {"\3Tt1"s, "\3p005tt1:000000017fffffffffffffff"s, ""s}) {
    EXPECT_EQ(Read(key, row, &read), EINVAL);
  }
  // Any result is fine except a crash.
  std::mt19937 random(3);
  for (int i = 0; i < 20000; ++i) {
    std::string damaged = row;
    for (auto n = 1 + random() % 3; n > 0; --n) {
      damaged[random() % damaged.size()] = static_cast<char>(random());
    }
    Arena arena(ArenaDbg::TagOndrel);
    DecodeMessageRow(&arena, KeyOf(2), damaged, &read);
  }
}

}  // namespace
}  // namespace vexa::fs
