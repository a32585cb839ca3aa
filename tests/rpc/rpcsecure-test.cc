// Sealed calls between two servers of this process, which act as client and server.
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <fstream>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/rpcadmin.pb.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/eventually.h"
#include "tests/support/fewdescriptors.h"
#include "tests/support/rawclient.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

// Runs three RPC servers on a secure cluster and calls between them over real sockets, checking
// which calls reach a program, for which user, and when connections end. WhoAmI is the program
// that gets called, and its static members show tests what was executed and can hold a call back.
// Wiretap sits between two servers to record or replace frames, while Frame, ClearFrame and Seal
// build frames by hand. The ticket in use and the blacklist belong to the whole process, so a test
// sets the ticket that it needs and undoes what would disturb others.
constexpr char kCluster[] = "blue";
// Indexes of the servers in this process. The names are only roles: kClient is a full server too,
// and some tests call it.
constexpr int kClient = 0, kServer = 1, kOther = 2;

// Answers with the caller's user id.
class WhoAmI : public RpcProgram {
 public:
  WhoAmI() : RpcProgram(1400) {}
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t, uint32_t,
                      const void*) override {
    EXPECT_TRUE(context->isSecure);
    // Counted before the wait below, so a test that has set isBusy can watch this number to learn
    // that its call is being held here.
    ++calls;
    // The server's own binding to whoever called last. Tests use it to call back in the other
    // direction.
    caller = binding;
    while (isBusy) std::this_thread::yield();
    CredentialsMsg reply;
    if (context->validCreds) {
      reply = *context->creds;
      // Checks both directions: a ticket for this process's own user must allow impersonation, and
      // one for any other user must not.
      EXPECT_EQ(reply.uid() == getuid(), context->allowImpersonation);
    }
    std::string data(context->dataLen, '\0');
    iovec iov = {data.data(), data.size()};
    // The data is sent back unchanged, and Call compares it. Without data this is an empty iovec.
    EXPECT_EQ(0, RpcThr::GetData(context, &iov, 1));
    RpcThr::SendReply(context, {.msg = &reply, .iov = &iov, .iovlen = 1});
  }
  // Shared by the programs of all three servers and not reset between tests, so tests compare with
  // a value that they read before.
  static inline std::atomic<int> calls{0};
  static inline std::atomic<RpcBinding*> caller{nullptr};
  static inline std::atomic<bool> isBusy{false};
};

// Passes on what a client and a server send, from an address of its own, and records the client.
class Wiretap {
 public:
  // Port 0 lets the kernel choose a free port, which getsockname then reads back for port().
  Wiretap(const IpAddr& ip, uint16_t server) : ip_(ip), server_(server) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in addr = Address(0);
    socklen_t len = sizeof(addr);
    EXPECT_EQ(0, bind(listener_, reinterpret_cast<sockaddr*>(&addr), len));
    EXPECT_EQ(0, listen(listener_, 1));
    EXPECT_EQ(0, getsockname(listener_, reinterpret_cast<sockaddr*>(&addr), &len));
    port_ = ntohs(addr.sin_port);
    // Started last, because Forward uses the listening socket at once.
    thread_ = std::thread([this] { Forward(); });
  }
  uint16_t port() const { return port_; }
  // Changes the client's next frame or drops it, or sends an answer to the client instead.
  using Attack = std::function<void(std::string* frame, bool* isAnswer)>;
  // Keeps only the pointer, so the function must outlive its use. It is applied once, to the next
  // bytes from the client.
  void AttackNext(const Attack* attack) { attack_ = attack; }
  // The recorded bytes of one connection, after its end.
  std::string Recorded() {
    // Waits until Forward returns, so one side must have closed its connection before, or this
    // blocks. It has to be called before the destructor, since destroying a thread that wasn't
    // joined ends the process. After the join, recorded_ can be read without a lock.
    thread_.join();
    close(listener_);
    return recorded_;
  }
  // Binds to the tap's address first, so the server sees the connection come from there. Tests
  // also use it to open connections of their own from the same address.
  int ConnectToServer() const {
    const int sock = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in own = Address(0), addr = Address(server_);
    EXPECT_EQ(0, bind(sock, reinterpret_cast<const sockaddr*>(&own), sizeof(own)));
    EXPECT_EQ(0, connect(sock, reinterpret_cast<const sockaddr*>(&addr), sizeof(addr)));
    return sock;
  }

 private:
  sockaddr_in Address(uint16_t port) const {
    sockaddr_in addr = {};
    addr.sin_family = AF_INET;
    addr.sin_addr.s_addr = htonl(ip_.ipv4());
    addr.sin_port = htons(port);
    return addr;
  }
  void Forward() {
    // Accepts a single connection. The initializers run in order, so the server is contacted only
    // after the client has come.
    pollfd ends[] = {{accept(listener_, nullptr, nullptr), POLLIN, 0},
                     {ConnectToServer(), POLLIN, 0}};
    for (bool open = true; open && poll(ends, 2, -1) > 0;) {
      for (int i = 0; i < 2 && open; ++i) {
        if (!ends[i].revents) continue;
        // Frames aren't parsed here. Whatever one recv returns, at most 4096 bytes, is what an
        // Attack gets as the frame, so tests that set one keep their calls small.
        std::string bytes(4096, '\0');
        const ssize_t got = recv(ends[i].fd, bytes.data(), bytes.size(), 0);
        if (got <= 0) {
          open = false;
          break;
        }
        bytes.resize(static_cast<size_t>(got));
        // Tells where the bytes go. Bytes from the server go to the client, and an Attack can turn
        // the client's own bytes back by setting this.
        bool isAnswer = i == 1;
        if (!isAnswer) {
          // Recorded before an Attack runs, so this is what the client really sent.
          recorded_ += bytes;
          if (const Attack* const attack = attack_.exchange(nullptr)) (*attack)(&bytes, &isAnswer);
        }
        // An emptied frame sends nothing and returns 0, which keeps the connection open. Without
        // MSG_NOSIGNAL, a peer that has closed could end the process with SIGPIPE.
        open = send(ends[isAnswer ? 0 : 1].fd, bytes.data(), bytes.size(), MSG_NOSIGNAL) >= 0;
      }
    }
    for (const pollfd& end : ends) close(end.fd);
  }

  const IpAddr ip_;
  const uint16_t server_;
  int listener_;
  uint16_t port_;
  // Set by the test's thread and taken by the tap's. It is cleared before the function runs, so an
  // Attack may itself set the next one.
  std::atomic<const Attack*> attack_{nullptr};
  std::string recorded_;
  std::thread thread_;
};

// Fills in the lengths from the parts and puts prefix, ticket, header and body in that order. The
// caller chooses only the other fields, such as sealed or hdrXor.
std::string Frame(FramePrefix prefix, const std::string& ticket, const std::string& header,
                  const std::string& body) {
  prefix.ticketLen = static_cast<uint32_t>(ticket.size());
  prefix.hdrLen = static_cast<uint32_t>(header.size());
  prefix.msgLen = static_cast<uint32_t>(body.size());
  const std::string rest = ticket + header + body;
  // The length doesn't count its own four bytes. A 64-byte ticket with a 32-byte header and no
  // body gives kSecureSize + 92.
  prefix.totalLen = static_cast<uint32_t>(FramePrefix::kSecureSize - 4 + rest.size());
  uint8_t bytes[FramePrefix::kSecureSize];
  prefix.Write(bytes, true);
  return std::string(bytes, bytes + sizeof(bytes)) + rest;
}

// The header goes as plain protobuf with a checksum and without a ticket, so building such a frame
// takes no key at all.
std::string ClearFrame(const RpcHeader& header) {
  const std::string text = header.SerializeAsString();
  return Frame({.hdrXor = ComputeXor(text.data(), text.size())}, "", text, "");
}

