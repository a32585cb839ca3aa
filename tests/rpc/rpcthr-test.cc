/*
 * Checks blocking, asynchronous and queued calls against an echo server in a local test cluster,
 * and serves calls in the test process itself. The tests share one World, built before the first
 * of them, and the cluster is healed after each test so that injected faults don't reach the next.
 * A test injects its faults or starts the request log before it sends the calls concerned. Mirror
 * is the program for the serving side, called over a raw socket and through bindings to this
 * process.
 */
#include "fs/rpc/rpcthr.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcevent.h"
#include "fs/rpc/zuverpcstats.h"
#include "tests/cluster/services/echo.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

using cluster::Echo;
using cluster::EchoByte;

// Threads of the library and their servers run until the process ends, so all tests share them.
struct World {
  // The cluster member is built before this body runs, so home() can be used here. The variable is
  // set before Initialize, so that the library starts with it in place.
  World() {
    setenv("VEXA_HOME", cluster.home().c_str(), 1);
    EXPECT_GT(RpcThr::Initialize({.processName = "test", .numThreads = 2}, 1), 0);
  }
  test::LocalCluster cluster;
};

class RpcThrTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { world = new World; }
  static void TearDownTestSuite() { delete world; }
  void TearDown() override { world->cluster.Heal(); }

  // The port may also be one of this process, which gives a local binding when no flags are set.
  // kRpcNotLocal is passed to reach this process like a remote one.
  static RpcBinding* BindingTo(uint16_t port, uint32_t flags = 0) {
    RpcBindingRequest request;
    IpAddr(0x7f000001).toIPAddress(request.add_ip());
    request.set_port(port);
    request.set_flags(flags);
    return RpcBinding::GetBindingTo(request);
  }
  static RpcBinding* Server() { return BindingTo(world->cluster.Port("fs1")); }

  static World* world;
};
World* RpcThrTest::world = nullptr;

// A request whose field 1 tells how much data the reply has to bring.
Ipv4AddrMsg Request(uint32_t length) {
  Ipv4AddrMsg request;
  request.set_addr(length);
  return request;
}

TEST_F(RpcThrTest, ReadsReplyDataIntoGivenBuffers) {
  // Data that exceeds the buffers gives EPROTO, while room left over does no harm. 2500 buffers of
  // 80 bytes hold exactly 200,000, so 200,001 is one byte too many.
  const struct {
    uint32_t length;  // of the reply's data
    std::vector<size_t> buffers;
    int expected;
  } cases[] = {
      {0, {}, 0},
      {10, {10}, 0},
      {10, {100}, 0},  // less data than there is room for
      {10, {9}, EPROTO},
      {10, {}, EPROTO},
      {1 << 20, {4096, 100000, 1 << 20}, 0},
      {200000, std::vector<size_t>(2500, 80), 0},
      {200001, std::vector<size_t>(2500, 80), EPROTO},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.length << " bytes, " << c.buffers.size() << " buffers");
    std::vector<std::string> memory;
    std::vector<iovec> iov;
    // iov points into the strings. Short strings keep their bytes in the object itself, so a
    // vector that grew and moved them would leave those pointers dangling.
    memory.reserve(c.buffers.size());
    for (const size_t size : c.buffers) {
      memory.emplace_back(size, '\xee');
      iov.push_back({memory.back().data(), size});
    }
    const Ipv4AddrMsg request = Request(c.length);
    Ipv4AddrMsg reply;
    ASSERT_EQ(c.expected, RpcThr::SendRequest(Server(), {.program = Echo::kProgram,
                                                         .procedure = Echo::kRead,
                                                         .request = {.msg = &request},
                                                         .reply = &reply,
                                                         .iov = iov.data(),
                                                         .iovlen = static_cast<int>(iov.size())}));
    // Data for a call that takes none makes the frame invalid.
    EXPECT_EQ(c.buffers.empty() ? 0 : c.length, reply.addr());
    // With 9 bytes of room for 10, the reply message has been filled in although the call failed.
    // What the buffers hold after a failure isn't looked at.
    if (c.expected) continue;
    size_t at = 0;
    for (const std::string& buffer : memory) {
      for (const char byte : buffer) {
        // With 10 bytes of data for a buffer of 100, positions 0 to 9 hold echoed bytes and 10 to
        // 99 still the filler 0xee, so nothing was written past the data.
        ASSERT_EQ(at < c.length ? EchoByte(at) : '\xee', byte) << at;
        ++at;
      }
    }
  }
}

