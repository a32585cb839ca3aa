// Which devices an RDMA server finds, and how it cleans up when a device refuses a step.
#include <gtest/gtest.h>
#include <netinet/in.h>

#include <cerrno>
#include <cstdlib>

#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rpcserver.h"
#include "tests/rdma/simulated/simulated.h"
#include "tests/support/network.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kFirst = 10 << 24 | 9 << 16 | 1;   // 10.9.0.1, eth1 of sim0
constexpr uint32_t kSecond = 10 << 24 | 8 << 16 | 1;  // 10.8.0.1, eth10 of sim1
constexpr uint32_t kLoopback = 127 << 24 | 1;
constexpr uint32_t kNobodys = 10 << 24 | 7 << 16 | 1;

char memory[65536];

class Devices : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    if (!test::NeedPrivateNetwork("eth1", "10.9.0.1")) return;
    ASSERT_EQ(
        0,
        system(
            "ip link add eth10 type veth peer name peer10 && ip addr add 10.8.0.1/24 dev eth10 && "
            "ip link set eth10 up"));
    setenv("SIMULATED_RDMA", "sim0:eth1 sim1:eth10", 1);
    for (const char* const value : {"false", ""}) {
      EXPECT_FALSE(g_RdmaHelper->InitRdmaServerFunc);
      setenv("VEXA_RDMA_SUPPORT", value, 1);
      InitRdmaHelper(false);
    }
    ASSERT_TRUE(g_RdmaHelper->isRdmaLibrariesLoaded);
  }

  // Each test and case uses a separate RPC instance.
  RdmaServer* Start(uint16_t rdmaPort = 0, RpcPortType type = PT_Regular) {
    const uint32_t ips[] = {kLoopback, kNobodys, kFirst, kSecond};
    rpc_rdma_attrs attrs;
    attrs.port_type = type;
    attrs.rdmaPort = rdmaPort;
    attrs.sq_depth = attrs.rq_depth = attrs.max_send_sge = attrs.max_recv_sge = 8;
    g_RdmaHelper->InitRdmaServerFunc(instance_, 0, 7, ips, 4, &attrs);
    return RdmaServer::Get(instance_, 0, type == PT_ONC);
  }

  static inline int instance_ = 0;
};

TEST_F(Devices, EachAddressGoesToItsOwn) {
  g_RdmaHelper->RegisterMemoryFunc(++instance_, memory, sizeof(memory));
  g_RdmaHelper->RegisterMemoryFunc(instance_, memory + 1, 1);
  const RdmaServer* const onc = Start(9000, PT_ONC);
  RdmaServer* const server = Start();
  ASSERT_TRUE(server && onc);
  EXPECT_NE(server, onc);
  EXPECT_EQ(server, RdmaServerHelper::GetRdmaServer(instance_, 0));
  ASSERT_EQ(2, server->numIps);
  EXPECT_STREQ("sim0", server->dev[0].ctx->device->name);
  EXPECT_STREQ("sim1", server->dev[1].ctx->device->name);
  for (const RdmaServer* const one : {const_cast<const RdmaServer*>(server), onc}) {
    ASSERT_TRUE(one->dev[1].memory());
    EXPECT_EQ(memory, one->dev[1].memory()->addr);
  }
  EXPECT_FALSE(server->isServer);
  EXPECT_NE(0, server->rdmaPort);

  // The name of eth10 begins like that of eth1, but they belong to different devices.
  rdma_cm_id id = {};
  id.verbs = server->dev[1].ctx;
  id.route.addr.src_sin.sin_addr.s_addr = htonl(kSecond);
  EXPECT_EQ(&server->dev[1], server->FindDevice(id));

  // A second port of this type opens the RDMA port of the existing server.
  EXPECT_EQ(server, Start(9001));
  EXPECT_TRUE(server->isServer);
  EXPECT_EQ(9001, server->rdmaPort);
}

TEST_F(Devices, MayRefuseEachStep) {
  struct Case {
    const char* step;
    bool runs;
    int usable;
  };
  const Case cases[] = {
      {"ibv_get_device_list", false, 0},
      {"rdma_create_event_channel", false, 0},
      {"rdma_create_id", true, 1},
      {"rdma_bind_addr", true, 1},
      {"ibv_create_comp_channel", true, 1},
      {"ibv_query_device", true, 1},
      {"ibv_create_cq", true, 1},
      {"ibv_reg_mr", true, 2},
      {"rdma_listen", false, 0},
  };
  uint16_t port = 9100;
  for (const Case& c : cases) {
    g_RdmaHelper->RegisterMemoryFunc(++instance_, memory, sizeof(memory));
    sim::FailCalls(c.step, ENOMEM);
    const RdmaServer* const server = Start(++port);
    sim::FailNothing();
    EXPECT_EQ(c.runs, server != nullptr) << c.step;
    int usable = 0;
    for (int i = 0; server && i < RdmaServer::MaxDevices; ++i) usable += server->dev[i].usable();
    EXPECT_EQ(c.usable, usable) << c.step;
    // Nothing is left that would disturb the next attempt.
    EXPECT_TRUE(Start(++port)) << c.step;
  }
}

}  // namespace
}  // namespace vexa::fs