// A frame with a ticket that nobody can open.
std::string BadTicket() {
  return Frame({.sealed = true}, std::string(64, 'x'), std::string(32, 'x'), "");
}

std::string Seal(const Key& key, const std::string& text) {
  // Sealed text is longer than the plain text by a fixed overhead, even when the text is empty.
  std::string sealed(text.size() + Security::kOverhead, '\0');
  int len = 0;
  EXPECT_EQ(
      0, Security::Encrypt(&key, reinterpret_cast<const uint8_t*>(text.data()),
                           static_cast<int>(text.size()), reinterpret_cast<uint8_t*>(sealed.data()),
                           static_cast<int>(sealed.size()), &len));
  return sealed;
}

RpcHeader HeaderOf(uint32_t program, uint32_t procedure, bool isRequest, uint64_t sequence = 1) {
  RpcHeader header;
  header.set_version(1);
  header.set_epoch(1);
  // The program is in the upper 16 bits: 1400 with procedure 1 gives 0x05780001.
  header.set_program_proc(program << 16 | procedure);
  header.set_sequence(sequence);
  header.set_callid(1);
  header.set_request(isRequest);
  return header;
}

// Makes a ticket with the cluster's server key, but doesn't install it; that is what Use does. An
// empty ips leaves the ticket good at every address.
TicketAndKey TicketOf(uint32_t uid, bool isExternal = false, std::vector<IpAddr> ips = {},
                      std::vector<uint32_t> gids = {}) {
  Security::TicketRequest request;
  request.uid = uid;
  request.gids = std::move(gids);
  // The user's id is always the last group. So gids of {100} make a ticket with two groups, and
  // none make one with a single group, which is what Groups counts.
  request.gids.push_back(uid);
  request.params.isExternal = isExternal;
  request.params.ips = std::move(ips);
  request.expiryTime = static_cast<uint64_t>(clk::WallSec()) + 86400;
  TicketAndKey ticket;
  EXPECT_EQ(0, Security::GetSecurityInstance()->GenerateTicketAndKey(ServerKey, request, &ticket));
  return ticket;
}

void Use(const TicketAndKey& ticket) {
  // Replaces the ticket of the whole process for this cluster. A failure here leaves only this
  // function, so the test goes on with the former ticket.
  ASSERT_EQ(0, Security::GetSecurityInstance()->SetTicketAndKey(ServerKey, kCluster, ticket));
}

void UseTicketOf(uint32_t uid) { Use(TicketOf(uid)); }

class RpcSecureTest : public testing::Test {
 protected:
  // The cluster options and the server key have to be in place before the first server starts.
  // RpcReplayTest inherits this function, so it runs again for that suite when both run in one
  // process.
  static void SetUpTestSuite() {
    ASSERT_EQ(0, ParseClusterOptions(kCluster, "secure=true"));
    SetClusterConfParsingDone();
    Key key;
    Security::GenerateRandomKey(&key);
    ASSERT_EQ(0, Security::GetSecurityInstance()->SetKey(ServerKey, key));
    RpcThr::Options options{.clusterName = kCluster, .numThreads = 1};
    ASSERT_LT(0, RpcThr::InitializeServer(options, kClient));
    options.hostId = UINT64_MAX;  // the server with the greater id makes the session keys
    ASSERT_LT(0, RpcThr::InitializeServer(options, kServer));
    // No id is smaller, so kOther can't be the one with the greater id in a pair.
    options.hostId = 0;
    ASSERT_LT(0, RpcThr::InitializeServer(options, kOther));
    // Static, because the servers keep using the programs after this function has returned.
    static WhoAmI programs[3];
    for (const int i : {kClient, kServer, kOther}) RpcThr::ExportProgram(&programs[i], i);
  }

  // Connects to each address of this host, if it has others than the loopback address.
  static RpcBinding* Server() {
    return Between(kClient, kServer, Port(kClient), RpcBinding::MaxIps);
  }
  // The caller claims to have this port.
  static RpcBinding* Between(int caller, int server, uint16_t callersPort, int maxConnections) {
    // The loopback address stays in the first place if the host has no other: a count of 0 is
    // raised to 1, and the binding gets just that address.
    IpAddr ips[RpcBinding::MaxIps] = {IpAddr(INADDR_LOOPBACK)};
    const int count = RpcThr::GetLocalIpAddresses(ips, maxConnections);
    return BindingTo(Port(server), {ips, ips + std::max(1, count)}, caller, callersPort);
  }
  // The request names the peer by its addresses and port, and the caller by srcport. Two requests
  // that differ in srcport can therefore give different bindings to one server, which some tests
  // rely on.
  static RpcBinding* BindingTo(uint16_t port, const std::vector<IpAddr>& ips, int caller = kClient,
                               uint16_t callersPort = 0) {
    RpcBindingRequest request;
    for (const IpAddr& ip : ips) ip.toIPAddress(request.add_ip());
    request.set_port(port);
    request.set_srcport(callersPort);
    // This is the index of the server that makes the calls, not of the one that is called.
    request.set_serverid(caller);
    request.set_clustername(kCluster);
    request.set_issecure(true);
    return RpcBinding::GetBindingTo(request);
  }
  static uint16_t Port(int server) { return RpcServer::Get(0, server)->listenPort(); }
  static int Call(RpcBinding* binding, uint32_t* uid, size_t length = 0) {
    CredentialsMsg request, reply;
    std::string data(length, 'x'), back(length, '\0');
    const iovec out = {data.data(), length};
    iovec in = {back.data(), length};
    const int err =
        RpcThr::SendRequest(binding, {.program = 1400,
                                      .procedure = 1 | kNeverTimeOut,
                                      .request = {.msg = &request, .iov = &out, .iovlen = 1},
                                      .reply = &reply,
                                      .iov = &in,
                                      .iovlen = 1});
    if (!err) {
      // The data comes back only with a successful call, so after an error there is nothing to
      // compare.
      EXPECT_EQ(data, back);
    }
    *uid = reply.uid();
    return err;
  }
  // Returns before the refresh is done. The callback writes to result, which must live until then.
  static void RefreshTickets(std::atomic<int>* result) {
    RpcBinding::RefreshTicketOnAllBinding(
        kClient, [](void* arg, int err) { *static_cast<std::atomic<int>*>(arg) = err; }, result);
  }
  static int RefreshTickets() {
    // The callback stores 0 or an error number, so -1 can mark a refresh that is still running.
    std::atomic<int> result{-1};
    RefreshTickets(&result);
    while (result < 0) std::this_thread::yield();
    return result;
  }
  // The next call is made for this user.
  static void Become(uint32_t uid, RpcBinding* binding) { Become(TicketOf(uid), binding); }
  static void Become(const TicketAndKey& ticket, RpcBinding* binding) {
    // The ticket comes first and the close second, so that the next call has to authenticate and
    // does it with the new ticket.
    Use(ticket);
    RpcThr::CloseBinding(binding);
    RefreshTickets();  // there is no connection, so this only reads the ticket
  }
};

TEST_F(RpcSecureTest, NoTicketNoCall) {
  uint32_t uid;
  RpcBindingRequest request;
  IpAddr(INADDR_LOOPBACK).toIPAddress(request.add_ip());
  request.set_port(Port(kServer));
  request.set_srcport(1);  // the other tests have a binding of their own cluster
  // Use installs tickets for kCluster only, so this cluster has none, whatever other tests have
  // set before.
  request.set_clustername("green");
  request.set_issecure(true);
  EXPECT_EQ(ErrNoTicket, Call(RpcBinding::GetBindingTo(request), &uid));
}

