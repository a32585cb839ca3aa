/*
 * Checks how an RPC server picks its own addresses, finds programs, opens ports, accounts for
 * peers and recycles call contexts. The address tests feed a fixed interface list and environment
 * variables to RpcAddresses, so their results don't depend on the host. Other tests drive a server
 * object directly, without running it. The last three start one on its own thread and talk to it
 * over loopback TCP; those servers are never destroyed, so each uses its own server index.
 */
#include "fs/rpc/rpcserver.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "fs/common/clock.h"
#include "fs/common/thread.h"
#include "fs/proto/security.pb.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

// Sets an environment variable for one test.
class Env {
 public:
  // Keeps the pointer, not a copy, so the name must outlive the object; string literals do. An
  // existing value is overwritten, and the destructor removes the variable instead of restoring
  // it.
  Env(const char* name, const char* value) : name_(name) { setenv(name, value, 1); }
  ~Env() { unsetenv(name_); }

 private:
  const char* const name_;
};

IpAddr Ip(const char* text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text)) << text;
  return ip;
}

std::vector<std::string> Texts(const IpAddr* ips, int count) {
  std::vector<std::string> texts;
  for (int i = 0; i < count; ++i) texts.push_back(ips[i].toString());
  return texts;
}

const std::vector<RpcAddresses::LocalIp>& Interfaces() {
  static const std::vector<RpcAddresses::LocalIp> interfaces = {
      {Ip("127.0.0.1"), "lo"},     {Ip("10.1.2.3"), "eth0"},  {Ip("10.1.2.4"), "eth0:~m1"},
      {Ip("192.168.1.5"), "eth1"}, {Ip("10.1.2.3"), "bond0"}, {Ip("fe80::1"), "eth0"},
      {Ip("fd00::7"), "eth0"},
  };
  return interfaces;
}

TEST(RpcAddresses, KeepsWhatOthersCanReach) {
  using List = std::vector<std::string>;
  const struct {
    const char* subnets;
    List expected;
  } cases[] = {
      {"", {"10.1.2.3", "192.168.1.5", Ip("fd00::7").toString()}},
      {"10.0.0.0/8", {"10.1.2.3"}},
      {" 10.0.0.0/8, bogus ,192.168.0.0/16", {"10.1.2.3", "192.168.1.5"}},
      {"1.0.0.0/8,2.0.0.0/8,3.0.0.0/8,4.0.0.0/8,10.0.0.0/8", {}},  // only the first four count
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.subnets);
    Env env("VEXA_SUBNETS", c.subnets);
    const RpcAddresses addresses(Interfaces(), false);
    IpAddr ips[RpcAddresses::kMaxIps];
    const int count = addresses.GetLocalIpAddresses(ips, RpcAddresses::kMaxIps);
    EXPECT_EQ(c.expected, Texts(ips, count));
    // Loopback still counts as local although it is never among the addresses offered to others.
    EXPECT_TRUE(addresses.IsLocalIP(Ip("127.0.0.1")));
    // A smaller buffer limits the count: 3 matches give 1, and 0 matches stay 0.
    EXPECT_EQ(std::min(count, 1), addresses.GetLocalIpAddresses(ips, 1));
  }
}

TEST(RpcAddresses, SourcesInTheTargetsSubnetComeFirst) {
  Env subnets("VEXA_SUBNETS", "10.0.0.0/8,192.168.0.0/16,fd00::/16");
  {
    // The value is case-sensitive, so "TRUE" leaves the option off.
    Env honour("VEXA_SOURCE_HONOUR_SUBNETS", "TRUE");
    EXPECT_FALSE(RpcAddresses(Interfaces(), false).honourSubnets());
  }
  Env honour("VEXA_SOURCE_HONOUR_SUBNETS", "true");
  const RpcAddresses addresses(Interfaces(), false);
  EXPECT_TRUE(addresses.honourSubnets());
  IpAddr ips[4];
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(2, addresses.GetLocalIpSources(ips, 4, Ip("192.168.9.9")));
    EXPECT_EQ((std::vector<std::string>{"192.168.1.5", "10.1.2.3"}), Texts(ips, 2));
  }
  // With room for one source, the slot must go to the one in the target's subnet.
  EXPECT_EQ(1, addresses.GetLocalIpSources(ips, 1, Ip("10.9.9.9")));
  EXPECT_EQ("10.1.2.3", ips[0].toString());
  // An IPv6 target gets only the IPv6 source, and an unset target gets none.
  EXPECT_EQ(1, addresses.GetLocalIpSources(ips, 4, Ip("fd00::9")));
  EXPECT_EQ(0, addresses.GetLocalIpSources(ips, 4, IpAddr()));
}

