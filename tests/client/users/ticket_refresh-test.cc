// A client of a secure cluster, whose user gets new tickets while it works.

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/fileclient/cc/users/vexasso.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/proto/programs.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/zuve.pb.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"

namespace vexa::fs {

// Stands in for the identity provider. Its ticket lies ready beside the token.
static std::atomic<int> exchanges = 0;
// How long an exchange takes on the client's clock. Both variables are shared by all tests of the
// process, so counts carry over from one test to the next.
static std::atomic<int64_t> exchangeMs = 0;
// It has the signature that the client calls, and delivers by renaming. So each prepared ticket
// can be fetched once, and without one rename returns -1, which the client sees as a refusal.
int getTicketFromToken(const char*, const char* token, const char* ticket, bool, const char*,
                       const char*, const char*, const char*, bool* wasRefused) {
  *wasRefused = false;
  // Counted before the sleep, so a test can see that an exchange has begun while it still lasts.
  // Failed ones count, too.
  ++exchanges;
  clk::SleepMs(exchangeMs);
  return rename((std::string(token) + ".ticket").c_str(), ticket);
}

namespace {

// All tests share one cluster and one ticket path, and the client's clock stays where earlier
// tests have moved it. Therefore each test issues or removes the ticket first, and purges its
// client at the end, lest the next test get one with an old identity.
class TicketRefresh : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    setenv("VEXA_HANDSHAKE_ADDEND", "0x123456789", 1);  // the cluster's process heeds it, too
    cluster_ = new test::LocalCluster({"--secure"});
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    setenv("VEXA_TICKETFILE_LOCATION", Ticket().c_str(), 1);
  }
  static void TearDownTestSuite() { delete cluster_; }

  static std::string Ticket() { return cluster_->home() + "/ticket"; }
  // The user's groups are changed before the ticket is made, because the ticket carries the groups
  // of that moment. The default lifetime is a day.
  static void Issue(const std::string& file, const std::string& groups, int seconds = 86400) {
    cluster_->Order("user somebody 501 " + groups);
    cluster_->Order("ticket " + file + " somebody " + std::to_string(seconds));
  }

  // The client checks every 30 s.
  static bool TakesNewGroup(VexClient& client, uint32_t gid, clk::TestTime* time) {
    // It counts the polls, not the time. The first poll moves the clock at once, and then every
    // thousandth does, each time by 31 s, which is just more than the client's interval.
    int ms = 0;
    return test::Eventually([&] {
      if (ms++ % 1000 == 0) time->Advance(31'000);
      // Only the first group is compared, so callers must put the group that changes in front.
      return client.identity()->user->gids[0] == gid;
    });
  }

  static test::LocalCluster* cluster_;
};
test::LocalCluster* TicketRefresh::cluster_ = nullptr;

// Other clusters may be in use before.
TEST_F(TicketRefresh, UsersAreKnownOnceThereIsATicket) {
  remove(Ticket().c_str());
  int err = 0;
  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);
  EXPECT_EQ(err, ErrNoTicket);
  uint32_t uid = 0;
  // This failure must not be remembered, since the same name has to be found as soon as there is a
  // ticket.
  EXPECT_NE(GetUid("somebody", &uid), 0);
  Issue(Ticket(), "50");
  EXPECT_EQ(GetUid("somebody", &uid), 0);
  EXPECT_EQ(uid, 501u);
  ReleaseClient(connectCluster("local", {}, &err), WhenUnused::kPurge);
}