TEST_F(RpcSecureTest, CallersAreKnownWhileKeysChange) {
  clk::TestTime time;
  UseTicketOf(4711);
  RpcBinding* const binding = Server();
  std::atomic<int> good{0}, bad{0};
  std::atomic<bool> stop{false};
  std::vector<std::thread> callers;
  for (int i = 0; i < 4; ++i) {
    callers.emplace_back([&] {
      // The lengths go 0, 1, 4, 13, 40, 121 and so on up to 100000, so empty, short and long data
      // are all under way while the keys change.
      for (size_t length = 0; !stop; length = length * 3 % 100000 + 1) {
        uint32_t uid = 0;
        const int err = Call(binding, &uid, length);
        ++(err == 0 && uid == 4711 ? good : bad);
      }
    });
  }
  const auto awaitCalls = [&](int count) {
    // Also ends at the first bad call, so that an error fails the test instead of leaving it
    // waiting for good calls that may not come.
    for (const int goal = good + count; good < goal && bad == 0;) std::this_thread::yield();
  };
  awaitCalls(100);
  for (int renewal = 0; renewal < 5; ++renewal) {
    // Advance takes milliseconds: this is one second more than the time after which a key is
    // renewed.
    time.Advance(RpcBinding::SessionKeyRenewalTimeSecs * 1000 + 1000);
    awaitCalls(100);
  }
  stop = true;
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(0, bad);
  // Proves that keys did change under the calls. Five renewals are due, and at least the number 4
  // is asked for.
  EXPECT_LT(3u, binding->keyNum_);
}

// The server tells its next key in answers, and learns from later calls that it was taken.
TEST_F(RpcSecureTest, ConnectionsOutliveTheirKey) {
  IpAddr ips[RpcBinding::MaxIps];
  if (RpcThr::GetLocalIpAddresses(ips, RpcBinding::MaxIps) < 2) GTEST_SKIP() << "needs addresses";
  clk::TestTime time;
  // Two addresses of one server, which takes both bindings for one.
  Wiretap tap(ips[0], Port(kServer));
  constexpr uint16_t kPort = 9;  // other tests have bindings with more addresses
  RpcBinding* const one = Between(kClient, kServer, kPort, 1);
  // Has the same srcport as the binding above, which is why the server takes both for one peer and
  // they share a session key.
  RpcBinding* const other = BindingTo(tap.port(), {ips[0]}, kClient, kPort);
  Become(4711, one);
  int err = 0;
  // Does nothing after the first error, so err keeps the cause and the remaining rounds are
  // skipped.
  const auto call = [&err](RpcBinding* binding) {
    uint32_t uid = 0;
    if (!err) err = Call(binding, &uid);
  };
  call(one);
  call(other);
  for (int renewal = 0; renewal < 3 && !err; ++renewal) {
    const std::string key = one->sessionKey_->key();
    EXPECT_EQ(key, other->sessionKey_->key());
    time.Advance(RpcBinding::SessionKeyRenewalTimeSecs * 1000 + 1000);
    // One call in the first round, two in the second, three in the third, so the other binding
    // falls behind by a different number of answers each time.
    for (int calls = 0; calls <= renewal; ++calls) call(one);
    one->conn(0)->sentRequest_ = false;  // as on a connection that wasn't used yet
    // The binding that stayed behind must still be understood with the old key, and afterwards
    // both must work with the new one.
    for (RpcBinding* const binding : {one, other, one, other}) call(binding);
    EXPECT_TRUE(err || key != one->sessionKey_->key());
  }
  EXPECT_EQ(0, err);
  // Closed before Recorded is called, which waits for the end of the tapped connection.
  for (RpcBinding* const binding : {one, other}) RpcThr::CloseBinding(binding);
  tap.Recorded();
}

// The client has made the next key, but the server hasn't taken it yet when another binding comes.
TEST_F(RpcSecureTest, ConnectionsJoinARenewal) {
  IpAddr ips[RpcBinding::MaxIps];
  if (RpcThr::GetLocalIpAddresses(ips, RpcBinding::MaxIps) < 2) GTEST_SKIP() << "needs addresses";
  clk::TestTime time;
  Wiretap tap(ips[0], Port(kClient));
  // Here kServer calls kClient, the reverse of the test above, and back is the way from kClient to
  // kServer.
  RpcBinding* const one = Between(kServer, kClient, Port(kServer), 1);
  RpcBinding* const other = BindingTo(tap.port(), {ips[0]}, kServer);
  RpcBinding* const back = Between(kClient, kServer, Port(kClient), 1);
  RpcThr::CloseBinding(back);
  Become(4711, one);
  uint32_t uid;
  EXPECT_EQ(0, Call(one, &uid));
  time.Advance(RpcBinding::SessionKeyRenewalTimeSecs * 1000 + 1000);
  // The first call starts the renewal. The others come over further bindings, before and after the
  // server has had a chance to take the key.
  for (RpcBinding* const binding : {one, other, back, other}) EXPECT_EQ(0, Call(binding, &uid));
  // One renewal must serve all three bindings, instead of each making a key of its own.
  EXPECT_EQ(1u, one->keyNum_);
  for (RpcBinding* const binding : {one, other, back}) RpcThr::CloseBinding(binding);
  tap.Recorded();
}

TEST_F(RpcSecureTest, NewTicketsReachTheServer) {
  RpcBinding* const binding = Server();
  const auto caller = [binding] {
    uint32_t uid = 0;
    EXPECT_EQ(0, Call(binding, &uid));
    return uid;
  };
  Become(1, binding);
  EXPECT_EQ(1u, caller());
  // A new ticket for the same user is taken on the open connection, so the refresh succeeds and
  // the caller stays known.
  UseTicketOf(1);
  EXPECT_EQ(0, RefreshTickets());
  EXPECT_EQ(1u, caller());

  // Another user has to authenticate, so the server ends the connections.
  UseTicketOf(2);
  EXPECT_EQ(EINVAL, RefreshTickets());
  while (binding->isConnected()) std::this_thread::yield();
  // The refused ticket is still the one in use, so the new connection authenticates with it as
  // user 2.
  EXPECT_EQ(2u, caller());
}

// Not every server ends the connection itself.
TEST_F(RpcSecureTest, ARefusedTicketEndsTheConnection) {
  RpcBinding* const binding = Server();
  const uint32_t user = 4712;
  uint32_t uid = 0;
  Become(user, binding);
  EXPECT_EQ(0, Call(binding, &uid));
  Use(TicketOf(user, true));
  Security& security = *Security::GetSecurityInstance();
  // In milliseconds, and 1000 seconds ahead, so it lies after the moment at which the ticket above
  // was made.
  const auto time = static_cast<uint64_t>(clk::WallSec()) * 1000 + 1'000'000;
  security.UpdateBlacklistedAe(&user, &time, 1, false);
  EXPECT_EQ(EINVAL, RefreshTickets());
  // Checked without waiting: by the time the refresh reports the error, the client must have ended
  // the connection itself.
  EXPECT_FALSE(binding->isConnected());
  // With the entry gone the same ticket is good again, so the next call can connect as this user.
  security.RemoveBlacklistedAe(&user, 1);
  EXPECT_EQ(0, Call(binding, &uid));
  EXPECT_EQ(user, uid);

  // Nor does a user who is shut out go on with a ticket that was accepted.
  RpcBinding::BlacklistUsersAndCloseConnections(&user, &time, 1, false, kServer);
  // The server closes its end, and the client learns of it only later, so this has to wait.
  EXPECT_TRUE(test::Eventually([&] { return !binding->isConnected(); }));
  // The blacklist is shared by the whole process and would shut this user out of later tests.
  security.RemoveBlacklistedAe(&user, 1);
}

