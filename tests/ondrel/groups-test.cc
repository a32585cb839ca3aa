// Consumer groups.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/listener/cursor.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"

namespace vexa::test {
namespace {

using namespace fs;

// A member that only does what the test calls.
class HandledMember {
 public:
  HandledMember(OndrelClient* streams, std::string stream, std::string id)
      : streams_(*streams), stream_(std::move(stream)), id_(std::move(id)) {}

  // Sends one request as listener `id_` of group `g`, with topics to add and topics to give up
  // side by side, so a call like Subscribe({}, {"t"}) just leaves a topic. The reply is merged
  // into `topics_` whatever the error was; a request that never got out leaves an empty reply,
  // which changes nothing.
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
    OndrelStreamRef stream;
    int err = streams_.OpenStreamAndCache(stream_, &stream);
    if (err == 0) err = OndrelSubscriptionRequest(streams_, stream, &request, &reply);
    Take(reply);
    return err;
  }
  // Asks for the meta server anew on each call, so a test can beat without having subscribed
  // first. The result is the transport error if there is one, otherwise the status that the server
  // reports for this stream. That is how a member the group doesn't know sees ENOENT here.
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
    // A reply without an entry for the stream means there is no news: the call succeeds and the
    // stored assignment stays as it is.
    if (err || reply.perstreamsubscrresp().empty()) return err;
    Take(reply.perstreamsubscrresp(0));
    return reply.perstreamsubscrresp(0).status();
  }
  int Acknowledge() {
    SubscriptionUpdateAck ack;
    ack.set_listenerid(id_);
    ack.set_listenergrpid("g");
    // Sends back the entries just as they were received, including their sequence numbers and
    // those with an error. Partitions that the last reply took away count as given up only after
    // this, so a test decides when another member may have them.
    for (const auto& [name, topic] : topics_) *ack.add_topicacks() = topic;
    OndrelStreamRef stream;
    const int err = streams_.OpenStreamAndCache(stream_, &stream);
    return err ? err : OndrelSubscriptionAck(streams_, stream, &ack);
  }
  // Gives the partitions from the last reply that named the topic. A topic without an entry gets
  // an empty one, so the result is then an empty set.
  std::set<int32_t> Feeds(const std::string& topic) {
    const auto& ids = topics_[topic].feedids();
    return {ids.begin(), ids.end()};
  }
  const TopicSubscription& topic(const std::string& name) { return topics_[name]; }

 private:
  void Take(const SubscriptionResponse& reply) {
    // Replaces the entry of each topic in the reply as a whole. Topics that the reply doesn't
    // mention keep their last known state.
    for (const TopicSubscription& one : reply.subscriptions()) topics_[one.topic()] = one;
  }

  OndrelClient& streams_;
  const std::string stream_, id_;
  std::map<std::string, TopicSubscription> topics_;
};

// Tests the cluster itself, without a consumer.
TEST_F(StreamClientTest, MetaServerSharesTopicsOut) {
  using Feeds = std::set<int32_t>;
  CreateStream(name_, 3);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 4}, nullptr), 0);
  HandledMember a(&streams_, path_, "a"), b(&streams_, path_, "b");
  // The group has not heard of this member yet, so its heartbeat is refused until it subscribes.
  EXPECT_EQ(a.Beat(), ENOENT);
  ASSERT_EQ(a.Subscribe({"t", "later"}), 0);
  EXPECT_EQ(a.Feeds("t"), (Feeds{0, 1, 2, 3}));
  // A missing topic doesn't fail the subscription. It carries its own error, ENOENT, which is 2,
  // and the member is told about the topic once it exists, as the heartbeat after its creation
  // shows below.
  EXPECT_EQ(a.topic("later").error(), 2U);
  EXPECT_EQ(a.Acknowledge(), 0);

  // The other member has to wait until they are free.
  ASSERT_EQ(b.Subscribe({"t"}), 0);
  EXPECT_EQ(b.Feeds("t"), Feeds{});
  ASSERT_EQ(a.Beat(), 0);
  // The heartbeat tells `a` to shrink from four partitions to two. Partitions 1 and 3 now belong
  // to nobody: `b` still sees an empty set on its next heartbeat, and gets them on the first one
  // after `a` has acknowledged.
  EXPECT_EQ(a.Feeds("t"), (Feeds{0, 2}));
  ASSERT_EQ(b.Beat(), 0);
  EXPECT_EQ(b.Feeds("t"), Feeds{});
  EXPECT_EQ(a.Acknowledge(), 0);
  ASSERT_EQ(b.Beat(), 0);
  EXPECT_EQ(b.Feeds("t"), (Feeds{1, 3}));
  // The later assignment has the higher number. The offsets written with PutCursor in
  // OthersReadOnMeanwhile carry this number, too.
  EXPECT_GT(b.topic("t").assignseqnum(), a.topic("t").assignseqnum());

  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "later", {.numFeeds = 1}, nullptr), 0);
  ASSERT_EQ(a.Beat(), 0);
  EXPECT_EQ(a.Feeds("later"), Feeds{0});
  EXPECT_TRUE(a.topic("later").newtopic());

  // A lapsed member doesn't have to acknowledge anything. Its partitions go to `b` on the next
  // heartbeat, and its own heartbeats and acknowledgements get ENOENT from then on.
  cluster_->Order("lapse a");
  ASSERT_EQ(b.Beat(), 0);
  EXPECT_EQ(b.Feeds("t"), (Feeds{0, 1, 2, 3}));
  EXPECT_EQ(a.Beat(), ENOENT);
  EXPECT_EQ(a.Acknowledge(), ENOENT);
}

// A row that another implementation of the meta server might leave.
void PutAssignment(const OndrelStreamInfo& stream, const char* topic, int64_t numFeeds) {
  const auto& names = OndrelInternalDefaults::default_instance();
  const std::string field = names.cffeedassigns() + "." + names.fassignfeeds();
  Arena arena(ArenaDbg::TagMisc);
  JsonRecord row(OndrelKeyFormat(&arena).EncodeTopicAssignKey(topic, 1, "other"), &arena,
                 Document::Alloc(&arena, true, false));
  // The number is written as given and isn't compared with the topic. The Listings test uses this
  // to store counts that differ from the two partitions its topics have.
  row.set(field, numFeeds);
  JsonChange change{.record = &row};
  jsonCheckAndPut(&arena, stream.inode_.get(), std::span(&change, 1), false);
  EXPECT_EQ(change.err, 0);
  // Frees the arenas chained behind the first one. The first is a local variable and is left to
  // its destructor.
  apiCommonFreeArenas(arena.getNext());
}