// The servers' clock is ahead of ours.
TEST_F(TicketRefresh, ANewTicketReplacesARefusedOneAtOnce) {
  Issue(Ticket(), "50");
  clk::TestTime time;
  time.SkipSleeps();
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  VexClntFileAttr attr;
  EXPECT_EQ(GetAttr(*client, client->GetRootFid(), &attr, true), 0);
  // At 100,000 s, a ticket for 86,400 s has ended for the servers, while the client still takes it
  // for good. The one for 1,000,000 s below is valid for both.
  cluster_->Order("clock 100000");
  for (const char* const server : {"fs0", "fs1"}) {
    // Connections that were accepted before the change would go on working, so both servers start
    // anew and check the ticket again.
    cluster_->Stop(server);
    cluster_->Start(server);
  }
  EXPECT_EQ(GetAttr(*client, client->GetRootFid(), &attr, true), ErrInvalidTicket);
  Issue(Ticket(), "50", 1'000'000);
  // The test doesn't advance the clock between the two calls, so it is the refusal that must make
  // the client look for a new ticket, and not its regular check.
  EXPECT_EQ(GetAttr(*client, client->GetRootFid(), &attr, true), 0);
  EXPECT_FALSE(cluster_->TakeComplaints().empty());
  // The cluster is shared, so the later tests need its clock back in place.
  cluster_->Order("clock 0");
  ReleaseClient(client, WhenUnused::kPurge);
}

TEST_F(TicketRefresh, NewGroupsUnderTraffic) {
  Issue(Ticket(), "50");
  clk::TestTime time;
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  EXPECT_TRUE(client->securityEnabled());
  EXPECT_EQ(client->identity()->user->uid, 501u);

  std::atomic<bool> stop = false;
  std::atomic<int> calls = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      while (!stop) {
        zuve::ClusterInfoResponse reply;
        const int err = GetClusterInfo(*client, true, &reply);
        // A failed assertion ends just this thread's function. The calls then no longer grow as
        // fast, but the test goes on to its join.
        ASSERT_EQ(err, 0);
        ++calls;
      }
    });
  }
  for (const uint32_t gid : {51u, 52u, 53u}) {
    // The second group stays 60 throughout, so the final comparison shows that the whole list was
    // replaced and not added to.
    Issue(Ticket(), std::to_string(gid) + " 60");
    EXPECT_TRUE(TakesNewGroup(*client, gid, &time));
    // At most four calls are under way when the count is read. Of the 101 that must follow, nearly
    // all thus began after the change of groups.
    const int before = calls;
    EXPECT_TRUE(test::Eventually([&] { return calls > before + 100; }));
  }
  stop = true;
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(client->identity()->user->gids, std::vector<uint32_t>({53, 60}));
  ReleaseClient(client, WhenUnused::kPurge);
}