// Callers claim their addresses, and tickets aren't secret.
TEST_F(RpcSecureTest, TicketsHoldOnlyAtTheirAddresses) {
  IpAddr claimed;
  const bool claims = RpcThr::GetLocalIpAddresses(&claimed, 1) > 0;  // hosts may have only loopback
  // Linux lets a program bind to the whole loopback range without setup, so own works on any host.
  // The other address stands for a different host.
  const IpAddr own(0x7f010001), other(0x0a090909);
  uint32_t uid = 0;
  Use(TicketOf(4711, false, {own}));
  // The tap connects from own, so that is the address the server sees, whatever the client claims
  // in its messages.
  Wiretap tap(own, Port(kOther));
  RpcBinding* const binding = BindingTo(tap.port(), {own});
  EXPECT_EQ(0, Call(binding, &uid));
  const auto refresh = [binding](std::vector<IpAddr> ips) {
    RefreshTicketReq request;
    RefreshTicketResp reply;
    request.set_encryptedticket(TicketOf(4711, false, std::move(ips)).encryptedticket());
    EXPECT_EQ(0, RpcThr::SendRequest(binding, {.program = SecureServerProgramId,
                                               .procedure = RefreshTicketProc,
                                               .request = {.msg = &request},
                                               .reply = &reply}));
    return reply.status();
  };
  if (claims) {
    // The client does claim this address, but its connection comes from another one, so the ticket
    // must be refused.
    EXPECT_EQ(EINVAL, refresh({claimed}));
  }
  // One fitting address in the list is enough, and a ticket without a list holds everywhere.
  EXPECT_EQ(0, refresh({other, own}));
  EXPECT_EQ(0, refresh({}));
  RpcThr::CloseBinding(binding);
  tap.Recorded();

  RpcBinding* const server = Server();
  Become(TicketOf(4711, false, {other}), server);
  EXPECT_EQ(ErrInvalidTicket, Call(server, &uid));
  // Leaves a usable ticket and a closed connection to later tests, which may get the same binding.
  Become(4711, server);
}

TEST_F(RpcSecureTest, NewTicketsWhileTheOldOneAuthenticates) {
  RpcBinding* const binding = Between(kClient, kOther, Port(kClient), 1);
  Become(4711, binding);
  std::atomic<bool> hold{true};
  // Both work items can be queued at the same time, so each needs its own work area.
  GlobalDispatchWA holdWA, releaseWA;
  const auto wait = [](void* hold, int) {
    while (*static_cast<std::atomic<bool>*>(hold)) std::this_thread::yield();
  };
  const auto release = [](void* hold, int) { *static_cast<std::atomic<bool>*>(hold) = false; };
  // Occupies the server's queue before the call starts, so the authentication can't be answered
  // and both refreshes meet it halfway.
  GlobalDispatch::ExecuteAt(GlobalDispatch::ServerQid(kOther), wait, &hold, 0, &holdWA);
  uint32_t uid = 0;
  std::thread caller([&] { EXPECT_EQ(0, Call(binding, &uid)); });
  while (binding->connectState_ != ConnectState::Authenticating) std::this_thread::yield();

  std::atomic<int> refreshed[2] = {-1, -1};
  for (std::atomic<int>& result : refreshed) {
    UseTicketOf(4711);
    RefreshTickets(&result);
  }
  // Queued on the client's side instead of clearing the flag here, so that work which the
  // refreshes have put there before gets its turn first.
  GlobalDispatch::ExecuteAt(GlobalDispatch::ServerQid(kClient), release, &hold, 0, &releaseWA);
  caller.join();
  EXPECT_EQ(4711u, uid);
  for (const std::atomic<int>& result : refreshed) {
    while (result < 0) std::this_thread::yield();
    EXPECT_EQ(0, result);
  }
}

// Peers are found by the addresses that they claim to have, and anyone can claim a server's.
TEST_F(RpcSecureTest, UsersAreNotTakenForServers) {
  RpcBinding* const server = Server();
  if (server->conn(0)->ip_.isLoopBack()) GTEST_SKIP() << "needs an address that others can reach";
  uint32_t uid = 0;
  // The process's own user, so this connection has more rights than the user's below.
  Become(getuid(), server);
  ASSERT_EQ(0, Call(server, &uid));

  UseTicketOf(4711);
  // Claims the port of kServer, so by address this caller looks like the server to which kClient
  // is already connected.
  RpcBinding* const user = Between(kOther, kClient, Port(kServer), 1);
  EXPECT_EQ(0, Call(user, &uid));
  EXPECT_EQ(4711u, uid);
  EXPECT_NE(user->sessionKey_->key(), server->sessionKey_->key());
  // Many calls, so that a connection of the user would be picked at some point if it had been
  // added to the server's binding.
  for (int i = 0; i < 20; ++i) EXPECT_EQ(0, Call(server, &uid));
  RpcThr::CloseBinding(user);
}

// Not even before this process has connected to the server. The user doesn't get the server's
// rights from the binding, either.
TEST_F(RpcSecureTest, UsersDoNotTakeAServersPlace) {
  IpAddr ip;
  if (RpcThr::GetLocalIpAddresses(&ip, 1) == 0) GTEST_SKIP() << "needs an outside address";
  // The binding that kClient would use to call a server at this port. Unlike BindingTo it asks for
  // the cluster key.
  const auto bindingOfClient = [](uint16_t port) {
    RpcBindingRequest request;
    IpAddr ip;
    RpcThr::GetLocalIpAddresses(&ip, 1);
    ip.toIPAddress(request.add_ip());
    request.set_port(port);
    request.set_serverid(kClient);
    request.set_clustername(kCluster);
    request.set_issecure(true);
    request.set_keytype(ClusterKey);
    return RpcBinding::GetBindingTo(request);
  };
  // A socket here means that the user's connection was put into this binding, as nothing else
  // could have connected it.
  const auto joined = [](const RpcBinding* binding) {
    return binding->conn(0)->socket_ != nullptr;
  };
  // The binding to the server exists before the user comes in the first round, and is made
  // afterwards in the second. Neither order may mix the two.
  for (const bool userIsFirst : {false, true}) {
    SCOPED_TRACE(userIsFirst);
    // Nobody listens on these ports; each round uses another one.
    const uint16_t port = userIsFirst ? 7 : 9;
    RpcBinding* server = userIsFirst ? nullptr : bindingOfClient(port);
    UseTicketOf(4711);
    RpcBinding* const user = Between(kOther, kClient, port, 1);
    // Closed in case an earlier test has left it open, so that the call authenticates with the
    // ticket that was just set.
    RpcThr::CloseBinding(user);
    RefreshTickets();
    uint32_t uid = 0;
    EXPECT_EQ(0, Call(user, &uid));
    EXPECT_EQ(4711u, uid);
    if (!server) server = bindingOfClient(port);
    EXPECT_FALSE(joined(server));
    EXPECT_FALSE(server->allowImpersonation_);
    RpcThr::CloseBinding(user);
  }
}

