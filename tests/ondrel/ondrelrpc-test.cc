// Requests about streams, with answers that the tests make up.
#include "fs/client/ondrel/cc/ondrelrpc.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <future>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "tests/support/streamtest.h"

namespace vexa::test {
namespace {

using namespace fs;

// Checks how the client turns servers' replies into results: statistics of partitions, requests of
// consumer groups, and fetched messages. A test lines up replies with Answer or Refuse, calls the
// client, and looks at the result and, through Asked, at what was sent. Replies to one procedure
// are used up in the order in which they were lined up, so the order of those lines is the order
// in which the client is expected to ask. The second fixture adds a fetch that waits for its
// callback and replies that describe rows of given sizes.
class OndrelRpcTest : public StreamTest {
 protected:
  static void Answer(int procedure, const google::protobuf::MessageLite& reply, int64_t data = 0) {
    cluster_->Inject({.program = OndrelServerProgramId,
                      .procedure = procedure,
                      .body = reply.SerializeAsString(),
                      .data = data});
  }
  template <typename Reply>
  static void Refuse(int procedure, int status) {
    Reply reply;
    reply.set_status(status);
    Answer(procedure, reply);
  }
  static std::vector<Request> Asked(int procedure) {
    return cluster_->Requests(OndrelServerProgramId, procedure);
  }
};

TopicFeedStatResponse Stat(int64_t minSeq, int64_t maxSeq, const char* nextKey) {
  TopicFeedStatResponse reply;
  reply.set_status(0);
  TopicFeedStatInfo& info = *reply.add_feedinfos();
  info.set_physicalsize(10);
  info.set_logicalsize(20);
  info.set_minseq(minSeq);
  info.set_maxseq(maxSeq);
  // Times fall as sequence numbers rise: Stat(0, 9) gets 1000 and 991, Stat(20, 29) gets 980 and
  // 971. So the smallest minimum comes from the last tablet and the largest maximum from the
  // first, and taking them in order of the tablets would give wrong numbers.
  info.mutable_timerange()->set_mints(1000 - minSeq);
  info.mutable_timerange()->set_maxts(1000 - maxSeq);
  if (nextKey) reply.set_nextkey(nextKey);
  return reply;
}

TEST_F(OndrelRpcTest, AddsUpTheTabletsOfAPartition) {
  // The range from "a" to "cx" touches three tablets: up to b, b to c, and c to d. Three good
  // replies give 3 * 10 and 3 * 20 bytes.
  const InodeRef table = Create({"b", "c", "d"});
  TopicFeedStatInfo info;
  Answer(TopicFeedStatProc, Stat(0, 9, "b"));
  Refuse<TopicFeedStatResponse>(TopicFeedStatProc, ERANGE);  // the tablet has just been split
  Answer(TopicFeedStatProc, Stat(10, 19, "c"));
  Answer(TopicFeedStatProc, Stat(20, 29, nullptr));
  ASSERT_EQ(OndrelTopicFeedStat(table.get(), "a", "cx", false, &info), 0);
  EXPECT_EQ(info.physicalsize(), 30u);
  EXPECT_EQ(info.logicalsize(), 60u);
  EXPECT_EQ(info.minseq(), 0);
  EXPECT_EQ(info.maxseq(), 29);
  EXPECT_EQ(info.timerange().mints(), 980);
  EXPECT_EQ(info.timerange().maxts(), 991);
  EXPECT_NE(info.masterport(), 0u);
  EXPECT_EQ(info.servers_size(), info.serverports_size());
  std::string keys;
  for (const Request& r : Asked(TopicFeedStatProc)) {
    keys += r.As<TopicFeedStatRequest>().startkey();
  }
  // b comes twice, because the refused tablet is asked again from the same key.
  EXPECT_EQ(keys, "abbc");

  Answer(TopicFeedStatProc, Stat(0, 9, "a"));  // would go on forever
  EXPECT_EQ(OndrelTopicFeedStat(table.get(), "a", "cx", false, &info), EPROTO);
  // No made-up reply is left for this call. info was filled before, so the missing maxseq also
  // shows that old results are cleared.
  EXPECT_EQ(OndrelTopicFeedStat(table.get(), "a", "", false, &info), 0);
  EXPECT_FALSE(info.has_maxseq());
}

TEST_F(OndrelRpcTest, AnEmptyPartitionIsNotAnUnknownOne) {
  CreateStream(name_, 1);
  const InodeRef stream = Open();
  int64_t seq = 0;
  Answer(TopicFeedStatProc, Stat(0, -1, nullptr));
  EXPECT_EQ(FindLastSeqNum(stream.get(), "t", 0, 1, &seq), 0);
  EXPECT_EQ(seq, -1);
  TopicFeedStatResponse nothing;
  nothing.set_status(0);
  // With -1 both tablets are empty, which is still a success; with 9 the second tablet has the
  // last message.
  for (const int64_t last : {-1, 9}) {
    // The tablet with the partition's end has none of its messages. Another one may have some.
    Answer(TopicFeedStatProc, nothing);
    Answer(TopicFeedStatProc, last == -1 ? nothing : Stat(0, last, nullptr));
    EXPECT_EQ(FindLastSeqNum(stream.get(), "t", 0, 1, &seq), 0);
    EXPECT_EQ(seq, last);
  }
  // The same partition with 0 in place of 1 is unknown, which is an error and not -1.
  EXPECT_EQ(FindLastSeqNum(stream.get(), "t", 0, 0, &seq), ENOENT);
  Refuse<TopicFeedStatResponse>(TopicFeedStatProc, EACCES);
  EXPECT_EQ(FindLastSeqNum(stream.get(), "t", 0, 1, &seq), EACCES);
}

TEST_F(OndrelRpcTest, GroupsAskTheMetaServer) {
  CreateStream(name_);
  OndrelConfig config;
  config.consumerDefaultStreamName_ = path_;
  OndrelClient streams(OndrelMagic::kNone, &config);
  ASSERT_EQ(streams.Connect(nullptr, nullptr), 0);
  MetaServer server;
  ASSERT_EQ(FindMetaServer(streams, path_, &server), 0);
  EXPECT_NE(server.binding, nullptr);

  SubscriptionRequest request;
  SubscriptionResponse reply, wanted;
  wanted.set_status(0);
  wanted.add_subscriptions()->set_topic("t");
  Answer(SubscriptionProc, wanted);
  OndrelStreamRef stream;
  ASSERT_EQ(streams.OpenStreamAndCache(path_, &stream), 0);
  // request is empty: the call itself adds the tablet and the credentials, as the logged copy
  // shows.
  ASSERT_EQ(OndrelSubscriptionRequest(streams, stream, &request, &reply), 0);
  EXPECT_EQ(reply.subscriptions_size(), 1);
  const auto sent = Asked(SubscriptionProc).front().As<SubscriptionRequest>();
  EXPECT_EQ(Fid(sent.tabletfid()), server.tablet);
  EXPECT_TRUE(sent.has_creds());

  HeartbeatRequest beat;
  HeartbeatResponse beatReply;
  Refuse<HeartbeatResponse>(HeartbeatProc, ENOENT);
  EXPECT_EQ(OndrelHeartbeat(server, &beat, &beatReply), ENOENT);

  const struct {
    int err;
    JoinStatusCode status;
  } joins[] = {{EINVAL, ARGUMENTS_INVALID},
               {ENOSYS, FUNCTION_UNAVAILABLE},
               {EACCES, STREAM_AUTHORIZATION_FAILED},
               {EIO, RPC_FAILURE}};
  for (const auto& join : joins) {
    JoinGroupRequest joinRequest;
    JoinGroupResponse joinReply;
    Refuse<JoinGroupResponse>(JoinGroupProc, join.err);
    // The outcome is read from joinstatus, into which the reply's error is translated: EIO becomes
    // RPC_FAILURE, for instance.
    OndrelJoinGroupRequest(streams, &joinRequest, &joinReply);
    EXPECT_EQ(joinReply.joinstatus(), join.status);
  }
  // Without a configuration there is no default stream to find a server with, so the join fails
  // though no refusal was lined up.
  OndrelClient homeless(OndrelMagic::kNone, nullptr);
  ASSERT_EQ(homeless.Connect(nullptr, nullptr), 0);
  JoinGroupRequest joinRequest;
  JoinGroupResponse joinReply;
  OndrelJoinGroupRequest(homeless, &joinRequest, &joinReply);
  EXPECT_EQ(joinReply.joinstatus(), STREAM_UNAVAILABLE);
}

// ---- Messages

class MessageFetchTest : public OndrelRpcTest {
 protected:
  // Turns the callback into a result. The callback refers to done on this stack, which lasts
  // because get() waits; a second call would make set_value throw.
  static int Fetch(const std::shared_ptr<MessageFetch>& fetch) {
    std::promise<int> done;
    fetch->Start(Server(), [&](int err) { done.set_value(err); });
    return done.get_future().get();
  }
  static RpcBinding* Server() {
    return client_->cidCache().GetBinding(client_->GetRootFid().cid, true).binding;
  }
  // Responses with rows of these sizes in bytes; 0: no rows.
  static MessageFetchResponse Rows(const std::vector<uint32_t>& sizes) {
    MessageFetchResponse reply;
    reply.set_status(0);
    for (const uint32_t size : sizes) {
      ScanResponse& response = *reply.add_responses();
      response.set_status(0);
      if (size == 0) continue;
      ScanRow& row = *response.add_rows();
      // One byte of key and the rest as value add up to size. Size 0 has to be skipped before
      // this, as size - 1 would wrap around.
      row.set_keylength(1);
      row.add_values()->set_length(size - 1);
    }
    return reply;
  }
};

TEST_F(MessageFetchTest, SharesTheBytesOut) {
  const auto fetch = std::make_shared<MessageFetch>();
  // The data has no borders of its own; the 5 + 70000 bytes are cut by the lengths in the reply.
  Answer(MessageFetchProc, Rows({0, 5, 0, 70000}), 70005);
  ASSERT_EQ(Fetch(fetch), 0);
  ASSERT_EQ(fetch->rows.size(), 4u);
  EXPECT_EQ(fetch->rows[0].buffer, nullptr);
  EXPECT_EQ(fetch->rows[1].payload.iov_len, 5u);
  EXPECT_EQ(fetch->rows[2].buffer, nullptr);
  EXPECT_EQ(fetch->rows[3].payload.iov_len, 70000u);

  Answer(MessageFetchProc, Rows({0, 0}));
  ASSERT_EQ(Fetch(fetch), 0);
  EXPECT_EQ(fetch->rows.size(), 2u);

  // More or less data than the reply describes, or a refusal.
  for (const int64_t data : {0, 9, 11}) {
    Answer(MessageFetchProc, Rows({10}), data);
    EXPECT_EQ(Fetch(fetch), EPROTO);
    EXPECT_TRUE(fetch->rows.empty());
  }
  Refuse<MessageFetchResponse>(MessageFetchProc, EACCES);
  EXPECT_EQ(Fetch(fetch), EACCES);

  // Bytes that weren't sealed with the reply's key.
  MessageFetchResponse altered = Rows({10});
  altered.mutable_msgfetchkey()->set_key(std::string(Security::kKeyLen, 'k'));
  // The length is right for sealed data, so the fetch fails at decrypting (EIO) and not at
  // comparing sizes (EPROTO).
  Answer(MessageFetchProc, altered, Security::GetEncryptedSize(10));
  EXPECT_EQ(Fetch(fetch), EIO);
}

TEST_F(MessageFetchTest, NobodyWaitsForAParkedOne) {
  std::promise<int> done;
  auto fetch = std::make_shared<MessageFetch>();
  const std::weak_ptr<MessageFetch> watched = fetch;
  cluster_->Inject({.program = OndrelServerProgramId,
                    .procedure = MessageFetchProc,
                    .delayMs = 300,
                    .body = Rows({3}).SerializeAsString(),
                    .data = 3});
  fetch->Start(Server(), [&](int err) { done.set_value(err); });
  // Drops the test's only owning reference while the reply is 300 ms away. The pending request has
  // to keep the object alive until its callback.
  fetch.reset();
  EXPECT_FALSE(watched.expired());
  EXPECT_EQ(done.get_future().get(), 0);
}

}  // namespace
}  // namespace vexa::test
