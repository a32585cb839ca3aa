// Consumers that share topics out.
#include <gtest/gtest.h>

#include <cerrno>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "tests/support/streamtest.h"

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

}  // namespace
}  // namespace vexa::test
