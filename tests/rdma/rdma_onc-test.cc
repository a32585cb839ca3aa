// ONC calls over RDMA, from a client in this test that implements the protocol itself.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <time.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "fs/common/thread.h"
#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rdma/onc_header.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/verbs.h"
#include "fs/rpc/rpcserver.h"
#include "tests/rdma/simulated/simulated.h"
#include "tests/support/eventually.h"
#include "tests/support/network.h"

namespace vexa::fs {
namespace {

// Runs an ONC server over a simulated device and talks to it with messages that are put together
// word by word. The first test feeds the header parser directly. The others use one server shared
// by the whole suite: Onc::Call builds a message, Client sends it and polls for the answer, and
// Program fetches and answers as many bytes as the last two words of the call demand. Both of its
// transfers use the global pages, so a test compares them with the client's memory to see what was
// moved.
constexpr size_t kMiB = 1 << 20;
constexpr uint16_t kRdmaPort = 20049;

using Words = std::vector<uint32_t>;

// Each word is turned to network byte order, so the tests can write messages as plain numbers.
std::string Bytes(const Words& words) {
  std::string bytes;
  for (const uint32_t word : words) {
    const uint32_t big = htonl(word);
    bytes.append(reinterpret_cast<const char*>(&big), 4);
  }
  return bytes;
}

// The index counts words, not bytes. Beyond the end the result is 0, so a reply that is too short
// fails a comparison instead of being read out of bounds.
uint32_t WordAt(const std::string& bytes, size_t index) {
  uint32_t word = 0;
  if (bytes.size() >= index * 4 + 4) memcpy(&word, bytes.data() + index * 4, 4);
  return ntohl(word);
}

// ================ Headers

TEST(OncHeader, IsReadAsFarAsItGoes) {
  // The four words of a segment are key, length, and the upper and lower half of the address, as
  // in Client::Segment.
  const Words segment = {5, 4096, 0, 64};
  Words words = {77, 1, 32, 0};
  for (const uint32_t position : {40u, 48u}) {
    words.insert(words.end(), {1, position});
    words.insert(words.end(), segment.begin(), segment.end());
  }
  // The 0 ends the read list, then 1 announces a write chunk and 2 is the number of its segments.
  words.insert(words.end(), {0, 1, 2});
  words.insert(words.end(), segment.begin(), segment.end());
  // The second segment has key 6, length 100 and address halves 1 and 2, which makes the offset
  // 2^32 + 2. The zeros end the write list and say that there is no reply chunk. In total 4 + 12 +
  // 3 + 4 + 6 = 29 words, or 116 bytes.
  words.insert(words.end(), {6, 100, 1, 2, 0, 0});
  const std::string bytes = Bytes(words);
  ASSERT_EQ(116u, bytes.size());
  const auto parse = [](const std::string& message, OncRdmaHeader* header) {
    // A copy of exactly this size, so that reads beyond its end are noticed.
    const std::unique_ptr<uint8_t[]> copy(new uint8_t[message.size()]);
    memcpy(copy.get(), message.data(), message.size());
    return OncParseRdmaHeader(copy.get(), static_cast<uint32_t>(message.size()), header);
  };
  const auto* const data = reinterpret_cast<const uint8_t*>(bytes.data());
  OncRdmaHeader header;
  ASSERT_EQ(0, OncParseRdmaHeader(data, 116, &header));
  EXPECT_EQ(116u, header.size);
  EXPECT_EQ(2, header.reads.count);
  EXPECT_EQ(8192u, header.reads.length());
  EXPECT_EQ(2, header.write.count);
  EXPECT_EQ((uint64_t{1} << 32) + 2, header.write.at(1).offset);
  EXPECT_EQ(0, header.reply.count);
  // A header cut off at any byte, down to the empty message, must be refused.
  for (size_t len = 0; len < bytes.size(); ++len) {
    EXPECT_EQ(RDMA_ERR_BADHEADER, parse(bytes.substr(0, len), &header)) << len;
  }

  std::minstd_rand random(3);
  // The damage may leave a valid header, so the result itself isn't checked, just that an accepted
  // header doesn't claim to be longer than the message. The fixed seed makes a failure repeatable.
  for (int i = 0; i < 20'000; ++i) {
    std::string damaged = bytes;
    for (int k = 0; k < 3; ++k) damaged[random() % damaged.size()] = static_cast<char>(random());
    if (parse(damaged, &header) == 0) {
      EXPECT_LE(header.size, damaged.size());
    }
  }
  words[1] = 2;
  EXPECT_EQ(RDMA_ERR_VERS, parse(Bytes(words), &header));
  // Two write chunks.
  const Words two = {1, 1, 1, 0, 0, 1, 1, 5, 10, 0, 0, 1, 1, 5, 10, 0, 0, 0, 0};
  EXPECT_EQ(RDMA_ERR_BADHEADER, parse(Bytes(two), &header));
  // As long as the message, so that there is no room for the reply.
  Words longest = {77, 1, 32, 0, 0, 1, 250};
  // Seven words, 250 segments of four words and two closing zeros make 1009 words, or 4036 bytes.
  // The header is complete, and is refused for its length alone.
  longest.resize(7 + 250 * 4 + 2);
  EXPECT_EQ(RDMA_ERR_BADHEADER, parse(Bytes(longest), &header));
}

// ================ Calls

char* pages;  // registered memory with the program's data

// After its six words, a call has two numbers: how many bytes to fetch, and how many to answer.
class Program : public RpcProgram {
 public:
  // Has to be the program number that Onc::Call writes into its messages.
  Program() : RpcProgram(100003) {}

