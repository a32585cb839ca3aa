// Anyone can connect to a process that listens. These tests show what strangers can't do to it.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/gtraceprogram.h"
#include "fs/proto/gtrace.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/rpcadmin.pb.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/eventually.h"
#include "tests/support/fewdescriptors.h"
#include "tests/support/network.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

using test::Eventually;
using test::FewDescriptors;
using test::RawClient;

constexpr uint16_t kId = 1600;
// The answers differ in size: 16 KiB for kAnswerMuch, 12 MiB for kAnswerVeryMuch and one byte for
// kNothing. kCallBack also sends the caller a request, kKeep leaves the call open, and kTakeData
// reads the call's data but sends no reply.
constexpr uint16_t kAnswerMuch = 1, kCallBack = 2, kKeep = 3, kNothing = 4, kTakeData = 5,
                   kAnswerVeryMuch = 6;
constexpr uint32_t kDataLen = 1 << 16;

// Runs on the server thread.
class Program : public RpcProgram {
 public:
  Program() : RpcProgram(kId) {}

  // The binding, and for kKeep also the context, is stored before the counter goes up. A test that
  // has seen calls rise therefore finds the values of that call.
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedure, uint32_t,
                      const void*) override {
    last = binding;
    if (procedure == kKeep) kept = context;
    ++calls;  // tests wait for it before they look at the others
    if (procedure == kKeep) return;
    if (procedure == kTakeData) {
      // GetData may finish after this method has returned, so the buffer and its iovec are static.
      // They have room for one call's 65536 bytes, so one such call at a time may be in progress.
      static char room[kDataLen];
      static iovec buffer = {room, sizeof(room)};
      return binding->GetData(context, &buffer, 1, &TookData, context, &dataWA_);
    }
    if (procedure == kCallBack) {
      // The call still gets its one-byte answer below, so the client receives a request and a
      // reply, in no fixed order. callWA_ belongs to the program, so one such request may be under
      // way at a time.
      binding->SendRequest({.program = kId, .procedure = kNothing}, &CalledBack, nullptr, &callWA_);
    }
    // Owns the bytes, the iovec and the work area of one reply, which have to live until SendReply
    // calls back. Constructor and destructor keep unread in step.
    struct Answer {
      std::string bytes;
      iovec iov = {};
      RpcWorkArea wa = {};
      explicit Answer(size_t size) : bytes(size, 'x') { unread += size; }
      ~Answer() { unread -= bytes.size(); }
    };
    auto* const answer = new Answer(procedure == kAnswerMuch       ? 1 << 14
                                    : procedure == kAnswerVeryMuch ? 12 << 20
                                                                   : 1);
    answer->iov = {answer->bytes.data(), answer->bytes.size()};
    binding->SendReply(
        context, {.iov = &answer->iov, .iovlen = 1},
        [](void* arg, int) { delete static_cast<Answer*>(arg); }, answer, &answer->wa);
  }

  static inline std::atomic<int> calls{0};
  static inline std::atomic<size_t> unread{0};  // bytes of answers that aren't sent yet
  static inline std::atomic<RpcBinding*> last{nullptr};
  static inline std::atomic<RpcCallContext*> kept{nullptr};
  static inline std::atomic<int> calledBack{-1};
  static inline std::atomic<int> tookData{-1};

 private:
  static void CalledBack(void*, int err) { calledBack = err; }
  // The context goes back before tookData changes, so whoever sees the result knows that the call
  // is over. The binding comes from last, so no other call to Program may arrive in between.
  static void TookData(void* context, int err) {
    last.load()->ReleaseResources(static_cast<RpcCallContext*>(context));
    tookData = err;
  }
  RpcWorkArea callWA_, dataWA_;
};

// Its thread waits until the gate is open. Every second call gets no answer.
class Gate : public RpcProgram {
 public:
  static constexpr uint16_t kGateId = 1601;
  Gate() : RpcProgram(kGateId) {}

  void Open() {
    open = true;
    open.notify_all();
  }
  // Resets the counter too, so that odd and even calls are counted afresh and a test can compare
  // calls with the number it sent.
  void Close() {
    open = false;
    calls = 0;
  }
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t, uint32_t,
                      const void*) override {
    // Blocks as long as open is false. The server is started with one thread for such programs, so
    // a single call here holds up those behind it.
    open.wait(false);
    // The 1st and 3rd calls are rejected, which the client sees as a reply, and the 2nd and 4th
    // are released without one. Of 20 calls, 10 are answered.
    if (++calls % 2) {
      RpcThr::RejectCall(context);
    } else {
      binding->ReleaseResources(context);
    }
  }

  std::atomic<bool> open{false};
  std::atomic<int> calls{0};
};