// Checks the listings of topics and of consumer groups, once with a client that needs full paths
// and once with a client whose configuration names a default stream.
TEST_F(StreamClientTest, Listings) {
  CreateStream(name_, 3);
  for (const char* const topic : {"apple", "apricot", "banana"}) {
    ASSERT_EQ(MatchOrCreateTopic(streams_, path_, topic, {.numFeeds = 2}, nullptr), 0);
  }
  OndrelConfig config;
  config.consumerDefaultStreamName_ = path_;
  OndrelClient atHome(OndrelMagic::kNone, &config);
  ASSERT_EQ(atHome.Connect(nullptr, nullptr), 0);
  // The text is a stream path, optionally followed by a colon and a regular expression. Without a
  // path it works only for the client with a default stream, which takes the whole text as the
  // expression: "ban.*" finds `banana`, while "apple" is EINVAL for the other client.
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
      // Full names are the stream path, a colon and the topic, so one more character than the path
      // is cut off.
      names.push_back(topic.fullName.substr(path_.size() + 1));
      EXPECT_EQ(topic.numFeeds, 2);
    }
    EXPECT_EQ(names, one.names) << one.text;
  }
  EXPECT_EQ(FeedCount(streams_, path_ + ":apple"), 2);
  // Errors come back as negative numbers in place of the count: a missing topic gives -ENOENT, and
  // a name without a topic part gives -1.
  EXPECT_EQ(FeedCount(streams_, path_ + ":none"), -ENOENT);
  EXPECT_EQ(FeedCount(streams_, path_), -1);

  HandledMember a(&streams_, path_, "a");
  ASSERT_EQ(a.Subscribe({"apple", "banana"}), 0);
  OndrelStreamRef stream;
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
  // Both topics have two partitions, so neither 1 << 20 nor 1 fits. The rows belong to group
  // `other` and must not disturb the listing of `g`.
  PutAssignment(*stream, "apple", 1 << 20);
  PutAssignment(*stream, "banana", 1);
  ConsumerGroupList list;
  EXPECT_EQ(GetConsumerGroupListFromStream(Shared(&atHome), "", "g", 60'000, &list), 0);
  EXPECT_EQ(list.numGroups, 1U);
  ASSERT_EQ(list.entries.size(), 2U);
  const AssignInfo& info = list.entries.back();
  // Compares stream, topic and group in one go by joining the three strings.
  EXPECT_EQ(info.stream + info.topic + info.groupId, path_ + "bananag");
  ASSERT_EQ(info.listeners.size(), 1U);
  EXPECT_EQ(info.listeners[0].clientId, "a");
  EXPECT_EQ(info.listeners[0].feedIds, (std::vector{0, 1}));
  EXPECT_EQ(GetConsumerGroupListFromStream(Shared(&streams_), path_, "", 60'000, &list), 0);
  // An empty group name lists the groups `g` and `other`. With two topics each, that makes four
  // entries. Two of them carry EIO in their own field while the call as a whole succeeds, so a bad
  // row doesn't hide the good ones.
  EXPECT_EQ(list.numGroups, 2U);
  ASSERT_EQ(list.entries.size(), 4U);
  EXPECT_EQ(std::count_if(list.entries.begin(), list.entries.end(),
                          [](const AssignInfo& one) { return one.err == EIO; }),
            2);
  EXPECT_EQ(GetConsumerGroupListFromStream(Shared(&streams_), path_, "", 0, &list), 0);
  EXPECT_TRUE(list.entries.empty());
}

// ---- Consumers

class GroupTest : public ConsumerTest {
 protected:
  using Feeds = std::set<std::string>;

  // Before partitions are revoked, commits what has been read.
  class Commits : public Rebalances {
   public:
    explicit Commits(GroupTest* test) : test_(*test) {}
    void DoPartitionRevokeCallback(const TopicFeeds& feeds) override {
      std::vector<int64_t> offsets;
      for (const OndrelTopicFeed* const feed : feeds) {
        // `read_` holds the next offset expected from a partition, which is also the offset to
        // commit. After offsets 0 to 4 have been read it is 5. A partition that nothing was read
        // from gives 0.
        offsets.push_back(test_.read_[NameOf(*feed)]);
      }
      if (isSafe) {
        EXPECT_EQ(consumer->CommitFeeds(feeds, offsets, {}, true, nullptr), 0);
      }
      // The base class comes after the commit, so whatever a test does in `onCall` on a revoke
      // happens when the offsets are already stored.
      Rebalances::DoPartitionRevokeCallback(feeds);
    }
    // Not owned. Join sets it before it subscribes, because the revoke callback uses it without a
    // check.
    ListenerImpl* consumer = nullptr;
    bool isSafe = true;  // no other member can have got the partitions meanwhile

   private:
    GroupTest& test_;
  };
  struct Member {
    ListenerImpl* consumer;
    std::shared_ptr<Commits> calls;
  };

  void SetUp() override {
    ConsumerTest::SetUp();
    config_.groupId_ = "g";
    // Offsets are then committed by the revoke callback or by the test itself, which makes it
    // predictable where the next owner of a partition starts. Tests of automatic commits turn it
    // on again before they join.
    config_.autoCommitEnabled_ = false;
  }
  // Members are closed first, while the cluster still works for them and their callbacks can still
  // use the fixture. Close removes the entry, which ends the loop. The flag and the injected
  // faults are then reset, since the cluster object is shared between tests and leftovers would
  // reach the next one.
  void TearDown() override {
    while (!members_.empty()) Close(members_.begin()->first);
    ConsumerTest::TearDown();
    client_->asyncSubscriptionCallbackEnabled = false;
    cluster_->Heal();
  }

  Member& Join(const std::string& id, const std::vector<std::string>& topics = {"t"}) {
    config_.SetClientId(id);
    // Tests keep the returned reference while others join and leave. This relies on std::map,
    // which doesn't move its elements; a vector would break it.
    Member& member = members_[id];
    member = {ListenerImpl::GetListener({.config = &config_}), std::make_shared<Commits>(this)};
    EXPECT_NE(member.consumer, nullptr);
    member.calls->consumer = member.consumer;
    Subscribe(&member, topics);
    return member;
  }
  void Subscribe(Member* member, const std::vector<std::string>& topics) {
    std::vector<std::string> names;
    for (const std::string& topic : topics) names.push_back(Topic(topic));
    // This call alone doesn't reach the server. The request goes out when the consumer polls, so a
    // test that needs the member in the group has to poll afterwards.
    EXPECT_EQ(member->consumer->SubscribeTopics(names, member->calls), 0);
  }
  void Close(const std::string& id) {
    EXPECT_EQ(members_.at(id).consumer->Close(60'000), 0);
    members_.erase(id);
  }

  // Members needn't read the messages. The next producer reads the topic's description again.
  void CreateReadTopic(const std::string& name) {
    CreateTopic(name);
    for (int32_t id = 0; id < 3; ++id) Send(name, id, 5);
    // Counts the 15 messages as read, so Poll expects offset 5 next in each partition. That is
    // where a member starts that begins at the end.
    read_ = sent_;
    EXPECT_EQ(producer_->Close(), 0);
    producer_ = nullptr;
  }
  // Adds four partitions to the three.
  void Grow(const std::string& name) {
    // Adds the ids 3 to 6, after which tests wait for seven partitions in total.
    ChangeTopic(name, [](OndrelTopicMetaEntry* topic) {
      for (int32_t id = 3; id < 7; ++id) topic->add_feedids(id);
    });
  }

  static Feeds Of(const Member& member) {
    std::vector<TopicFeedRef> feeds;
    EXPECT_EQ(member.consumer->GetAssignmentList(&feeds), 0);
    Feeds names;
    for (const TopicFeedRef& feed : feeds) names.insert(NameOf(*feed));
    return names;
  }
  // Each message arrives once in the whole group, and in order.
  void Poll(const Member& member, uint64_t timeoutMs = 0) {
    // Checks offsets against `read_`, which is shared by the members of the group. If the entry
    // for a partition is 5, the next message must have offset 5 and the entry becomes 6. A message
    // read twice, skipped or delivered by two members therefore fails here, even if its reader
    // changed in between. Tests that expect a jump have to set `read_` first.
    ListenerResultSet results(config_);
    EXPECT_EQ(member.consumer->Poll(&results, timeoutMs), 0);
    for (const ListenerResultSetFeed* const feed : results.Reported()) {
      EXPECT_EQ(feed->error(), 0);
      for (uint32_t i = 0; i < feed->getMessageCount(); ++i) {
        EXPECT_EQ(feed->GetMsgOffset(i), read_[NameOf(*feed->topicFeed())]++)
            << NameOf(*feed->topicFeed());
      }
    }
  }
  // Until the condition is true, all members poll and send heartbeats.
  template <typename Condition>
  bool PollUntil(Condition condition, int64_t stepMs = 100) {
    // The condition is checked before anything moves, so it may already hold without a poll. It
    // runs again in each round, and some tests use it to collect callbacks as well.
    return Eventually([&] {
      if (condition()) return true;
      // Heartbeats, lookups and timeouts of the members follow the test clock, so without this
      // step they would stand still. The step size matters where a request must not time out
      // meanwhile.
      time_.Advance(stepMs);
      for (const auto& [id, member] : members_) Poll(member);
      return false;
    });
  }
  // All members have about the same number of partitions, and each partition has one reader.
  bool IsEven(size_t numFeeds) {
    Feeds all;
    size_t sum = 0;
    for (const auto& [id, member] : members_) {
      const Feeds feeds = Of(member);
      // The division rounds down: with five partitions and four members each needs at least one,
      // with two members at least two. Too small a share just means that the change isn't finished
      // yet.
      if (feeds.size() < numFeeds / members_.size()) return false;
      all.insert(feeds.begin(), feeds.end());
      sum += feeds.size();
    }
    // If the set is smaller than the sum, two members hold the same partition. That is an error
    // even in the middle of a change, so it is checked before the total, which may still be too
    // low while partitions are waiting for a new owner.
    EXPECT_EQ(all.size(), sum);
    return sum == numFeeds;
  }

  clk::TestTime time_;
  std::map<std::string, Member> members_;
};

TEST_F(GroupTest, MembersComeAndGo) {
  constexpr int kFeeds = 5;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = kFeeds}, nullptr), 0);
  // The seed is fixed, so the sequence of joins, departures and messages is the same in each run.
  std::mt19937 random(4);
  Join("0");
  for (int step = 1; step < 12; ++step) {
    for (int feed = 0; feed < kFeeds; ++feed) Send("t", feed, static_cast<int>(random() % 50));
    // Keeps between one and four members: a single one is joined by another, four lose one, and in
    // between chance decides.
    if (members_.size() == 1 || (members_.size() < 4 && random() % 2)) {
      Join(std::to_string(step));
    } else {
      Close(members_.begin()->first);
    }
    // In about a third of the steps the test doesn't wait, so the next member comes or goes while
    // the last change is still under way.
    if (random() % 3) {
      EXPECT_TRUE(PollUntil([&] { return IsEven(kFeeds); }));
    }
  }
  // As Poll accepts an offset just once and in order, equal maps mean that nothing was lost or
  // repeated over the whole run.
  EXPECT_TRUE(PollUntil([&] { return IsEven(kFeeds) && read_ == sent_; }));
}

// During slow callbacks, the meta server still gets heartbeats.
TEST_F(GroupTest, SlowCallbacks) {
  CreateTopic("t");
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  const auto beats = [] { return cluster_->Requests(OndrelServerProgramId, HeartbeatProc).size(); };
  std::atomic<int> numCalls{0};
  // Runs inside the callbacks. Changing the subscription there is refused with EDEADLK, while a
  // nested poll is allowed and returns at once. Then the callback holds its thread until twelve
  // more heartbeats have arrived, which can only come from elsewhere.
  a.calls->onCall = [&] {
    ++numCalls;
    EXPECT_EQ(a.consumer->SubscribeTopics({}, nullptr), EDEADLK);
    ListenerResultSet results(config_);
    EXPECT_EQ(a.consumer->Poll(&results, 0), 0);
    const size_t before = beats();
    EXPECT_TRUE(Eventually([&] {
      time_.Advance(1000);
      return beats() >= before + 12;
    }));
  };
  Join("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  EXPECT_GE(numCalls, 2);
  // The function refers to local variables of this test. Closing the members in TearDown can still
  // bring callbacks, and by then those variables are gone.
  a.calls->onCall = nullptr;
}

TEST_F(GroupTest, MembersAreTakenForDead) {
  CreateTopic("t");
  HandledMember ghost(&streams_, path_, "ghost");
  // The ghost gets all three partitions and then stays silent, so `a` has to go without until the
  // server drops it.
  ASSERT_EQ(ghost.Subscribe({"t"}), 0);
  Member& a = Join("a");
  Poll(a);
  EXPECT_EQ(Of(a), Feeds{});
  cluster_->Order("lapse ghost");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  // A member that is still alive comes back, and keeps the partitions that are still free.
  Send("t", 0, 10);
  a.calls->Take();
  cluster_->Log();
  cluster_->Order("lapse a");
  EXPECT_TRUE(PollUntil([&] {
    return read_ == sent_ &&
           !cluster_->Requests(OndrelServerProgramId, SubscriptionAckProc).empty();
  }));
  // It gets the same partitions back, so the program isn't told of any change, and reading simply
  // goes on.
  EXPECT_EQ(a.calls->Take(), Calls{});
  // The first request after the member was forgotten asks for the full set of topics, since the
  // server no longer has a state that it could build on.
  EXPECT_TRUE(cluster_->Requests(OndrelServerProgramId, SubscriptionProc)
                  .front()
                  .As<SubscriptionRequest>()
                  .fulldiscovery());
  OndrelTopicFeed feed(path_, "t", 0, false);
  // Shows that the new assignment is valid for commits as well. The offset is 10 because ten
  // messages were sent and read.
  EXPECT_EQ(a.consumer->CommitFeeds({&feed}, {10}, {}, true, nullptr), 0);
}

// A member that was treated as dead continues at the offsets that others have committed.
TEST_F(GroupTest, OthersReadOnMeanwhile) {
  // Callbacks then arrive without polls. The loop further down depends on that, as it must see the
  // new assignment before any message is read.
  client_->asyncSubscriptionCallbackEnabled = true;
  CreateTopic("t");
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  Send("t", 0, 10);
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
  Send("t", 0, 10);
  a.calls->Take();
  a.calls->isSafe = false;

  // It only notices after the other member has come and gone.
  const int fault = cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = HeartbeatProc, .times = -1, .status = EIO});
  cluster_->Order("lapse a");
  HandledMember other(&streams_, path_, "other");
  ASSERT_EQ(other.Subscribe({"t"}), 0);
  OndrelStreamRef stream;
  ASSERT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
  OndrelTopicFeed feed(path_, "t", 0, false);
  // Commits for the other member under its own assignment number. Partition 0 has 20 messages, of
  // which `a` has read 10, so offset 15 differs both from where `a` stopped and from the end.
  ASSERT_EQ(
      PutCursor(
          *stream, feed, other.topic("t").topicuniq(), "g",
          {.offset = 15, .assignSeqNum = other.topic("t").assignseqnum(), .isAssigned = true}),
      0);
  cluster_->Order("lapse other");
  cluster_->Heal(fault);

  Calls calls;
  // Advances the time without polling. A poll here might deliver offset 15 while `read_` still
  // says 10, and the check in Poll would fail.
  EXPECT_TRUE(Eventually([&] {
    time_.Advance(100);
    for (std::string& call : a.calls->Take()) calls.push_back(std::move(call));
    return !calls.empty() && calls.back().starts_with("+ t/0");
  }));
  // Messages 10 to 14 count as handled by the other member. The five from 15 to 19 are left, after
  // which offset 20 can be committed.
  read_["t/0"] = 15;
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
  EXPECT_EQ(a.consumer->CommitFeeds({&feed}, {20}, {}, true, nullptr), 0);
}

TEST_F(GroupTest, TopicsChange) {
  CreateTopic("t");
  Member& a = Join("a", {"t", "later"});
  Poll(a);
  EXPECT_EQ(Of(a), (Feeds{"t/0", "t/1", "t/2"}));
  Calls calls = a.calls->Take();
  // Collects callbacks until the given one is the last. They may be spread over several rounds, so
  // they are added up, and the caller can then check the whole sequence in `calls`.
  const auto await = [&](const std::string& last) {
    calls.clear();
    EXPECT_TRUE(PollUntil([&] {
      for (std::string& call : a.calls->Take()) calls.push_back(std::move(call));
      return !calls.empty() && calls.back() == last;
    })) << last;
  };
  ChangeTopic("t", [](OndrelTopicMetaEntry* topic) { topic->add_feedids(3); });
  await("+ t/3");
  // A new partition takes nothing away from the member: the revoke callback still comes, but with
  // an empty list, and just the added partition is assigned.
  EXPECT_EQ(calls, (Calls{"-", "+ t/3"}));
  CreateTopic("later");
  await("+ later/0 later/1 later/2");
  // A new topic with the same name.
  a.calls->isSafe = false;
  // A different unique number makes it another topic under the old name. The partitions look the
  // same but all four have to be revoked and assigned again. Commits are switched off before this,
  // because the old partitions no longer exist.
  ChangeTopic("t",
              [](OndrelTopicMetaEntry* topic) { topic->set_topicuniq(topic->topicuniq() + 1); });
  await("+ t/0 t/1 t/2 t/3");
  EXPECT_EQ(calls, (Calls{"- t/0 t/1 t/2 t/3", "+ t/0 t/1 t/2 t/3"}));
  ChangeTopic("t", [](OndrelTopicMetaEntry* topic) { topic->set_isdeleted(true); });
  await("- t/0 t/1 t/2 t/3");
  EXPECT_EQ(Of(a), (Feeds{"later/0", "later/1", "later/2"}));
}

TEST_F(GroupTest, StreamIsMadeAnew) {
  CreateTopic("t");
  Send("t", 0, 5);
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
  a.calls->Take();
  a.calls->isSafe = false;
  ASSERT_EQ(Unlink(*client_, client_->GetRootFid(), name_), 0);
  EXPECT_TRUE(PollUntil([&] { return Of(a).empty(); }));
  // It looks for a new stream from time to time, not all the time.
  cluster_->Log();
  // With steps of 100 ms this is about 200 rounds of polling, in which fewer than 12 path lookups
  // are allowed.
  const int64_t untilMs = clk::MonoMs() + 20'000;
  EXPECT_TRUE(PollUntil([&] { return clk::MonoMs() > untilMs; }));
  EXPECT_LT(cluster_->Requests(FileServerProgramId, PathWalkPlusProc).size(), 12U);
  CreateStream(name_, 3);
  streams_.CloseClient();
  CreateTopic("t");
  // As in CreateReadTopic, the next Send makes a new producer, which here must not go on with the
  // stream that was removed.
  EXPECT_EQ(producer_->Close(), 0);
  producer_ = nullptr;
  // Offsets begin at 0 again in the new stream, so the old expectations would fail.
  read_.clear();
  sent_.clear();
  Send("t", 0, 3);
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
  // The partitions are revoked once, when the stream disappears. The new assignment is then
  // preceded by an empty revoke, as there is nothing left to take away.
  EXPECT_EQ(a.calls->Take(), (Calls{"- t/0 t/1 t/2", "-", "+ t/0 t/1 t/2"}));
}

// A member that starts at the end gets all messages from then on.
TEST_F(GroupTest, BeginsAtTheEnd) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  CreateTopic("t");
  Send("t", 0, 10);
  read_ = sent_;
  // While the end can't be found, the member doesn't start anywhere else, and the group doesn't
  // wait.
  const int fault = cluster_->Inject({.program = OndrelServerProgramId,
                                      .procedure = TopicFeedStatProc,
                                      .times = -1,
                                      .status = EIO});
  Member& a = Join("a", {"t", "later"});
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  cluster_->Heal(fault);
  // Wait until the positions are known and can be committed.
  EXPECT_TRUE(PollUntil([&] {
    // Repeated in each round, since there is nothing to commit for a partition until its start is
    // known. Partition 0 then has offset 10, its end, and the two empty ones have 0.
    EXPECT_EQ(a.consumer->CommitAll(true, nullptr), 0);
    for (int32_t id = 0; id < 3; ++id) {
      OndrelTopicFeed feed(path_, "t", id, false);
      int64_t offset = 0;
      if (a.consumer->QueryCommitted(&feed, &offset, nullptr) != 0) return false;
      EXPECT_EQ(offset, id == 0 ? 10 : 0);
    }
    return true;
  }));
  // The topic appears after the member subscribed, so its five messages have to be read from
  // offset 0 although the configuration says to begin at the end.
  CreateTopic("later");
  Send("t", 0, 5);
  Send("later", 0, 5);
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
  EXPECT_EQ(Of(a).size(), 6U);
}

