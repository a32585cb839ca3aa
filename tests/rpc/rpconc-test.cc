// ONC records from a plain socket.
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "fs/common/thread.h"
#include "fs/proto/programs.h"
#include "fs/rpc/rpcserver.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

// Sends ONC RPC calls as raw bytes to a server in the same process and checks which of them get an
// answer. Words builds the requests and the expected replies from big-endian words. NfsProgram
// echoes what it was told about a call: RequestArrived fetches the data behind the message, then
// Answer sends everything back, with one heap-allocated Call carried through both steps. A refused
// call shows as a failed Read.
std::string Words(const std::vector<uint32_t>& words) {
  std::string bytes;
  for (const uint32_t word : words) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(word >> shift);
  }
  return bytes;
}

// Answers with the length of the message, the procedure, and the data that came after the message.
class NfsProgram : public RpcProgram {
 public:
  NfsProgram() : RpcProgram(100003) {}

  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedure,
                      uint32_t len, const void* msg) override {
    EXPECT_EQ(0, memcmp("xid!", msg, 4));
    // GetData and SendONCReply finish through callbacks, so the buffers and the work area live in
    // this object, which the last callback deletes.
    auto* const call = new Call{.binding = binding, .context = context};
    // The mark counts the bytes after itself: for 64 bytes of data it says 72, and the whole reply
    // has 76.
    call->reply = Words({0x80000000 | (8 + context->dataLen), len, procedure});
    call->reply.resize(12 + context->dataLen);
    // The data lands behind the 12 header bytes, so Answer can send one buffer without copying.
    call->iov = {call->reply.data() + 12, context->dataLen};
    binding->GetData(context, &call->iov, 1, &Answer, call, &call->wa);
  }

 private:
  struct Call {
    RpcBinding* binding;
    RpcCallContext* context;
    std::string reply = {};
    iovec iov = {};
    RpcWorkArea wa = {};
  };
  static void Answer(void* arg, int err) {
    EXPECT_EQ(0, err);
    auto* const call = static_cast<Call*>(arg);
    call->iov = {call->reply.data(), call->reply.size()};
    const auto sent = [](void* arg, int err) {
      EXPECT_EQ(0, err);
      delete static_cast<Call*>(arg);
    };
    call->binding->SendONCReply(call->context, &call->iov, 1, sent, call, &call->wa);
  }
};

TEST(RpcOnc, TakesCallsOfOnePiece) {
  RpcServer& server = *new RpcServer({});  // runs until the process ends
  static NfsProgram program;
  const int port = server.ListenONC(0);
  ASSERT_LT(0, port);
  server.ExportProgram(&program, GlobalDispatch::CpuQ_Rpc);
  ASSERT_EQ(0, StartThread("server", [&server] { server.Run(); }));

  constexpr uint32_t kLast = 0x80000000;
  struct Case {
    const char* name;
    // 24 bytes are the six words of a call without arguments: xid, type, RPC version, program,
    // version and procedure.
    uint32_t mark = kLast | 24;
    uint32_t type = 0, rpc = 2, program = 100003, version = 3, procedure = 0;
    bool good = false;
  };
  const Case cases[] = {
      {.name = "smallest", .good = true},
      {.name = "too short", .mark = kLast | 23},
      {.name = "nothing", .mark = kLast},
      {.name = "as much as comes at once", .mark = kLast | 1536, .good = true},
      {.name = "with data", .mark = kLast | 1600, .procedure = 7, .good = true},
      {.name = "with more data", .mark = kLast | 131571, .procedure = 7, .good = true},
      {.name = "with too much", .mark = kLast | 131572, .procedure = 7},
      {.name = "data of another procedure", .mark = kLast | 1600, .procedure = 8},
      {.name = "data of another version", .mark = kLast | 1600, .version = 4, .procedure = 7},
      {.name = "reply", .type = 1},
      {.name = "other RPC version", .rpc = 3},
      {.name = "unknown program", .program = 100004},
      {.name = "administration", .program = RpcAdminServerProgramId},
      {.name = "authentication", .program = SecureServerProgramId},
      {.name = "procedure that looks like a write", .mark = kLast | 1600, .procedure = 0x10007},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    test::RawClient client(static_cast<uint16_t>(port));
    const uint32_t len = c.mark & ~kLast;
    // The mark isn't part of len. Marks of 23 or 0 still come with all 28 bytes, since the padding
    // below only lengthens a record.
    std::string record =
        Words({c.mark}) + "xid!" + Words({c.type, c.rpc, c.program, c.version, c.procedure});
    while (record.size() < 4 + len) record += static_cast<char>(record.size() * 7);
    // Up to 1536 bytes arrive as the message, the rest as data: 1600 gives 64, and 131571, the
    // longest that is taken, gives 130035.
    const uint32_t dataLen = len > 1536 ? len - 1536 : 0;
    // The next call shows that the first one was read completely.
    for (int i = 0; i < (c.good ? 2 : 1); ++i) {
      client.Write(record);
      std::string reply(12 + dataLen, '\0');
      ASSERT_EQ(c.good, client.Read(reply.data(), reply.size()));
      if (!c.good) continue;
      EXPECT_EQ(Words({kLast | (8 + dataLen), len - dataLen, c.procedure}), reply.substr(0, 12));
      // A plain comparison, so a failure doesn't print up to 130035 bytes.
      EXPECT_TRUE(record.substr(record.size() - dataLen) == reply.substr(12));
    }
  }
}

}  // namespace
}  // namespace vexa::fs
