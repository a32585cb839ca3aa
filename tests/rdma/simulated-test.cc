// The simulated devices do what the manual pages of the real functions say.
#include "tests/rdma/simulated/simulated.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <rdma/rdma_cma.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "tests/support/network.h"

namespace vexa::sim {
namespace {

sockaddr_in Address(const char* ip, uint16_t port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  inet_pton(AF_INET, ip, &address.sin_addr);
  return address;
}

// Two connected queue pairs of one process.
class Simulated : public testing::Test {
 protected:
  static constexpr int kSends = 8;

  static void SetUpTestSuite() {
    ASSERT_TRUE(test::EnterPrivateNetwork("eth1", "10.9.0.1"));
    setenv("SIMULATED_RDMA", "sim0:eth1 sim1:eth2", 1);
  }

  struct Side {
    rdma_cm_id* id = nullptr;
    ibv_cq* cq = nullptr;
    ibv_mr* mr = nullptr;
    char memory[8192] = {};
  };

  rdma_cm_event* Expect(rdma_cm_event_type type) {
    rdma_cm_event* event = nullptr;
    EXPECT_EQ(0, rdma_get_cm_event(channel_, &event));
    EXPECT_EQ(type, event->event) << rdma_event(event->event);
    return event;
  }
  static std::string rdma_event(int type) { return "event " + std::to_string(type); }

  void MakePair(Side* side, int access) {
    side->cq = ibv_create_cq(side->id->verbs, 64, nullptr, nullptr, 0);
    ibv_qp_init_attr attr = {};
    attr.send_cq = attr.recv_cq = side->cq;
    attr.cap.max_send_wr = kSends;
    attr.cap.max_recv_wr = 4;
    attr.cap.max_send_sge = attr.cap.max_recv_sge = 2;
    attr.qp_type = IBV_QPT_RC;
    ASSERT_EQ(0, rdma_create_qp(side->id, side->id->pd, &attr));
    side->mr = (ibv_reg_mr)(side->id->pd, side->memory, sizeof(side->memory), access);
  }

  void SetUp() override {
    channel_ = rdma_create_event_channel();
    ASSERT_EQ(0, rdma_create_id(channel_, &listener_, nullptr, RDMA_PS_TCP));
    sockaddr_in any = Address("0.0.0.0", 7000);
    ASSERT_EQ(0, rdma_bind_addr(listener_, reinterpret_cast<sockaddr*>(&any)));
    ASSERT_EQ(0, rdma_listen(listener_, 3));

    ASSERT_EQ(0, rdma_create_id(channel_, &a_.id, nullptr, RDMA_PS_TCP));
    sockaddr_in to = Address("10.9.0.1", 7000);
    ASSERT_EQ(0, rdma_resolve_addr(a_.id, nullptr, reinterpret_cast<sockaddr*>(&to), 1000));
    rdma_ack_cm_event(Expect(RDMA_CM_EVENT_ADDR_RESOLVED));
    ASSERT_EQ(0, rdma_resolve_route(a_.id, 1000));
    rdma_ack_cm_event(Expect(RDMA_CM_EVENT_ROUTE_RESOLVED));
    MakePair(&a_, IBV_ACCESS_LOCAL_WRITE);
    rdma_conn_param param = {};
    param.private_data = "hello";
    param.private_data_len = 5;
    ASSERT_EQ(0, rdma_connect(a_.id, &param));

    rdma_cm_event* const request = Expect(RDMA_CM_EVENT_CONNECT_REQUEST);
    b_.id = request->id;
    EXPECT_EQ(56, request->param.conn.private_data_len);
    EXPECT_STREQ("hello", static_cast<const char*>(request->param.conn.private_data));
    rdma_ack_cm_event(request);
    MakePair(&b_, IBV_ACCESS_LOCAL_WRITE | IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE);
    ASSERT_EQ(0, rdma_accept(b_.id, &param));
    rdma_ack_cm_event(Expect(RDMA_CM_EVENT_ESTABLISHED));
    rdma_ack_cm_event(Expect(RDMA_CM_EVENT_ESTABLISHED));
  }

  void TearDown() override {
    for (Side* const side : {&a_, &b_}) {
      rdma_disconnect(side->id);
      rdma_destroy_qp(side->id);
      rdma_destroy_id(side->id);
      ibv_dereg_mr(side->mr);
      ibv_destroy_cq(side->cq);
    }
    rdma_destroy_id(listener_);
    rdma_destroy_event_channel(channel_);
    const Objects left = CountObjects();
    EXPECT_EQ(0, left.ids + left.queuePairs + left.regions);
  }

