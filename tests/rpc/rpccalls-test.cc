// Calls over real connections: to the local cluster with many injected faults, and to peers in this
// test where the exact moment matters.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/thread.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/cluster.h"
#include "tests/support/fewdescriptors.h"
#include "tests/support/network.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

using test::LocalCluster;

// Before there are sockets and threads.
const bool hasNetwork = test::EnterPrivateNetwork();

// The cluster's echo program: the body of the request comes back.
constexpr uint16_t kEcho = 1000, kBodyAndData = 1;

// Different source ports give different bindings, each with its own connection.
RpcBinding* BindingTo(uint16_t port, uint32_t sourcePort = 0, int addresses = 1) {
  // Runs on each use of this helper, so a test that needs only the started RPC layer and its
  // server calls BindingTo(1) and drops the result.
  EXPECT_LT(0, RpcThr::Initialize({.numThreads = 0}, 1));
  RpcBindingRequest request;
  for (int i = 1; i <= addresses; ++i) {
    IpAddr(INADDR_LOOPBACK - 1 + static_cast<uint32_t>(i)).toIPAddress(request.add_ip());
  }
  request.set_port(port);
  request.set_srcport(sourcePort);
  return RpcBinding::GetBindingTo(request);
}

// Lets a test sleep until callbacks on other threads have called Done as often as the constructor
// was told. It opens once and stays open: a later Wait returns immediately.
class Latch {
 public:
  explicit Latch(int count) : count_(count) {}
  void Done() {
    MutexLock lock(mtx_);
    // Notifies while it holds the lock, so that a waiter can't return from Wait, and perhaps
    // destroy the latch on its stack, before cond_ has been used.
    if (--count_ == 0) cond_.NotifyAll();
  }
  void Wait() {
    MutexLock lock(mtx_);
    while (count_ > 0) cond_.Wait(mtx_);
  }

 private:
  Mutex mtx_;
  CondVar cond_;
  int count_;
};

// ---- Many callers

// Makes one call after the other, and checks that each ends once and with its own reply.
struct Caller {
  RpcBinding* binding = nullptr;
  int id = 0;
  int calls = 0;
  Latch* latch = nullptr;

  int done = 0;
  int failed = 0;
  // True from just before SendRequest until the callback. Both places use exchange, so a second
  // callback for one call, or a new call before the last has ended, shows in the old value.
  std::atomic<bool> pending{false};
  RefreshTicketReq request, reply;
  // One work area serves the caller's calls in turn, so the next may only start once the previous
  // one has ended.
  RpcWorkArea wa;

  void Next() {
    // The text names the caller and its call: caller 5 sends "5/12" after twelve ended calls. A
    // reply that belongs to another caller or to an earlier call therefore differs.
    request.set_encryptedticket(std::to_string(id) + "/" + std::to_string(done));
    reply.Clear();
    ASSERT_FALSE(pending.exchange(true));
    binding->SendRequest({.program = kEcho,
                          .procedure = kBodyAndData,
                          .request = {.msg = &request},
                          .reply = &reply,
                          .timeoutMs = 300},
                         &Caller::Ended, this, &wa);
  }
  static void Ended(void* arg, int err) {
    auto* const self = static_cast<Caller*>(arg);
    ASSERT_TRUE(self->pending.exchange(false)) << "ended twice";
    if (err) {
      ++self->failed;
    } else {
      ASSERT_EQ(self->request.encryptedticket(), self->reply.encryptedticket());
    }
    // The callback starts the next call itself, also after a failure, which keeps one call per
    // caller under way. After its last one, the caller counts the shared latch down.
    if (++self->done < self->calls) {
      self->Next();
    } else {
      self->latch->Done();
    }
  }
};

