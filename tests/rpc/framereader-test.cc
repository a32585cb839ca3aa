// Gives bytes from a socket to the frame reader of an RPC server, on this thread. No event loop
// runs, so the test controls every pause and every byte.
#include "fs/rpc/framereader.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <random>
#include <utility>

#include "fs/common/cpuq.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

// Two ends of a TCP connection.
struct Link {
  // Port 0 lets the kernel choose a free port, which getsockname then reads for the client. One
  // thread can do both sides, because the kernel completes the client's connection in the
  // listener's backlog before accept is called.
  Link() {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in addr = {};
    addr.sin_family = AF_INET;
    addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t len = sizeof(addr);
    EXPECT_EQ(0, bind(listener, reinterpret_cast<sockaddr*>(&addr), len));
    EXPECT_EQ(0, listen(listener, 1));
    EXPECT_EQ(0, getsockname(listener, reinterpret_cast<sockaddr*>(&addr), &len));
    client = std::make_unique<test::RawClient>(ntohs(addr.sin_port));
    server = accept(listener, nullptr, nullptr);
    close(listener);
  }
  std::unique_ptr<test::RawClient> client;
  // Link doesn't close this descriptor. Record closes it itself, and the other users hand it to
  // AddSocket.
  int server;
};

struct Received {
  uint16_t procedure;
  std::string body;
  std::string data;
  bool operator==(const Received&) const = default;
};

// Takes the data of calls with odd procedure numbers, and answers all calls.
class Recorder : public RpcProgram {
 public:
  static constexpr int kId = 1300;

  Recorder() : RpcProgram(kId) {}

  // Notes the call at once, with empty data. An even procedure is answered directly, so its data
  // is left unread for the frame reader to deal with. An odd one first has GetData fill the buffer
  // and then call Answer.
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedure,
                      uint32_t len, const void* msg) override {
    // Damaged lengths in SurvivesNoise could otherwise demand huge buffers. Such a call is
    // released without being noted or answered.
    if (context->dataLen > 1 << 20) return binding->ReleaseResources(context);
    // The call owns the buffer and the work area that pending operations use, so it lives on the
    // heap until its reply is done with.
    auto* const call = new Call{.context = context, .data = std::string(context->dataLen, '\0')};
    received.push_back({procedure, std::string(static_cast<const char*>(msg), len), ""});
    // An index stays right when received grows and moves its elements, which a pointer wouldn't.
    call->index = received.size() - 1;
    call->recorder = this;
    ++unanswered;
    // From here on data must not be resized, as iov points into it.
    call->iov = {call->data.data(), call->data.size()};
    if (procedure % 2 == 0) {
      Answer(call, 0);
    } else {
      binding->GetData(context, &call->iov, 1, &Answer, call, &call->wa);
    }
  }

  std::vector<Received> received;
  int unanswered = 0;

 private:
  struct Call {
    RpcCallContext* context;
    std::string data;
    size_t index = 0;
    Recorder* recorder = nullptr;
    iovec iov = {};
    RpcWorkArea wa = {};
  };

  static void Answer(void* arg, int err) {
    auto* const call = static_cast<Call*>(arg);
    // After an error the noted data stays empty, so a comparison with the expected calls fails
    // rather than accepting a partly filled buffer.
    if (call->context->procedureId % 2 == 1 && !err) {
      call->recorder->received[call->index].data = call->data;
    }
    // The call can't be deleted before this runs, since SendReply still uses its work area. It
    // also has to run when the connection ends first, or unanswered would stay above 0.
    const auto done = [](void* arg, int) {
      --static_cast<Call*>(arg)->recorder->unanswered;
      delete static_cast<Call*>(arg);
    };
    call->context->conn->binding_->SendReply(call->context, {}, done, call, &call->wa);
  }
};

class FrameReaderTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The test's own thread claims the queue to which the recorder is exported, so calls are
    // handled only inside Dispatch and need no locks.
    ASSERT_TRUE(GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_Rpc));
    server = new RpcServer({});
    server->ExportProgram(&recorder, GlobalDispatch::CpuQ_Rpc);
  }
  void SetUp() override { recorder.received.clear(); }

  // Handles an event and everything that follows from it. False when the connection was closed.
  static bool Arrive(RpcSocket* socket) {
    server->DataArrived(socket);
    // Dispatching may queue replies, and sending them may queue further callbacks. The loop
    // therefore ends only when SendQueued and then Dispatch both report that nothing is left.
    do {
      while (GlobalDispatch::Dispatch(true)) {
      }
    } while (server->rbi().SendQueued() || GlobalDispatch::Dispatch(true));
    return socket->open;
  }

  // The bytes that a peer sends for these calls, and the positions where parts of frames begin.
  static std::string Record(const std::vector<Received>& calls, std::vector<size_t>* borders) {
    Link link;
    std::string bytes;
    for (const Received& call : calls) {
      link.client->Send(Recorder::kId, call.procedure, call.body, call.data);
      char buffer[65536];
      // MSG_DONTWAIT ends the loop once the socket is empty. Draining it after each call also
      // gives the end of that call's frame, from which the borders are counted back: with a body
      // of 100 and data of 1436 bytes, a frame ending at n has borders at n - 1536, n - 1436 and
      // n.
      for (ssize_t got; (got = recv(link.server, buffer, sizeof(buffer), MSG_DONTWAIT)) > 0;) {
        bytes.append(buffer, static_cast<size_t>(got));
      }
      borders->push_back(bytes.size() - call.data.size() - call.body.size());
      borders->push_back(bytes.size() - call.data.size());
      borders->push_back(bytes.size());
    }
    close(link.server);
    return bytes;
  }

  static RpcServer* server;
  static Recorder recorder;
};
RpcServer* FrameReaderTest::server = nullptr;
Recorder FrameReaderTest::recorder;

std::string Bytes(size_t length) {
  std::string bytes(length, '\0');
  // The second term keeps the pattern from repeating every 256 bytes: byte 0 is 0, but byte 256 is
  // 1. Data that lands 256 bytes off is thus noticed.
  for (size_t i = 0; i < length; ++i) bytes[i] = static_cast<char>(i * 31 + (i >> 8));
  return bytes;
}

// Covers each way that the reader can handle a frame.
const std::vector<Received>& Calls() {
  static const std::vector<Received> calls = {
      {1, "", ""},
      {1, Bytes(100), ""},
      {1, Bytes(100), Bytes(1436)},  // the most that is passed on in one piece
      {1, Bytes(100), Bytes(1437)},
      {2, Bytes(100), Bytes(3000)},  // whose data isn't taken
      {1, Bytes(17000), Bytes(20)},  // more than the reader's buffer
      {3, Bytes(5), Bytes(20000)},
      {4, "", Bytes(10)},
      {1, "the end", ""},
  };
  return calls;
}

// Even procedures don't take their data, so the recorder notes none for them, though the peer did
// send it.
std::vector<Received> Expected() {
  std::vector<Received> expected = Calls();
  for (Received& call : expected) {
    if (call.procedure % 2 == 0) call.data.clear();
  }
  return expected;
}

// True for every byte around the borders, and some bytes in between.
bool WorthCutting(size_t at, const std::vector<size_t>& borders) {
  // A border at 200 selects the cuts from 151 to 249. Adding 50 on either side, rather than
  // subtracting, keeps the unsigned numbers from wrapping near 0.
  return at % 101 == 0 || std::any_of(borders.begin(), borders.end(), [at](size_t border) {
           return at + 50 > border && at < border + 50;
         });
}