TEST(RpcAddresses, ReadsExternalAddresses) {
  // Addresses stand before the semicolon and ports after it. A colon starts the next row of ports,
  // so 25660 lands in ports[1][0], and ports not given stay 0. Hexadecimal is accepted: 0x10 reads
  // as 16. A word, a port above 65535, five ports in a row or a broken address fails the whole
  // text.
  const struct {
    const char* text;
    bool good;
    int numIps;
    int port00, port01, port10;
  } cases[] = {
      {"10.1.1.5,10.1.1.6;15660,15661:25660", true, 2, 15660, 15661, 25660},
      {" 10.1.1.5 ", true, 1, 0, 0, 0},
      {"", true, 0, 0, 0, 0},
      {"10.1.1.5;0x10", true, 1, 16, 0, 0},
      {"10.1.1.5;abc", false, 0, 0, 0, 0},
      {"10.1.1.5;70000", false, 0, 0, 0, 0},
      {"10.1.1.5;1,2,3,4,5", false, 0, 0, 0, 0},
      {"10.1.1.5,10.1.1;1", false, 0, 0, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    std::vector<IpAddr> ips;
    ExternalPorts ports;
    ASSERT_EQ(c.good, RpcAddresses::ExtractExternalIPs(c.text, &ips, &ports));
    if (!c.good) continue;
    EXPECT_EQ(c.numIps, static_cast<int>(ips.size()));
    EXPECT_EQ(c.port00, ports.ports[0][0]);
    EXPECT_EQ(c.port01, ports.ports[0][1]);
    EXPECT_EQ(c.port10, ports.ports[1][0]);
  }
  // An address of this host isn't external.
  Env env("VEXA_EXTERNAL", "10.1.2.3,20.1.1.1;4000");
  EXPECT_EQ(1, RpcAddresses(Interfaces(), false).numExternal());
}

TEST(RpcServer, LatestProgramServes) {
  RpcServer server({.instance = 10});
  RpcProgram one(2345), two(2345), other(2345 + 17);
  EXPECT_EQ(nullptr, server.LookupProgram(2345));
  server.ExportProgram(&one, 1);
  server.ExportProgram(&other, 1);
  EXPECT_EQ(&one, server.LookupProgram(2345));
  // A second export under the same number takes over lookups from the first, while the program
  // with the other number is unaffected.
  server.ExportProgram(&two, 6);
  EXPECT_EQ(&two, server.LookupProgram(2345));
  EXPECT_EQ(&other, server.LookupProgram(2345 + 17));
  EXPECT_EQ(6, two.CpuQ(0));
  // The test never exports this program, so the server must have done so itself.
  EXPECT_NE(nullptr, server.LookupProgram(SecureServerProgramId));
}

TEST(RpcServer, TrafficTableGivesEachPeerAnEntry) {
  // Entry 1 is the fallback once no others are left. 107 bytes have no room beyond it, 108 give
  // one more (2), and 200 give three more (2 to 4), after which peers get 1 repeatedly.
  const struct {
    uint32_t size;
    std::vector<uint32_t> entries;  // in the order in which peers get them
  } cases[] = {{0, {1}}, {35, {1}}, {107, {1}}, {108, {2, 1}}, {200, {2, 3, 4, 1, 1}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.size);
    alignas(8) char memory[256] = {};
    // This marker sits just past the size the server is told, so a write beyond the table would
    // change it.
    memory[c.size] = 7;
    RpcServer server({.instance = 10, .ipStatsMem = memory, .ipStatsMemSize = c.size});
    for (const uint32_t entry : c.entries) EXPECT_EQ(entry, server.TakeIPStat(Ip("10.0.0.1"), 5));
    EXPECT_EQ(1u, server.TakeIPStat(IpAddr(), 5));
    server.CountIPStat(c.entries[0], true);
    server.CountIPStat(c.entries[0], false);
    server.ReturnIPStat(c.entries[0]);
    // A returned entry is handed out again: at 108 bytes the next peer gets 2, not the fallback.
    EXPECT_EQ(c.entries[0], server.TakeIPStat(Ip("10.0.0.2"), 6));
    EXPECT_EQ(7, memory[c.size]);
  }
}

TEST(RpcServer, ListensOnUpToFourPorts) {
  RpcServer server({.instance = 10, .serverIndex = 3});
  const int port = server.ListenOn(0);
  ASSERT_GT(port, 0);
  EXPECT_EQ(port, server.listenPort());
  // Failures come back as negative errno values. This failed attempt must not use up a slot, since
  // three more ports still fit before E2BIG.
  EXPECT_EQ(-EADDRINUSE, server.ListenOn(static_cast<uint16_t>(port)));
  for (int i = 0; i < 3; ++i) EXPECT_GT(server.ListenOn(0), 0);
  EXPECT_EQ(-E2BIG, server.ListenOn(0));
  EXPECT_EQ(port, server.listenPort());

  ASSERT_EQ(0, server.BindToEphemeralPort());
  EXPECT_GT(server.clientBindPort(), 0);
}

TEST(RpcServer, SaysThatDescriptorsAreLacking) {
  // The two halves together cover all of IPv4, so any IPv4 address of the host passes the filter.
  Env subnets("VEXA_SUBNETS", "0.0.0.0/1,128.0.0.0/1");
  Env honour("VEXA_SOURCE_HONOUR_SUBNETS", "true");
  RpcServer server({.instance = 10, .serverIndex = 2});
  IpAddr ip;
  if (server.addresses().GetLocalIpAddresses(&ip, 1) == 0) GTEST_SKIP() << "needs an address";
  rlimit before;
  ASSERT_EQ(0, getrlimit(RLIMIT_NOFILE, &before));
  // Only the soft limit drops, so it can be raised again without privileges. Open descriptors keep
  // working, but a new socket fails with EMFILE.
  const rlimit none = {0, before.rlim_max};
  ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &none));
  int sock = -1;
  const int err = ConnectTo(server, ip, 7, &sock);
  // The limit is restored before the result is checked, so a failure can't leave later tests
  // without descriptors.
  ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &before));
  EXPECT_EQ(EMFILE, err);
}

