// The topics of streams.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "tests/support/streamtest.h"

namespace vexa::test {
namespace {

using namespace fs;

// ---- The rules

OndrelTopicMetaEntry Topic(int numFeeds, const char* uuid = nullptr,
                           const std::vector<ColumnFamily>& families = {}) {
  OndrelTopicMetaEntry entry;
  entry.set_topicuniq(5);
  entry.set_updateseq(9);
  for (int i = 0; i < numFeeds; ++i) entry.add_feedids(i);
  if (uuid) entry.mutable_tag()->mutable_upstreamdesc()->set_tableuuid(uuid);
  for (const ColumnFamily& f : families) *entry.mutable_tag()->add_srccolumnfamilymap() = f;
  return entry;
}

std::vector<ColumnFamily> Families(const std::string& names) {  // "a1c3": family 1 is a, 3 is c
  std::vector<ColumnFamily> families;
  for (size_t i = 0; i < names.size(); i += 2) {
    families.emplace_back().set_name(names.substr(i, 1));
    families.back().set_id(names[i + 1] - '0');
  }
  return families;
}
template <typename List>
std::string Names(const List& families) {
  std::string names;
  for (const ColumnFamily& f : families) names += f.name() + std::to_string(f.id());
  return names;
}

TEST(TopicRules, CreateMatchOrRefuse) {
  TableUpstreamDesc table;
  table.set_tableuuid("uuid");
  table.set_tablepath("/t");
  const TopicSource plain{.families = Families("a1"), .upstreamDesc = &table};
  const TopicSource takesOver{
      .families = Families("a1"), .upstreamDesc = &table, .useExistingTopic = true};
  OndrelTopicMetaEntry deleted = Topic(2, "other");
  deleted.set_isdeleted(true);
  const OndrelTopicMetaEntry messages = Topic(2), others = Topic(2, "other"),
                             same = Topic(2, "uuid", Families("a1b2")),
                             fewer = Topic(2, "uuid", Families("b2"));
  const struct {
    const char* what;
    const OndrelTopicMetaEntry* old;
    const TopicSource* source;
    int result;         // unless it is written:
    const char* topic;  // uniq, update number, partitions, families
  } cases[] = {
      {"a new one", nullptr, nullptr, 0, "1 1 4 "},
      {"a new one for a table", nullptr, &plain, 0, "1 1 4 a1"},
      {"one that should be there", nullptr, &takesOver, ENOENT, nullptr},
      {"a deleted one", &deleted, nullptr, 0, "6 10 4 "},
      {"a deleted one for a table", &deleted, &takesOver, 0, "6 10 4 a1"},
      {"one that is there", &messages, nullptr, EEXIST, nullptr},
      {"messages, for a table", &messages, &plain, EEXIST, nullptr},
      {"messages, taken over", &messages, &takesOver, 0, "5 10 2 a1"},
      {"another table's", &others, &takesOver, EEXIST, nullptr},
      {"this table's", &same, &plain, 0, nullptr},
      {"this table's, which has grown", &fewer, &plain, 0, "5 10 2 a1b2"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const TopicPlan plan =
        PlanTopic(c.old, {.numFeeds = 4, .timestampType = CreateTime, .source = c.source});
    EXPECT_EQ(plan.result, c.result);
    ASSERT_EQ(plan.mustWrite, c.topic != nullptr);
    const OndrelTopicMetaEntry& e = plan.entry;
    if (!plan.mustWrite) {
      EXPECT_EQ(e.SerializeAsString(), c.old ? c.old->SerializeAsString() : "");
      continue;
    }
    EXPECT_EQ(std::to_string(e.topicuniq()) + " " + std::to_string(e.updateseq()) + " " +
                  std::to_string(e.feedids_size()) + " " + Names(e.tag().srccolumnfamilymap()),
              c.topic);
    EXPECT_FALSE(e.isdeleted());
    EXPECT_EQ(e.tag().upstreamdesc().tablepath(), c.source ? "/t" : "");
  }
}

TEST(TopicRules, MergedFamilies) {
  const struct {
    const char *list, *tag, *merged;
    bool hasChanged;
  } cases[] = {
      {"a1c3", "a1b2", "a1b2c3", true}, {"x1", "a1", "x1", true},   {"a1", "a1b2", "a1b2", false},
      {"", "a1", "a1", false},          {"a1b2", "", "a1b2", true}, {"a1", "b2", "a1b2", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.list) + " into " + c.tag);
    std::vector<ColumnFamily> merged;
    const OndrelTopicMetaEntry topic = Topic(1, "uuid", Families(c.tag));
    EXPECT_EQ(MergeColumnFamily(Families(c.list), topic.tag(), &merged), c.hasChanged);
    EXPECT_EQ(Names(merged), c.merged);
  }

  CDCInfo a, b;
  a.set_version(1);
  EXPECT_TRUE(CDCInfoEquals(a, b));
  a.add_includefields()->add_qualifiers("x");
  EXPECT_FALSE(CDCInfoEquals(a, b));
  b.add_includefields()->add_qualifiers("y");
  EXPECT_FALSE(CDCInfoEquals(a, b));
}

// ---- In a cluster

using TopicsTest = StreamClientTest;

TEST_F(TopicsTest, TopicsComeAndGo) {
  CreateStream(name_, 3, false, LogAppendTime);
  OndrelTopicMetaEntry entry;
  EXPECT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.isAutoCreate = true}, &entry), EPERM);
  EXPECT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 4096}, &entry), EINVAL);
  EXPECT_EQ(MatchOrCreateTopic(streams_, path_, "a:b", {}, &entry), EINVAL);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {}, &entry), 0);
  EXPECT_EQ(entry.feedids_size(), 3);
  EXPECT_EQ(entry.timestamptype(), LogAppendTime);
  EXPECT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 1}, &entry), EEXIST);
  EXPECT_EQ(entry.feedids_size(), 3);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "u", {.numFeeds = 4095}, nullptr), 0);

  OndrelStreamRef stream;
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
  std::vector<TopicLookup> topics{{.topicName = "u"}, {.topicName = "none"}, {.topicName = "t"}};
  ASSERT_EQ(LookupTopicMetaEntries(*stream, false, &topics), 0);
  EXPECT_EQ(topics[0].err, 0);
  EXPECT_EQ(topics[0].entry.feedids_size(), 4095);
  EXPECT_EQ(topics[1].err, ENOENT);
  EXPECT_EQ(topics[2].entry.updateseq(), 1);

  // Deleted, on condition that it is still what it was; then made anew.
  OndrelTopicMetaEntry deleted = topics[2].entry;
  deleted.set_isdeleted(true);
  deleted.set_updateseq(2);
  bool executed = false;
  ASSERT_EQ(CheckAndPutTopicEntry(*stream, "t", &topics[0].entry, deleted, &executed), 0);
  EXPECT_TRUE(executed);
  OndrelTopicMetaEntry late = topics[2].entry;
  late.set_updateseq(2);
  ASSERT_EQ(CheckAndPutTopicEntry(*stream, "t", &topics[2].entry, late, &executed), 0);
  EXPECT_FALSE(executed);
  EXPECT_EQ(MergeTopicEntryColumnFamily(streams_, path_ + ":t", Families("a1")), ENOENT);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 1}, &entry), 0);
  EXPECT_EQ(entry.topicuniq(), 2);
  EXPECT_EQ(entry.updateseq(), 3);

  ASSERT_EQ(MergeTopicEntryColumnFamily(streams_, path_ + ":t", Families("a1b2")), 0);
  ASSERT_EQ(LookupTopicMetaEntry(*stream, "t", &entry), 0);
  EXPECT_EQ(entry.updateseq(), 4);
  EXPECT_EQ(Names(entry.tag().srccolumnfamilymap()), "a1b2");
}