// A new topic is read from the beginning, even if a member has to wait for its partitions.
TEST_F(GroupTest, BeginsNewTopicsAtTheirBeginning) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  config_.SetMetadataMaxAgeMillis(1000);
  Member& a = Join("a", {});
  EXPECT_EQ(a.consumer->Unsubscribe(), 0);
  EXPECT_EQ(a.consumer->SubscribeRegex(Topic("t.*"), "", a.calls), 0);
  Poll(a);
  CreateTopic("t");
  HandledMember slow(&streams_, path_, "slow");
  ASSERT_EQ(slow.Subscribe({"t"}), 0);
  cluster_->Log();
  // The acknowledgement shows that the member has found the topic and knows it is waiting. The
  // messages sent after this are older than its partitions, and a start at the end would miss
  // them.
  EXPECT_TRUE(PollUntil(
      [&] { return !cluster_->Requests(OndrelServerProgramId, SubscriptionAckProc).empty(); }));
  EXPECT_EQ(Of(a), Feeds{});
  for (int32_t id = 0; id < 3; ++id) Send("t", id, 5);
  ASSERT_EQ(slow.Subscribe({}, {"t"}), 0);
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
}

// While a member looks up missing topics, it goes on changing over. Answers may be out of date.
TEST_F(GroupTest, TopicsChangeDuringALookup) {
  config_.SetMetadataMaxAgeMillis(100'000);  // a look every 10 s
  CreateTopic("t");
  for (int32_t id = 0; id < 3; ++id) Send("t", id, 1);
  Member& a = Join("a", {"t", "u", "v"});
  EXPECT_TRUE(PollUntil([&] { return read_ == sent_; }));
  // Clears the log first, so that a lookup from before doesn't count.
  const auto looksAgain = [&] {
    cluster_->Log();
    return PollUntil([&] { return !cluster_->Requests(DBServerProgramId, GetProc).empty(); });
  };
  int slow =
      cluster_->Inject({.program = DBServerProgramId, .procedure = GetProc, .delayMs = 60'000});
  ASSERT_TRUE(looksAgain());
  // The lookup is still hanging, yet the three partitions of `u` must arrive. Its late answer, let
  // through below, must then cause no further callbacks.
  CreateTopic("u");
  ASSERT_TRUE(PollUntil([&] { return IsEven(6); }));
  a.calls->Take();
  cluster_->Heal(slow);
  EXPECT_TRUE(looksAgain());
  EXPECT_EQ(a.calls->Take(), Calls{});

  slow = cluster_->Inject({.program = DBServerProgramId, .procedure = GetProc, .holdMs = 60'000});
  ASSERT_TRUE(looksAgain());
  // `v` is dropped from the subscription while a lookup that asked for it is under way. When it is
  // created after that, the member must stay with the three partitions of `t`.
  Subscribe(&a, {"t", "w"});
  CreateTopic("v");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  cluster_->Heal(slow);
  EXPECT_TRUE(looksAgain());
}

// The server hears of all topics that a member gives up, also of those that it has just found.
TEST_F(GroupTest, GivesUpTopicsAfterALookup) {
  config_.SetMetadataMaxAgeMillis(100'000);  // a look every 10 s
  // Unlike PollUntil this doesn't poll, so just the background work of the member goes on between
  // the steps.
  const auto awaitNext = [&](int program, int procedure) {
    cluster_->Log();
    return Eventually([&] {
      time_.Advance(100);
      return !cluster_->Requests(program, procedure).empty();
    });
  };
  Fault fault{.program = OndrelServerProgramId, .procedure = SubscriptionAckProc, .times = -1};
  fault.status = ENOENT;  // makes it ask for all topics again
  const int forgetful = cluster_->Inject(fault);
  fault.status.reset();
  fault.holdMs = 600'000;
  // Both faults concern the same request and have no limit of times. Once the first is healed this
  // one remains, and acknowledgements are held back while the member finds the next topic.
  const int busy = cluster_->Inject(fault);
  Member& a = Join("a", {"u", "v", "w"});
  Poll(a);
  ASSERT_TRUE(awaitNext(OndrelServerProgramId, SubscriptionAckProc));
  CreateTopic("u");
  ASSERT_TRUE(awaitNext(OndrelServerProgramId, SubscriptionProc));
  cluster_->Heal(forgetful);
  ASSERT_TRUE(awaitNext(OndrelServerProgramId, SubscriptionAckProc));
  CreateTopic("v");
  for (int looks = 0; looks < 3; ++looks) {  // it knows the second one's answer
    ASSERT_TRUE(awaitNext(DBServerProgramId, GetProc));
  }
  EXPECT_TRUE(PollUntil([&] { return Of(a).size() == 3; }));  // those of `u`
  EXPECT_EQ(a.consumer->Unsubscribe(), 0);
  cluster_->Heal(busy);
  EXPECT_TRUE(PollUntil([&] {
    const auto told = cluster_->Requests(OndrelServerProgramId, SubscriptionProc);
    // Expects `u`, `v` and `w` together: one that is assigned, one that was found while the
    // acknowledgement was held, and one that doesn't exist.
    return !told.empty() && told.back().As<SubscriptionRequest>().unsubscriptiontopics_size() == 3;
  }));
}

// New partitions of a topic are read from the beginning, too, whichever member gets them.
TEST_F(GroupTest, BeginsNewPartitionsAtTheirBeginning) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  CreateReadTopic("t");
  Join("a");
  Join("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  Grow("t");
  for (int32_t id = 3; id < 7; ++id) Send("t", id, 5);
  EXPECT_TRUE(PollUntil([&] { return IsEven(7) && read_ == sent_; }));
}

// The same if the partition first belonged to a member that left without reading it.
TEST_F(GroupTest, BeginsAtTheBeginningWhatNobodyHasBegun) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  config_.autoCommitEnabled_ = true;
  config_.SetMetadataMaxAgeMillis(1000);
  CreateReadTopic("t");
  Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  // This member joins before the topic grows and then takes a share of the partitions, but it
  // reads and commits nothing. When it leaves, there is no offset to tell the next owner where to
  // start, and the messages sent meanwhile must still be read.
  HandledMember slow(&streams_, path_, "slow");
  ASSERT_EQ(slow.Subscribe({"t"}), 0);
  Grow("t");
  ASSERT_EQ(slow.Beat(), 0);
  for (int32_t id = 3; id < 7; ++id) Send("t", id, 5);
  cluster_->Log();
  // Wait until the other member has read the topic's description again.
  EXPECT_TRUE(PollUntil(
      [&] { return cluster_->Requests(OndrelServerProgramId, SubscriptionAckProc).size() > 2; }));
  ASSERT_EQ(slow.Subscribe({}, {"t"}), 0);
  EXPECT_TRUE(PollUntil([&] { return IsEven(7) && read_ == sent_; }));
}

// Messages from before the first automatic commit aren't lost when another member takes over.
TEST_F(GroupTest, BeginsAtTheEndOnce) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  config_.autoCommitEnabled_ = true;
  // About twelve days in milliseconds, so the periodic commit doesn't come during the test.
  config_.autoCommitIntervalMS_ = 1 << 30;
  CreateTopic("t");
  const auto send = [&] {
    for (int32_t id = 0; id < 3; ++id) Send("t", id, 5);
  };
  send();
  read_ = sent_;
  Member& a = Join("a");
  a.calls->isSafe = false;
  // The starting positions must be committed even so. Without them the next owner would begin at
  // the end and skip what arrives during the handover.
  EXPECT_TRUE(PollUntil([&] {
    for (int32_t id = 0; id < 3; ++id) {
      OndrelTopicFeed feed(path_, "t", id, false);
      int64_t offset = 0;
      if (a.consumer->QueryCommitted(&feed, &offset, nullptr) != 0) return false;
    }
    return true;
  }));
  // Sends five messages to each partition during the callbacks, which is when a start at the
  // latest offset would lose them.
  a.calls->onCall = send;  // while the revoked partitions have no reader
  Join("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3) && read_ == sent_; }));
  a.calls->onCall = nullptr;
}

// With automatic commits, nothing is read twice when members come, go or change their topics.
TEST_F(GroupTest, CommitsWhatItGivesAway) {
  config_.autoCommitEnabled_ = true;
  config_.autoCommitIntervalMS_ = 1 << 30;
  CreateTopic("t");
  Member& a = Join("a");
  // Turns off the commit in the revoke callback, so the consumer's automatic commits alone must
  // prevent repeated messages.
  a.calls->isSafe = false;
  // Run after each change in the group. A partition whose offset wasn't committed when it was
  // given away would deliver old messages again, and the check in Poll would fail.
  const auto readMore = [&](size_t numMembers) {
    for (int32_t id = 0; id < 3; ++id) Send("t", id, 5);
    EXPECT_TRUE(PollUntil([&] { return IsEven(3) && read_ == sent_; }));
    EXPECT_EQ(members_.size(), numMembers);
  };
  readMore(1);
  Join("b").calls->isSafe = false;
  readMore(2);
  EXPECT_EQ(a.consumer->Unsubscribe(), 0);
  Subscribe(&a, {"t"});
  readMore(2);
  Close("b");
  readMore(1);
}

TEST_F(GroupTest, ServersFail) {
  CreateTopic("t");
  const auto fail = [](int procedure, int times, int status) {
    cluster_->Inject({.program = OndrelServerProgramId,
                      .procedure = procedure,
                      .times = times,
                      .status = status});
  };
  // The server gets the request, but its answer is lost and the connection closed. The member
  // can't tell whether the request took effect and has to repeat it.
  const auto lose = [](int procedure) {
    cluster_->Inject(
        {.program = OndrelServerProgramId, .procedure = procedure, .reply = false, .close = true});
  };
  fail(SubscriptionProc, 1, EIO);
  lose(SubscriptionProc);
  fail(SubscriptionAckProc, 2, EIO);
  lose(SubscriptionAckProc);
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  // Commits don't wait until the server has acknowledged the change.
  OndrelTopicFeed feed(path_, "t", 0, false);
  EXPECT_EQ(a.consumer->CommitFeeds({&feed}, {0}, {}, true, nullptr), 0);
  lose(SubscriptionAckProc);
  lose(HeartbeatProc);
  Join("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));

  // After too many failed heartbeats, the member looks for the server again.
  Close("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  a.calls->Take();
  cluster_->Log();
  const auto asked = [] {
    return cluster_->Requests(OndrelServerProgramId, SubscriptionProc).size();
  };
  fail(HeartbeatProc, 10, EIO);
  const auto beats = [] { return cluster_->Requests(OndrelServerProgramId, HeartbeatProc).size(); };
  // In small steps, as a heartbeat that times out would count as failed, too.
  EXPECT_TRUE(PollUntil([&] { return beats() >= 12; }, 10));
  // Twelve heartbeats were seen, more than the ten that failed, so the member got over ten
  // failures without subscribing again. Eleven failures, injected next, are too many.
  EXPECT_EQ(asked(), 0U);
  fail(HeartbeatProc, 11, EIO);
  EXPECT_TRUE(PollUntil([&] { return asked() > 0; }));

  // The meta server moves, and the next heartbeats go to the new place.
  MetaServer before, after;
  ASSERT_EQ(FindMetaServer(streams_, path_, &before), 0);
  // The server that got the last subscription request is the one in charge of the group now.
  const std::string from =
      cluster_->Requests(OndrelServerProgramId, SubscriptionProc).back().server;
  const std::string to = from == "fs0" ? "fs1" : "fs0";
  cluster_->Order("place " + std::to_string(before.tablet.cid) + " " + to + " " + from);
  cluster_->Log();
  EXPECT_TRUE(PollUntil([&] {
    const auto all = cluster_->Requests(OndrelServerProgramId, HeartbeatProc);
    return !all.empty() && all.back().server == to;
  }));
  // Failed heartbeats, the new subscription and the move all leave the partitions with the same
  // member, so the program must not hear of them.
  EXPECT_EQ(a.calls->Take(), Calls{});
}

// After a single heartbeat without an answer, the member still belongs to the group.
TEST_F(GroupTest, MetaServerHangs) {
  CreateTopic("t");
  Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  cluster_->Log();
  cluster_->Inject({.program = OndrelServerProgramId, .procedure = HeartbeatProc, .reply = false});
  time_.Advance(1000);
  ASSERT_TRUE(cluster_->AwaitRequests(1, OndrelServerProgramId, HeartbeatProc));
  // Long enough to give up on the answer that was lost and to try again. The count of two includes
  // the first heartbeat.
  time_.Advance(6000);
  EXPECT_TRUE(cluster_->AwaitRequests(2, OndrelServerProgramId, HeartbeatProc));
}

// The stream can't be opened any more, while its server announces changes.
TEST_F(GroupTest, StreamIsRefused) {
  CreateTopic("t");
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  a.calls->isSafe = false;
  const test::Fault refusal{.program = DBServerProgramId, .times = -1, .status = EACCES};
  int fault = cluster_->Inject(refusal);
  // These two answers tell the member that its view is out of date, so it tries to open the stream
  // again, which is refused.
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = SubscriptionProc, .status = ESTALE});
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = HeartbeatProc, .status = ENOENT});
  // Polls before it looks at the partitions, so each success stands for at least one fresh poll.
  // PollUntil would be content with the state it finds.
  const auto pollUntil = [&](size_t numFeeds) {
    return Eventually([&] {
      time_.Advance(100);
      ListenerResultSet results(config_);
      EXPECT_EQ(a.consumer->Poll(&results, 0), 0);
      return Of(a).size() == numFeeds;
    });
  };
  EXPECT_TRUE(pollUntil(0));
  HandledMember other(&streams_, path_, "other");
  cluster_->Heal(fault);  // lets the other member subscribe, while time stands still
  ASSERT_EQ(other.Subscribe({"t"}), 0);
  fault = cluster_->Inject(refusal);
  // Each round takes at least 200 ms of test time, so the member is watched for six seconds or
  // more. The other member holds the partitions meanwhile, and `a` must report none.
  for (int i = 0; i < 30; ++i) {
    time_.Advance(100);
    EXPECT_TRUE(pollUntil(0));
  }
  cluster_->Heal(fault);
  cluster_->Order("lapse other");
  EXPECT_TRUE(pollUntil(3));
}

TEST_F(GroupTest, WaitingPolls) {
  CreateTopic("t");
  test::Fault slow{.program = OndrelServerProgramId,
                   .procedure = SubscriptionProc,
                   .times = -1,
                   .delayMs = 10'000};
  int held = cluster_->Inject(slow);
  Member& a = Join("a");
  std::atomic<int> result{-1};
  // Holds a shared pointer to the consumer, because Close removes the member while the second
  // thread may still be inside Poll.
  const auto poll = [&, consumer = a.consumer->shared_from_this()] {
    ListenerResultSet results(config_);
    result = consumer->Poll(&results, 0);
  };
  // A consumer only subscribes once it polls.
  time_.Advance(2000);
  EXPECT_TRUE(cluster_->Requests(OndrelServerProgramId, SubscriptionProc).empty());
  // The timeout of this poll is 0, but the first poll of a subscription waits for the server's
  // answer, which is delayed by ten seconds. Wakeup ends that wait with EINTR.
  std::thread first(poll);
  EXPECT_TRUE(cluster_->AwaitRequests(1, OndrelServerProgramId, SubscriptionProc));
  EXPECT_EQ(a.consumer->Wakeup(), 0);
  first.join();
  EXPECT_EQ(result, EINTR);
  cluster_->Heal(held);
  slow.delayMs = 500;
  held = cluster_->Inject(slow);

  // Subscribing anew makes the next poll a first one again, so that it waits and Close can come in
  // between.
  EXPECT_EQ(a.consumer->Unsubscribe(), 0);
  Subscribe(&a, {"t"});
  std::thread second(poll);
  EXPECT_TRUE(cluster_->AwaitRequests(2, OndrelServerProgramId, SubscriptionProc));
  Close("a");
  second.join();
  // Either outcome is right, depending on whether the close or the server's answer comes first.
  EXPECT_TRUE(result == EINVAL || result == 0) << result;
  cluster_->Heal(held);

  // Without topics, polls don't wait.
  Poll(Join("b", {}));
}

// The first poll of a subscription waits for only one try, whatever heartbeats return meanwhile.
TEST_F(GroupTest, ServerForgetsItsMembers) {
  CreateTopic("t");
  CreateTopic("u");
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  cluster_->Inject({.program = OndrelServerProgramId,
                    .procedure = SubscriptionProc,
                    .times = -1,
                    .delayMs = 200});
  cluster_->Inject({.program = OndrelServerProgramId,
                    .procedure = HeartbeatProc,
                    .times = -1,
                    .status = ENOENT});
  Subscribe(&a, {"t", "u"});
  std::atomic<bool> ended{false};
  // Polls on a thread of its own, since this one has to move the clock while the poll waits.
  std::thread poll([&] {
    Poll(a);
    ended = true;
  });
  EXPECT_TRUE(Eventually([&] {
    time_.Advance(100);
    return ended.load();
  }));
  // Comes before the join, so that a poll that is still waiting can finish and the test doesn't
  // hang.
  cluster_->Heal();
  poll.join();
}

// The late answer to a heartbeat of the old subscription doesn't affect the new one.
TEST_F(GroupTest, SubscribesAnewDuringAHeartbeat) {
  CreateTopic("t");
  Member& a = Join("a");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
  cluster_->Log();
  cluster_->Inject({.program = OndrelServerProgramId,
                    .procedure = HeartbeatProc,
                    .status = ENOENT,
                    .delayMs = 200});
  time_.Advance(1000);
  ASSERT_TRUE(cluster_->AwaitRequests(1, OndrelServerProgramId, HeartbeatProc));
  // The injected delay runs on the real clock, not the test clock. The answer is due 200 ms after
  // the request, so 300 ms leaves some room.
  const auto answered = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
  EXPECT_EQ(a.consumer->Unsubscribe(), 0);
  ASSERT_TRUE(cluster_->AwaitRequests(1, OndrelServerProgramId, SubscriptionProc));
  // Waits until 100 ms after the heartbeat was seen. The new subscription then starts before the
  // old answer arrives at 200 ms, and the check below goes on until 300 ms, when it must have come
  // in.
  EXPECT_TRUE(Eventually([&] {
    return std::chrono::steady_clock::now() > answered - std::chrono::milliseconds(200);
  }));
  Subscribe(&a, {"t"});
  EXPECT_TRUE(PollUntil([&] { return IsEven(3) && std::chrono::steady_clock::now() > answered; }));
  Join("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
}

// What isn't finished in time goes on in the background.
TEST_F(GroupTest, CloseKeepsToItsTime) {
  CreateTopic("t");
  Poll(Join("a"));
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = SubscriptionProc, .reply = false});
  // Reports success after 50 ms although the server's answer is lost. The entry is erased by hand
  // so that TearDown doesn't close the consumer again and IsEven counts `b` alone.
  EXPECT_EQ(members_.at("a").consumer->Close(50), 0);
  members_.erase("a");
  Join("b");
  EXPECT_TRUE(PollUntil([&] { return IsEven(3); }));
}

// Callbacks run on other threads while the program polls.
TEST_F(GroupTest, CallbacksOfTheirOwn) {
  client_->asyncSubscriptionCallbackEnabled = true;
  CreateTopic("apple");
  CreateTopic("banana");
  Member& a = Join("a", {});
  const std::thread::id poller = std::this_thread::get_id();
  std::atomic<int> numCalls{0};
  a.calls->isSafe = false;
  a.calls->onCall = [&] {
    EXPECT_NE(std::this_thread::get_id(), poller);
    ++numCalls;
  };
  EXPECT_EQ(a.consumer->Unsubscribe(), 0);
  EXPECT_EQ(a.consumer->SubscribeRegex(Topic("a.*"), "", a.calls), 0);
  Poll(a);
  EXPECT_EQ(Of(a), (Feeds{"apple/0", "apple/1", "apple/2"}));
  // One revoke with nothing in it and one assignment. The change caused by the ghost adds another
  // pair, which makes four.
  EXPECT_EQ(numCalls, 2);
  HandledMember ghost(&streams_, path_, "ghost");
  ASSERT_EQ(ghost.Subscribe({"apple"}), 0);
  EXPECT_TRUE(Eventually([&] {
    time_.Advance(100);
    return Of(a).size() < 3 && numCalls == 4;
  }));
  // From here on this thread runs the callbacks.
  a.calls->onCall = nullptr;
}

// What all members have read. Messages that weren't committed may be read again by another member,
// but none may be missed.
class ReadLog {
 public:
  void Add(const std::string& feed, int64_t offset) {
    MutexLock lock(mutex_);
    // A set, so a message that is read again by another member counts once.
    read_[feed].insert(offset);
  }
  bool Has(const std::map<std::string, int64_t>& sent) {
    MutexLock lock(mutex_);
    return std::all_of(sent.begin(), sent.end(), [&](const auto& feed) {
      const std::set<int64_t>& read = read_[feed.first];
      // Offsets run from 0 without gaps, so the number of different ones is enough: of three
      // messages, reads of 0, 1, 1 and 2 give three and are complete, while 0, 1 and 1 give two.
      return read.size() == static_cast<size_t>(feed.second);
    });
  }

 private:
  Mutex mutex_;
  std::map<std::string, std::set<int64_t>> read_ VEXA_GUARDED_BY(mutex_);
};

// A program that reads in order from the committed offsets on, and commits what it has read.
class Reader : public ListenerRebalanceCallback {
 public:
  Reader(const OndrelConfig& config, const std::string& topic, ReadLog* log)
      : config_(config), log_(*log), consumer_(ListenerImpl::GetListener({.config = &config})) {
    // The empty deleter lets the consumer share this object without owning it. The reader must
    // therefore outlive its use by the consumer, which the destructor takes care of.
    EXPECT_EQ(consumer_->SubscribeTopics({topic}, std::shared_ptr<Reader>(this, [](Reader*) {})),
              0);
  }
  // Closes the consumer while the members still exist, because revoke callbacks during the close
  // use the mutex, the offsets and the consumer.
  ~Reader() override { EXPECT_EQ(consumer_->Close(60'000), 0); }

  void Poll() {
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 20), 0);
    // Locked only after the poll has returned. Callbacks may run inside Poll on this same thread,
    // and the revoke callback takes this mutex, too.
    MutexLock lock(mutex_);
    for (const ListenerResultSetFeed* const feed : results.Reported()) {
      EXPECT_EQ(feed->error(), 0);
      const std::string name = NameOf(*feed->topicFeed());
      for (uint32_t i = 0; i < feed->getMessageCount(); ++i) {
        const int64_t offset = feed->GetMsgOffset(i);
        // The first message of a partition sets the start. After that, if offset 7 is next, then 7
        // or an earlier one is accepted, but 8 would mean that a message was skipped.
        const auto next = next_.emplace(name, offset).first;
        // The partition may have been revoked and assigned again since.
        EXPECT_LE(offset, next->second) << name;
        next->second = offset + 1;
        log_.Add(name, offset);
      }
    }
  }
  void DoPartitionAssignCallback(const TopicFeeds&) override {}
  void DoPartitionRevokeCallback(const TopicFeeds& feeds) override {
    MutexLock lock(mutex_);
    for (OndrelTopicFeed* const feed : feeds) {
      const auto next = next_.find(NameOf(*feed));
      // Nothing was read from this partition since it was assigned, so there is no position to
      // commit.
      if (next == next_.end()) continue;
      // Commits one partition at a time, so that one which already belongs to another member
      // doesn't keep the rest from being committed.
      const int err = consumer_->CommitFeeds({feed}, {next->second}, {}, true, nullptr);
      EXPECT_TRUE(err == 0 || err == EPERM) << err;  // another member has it already
      // Forgets the position, because after a new assignment the partition may continue at an
      // offset that someone else has committed.
      next_.erase(next);
    }
  }

 private:
  const OndrelConfig config_;
  ReadLog& log_;
  Mutex mutex_;
  std::map<std::string, int64_t> next_ VEXA_GUARDED_BY(mutex_);
  ListenerImpl* const consumer_;
};

class GroupStormTest : public GroupTest {
 protected:
  void Run(bool isAsync);
};

// Four threads create readers that poll up to 29 times and leave again, while this thread sends
// 100 batches of 20 messages, injects a fault with each and moves the clock. In the end each
// message must have been read by somebody. The threads use local variables by reference and are
// joined before those go away.
void GroupStormTest::Run(bool isAsync) {
  constexpr int kMembers = 4, kRounds = 100;
  client_->asyncSubscriptionCallbackEnabled = isAsync;
  CreateTopic("t");
  ReadLog log;
  std::atomic<bool> isSent{false}, isRead{false};
  std::vector<std::thread> threads;
  for (int member = 0; member < kMembers; ++member) {
    config_.SetClientId(std::to_string(member));
    // The configuration is copied when the thread is made, since the next round of the loop
    // changes the client id in `config_`.
    threads.emplace_back([&, config = config_, member] {
      std::mt19937 random(static_cast<unsigned>(member));
      while (!isRead) {
        Reader reader(config, Topic("t"), &log);
        // Once everything is sent, they stay.
        for (auto polls = random() % 30; (polls > 0 || isSent) && !isRead; --polls) reader.Poll();
      }
    });
  }
  std::mt19937 random(1);
  // ENOENT makes the member believe that the group has forgotten it, so it has to subscribe again,
  // while EIO is a failure it can simply retry.
  constexpr struct {
    int procedure, status;
  } kFaults[] = {{HeartbeatProc, ENOENT},
                 {HeartbeatProc, EIO},
                 {SubscriptionAckProc, ENOENT},
                 {SubscriptionAckProc, EIO}};
  for (int round = 0; round < kRounds; ++round) {
    Send("t", static_cast<int32_t>(random() % 3), 20);
    const auto& [procedure, status] = kFaults[random() % std::size(kFaults)];
    cluster_->Inject({.program = OndrelServerProgramId, .procedure = procedure, .status = status});
    time_.Advance(500);
  }
  isSent = true;
  const auto hasAll = [&] {
    time_.Advance(100);
    return log.Has(sent_);
  };
  // On a busy machine, a member may not have the time to leave properly. Its partitions are then
  // assigned to others after 30 s.
  EXPECT_TRUE(Eventually(hasAll) || Eventually(hasAll));
  // Ends both loops of the threads. Until then the readers stay in the group, so it is set even if
  // the check above has failed, or the joins would hang.
  isRead = true;
  for (std::thread& thread : threads) thread.join();
}

TEST_F(GroupStormTest, CallbacksInPolls) { Run(false); }
TEST_F(GroupStormTest, CallbacksOfTheirOwn) { Run(true); }

// ---- Members that assign partitions among themselves

class JoinCalls : public OndrelJoinCallback {
 public:
  void OnJoin(const JoinGroupInfo& info) override {
    Note("join " + std::to_string(info.members_size()));
  }
  void OnRejoin(const JoinGroupInfo& info) override {
    Note("rejoin " + std::to_string(info.joinstatus()));
  }
  bool Has(const std::string& call) {
    MutexLock lock(mutex_);
    return std::find(calls_.begin(), calls_.end(), call) != calls_.end();
  }

 private:
  // Callbacks can come from another thread than the one that asks with Has, hence the lock.
  void Note(const std::string& call) {
    MutexLock lock(mutex_);
    calls_.push_back(call);
  }
  Mutex mutex_;
  std::vector<std::string> calls_ VEXA_GUARDED_BY(mutex_);
};

TEST_F(GroupTest, Joins) {
  // Joins with the member id kept in `id`, or without one the first time, and stores the id from
  // the response. Joining again with the same string therefore continues as the same member.
  const auto join = [&](ListenerImpl* consumer, std::string* id,
                        const std::shared_ptr<JoinCalls>& calls) {
    JoinGroupDesc desc;
    if (!id->empty()) desc.set_memberid(*id);
    desc.add_memberprotocols()->set_protocol("range");
    JoinGroupResponse response;
    consumer->Join(desc, calls, &response);
    *id = response.memberid();
    return response.joinstatus();
  };
  std::string firstId, secondId;
  const auto first = std::make_shared<JoinCalls>(), second = std::make_shared<JoinCalls>();
  // This consumer has neither topics nor a default stream, so there is no stream in which the
  // group could live.
  EXPECT_EQ(join(Join("homeless", {}).consumer, &firstId, first), STREAM_UNAVAILABLE);
  config_.consumerDefaultStreamName_ = path_;
  ListenerImpl* const a = Join("a", {}).consumer;
  ListenerImpl* const b = Join("b", {}).consumer;
  const auto await = [&](JoinCalls& calls, const std::string& call) {
    EXPECT_TRUE(PollUntil([&] { return calls.Has(call); })) << call;
  };
  EXPECT_EQ(join(a, &firstId, first), STATUS_OK);
  await(*first, "join 1");
  // A second member reopens the group. The first is told to join again, and after it has done so
  // both hear of a group of two.
  EXPECT_EQ(join(b, &secondId, second), STATUS_OK);
  await(*first, "rejoin 6");
  EXPECT_EQ(join(a, &firstId, first), STATUS_OK);
  await(*first, "join 2");
  await(*second, "join 2");
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = HeartbeatProc, .status = ENOENT});
  // The fault hits whichever member sends the next heartbeat, so either of them may be the one
  // that has to join again.
  EXPECT_TRUE(PollUntil([&] { return first->Has("rejoin 3") || second->Has("rejoin 3"); }));
  cluster_->Order("lapse " + secondId);
  await(*second, "rejoin 3");
}

}  // namespace
}  // namespace vexa::test
