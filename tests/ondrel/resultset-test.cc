// How many messages a poll takes, and how programs get them.
#include "fs/client/ondrel/cc/listener/resultset.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <memory>
#include <string>
#include <vector>

namespace vexa::fs {
namespace {

// Only a pointer and a length are passed on, so the tests keep their strings in named variables.
BinaryValue Bytes(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size())};
}

TopicFeedRef Feed(int32_t id) { return std::make_shared<OndrelTopicFeed>("/s", "t", id, false); }

TEST(ResultSetTest, Limits) {
  struct Case {
    const char* what;
    int32_t minBytes, perPartition, perPoll, messages;
    size_t size;  // of each message
    int inFirst, inSecond;
    bool isFull;
  };
  constexpr int32_t kMuch = 1 << 20;
  // With 128 KiB, two messages of 50'000 fit and a third would make 150'000. Waiting for 200'000
  // lifts that limit, and the 1 MiB of the poll applies: 20 messages are 1'000'000 bytes, and the
  // next partition's first would exceed it.
  const Case cases[] = {
      {"as many as there are", 1, kMuch, kMuch, -1, 100, 20, 20, false},
      {"no more than wanted", 1, kMuch, kMuch, 25, 100, 20, 5, true},
      {"the first is always taken", 1, kMuch, 50, -1, 100, 1, 0, true},
      {"so is that of each partition", 1, 50, kMuch, -1, 100, 1, 1, false},
      {"a partition's share", 1, 1000, kMuch, -1, 100, 10, 10, false},
      {"usually 128 KiB", 1, kMuch, kMuch, -1, 50'000, 2, 0, true},
      {"more when a poll waits for more", 200'000, kMuch, kMuch, -1, 50'000, 20, 0, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    OndrelConfig config;
    config.fetchMinBytes_ = c.minBytes;
    config.fetchMsgMaxBytesPerPartition_ = c.perPartition;
    config.fetchMsgMaxBytes_ = c.perPoll;
    config.maxPollRecords_ = c.messages;
    ListenerResultSet results(config);
    const std::string value(c.size, 'x');
    bool isFull = false;
    // Offers up to 20 messages and returns how many were taken. A partition that has its share
    // refuses more without setting isFull, so the next one still gets its turn; once isFull is
    // set, a later call adds nothing.
    const auto add = [&](int32_t id) {
      ListenerResultSetFeed* const feed = results.LookupOrCreateFeed(Feed(id));
      int count = 0;
      while (!isFull && count < 20 &&
             results.AddMessage(feed, {}, {.offset = count, .value = Bytes(value)}, &isFull) == 0) {
        ++count;
      }
      return count;
    };
    EXPECT_EQ(add(0), c.inFirst);
    EXPECT_EQ(add(1), c.inSecond);
    EXPECT_EQ(isFull, c.isFull);
    uint32_t count = 0;
    const uint64_t bytes = results.ByteSize(&count);
    // The messages have no keys, so their values alone make up the size.
    EXPECT_EQ(bytes, c.size * count);
    EXPECT_EQ(count, static_cast<uint32_t>(c.inFirst + c.inSecond));
  }
}

// Reads the numbers like the Java client.
TEST(ResultSetTest, ForJava) {
  ListenerResultSet results(OndrelConfig{});
  const std::string key = "key", value(5000, 'v'), name = "h1", text = "header";
  const StreamsRecordHeader headers[] = {{Bytes(name), Bytes(text)}, {Bytes(name), {}}};
  const MessageRow row{.numMsgsInKey = 2, .timestampType = 1, .producer = "me"};
  bool isFull;
  ListenerResultSetFeed* const feed = results.LookupOrCreateFeed(Feed(3));
  ASSERT_EQ(results.AddMessage(feed, row, {7, 70, Bytes(key), Bytes(value), headers}, &isFull), 0);
  ASSERT_EQ(results.AddMessage(feed, row, {8, 80, {}, Bytes(key)}, &isFull), 0);
  results.LookupOrCreateFeed(Feed(4))->set_error(ESTALE);  // isn't reported
  results.LookupOrCreateFeed(Feed(5))->set_error(EACCES);

  std::vector<int64_t> longs;
  std::span<const char> bytes;
  results.EncodeJniResultSet(&longs, &bytes);
  size_t next = 0;
  const auto number = [&] { return longs.at(next++); };
  // The size comes before the offset, and each pair refers to a place in the shared bytes.
  const auto part = [&] {
    const auto size = static_cast<size_t>(number()), offset = static_cast<size_t>(number());
    return std::string(bytes.subspan(offset, size).data(), size);
  };
  EXPECT_EQ(part(), "/s");
  EXPECT_EQ(part(), "t");
  // The partition, its error and its number of messages. Braces evaluate from left to right, so
  // the numbers are read in the order they were written.
  EXPECT_EQ((std::vector{number(), number(), number()}), (std::vector<int64_t>{3, 0, 2}));
  EXPECT_EQ((std::vector{number(), number(), number()}), (std::vector<int64_t>{7, 70, 1}));
  EXPECT_EQ(part(), key);
  EXPECT_EQ(part(), value);
  const int64_t producerSize = number(), producerOffset = number();
  EXPECT_EQ(producerSize, 2);
  // STREQ needs a terminating zero, which the size of 2 doesn't count.
  EXPECT_STREQ(bytes.data() + producerOffset, "me");
  EXPECT_EQ(number(), 2);
  // The header without a value reads as an empty one.
  for (const std::string& expected : {name, text, name, std::string()}) EXPECT_EQ(part(), expected);
  EXPECT_EQ((std::vector{number(), number(), number()}), (std::vector<int64_t>{8, 80, 1}));
  EXPECT_EQ(part(), "");
  EXPECT_EQ(part(), key);
  // The second message refers to the same copy of the producer's name as the first, and has no
  // headers.
  EXPECT_EQ((std::vector{number(), number(), number()}),
            (std::vector<int64_t>{2, producerOffset, 0}));
  EXPECT_EQ(part(), "/s");
  EXPECT_EQ(part(), "t");
  // A partition with an error is written with its code and no messages.
  EXPECT_EQ((std::vector{number(), number(), number()}), (std::vector<int64_t>{5, EACCES, 0}));
  // Nothing is left over, so partition 4 has left no trace between 3 and 5 or at the end.
  EXPECT_EQ(next, longs.size());
}

}  // namespace
}  // namespace vexa::fs
