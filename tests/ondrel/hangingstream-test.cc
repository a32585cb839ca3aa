// A consumer reads from two streams, and the servers of one of them hang. That one is in another
// cluster, which has to be known before the process connects.
#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

namespace vexa::test {
namespace {

using namespace fs;

class HangingStreamTest : public ConsumerTest {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new LocalCluster;
    other_ = new LocalCluster({"--name=other"});
    other_->Order("stream s 3");
    cluster_->Introduce(*other_);
    Connect();
  }
  static void TearDownTestSuite() {
    ConsumerTest::TearDownTestSuite();
    delete other_;
  }
  static void Hang(int program, int procedure) {
    other_->Inject({.program = program, .procedure = procedure, .times = -1, .holdMs = 600'000});
  }
  void SendAway(int count) {
    std::string stream = "/vexa/other/s";
    path_.swap(stream);
    Send(name_, 0, count);
    path_.swap(stream);
  }
  void Join() {
    Open();
    ASSERT_EQ(consumer_->SubscribeTopics({Topic("t"), "/vexa/other/s:" + name_}, nullptr), 0);
  }

  static inline LocalCluster* other_ = nullptr;
};

TEST_F(HangingStreamTest, HoldsUpNoOther) {
  constexpr int64_t kLongMs = 1'000'000;
  const FastTime fast;
  config_.groupId_ = "g";
  CreateTopic("t");
  Send("t", 0, 5);
  SendAway(5);
  Hang(DBServerProgramId, JsonUpdateAndGetProc);  // commits
  Join();
  Expect(10, kLongMs);
  Send("t", 0, 5);
  Expect(5, kLongMs);
  EXPECT_TRUE(Eventually([&] {
    OndrelTopicFeed feed(path_, "t", 0, false);
    int64_t offset = 0;
    return consumer_->QueryCommitted(&feed, &offset, nullptr) == 0 && offset == 10;
  }));

  // It stays in the stream's group until it has committed there, but leaves the other one.
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(50), 0);
  other_->Log();
  EXPECT_TRUE(other_->AwaitRequests(3, OndrelServerProgramId, HeartbeatProc));
  Hang(OndrelServerProgramId, SubscriptionProc);
  config_.fetchMinBytes_ = 1000;  // more than will come
  config_.fetchMaxWaitMs_ = 8000;
  Join();
  Send("t", 0, 5);
  const int64_t beganMs = clk::MonoMs();
  ListenerResultSet results(config_);
  EXPECT_EQ(consumer_->Poll(&results, 30'000), 0);
  EXPECT_FALSE(results.IsEmpty());
  EXPECT_LT(clk::MonoMs() - beganMs, 200'000);
  other_->Heal();
  SendAway(5);
  Expect(5, kLongMs);
}

// The program commits by itself, each time for both streams.
TEST_F(HangingStreamTest, HoldsUpNoCommits) {
  const FastTime fast;
  config_.groupId_ = "g";
  config_.autoCommitEnabled_ = false;
  CreateTopic("t");
  Join();
  for (int64_t end = 5; end <= 10; end += 5) {
    Send("t", 0, 5);
    SendAway(5);
    Expect(10, 1'000'000);
    Hang(DBServerProgramId, JsonUpdateAndGetProc);
    EXPECT_EQ(consumer_->CommitAll(false, nullptr), 0);
    EXPECT_TRUE(Eventually([&] {
      OndrelTopicFeed feed(path_, "t", 0, false);
      int64_t offset = 0;
      return consumer_->QueryCommitted(&feed, &offset, nullptr) == 0 && offset == end;
    }));
  }
  // Others get the healthy topic at once.
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(50), 0);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  Send("t", 0, 5);
  Expect(5, 1'000'000);
  other_->Heal();
}

// It could also hang once the consumer has given up its partitions. Then it isn't asked any more.
TEST_F(HangingStreamTest, Unassigned) {
  CreateTopic("t");
  SendAway(1);
  OndrelTopicFeed near(path_, "t", 0, false), far("/vexa/other/s", name_, 0, false);
  Open();
  ASSERT_EQ(consumer_->SubscribeFeeds({&far}, ListenerImpl::REPLACE), 0);
  Expect(1);
  ASSERT_EQ(consumer_->UnsubscribeFeeds({&far}), 0);
  other_->Log();
  ASSERT_EQ(consumer_->SubscribeFeeds({&near}, ListenerImpl::INCREMENTAL), 0);
  EXPECT_TRUE(other_->Requests(DBServerProgramId, GetProc).empty());
  Send("t", 0, 1);
  Expect(1);
}

}  // namespace
}  // namespace vexa::test