  // Starts a chain of callbacks: GetData fills the pages and calls Answer, which sends the reply,
  // and the callback of that deletes the Call. A rejected call never enters the chain, so it is
  // deleted at once.
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedure,
                      uint32_t len, const void* msg) override {
    const std::string text(static_cast<const char*>(msg), len);
    auto* const call = new Call{.binding = binding, .context = context};
    call->answer = WordAt(text, 7);
    if (procedure == 9) {
      binding->RejectCall(context);
      delete call;
      return;
    }
    // Many small buffers, as a request takes at most sixteen.
    const size_t fetch = WordAt(text, 6);
    // For 1 MiB + 500 = 1049076 bytes this gives 1050 buffers, the last one with 76 bytes. With
    // nothing to fetch the list stays empty, and GetData is called all the same, so that Answer
    // runs in either case.
    for (size_t at = 0; at < fetch; at += 1000) {
      call->iov.push_back({pages + at, std::min<size_t>(1000, fetch - at)});
    }
    binding->GetData(context, call->iov.data(), static_cast<int>(call->iov.size()), &Answer, call,
                     &call->wa);
  }

 private:
  // Lives on the heap because the buffer list and the work area are handed to calls that finish
  // later. One work area is enough for both, since the reply is started from the callback of the
  // fetch.
  struct Call {
    RpcBinding* binding;
    RpcCallContext* context;
    size_t answer = 0;
    std::vector<iovec> iov = {};
    RpcWorkArea wa = {};
  };
  // Passes the result of the fetch on to the client as the third word of the reply, where the
  // tests expect 0.
  static void Answer(void* arg, int err) {
    auto* const call = static_cast<Call*>(arg);
    const std::string head = Bytes({77, 1, static_cast<uint32_t>(err)});
    uint8_t* const out = call->context->replyBuf;
    // The start of the reply buffer is left free for the RDMA header, and the program's twelve
    // bytes follow it. The first buffer of the list spans both parts.
    const size_t front = call->context->rdmaHeaderSize;
    memcpy(out + front, head.data(), head.size());
    call->iov = {{out, front + head.size()}};
    for (size_t at = 0; at < call->answer; at += 5000) {
      call->iov.push_back({pages + at, std::min<size_t>(5000, call->answer - at)});
    }
    const auto sent = [](void* arg, int) { delete static_cast<Call*>(arg); };
    call->binding->SendONCReply(call->context, call->iov.data(), static_cast<int>(call->iov.size()),
                                sent, call, &call->wa);
  }
};

// A connection made with plain verbs calls, without any code of the server. It polls one
// completion queue for both directions and is meant for one thread with one call at a time.
class Client {
 public:
  // Connects step by step. Next() blocks until the event of a step has come, because the route
  // needs the resolved address, and the queue pair needs the device that the resolution assigns to
  // the id. A refusal leaves connected false, and the destructor still cleans up.
  explicit Client(size_t size = 2 * kMiB) : memory(size, '\0') {
    channel_ = rdma_create_event_channel();
    rdma_create_id(channel_, &id_, nullptr, RDMA_PS_TCP);
    sockaddr_in to = {};
    to.sin_family = AF_INET;
    to.sin_port = htons(kRdmaPort);
    to.sin_addr.s_addr = htonl(10 << 24 | 9 << 16 | 1);
    rdma_resolve_addr(id_, nullptr, reinterpret_cast<sockaddr*>(&to), 1000);
    Next();
    rdma_resolve_route(id_, 1000);
    Next();
    cq_ = ibv_create_cq(id_->verbs, 256, nullptr, nullptr, 0);
    ibv_qp_init_attr attr = {};
    attr.send_cq = attr.recv_cq = cq_;
    attr.cap = {64, 64, 1, 1, 0};
    rdma_create_qp(id_, id_->pd, &attr);
    // Remote access is needed because the server itself reads the read chunks and writes the write
    // and reply chunks. The parentheses around the name prevent the expansion of a function-like
    // macro.
    mr_ = (ibv_reg_mr)(id_->pd, memory.data(), memory.size(),
                       IBV_ACCESS_LOCAL_WRITE | IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE);
    // Answers are received in the first 4096 bytes, and messages to send are placed from byte 4096
    // on, so a call can't overwrite its answer.
    messages_.resize(3 * 4096);
    messagesMr_ = (ibv_reg_mr)(id_->pd, messages_.data(), messages_.size(), IBV_ACCESS_LOCAL_WRITE);
    rdma_conn_param param = {};
    rdma_connect(id_, &param);
    connected = Next() == RDMA_CM_EVENT_ESTABLISHED;
  }
  // The queue pair has to go before its id and before the completion queue it uses, and the event
  // channel goes last, after its id.
  ~Client() {
    rdma_disconnect(id_);
    rdma_destroy_qp(id_);
    rdma_destroy_id(id_);
    ibv_dereg_mr(mr_);
    ibv_dereg_mr(messagesMr_);
    ibv_destroy_cq(cq_);
    rdma_destroy_event_channel(channel_);
  }