TEST_F(TopicsTest, StreamsOfTheSameNameOneAfterTheOther) {
  CreateStream(name_, 1);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {}, nullptr), 0);
  OndrelStreamRef old, current;
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &old), 0);
  ASSERT_EQ(Unlink(*client_, client_->GetRootFid(), name_), 0);
  const Fid fid = CreateStream(name_, 2);
  OndrelTopicMetaEntry entry;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {}, &entry), 0);
  EXPECT_EQ(entry.feedids_size(), 2);
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &current), 0);
  EXPECT_EQ(current->fid(), fid);
}

TEST_F(TopicsTest, OneOfManyCreatesATopic) {
  const Fid fid = CreateStream(name_);
  std::atomic<int> created{0}, present{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      const int err = MatchOrCreateTopic(streams_, path_, "t", {}, nullptr);
      (err == 0 ? created : present) += err == 0 || err == EEXIST;
    });
  }
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(created, 1);
  EXPECT_EQ(present, 7);
  EXPECT_EQ(CreateNewTopicWithStreamFid(*client_, fid, "t", 9, CreateTime), 0);
  EXPECT_EQ(CreateNewTopicWithStreamFid(*client_, fid, "u", 4096, CreateTime), EINVAL);
  OndrelStreamRef stream;
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
  OndrelTopicMetaEntry entry;
  ASSERT_EQ(LookupTopicMetaEntry(*stream, "t", &entry), 0);
  EXPECT_EQ(entry.feedids_size(), 3);
}

}  // namespace
}  // namespace vexa::test