Gate gate;

// Keeps its calls for a while.
class Keeper : public RpcProgram {
 public:
  static constexpr uint16_t kKeeperId = 1602;
  Keeper() : RpcProgram(kKeeperId) {}

  void RequestArrived(RpcBinding*, RpcCallContext* context, uint16_t, uint32_t,
                      const void*) override {
    MutexLock lock(mtx_);
    kept_.push_back(context);
  }
  size_t Count() {
    MutexLock lock(mtx_);
    return kept_.size();
  }
  // Ends the kept calls and forgets their contexts, so that none is used twice. Tests that compare
  // Count with a fixed number need an empty list when they start.
  void Answer() {
    MutexLock lock(mtx_);
    for (RpcCallContext* const context : kept_) RpcThr::RejectCall(context);
    kept_.clear();
  }

 private:
  Mutex mtx_;
  std::vector<RpcCallContext*> kept_ VEXA_GUARDED_BY(mtx_);
};

Keeper keeper;

// Counts the contexts in use in the whole process, not those of one program or client. Tests that
// compare it with a limit first wait until it is 0.
int CallsInProgress() {
  int active, idle;
  RpcCallContext::CountSlab(0, 0, &active, &idle);
  return active;
}

class RpcStrangers : public testing::Test {
 protected:
  // Program and keeper are exported on the server's own queue, but gate goes through RpcThr to the
  // single worker thread. That is why Program still answers while the gate is shut.
  static void SetUpTestSuite() {
    hasNetwork = test::EnterPrivateNetwork("strange0", "10.9.0.1");
    const int started = RpcThr::InitializeServer({.processName = "test", .numThreads = 1}, 0);
    ASSERT_LT(0, started);
    port = static_cast<uint16_t>(started);
    static Program program;
    RpcServer::Get(0, 0)->ExportProgram(&program, GlobalDispatch::ServerQid(0));
    RpcServer::Get(0, 0)->ExportProgram(&keeper, GlobalDispatch::ServerQid(0));
    RpcThr::ExportProgram(&gate);
  }
  void SetUp() override { Program::calls = 0; }

  static std::unique_ptr<RawClient> Connect() { return std::make_unique<RawClient>(port); }
  static bool Call(RawClient& client, uint16_t procedure) {
    RawClient::Reply reply;
    return client.Call(kId, procedure, "", "", &reply);
  }

  static inline bool hasNetwork = false;
  static constexpr char kNoNetwork[] = "no right to make a network with several addresses";
  static inline uint16_t port = 0;
};

// ---- Memory

