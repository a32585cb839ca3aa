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
#include "tests/cluster/echo.h"
#include "tests/rpc/unfinished.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

using cluster::Echo;
using cluster::EchoByte;

// Threads of the library and their servers stay until the process ends, so all tests share them.
struct World {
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

  static RpcBinding* BindingTo(uint16_t port) {
    RpcBindingRequest request;
    IpAddr(0x7f000001).toIPAddress(request.add_ip());
    request.set_port(port);
    return RpcBinding::GetBindingTo(request);
  }
  static RpcBinding* Server() { return BindingTo(world->cluster.Port("fs1")); }

  static World* world;
};
World* RpcThrTest::world = nullptr;

// A request whose field 1 says how much data the reply brings.
Ipv4AddrMsg Request(uint32_t length) {
  Ipv4AddrMsg request;
  request.set_addr(length);
  return request;
}

TEST_F(RpcThrTest, ReadsReplyDataIntoGivenBuffers) {
  const struct {
    uint32_t length;  // of the data that comes
    std::vector<size_t> buffers;
    int expected;
  } cases[] = {
      {0, {}, 0},
      {10, {10}, 0},
      {10, {100}, 0},  // less than there is room for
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
    EXPECT_EQ(c.length, reply.addr());
    if (c.expected) continue;
    size_t at = 0;
    for (const std::string& buffer : memory) {
      for (const char byte : buffer) {
        ASSERT_EQ(at < c.length ? EchoByte(at) : '\xee', byte) << at;
        ++at;
      }
    }
  }
}

}  // namespace
}  // namespace vexa::fs
