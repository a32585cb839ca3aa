// Tests the local cluster itself with a small client, as other tests rely on what it tells them.
#include "tests/support/cluster.h"

#include <gtest/gtest.h>

#include "tests/support/rawclient.h"

namespace vexa::test {
namespace {

constexpr int kEcho = 1000;
constexpr int kBodyAndData = 1;
constexpr int kRead = 2;

// A fixture is built afresh for each test, so faults injected and requests logged in one test
// don't reach the next.
class ClusterTest : public testing::Test {
 protected:
  LocalCluster cluster_;
  // This must be declared after cluster_: its initialiser asks the cluster for a port, and
  // destruction in reverse order drops the client first.
  RawClient client_{cluster_.Port("fs0")};
  RawClient::Reply reply_;
};

TEST_F(ClusterTest, EchoesAndRejects) {
  const std::string data(300000, 'd');
  ASSERT_TRUE(client_.Call(kEcho, kBodyAndData, "body", data, &reply_));
  EXPECT_EQ(reply_.body, "body");
  EXPECT_EQ(reply_.data, data);
  EXPECT_EQ(reply_.epoch, 7u);
  // The body is a protobuf field 1 with the varint e8 07, that is 0x68 + 7 * 128 = 1000, the
  // number of bytes asked for.
  ASSERT_TRUE(client_.Call(kEcho, kRead, std::string("\x08\xe8\x07", 3), "", &reply_));
  EXPECT_EQ(reply_.data.size(), 1000u);
  // A known program with an unknown procedure and an unknown program get the same answer. The
  // rejection is itself a reply, so Call still succeeds.
  for (const int program : {kEcho, 4711}) {
    ASSERT_TRUE(client_.Call(program, 99, "", "", &reply_));
    EXPECT_EQ(reply_.program, 1);
    EXPECT_EQ(reply_.procedure, 2);
  }
}

TEST_F(ClusterTest, AnswersManyWaitingRequestsInOrder) {
  // All requests go out before the first reply is read. Every hundredth carries data, so frames
  // with and without it are mixed in the stream.
  for (int i = 0; i < 2000; ++i) {
    ASSERT_NE(client_.Send(kEcho, kBodyAndData, std::to_string(i), i % 100 == 0 ? "data" : ""), 0u);
  }
  for (int i = 0; i < 2000; ++i) {
    ASSERT_TRUE(client_.Receive(&reply_));
    ASSERT_EQ(reply_.body, std::to_string(i));
  }
}

TEST_F(ClusterTest, ComplainsAboutBadFrames) {
  ASSERT_TRUE(client_.Write(std::string(11, '\xff')));
  EXPECT_FALSE(client_.Receive(&reply_));
  EXPECT_EQ(cluster_.TakeComplaints().size(), 1u);
}

TEST_F(ClusterTest, MisbehavesAsTold) {
  cluster_.Log();
  cluster_.Inject({.program = kEcho, .skip = 1, .times = 2, .status = -5});
  // Both rules let the first call pass. The status rule then takes calls 2 and 3, this one takes
  // call 4, and call 5 is normal again.
  cluster_.Inject({.procedure = kBodyAndData, .skip = 1, .merge = "+", .data = -3, .flip = 0});
  // The long bodies are field 1 with -5 as a ten-byte varint: the low seven bits 0x7b plus the
  // continuation bit give fb, and the sign fills the rest.
  const char* const bodies[] = {"b", "\x08\xfb\xff\xff\xff\xff\xff\xff\xff\xff\x01",
                                "\x08\xfb\xff\xff\xff\xff\xff\xff\xff\xff\x01", "b+", "b"};
  for (const char* body : bodies) {
    ASSERT_TRUE(client_.Call(kEcho, kBodyAndData, "b", "data", &reply_));
    EXPECT_EQ(reply_.body, body);
    EXPECT_EQ(reply_.data, body[0] == '\x08' ? "" : body[1] == '+' ? "t" : "data");
  }
  ASSERT_EQ(cluster_.Requests(kEcho).size(), 5u);
  EXPECT_FALSE(cluster_.Requests()[0].hit);
  EXPECT_TRUE(cluster_.Requests()[1].hit);
  // The log keeps the body as the client sent it, although the reply to this request carried the
  // status instead.
  EXPECT_EQ(cluster_.Requests()[1].body, "b");

  // One reply never comes, one is late and one is sent twice; the other replies overtake them.
  cluster_.Inject({.reply = false});
  cluster_.Inject({.delayMs = 50});
  cluster_.Inject({.repeat = 1, .bytewise = false});
  // The three rules are used up in order by the first three requests, so "last" meets none of
  // them.
  for (const char* body : {"silent", "late", "twice", "last"}) {
    client_.Send(kEcho, kBodyAndData, body);
  }
  for (const char* body : {"twice", "twice", "last", "late"}) {
    ASSERT_TRUE(client_.Receive(&reply_));
    EXPECT_EQ(reply_.body, body);
  }
  cluster_.Inject({.bytewise = true});
  cluster_.Inject({.cut = 20});
  ASSERT_TRUE(client_.Call(kEcho, kBodyAndData, "slow", "data", &reply_));
  EXPECT_EQ(reply_.data, "data");
  EXPECT_FALSE(client_.Call(kEcho, kBodyAndData, "cut", "", &reply_));
}

TEST_F(ClusterTest, ServersStopAndComeBack) {
  const uint16_t port = cluster_.Port("fs0");
  cluster_.Stop("fs0");
  EXPECT_FALSE(client_.Call(kEcho, kBodyAndData, "", "", &reply_));
  // The old connection is dead and a new one fails too. After the restart the same port must
  // answer, but over a fresh client.
  EXPECT_FALSE(RawClient(port).Call(kEcho, kBodyAndData, "", "", &reply_));
  cluster_.Start("fs0");
  EXPECT_TRUE(RawClient(port).Call(kEcho, kBodyAndData, "", "", &reply_));
}

}  // namespace
}  // namespace vexa::test
