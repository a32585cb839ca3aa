/*
 * Checks which requests lead to the same binding, how a binding's addresses come and go, and when
 * a peer is this process itself. The tests describe a peer by a Request, which Get turns into a
 * message for RpcBinding::GetBindingTo, and compare the returned pointers: the same pointer means
 * the same peer. Nothing here gives a binding back, so tests and cases use addresses or ports of
 * their own to keep from finding each other's. The last test covers UsedIds alone.
 */
#include "fs/rpc/rpcbinding.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

RpcServer& MyServer() {
  // Made on first use and never destroyed, so bindings can rely on it until the process ends. Port
  // 0 takes any free port.
  static RpcServer* const server = [] {
    auto* const made = new RpcServer({});
    EXPECT_LT(0, made->ListenOn(0));
    return made;
  }();
  return *server;
}

struct Request {
  std::vector<const char*> ips;
  uint32_t port = 0;
  uint32_t flags = 0;
  uint64_t peerId = 0;
  bool isAnon = false;
  const char* clusterName = nullptr;
  const char* natIp = nullptr;
};

IpAddr Ip(const char* text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text)) << text;
  return ip;
}

RpcBinding* Get(const Request& wanted) {
  // The server has to exist before the first binding is requested, so each request makes sure of
  // it.
  MyServer();
  RpcBindingRequest request;
  for (const char* ip : wanted.ips) Ip(ip).toIPAddress(request.add_ip());
  request.set_port(wanted.port);
  request.set_flags(wanted.flags);
  request.set_peerid(wanted.peerId);
  request.set_isanon(wanted.isAnon);
  // A null pointer leaves the field unset, which the message can tell from an empty name.
  if (wanted.clusterName) request.set_clustername(wanted.clusterName);
  if (wanted.natIp) Ip(wanted.natIp).toIPAddress(request.mutable_natip());
  return RpcBinding::GetBindingTo(request);
}

