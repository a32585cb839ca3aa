// Consumers that share topics out.
#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"

namespace vexa::test {
namespace {

using namespace fs;

// A member that does what the test says, and nothing by itself.
class HandledMember {
 public:
  HandledMember(OndrelClient* streams, std::string stream, std::string id)
      : streams_(*streams), stream_(std::move(stream)), id_(std::move(id)) {}

  int Subscribe(const std::vector<std::string>& topics, const std::vector<std::string>& left = {},
                bool isAll = false) {
    SubscriptionRequest request;
    request.set_listenerid(id_);
    request.set_listenergrpid("g");
    request.set_clientid(id_);
    request.set_fulldiscovery(isAll);
    for (const std::string& topic : topics) request.add_subscriptiontopics(topic);
    for (const std::string& topic : left) request.add_unsubscriptiontopics(topic);
    SubscriptionResponse reply;
    const int err = OndrelSubscriptionRequest(streams_, stream_, &request, &reply);
    Take(reply);
    return err;
  }
  int Beat() {
    MetaServer server;
    if (const int err = FindMetaServer(streams_, stream_, &server)) return err;
    HeartbeatRequest request;
    request.set_listenerid(id_);
    request.set_listenergrpid("g");
    request.set_hbtype(HB_SUBSCRIPTION);
    server.tablet.CopyTo(request.add_streamfids());
    HeartbeatResponse reply;
    const int err = OndrelHeartbeat(server, &request, &reply);
    if (err || reply.perstreamsubscrresp().empty()) return err;
    Take(reply.perstreamsubscrresp(0));
    return reply.perstreamsubscrresp(0).status();
  }
  int Acknowledge() {
    SubscriptionUpdateAck ack;
    ack.set_listenerid(id_);
    ack.set_listenergrpid("g");
    for (const auto& [name, topic] : topics_) *ack.add_topicacks() = topic;
    return OndrelSubscriptionAck(streams_, stream_, &ack);
  }
  std::set<int32_t> Feeds(const std::string& topic) {
    const auto& ids = topics_[topic].feedids();
    return {ids.begin(), ids.end()};
  }
  const TopicSubscription& topic(const std::string& name) { return topics_[name]; }

 private:
  void Take(const SubscriptionResponse& reply) {
    for (const TopicSubscription& one : reply.subscriptions()) topics_[one.topic()] = one;
  }

  OndrelClient& streams_;
  const std::string stream_, id_;
  std::map<std::string, TopicSubscription> topics_;
};

// What the cluster does, without a consumer.
TEST_F(StreamClientTest, MetaServerSharesTopicsOut) {
  using Feeds = std::set<int32_t>;
  CreateStream(name_, 3);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 4}, nullptr), 0);
  HandledMember a(&streams_, path_, "a"), b(&streams_, path_, "b");
  EXPECT_EQ(a.Beat(), ENOENT);
  ASSERT_EQ(a.Subscribe({"t", "later"}), 0);
  EXPECT_EQ(a.Feeds("t"), (Feeds{0, 1, 2, 3}));
  EXPECT_EQ(a.topic("later").error(), 2U);
  EXPECT_EQ(a.Acknowledge(), 0);

  // The other one waits until they are free.
  ASSERT_EQ(b.Subscribe({"t"}), 0);
  EXPECT_EQ(b.Feeds("t"), Feeds{});
  ASSERT_EQ(a.Beat(), 0);
  EXPECT_EQ(a.Feeds("t"), (Feeds{0, 2}));
  ASSERT_EQ(b.Beat(), 0);
  EXPECT_EQ(b.Feeds("t"), Feeds{});
  EXPECT_EQ(a.Acknowledge(), 0);
  ASSERT_EQ(b.Beat(), 0);
  EXPECT_EQ(b.Feeds("t"), (Feeds{1, 3}));
  EXPECT_GT(b.topic("t").assignseqnum(), a.topic("t").assignseqnum());

  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "later", {.numFeeds = 1}, nullptr), 0);
  ASSERT_EQ(a.Beat(), 0);
  EXPECT_EQ(a.Feeds("later"), Feeds{0});
  EXPECT_TRUE(a.topic("later").newtopic());

  cluster_->Order("lapse a");
  ASSERT_EQ(b.Beat(), 0);
  EXPECT_EQ(b.Feeds("t"), (Feeds{0, 1, 2, 3}));
  EXPECT_EQ(a.Beat(), ENOENT);
  EXPECT_EQ(a.Acknowledge(), ENOENT);
}

// A row as a meta server of another make might leave it.
void PutAssignment(const OndrelStreamInfo& stream, const char* topic, int64_t numFeeds) {
  const auto& names = OndrelInternalDefaults::default_instance();
  Arena arena(ArenaDbg::TagMisc);
  JsonRecord row(OndrelKeyFormat(&arena).EncodeTopicAssignKey(topic, 1, "other"), &arena,
                 Document::Alloc(&arena, true, false));
  row.set(names.cffeedassigns() + "." + names.fassignfeeds(), numFeeds);
  JsonChange change{.record = &row};
  jsonCheckAndPut(&arena, stream.inode_.get(), std::span(&change, 1), false);
  EXPECT_EQ(change.err, 0);
  apiCommonFreeArenas(arena.getNext());
}