  // Describes a part of memory that the server may access, in the order in which the header wants
  // it.
  Words Segment(size_t offset, size_t len) const {
    const uint64_t address = reinterpret_cast<uint64_t>(memory.data() + offset);
    return {mr_->rkey, static_cast<uint32_t>(len), static_cast<uint32_t>(address >> 32),
            static_cast<uint32_t>(address)};
  }
  // Sends the message and returns the answer; empty when the connection breaks.
  std::string Call(const std::string& message) {
    ibv_sge in = {reinterpret_cast<uint64_t>(messages_.data()), 4096, messagesMr_->lkey};
    ibv_recv_wr recv = {1, nullptr, &in, 1};
    ibv_recv_wr* badRecv;
    // The receive has to be posted before the message is sent, as the answer could otherwise come
    // before there is a place for it.
    EXPECT_EQ(0, ibv_post_recv(id_->qp, &recv, &badRecv));
    Send(message);
    std::string answer;
    // One completion belongs to the send and one to the receive, in either order. If the
    // connection breaks, both are flushed with an error, so the loop ends and the answer stays
    // empty. An earlier Send() on the same client would leave a completion that is wrongly counted
    // here.
    for (int left = 2; left > 0;) {
      ibv_wc wc;
      if (ibv_poll_cq(cq_, 1, &wc) == 0) continue;
      --left;
      if (wc.wr_id == 1 && wc.status == IBV_WC_SUCCESS)
        answer.assign(messages_.data(), wc.byte_len);
    }
    return answer;
  }
  // Doesn't wait for the completion, so the buffer must not be filled again before Call() or the
  // destructor has dealt with this message.
  void Send(const std::string& message) {
    memcpy(messages_.data() + 4096, message.data(), message.size());
    ibv_sge out = {reinterpret_cast<uint64_t>(messages_.data() + 4096),
                   static_cast<uint32_t>(message.size()), messagesMr_->lkey};
    ibv_send_wr send = {};
    send.wr_id = 2;
    send.sg_list = &out;
    send.num_sge = 1;
    send.opcode = IBV_WR_SEND;
    send.send_flags = IBV_SEND_SIGNALED;
    ibv_send_wr* bad;
    EXPECT_EQ(0, ibv_post_send(id_->qp, &send, &bad));
  }

  // Registered by address in the constructor, so tests may change its bytes but must not make it
  // grow or assign to it.
  std::string memory;
  bool connected = false;