// Gets the length of the reply's data and would have to provide buffers for it. It refuses any
// data with ESTALE and accepts a reply without.
int Refuse(void*, int length, bool, int*, iovec**) { return length > 0 ? ESTALE : 0; }

TEST_F(RpcThrTest, RefusedDataFailsTheCallOnly) {
  const Ipv4AddrMsg request = Request(100000);
  Ipv4AddrMsg reply;
  RpcCall call = {.program = Echo::kProgram,
                  .procedure = Echo::kRead,
                  .request = {.msg = &request},
                  .reply = &reply,
                  .setupIov = &Refuse};
  world->cluster.Log();
  EXPECT_EQ(ESTALE, RpcThr::SendRequest(Server(), call));
  const Ipv4AddrMsg small = Request(0);
  call.request.msg = &small;
  EXPECT_EQ(0, RpcThr::SendRequest(Server(), call));
  const auto requests = world->cluster.Requests(Echo::kProgram);
  ASSERT_EQ(2u, requests.size());
  // The same connection on both requests shows that the refused 100,000 bytes didn't cost the
  // connection.
  EXPECT_EQ(requests[0].connection, requests[1].connection);
}

TEST_F(RpcThrTest, RepliesThatAreNone) {
  const Ipv4AddrMsg request = Request(7);
  const struct {
    const char* name;
    test::Fault fault;
    int expected;
  } cases[] = {
      {"unknown procedure", {.reject = RejectUnknown}, ENOSYS},
      {"damaged body", {.body = "\x0a"}, EPROTO},
      {"ticket refused", {.reject = RejectAuthFailed}, ErrInvalidTicket},
      {"no key yet", {.reject = RejectAuthRetry}, ErrServerBusy},
      {"cut", {.cut = 20}, ECONNRESET},
      {"each byte by itself", {.bytewise = true}, 0},
      {"twice", {.repeat = 1}, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The fault hits the first call alone. The second has to succeed, even after a cut connection
    // or with another copy of the first reply on its way.
    world->cluster.Inject(c.fault);
    char data[7];
    iovec iov = {data, sizeof(data)};
    const RpcCall call = {.program = Echo::kProgram,
                          .procedure = Echo::kRead,
                          .request = {.msg = &request},
                          .iov = &iov,
                          .iovlen = 1};
    Ipv4AddrMsg reply;
    RpcCall first = call;
    first.reply = &reply;
    EXPECT_EQ(c.expected, RpcThr::SendRequest(Server(), first));
    EXPECT_EQ(0, RpcThr::SendRequest(Server(), call)) << "the next call";
  }
}

TEST_F(RpcThrTest, SilentServerTimesOut) {
  clk::TestTime time;
  RpcBinding* const binding = Server();
  const Ipv4AddrMsg request = Request(0);
  RpcCall call = {
      .program = Echo::kProgram, .procedure = Echo::kRead, .request = {.msg = &request}};
  EXPECT_EQ(0, RpcThr::SendRequest(binding, call));

  world->cluster.Log();
  world->cluster.Inject({.program = Echo::kProgram, .times = 2, .reply = false});
  std::atomic<int> result{-1};
  const int64_t start = clk::MonoMs();
  // call is captured by copy, since its procedure is changed below while this thread may still be
  // reading it.
  std::thread caller([&, call] { result = RpcThr::SendRequest(binding, call); });
  // The log tells when a request has arrived. The two waiting calls have to use up both silent
  // replies, so that the call after them gets its answer.
  ASSERT_TRUE(world->cluster.AwaitRequests(1, Echo::kProgram, 0));
  // A call that never times out is still waiting when the other one gives up.
  std::atomic<int> patient{-1};
  call.procedure |= kNeverTimeOut;
  RpcThr::SendRequest(
      binding, call, [](void* arg, int err) { *static_cast<std::atomic<int>*>(arg) = err; },
      &patient);
  ASSERT_TRUE(world->cluster.AwaitRequests(2, Echo::kProgram, 0));
  // After 200 seconds the first call still waits, and after 101 more it has ended. The default
  // limit thus lies between 200 and 301 seconds.
  time.Advance(200'000);
  call.procedure = Echo::kRead;
  EXPECT_EQ(0, RpcThr::SendRequest(binding, call));
  EXPECT_EQ(-1, result);
  time.Advance(101'000);
  caller.join();
  EXPECT_EQ(ETIMEDOUT, result);
  EXPECT_LT(clk::MonoMs() - start, 400'000);

  EXPECT_EQ(-1, patient);
  // Closing the binding ends the call that has no limit. Its callback writes to patient on this
  // stack, so the test must not return before that.
  EXPECT_EQ(0, RpcThr::CloseBinding(binding));
  while (patient < 0) std::this_thread::yield();
  EXPECT_EQ(ECONNRESET, patient);
}

// Serves calls on the bridge's threads: sends back what it gets, including data.
class Mirror : public RpcProgram {
 public:
  enum Procedure { kPlain = 1, kAnswerOnly, kReject, kRelease, kWait };

  explicit Mirror(uint32_t id) : RpcProgram(id) {}

  void RequestArrived(RpcBinding*, RpcCallContext* context, uint16_t procedure, uint32_t len,
                      const void* msg) override {
    Ipv4AddrMsg reply;
    EXPECT_TRUE(reply.ParseFromArray(msg, static_cast<int>(len)));
    std::string data(context->dataLen, '\0');
    iovec iov = {data.data(), data.size()};
    switch (procedure) {
      case kPlain:
        // A buffer that is one byte short is refused and must leave the data in place, as the full
        // buffer still gets all of it right after.
        if (!data.empty()) {
          iovec tooSmall = {data.data(), data.size() - 1};
          EXPECT_EQ(EPROTO, RpcThr::GetData(context, &tooSmall, 1));
        }
        EXPECT_EQ(0, RpcThr::GetData(context, &iov, 1));
        EXPECT_EQ(0, RpcThr::SendReply(context, {.msg = &reply, .iov = &iov, .iovlen = 1}));
        break;
      case kAnswerOnly:
        EXPECT_EQ(0, RpcThr::SendReply(context, {.msg = &reply}));
        break;
      // Procedures without a case of their own, such as 65535 in a later test, are rejected too.
      case kReject:
      default:
        RpcThr::RejectCall(context);
        break;
      case kRelease:
        RpcThr::BindingOf(context)->ReleaseResources(context);
        break;
    }
  }
};

// The same program, called by a stranger over a socket and from this process.
TEST_F(RpcThrTest, ServesPrograms) {
  static Mirror mirror(1200);
  RpcThr::ExportProgram(&mirror);
  const uint16_t port = RpcServer::Get(0, 0)->listenPort();
  test::RawClient client(port);
  RpcBinding* const local = BindingTo(port);
  ASSERT_TRUE(local->isLocal());

  for (const size_t length : {0, 1, 1000, 1600, 40000, 3000000}) {
    SCOPED_TRACE(length);
    std::string data(length, 'x');
    for (size_t i = 0; i < length; ++i) data[i] = EchoByte(i);
    const Ipv4AddrMsg request = Request(static_cast<uint32_t>(length));
    test::RawClient::Reply reply;
    ASSERT_TRUE(client.Call(1200, Mirror::kPlain, request.SerializeAsString(), data, &reply));
    EXPECT_EQ(request.SerializeAsString(), reply.body);
    EXPECT_TRUE(data == reply.data);
    // This data isn't taken, but the next call still arrives.
    ASSERT_TRUE(client.Call(1200, Mirror::kAnswerOnly, request.SerializeAsString(), data, &reply));
    EXPECT_EQ("", reply.data);

    Ipv4AddrMsg answer;
    std::string back(length, '\0');
    const iovec out = {data.data(), length};
    iovec in = {back.data(), length};
    ASSERT_EQ(0, RpcThr::SendRequest(local, {.program = 1200,
                                             .procedure = Mirror::kPlain,
                                             .request = {.msg = &request, .iov = &out, .iovlen = 1},
                                             .reply = &answer,
                                             .iov = &in,
                                             .iovlen = 1}));
    EXPECT_EQ(request.addr(), answer.addr());
    EXPECT_TRUE(data == back);
  }

  test::RawClient::Reply reply;
  ASSERT_TRUE(client.Call(1200, Mirror::kReject, "", "", &reply));
  // A rejection travels as a reply from ReservedProgramId with the reason as its procedure.
  // SendRequest turns RejectUnknown into ENOSYS, and a program that isn't exported gives the same.
  EXPECT_EQ(ReservedProgramId, reply.program);
  EXPECT_EQ(RejectUnknown, reply.procedure);
  const Ipv4AddrMsg request = Request(1);
  EXPECT_EQ(ENOSYS, RpcThr::SendRequest(local, {.program = 1200,
                                                .procedure = Mirror::kReject,
                                                .request = {.msg = &request}}));
  EXPECT_EQ(ENOSYS, RpcThr::SendRequest(local, {.program = 1201, .request = {.msg = &request}}));
  EXPECT_EQ(ETIMEDOUT, RpcThr::SendRequest(local, {.program = 1200,
                                                   .procedure = Mirror::kRelease,
                                                   .request = {.msg = &request}}));

  // A call is refused while its data is still being sent, and the next one follows that.
  std::string much(64 << 20, 'x');
  const iovec iov = {much.data(), much.size()};
  RpcBinding* const remote = BindingTo(port, kRpcNotLocal);
  EXPECT_EQ(ENOSYS,
            RpcThr::SendRequest(remote, {.program = 1200,
                                         .procedure = Mirror::kReject,
                                         .request = {.msg = &request, .iov = &iov, .iovlen = 1}}));
  // This call can't get through until the rest of the 64 MiB is out of the way. The limit of 20
  // seconds bounds how long that may take.
  EXPECT_EQ(0, RpcThr::SendRequest(remote, {.program = 1200,
                                            .procedure = Mirror::kAnswerOnly,
                                            .request = {.msg = &request},
                                            .timeoutMs = 20'000}));
}

TEST_F(RpcThrTest, CountsServedCalls) {
  static Mirror mirror(1202);
  RpcThr::ExportProgram(&mirror);
  // Static, because the library may go on counting into this memory after the test has ended. The
  // counters begin at kOffset, hence the extra room.
  alignas(8) static char segment[ZUVERpcStats::kOffset + sizeof(ZUVERpcStats)];
  RpcThr::InitZUVERpcStats(segment);
  const auto& stats = *reinterpret_cast<const ZUVERpcStats*>(segment + ZUVERpcStats::kOffset);
  test::RawClient client(RpcServer::Get(0, 0)->listenPort());
  test::RawClient::Reply reply;
  ASSERT_TRUE(client.Call(1202, Mirror::kAnswerOnly, "", "", &reply));
  ASSERT_TRUE(client.Call(1202, Mirror::kReject, "", "", &reply));
  // Mirror has no case for this number and rejects it. Entry 0 then shows 3 calls and 2
  // rejections, while the call answered and the one rejected before also appear under their own
  // procedures.
  ASSERT_TRUE(client.Call(1202, 65535, "", "", &reply));
  EXPECT_EQ(3u, stats.stats[0][0].numRpcs);
  EXPECT_EQ(2u, stats.stats[0][0].numRejects);
  EXPECT_EQ(1u, stats.stats[0][Mirror::kAnswerOnly].numRpcs);
  EXPECT_EQ(1u, stats.stats[0][Mirror::kReject].numRejects);
  RpcThr::CopyRpcSlabInfo();
  EXPECT_EQ(sizeof(RpcCallContext), stats.slabs[0][0].unitSize);
  for (const auto& exchanges : stats.slabs[1]) EXPECT_LT(0u, exchanges.unitSize);
}

TEST_F(RpcThrTest, ServerThreadMustNotWaitForItself) {
  struct Probe {
    std::atomic<int> err{-1};
    RpcBinding* binding;
  } probe{.err = -1, .binding = Server()};
  GlobalDispatchWA wa;
  // Makes a blocking call on the RPC queue, whose thread would be waiting for itself, so EDEADLK
  // has to come back. probe and wa live on this stack, which is why the test waits below.
  GlobalDispatch::ExecuteAt(
      GlobalDispatch::CpuQ_Rpc,
      [](void* arg, int) {
        auto* const probe = static_cast<Probe*>(arg);
        probe->err = RpcThr::SendRequest(probe->binding, {.program = Echo::kProgram});
      },
      &probe, 0, &wa);
  while (probe.err < 0) std::this_thread::yield();
  EXPECT_EQ(EDEADLK, probe.err);
}

// Takes the place of the client's error handling: after three attempts, the error is final.
void Judge(VexClient*, RpcEvent* event) {
  EXPECT_LT(GlobalDispatch::ServerIndex(MyCpuQid()), 0);
  // numTries counts failures, as a success skips the increment. Two failures and a success end
  // with numTries 2 and err 0, and a third failure ends the event with its error. One of the
  // branches has to run, or the event would never come back.
  if (event->err && ++event->numTries < 3) {
    event->eventQueue->SendRequest(event);
  } else {
    event->eventQueue->EventDone(event);
  }
}

TEST_F(RpcThrTest, EventsEndAfterTheirAttempts) {
  RpcEventQueue queue(nullptr, &Judge);
  const Ipv4AddrMsg request = Request(0);
  Ipv4AddrMsg replies[4];
  RpcEvent events[4];
  std::atomic<int> called{-1};
  for (int i = 0; i < 4; ++i) {
    events[i].binding = Server();
    events[i].rpcProgId = Echo::kProgram;
    events[i].rpcProcId = Echo::kRead;
    events[i].request = &request;
    events[i].response = &replies[i];
  }
  world->cluster.Inject({.program = Echo::kProgram, .times = 2, .reject = RejectUnknown});
  // An event with a callback reports there and isn't handed out by GetEvents, which returns
  // events[0] first further down.
  events[3].cb = [](void* arg, int err) { *static_cast<std::atomic<int>*>(arg) = err; };
  events[3].cbarg = &called;
  queue.SendRequest(&events[3]);
  while (called < 0) std::this_thread::yield();
  EXPECT_EQ(0, called);
  EXPECT_EQ(2, events[3].numTries);

  // Three rejections use up all attempts of events[0], so the two events after it run without
  // faults.
  world->cluster.Inject({.program = Echo::kProgram, .times = 3, .reject = RejectUnknown});
  RpcEvent* ended[3];
  queue.SendRequest(&events[0]);
  ASSERT_EQ(1, queue.GetEvents(1, ended));
  EXPECT_EQ(&events[0], ended[0]);
  EXPECT_EQ(ENOSYS, ended[0]->err);
  queue.SendRequest(&events[1]);
  queue.SendRequest(&events[2]);
  ASSERT_EQ(2, queue.GetEvents(2, ended));
  EXPECT_EQ(0, ended[0]->err + ended[1]->err);
  EXPECT_NE(ended[0], ended[1]);
}

}  // namespace
}  // namespace vexa::fs