// Somebody between the two changes what they say.
TEST_F(RpcSecureTest, ClearAndRepeatedFramesEndTheConnection) {
  UseTicketOf(4711);
  const IpAddr ip(INADDR_LOOPBACK);
  // The order matters: everything from kOwnCall on is sent back to the client, and what comes
  // before goes to the server.
  enum Forged {
    kSameCallAgain,
    kClearCall,
    kOwnCall,
    kClearAnswer,
    kNoSuchProcedure,
    kRefusedTicket
  };
  for (const Forged forged :
       {kSameCallAgain, kClearCall, kOwnCall, kClearAnswer, kNoSuchProcedure, kRefusedTicket}) {
    SCOPED_TRACE(forged);
    Wiretap tap(ip, Port(kOther));
    RpcBinding* const binding = BindingTo(tap.port(), {ip});
    // Marks the peer as a known server of the cluster, so that the test can also check that a
    // frame in clear text doesn't make the client drop the server's address.
    binding->flags_ = kRpcInternal;
    binding->peerId_ = RpcServer::Get(0, kOther)->hostId();
    uint32_t uid = 0;
    ASSERT_EQ(0, Call(binding, &uid));
    // What the next call and its answer say, and that another server has this address.
    RpcHeader header =
        forged == kNoSuchProcedure ? HeaderOf(ReservedProgramId, RejectUnknown, false)
        : forged == kRefusedTicket ? HeaderOf(ReservedProgramId, RejectAuthFailed, false)
                                   : HeaderOf(1400, 1, forged == kClearCall);
    // The values that the next genuine frame would have, so that a refusal can't be due to a wrong
    // epoch, sequence, call or connection.
    header.set_epoch(binding->epoch_);
    header.set_sequence(binding->conn(0)->sequence_ + 1);
    header.set_callid(binding->nextCallId_ + 1);
    header.set_connid(binding->conn(0)->myConnId_);
    if (forged == kClearAnswer) header.set_myid(4711);
    const Wiretap::Attack attack = [&](std::string* frame, bool* isAnswer) {
      // Two copies in one piece, so the server gets the second one right behind the first.
      if (forged == kSameCallAgain) *frame += *frame;
      if (forged != kSameCallAgain && forged != kOwnCall) *frame = ClearFrame(header);
      *isAnswer = forged >= kOwnCall;
    };
    tap.AttackNext(&attack);
    const int calls = WhoAmI::calls;
    const int err = Call(binding, &uid);
    EXPECT_TRUE(err == EFAULT || err == ECONNRESET) << err;
    // When the call is doubled, its first copy is genuine and may be executed, but not the second.
    // In the other cases no call may get through.
    EXPECT_GE(calls + (forged == kSameCallAgain), WhoAmI::calls);
    EXPECT_EQ(1, binding->numIps_) << "the address was forgotten";
    RpcThr::CloseBinding(binding);
    tap.Recorded();
  }
}

// Somebody on the way connects the caller to itself.
TEST_F(RpcSecureTest, CallsToOthersAreNotExecutedHere) {
  UseTicketOf(4711);
  const IpAddr ip(INADDR_LOOPBACK);
  // The tap leads to kClient, which also owns the binding, so the client's own frames arrive at
  // its own server.
  Wiretap tap(ip, Port(kClient));
  RpcBinding* const binding = BindingTo(tap.port(), {ip});
  uint32_t uid = 0;
  const int calls = WhoAmI::calls;
  EXPECT_EQ(ECONNRESET, Call(binding, &uid));
  EXPECT_EQ(calls, WhoAmI::calls);
  RpcThr::CloseBinding(binding);
  tap.Recorded();
}

// The same after the connection on which they were sent, while the peer keeps the session key.
TEST_F(RpcSecureTest, CallsOfEarlierConnectionsAreNotExecutedHere) {
  IpAddr ip;
  if (RpcThr::GetLocalIpAddresses(&ip, 1) == 0) GTEST_SKIP() << "needs an outside address";
  uint32_t uid = 0;
  // Stays open throughout, so the server keeps the session key while the tapped connections come
  // and go.
  RpcBinding* const lasting = Between(kClient, kOther, Port(kClient), 1);
  Become(4711, lasting);
  ASSERT_EQ(0, Call(lasting, &uid));

  Wiretap first(ip, Port(kOther)), second(ip, Port(kOther));
  std::string call;
  // Leaves the frame as it is, so the first call succeeds and its bytes are kept for the second
  // connection.
  const Wiretap::Attack copy = [&](std::string* frame, bool*) { call = *frame; };
  const Wiretap::Attack sendBack = [&](std::string* frame, bool* isAnswer) {
    *frame = call;
    *isAnswer = true;
  };
  for (Wiretap* const tap : {&first, &second}) {
    RpcBinding* const binding = BindingTo(tap->port(), {ip});
    // Connects and authenticates before the Attack is set, so that it gets the call below and no
    // frame of the handshake.
    ASSERT_EQ(0, Call(binding, &uid));
    const int calls = WhoAmI::calls;
    tap->AttackNext(tap == &first ? &copy : &sendBack);
    CredentialsMsg request, reply;
    // Has a time limit, unlike Call, so a frame that is silently dropped can't make the test hang.
    const RpcCall again = {.program = 1400,
                           .procedure = 1,
                           .request = {.msg = &request},
                           .reply = &reply,
                           .timeoutMs = 2000};
    EXPECT_EQ(tap == &first ? 0 : EFAULT, RpcThr::SendRequest(binding, again));
    // The first call counts once. The copy that is sent back on the second connection must not
    // count at all.
    EXPECT_EQ(calls + (tap == &first), WhoAmI::calls);
    RpcThr::CloseBinding(binding);
    tap->Recorded();
  }
  RpcThr::CloseBinding(lasting);
}

// One of a client's two connections has ended; the other one still uses the session key.
TEST_F(RpcSecureTest, RecordedConnectionsAreNotServedAgain) {
  IpAddr ips[RpcBinding::MaxIps];
  if (RpcThr::GetLocalIpAddresses(ips, RpcBinding::MaxIps) < 2) GTEST_SKIP() << "needs addresses";
  uint32_t uid = 0;
  RpcBinding* const lasting = Between(kClient, kOther, Port(kClient), 1);
  Become(4711, lasting);
  ASSERT_EQ(0, Call(lasting, &uid));

  Wiretap tap(ips[0], Port(kOther));
  RpcBinding* const ended = BindingTo(tap.port(), {ips[0]});
  ASSERT_EQ(0, Call(ended, &uid));
  RpcThr::CloseBinding(ended);
  const std::string recorded = tap.Recorded();
  // Shows that the session outlived the closed connection; otherwise the recording would be
  // refused for lack of a key.
  ASSERT_EQ(0, Call(lasting, &uid));

  const int calls = WhoAmI::calls;
  // From the tap's address again, so the repeated connection doesn't differ from the recorded one
  // by where it comes from.
  const int sock = tap.ConnectToServer();
  ASSERT_EQ(static_cast<ssize_t>(recorded.size()),
            send(sock, recorded.data(), recorded.size(), MSG_NOSIGNAL));
  // Tells the server that no more will come. Reading until it closes makes sure that it has dealt
  // with the whole recording before the calls are counted.
  shutdown(sock, SHUT_WR);
  char bytes[4096];
  while (recv(sock, bytes, sizeof(bytes), 0) > 0) {
  }
  close(sock);
  EXPECT_EQ(calls, WhoAmI::calls);
  EXPECT_EQ(0, Call(lasting, &uid));
  RpcThr::CloseBinding(lasting);
}

