// The object-store gateway as a server of its own, before it has connected to a cluster.

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cerrno>
#include <string>

#include "tests/support/hosttest.h"
#include "tests/support/network.h"
#include "tests/support/tempdir.h"

namespace vexa::test {
namespace {

// Lets one process be both server and client of gniRpcCalls: it sends a request over loopback to
// its own port and answers it in Answer. The setup runs in order: security once a cluster's home
// is set, then the server, the file system and at last the binding. What the handler got lands in
// received and the completions of its replies in replied, where the test checks both.
constexpr uint16_t kPort = 8000;
constexpr int kProgram = 6500, kProcedure = 7;

std::string received;
Completion replied;

void Answer(uint32_t, uint64_t binding, uint64_t context, int, int, uint8_t* msg, int length) {
  received.assign(reinterpret_cast<char*>(msg), static_cast<size_t>(length));
  // Static, because the reply may still be on its way when the handler returns; replied is told
  // when it has ended.
  static char reply[] = "\x08\x05";
  iovec iov = {reply, 2};
  EXPECT_EQ(gniRpcCalls.sendReply(binding, context, &iov, &Completion::Run, &replied), 0);
}

TEST(HostRpcTest, CallsItself) {
  if (!EnterPrivateNetwork()) GTEST_SKIP() << "no private network";
  MakeHome();
  EXPECT_EQ(gniRpcCalls.initSecurity(false), ENOENT);  // no cluster is known

  LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  ASSERT_EQ(gniRpcCalls.initSecurity(false), 0);
  int programs[] = {kProgram};
  char name[] = "gateway";
  ASSERT_EQ(gniRpcCalls.initRpcServer(name, sizeof name, kPort, 1, programs, 1, 0, false, &Answer),
            0);
  uint64_t fs = 0;
  ASSERT_EQ(Ask(gniFileClientCalls.getFS, nullptr, true, &fs), 0);

  ::IpAddr ips[2] = {};  // the first one is empty
  ips[1].address.ipv4 = 0x7f000001;
  ips[1].family = AF_INET;
  const uint64_t peer = gniRpcCalls.getBinding(nullptr, 0, ips, 2, kPort, 0, false, 0, 8, 0);
  ASSERT_NE(peer, 0u);
  char message[] = "\x08\x01";
  iovec iov = {message, 2};
  Copied reply;
  Completion done;
  const auto send = [&](CallbackFunc* cb) {
    return gniRpcCalls.sendRequest(peer, kProgram, kProcedure, true, false, &iov, &Copied::Take,
                                   &reply, cb, &done);
  };
  ASSERT_EQ(send(&Completion::Run), 0);
  EXPECT_EQ(done.Wait(), 0);
  EXPECT_EQ(received, message);
  EXPECT_EQ(reply.bytes, "\x08\x05");
  // Without a callback the call itself waits for the reply, so the count can be checked right
  // after it.
  EXPECT_EQ(send(nullptr), 0);
  EXPECT_EQ(reply.count, 2);
  EXPECT_EQ(replied.Wait(2), 0);
}

}  // namespace
}  // namespace vexa::test