TEST_F(RpcStrangers, AnswersThatNobodyReads) {
  constexpr int kCalls = 8000;
  const auto client = Connect();
  for (int i = 0; i < kCalls; ++i) ASSERT_NE(0u, client->Send(kId, kAnswerMuch, ""));
  int calls;
  // Two equal counts 100 ms apart are taken to mean that the server has stopped accepting calls
  // from this client.
  do {
    calls = Program::calls;
    usleep(100'000);
  } while (calls != Program::calls);
  // At most 999 answers of 16 KiB, about 16 MB, may be made for a client that reads none. All 8000
  // would be 125 MiB.
  EXPECT_GT(1000, calls);

  // The client gets all answers once it reads.
  RawClient::Reply reply;
  for (int i = 0; i < kCalls; ++i) ASSERT_TRUE(client->Receive(&reply)) << i;
  EXPECT_EQ(kCalls, Program::calls);
}

TEST_F(RpcStrangers, ManyWhoReadNothing) {
  // 200 clients with 700 calls each ask for 140,000 answers of 16 KiB, about 2.1 GiB. Less than
  // 600 MiB of that may be held at once.
  constexpr int kCalls = 700;
  const auto patient = Connect();
  for (int i = 0; i < 200; ++i) patient->Send(Keeper::kKeeperId, 1, "");
  ASSERT_TRUE(Eventually([] { return keeper.Count() == 200; }));

  std::vector<std::unique_ptr<RawClient>> clients;
  for (int i = 0; i < 200; ++i) {
    clients.push_back(Connect());
    for (int j = 0; j < kCalls; ++j) ASSERT_NE(0u, clients[i]->Send(kId, kAnswerMuch, ""));
  }
  int calls;
  do {
    calls = Program::calls;
    usleep(100'000);
  } while (calls != Program::calls);
  EXPECT_GT(size_t{600} << 20, Program::unread);
  patient->Send(kId, kNothing, "");

  // Others are still served, and so is everyone who reads at last.
  EXPECT_TRUE(Call(*Connect(), kNothing));
  RawClient::Reply reply;
  for (const auto& client : {clients.front().get(), clients.back().get()}) {
    for (int i = 0; i < kCalls; ++i) ASSERT_TRUE(client->Receive(&reply)) << i;
  }

  // Once they are gone, a peer's next call needn't wait until its long ones end.
  clients.clear();
  // This has to come before keeper answers. Afterwards, the rejection of one of the 200 kept calls
  // would be received here just as well.
  EXPECT_TRUE(patient->Receive(&reply));
  keeper.Answer();
}

// Whatever others do.
TEST_F(RpcStrangers, BusyPeersHaveAllTheirCallsAtOnce) {
  // The kept calls add up to 100 * 90 = 9000 from the peers and 64 + 1 from the busy client. All
  // 9065 have to be open at the same time.
  constexpr int kPeers = 100, kSmall = 90, kLarge = 64;
  std::vector<std::unique_ptr<RawClient>> idle(16);
  for (auto& client : idle) {
    client = Connect();
    ASSERT_NE(0u, client->Send(kId, kAnswerVeryMuch, ""));
  }
  ASSERT_TRUE(Eventually([&] { return Program::unread >= idle.size() * (12 << 20); }));

  std::vector<std::unique_ptr<RawClient>> peers;
  for (int i = 0; i < kPeers; ++i) {
    peers.push_back(Connect());
    for (int j = 0; j < kSmall; ++j) ASSERT_NE(0u, peers[i]->Send(Keeper::kKeeperId, 1, ""));
  }
  EXPECT_TRUE(Eventually([] { return keeper.Count() == kPeers * kSmall; })) << keeper.Count();

  const auto busy = Connect();
  std::thread sender([&] {
    const std::string body(1 << 20, 'x');
    for (int i = 0; i < kLarge; ++i) EXPECT_NE(0u, busy->Send(Keeper::kKeeperId, 1, body));
    // The programs of its calls may ask others something for which those have to ask it, and so on.
    EXPECT_NE(0u, busy->Send(Keeper::kKeeperId, 1, ""));
  });
  // This is EXPECT and not ASSERT, because leaving the test here would destroy a thread that
  // hasn't been joined, which terminates the process.
  EXPECT_TRUE(Eventually([] { return keeper.Count() == kPeers * kSmall + kLarge + 1; }))
      << keeper.Count();
  EXPECT_TRUE(Call(*Connect(), kNothing));
  keeper.Answer();
  sender.join();
  RawClient::Reply reply;
  for (const auto& client : idle) EXPECT_TRUE(client->Receive(&reply));
}

TEST_F(RpcStrangers, OneOfTwoPathsIsDead) {
  if (!hasNetwork || system("ip addr add 10.9.0.4/24 dev strange0") != 0 ||
      system("ip addr add 10.9.0.5/24 dev strange0") != 0) {
    GTEST_SKIP() << kNoNetwork;
  }
  RawClient dead(port, "10.9.0.4"), good(port, "10.9.0.5");
  // Both connections announce the same two addresses, port and number, so that the server can take
  // them for one peer.
  for (RawClient* const path : {&dead, &good}) {
    path->Introduce({0x0a090004, 0x0a090005}, 4711, 1);
    EXPECT_TRUE(Call(*path, kNothing));
  }
  for (int i = 0; i < 700; ++i) dead.Send(kId, kAnswerMuch, "");
  int calls;
  do {
    calls = Program::calls;
    usleep(100'000);
  } while (calls != Program::calls);
  // More than 1 MiB of the 11 MiB asked for has to be stuck. Otherwise the first path wouldn't be
  // dead, and the next check would show nothing.
  EXPECT_LT(size_t{1} << 20, Program::unread);
  EXPECT_TRUE(Call(good, kNothing));
}

TEST_F(RpcStrangers, CallsThatWaitForAThread) {
  ASSERT_TRUE(Eventually([] { return CallsInProgress() == 0; }));
  // Up to 2000 empty calls may be taken in, but just 17 with bodies of MaxMsgLenExtended - 1
  // bytes. The second case closes the connection while its calls still wait.
  const struct {
    int calls;
    size_t length;
    int atOnce;  // at most so many are taken in
    bool closes;
  } cases[] = {
      {10'000, 0, 2000, false},
      {10'000, 0, 2000, true},
      {20, MaxMsgLenExtended - 1, 17, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.calls << " calls of " << c.length << " bytes");
    gate.Close();
    auto client = Connect();
    // Send can block once the server stops reading, so the test thread has to stay free to watch
    // the calls and open the gate.
    std::thread sender([&] {
      const std::string body(c.length, 'x');
      for (int i = 0; i < c.calls; ++i) EXPECT_NE(0u, client->Send(Gate::kGateId, 1, body));
    });
    int waiting;
    // Ends when some calls wait and their number is the same 200 ms later. Zero doesn't count,
    // since the first call may not have arrived yet.
    do {
      waiting = CallsInProgress();
      usleep(200'000);
    } while (waiting == 0 || waiting != CallsInProgress());
    EXPECT_GE(c.atOnce, waiting);
    EXPECT_TRUE(Call(*Connect(), kNothing)) << "others are served";

    if (c.closes) {
      // The sender uses the client, so it has to end before the client is destroyed.
      sender.join();
      client.reset();
    }
    gate.Open();
    if (!c.closes) {
      RawClient::Reply reply;
      // Gate answers every second call, so 5000 of 10,000 or 10 of 20 replies arrive. The sender
      // is joined after that, as it may need the server to read on.
      for (int i = 0; i < c.calls / 2; ++i) ASSERT_TRUE(client->Receive(&reply)) << i;
      sender.join();
    }
    // After a close it isn't known how many calls still reach the gate, so then just the release
    // of their contexts is checked.
    EXPECT_TRUE(Eventually([&] { return c.closes || gate.calls == c.calls; })) << gate.calls;
    EXPECT_TRUE(Eventually([] { return CallsInProgress() == 0; }));
  }
}

TEST_F(RpcStrangers, LargeCallsOfMany) {
  ASSERT_TRUE(Eventually([] { return CallsInProgress() == 0; }));
  gate.Close();
  std::vector<std::unique_ptr<RawClient>> clients(36);
  for (auto& client : clients) client = Connect();
  std::thread sender([&] {
    const std::string body(MaxMsgLenExtended - 1, 'x');
    for (const auto& client : clients) EXPECT_NE(0u, client->Send(Gate::kGateId, 1, body));
  });
  // On a busy machine, the thread sanitizer takes a second or more for each.
  for (int n = 1; n <= 31; ++n) {
    EXPECT_TRUE(Eventually([&] { return CallsInProgress() >= n; })) << n;
  }
  // Gives a 33rd call time to turn up if the server took one. The remaining clients of the 36 have
  // to wait until the gate opens.
  sleep(1);
  EXPECT_GE(32, CallsInProgress());
  EXPECT_TRUE(Call(*Connect(), kNothing)) << "small calls are still taken";
  gate.Open();
  sender.join();
  EXPECT_TRUE(Eventually([&] { return gate.calls == static_cast<int>(clients.size()); }));
}

// The header of the next frame.
RpcHeader ReadHeader(RawClient* client) {
  // The whole frame is read, but what follows the header is dropped. The functions in this one are
  // checked with EXPECT, since ASSERT can't be used where a value is returned.
  std::string frame;
  EXPECT_TRUE(client->ReceiveFrame(&frame));
  FramePrefix prefix;
  EXPECT_EQ(0, prefix.Read(reinterpret_cast<const uint8_t*>(frame.data()), false));
  RpcHeader header;
  EXPECT_TRUE(header.ParseFromArray(frame.data() + FramePrefix::kPlainSize,
                                    static_cast<int>(prefix.hdrLen)));
  return header;
}

// Returns just the prefix and the header. The bytes that msgLen and dataLen announce aren't added,
// so the caller appends them, or leaves them out to make a frame that doesn't end.
std::string Frame(const RpcHeader& header, uint32_t msgLen = 0, uint32_t dataLen = 0) {
  const std::string text = header.SerializeAsString();
  FramePrefix prefix;
  prefix.hdrLen = static_cast<uint32_t>(text.size());
  prefix.hdrXor = ComputeXor(text.data(), text.size());
  prefix.msgLen = msgLen;
  // The total leaves out 4 bytes of the prefix. A header of 30 bytes with msgLen 1000 and no data
  // gives kPlainSize - 4 + 1030.
  prefix.totalLen = FramePrefix::kPlainSize - 4 + prefix.hdrLen + msgLen + dataLen;
  uint8_t bytes[FramePrefix::kPlainSize];
  prefix.Write(bytes, false);
  return std::string(bytes, bytes + sizeof(bytes)) + text;
}

// If both sides stopped reading until the other one reads, they would wait forever.
TEST_F(RpcStrangers, WhoOwesAnAnswerIsReadOn) {
  gate.Close();
  // One round uses calls whose answers pile up unread, the other calls that wait at the closed
  // gate. Either could make the server stop reading this client.
  for (const uint16_t program : {kId, Gate::kGateId}) {
    SCOPED_TRACE(program);
    Program::calledBack = -1;
    const auto client = Connect();
    client->Send(kId, kCallBack, "");
    RpcHeader question = ReadHeader(client.get());
    // The reply to the client's own call may come before the server's request, so one frame that
    // isn't a request is skipped.
    if (!question.request()) question = ReadHeader(client.get());
    ASSERT_TRUE(question.request());

    for (int i = 0; i < 3000; ++i) ASSERT_NE(0u, client->Send(program, kAnswerMuch, ""));
    // The received header, with its request flag cleared, serves as the reply, since it still
    // carries the id of the server's call. It is written behind 3000 calls, so the server has to
    // read past them.
    question.set_request(false);
    ASSERT_TRUE(client->Write(Frame(question)));
    EXPECT_TRUE(Eventually([] { return Program::calledBack == 0; }));
  }
  gate.Open();
  EXPECT_TRUE(Eventually([] { return CallsInProgress() == 0; }));
}

// Peers answer on any of their connections, also on one that they have just opened.
TEST_F(RpcStrangers, AnswersComeOnNewConnections) {
  if (!hasNetwork || system("ip addr add 10.9.0.6/24 dev strange0") != 0) {
    GTEST_SKIP() << kNoNetwork;
  }
  Program::calledBack = -1;
  RawClient first(port, "10.9.0.1"), second(port, "10.9.0.6");
  first.Introduce({0x0a090001, 0x0a090006}, 4712, 1);
  first.Send(kId, kCallBack, "");
  RpcHeader header = ReadHeader(&first);
  if (!header.request()) header = ReadHeader(&first);
  header.set_request(false);
  // These fields have to agree with what the first connection announced: one of its addresses,
  // port 4712 and number 1. They tie the new connection to the peer that was asked.
  header.clear_ipaddr();
  header.add_ipaddr(0x0a090006);
  header.set_port(4712);
  header.set_myid(1);
  ASSERT_TRUE(second.Write(Frame(header)));
  EXPECT_TRUE(Eventually([] { return Program::calledBack == 0; }));
}

RpcHeader FirstRequest(uint16_t procedure) {
  RpcHeader header;
  header.set_version(1);
  header.set_epoch(7);
  // The upper 16 bits hold the program and the lower 16 the procedure, so 1600 << 16 | 4 is
  // 104857604.
  header.set_program_proc(kId << 16 | procedure);
  header.set_request(true);
  // Tests that send this header several times have to advance sequence and callid themselves.
  header.set_sequence(1);
  header.set_callid(1);
  header.set_connid(1);
  return header;
}

// The answer doesn't tell the peer's addresses. The peer has to notice that it gets lost there.
TEST_F(RpcStrangers, AnswersToNoCallEndNewConnections) {
  const auto client = Connect();
  RpcHeader header = FirstRequest(kNothing);
  header.set_request(false);
  ASSERT_TRUE(client->Write(Frame(header)));
  char byte;
  EXPECT_FALSE(client->Read(&byte, 1));
}

TEST_F(RpcStrangers, CallsThatAreStillArrivingAreListed) {
  const auto client = Connect();
  ASSERT_TRUE(client->Write(Frame(FirstRequest(kNothing), 1000)));
  const auto asker = Connect();
  QueryContextsResponse response;
  EXPECT_TRUE(Eventually([&] {
    // Asks again until both calls are listed, since the server may not have read the other
    // client's header yet. Entry 1 is the one whose 1000 bytes don't come.
    EXPECT_EQ(0, asker->Ask(RpcAdminServerProgramId, QueryContextProc, QueryContextsRequest(),
                            &response));
    return response.contexts_size() == 2;  // including the request's own call
  }));
  const RpcContextInfo& part = response.contexts(1);
  EXPECT_EQ(RpcCallContext::ReadingRequest, part.state());
  EXPECT_EQ(kNothing, part.proc());
  EXPECT_EQ(0x7f000001u, part.peeripaddr().ipv4().addr());
}

// Callers may make calls without a time limit, but they can't make others wait for them forever.
TEST_F(RpcStrangers, AnswersToPatientCallersEnd) {
  clk::TestTime time;
  const auto client = Connect();
  RpcHeader header = FirstRequest(kAnswerMuch);
  header.set_donottimeout(true);
  for (uint32_t i = 1; i <= 2000; ++i) {
    header.set_sequence(i);
    header.set_callid(i);
    ASSERT_TRUE(client->Write(Frame(header)));
  }
  int calls;
  // The check for 0 keeps the loop going until the first call has arrived. From then on, last is
  // this client's binding, as nobody else calls Program here.
  do {
    calls = Program::calls;
    usleep(100'000);
  } while (calls == 0 || calls != Program::calls);
  const RpcBinding* const binding = Program::last;
  ASSERT_TRUE(binding->isConnected());
  // Each try moves the test clock on by a second, so the limit is reached without a real wait of
  // that length.
  EXPECT_TRUE(Eventually([&] {
    time.Advance(1000);
    return binding->connectState_ == ConnectState::Unusable;
  }));
}

TEST_F(RpcStrangers, DataOfPatientCallersIsNotAwaitedForEver) {
  clk::TestTime time;
  const auto client = Connect();
  RpcHeader header = FirstRequest(kTakeData);
  header.set_donottimeout(true);
  // Announces 65536 bytes of data and sends none, so GetData stays pending until it gives up with
  // ETIMEDOUT.
  ASSERT_TRUE(client->Write(Frame(header, 0, kDataLen)));
  ASSERT_TRUE(Eventually([] { return Program::calls == 1; }));
  EXPECT_TRUE(Eventually([&] {
    time.Advance(1000);
    return Program::tookData == ETIMEDOUT;
  }));
}

TEST_F(RpcStrangers, FramesThatHardlyBegin) {
  const int64_t start = clk::MonoMs();
  std::vector<std::unique_ptr<RawClient>> clients(40);
  for (auto& client : clients) {
    client = Connect();
    // Each frame announces MaxMsgLenExtended - 1 bytes but brings 13. If an announcement were
    // enough to claim memory, 40 of them would leave no room for the honest client's large call.
    ASSERT_TRUE(
        client->Write(Frame(FirstRequest(kNothing), MaxMsgLenExtended - 1) + "the beginning"));
  }
  const auto honest = Connect();
  RawClient::Reply reply;
  for (const size_t length : {2'000, 100'000, 3'000'000}) {
    EXPECT_TRUE(honest->Call(kId, kNothing, std::string(length, 'x'), "", &reply));
  }
  EXPECT_GT(10'000, clk::MonoMs() - start) << "it had to wait until others lost their connections";
}

TEST_F(RpcStrangers, FramesThatNeverEnd) {
  constexpr int kLarge = 32;  // so many fit into memory
  clk::TestTime time;
  const std::string body(MaxMsgLenExtended - 1, 'x');
  // This is one byte less than announced. slowPart is another 2 MiB shorter, and client 0 sends
  // that rest later to show progress.
  const std::string_view most = std::string_view(body).substr(1);
  const std::string_view slowPart = most.substr(2 << 20);
  std::vector<std::unique_ptr<RawClient>> clients;
  for (int i = 0; i < kLarge; ++i) {
    clients.push_back(Connect());
    ASSERT_TRUE(clients[i]->Write(Frame(FirstRequest(kNothing), MaxMsgLenExtended - 1)));
    ASSERT_TRUE(clients[i]->Write(i == 0 ? slowPart : most));
  }
  RawClient::Reply reply;
  EXPECT_TRUE(Connect()->Call(kId, kNothing, std::string(16'000, 'x'), "", &reply));

  // Whoever is slow keeps the connection, even if others have to wait. Of those that don't get on,
  // the oldest has to go.
  time.Advance(5000);
  ASSERT_TRUE(clients[0]->Write(most.substr(slowPart.size())));
  std::atomic<bool> served{false};
  // This call is as large as the 32 unfinished ones, so one of those has to go before it is
  // served. The clock then moves in small steps of 100 ms, as just one may be dropped.
  std::thread last([&] {
    RawClient::Reply reply;
    served = Connect()->Call(kId, kNothing, body, "", &reply);
  });
  EXPECT_TRUE(Eventually([&] {
    time.Advance(100);
    return served.load();
  }));
  last.join();
  char byte;
  // Client 1 is the oldest of those that sent nothing after the 5 seconds. Clients 0 and 2 still
  // lack one byte, which they send now to get their answers.
  EXPECT_FALSE(clients[1]->Read(&byte, 1));
  for (const int i : {0, 2}) {
    ASSERT_TRUE(clients[i]->Write("x"));
    EXPECT_TRUE(clients[i]->Receive(&reply)) << "only one had to go";
  }
}

TEST_F(RpcStrangers, ManyConnectionsInTurn) {
  clk::TestTime time;
  // Makes one call on a connection of its own and returns the binding it came in on. Program sets
  // last before it counts the call, so last belongs to this visit once calls has changed. The
  // connection closes on return.
  const auto visit = [](uint16_t procedure) {
    const int before = Program::calls;
    const auto client = Connect();
    client->Send(kId, procedure, "");
    while (Program::calls == before) std::this_thread::yield();
    return Program::last.load();
  };
  RpcBinding* const held = visit(kKeep);
  std::set<RpcBinding*> seen;
  for (int i = 0; i < 4500; ++i) seen.insert(visit(kNothing));
  time.Advance(2000);
  int again = 0;
  RpcBinding* gone = nullptr;  // by the end of the loop
  for (int i = 0; i < 1000; ++i) {
    RpcBinding* const binding = visit(kNothing);
    ASSERT_NE(held, binding);
    again += static_cast<int>(seen.count(binding));
    if (i == 900) gone = binding;
  }
  EXPECT_LT(300, again);

  // The kept call still needs its binding, however old that is. The bindings made after it are
  // reused.
  time.Advance(901'000);
  // The clock has moved by just over 15 minutes. Visits go on until the binding from visit 901
  // comes back, or until 20,000 have passed without it.
  int more = 0;
  while (visit(kNothing) != gone && more < 20'000) ++more;
  EXPECT_LT(more, 20'000);
  EXPECT_EQ(ConnectState::Unusable, held->connectState_);
  // The connection is gone, but the kept call still counts as a user of the binding until it is
  // released below.
  EXPECT_EQ(1, held->callers_);
  held->ReleaseResources(Program::kept);
}

// ---- Descriptors

TEST_F(RpcStrangers, IdleConnectionsLeaveDescriptors) {
  // 250 connections with both ends in this process need 500 descriptors. The limit is 400, so the
  // server has to close some of the idle ones.
  constexpr int kLimit = 400, kIdle = 250;
  const auto talker = Connect();
  EXPECT_TRUE(Call(*talker, kNothing));
  const FewDescriptors few(kLimit);

  // Both ends belong to this process.
  std::vector<std::unique_ptr<RawClient>> idle;
  for (int i = 0; i < kIdle; ++i) {
    idle.push_back(Connect());
    EXPECT_TRUE(Call(*talker, kNothing));  // by then the server has accepted the previous one
  }
  std::vector<int> files;
  // A fifth of the limit, 80 descriptors, has to be available for other uses. Once they run out,
  // open fails from there on, so it is enough to look at the last result.
  for (int i = 0; i < kLimit / 5; ++i) files.push_back(open("/dev/null", O_RDONLY));
  EXPECT_LE(0, files.back()) << errno;
  for (const int file : files) close(file);
  char byte;
  EXPECT_FALSE(idle.front()->Read(&byte, 1));
  EXPECT_TRUE(Call(*idle.back(), kNothing));
  EXPECT_TRUE(Call(*talker, kNothing));
}

// Clients without a valid ticket are treated like silent ones.
TEST_F(RpcStrangers, RefusedTicketsLeaveDescriptors) {
  constexpr int kLimit = 400, kRefused = 250;
  FramePrefix prefix;
  prefix.sealed = true;
  prefix.ticketLen = 64;
  prefix.hdrLen = 32;
  prefix.totalLen = FramePrefix::kSecureSize - 4 + prefix.ticketLen + prefix.hdrLen;
  uint8_t bytes[FramePrefix::kSecureSize];
  prefix.Write(bytes, true);
  const std::string frame = std::string(bytes, bytes + sizeof(bytes)) +
                            std::string(prefix.ticketLen + prefix.hdrLen, 'x');

  const auto talker = Connect();
  EXPECT_TRUE(Call(*talker, kNothing));
  const FewDescriptors few(kLimit);
  // Switched on after the talker's first call and off before its last, as the talker shows no
  // ticket. The flag holds for the whole process, so later tests need it restored.
  RpcServer::partOfSecureCluster = true;
  std::vector<std::unique_ptr<RawClient>> refused;
  int answers = 0;
  for (int i = 0; i < kRefused; ++i) {
    refused.push_back(Connect());
    char byte;
    // Counts the clients that could send their frame and got at least one byte back. With two ends
    // for each of 250 clients, places have to be freed on the way.
    answers += refused.back()->Write(frame) && refused.back()->Read(&byte, 1);
  }
  RpcServer::partOfSecureCluster = false;
  EXPECT_EQ(kRefused, answers) << "the others found no place";
  EXPECT_TRUE(Call(*talker, kNothing));
}

// ---- Orders

TEST_F(RpcStrangers, OthersHostsChangeNothing) {
  if (!hasNetwork || system("ip addr add 10.9.0.2/24 dev strange0") != 0)
    GTEST_SKIP() << kNoNetwork;
  RawClient outside(port, "10.9.0.2"), inside(port);
  const int before = rpcLogLevel;
  RpcTraceRequest trace;
  RpcTraceResponse level;
  trace.set_level(1);
  // The refusal concerns the change and not the procedure as such: the same request with level -1
  // succeeds below.
  EXPECT_EQ(EPERM, outside.Ask(RpcAdminServerProgramId, TraceLevelProc, trace, &level));
  EXPECT_EQ(before, rpcLogLevel);
  trace.set_level(-1);
  EXPECT_EQ(0, outside.Ask(RpcAdminServerProgramId, TraceLevelProc, trace, &level));
  RemoveBindingRequest removal;
  RemoveBindingResponse removed;
  removal.set_host(0x0a090909);
  EXPECT_EQ(EPERM,
            outside.Ask(RpcAdminServerProgramId, RemoveIpFromBindingProc, removal, &removed));
  // ENOENT shows that the inside client got past the check of its rights, and that there was just
  // no binding to remove.
  EXPECT_EQ(ENOENT,
            inside.Ask(RpcAdminServerProgramId, RemoveIpFromBindingProc, removal, &removed));
}

TEST_F(RpcStrangers, OtherHostsNeitherReadNorSetTheTrace) {
  if (!hasNetwork || system("ip addr add 10.9.0.3/24 dev strange0") != 0)
    GTEST_SKIP() << kNoNetwork;
  ASSERT_EQ(0, InitGT(nullptr, "/dev/null", 64));
  RpcThr::ExportProgram(new GTraceProgram);
  RawClient outside(port, "10.9.0.3"), inside(port);
  const int before = GTrace::GetModuleLevel(0);
  GTraceRequest request;
  GTraceResponse response;
  request.set_module("all");
  request.set_level("DEBUG");
  // print comes last, so the request still asks for a print after the loop, where the inside
  // client expects trace data.
  for (const auto type : {GTraceRequest::setLevel, GTraceRequest::print}) {
    request.set_reqtype(type);
    request.set_size(4);
    EXPECT_EQ(EPERM, outside.Ask(GTraceProgramId, GTraceProc, request, &response));
    EXPECT_FALSE(response.has_tracedata());
  }
  EXPECT_EQ(before, GTrace::GetModuleLevel(0));
  EXPECT_EQ(0, inside.Ask(GTraceProgramId, GTraceProc, request, &response));
  EXPECT_TRUE(response.has_tracedata());

  // In a secure cluster, callers have to show a ticket for that.
  RpcServer::partOfSecureCluster = true;
  EXPECT_EQ(EPERM, inside.Ask(GTraceProgramId, GTraceProc, request, &response));
  RpcServer::partOfSecureCluster = false;
}

TEST_F(RpcStrangers, BadFramesDoNotFillTheLog) {
  FILE* const log = tmpfile();
  SetRpcLogStream(log);
  for (int i = 0; i < 90; ++i) {
    const auto client = Connect();
    // Sends a whole plain prefix of 0xff bytes. Read fails once the server has closed the
    // connection, so each bad frame is dealt with before the next client comes.
    client->Write(std::string(FramePrefix::kPlainSize, '\xff'));
    char byte;
    EXPECT_FALSE(client->Read(&byte, 1));
  }
  // The stream is put back before the file is read, so that no further lines go into it meanwhile.
  SetRpcLogStream(stderr);
  fflush(log);
  rewind(log);
  int lines = 0;
  for (int c; (c = fgetc(log)) != EOF;) lines += c == '\n';
  EXPECT_LE(1, lines);
  EXPECT_GE(5, lines);
}

}  // namespace
}  // namespace vexa::fs
