// The simulated devices do what the manual pages of the real functions say.
#include "tests/rdma/simulated/simulated.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "tests/rdma/rawpair.h"
#include "tests/support/network.h"

namespace vexa::sim {
namespace {

// Two connected queue pairs in one process.
class Simulated : public testing::Test {
 protected:
  // The size of the send queue, which one of the tests fills to the last place.
  static constexpr uint32_t kSends = 8;

  static void SetUpTestSuite() {
    if (!test::NeedPrivateNetwork("eth1", "10.9.0.1")) return;
    setenv("SIMULATED_RDMA", "sim0:eth1 sim1:eth2", 1);
  }

  void SetUp() override {
    pair_ = std::make_unique<RawPair>("10.9.0.1", kSends, a_, b_, sizeof(a_));
  }
  void TearDown() override {
    // The pair has to be gone before the objects are counted, so that whatever remains is a leak.
    pair_.reset();
    const Objects left = CountObjects();
    EXPECT_EQ(0, left.ids + left.queuePairs + left.regions);
  }

  // Posts a request between a's memory at `from` and b's memory at `to`.
  int Post(ibv_wr_opcode opcode, uint64_t id, int from, int to, uint32_t len, uint32_t key,
           unsigned flags = IBV_SEND_SIGNALED) {
    // Requests go from a to b in each case. The key and the remote address matter for reads and
    // writes, while a plain send ignores them, so tests pass 0.
    ibv_sge sge = {reinterpret_cast<uint64_t>(a_ + from), len, pair_->a.mr->lkey};
    ibv_send_wr wr = {};
    wr.wr_id = id;
    wr.sg_list = &sge;
    wr.num_sge = 1;
    wr.opcode = opcode;
    wr.send_flags = flags;
    wr.wr.rdma.remote_addr = reinterpret_cast<uint64_t>(b_ + to);
    wr.wr.rdma.rkey = key;
    ibv_send_wr* bad = nullptr;
    return ibv_post_send(pair_->a.id->qp, &wr, &bad);
  }
  // Spins until a completion comes, so a test hangs here if there is none.
  static ibv_wc Wait(ibv_cq* cq) {
    ibv_wc wc = {};
    while (ibv_poll_cq(cq, 1, &wc) == 0) {
    }
    return wc;
  }

  char a_[8192] = {};
  char b_[8192] = {};
  std::unique_ptr<RawPair> pair_;
};

TEST_F(Simulated, MovesDataAndTellsTheSignaledOnes) {
  strcpy(a_, "written");
  strcpy(b_ + 100, "read");
  // This write isn't signaled, so the first completion is that of the read. Requests of a queue
  // pair are carried out in order, which means that the write is done by then, too.
  ASSERT_EQ(0, Post(IBV_WR_RDMA_WRITE, 1, 0, 0, 8, pair_->b.mr->rkey, 0));
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 2, 100, 100, 5, pair_->b.mr->rkey));
  const ibv_wc done = Wait(pair_->a.cq);
  EXPECT_EQ(2u, done.wr_id);
  EXPECT_EQ(IBV_WC_SUCCESS, done.status);
  EXPECT_STREQ("written", b_);
  EXPECT_STREQ("read", a_ + 100);
}

TEST_F(Simulated, SendsNeedAReceive) {
  ibv_sge sge = {reinterpret_cast<uint64_t>(b_), 64, pair_->b.mr->lkey};
  ibv_recv_wr wr = {.wr_id = 7, .next = nullptr, .sg_list = &sge, .num_sge = 1};
  ibv_recv_wr* bad = nullptr;
  ASSERT_EQ(0, ibv_post_recv(pair_->b.id->qp, &wr, &bad));
  strcpy(a_, "message");
  ASSERT_EQ(0, Post(IBV_WR_SEND, 1, 0, 0, 8, 0));
  EXPECT_EQ(IBV_WC_SUCCESS, Wait(pair_->a.cq).status);
  const ibv_wc got = Wait(pair_->b.cq);
  EXPECT_EQ(7u, got.wr_id);
  EXPECT_EQ(8u, got.byte_len);
  EXPECT_STREQ("message", b_);
  // The only receive was used up by the first message, so this one finds no place.
  ASSERT_EQ(0, Post(IBV_WR_SEND, 2, 0, 0, 8, 0));
  EXPECT_EQ(IBV_WC_RNR_RETRY_EXC_ERR, Wait(pair_->a.cq).status);
}

TEST_F(Simulated, ChecksKeysAndRanges) {
  // 8000 + 193 is 8193, one byte beyond the registered 8192.
  ASSERT_EQ(0, Post(IBV_WR_RDMA_WRITE, 1, 0, 8000, 193, pair_->b.mr->rkey, 0));
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 2, 0, 0, 8, pair_->b.mr->rkey));
  // Failures are always reported, signaled or not; the other requests are flushed.
  EXPECT_EQ(IBV_WC_REM_ACCESS_ERR, Wait(pair_->a.cq).status);
  EXPECT_EQ(IBV_WC_WR_FLUSH_ERR, Wait(pair_->a.cq).status);
}

TEST_F(Simulated, QueuesHaveAnEndAndFreeTheirPlacesWithThePoll) {
  // Seven unsignaled requests and a signaled one fill the eight places. Polling the one completion
  // also frees the places of the seven before it, which have none of their own.
  for (uint32_t i = 1; i < kSends; ++i)
    ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 1, 0, 0, 8, pair_->b.mr->rkey, 0));
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 2, 0, 0, 8, pair_->b.mr->rkey));
  EXPECT_EQ(ENOMEM, Post(IBV_WR_RDMA_READ, 3, 0, 0, 8, pair_->b.mr->rkey));
  EXPECT_EQ(2u, Wait(pair_->a.cq).wr_id);
  EXPECT_EQ(0, Post(IBV_WR_RDMA_READ, 3, 0, 0, 8, pair_->b.mr->rkey));
  EXPECT_EQ(3u, Wait(pair_->a.cq).wr_id);
}

TEST_F(Simulated, ADisconnectFlushesAndTellsBothSides) {
  // With the traffic held, the read can't complete before the disconnect, so it is certain to be
  // flushed.
  HoldTraffic(true);
  ASSERT_EQ(0, Post(IBV_WR_RDMA_READ, 1, 0, 0, 8, pair_->b.mr->rkey));
  ASSERT_EQ(0, rdma_disconnect(pair_->a.id));
  EXPECT_EQ(IBV_WC_WR_FLUSH_ERR, Wait(pair_->a.cq).status);
  // Traffic has to flow again before the events are awaited, of which there is one for each side.
  HoldTraffic(false);
  pair_->Expect(RDMA_CM_EVENT_DISCONNECTED);
  pair_->Expect(RDMA_CM_EVENT_DISCONNECTED);
}

}  // namespace
}  // namespace vexa::sim