  // From a's memory at `from`, or to it, to or from b's at `to`.
  int Post(ibv_wr_opcode opcode, uint64_t id, int from, int to, uint32_t len, uint32_t key,
           unsigned flags = IBV_SEND_SIGNALED) {
    ibv_sge sge = {reinterpret_cast<uint64_t>(a_.memory + from), len, a_.mr->lkey};
    ibv_send_wr wr = {};
    wr.wr_id = id;
    wr.sg_list = &sge;
    wr.num_sge = 1;
    wr.opcode = opcode;
    wr.send_flags = flags;
    wr.wr.rdma.remote_addr = reinterpret_cast<uint64_t>(b_.memory + to);
    wr.wr.rdma.rkey = key;
    ibv_send_wr* bad = nullptr;
    return ibv_post_send(a_.id->qp, &wr, &bad);
  }
  static ibv_wc Wait(ibv_cq* cq) {
    ibv_wc wc = {};
    while (ibv_poll_cq(cq, 1, &wc) == 0) {
    }
    return wc;
  }

  rdma_event_channel* channel_ = nullptr;
  rdma_cm_id* listener_ = nullptr;
  Side a_, b_;
};

TEST_F(Simulated, MovesDataAndTellsTheSignaledOnes) {
  strcpy(a_.memory, "written");
  strcpy(b_.memory + 100, "read");
  ASSERT_EQ(0, Post(IBV_WR_RDMA_WRITE, 1, 0, 0, 8, b_.mr->rkey, 0));
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 2, 100, 100, 5, b_.mr->rkey));
  const ibv_wc done = Wait(a_.cq);
  EXPECT_EQ(2u, done.wr_id);
  EXPECT_EQ(IBV_WC_SUCCESS, done.status);
  EXPECT_STREQ("written", b_.memory);
  EXPECT_STREQ("read", a_.memory + 100);
}

TEST_F(Simulated, SendsNeedAReceive) {
  ibv_sge sge = {reinterpret_cast<uint64_t>(b_.memory), 64, b_.mr->lkey};
  ibv_recv_wr wr = {.wr_id = 7, .next = nullptr, .sg_list = &sge, .num_sge = 1};
  ibv_recv_wr* bad = nullptr;
  ASSERT_EQ(0, ibv_post_recv(b_.id->qp, &wr, &bad));
  strcpy(a_.memory, "message");
  ASSERT_EQ(0, Post(IBV_WR_SEND, 1, 0, 0, 8, 0));
  EXPECT_EQ(IBV_WC_SUCCESS, Wait(a_.cq).status);
  const ibv_wc got = Wait(b_.cq);
  EXPECT_EQ(7u, got.wr_id);
  EXPECT_EQ(8u, got.byte_len);
  EXPECT_STREQ("message", b_.memory);
  ASSERT_EQ(0, Post(IBV_WR_SEND, 2, 0, 0, 8, 0));
  EXPECT_EQ(IBV_WC_RNR_RETRY_EXC_ERR, Wait(a_.cq).status);
}

TEST_F(Simulated, ChecksKeysAndRanges) {
  ASSERT_EQ(0, Post(IBV_WR_RDMA_WRITE, 1, 0, 8000, 193, b_.mr->rkey, 0));
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 2, 0, 0, 8, b_.mr->rkey));
  // What fails is told, signaled or not; the rest is flushed.
  EXPECT_EQ(IBV_WC_REM_ACCESS_ERR, Wait(a_.cq).status);
  EXPECT_EQ(IBV_WC_WR_FLUSH_ERR, Wait(a_.cq).status);
}

TEST_F(Simulated, QueuesHaveAnEndAndFreeTheirPlacesWithThePoll) {
  for (int i = 1; i < kSends; ++i) ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 1, 0, 0, 8, b_.mr->rkey, 0));
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 2, 0, 0, 8, b_.mr->rkey));
  EXPECT_EQ(ENOMEM, Post(IBV_WR_RDMA_READ, 3, 0, 0, 8, b_.mr->rkey));
  EXPECT_EQ(2u, Wait(a_.cq).wr_id);
  EXPECT_EQ(0, Post(IBV_WR_RDMA_READ, 3, 0, 0, 8, b_.mr->rkey));
  EXPECT_EQ(3u, Wait(a_.cq).wr_id);
}

TEST_F(Simulated, ADisconnectFlushesAndTellsBothSides) {
  HoldTraffic(true);
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 1, 0, 0, 8, b_.mr->rkey));
  ASSERT_EQ(0, rdma_disconnect(a_.id));
  EXPECT_EQ(IBV_WC_WR_FLUSH_ERR, Wait(a_.cq).status);
  HoldTraffic(false);
  rdma_ack_cm_event(Expect(RDMA_CM_EVENT_DISCONNECTED));
  rdma_ack_cm_event(Expect(RDMA_CM_EVENT_DISCONNECTED));
}

}  // namespace
}  // namespace vexa::sim