 private:
  int Next() {
    rdma_cm_event* event;
    if (rdma_get_cm_event(channel_, &event) != 0) return -1;
    // The type is copied first, because acknowledging frees the event.
    const int type = event->event;
    rdma_ack_cm_event(event);
    return type;
  }

  rdma_event_channel* channel_ = nullptr;
  rdma_cm_id* id_ = nullptr;
  ibv_cq* cq_ = nullptr;
  ibv_mr* mr_ = nullptr;
  ibv_mr* messagesMr_ = nullptr;
  std::string messages_;
};

// The server and its two threads start once and serve all tests of the suite, so a test has to
// undo what it changes in the server.
class Onc : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    if (!test::NeedPrivateNetwork("eth1", "10.9.0.1")) return;
    setenv("SIMULATED_RDMA", "sim0:eth1", 1);
    setenv("VEXA_RDMA_SUPPORT", "true", 1);
    InitRdmaHelper(false);
    pages = static_cast<char*>(
        mmap(nullptr, 2 * kMiB, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    RpcServer* const server = server_ = new RpcServer({});
    ASSERT_GT(server->ListenOn(0), 0);
    ASSERT_GT(server->ListenONC(0, kRdmaPort), 0);
    ASSERT_TRUE(RdmaServer::Get(0, 0));
    ASSERT_TRUE(RdmaServer::Get(0, 0, true));
    // The server for ONC is the one that Get returns with true as its third argument. The other
    // one must not have taken its port.
    EXPECT_NE(kRdmaPort, RdmaServerHelper::RdmaServerPort(RdmaServer::Get(0, 0)));
    g_RdmaHelper->RegisterMemoryFunc(0, pages, 2 * kMiB);
    server->ExportProgram(new Program, GlobalDispatch::CpuQ_FS);
    // One thread runs the server, the other works off the queue to which the program was exported.
    // Without the second, calls would arrive but not be answered.
    ASSERT_EQ(0, StartThread("server", [server] { server->Run(); }));
    ASSERT_EQ(0, StartThread("program", [] {
                if (GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS)) {
                  GlobalDispatch::Dispatch(true);
                }
              }));
  }
  // When all clients are gone, everything that served them has to be gone, too.
  void TearDown() override {
    // The clients are locals of the tests and already destroyed here, but the server may notice
    // that later, hence the repeated checks.
    EXPECT_TRUE(test::Eventually([] { return sim::CountObjects().queuePairs == 0; }));
    EXPECT_TRUE(test::Eventually([] { return RdmaServer::Get(0, 0, true)->ouRecvs == 0; }));
  }

  static inline RpcServer* server_ = nullptr;