TEST_F(FrameReaderTest, GoesOnAtAnyByte) {
  std::vector<size_t> borders;
  const std::string stream = Record(Calls(), &borders);
  const std::vector<Received> expected = Expected();
  // Each cut gets a new connection. The first part alone must not close it, even if it ends within
  // a header, and both parts together must give exactly the expected calls.
  for (size_t cut = 1; cut < stream.size(); ++cut) {
    if (!WorthCutting(cut, borders)) continue;
    Link link;
    RpcSocket* const socket = server->AddSocket(link.server, 0, nullptr);
    recorder.received.clear();
    ASSERT_TRUE(link.client->Write(std::string_view(stream).substr(0, cut)));
    ASSERT_TRUE(Arrive(socket)) << cut;
    ASSERT_TRUE(link.client->Write(std::string_view(stream).substr(cut)));
    ASSERT_TRUE(Arrive(socket)) << cut;
    ASSERT_TRUE(recorder.received == expected) << cut;
    socket->conn->CloseConnection(0);
  }
}

// The connection ends after data that wasn't taken, while the answer is being sent.
TEST_F(FrameReaderTest, AnswerEndsWithTheConnection) {
  Link link;
  RpcSocket* const socket = server->AddSocket(link.server, 0, nullptr);
  link.client->Send(Recorder::kId, 2, "", Bytes(3000));
  link.client.reset();
  // No event loop runs to notice the hang-up, so the test sets the flag itself. The call's bytes
  // were sent before the end and must still be handled.
  socket->hungUp = true;
  EXPECT_FALSE(Arrive(socket));
  EXPECT_EQ(1u, recorder.received.size());
  EXPECT_EQ(0, recorder.unanswered);
}

TEST(RoomForMessage, GrowsWithWhatHasArrived) {
  constexpr size_t K = 1024, M = 1024 * K;
  const struct {
    const char* what;
    size_t length, room, others, left;
    // The result is the new room, and an unchanged room means that the message has to wait. Room
    // grows fourfold, up to the length, while it stays within half of what is left: 252M of others
    // plus the next step of 4M is just half of 512M. With 253M a message gets its whole length or
    // nothing more: 496M + 16M fits into 512M, 497M + 16M doesn't.
    size_t expected;
  } cases[] = {
      {"short, beside many unfinished", 16 * K, 0, 512 * M, 16 * K, 16 * K},
      {"short, finished ones take up all", 16 * K, 0, 0, 16 * K - 1, 0},
      {"first step", 16 * M, 0, 0, 512 * M, 64 * K},
      {"next step", 16 * M, 64 * K, 0, 512 * M, 256 * K},
      {"last step", 5 * M, 4 * M, 0, 512 * M, 5 * M},
      {"up to half", 16 * M, 1 * M, 252 * M, 512 * M, 4 * M},
      {"beyond half, it fits in whole", 16 * M, 1 * M, 253 * M, 512 * M, 16 * M},
      {"just fits", 16 * M, 1 * M, 496 * M, 512 * M, 16 * M},
      {"doesn't fit in whole", 16 * M, 1 * M, 497 * M, 512 * M, 1 * M},
      {"a shorter one still fits", 15 * M, 1 * M, 497 * M, 512 * M, 15 * M},
      {"finished ones leave little", 16 * M, 0, 0, 100 * K, 0},
      {"others have more than is left", 16 * M, 4 * M, 20 * M, 10 * M, 4 * M},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.expected, RoomForMessage(c.length, c.room, c.others, c.left)) << c.what;
  }
}

// A peer that sends without a pause must not keep the thread from its other work.
TEST_F(FrameReaderTest, ReadsManyCallsInTurnsWithOtherWork) {
  constexpr int kCalls = 3000;
  Link link;
  RpcSocket* const socket = server->AddSocket(link.server, 0, nullptr);
  // One thread sends everything before it reads anything, so the calls are empty to let all of
  // them fit into the kernel's socket buffers.
  for (int i = 0; i < kCalls; ++i) link.client->Send(Recorder::kId, 2, "", "");
  server->DataArrived(socket);
  int active, idle;
  RpcCallContext::CountSlab(0, 0, &active, &idle);
  // A single DataArrived has to stop before half of the calls are taken in. Arrive then gets the
  // rest, although no new bytes come.
  EXPECT_GT(kCalls / 2, active);
  EXPECT_TRUE(Arrive(socket));
  EXPECT_EQ(size_t{kCalls}, recorder.received.size());
}