// Strangers have copied the first frame of one of a user's connections. So they claim his address,
// port and process, and send his ticket, but have none of his keys.
class RpcReplayTest : public RpcSecureTest {
 protected:
  // Connects the user first, so that his session lasts. Then a second connection goes through the
  // tap, and its first frame is cut out of the recording for Join.
  void SetUp() override {
    IpAddr ip;
    if (RpcThr::GetLocalIpAddresses(&ip, 1) == 0) GTEST_SKIP() << "needs an outside address";
    user_ = Between(kClient, kOther, Port(kClient), 1);
    Become(4711, user_);
    tap_ = std::make_unique<Wiretap>(ip, Port(kOther));
    RpcBinding* const former = BindingTo(tap_->port(), {ip});
    uint32_t uid = 0;
    ASSERT_EQ(0, Call(former, &uid));
    // Has to be read while the connection exists.
    formerId_ = former->conn(0)->myConnId_;
    RpcThr::CloseBinding(former);
    first_ = tap_->Recorded();
    size_t length = 0;
    // The first four bytes hold the length of the rest, highest byte first. With 0, 0, 1, 44 that
    // is 300, and 304 bytes are kept.
    for (int i = 0; i < 4; ++i) length = length << 8 | static_cast<uint8_t>(first_[i]);
    first_.resize(4 + length);
    // Makes the user's lasting connection the last caller, so WhoAmI::caller leads back to him.
    ASSERT_EQ(0, Call(user_, &uid));
  }
  void TearDown() override {
    for (const int stranger : strangers_) close(stranger);
    // Still null if SetUp has skipped the test, since TearDown runs then as well.
    if (user_) RpcThr::CloseBinding(user_);
  }
  // Joins the user's connections.
  int Join() {
    // Stored before anything can fail, so that TearDown closes it. Tests that close one themselves
    // take it out first.
    strangers_.push_back(tap_->ConnectToServer());
    Send(strangers_.back(), first_);
    char bytes[4096];
    // The server answers the copied frame, so the stranger has really got as far as the real user
    // did.
    EXPECT_LT(0, recv(strangers_.back(), bytes, sizeof(bytes), 0)) << "taken for somebody else";
    return strangers_.back();
  }
  static void Send(int sock, const std::string& bytes) {
    EXPECT_EQ(static_cast<ssize_t>(bytes.size()),
              send(sock, bytes.data(), bytes.size(), MSG_NOSIGNAL));
  }
  // The connection is reset before the server looks at the frames.
  static void SendAndReset(int sock, const std::string& frames) {
    // 1 means that the server is held, 2 that it may go on, and 3 that it has left the function.
    std::atomic<int> step{0};
    GlobalDispatchWA wa;
    const auto wait = [](void* arg, int) {
      auto& step = *static_cast<std::atomic<int>*>(arg);
      step = 1;
      while (step == 1) std::this_thread::yield();
      step = 3;
    };
    // Keeps kOther's queue busy, so the frames and the reset have both arrived when the server
    // gets to look at them.
    GlobalDispatch::ExecuteAt(GlobalDispatch::ServerQid(kOther), wait, &step, 0, &wa);
    while (step != 1) std::this_thread::yield();
    Send(sock, frames);
    // With a linger time of 0, close resets the connection instead of ending it in order.
    const linger now = {.l_onoff = 1, .l_linger = 0};
    setsockopt(sock, SOL_SOCKET, SO_LINGER, &now, sizeof(now));
    close(sock);
    // Waiting for 3 afterwards keeps step and the work area alive until the server no longer uses
    // them.
    step = 2;
    while (step != 3) std::this_thread::yield();
  }
  // The number of groups shows which ticket the peer has answered for: one for a plain
  // TicketOf(4711), and one more for each extra group.
  int Groups(RpcBinding* binding) {
    CredentialsMsg request, reply;
    EXPECT_EQ(0, RpcThr::SendRequest(binding, {.program = 1400,
                                               .procedure = 1,
                                               .request = {.msg = &request},
                                               .reply = &reply,
                                               .timeoutMs = 10000}));
    return reply.gids_size();
  }

  RpcBinding* user_ = nullptr;
  std::unique_ptr<Wiretap> tap_;
  std::string first_;
  uint32_t formerId_ = 0;
  std::vector<int> strangers_;
};

TEST_F(RpcReplayTest, StrangersDoNotEndOthersConnections) {
  const std::string refusal = ClearFrame(HeaderOf(ReservedProgramId, RejectAuthFailed, false));
  const uint32_t epoch = user_->epoch_;
  uint32_t uid = 0;
  for (int i = 0; i < 20; ++i) {
    const int stranger = Join();
    // Of three strangers, one just joins, one refuses in clear text, and one sends a ticket that
    // can't be opened and resets. None may cost the user his connection.
    if (i % 3 == 1) Send(stranger, refusal);
    if (i % 3 == 2) {
      // SendAndReset closes the socket, and TearDown mustn't close the same number again.
      strangers_.pop_back();
      SendAndReset(stranger, BadTicket());
    }
    EXPECT_EQ(0, Call(user_, &uid));
  }
  // Checked too, because the calls alone could also succeed after a new connection.
  EXPECT_EQ(epoch, user_->epoch_);
}

TEST_F(RpcReplayTest, ServersCallTheUserAndNoStranger) {
  RpcBinding* const caller = WhoAmI::caller;
  for (int i = 0; i < 10; ++i) Join();
  // Twice as many calls as strangers, so one that was picked in turn would be noticed. Stops at
  // the first failure, as each call may take ten seconds.
  for (int i = 0; i < 20 && !HasFailure(); ++i) Groups(caller);
}

// They know a ticket of the user with its key, but it holds at another host only.
TEST_F(RpcReplayTest, TicketsOfOtherHostsGiveNoSession) {
  // The ticket is genuine and its key is known here, so only the address can be the reason to
  // refuse it.
  const TicketAndKey other = TicketOf(4711, false, {IpAddr(0x0a090909)});
  AuthenticationReq request;
  request.set_challenge(1);
  std::string frames;
  for (uint64_t i = 0; i < 20; ++i) {
    // The sequence numbers rise from 1000 to 1019, so no frame is a repetition of the one before.
    RpcHeader header = HeaderOf(SecureServerProgramId, ChallengeResponseProc, true, 1000 + i);
    header.set_connid(formerId_);
    frames += Frame({.sealed = true}, other.encryptedticket(),
                    Seal(other.userkey(), header.SerializeAsString()),
                    Seal(other.userkey(), request.SerializeAsString()));
  }
  const int spy = Join(), stranger = Join();
  strangers_.pop_back();
  SendAndReset(stranger, frames);
  // The user still has his session and his single group after the frames were refused.
  EXPECT_EQ(1, Groups(user_));
  char byte;
  // Doesn't wait: -1 says that nothing has come, while a reply would give 1.
  EXPECT_EQ(-1, recv(spy, &byte, 1, MSG_DONTWAIT)) << "he got an answer";
}

// The user may answer a server's call on a connection on which he has only authenticated. But his
// answers can be copied, too.
TEST_F(RpcReplayTest, CopiedAnswersProveNothing) {
  const IpAddr ip = user_->conn(0)->ip_;
  RpcThr::CloseBinding(user_);
  Wiretap tap(ip, Port(kOther));
  RpcBinding* const user = BindingTo(tap.port(), {ip});
  Groups(user);
  std::string answer;
  std::atomic<bool> copied{false};
  // Takes the user's answer off his connection, so the server gets it only from a stranger.
  // Swapping leaves the frame empty, and the tap then sends nothing in its place.
  const Wiretap::Attack move = [&](std::string* frame, bool*) {
    answer.swap(*frame);
    Send(Join(), answer);
    // Set last. The Attack runs in the tap's thread and changes strangers_, so the test must not
    // call Join before this.
    copied = true;
  };
  tap.AttackNext(&move);
  Groups(WhoAmI::caller);
  while (!copied) std::this_thread::yield();
  for (int i = 0; i < 5; ++i) Send(Join(), answer);
  // Calls go both ways, since a stranger's connection that was accepted by mistake could harm
  // either direction.
  for (int i = 0; i < 20 && !HasFailure(); ++i) {
    Groups(WhoAmI::caller);
    Groups(user);
  }
  RpcThr::CloseBinding(user);
  tap.Recorded();
}

// The user has the answer to his authentication, but hasn't used the key yet.
TEST_F(RpcReplayTest, StrangersDoNotDisturbAuthentication) {
  const IpAddr ip = user_->conn(0)->ip_;
  for (const int strangers : {1, 20}) {
    SCOPED_TRACE(strangers);
    // The session would otherwise live on through this connection, and the test is about one that
    // depends on a single new connection.
    RpcThr::CloseBinding(user_);
    Wiretap tap(ip, Port(kOther));
    RpcBinding* const user = BindingTo(tap.port(), {ip});
    // The tap holds the user's frame until this returns, so the strangers come and go before the
    // server sees the key used.
    const Wiretap::Attack come = [&](std::string*, bool*) {
      for (int i = 0; i < strangers; ++i) Join();
      const int last = strangers_.back();
      strangers_.pop_back();
      SendAndReset(last, BadTicket());
      usleep(10000);  // until the server has noticed
    };
    // Lets the first frame pass, which starts the authentication, and sets the next Attack for the
    // second one.
    const Wiretap::Attack wait = [&](std::string*, bool*) { tap.AttackNext(&come); };
    tap.AttackNext(&wait);
    uint32_t uid = 0;
    EXPECT_EQ(0, Call(user, &uid));
    RpcThr::CloseBinding(user);
    tap.Recorded();
  }
}