// The next call must never see data of the last caller.
TEST(RpcCallContext, StartsClean) {
  RpcCallContext* context = RpcCallContext::Alloc(10, 1);
  context->creds->set_uid(5);
  context->validCreds = context->allowImpersonation = true;
  context->ticket = std::make_unique<Ticket>();
  context->callId = 7;
  context->state = RpcCallContext::CallFailed;
  // One byte more than TmpAreaLen calls for a large buffer, whose address is kept to compare after
  // reuse.
  memset(context->MakeMessageBuffer(RpcCallContext::TmpAreaLen + 1), 1,
         RpcCallContext::TmpAreaLen + 1);
  const uint8_t* const large = context->decryptedMsg;
  RpcCallContext* const other = RpcCallContext::Alloc(10, 1);
  int active = 0;
  // The walk visits the older context first and ends when the callback returns false, here at the
  // second one.
  RpcCallContext::ForEachActive(10, 1, [&](const RpcCallContext& c) {
    EXPECT_EQ(active == 0 ? context : other, &c);
    return ++active < 2;
  });
  EXPECT_EQ(2, active);
  context->Free();

  // Getting the same object back is what gives the checks below their meaning, since they look at
  // fields dirtied above.
  ASSERT_EQ(context, RpcCallContext::Alloc(10, 1));
  EXPECT_FALSE(context->creds->has_uid());
  EXPECT_FALSE(context->validCreds || context->allowImpersonation || context->ticket);
  EXPECT_EQ(0u, context->callId);
  EXPECT_EQ(RpcCallContext::HaveRequest, context->state);
  EXPECT_NE(large, context->MakeMessageBuffer(RpcCallContext::TmpAreaLen));
  context->Free();
  other->Free();
  RpcCallContext::ShrinkSlab();
}

int Connect(int port) {
  const int sock = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in addr = {};
  addr.sin_family = AF_INET;
  addr.sin_port = htons(static_cast<uint16_t>(port));
  addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  EXPECT_EQ(0, connect(sock, reinterpret_cast<sockaddr*>(&addr), sizeof addr)) << errno;
  return sock;
}

// Whether the peer has closed the connection, or does so soon.
bool EndsSoon(int sock) {
  char byte;
  // Blocks until something arrives. Zero means an orderly close; a reset can occur when the peer
  // closes with unread input. A received byte counts as still open.
  const ssize_t len = recv(sock, &byte, 1, 0);
  return len == 0 || (len < 0 && errno == ECONNRESET);
}

// A server that runs until the process ends.
struct Running {
  // Both ports listen before the thread starts, so a test can connect as soon as the constructor
  // returns. The thread keeps using this object, hence the tests allocate it with new and never
  // delete it.
  explicit Running(int serverIndex) : server({.instance = 11, .serverIndex = serverIndex}) {
    port = server.ListenOn(0);
    oncPort = server.ListenONC(0);
    EXPECT_EQ(0, StartThread("server", [this] { server.Run(); }));
  }
  RpcServer server;
  int port;
  int oncPort;
};