TEST_F(FrameReaderTest, RefusesBadFrames) {
  std::vector<size_t> borders;
  const std::string good = Record({{1, "body", "data"}}, &borders);
  const struct {
    const char* what;
    std::vector<std::pair<size_t, int>> bytes;  // positions and their new values
  } cases[] = {
      {"empty frame", {{0, 0}, {1, 0}, {2, 0}, {3, 0}}},
      {"longer than any", {{0, 0xff}}},
      {"header too short", {{4, 0}, {5, 9}}},
      {"header too long", {{2, 0x10}, {4, 2}, {5, 1}}},
      {"body longer than the frame", {{8, 1}}},
      {"check of the header", {{9, good[9] ^ 1}}},
      {"check of the body", {{10, good[10] ^ 1}}},
      // A changed byte of the header has to change its check, too.
      {"version", {{12, 2}, {9, good[9] ^ 3}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    std::string bytes = good;
    // A case may change further bytes so that only the intended rule is broken. For the version,
    // going from 1 to 2 flips the bits 1 ^ 2 = 3, so the same bits are flipped in the check at
    // byte 9.
    for (const auto& [at, byte] : c.bytes) bytes[at] = static_cast<char>(byte);
    Link link;
    RpcSocket* const socket = server->AddSocket(link.server, 0, nullptr);
    // The undamaged frame goes first and must leave the connection open, which shows that it's the
    // changed bytes that close it.
    ASSERT_TRUE(link.client->Write(good));
    ASSERT_TRUE(Arrive(socket));
    ASSERT_TRUE(link.client->Write(bytes));
    EXPECT_FALSE(Arrive(socket));
    // Only the good call was noted. The exchange also empties the list for the next case, as SetUp
    // runs just once for the whole test.
    EXPECT_EQ(1u, std::exchange(recorder.received, {}).size());
  }
}

// It only has to end: sanitizers and assertions in the code check the rest.
TEST_F(FrameReaderTest, SurvivesNoise) {
  std::vector<size_t> borders;
  const std::string stream = Record(Calls(), &borders);
  // The fixed seed repeats the same damage in each run, so a failing round can be reproduced.
  std::mt19937 random(20);
  const auto below = [&random](size_t n) { return random() % n; };
  int closed = 0;
  for (int round = 0; round < 2000; ++round) {
    std::string bytes = stream;
    for (size_t flips = 1 + below(4); flips > 0; --flips) {
      // Mostly where the lengths are.
      const size_t start = below(4) ? borders[below(borders.size())] : 0;
      const size_t at = start + below(80);
      if (at >= bytes.size()) continue;
      bytes[at] = static_cast<char>(random());
      // Some damage has to pass the check.
      if (at + 10 < bytes.size() && below(2)) bytes[at + 1 + below(9)] ^= bytes[at];
    }
    Link link;
    RpcSocket* const socket = server->AddSocket(link.server, 0, nullptr);
    for (size_t at = 0; at < bytes.size() && socket->open;) {
      // A piece may be longer than what remains, and substr then cuts it short. Small and large
      // pieces mix, so frames are interrupted at arbitrary places.
      const size_t len = 1 + below(bytes.size());
      if (!link.client->Write(std::string_view(bytes).substr(at, len))) break;
      Arrive(socket);
      at += len;
    }
    link.client.reset();
    socket->hungUp = true;
    // Counts the rounds in which the reader itself refused the bytes, before it hears of the
    // hang-up. More than 100 of 2000 are required, so that the test can't pass with damage that
    // goes unnoticed.
    closed += !socket->open;
    if (socket->open) Arrive(socket);
    EXPECT_FALSE(socket->open) << round;
  }
  EXPECT_GT(closed, 100);
}

}  // namespace
}  // namespace vexa::fs