TEST(RpcCalls, EachEndsOnceWhateverThePeerDoes) {
#if defined(__SANITIZE_THREAD__)
  constexpr int kCalls = 500;
#else
  constexpr int kCalls = 2000;
#endif
  // Eight callers share each connection, so a fault that breaks one can end the calls of several
  // callers together.
  constexpr int kCallers = 64, kConnections = 8;
  LocalCluster cluster;
  const uint16_t port = cluster.Port("fs1");
  cluster.Inject({.program = kEcho, .every = 5003, .times = -1, .reply = false});
  cluster.Inject({.program = kEcho, .every = 997, .times = -1, .cut = 7});
  cluster.Inject({.program = kEcho, .every = 1009, .times = -1, .close = true});
  cluster.Inject({.program = kEcho, .every = 101, .times = -1, .delayMs = 3});
  cluster.Inject({.program = kEcho, .every = 53, .times = -1, .repeat = 1});
  cluster.Inject({.program = kEcho, .every = 211, .times = -1, .reject = 2});
  cluster.Inject({.program = kEcho, .every = 4001, .times = -1, .epoch = 1});

  Latch latch(kCallers);
  std::vector<std::unique_ptr<Caller>> callers;
  for (int i = 0; i < kCallers; ++i) {
    callers.push_back(std::make_unique<Caller>());
    // Ports 1 to 8: callers 0, 8, 16 and so on share the first binding. The added 1 keeps clear of
    // 0, BindingTo's default.
    callers[i]->binding = BindingTo(port, static_cast<uint32_t>(1 + i % kConnections));
    callers[i]->id = i;
    callers[i]->calls = kCalls;
    callers[i]->latch = &latch;
  }
  // They all run on one queue, like the library's own operations.
  ASSERT_EQ(0, StartThread("Callers", [&callers] {
              if (!GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_DBMain)) abort();
              for (const auto& caller : callers) caller->Next();
              GlobalDispatch::Dispatch(true);
            }));
  latch.Wait();
  int failed = 0;
  for (const auto& caller : callers) {
    EXPECT_EQ(kCalls, caller->done);
    EXPECT_FALSE(caller->pending);
    failed += caller->failed;
  }
  // For 128,000 calls, the failures must lie between 512 and 6400. Fewer would mean that the
  // faults hardly struck: one failure per 211 requests alone gives about 606. More would mean that
  // a fault takes too many other calls along.
  EXPECT_LT(kCallers * kCalls / 250, failed);
  EXPECT_GT(kCallers * kCalls / 20, failed);
}

// ---- Peers that the test controls

// An asynchronous call.
struct Call {
  // Sends at once. The callback and iov point into this object, so it must stay where it is until
  // the call has ended. A limit of 0 leaves the time to the library: in SilentPeerTimesOut such a
  // call outlasts 51 s and ends within 351 s.
  explicit Call(RpcBinding* binding, std::string data = "", uint64_t timeoutMs = 0)
      : bytes(std::move(data)), iov{bytes.data(), bytes.size()} {
    request.set_status(1);
    binding->SendRequest({.program = kEcho,
                          .procedure = kBodyAndData,
                          .request = {.msg = &request, .iov = &iov, .iovlen = 1},
                          .reply = &reply,
                          .timeoutMs = timeoutMs},
                         &Call::Ended, this, &wa);
  }
  int Wait() {
    latch.Wait();
    return err;
  }
  static void Ended(void* arg, int err) {
    // Stored before Done, because the thread in Wait may read err and destroy the call as soon as
    // the latch opens.
    static_cast<Call*>(arg)->err = err;
    static_cast<Call*>(arg)->latch.Done();
  }

  RefreshTicketResp request, reply;
  std::string bytes;
  iovec iov;
  RpcWorkArea wa;
  // -1 means under way; it is neither success nor an errno value. Tests also read it without
  // waiting, to see that a call hasn't ended yet.
  std::atomic<int> err{-1};
  Latch latch{1};
};

// Owns one descriptor on the test's side. Its reads block without a time limit, so a test that
// expects the library to close a connection simply reads until the end.
class Socket {
 public:
  explicit Socket(int fd) : fd_(fd) {}
  Socket(Socket&& other) : fd_(std::exchange(other.fd_, -1)) {}
  ~Socket() { Close(); }

