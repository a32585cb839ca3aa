// Connections between two peers and transfers over them.
#include <algorithm>
#include <cerrno>
#include <random>
#include <vector>

#include "fs/proto/rpcadmin.pb.h"
#include "tests/rdma/peers.h"

namespace vexa::fs {
namespace {

// Checks how buffers are paired, then moves pages between the two peers while connections are
// made, broken and refused. The tests start with Connect, or with RdmaConnect where the connection
// itself is the subject, and let the server side read or write the client's pages. Each transfer
// reports to a Result, which has to outlive the callback. Besides the data, the tests look at the
// error code and at the number of callbacks, which must be one.
TEST(RdmaIovecs, ArePaired) {
  char a[12288], b[12288];
  const iovec local[] = {{a, 8192}, {a + 8192, 4096}};
  // The pieces end wherever a buffer of either side ends: at 4096 because of the first remote
  // buffer, at 8192 because of the first local one. The empty buffer yields no piece, so three of
  // 4096 bytes remain.
  const iovec remote[] = {{b, 4096}, {b, 0}, {b + 4096, 8192}};
  iovec localOut[4], remoteOut[4];
  int count = 0;
  RdmaServerHelper::PrepareRdmaIovecs(local, 2, remote, 3, localOut, remoteOut, &count);
  ASSERT_EQ(3, count);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(a + 4096 * i, localOut[i].iov_base);
    EXPECT_EQ(b + 4096 * i, remoteOut[i].iov_base);
    EXPECT_EQ(4096u, remoteOut[i].iov_len);
  }
}

class Rdma : public Peers {};

void Fill(char* page, char byte) { memset(page, byte, kPage); }

TEST_F(Rdma, TransfersWhatTheServerAsksFor) {
  ASSERT_TRUE(Connect());
  RdmaEPInfo before, info;
  // Connect has already read a page, perhaps several times, so inBytes needs a starting value. It
  // writes nothing, which is why outBytes is compared directly below.
  EXPECT_EQ(0, RdmaServerHelper::RdmaEndPointInfo(server, &before));
  for (int i = 0; i < 65; ++i) Fill(ClientPage(i), static_cast<char>(i + 1));
  Result read;
  Transfer(false, 0, 65, &read);
  ASSERT_EQ(0, read.Wait());
  EXPECT_EQ(0, memcmp(ClientPage(0), ServerPage(0), 65 * kPage));

  Fill(ServerPage(7), 'w');
  Result write;
  Transfer(true, 7, 1, &write);
  ASSERT_EQ(0, write.Wait());
  EXPECT_EQ('w', ClientPage(7)[kPage - 1]);

  EXPECT_EQ(0, RdmaServerHelper::RdmaEndPointInfo(server, &info));
  EXPECT_EQ(65 * kPage, info.inBytes - before.inBytes);
  EXPECT_EQ(kPage, info.outBytes);
  EXPECT_EQ(1, read.calls + 0);
}

TEST_F(Rdma, TakesPairsThatMatch) {
  ASSERT_TRUE(Connect());
  struct Case {
    const char* what;
    std::vector<size_t> local, remote;
    int err;
  };
  // Buffer i starts at page i on both sides, so neighbours aren't contiguous. In the fourth case
  // both sides have 24 bytes, but the first 16 local ones would go beyond a remote buffer of 8,
  // and RdmaRead doesn't split them as PrepareRdmaIovecs does.
  const Case cases[] = {
      {"empty buffers don't count", {4096, 0, 4096}, {0, 4096, 4096}, 0},
      {"nothing to do", {0, 0}, {0, 0}, 0},
      {"more buffers here", {8, 8}, {8, 0}, EINVAL},
      {"beyond the peer's buffer", {16, 8}, {8, 16}, EINVAL},
      {"too many", std::vector<size_t>(82, 8), std::vector<size_t>(82, 8), EINVAL},
  };
  for (const Case& c : cases) {
    std::vector<iovec> local, remote;
    for (size_t i = 0; i < c.local.size(); ++i) {
      local.push_back({ServerPage(i), c.local[i]});
      remote.push_back({ClientPage(i), c.remote[i]});
    }
    Result result;
    RdmaServerHelper::RdmaRead(server->conn(0), static_cast<int>(local.size()), local.data(),
                               remote.data(), &Result::Done, &result);
    EXPECT_EQ(c.err, result.Wait()) << c.what;
  }
}

TEST_F(Rdma, WaitsForRoomInTheQueue) {
  ASSERT_TRUE(Connect());
  sim::HoldTraffic(true);
  std::vector<Result> results(80);  // the queue holds 31 of them
  for (size_t i = 0; i < 65; ++i) Fill(ClientPage(i), 'q');
  for (Result& result : results) Transfer(false, 0, 65, &result);
  // Lets the transfers pile up while traffic is held, so that those beyond the 31 have to wait for
  // room.
  usleep(20'000);
  sim::HoldTraffic(false);
  for (Result& result : results) EXPECT_EQ(0, result.Wait());
  EXPECT_EQ('q', ServerPage(64)[0]);
}

TEST_F(Rdma, BuffersAreFreeOnceTheCallerIsTold) {
  for (const bool partly : {false, true}) {
    ASSERT_TRUE(Connect());
    for (size_t i = 0; i < 8; ++i) Fill(ClientPage(i), 'x');
    Fill(ServerPage(0), 'a');
    sim::HoldTraffic(true);
    Result result;
    if (partly) sim::FailCalls("ibv_post_send", ENOMEM, 1, 4);
    Transfer(false, 0, 8, &result);
    if (!partly) {
      usleep(5000);
      RdmaServerHelper::RdmaDisconnect(server->conn(0));
    }
    // A failure to post is passed on as it is, while a disconnect during the transfer gives
    // EAGAIN.
    EXPECT_EQ(partly ? ENOMEM : EAGAIN, result.Wait());
    // Once told, the caller may reuse the page. Whatever it holds now must therefore stay, even
    // when the held traffic is let go.
    const char before = ServerPage(0)[0];
    sim::HoldTraffic(false);
    usleep(20'000);
    EXPECT_EQ(before, ServerPage(0)[0]);
    EXPECT_EQ(1, result.calls + 0);
    Result late;
    Transfer(false, 0, 1, &late);
    // Both rounds end here: a failed post also costs the connection, so later transfers are turned
    // down until there is a new one.
    EXPECT_EQ(ESTALE, late.Wait());
    Disconnect();
  }
}

TEST_F(Rdma, TriesThreeTimesAndAgainAfterADisconnect) {
  const auto failed = [this] {
    const RdmaEndPoint* const ep = client->rdmaEndPoint_;
    return ep && ep->outBoundConn[0] && ep->outBoundConn[0]->state == RdmaConnState::Unusable;
  };
  const char* const steps[] = {"rdma_create_id",     "rdma_resolve_addr", "address resolution",
                               "rdma_resolve_route", "rdma_create_qp",    "rdma_connect",
                               "rdma_accept"};
  for (const char* const step : steps) {
    // Three failures use up all attempts and leave the connection Unusable. Only the Disconnect
    // below lets Connect succeed again, even though the step works by then.
    sim::FailCalls(step, EIO, 3);
    RdmaServerHelper::RdmaConnect(client->conn(0));
    EXPECT_TRUE(test::Eventually([&] { return Ask(failed); })) << step;
    sim::FailNothing();
    Disconnect();
    EXPECT_TRUE(Connect()) << step;
    Disconnect();
  }
}

TEST_F(Rdma, ForgetsWhatWasMeantForAnEarlierPeer) {
  RdmaServerHelper::RdmaConnect(client->conn(0));
  const auto hasNews = [this] {
    const RdmaEndPoint* const ep = client->rdmaEndPoint_;
    return ep && ep->HasNews();
  };
  ASSERT_TRUE(test::Eventually(hasNews));
  // What was waiting to be sent to the peer has to go with the connection, or a later frame would
  // still carry it.
  RdmaServerHelper::RemoveRdmaConnection(client->conn(0));
  EXPECT_TRUE(test::Eventually([&] { return !hasNews(); }));
  RdmaAccessInfo info;
  RdmaServerHelper::GetRdmaAccessInfo(client, &info);
  EXPECT_EQ(0u, info.ByteSizeLong());
}

TEST_F(Rdma, IsReported) {
  ASSERT_TRUE(Connect());
  Result done;
  RpcWorkArea wa;
  RdmaDumpServerInfoRequest infoRequest;
  RdmaDumpServerInfoResponse info;
  infoRequest.set_verbose(true);
  RdmaServerHelper::DumpServerInfo(server, infoRequest, &info, &Result::Done, &done, &wa);
  ASSERT_EQ(0, done.Wait());
  EXPECT_TRUE(info.isserver());
  EXPECT_EQ(6000u, info.rdmaport());
  EXPECT_EQ(kMemory, info.memoryregionsize());
  EXPECT_GT(info.bytesrecd(), 0u);
  ASSERT_EQ(1, info.devinfos_size());
  EXPECT_EQ(kIp, info.devinfos(0).ip());
  EXPECT_TRUE(info.devinfos(0).has_rkey());

  RdmaListEndPointResponse list;
  Result listed;
  RdmaServerHelper::ListEndPoint(server, {}, &list, &Result::Done, &listed, &wa);
  ASSERT_EQ(0, listed.Wait());
  ASSERT_EQ(1, list.conninfos_size());
  const RdmaConnectionInfo& conn = list.conninfos(0);
  // Seen from the server, so the source is its own port and the destination that of the client's
  // RDMA server.
  EXPECT_EQ(6000u, conn.srcport());
  EXPECT_EQ(RdmaServer::Get(0, 0)->rdmaPort, conn.dstport());
  EXPECT_EQ(4u, conn.state());
  EXPECT_TRUE(conn.has_peerrkey());

  // No RDMA server was started for id 3, only a binding instance; the call must still report
  // through its callback.
  RpcBinding* const nowhere = RpcBindingInstance::Init(0, 3)->AllocRpcBinding();
  Result missing;
  RdmaServerHelper::ListEndPoint(nowhere, {}, &list, &Result::Done, &missing, &wa);
  EXPECT_EQ(ENOENT, missing.Wait());
  RpcBindingInstance::Get(0, 3)->Recycle(nowhere);
}

// In any order of events, each transfer ends once, and after a successful one the data has arrived.
TEST_F(Rdma, SurvivesAnyOrder) {
  constexpr int kRounds = 4000;
  std::minstd_rand random(7);
  std::vector<Result> results(kRounds);
  // Stays 0 for rounds without a transfer, whose Result must never be called.
  std::vector<int> pages(kRounds);
  ASSERT_TRUE(Connect());
  for (size_t i = 0; i < 20; ++i) {
    Fill(ClientPage(i), static_cast<char>('a' + i));
    Fill(ServerPage(i), 0);
  }
  for (int i = 0; i < kRounds; ++i) {
    RpcConnection* const side = (random() % 2 ? client : server)->conn(0);
    // Of 512 values, 0 to 5 cause trouble, 6 to 99 reconnect and the other 412 transfer, so about
    // 3200 of the 4000 rounds are transfers.
    const auto chance = random() % 512;
    if (chance == 0) {
      RdmaServerHelper::RdmaDisconnect(side);
    } else if (chance == 1) {
      RdmaServerHelper::RemoveRdmaConnection(side);
    } else if (chance == 2) {
      sim::BreakConnections();
    } else if (chance < 6) {
      const char* const calls[] = {"ibv_post_send", "rdma_accept", "rdma_create_qp",
                                   "rdma_connect"};
      sim::FailCalls(calls[random() % 4], ENOMEM, 1, static_cast<int>(random() % 5));
    } else if (chance < 100) {
      RdmaServerHelper::AddRdmaConnection(side);
      RdmaServerHelper::RdmaConnect(client->conn(0));
      usleep(200);
    } else {
      pages[i] = static_cast<int>(random() % 20 + 1);
      Transfer(false, 0, pages[i], &results[i]);
    }
    ExchangeFrames();
  }
  int good = 0, best = 0;
  for (int i = 0; i < kRounds; ++i) {
    if (pages[i] == 0 || results[i].Wait() != 0) continue;
    ++good;
    // Each transfer starts at page 0 and the client's pages don't change. If the largest
    // successful one had 12 pages, the first 12 must match, whatever the failed ones left behind.
    best = std::max(best, pages[i]);
  }
  EXPECT_GT(good, 0);  // how many depends on how busy the machine is
  EXPECT_EQ(0, memcmp(ClientPage(0), ServerPage(0), static_cast<size_t>(best) * kPage));
  // Leaves time for a second callback, which the exact count below would reveal.
  usleep(10'000);
  for (int i = 0; i < kRounds; ++i) EXPECT_EQ(pages[i] ? 1 : 0, results[i].calls + 0);
  sim::FailNothing();
  for (RpcBinding* const binding : {client, server}) {
    RdmaServerHelper::RdmaDisconnect(binding->conn(0));
    RdmaServerHelper::AddRdmaConnection(binding->conn(0));
  }
  EXPECT_TRUE(Connect());
}

}  // namespace
}  // namespace vexa::fs