  // The parameter header holds just the chunk lists, since the four words before them are the same
  // in each call. {0, 0, 0} stands for no read, write or reply chunks. Procedure 9 is the one that
  // Program rejects.
  static std::string Call(Words header, uint32_t fetch, uint32_t answer, uint32_t procedure = 1) {
    Words words = {77, 1, 32, 0};
    words.insert(words.end(), header.begin(), header.end());
    words.insert(words.end(), {77, 0, 2, 100003, 3, procedure, fetch, answer});
    return Bytes(words);
  }
  static Words Join(std::initializer_list<Words> parts) {
    Words all;
    for (const Words& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
  }
};

TEST_F(Onc, AnswersInEachForm) {
  Client client;
  ASSERT_TRUE(client.connected);
  // The pattern repeats after 768 bytes, which divides neither 1000 nor 4096 nor 5000, so a piece
  // of data that lands one place too far is noticed.
  for (size_t i = 0; i < kMiB; ++i) client.memory[i] = static_cast<char>(i * 7 / 3);

  // 1 MiB from two read chunks, and an inline answer. The rest of the buffers is cleared.
  memset(pages, 'o', 2 * kMiB);
  std::string reply = client.Call(Call(Join({{1, 40},
                                             client.Segment(0, kMiB - 5000),
                                             {1, 40},
                                             client.Segment(kMiB - 5000, 5000),
                                             {0, 0, 0}}),
                                       kMiB + 500, 100));
  // Seven words of header with three empty lists, the twelve bytes from Answer, and the data.
  ASSERT_EQ(28u + 12 + 100, reply.size());
  EXPECT_EQ(Words({77, 1, 128, 0, 0, 0, 0, 77, 1, 0}),
            (Words{WordAt(reply, 0), WordAt(reply, 1), WordAt(reply, 2), WordAt(reply, 3),
                   WordAt(reply, 4), WordAt(reply, 5), WordAt(reply, 6), WordAt(reply, 7),
                   WordAt(reply, 8), WordAt(reply, 9)}));
  EXPECT_EQ(0, memcmp(client.memory.data(), pages, kMiB));
  // The pages were filled with 'o' before, so zeros prove that the 500 bytes beyond the chunks
  // were really cleared.
  EXPECT_EQ(std::string(500, '\0'), std::string(pages + kMiB, 500));
  EXPECT_EQ(0, memcmp(reply.data() + 40, pages, 100));

  // 1 MiB to a write chunk; the reply chunk isn't used.
  reply = client.Call(Call(Join({{0, 1, 2},
                                 client.Segment(kMiB, 4096),
                                 client.Segment(kMiB + 4096, kMiB - 4096),
                                 {0, 1, 1},
                                 client.Segment(0, 4096)}),
                           0, kMiB - 10));
  // The header now has 17 words, as it returns the write chunk with its two segments. Words 8 and
  // 12 are the lengths, and the last one is reduced to what was written. Only the twelve bytes
  // from Answer are inline.
  ASSERT_EQ(68u + 12, reply.size());
  EXPECT_EQ(uint32_t{RDMA_MSG}, WordAt(reply, 3));
  EXPECT_EQ(2u, WordAt(reply, 6));
  EXPECT_EQ(4096u, WordAt(reply, 8));
  EXPECT_EQ(kMiB - 4096 - 10, WordAt(reply, 12));
  EXPECT_EQ(0, memcmp(client.memory.data() + kMiB, pages, kMiB - 10));

  // A chunk needs no room for the bytes that pad the last word of the data.
  memcpy(pages, "12345\0\0\0", 8);
  // This byte lies just behind the chunk of five bytes and must survive the reply of eight.
  client.memory[5] = 'x';
  const std::string call = Call(Join({{0, 1, 1}, client.Segment(0, 5), {0, 0}}), 0, 8);
  reply = client.Call(call);
  ASSERT_EQ(52u + 12, reply.size());
  EXPECT_EQ(5u, WordAt(reply, 8));
  EXPECT_EQ("12345x", client.memory.substr(0, 6));
  // With a last byte that isn't zero, the three bytes beyond the chunk no longer pass as padding,
  // and the same call fails.
  pages[7] = '8';
  EXPECT_EQ(uint32_t{RDMA_ERROR}, WordAt(client.Call(call), 3));

  // The whole reply goes to the reply chunk.
  reply = client.Call(Call(Join({{0, 0, 1, 3},
                                 client.Segment(0, 4096),
                                 client.Segment(4096, 4096),
                                 client.Segment(8192, 4096)}),
                           0, 5000 - 12));
  // Two of the three segments come back, as 5000 bytes with the head take 4096 in the first and
  // 904 in the second. That makes 16 words of header and nothing after it.
  ASSERT_EQ(64u, reply.size());
  EXPECT_EQ(uint32_t{RDMA_NOMSG}, WordAt(reply, 3));
  EXPECT_EQ(2u, WordAt(reply, 7));
  EXPECT_EQ(904u, WordAt(reply, 13));
  EXPECT_EQ(Bytes({77, 1, 0}), client.memory.substr(0, 12));
  EXPECT_EQ(0, memcmp(client.memory.data() + 12, pages, 5000 - 12));
}

TEST_F(Onc, TellsErrors) {
  Client client;
  // A reply that can't be delivered and a rejected call give these seven words. A header that
  // can't be parsed gives five, with the error code at the end.
  const std::string error = Bytes({77, 1, 128, RDMA_ERROR, 0, 0, 0});
  EXPECT_EQ(error, client.Call(Call({0, 0, 0}, 0, 4090))) << "too long for a message";
  EXPECT_EQ(error, client.Call(Call(Join({{0, 1, 1}, client.Segment(0, 100), {0, 0}}), 0, 101)))
      << "too long for the chunk";
  EXPECT_EQ(error, client.Call(Call({0, 0, 0}, 0, 0, 9))) << "rejected";
  EXPECT_EQ(Bytes({77, 1, 128, RDMA_ERROR, RDMA_ERR_BADHEADER}),
            client.Call(Call({0, 1, 1000}, 0, 0)));
  EXPECT_EQ(28u + 12, client.Call(Call({0, 0, 0}, 0, 0)).size()) << "and lives on";
  // An invalid key breaks the connection, and the program gets an error.
  EXPECT_EQ("", client.Call(Call({1, 40, 1, 100, 0, 64, 0, 0, 0}, 100, 0)));
}

// Its receives are always posted, but waiting for them must not take processor time.
TEST_F(Onc, AnIdleClientTakesNoTime) {
  Client client;
  EXPECT_EQ(140u, client.Call(Call({0, 0, 0}, 0, 100)).size());
  // Lets work that is left over from the call end before the measurement.
  usleep(20'000);
  timespec before, after;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &before);
  usleep(500'000);
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &after);
  const double seconds = static_cast<double>(after.tv_sec - before.tv_sec) +
                         static_cast<double>(after.tv_nsec - before.tv_nsec) / 1e9;
  // The clock counts all threads of the process. One that polls without pause would use about 0.5
  // seconds in this time, ten times the limit.
  EXPECT_LT(seconds, 0.05);
  EXPECT_EQ(140u, client.Call(Call({0, 0, 0}, 0, 100)).size());
}

TEST_F(Onc, OnlyThoseWhoMayCallConnect) {
  for (const char* const subnets : {"10.8.0.0/16", static_cast<const char*>(nullptr)}) {
    ASSERT_EQ(0, server_->AcceptONCRequestsOnlyFrom(subnets));
    EXPECT_FALSE(Client().connected);
  }
  ASSERT_EQ(0, server_->AcceptONCRequestsOnlyFrom("10.9.0.0/16"));
  EXPECT_TRUE(Client().connected);
  ASSERT_EQ(0, server_->AcceptONCRequestsOnlyFrom(""));
}

TEST_F(Onc, ClientsComeAndGo) {
  for (int i = 0; i < 20; ++i) {
    Client client;
    ASSERT_TRUE(client.connected);
    // In odd rounds the client is destroyed right after sending, possibly while the server still
    // fetches 1 MiB from its memory.
    if (i % 2) {
      client.Send(Call(Join({{1, 40}, client.Segment(0, kMiB), {0, 0, 0}}), kMiB, 100));
    } else {
      EXPECT_EQ(140u, client.Call(Call({0, 0, 0}, 0, 100)).size());
    }
  }
  // A Client posts receives in Call() and not while connecting, so this failure hits the server as
  // it prepares the connection.
  sim::FailCalls("ibv_post_recv", ENOMEM, 1, 50);
  EXPECT_FALSE(Client().connected);
  sim::FailCalls("ibv_reg_mr", ENOMEM, 1, 2);
  EXPECT_FALSE(Client().connected);
  // If a device doesn't signal completions, they have to be polled.
  sim::FailCalls("ibv_req_notify_cq", EIO, 3);
  Client client;
  usleep(20'000);
  EXPECT_EQ(140u, client.Call(Call({0, 0, 0}, 0, 100)).size());
}

// Each client leaves 128 receives, and the completion queue needs room for all of them.
TEST_F(Onc, AllClientsMayDropAtOnce) {
  std::vector<std::unique_ptr<Client>> clients;
  // The queue can't grow when it has to, which may cost one client its connection but must not
  // harm the others.
  sim::FailCalls("ibv_resize_cq", ENOMEM);
  int refused = 0;  // for lack of room
  for (int i = 0; i < 80; ++i) {
    clients.push_back(std::make_unique<Client>(4096));
    if (!clients.back()->connected) ++refused;
  }
  EXPECT_EQ(1, refused);
  // Meanwhile the events of all clients pile up, before any completion is read.
  static GlobalDispatchWA wa;
  // Keeps the thread that handles RDMA events busy, so that the connections break while it can't
  // react.
  const auto wait = [](void*, int) { usleep(300'000); };
  GlobalDispatch::ExecuteAtInstance(0, GlobalDispatch::CpuQ_Rdma, wait, nullptr, 0, &wa);
  sim::BreakConnections();
  clients.clear();
  // A new client is served, so the server has survived the flood of flushed receives.
  EXPECT_EQ(140u, Client().Call(Call({0, 0, 0}, 0, 100)).size());
}

}  // namespace
}  // namespace vexa::fs