TEST(RpcServer, ServesQueueWhileConnectionsComeAndGo) {
  auto& running = *new Running(2);
  constexpr int kThreads = 4, kRounds = 300;
  // Static, so that the callback below can reach it without a capture and still convert to a plain
  // function pointer.
  static std::atomic<int> steps{0};
  struct Post {
    GlobalDispatchWA wa;
    std::atomic<bool> done{false};
  };
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&running] {
      for (int i = 0; i < kRounds; ++i) {
        const int sock = Connect(running.port);
        // MSG_NOSIGNAL turns a write to a closed connection into an error instead of a SIGPIPE
        // that would kill the process.
        ASSERT_EQ(100, send(sock, std::string(100, '\xff').data(), 100, MSG_NOSIGNAL));
        EXPECT_TRUE(EndsSoon(sock));
        close(sock);
      }
    });
    threads.emplace_back([] {
      Post post;
      for (int i = 0; i < kRounds; ++i) {
        post.done = false;
        GlobalDispatch::ExecuteAtInstance(
            11, GlobalDispatch::ServerQid(2),
            [](void* arg, int) {
              ++steps;
              // Set last, because the poster may reuse the work area as soon as it sees this. The
              // step is already counted by then, so 4 threads of 300 rounds add up to 1200.
              static_cast<Post*>(arg)->done = true;
            },
            &post, 0, &post.wa);
        // The pauses let the server fall asleep often.
        while (!post.done) std::this_thread::yield();
        if (i % 8 == 0) clk::SleepMs(1);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(kThreads * kRounds, steps);
}

// A host program may shut down descriptors that aren't its own.
TEST(RpcServer, ListensAgainWhenItsSocketHangsUp) {
  const auto& running = *new Running(1);
  // SO_ACCEPTCONN tells the listening socket from accepted connections, which share its local
  // port. Descriptors that aren't sockets fail at getsockname.
  const auto listening = [&running](int fd) {
    sockaddr_in6 addr = {};
    socklen_t len = sizeof addr;
    int listens = 0;
    socklen_t size = sizeof listens;
    // The port is at the same offset for IPv4.
    return getsockname(fd, reinterpret_cast<sockaddr*>(&addr), &len) == 0 &&
           ntohs(addr.sin6_port) == running.port &&
           getsockopt(fd, SOL_SOCKET, SO_ACCEPTCONN, &listens, &size) == 0 && listens;
  };
  // The server doesn't hand out its descriptor, so the test searches the numbers after the
  // standard streams.
  int fd = 3;
  while (!listening(fd)) ASSERT_LT(++fd, 1000);
  // Shutdown ends the listening state but leaves the descriptor open, so the wait below expects
  // the same number to listen on the same port again.
  ASSERT_EQ(0, shutdown(fd, SHUT_RDWR));
  // The port refuses connections until the server has noticed.
  ASSERT_TRUE(test::Eventually([&] { return listening(fd); }));
  const int sock = Connect(running.port);
  ASSERT_EQ(100, send(sock, std::string(100, '\xff').data(), 100, MSG_NOSIGNAL));
  EXPECT_TRUE(EndsSoon(sock));
  close(sock);
}

TEST(RpcServer, FiltersOncCallers) {
  auto& running = *new Running(3);
  RpcServer& server = running.server;
  EXPECT_EQ(EINVAL, server.AcceptONCRequestsOnlyFrom("bogus"));
  EXPECT_EQ(EINVAL, server.InitWhiteList("bogus"));

  // Whether the connection stays open.
  const auto stays = [](int port) {
    const int sock = Connect(port);
    pollfd p = {.fd = sock, .events = POLLIN | POLLRDHUP, .revents = 0};
    // Zero from poll means that 20 ms passed without data or a hangup.
    const bool result = poll(&p, 1, 20) == 0;
    close(sock);
    return result;
  };
  EXPECT_TRUE(stays(running.oncPort));
  EXPECT_EQ(0, server.AcceptONCRequestsOnlyFrom("10.0.0.0/8"));
  const int sock = Connect(running.oncPort);
  EXPECT_TRUE(EndsSoon(sock));
  close(sock);
  EXPECT_TRUE(stays(running.port));
  for (const char* const text : {static_cast<const char*>(nullptr), "0.0.0.0/0, 10.0.0.0/8", " "}) {
    // The filter is put back each round, so each text has to lift it by itself: null, a list that
    // covers all of IPv4, and a blank one.
    EXPECT_EQ(0, server.AcceptONCRequestsOnlyFrom("10.0.0.0/8"));
    EXPECT_EQ(0, server.AcceptONCRequestsOnlyFrom(text));
    EXPECT_TRUE(stays(running.oncPort));
  }
}

}  // namespace
}  // namespace vexa::fs