TEST_F(RpcReplayTest, StrangersGetNothingWhenTheUserHasGone) {
  const int calls = WhoAmI::calls;
  // Set before the call, so that the server still owes the user an answer when his connection
  // ends.
  WhoAmI::isBusy = true;
  std::thread caller([this] {
    uint32_t uid = 0;
    EXPECT_EQ(ECONNRESET, Call(user_, &uid));
  });
  while (WhoAmI::calls == calls) std::this_thread::yield();
  // Joins while the call is held, so that the stranger's connection is the only one left after the
  // user's has closed.
  const int stranger = Join();
  RpcThr::CloseBinding(user_);
  caller.join();
  usleep(10000);  // until the server has noticed
  // Released only after the user has gone, so the answer has nowhere to go but to the stranger.
  WhoAmI::isBusy = false;
  CredentialsMsg request, reply;
  // The server must rather let its call time out than send it to the stranger.
  EXPECT_EQ(ETIMEDOUT, RpcThr::SendRequest(WhoAmI::caller, {.program = 1400,
                                                            .procedure = 1,
                                                            .request = {.msg = &request},
                                                            .reply = &reply,
                                                            .timeoutMs = 200}));
  char byte;
  EXPECT_EQ(-1, recv(stranger, &byte, 1, MSG_DONTWAIT));
}

TEST_F(RpcReplayTest, StrangersLeaveDescriptors) {
  const struct {
    size_t strangers;  // both ends belong to this process
    size_t atOnce;     // so many of them come together, and show their tickets only then
  } cases[] = {{250, 1}, {190, 30}};
  for (const auto& c : cases) {
    // 250 strangers with both ends here would need 500 descriptors, so the server has to close
    // some to take the later ones. The 190 of the second case need 380, close to the limit.
    const test::FewDescriptors few(400);
    std::vector<std::unique_ptr<test::RawClient>> strangers;
    size_t answers = 0;
    for (size_t shown = 0; shown < c.strangers;) {
      strangers.push_back(std::make_unique<test::RawClient>(Port(kOther)));
      usleep(100);  // until the server has accepted it
      // With 190 and 30, strangers 161 to 189 only connect. When number 190 comes, all thirty show
      // their tickets. With 250 and 1 nobody is held back.
      if (strangers.size() > c.strangers - c.atOnce && strangers.size() < c.strangers) continue;
      for (; shown < strangers.size(); ++shown) {
        char byte;
        // Counts a stranger only if he could write and also got an answer, so one that was closed
        // too early is noticed.
        answers += strangers[shown]->Write(first_) && strangers[shown]->Read(&byte, 1);
      }
    }
    EXPECT_EQ(c.strangers, answers) << "the others found no place";
  }
  uint32_t uid = 0;
  EXPECT_EQ(0, Call(user_, &uid));
}

// A flood of connections comes while the user has the answer to his authentication, and hasn't used
// the key yet.
TEST_F(RpcReplayTest, NewcomersDoNotEndAuthentications) {
  const IpAddr ip = user_->conn(0)->ip_;
  RpcThr::CloseBinding(user_);
  Wiretap tap(ip, Port(kOther));
  RpcBinding* const user = BindingTo(tap.port(), {ip});
  std::optional<test::FewDescriptors> few;
  std::vector<std::unique_ptr<test::RawClient>> newcomers;
  const Wiretap::Attack come = [&](std::string*, bool*) {
    // The limit starts here and not earlier, so the user's own connection already has its
    // descriptors.
    few.emplace(400);
    for (int i = 0; i < 250; ++i) {  // both ends belong to this process
      newcomers.push_back(std::make_unique<test::RawClient>(Port(kOther)));
      // Half of them send a ticket that can't be opened, and the others stay silent.
      if (i % 2) newcomers.back()->Write(BadTicket());
      usleep(100);
    }
  };
  const Wiretap::Attack wait = [&](std::string*, bool*) { tap.AttackNext(&come); };
  tap.AttackNext(&wait);
  uint32_t uid = 0;
  EXPECT_EQ(0, Call(user, &uid));
  // The newcomers give back their descriptors before the limit is lifted.
  newcomers.clear();
  few.reset();
  RpcThr::CloseBinding(user);
  tap.Recorded();
}

TEST_F(RpcReplayTest, RightsBelongToTheTicketThatWasShown) {
  // This ticket has two groups, 100 and 4711, but the frame that Join repeats carries the earlier
  // one with a single group.
  Become(TicketOf(4711, false, {}, {100}), user_);
  EXPECT_EQ(2, Groups(user_));
  Join();
  EXPECT_EQ(2, Groups(user_));

  // The user has another ticket, which is good for less.
  Use(TicketOf(4711));
  Wiretap tap(user_->conn(0)->ip_, Port(kOther));
  RpcBinding* const weak = BindingTo(tap.port(), {user_->conn(0)->ip_});
  // Same user and same server, but each connection has the rights of its own ticket: one group
  // here, two on the other.
  EXPECT_EQ(1, Groups(weak));
  EXPECT_EQ(2, Groups(user_));
  RefreshTicketReq request;
  RefreshTicketResp reply;
  // Three groups this time. The refresh goes over user_, so only that binding may gain by it.
  request.set_encryptedticket(TicketOf(4711, false, {}, {100, 101}).encryptedticket());
  EXPECT_EQ(0, RpcThr::SendRequest(user_, {.program = SecureServerProgramId,
                                           .procedure = RefreshTicketProc,
                                           .request = {.msg = &request},
                                           .reply = &reply}));
  EXPECT_EQ(0, reply.status());
  EXPECT_EQ(3, Groups(user_));
  EXPECT_EQ(1, Groups(weak));
  RpcThr::CloseBinding(weak);
  tap.Recorded();
}

// Its clock may be ahead, say.
TEST_F(RpcSecureTest, PeerThatCannotOpenOurTicketIsCalledBack) {
  UseTicketOf(getuid());
  const IpAddr ip(INADDR_LOOPBACK);
  Wiretap tap(ip, Port(kOther));
  RpcBinding* const peer = BindingTo(tap.port(), {ip});
  uint32_t uid = 0;
  // Makes WhoAmI::caller the binding by which kOther can call back.
  ASSERT_EQ(0, Call(peer, &uid));
  // The client's next frame is its part of the server's call back, and the server gets this
  // refusal in its place.
  const Wiretap::Attack refuse = [](std::string* answer, bool*) {
    *answer = ClearFrame(HeaderOf(ReservedProgramId, RejectAuthFailed, false));
  };
  tap.AttackNext(&refuse);
  EXPECT_EQ(ErrInvalidTicket, Call(WhoAmI::caller, &uid));
  RpcThr::CloseBinding(peer);
  tap.Recorded();

  // Its call doesn't take the connection on which it has authenticated, if there is another one.
  RpcBinding* const ours = Between(kServer, kOther, Port(kServer), 2);
  RpcBinding* const theirs = Between(kOther, kServer, Port(kOther), 2);
  if (ours->numIps_ < 2) GTEST_SKIP() << "needs addresses";
  // Good only at another host. The binding reads it, and a good ticket is set right after, so only
  // this binding has one that its peer can't accept.
  Use(TicketOf(getuid(), false, {IpAddr(0x0a090909)}));
  ours->RenewTicket();
  UseTicketOf(getuid());
  const int calls = WhoAmI::calls;
  // Holds the other server's call on one connection, so the call below must find its way while
  // that one is busy.
  WhoAmI::isBusy = true;
  std::thread caller([theirs] {
    uint32_t uid = 0;
    EXPECT_EQ(0, Call(theirs, &uid));
  });
  while (WhoAmI::calls == calls) std::this_thread::yield();
  RpcTraceRequest request;
  RpcTraceResponse reply;
  // Goes to the administration program, which doesn't wait for isBusy, so it can be answered while
  // the other call is held.
  EXPECT_EQ(0, RpcThr::SendRequest(ours, {.program = RpcAdminServerProgramId,
                                          .procedure = TraceLevelProc,
                                          .request = {.msg = &request},
                                          .reply = &reply,
                                          .timeoutMs = 10000}));
  WhoAmI::isBusy = false;
  caller.join();
  for (RpcBinding* const binding : {ours, theirs}) RpcThr::CloseBinding(binding);
  // Takes up the good ticket, so that later tests don't get a binding with the refused one.
  ours->RenewTicket();
}