TEST_F(StreamClientTest, Listings) {
  CreateStream(name_, 3);
  for (const char* const topic : {"apple", "apricot", "banana"}) {
    ASSERT_EQ(MatchOrCreateTopic(streams_, path_, topic, {.numFeeds = 2}, nullptr), 0);
  }
  OndrelConfig config;
  config.consumerDefaultStreamName_ = path_;
  OndrelClient atHome(OndrelMagic::kNone, &config);
  ASSERT_EQ(atHome.Connect(nullptr, nullptr), 0);
  const struct {
    OndrelClient& client;
    std::string text;
    int err;
    std::vector<std::string> names;
  } cases[] = {
      {streams_, path_, 0, {"apple", "apricot", "banana"}},
      {streams_, path_ + ":^ap.*", 0, {"apple", "apricot"}},
      {streams_, path_ + ":a.*e", 0, {"apple"}},
      {streams_, "", EINVAL, {}},
      {streams_, "apple", EINVAL, {}},
      {streams_, "/missing", EINVAL, {}},
      {atHome, "", 0, {"apple", "apricot", "banana"}},
      {atHome, "ban.*", 0, {"banana"}},
  };
  for (const auto& one : cases) {
    std::vector<ListedTopic> topics;
    EXPECT_EQ(GetTopicsFromStream(one.client, one.text, &topics), one.err) << one.text;
    std::vector<std::string> names;
    for (const ListedTopic& topic : topics) {
      names.push_back(topic.fullName.substr(path_.size() + 1));
      EXPECT_EQ(topic.numFeeds, 2);
    }
    EXPECT_EQ(names, one.names) << one.text;
  }
  EXPECT_EQ(FeedCount(streams_, path_ + ":apple"), 2);
  EXPECT_EQ(FeedCount(streams_, path_ + ":none"), -ENOENT);
  EXPECT_EQ(FeedCount(streams_, path_), -1);

  HandledMember a(&streams_, path_, "a");
  ASSERT_EQ(a.Subscribe({"apple", "banana"}), 0);
  OndrelStreamRef stream;
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
  PutAssignment(*stream, "apple", 1 << 20);
  PutAssignment(*stream, "banana", 1);
  ConsumerGroupList list;
  EXPECT_EQ(GetConsumerGroupListFromStream(atHome, "", "g", 60'000, &list), 0);
  EXPECT_EQ(list.numGroups, 1U);
  ASSERT_EQ(list.entries.size(), 2U);
  const AssignInfo& info = list.entries.back();
  EXPECT_EQ(info.stream + info.topic + info.groupId, path_ + "bananag");
  ASSERT_EQ(info.listeners.size(), 1U);
  EXPECT_EQ(info.listeners[0].clientId, "a");
  EXPECT_EQ(info.listeners[0].feedIds, (std::vector{0, 1}));
  EXPECT_EQ(GetConsumerGroupListFromStream(streams_, path_, "", 60'000, &list), 0);
  EXPECT_EQ(list.numGroups, 2U);
  ASSERT_EQ(list.entries.size(), 4U);
  EXPECT_EQ(std::count_if(list.entries.begin(), list.entries.end(),
                          [](const AssignInfo& one) { return one.err == EIO; }),
            2);
  EXPECT_EQ(GetConsumerGroupListFromStream(streams_, path_, "", 0, &list), 0);
  EXPECT_TRUE(list.entries.empty());
}

// ---- Consumers

class GroupTest : public ConsumerTest {
 protected:
  void SetUp() override {
    ConsumerTest::SetUp();
    config_.groupId_ = "g";
  }
  void TearDown() override {
    for (ListenerImpl* const member : members_) EXPECT_EQ(member->Close(60'000), 0);
    ConsumerTest::TearDown();
  }

  ListenerImpl* Member(const std::string& clientId, const std::vector<std::string>& topics,
                       const std::shared_ptr<ListenerRebalanceCallback>& callback = nullptr) {
    config_.SetClientId(clientId);
    ListenerImpl* const member = ListenerImpl::GetListener({.config = &config_});
    EXPECT_NE(member, nullptr);
    members_.push_back(member);
    EXPECT_EQ(member->SubscribeTopics(topics, callback), 0);
    return member;
  }
  std::set<std::string> Feeds(ListenerImpl* member) {
    std::vector<TopicFeedRef> feeds;
    EXPECT_EQ(member->GetAssignmentList(&feeds), 0);
    std::set<std::string> names;
    for (const TopicFeedRef& feed : feeds) names.insert(NameOf(*feed));
    return names;
  }
  // Lets all members poll, once.
  void PollAll(uint64_t timeoutMs = 10) {
    for (ListenerImpl* const member : members_) {
      ListenerResultSet results(config_);
      EXPECT_EQ(member->Poll(&results, timeoutMs), 0);
    }
  }

  clk::TestTime time_;
  std::vector<ListenerImpl*> members_;
};

TEST_F(GroupTest, MembersShareATopic) {
  CreateTopic("t");
  ListenerImpl* const a = Member("a", {Topic("t")});
  EXPECT_EQ(Feeds(a), (std::set<std::string>{}));
  PollAll(0);
  EXPECT_EQ(Feeds(a), (std::set<std::string>{"t/0", "t/1", "t/2"}));
  ListenerImpl* const b = Member("b", {Topic("t")});
  EXPECT_TRUE(Eventually([&] {
    time_.Advance(500);
    PollAll();
    return Feeds(a).size() + Feeds(b).size() == 3 && !Feeds(b).empty();
  }));
}

}  // namespace
}  // namespace vexa::test