TEST(RpcBinding, SamePeerSameBinding) {
  const struct {
    const char* what;
    Request first, second;
    bool same;
    int numIps;  // the second binding's
  } cases[] = {
      {"once more", {.ips = {"10.0.0.1"}, .port = 1}, {.ips = {"10.0.0.1"}, .port = 1}, true, 1},
      {"another port",
       {.ips = {"10.0.0.1"}, .port = 2},
       {.ips = {"10.0.0.1"}, .port = 3},
       false,
       1},
      {"an address twice",
       {.ips = {"10.0.0.1", "10.0.0.2", "10.0.0.1"}, .port = 4},
       {.ips = {"10.0.0.2"}, .port = 4},
       true,
       2},
      {"one more address",
       {.ips = {"10.0.0.1"}, .port = 5},
       {.ips = {"10.0.0.2", "10.0.0.1"}, .port = 5},
       true,
       2},
      {"callers that must not add any",
       {.ips = {"10.0.0.1"}, .port = 6},
       {.ips = {"10.0.0.2", "10.0.0.1"}, .port = 6, .flags = kRpcAnonDontGrow, .isAnon = true},
       true,
       1},
      {"a client on the server's host",
       {.ips = {"10.0.0.1"}, .port = 7},
       {.ips = {"10.0.0.1"}, .port = 7, .flags = kRpcClient},
       false,
       1},
      {"two clients of one host",
       {.ips = {"10.0.0.1"}, .port = 8, .flags = kRpcClient, .peerId = 1, .isAnon = true},
       {.ips = {"10.0.0.1"}, .port = 8, .flags = kRpcClient, .peerId = 2, .isAnon = true},
       false,
       1},
      {"behind another translated address",
       {.ips = {"10.0.0.1"}, .port = 9, .natIp = "192.0.2.7"},
       {.ips = {"10.0.0.1"}, .port = 9, .natIp = "192.0.2.8"},
       false,
       1},
      {"a server whose id wasn't known",
       {.ips = {"10.0.0.1"}, .port = 10},
       {.ips = {"10.0.0.1"}, .port = 10, .peerId = 5},
       true,
       1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    RpcBinding* const first = Get(c.first);
    RpcBinding* const second = Get(c.second);
    EXPECT_EQ(c.same, first == second);
    // The count shows whether the second request has added its addresses. One known address is
    // enough to find the binding, and a new one then makes it 2, unless kRpcAnonDontGrow keeps it
    // at 1.
    EXPECT_EQ(c.numIps, second->numIps_);
  }
}

TEST(RpcBinding, TakesSixteenAddresses) {
  std::vector<std::string> texts;
  for (int i = 1; i <= 20; ++i) texts.push_back("10.1.0." + std::to_string(i));
  Request request{.ips = {}, .port = 20};
  for (const std::string& text : texts) request.ips.push_back(text.c_str());
  RpcBinding* const binding = Get(request);
  // The first 16 of the 20 addresses are kept and the others are dropped without an error.
  ASSERT_EQ(RpcBinding::MaxIps, binding->numIps_);
  EXPECT_TRUE(binding->conn(15)->ip_.Equals(Ip("10.1.0.16")));

  // When an address turns out to belong to another peer, the next address takes its place.
  const uint32_t slot = binding->conn(3)->slotNumber_;
  RpcConnection* const removed = binding->conn(3);
  binding->RemoveIP(removed);
  EXPECT_TRUE(binding->conn(3)->ip_.Equals(Ip("10.1.0.5")));
  EXPECT_EQ(binding, Get({.ips = {"10.1.0.5"}, .port = 20}));
  // The full request fills the free place again. The connection object that was removed is used
  // once more, now at the end and with a higher slot number.
  EXPECT_EQ(16, Get(request)->numIps_);
  EXPECT_EQ(removed, binding->conn(15));
  EXPECT_LT(slot, removed->slotNumber_);
}

TEST(RpcBinding, LowestAddress) {
  const struct {
    Request request;
    int connected;
    uint32_t lowest;
  } cases[] = {
      {{.ips = {"10.3.0.5", "10.3.0.2", "10.3.0.1"}, .port = 40}, 2, 0x0a030002},
      {{.ips = {"10.3.0.6", "10.3.0.2"}, .port = 41}, 0, 0x0a030006},
      {{.ips = {"10.3.0.7", "fd00::7"}, .port = 42}, 1, 0x0a030007},
      {{.ips = {"10.3.0.8", "fd00::8"}, .port = 43}, 2, 0},
  };
  for (const auto& c : cases) {
    RpcBinding* const binding = Get(c.request);
    // Only the first connected addresses count: with 2 of .5, .2 and .1 the lowest is .2, not .1.
    // With none connected the first address is taken, and an IPv6 address among those counted
    // gives 0.
    binding->ipsConnected_ = c.connected;
    EXPECT_EQ(c.lowest, binding->LowestPeerIp()) << c.request.port;
    binding->ipsConnected_ = 1;
    // A result other than 0 is kept: the first case stays at .2, though its only connected address
    // is now .5. The 0 of the last case isn't kept, so it becomes 10.3.0.8.
    EXPECT_EQ(c.lowest ? c.lowest : 0x0a030008, binding->LowestPeerIp()) << "the first one stays";
  }
}

TEST(RpcBinding, WhoeverAsksMakesItKnown) {
  const Request caller{.ips = {"10.2.0.1"}, .port = 30, .isAnon = true};
  RpcBinding* const binding = Get(caller);
  EXPECT_TRUE(binding->anon_);
  EXPECT_EQ(nullptr, binding->clusterName());
  // A caller that isn't anonymous finds the same binding, lifts its anon_ and gives it the
  // cluster's name.
  EXPECT_EQ(binding, Get({.ips = {"10.2.0.1"}, .port = 30, .clusterName = "blue"}));
  EXPECT_FALSE(binding->anon_);
  EXPECT_STREQ("blue", binding->clusterName());
  // The binding keeps its first cluster.
  EXPECT_EQ(binding, Get({.ips = {"10.2.0.1"}, .port = 30, .clusterName = "red"}));
  EXPECT_STREQ("blue", binding->clusterName());
}

TEST(RpcBinding, HostsCanDemandSecurity) {
  EXPECT_FALSE(Get({.ips = {"10.2.0.2"}, .port = 30, .clusterName = "blue"})->secure_);
  isSecurityEnabled = true;
  // This takes a new address because it has to create a binding while the switch is on. The switch
  // is global and is turned off again for later tests.
  EXPECT_TRUE(Get({.ips = {"10.2.0.3"}, .port = 30, .clusterName = "blue"})->secure_);
  isSecurityEnabled = false;
}

TEST(RpcBinding, OwnPortIsThisProcess) {
  Request me{.ips = {"127.0.0.1"}, .port = MyServer().listenPort()};
  RpcBinding* const binding = Get(me);
  EXPECT_TRUE(binding->isLocal());
  EXPECT_EQ(binding, Get(me));
  // The flag leads to a separate binding for the same address and port, one that isn't treated as
  // local.
  me.flags = kRpcNotLocal;
  EXPECT_FALSE(Get(me)->isLocal());
}

TEST(UsedIds, LeaveGapsToConnectionsThatCallLater) {
  UsedIds used;
  EXPECT_TRUE(used.Contains(0));
  for (const uint32_t id : {5, 1000}) used.Add(id);
  for (const uint32_t id : {5, 1000}) EXPECT_TRUE(used.Contains(id));
  for (const uint32_t id : {4, 6, 999, 1001}) EXPECT_FALSE(used.Contains(id));
  // These 63 make 65 added ids. From then on 4 counts as used though it was never added: the
  // lowest gap, below 5, is given up, while the gaps above 5 remain.
  for (uint32_t id = 2000; id < 2063; ++id) used.Add(id);
  for (const uint32_t id : {4, 5, 1000, 2000, 2062}) EXPECT_TRUE(used.Contains(id));
  for (const uint32_t id : {6, 999, 1999, 2063}) EXPECT_FALSE(used.Contains(id));
}

}  // namespace
}  // namespace vexa::fs