  int fd() const { return fd_; }
  void Close() {
    if (fd_ >= 0) close(std::exchange(fd_, -1));
  }
  bool AwaitBytes() {
    char byte;
    // Peeks, so the byte is still there for ReadRequest. False if the connection ends before
    // anything arrives.
    return recv(fd_, &byte, 1, MSG_PEEK) == 1;
  }
  bool Read(void* out, size_t len) {
    return recv(fd_, out, len, MSG_WAITALL) == static_cast<ssize_t>(len);
  }
  // Reads the header of the next request, and skips its message and data, if it is to have them.
  // False at the end.
  bool ReadRequest(RpcHeader* header, bool whole = true) {
    uint8_t bytes[FramePrefix::kPlainSize];
    FramePrefix prefix;
    if (!Read(bytes, sizeof(bytes))) return false;
    EXPECT_EQ(0, prefix.Read(bytes, false));
    // In a plain frame the header comes right after the prefix, so rest begins with it in both
    // cases. With whole = false, the message and data stay unread in the socket.
    std::string rest(whole ? prefix.restLen(false) : prefix.hdrLen, '\0');
    return Read(rest.data(), rest.size()) &&
           header->ParseFromArray(rest.data(), static_cast<int>(prefix.hdrLen));
  }
  // The frame claims that this much data follows.
  void Answer(RpcHeader header, uint32_t dataLen = 0) {
    // The header is a copy of the request's with only this field turned, so the call id, epoch and
    // sequence match the request that it answers.
    header.set_request(false);
    const std::string text = header.SerializeAsString();
    FramePrefix prefix;
    prefix.hdrLen = static_cast<uint32_t>(text.size());
    prefix.hdrXor = ComputeXor(text.data(), text.size());
    // The length field doesn't count its own four bytes. The plain prefix has 11, so a header of
    // 30 bytes and dataLen = 100 give 7 + 30 + 100 = 137, although only 41 bytes are sent.
    prefix.totalLen = FramePrefix::kPlainSize - 4 + prefix.hdrLen + dataLen;
    uint8_t bytes[FramePrefix::kPlainSize];
    prefix.Write(bytes, false);
    const std::string frame = std::string(bytes, bytes + sizeof(bytes)) + text;
    EXPECT_EQ(static_cast<ssize_t>(frame.size()),
              send(fd_, frame.data(), frame.size(), MSG_NOSIGNAL));
  }

 private:
  int fd_;
};

// Listens on all loopback addresses.
class Peer {
 public:
  Peer() : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    socklen_t len = sizeof(address);
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    EXPECT_EQ(0, bind(listener_.fd(), generic, len));
    EXPECT_EQ(0, listen(listener_.fd(), 8));
    EXPECT_EQ(0, getsockname(listener_.fd(), generic, &len));
    port_ = ntohs(address.sin_port);
  }
  uint16_t port() const { return port_; }
  Socket Accept() { return Socket(accept(listener_.fd(), nullptr, nullptr)); }
  void Close() { listener_.Close(); }

 private:
  Socket listener_;
  uint16_t port_;
};

// Answers the call's request, and returns the header of that.
RpcHeader Serve(Socket& peer, Call& call) {
  RpcHeader header;
  EXPECT_TRUE(peer.ReadRequest(&header));
  // A bare header is enough for the call to end with 0. The call's request must be the next one on
  // this socket, or Wait below would not return in time.
  peer.Answer(header);
  EXPECT_EQ(0, call.Wait());
  return header;
}

// Returns which of the two has something to read.
int WaitForOne(const Socket (&sockets)[2]) {
  pollfd fds[] = {{sockets[0].fd(), POLLIN, 0}, {sockets[1].fd(), POLLIN, 0}};
  EXPECT_LT(0, poll(fds, 2, -1));
  return fds[0].revents ? 0 : 1;
}

TEST(RpcCalls, RefusedConnectionEndsThem) {
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port(), 0, 3);
  // The port was this test's a moment ago and nobody listens there now, so connecting fails on all
  // three addresses.
  peer.Close();
  Call one(binding), other(binding);
  EXPECT_EQ(ECONNREFUSED, one.Wait());
  EXPECT_EQ(ECONNREFUSED, other.Wait());
}