TEST_F(RpcSecureTest, ServersConnectToEachOtherAtOnce) {
  UseTicketOf(getuid());
  RpcBinding* const bindings[] = {Between(kServer, kOther, Port(kServer), 1),
                                  Between(kOther, kServer, Port(kOther), 1)};
  constexpr int kRounds = 100;
  std::atomic<int> resets{0};
  // Each round starts without a connection and lets both sides call at the same moment, so that
  // their connections cross.
  for (int round = 0; round < kRounds; ++round) {
    std::vector<std::thread> callers;
    for (RpcBinding* const binding : bindings) {
      callers.emplace_back([binding, &resets] {
        uint32_t uid = 0;
        // A reset is tried again, since closing the last round may still reach this one. The
        // common limit keeps the loop from running forever.
        int err;
        while ((err = Call(binding, &uid)) == ECONNRESET && resets < kRounds) ++resets;
        EXPECT_EQ(0, err);
        EXPECT_EQ(getuid(), uid);
      });
    }
    for (std::thread& caller : callers) caller.join();
    for (RpcBinding* const binding : bindings) RpcThr::CloseBinding(binding);
  }
  // Out of 200 calls, at most two may have needed another try.
  EXPECT_GE(2, resets);  // a connection's end hardly ever breaks one of the next round
}

TEST_F(RpcSecureTest, ServerThatConnectedAndSaidNothingCanBeCalled) {
  UseTicketOf(getuid());
  RpcBinding* const ours = Between(kServer, kOther, Port(kServer), 1);
  RpcBinding* const theirs = Between(kOther, kServer, Port(kOther), 1);
  RefreshTicketReq tooLarge;
  // The field's tag and length come on top of these bytes, so the message is larger than the limit
  // and can't be sent.
  tooLarge.set_encryptedticket(std::string(MaxMsgLenExtended, 'x'));
  EXPECT_EQ(E2BIG, RpcThr::SendRequest(
                       theirs, {.program = 1400, .procedure = 1, .request = {.msg = &tooLarge}}));
  CredentialsMsg request, reply;
  // Must get through although the peer has never used its connection for a call. The time limit
  // turns a hang into a failure.
  EXPECT_EQ(0, RpcThr::SendRequest(ours, {.program = 1400,
                                          .procedure = 1,
                                          .request = {.msg = &request},
                                          .reply = &reply,
                                          .timeoutMs = 10000}));
  for (RpcBinding* const binding : {ours, theirs}) RpcThr::CloseBinding(binding);
}

// Made from the ticket that this host got as a server of the cluster.
TEST_F(RpcSecureTest, ServicesOfThisHostTakeTheUtilityTicket) {
  const uint16_t port = Port(kServer);
  const std::string home = test::MakeHome();
  // Set before the ticket is encoded for the file and read back from it, since both need the same
  // key.
  setenv("VEXA_KEYFILE_KEY", "000102030405060708090a0b0c0d0e0f", 1);
  int err = 0;
  // The new home has no ticket file yet, so there is no binding and the reason is reported in err.
  EXPECT_EQ(GetLocalServiceBinding(kCluster, port, &err), nullptr);
  EXPECT_EQ(err, ErrNoTicket);

  Key zuveKey;
  Security::GenerateRandomKey(&zuveKey);
  Security::TicketRequest request;
  // A user that no other test has, so the answer proves that the ticket from the file was used.
  request.uid = 88;
  request.gids = {88};
  request.expiryTime = Security::MAX_EXPIRY_TIME;
  TicketAndKey ticket;
  std::string text;
  Security& security = *Security::GetSecurityInstance();
  ASSERT_EQ(0, security.GenerateTicketAndKeyUsingServerKey(ZuveKey, zuveKey, request, &ticket));
  ASSERT_EQ(0, Security::EncodeDataForWritingToKeyFile(ticket.SerializeAsString(), &text));
  // The stream is a temporary, so the file is complete and closed at the end of this statement,
  // before anyone reads it.
  std::ofstream(home + "/conf/vexaserverticket") << kCluster << " " << text << "\n";
  std::ofstream(home + "/conf/vexa-clusters.conf") << kCluster << " secure=true 127.0.0.1:7222\n";
  RpcBinding* const service = GetLocalServiceBinding(kCluster, port, &err);
  ASSERT_NE(service, nullptr) << err;
  uint32_t uid = 0;
  EXPECT_EQ(0, Call(service, &uid));
  EXPECT_EQ(88u, uid);
  RpcThr::CloseBinding(service);
}

TEST_F(RpcSecureTest, OnlyItsOwnerCanStopAProcess) {
  // The child starts the program anew and runs this test up to the statement. A plain fork would
  // have only one thread, and so no servers that could answer.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  RpcBinding* const binding = Server();
  const std::string name = RpcServer::GetProcessName();
  // Returns what the server says about the request. The call itself has to succeed even if
  // stopping is refused.
  const auto stop = [binding](uint32_t uid, const std::string& service) {
    Become(uid, binding);
    RpcShutdownRequest request;
    request.set_servicename(service);
    RpcShutdownResponse reply;
    EXPECT_EQ(0, RpcThr::SendRequest(binding, {.program = RpcAdminServerProgramId,
                                               .procedure = RpcShutdownProc,
                                               .request = {.msg = &request},
                                               .reply = &reply}));
    return reply.status();
  };
  // A stopped process ends with status 0.
  EXPECT_EXIT(_exit(stop(4711, name)), testing::ExitedWithCode(EPERM), "");
  // Needed although stop did the same above, because that ran in the child process.
  Become(4711, binding);
  RpcTraceRequest trace;
  RpcTraceResponse level;
  trace.set_level(1);
  const RpcCall makeVerbose = {.program = RpcAdminServerProgramId,
                               .procedure = TraceLevelProc,
                               .request = {.msg = &trace},
                               .reply = &level};
  EXPECT_EQ(0, RpcThr::SendRequest(binding, makeVerbose));
  // The refusal is in the reply's status, while the call as such succeeds.
  EXPECT_EQ(EPERM, level.status());
  // The right user with a wrong name. This runs in the test's own process, which has to survive
  // it.
  EXPECT_EQ(EINVAL, stop(getuid(), name + "x"));
  const auto stopMyself = [&] {
    stop(getuid(), name);
    // Without this the child could return from the function first, and the test would fail as one
    // that didn't exit.
    pause();  // the answer may arrive before the process ends
  };
  EXPECT_EXIT(stopMyself(), testing::ExitedWithCode(0), "STOPPING");
}

}  // namespace
}  // namespace vexa::fs
