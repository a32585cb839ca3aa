#include "fs/client/ondrel/cc/topicfeed.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/ondrel/cc/topicname.h"

namespace vexa::fs {
namespace {

using namespace std::string_literals;

TEST(TopicName, SplitsAndRefuses) {
  const std::string longest(255, 'x');
  const struct {
    std::string name, stream, topic;  // no stream: invalid
  } cases[] = {
      {"/apps/s1:orders", "/apps/s1", "orders"},
      {"/a:b/c:d", "/a:b/c", "d"},
      {"/s:A-z_0.9", "/s", "A-z_0.9"},
      {"/s:...", "/s", "..."},
      {"/s:" + longest, "/s", longest},
      {"/s:" + longest + 'x', "", ""},
      {"", "", ""},
      {"/", "", ""},
      {"/s:", "", ""},
      {"/:t", "", ""},
      {"/a/:t", "", ""},
      {"s:t", "", ""},
      {"/a/b", "", ""},
      {"/a:b/c", "", ""},
      {"/s:a:b", "", ""},
      {"/s:.", "", ""},
      {"/s:..", "", ""},
      {"/s:a b", "", ""},
      {"/s:\xc3\xa4", "", ""},
      {"/s:a\0"s, "", ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::string_view stream, topic;
    ASSERT_EQ(CheckFullPathIsValid(c.name, &stream, &topic), !c.stream.empty());
    if (c.stream.empty()) continue;
    EXPECT_EQ(stream, c.stream);
    EXPECT_EQ(topic, c.topic);
  }
}

TEST(TopicFeed, IsTheSameWithAndWithoutTheDefaultCluster) {
  const struct {
    const char* stream;
    const char* normalized;
  } cases[] = {{"/vexa/alpha/s1", "/s1"},
               {"/s1", "/s1"},
               {"/vexa/alphabet/s1", "/vexa/alphabet/s1"},
               {"/vexa/alpha/", "/vexa/alpha/"},
               {"/vexa/beta/s1", "/vexa/beta/s1"}};
  OndrelTopicFeed s1("/s1", "t", 3, false);
  s1.Normalize("/vexa/alpha");
  for (const auto& c : cases) {
    SCOPED_TRACE(c.stream);
    OndrelTopicFeed feed(c.stream, "t", 3, false);
    EXPECT_TRUE(feed.isTopicPartition());
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        feed.Normalize("/vexa/alpha");
        EXPECT_EQ(feed.streamName(), c.normalized);
        EXPECT_EQ(feed.topicFullName(), c.normalized + ":t"s);
      });
    }
    threads.clear();
    EXPECT_EQ(feed.topicName(), "t");
    EXPECT_EQ(feed.originalTopicFullName(), c.stream + ":t"s);
    EXPECT_EQ(feed.equals(s1), c.normalized == "/s1"s);
    EXPECT_EQ(feed.hash() == s1.hash(), c.normalized == "/s1"s);
  }
  EXPECT_FALSE(s1.equals(OndrelTopicFeed("/s1", "t", 4, false)));
  EXPECT_FALSE(s1.equals(OndrelTopicFeed("/s1", "u", 3, false)));
}

TEST(TopicFeed, ASendBufferServesItsOwnProducer) {
  // Only the reference counts matter here: the pointer is never used, only its owner.
  const auto buffer = [](const std::shared_ptr<int>& owner) {
    return std::shared_ptr<OndrelSendBuffer>(owner,
                                             reinterpret_cast<OndrelSendBuffer*>(owner.get()));
  };
  const auto first = std::make_shared<int>(), second = std::make_shared<int>();
  OndrelTopicFeed feed("/s1", "t", 0, true);
  EXPECT_EQ(feed.GetCachedSendBufferWithRefCount(1), nullptr);
  feed.SetCachedSendBufferWithRefCount(1, buffer(first));
  feed.SetCachedSendBufferWithRefCount(1, buffer(first));
  EXPECT_EQ(first.use_count(), 2);
  EXPECT_EQ(feed.GetCachedSendBufferWithRefCount(1), buffer(first));
  EXPECT_EQ(feed.GetCachedSendBufferWithRefCount(2), nullptr);
  feed.SetCachedSendBufferWithRefCount(2, buffer(second));
  EXPECT_EQ(first.use_count(), 1);
  EXPECT_EQ(feed.GetCachedSendBufferWithRefCount(1), nullptr);
  feed.ReleaseCachedSendBuffer();
  EXPECT_EQ(second.use_count(), 1);

  OndrelTopicFeed topic("/s1", "t", -1, true);
  topic.SetCachedSendBufferWithRefCount(1, buffer(first));
  EXPECT_EQ(topic.GetCachedSendBufferWithRefCount(1), nullptr);
  EXPECT_EQ(first.use_count(), 1);
}

}  // namespace
}  // namespace vexa::fs