TEST(RpcCalls, SilentPeerTimesOut) {
  clk::TestTime time;
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port());
  Call usual(binding), brief(binding, "", 50'000);
  RpcHeader header;
  Socket socket = peer.Accept();
  // Both requests must have been sent before the clock jumps, so that the calls time out while
  // they wait for answers.
  ASSERT_TRUE(socket.ReadRequest(&header) && socket.ReadRequest(&header));
  time.Advance(51'000);
  EXPECT_EQ(ETIMEDOUT, brief.Wait());
  EXPECT_EQ(-1, usual.err);
  time.Advance(300000);
  EXPECT_EQ(ETIMEDOUT, usual.Wait());

  // The connection stays in use, and the late answer is ignored.
  socket.Answer(header);
  Call next(binding);
  Serve(socket, next);
}

// Until the system has tried to send to this port again so often.
void AwaitSevenTries(uint16_t port) {
  // The port is the destination, so this looks at the library's end of the connection. The
  // system's retries follow real time, which TestTime doesn't move, hence the real sleeps.
  const std::string tried =
      "ss -Hnti dport = :" + std::to_string(port) + " | grep -Eq 'backoff:([7-9]|1.)'";
  while (system(tried.c_str()) != 0) usleep(10'000);
}

// Something between the hosts has forgotten the connection, and drops its packets.
TEST(RpcCalls, ForgottenConnectionIsReplacedAndOneToAFrozenPeerStays) {
  if (!hasNetwork) GTEST_SKIP() << "no right to make a network";
  // There, the system sends again after milliseconds.
  ASSERT_EQ(0, system("ip route change local 127.0.0.1 dev lo table local rto_min 1ms"));
  constexpr uint64_t kDay = 86'400'000;
  clk::TestTime time;
  Peer peer, frozen;
  // 64 MiB are more than the socket buffers hold, so this request stays half written as long as
  // frozen doesn't read. The limit of a day keeps the call's own time from ending it.
  Call large(BindingTo(frozen.port()), std::string(64 << 20, 'x'), kDay);
  Socket full = frozen.Accept();
  ASSERT_TRUE(full.AwaitBytes());

  RpcBinding* const binding = BindingTo(peer.port());
  Call first(binding);
  Socket socket = peer.Accept();
  Serve(socket, first);
  // A filter that returns 0 keeps no byte of a packet, so the system drops what arrives at this
  // socket and acknowledges nothing.
  sock_filter drop = {BPF_RET | BPF_K, 0, 0, 0};
  const sock_fprog program = {1, &drop};
  ASSERT_EQ(0, setsockopt(socket.fd(), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof(program)));
  Call lost(binding, "", kDay);
  AwaitSevenTries(peer.port());
  for (int i = 0; i < 15; ++i) {
    time.Advance(1000);
    usleep(10'000);
  }
  EXPECT_EQ(-1, lost.err);  // the network may only be away for some seconds
  while (lost.err == -1) {
    time.Advance(1000);
    usleep(10'000);
  }
  EXPECT_EQ(ETIMEDOUT, lost.err);
  Call next(binding);
  Socket again = peer.Accept();
  Serve(again, next);

  // The old request mustn't arrive after that.
  ASSERT_EQ(0, setsockopt(socket.fd(), SOL_SOCKET, SO_DETACH_FILTER, &program, sizeof(program)));
  // A closed socket whose last data is unacknowledged stays in this state and goes on sending.
  // Once none is left, nothing more of the old request can come.
  const std::string tries =
      "ss -Hnt state fin-wait-1 dport = :" + std::to_string(peer.port()) + " | grep -q .";
  while (system(tries.c_str()) == 0) usleep(10'000);
  char byte;
  EXPECT_EQ(-1, recv(socket.fd(), &byte, 1, MSG_DONTWAIT));

  // frozen doesn't read either, but its system still answers packets while the buffer is full. So
  // this connection stays, and its request can be completed.
  EXPECT_EQ(-1, large.err);
  Serve(full, large);
}

// This host has lost the address from which the connection goes out.
TEST(RpcCalls, ConnectionFromALostAddressIsReplaced) {
  if (!hasNetwork) GTEST_SKIP() << "no right to make a network";
  // Where the system allows it, seven tries take 6 s instead of 26.
  if (system("echo 1000 2>/dev/null > /proc/sys/net/ipv4/tcp_rto_max_ms") != 0) perror("sysctl");
  ASSERT_EQ(0, system("ip addr add 10.9.9.9 dev lo &&"
                      "ip route change local 127.0.0.1 dev lo table local src 10.9.9.9"));
  clk::TestTime time;
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port());
  Call first(binding);
  Socket socket = peer.Accept();
  Serve(socket, first);
  ASSERT_EQ(0, system("ip addr del 10.9.9.9/32 dev lo &&"
                      "ip route change local 127.0.0.1 dev lo table local src 127.0.0.1"));
  Call lost(binding, "", 86'400'000);
  AwaitSevenTries(peer.port());
  while (lost.err == -1) {
    time.Advance(1000);
    usleep(10'000);
  }
  EXPECT_EQ(ETIMEDOUT, lost.err);
  Call next(binding);
  Socket again = peer.Accept();
  Serve(again, next);
}

TEST(RpcCalls, HalfWrittenOneTakesTheConnectionAlong) {
  clk::TestTime time;
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port());
  Call large(binding, std::string(64 << 20, 'x'), 50'000);
  Socket socket = peer.Accept();
  ASSERT_TRUE(socket.AwaitBytes());
  time.Advance(51'000);
  EXPECT_EQ(ETIMEDOUT, large.Wait());
  RpcHeader header;
  // Reads what had arrived and then meets the end. After half a frame, the peer would take the
  // next frame for the rest of it, so the connection can't be used again.
  EXPECT_FALSE(socket.ReadRequest(&header));

  Call next(binding);
  Socket again = peer.Accept();
  Serve(again, next);
}

TEST(RpcCalls, HalfWrittenOneTakesAnotherConnection) {
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port(), 0, 2);
  std::vector<std::unique_ptr<Call>> calls;
  calls.push_back(std::make_unique<Call>(binding));
  Socket sockets[] = {peer.Accept(), peer.Accept()};
  // Once both connections are up, calls use them in turn.
  const int first = WaitForOne(sockets);
  int last = first;
  // Serves calls on the first connection until one appears on the other. Then last names that
  // other connection, and its call is still unanswered.
  while (last == first) {
    Serve(sockets[last], *calls.back());
    calls.push_back(std::make_unique<Call>(binding));
    last = WaitForOne(sockets);
  }
  // This request gets no answer.
  RpcHeader header;
  ASSERT_TRUE(sockets[last].ReadRequest(&header));
  Call other(binding);
  ASSERT_EQ(first, WaitForOne(sockets));
  Serve(sockets[first], other);
  Call large(binding, std::string(64 << 20, 'x'));
  ASSERT_EQ(last, WaitForOne(sockets));

  RpcHeader lost;
  // Reads only the header, so that closing now cuts the large request off in the middle.
  ASSERT_TRUE(sockets[last].ReadRequest(&lost, false));
  sockets[last].Close();
  // The peer may have processed this call, but can't have received the whole of the large one.
  EXPECT_EQ(ECONNRESET, calls.back()->Wait());

  // It may have refused that all the same, and its answers take any connection.
  ASSERT_TRUE(sockets[first].ReadRequest(&header));
  ASSERT_EQ(lost.callid(), header.callid());
  // Turns the header of the first sending into a refusal: the upper 16 bits hold the program, the
  // lower 16 the procedure.
  lost.set_program_proc(uint32_t{ReservedProgramId} << 16 | RejectUnknown);
  sockets[first].Answer(lost);
  // Now the refusal also has the sequence of the second sending, but its other fields still come
  // from the closed connection. Neither refusal may end the call.
  lost.set_sequence(header.sequence());  // each connection counts from 1
  sockets[first].Answer(lost);
  sockets[first].Answer(header);
  EXPECT_EQ(0, large.Wait());
}

// Peers answer on any free connection.
TEST(RpcCalls, StalledDataTakesItsOwnConnectionAlong) {
  clk::TestTime time;
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port(), 0, 2);
  // reading opens when the library asks for buffers for the answer's data, ended when the call is
  // over. The clock moves between the two, so that the timeout hits a half-read answer.
  Latch reading(1), ended(1);
  RpcHeader header;
  RpcThr::SendRequest(
      binding,
      {.program = kEcho,
       .procedure = kBodyAndData,
       .setupIov =
           [](void* arg, int length, bool, int* iovlen, iovec** iov) {
             static char room[100];
             static iovec buffer = {room, sizeof(room)};
             *iovlen = 1;
             *iov = &buffer;
             static_cast<Latch*>(arg)->Done();
             return length == sizeof(room) ? 0 : EINVAL;
           },
       .setupIovArg = &reading,
       .timeoutMs = 50'000},
      [](void* arg, int err) {
        EXPECT_EQ(ETIMEDOUT, err);
        static_cast<Latch*>(arg)->Done();
      },
      &ended);
  Socket sockets[] = {peer.Accept(), peer.Accept()};
  const int first = WaitForOne(sockets);
  // The answer goes over the connection that didn't carry the request, so the test can tell which
  // of the two gets closed.
  Socket &asked = sockets[first], &answering = sockets[1 - first];
  ASSERT_TRUE(asked.ReadRequest(&header));
  answering.Answer(header, 100);
  reading.Wait();
  time.Advance(51'000);
  ended.Wait();
  EXPECT_FALSE(answering.ReadRequest(&header));
  Call next(binding);
  Serve(asked, next);
}

// If a frame claims to be longer than it is, the frames after it would be read as part of it.
TEST(RpcCalls, WrongLengthsBreakTheConnection) {
  clk::TestTime time;
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port());
  RpcHeader header;
  {
    Call call(binding);
    Socket socket = peer.Accept();
    ASSERT_TRUE(socket.ReadRequest(&header));
    socket.Answer(header, 1 << 20);  // the call takes no data
    EXPECT_EQ(EPROTO, call.Wait());
    EXPECT_FALSE(socket.ReadRequest(&header));
  }
  {
    Call call(binding);
    Socket socket = peer.Accept();
    ASSERT_TRUE(socket.ReadRequest(&header));
    // Read as a prefix, this gives a header length of 0x7f7f = 32,639, far above 512, the largest
    // that FramePrefix accepts.
    const std::string bytes(FramePrefix::kPlainSize, '\x7f');
    ASSERT_LT(0, send(socket.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL));
    EXPECT_EQ(EPROTO, call.Wait());
    EXPECT_FALSE(socket.ReadRequest(&header));
  }
  // This call takes some data, so the wrong length isn't obvious.
  Latch ended(1);
  static char room[100];
  static iovec buffer = {room, sizeof(room)};
  RpcThr::SendRequest(
      binding, {.program = kEcho, .procedure = kBodyAndData, .iov = &buffer, .iovlen = 1},
      [](void* arg, int err) {
        EXPECT_EQ(EPROTO, err);
        static_cast<Latch*>(arg)->Done();
      },
      &ended);
  Socket socket = peer.Accept();
  ASSERT_TRUE(socket.ReadRequest(&header));
  // The claimed 1 MiB exceeds the 100 bytes of room, so the call ends, but the connection goes on
  // waiting for the rest of the claimed bytes.
  socket.Answer(header, 1 << 20);
  ended.Wait();
  Call behind(binding, "", 50'000);
  ASSERT_TRUE(socket.ReadRequest(&header));
  // This answer is swallowed as part of the claimed 1 MiB, so the call behind can only time out,
  // and that closes the connection.
  socket.Answer(header);
  time.Advance(51'000);
  EXPECT_EQ(ETIMEDOUT, behind.Wait());
  EXPECT_FALSE(socket.ReadRequest(&header));
  Call next(binding);
  Socket again = peer.Accept();
  Serve(again, next);
}

TEST(RpcCalls, AnotherServerHasTheAddressNow) {
  Peer peer;
  static RpcBinding* const binding = BindingTo(peer.port());  // nothing else knows it then
  binding->flags_ = kRpcFileServer;
  binding->peerId_ = 4;
  Call call(binding);
  Socket socket = peer.Accept();
  RpcHeader header;
  ASSERT_TRUE(socket.ReadRequest(&header));
  header.set_myid(5);
  socket.Answer(header);
  EXPECT_EQ(ECONNRESET, call.Wait());
}

TEST(RpcCalls, IdleBindingConnectsAnew) {
  clk::TestTime time;
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port());
  // In units of 100 ms: 600 are 60 s, which an advance by 61 s passes. The variable is static and
  // thus shared by all bindings, so the test sets it back to 0 at the end.
  RpcBinding::inactiveThreshold100Millis_ = 600;
  RpcHeader header;
  Call one(binding);
  Socket socket = peer.Accept();
  const uint32_t epoch = Serve(socket, one).epoch();

  // One that waits for an answer isn't idle.
  Call slow(binding, "", 100'000);
  ASSERT_TRUE(socket.ReadRequest(&header));
  time.Advance(61000);
  Call quick(binding);
  // An unchanged epoch shows that the binding hasn't connected anew.
  EXPECT_EQ(epoch, Serve(socket, quick).epoch());
  socket.Answer(header);
  EXPECT_EQ(0, slow.Wait());

  time.Advance(61000);
  Call other(binding);
  EXPECT_FALSE(socket.ReadRequest(&header));
  Socket again = peer.Accept();
  EXPECT_NE(epoch, Serve(again, other).epoch());
  RpcBinding::inactiveThreshold100Millis_ = 0;
}

TEST(RpcCalls, RemovedHostIsLeftAlone) {
  Peer peer;
  RpcBinding* const binding = BindingTo(peer.port(), 0, 2);
  // Makes the asynchronous removal synchronous. The result, latch and work area can be on the
  // stack, because the lambda doesn't return before the callback has used them.
  const auto remove = [](uint32_t ip) {
    RpcWorkArea wa;
    Latch latch(1);
    struct Result {
      Latch& latch;
      int err;
    } result{latch, -1};
    const auto done = [](void* arg, int err) {
      static_cast<Result*>(arg)->err = err;
      static_cast<Result*>(arg)->latch.Done();
    };
    RpcBinding::RemoveConnFromBinding(IpAddr(ip), 0, done, &result, &wa);
    latch.Wait();
    return result.err;
  };
  EXPECT_EQ(ENOENT, remove(0x0a090909));
  EXPECT_EQ(0, remove(INADDR_LOOPBACK));

  Call call(binding);
  Socket socket = peer.Accept();
  sockaddr_in own = {};
  socklen_t len = sizeof(own);
  ASSERT_EQ(0, getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&own), &len));
  EXPECT_EQ(INADDR_LOOPBACK + 1, ntohl(own.sin_addr.s_addr));
  Serve(socket, call);

  // When no other addresses are left, these are tried again.
  EXPECT_EQ(0, remove(INADDR_LOOPBACK + 1));
  Call next(binding);
  Socket sockets[] = {peer.Accept(), peer.Accept()};
  Serve(sockets[WaitForOne(sockets)], next);
}

TEST(RpcCalls, ServersTakeTurnsWhenDescriptorsAreFew) {
  LocalCluster cluster;
  const uint16_t port = cluster.Port("fs1");
  const auto call = [port](uint32_t server) { return Call(BindingTo(port, server)).Wait(); };
  // These connections stay. The second binding also has some that it doesn't use.
  RpcBinding* const doubtful = BindingTo(port, 1);
  cluster.Inject({.program = kEcho, .reply = false});
  // After the timeout it is unknown whether the peer has read the request. Such a connection isn't
  // given up for others, which the unchanged epoch shows later.
  EXPECT_EQ(ETIMEDOUT, Call(doubtful, "", 1).Wait());
  const uint32_t epoch = doubtful->epoch_;
  Peer peer;
  Call waiting(BindingTo(peer.port(), 0, 4));

  const test::FewDescriptors few(200);
  // 498 servers don't fit into 200 descriptors, so these calls succeed only if connections of
  // earlier ones are closed.
  for (uint32_t server = 2; server < 500; ++server) ASSERT_EQ(0, call(server)) << server;
  EXPECT_EQ(0, call(2));
  EXPECT_EQ(epoch, doubtful->epoch_);
  while (waiting.err == -1) {
    Socket socket = peer.Accept();
    // AwaitBytes is false for a connection that was closed unused; the one that brings the request
    // is served, which ends the loop.
    if (socket.AwaitBytes()) Serve(socket, waiting);
  }

  // An answer shows that the peer has read what was sent before.
  EXPECT_EQ(0, call(1));
  // dup returns the lowest free number. As a limit, that number leaves no room for another
  // descriptor, so a new connection needs an old one to be closed first.
  const int next = dup(0);
  close(next);
  const test::FewDescriptors none(static_cast<rlim_t>(next));
  EXPECT_EQ(0, call(1000));
  EXPECT_EQ(0u, doubtful->epoch_);
}

TEST(RpcCalls, WaitForADescriptor) {
  LocalCluster cluster;
  Peer silent;
  RpcBinding* const bindings[] = {BindingTo(cluster.Port("fs1")), BindingTo(silent.port())};
  RpcThr::CloseBinding(bindings[0]);  // afterwards, the server thread certainly runs
  const int next = dup(0);
  close(next);
  std::optional<test::FewDescriptors> none(static_cast<rlim_t>(next));
  Call usual(bindings[0]), brief(bindings[1], "", 1);
  // The server thread's steps run in their order, however busy the machine is. When this one does,
  // the brief call has had its time.
  const auto wait = [](void* none, int) {
    const auto free = [](void* none, int) {
      static_cast<std::optional<test::FewDescriptors>*>(none)->reset();
    };
    // Static, because the timer still uses it after wait has returned.
    static GlobalDispatchWA wa;
    GlobalDispatch::AddTimed(250, free, none, 0, &wa);
  };
  GlobalDispatchWA wa;
  GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rpc, wait, &none, 0, &wa);
  EXPECT_EQ(0, usual.Wait());
  // The lack of a descriptor doesn't stop a call's time: the limit of 1 ms ends this one without a
  // connection.
  EXPECT_EQ(ETIMEDOUT, brief.Wait());
}

TEST(RpcCalls, NewcomersFindRoomBesideIdleConnections) {
  LocalCluster cluster;
  const test::FewDescriptors few(400);
  std::vector<RpcBinding*> servers;
  for (uint32_t server = 1; server <= 300; ++server) {
    servers.push_back(BindingTo(cluster.Port("fs1"), server));
    ASSERT_EQ(0, Call(servers.back()).Wait()) << server;
  }
  std::vector<std::unique_ptr<test::RawClient>> newcomers;  // both ends belong to this process
  for (int i = 0; i < 20; ++i) {
    // Both ends count towards this process's limit, so 20 newcomers need 40 descriptors beside the
    // 300 connections.
    newcomers.push_back(std::make_unique<test::RawClient>(RpcServer::Get(0, 0)->listenPort()));
  }
  test::RawClient::Reply reply;
  for (const auto& client : newcomers) {
    EXPECT_TRUE(client->Call(RpcAdminServerProgramId, TraceLevelProc, "", "", &reply));
  }
  EXPECT_LT(200, std::count_if(servers.begin(), servers.end(),
                               [](const RpcBinding* server) { return server->isConnected(); }));
}

// A peer that loses the connections it knows forgets a secure session, and refuses the others.
TEST(RpcCalls, IdleBindingsAreClosedWhole) {
  Peer peer;
  static RpcBinding* const binding = BindingTo(peer.port(), 0, 2);
  Call call(binding);
  Socket sockets[] = {peer.Accept(), peer.Accept()};
  Serve(sockets[WaitForOne(sockets)], call);
  Latch closed(1);
  // Closes idle connections in small steps on the RPC queue. ipsConnected_ may go from 2 to 0, but
  // no step may leave it at 1.
  const auto closeOneByOne = [](void* closed, int) {
    while (binding->rbi().CloseIdle(1, 1)) EXPECT_NE(1, binding->ipsConnected_);
    static_cast<Latch*>(closed)->Done();
  };
  GlobalDispatchWA wa;
  GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rpc, closeOneByOne, &closed, 0, &wa);
  closed.Wait();
  EXPECT_EQ(0, binding->ipsConnected_);
}

// Remembers the last caller.
class Visitors : public RpcProgram {
 public:
  Visitors() : RpcProgram(1500) {}
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t, uint32_t,
                      const void*) override {
    // Stored before the refusal goes out, because the client returns from its call on that reply
    // and the test then reads last.
    last = binding;
    binding->RejectCall(context);
  }
  std::atomic<RpcBinding*> last{nullptr};
};

TEST(RpcCalls, BindingsOfCallersAreUsedAgainAfterLong) {
  static Visitors visitors;
  BindingTo(1);
  RpcServer& server = *RpcServer::Get(0, 0);
  server.ExportProgram(&visitors, GlobalDispatch::CpuQ_Rpc);
  // The client is destroyed at the end of a visit, so the next visit comes over a new connection.
  // The result is the binding that the server used for this one.
  const auto visit = [&server] {
    test::RawClient client(server.listenPort());
    test::RawClient::Reply reply;
    EXPECT_TRUE(client.Call(1500, 1, "", "", &reply));
    return visitors.last.load();
  };
  clk::TestTime time;
  RpcBinding* const first = visit();
  EXPECT_NE(first, visit());
  time.Advance(901000);
  // Other free bindings may come first, so this goes on until the first one turns up again.
  while (visit() != first) {
  }
}

TEST(RpcCalls, CallersAreCalledBackAfterLong) {
  static Visitors visitors;
  BindingTo(1);
  RpcServer& server = *RpcServer::Get(0, 0);
  server.ExportProgram(&visitors, GlobalDispatch::CpuQ_Rpc);
  clk::TestTime time;
  test::RawClient client(server.listenPort());
  test::RawClient::Reply reply;
  ASSERT_TRUE(client.Call(1500, 1, "", "", &reply));
  // With this, the caller's binding counts as idle after 61 s. The call must still reach client,
  // over the connection that client itself opened.
  RpcBinding::inactiveThreshold100Millis_ = 600;
  time.Advance(61000);
  Call call(visitors.last, "", 1000);
  std::string frame;
  EXPECT_TRUE(client.ReceiveFrame(&frame));
  EXPECT_EQ(ETIMEDOUT, call.Wait());
  RpcBinding::inactiveThreshold100Millis_ = 0;
}

}  // namespace
}  // namespace vexa::fs