// The last ticket may take rights away, so nobody's silence may delay it, or bring back another.
TEST_F(TicketRefresh, TheLastTicketCounts) {
  Issue(Ticket(), "50");
  clk::TestTime time;
  VexClient* const client = connectCluster("local", {}, nullptr);
  ASSERT_NE(client, nullptr);
  cluster_->Log();
  // Whoever is hit by this fault leaves the renewal unanswered for ten minutes, while the client
  // already has the next ticket to send.
  cluster_->Inject(
      {.program = SecureServerProgramId, .procedure = RefreshTicketProc, .delayMs = 600'000});
  for (const uint32_t gid : {51u, 52u}) {
    Issue(Ticket(), std::to_string(gid));
    EXPECT_TRUE(TakesNewGroup(*client, gid, &time));
    EXPECT_TRUE(cluster_->AwaitRequests(1, SecureServerProgramId, RefreshTicketProc));
  }
  // The process now holds the ticket with group 52, which is the one that every server must end up
  // with.
  TicketAndKey last;
  ASSERT_EQ(Security::GetSecurityInstance()->GetTicketAndKeyForCluster(ServerKey, "local", &last),
            0);
  // The tickets that the silent server gets, in order: 1 for the last one.
  const auto sent = [&] {
    // The server is known from the first request that the fault has hit. Requests before that are
    // passed over, since the name is still empty, and later ones count if they went to the same
    // server, hit or not.
    std::string tickets, server;
    for (const test::Request& r : cluster_->Requests(SecureServerProgramId, RefreshTicketProc)) {
      if (r.hit) server = r.server;
      if (r.server != server) continue;
      tickets += r.As<RefreshTicketReq>().encryptedticket() == last.encryptedticket() ? '1' : '0';
    }
    return tickets;
  };
  // The ticket for group 51 went first and is still unanswered, yet the one for 52 has followed
  // it.
  EXPECT_TRUE(test::Eventually([&] { return sent() == "01"; })) << sent();
  cluster_->Heal();
  // The last ticket is sent once more after the silence, because the delayed one may have been
  // handled after it and have brought back the old groups.
  EXPECT_TRUE(test::Eventually([&] { return sent() == "011"; })) << sent();
  ReleaseClient(client, WhenUnused::kPurge);
}

TEST_F(TicketRefresh, TokenBringsTickets) {
  // The exchange above looks for its ticket at `next`. As long as nothing lies there, it fails.
  const std::string token = cluster_->home() + "/token", next = token + ".ticket";
  std::ofstream(token) << "token";
  setenv("VEXA_JWT_TOKEN_LOCATION", token.c_str(), 1);
  std::filesystem::remove(Ticket());
  int err = 0;
  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);  // the provider refuses
  EXPECT_EQ(err, EACCES);

  clk::TestTime time;
  // Tickets are issued by the cluster's clock, but the client judges them by its own. The
  // difference is added, so that this one has 100 s left as the client sees it.
  const int64_t ahead = clk::WallSec() - ::time(nullptr);  // the first test has moved our clock
  Issue(next, "70", static_cast<int>(ahead) + 100);
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  EXPECT_EQ(client->identity()->user->gids, std::vector<uint32_t>({70}));
  // One exchange was refused and one succeeded. This holds only while no earlier test of the
  // process sets a token location.
  EXPECT_EQ(exchanges, 2);

  // The ticket is renewed before it ends.
  Issue(next, "71");
  EXPECT_TRUE(TakesNewGroup(*client, 71, &time));
  EXPECT_GE(exchanges, 3);  // how often depends on when the client checks
  ReleaseClient(client, WhenUnused::kPurge);
}

// If the program ended during the exchange, the next token would be lost.
TEST_F(TicketRefresh, TicketsThatEndSoonAreRenewedWhileConnecting) {
  const std::string token = cluster_->home() + "/token", next = token + ".ticket";
  std::ofstream(token) << "token";
  setenv("VEXA_JWT_TOKEN_LOCATION", token.c_str(), 1);
  clk::TestTime time;
  const int ahead = static_cast<int>(clk::WallSec() - ::time(nullptr));
  // With 50 s left, the ticket is still valid but close enough to its end that connecting starts
  // an exchange.
  Issue(Ticket(), "80", ahead + 50);
  Issue(next, "81", ahead + 50);
  // Connects while an exchange takes that long.
  const auto connect = [&](int64_t ms) {
    // Read before the thread starts, or an exchange that begins at once would be missed.
    const int before = exchanges;
    exchangeMs = ms;
    int err = 0;
    VexClient* client = nullptr;
    std::atomic<bool> connected = false;
    std::thread connects([&] {
      client = connectCluster("local", {}, &err);
      connected = true;
    });
    // Once the exchange has begun, it sleeps on the test's clock, which stands still until the
    // loop below. So the connection can't be ready yet.
    EXPECT_TRUE(test::Eventually([&] { return exchanges > before; }));
    EXPECT_FALSE(connected);
    EXPECT_TRUE(test::Eventually([&] {
      // The clock moves in 800 steps per exchange: 10 ms each for 8,000 ms, and 750 ms each for
      // 600,000 ms.
      time.Advance(ms / 800);
      return connected.load();
    }));
    // `client` and `err` are plain variables of the other thread, so they may be read only after
    // the join.
    connects.join();
    EXPECT_NE(client, nullptr) << err;
    return client;
  };
  VexClient* client = connect(8000);  // many clusters
  ASSERT_NE(client, nullptr);
  // The prepared ticket was moved to the ticket file, so the client waited for the exchange to
  // finish.
  EXPECT_FALSE(std::filesystem::exists(next));
  EXPECT_EQ(client->identity()->user->gids, std::vector<uint32_t>({81}));
  ReleaseClient(client, WhenUnused::kPurge);

  // The ticket is still good, so nobody waits long for a silent provider.
  client = connect(600'000);
  ASSERT_NE(client, nullptr);
  // An exchange that still sleeps gets the time to end before the client is released.
  time.Advance(600'000);
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
