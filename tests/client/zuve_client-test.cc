/*
 * Checks how a request moves between three nodes while they break connections or answer with
 * errors. Each row of a table gives the faults, and the result, the order of nodes and the seconds
 * of waiting that must come of them. One test runs every row twice, with a blocking and with an
 * asynchronous call, and a new client each time. Faults are injected and the log is started before
 * the call, and the log then tells who was asked. All rows share one cluster and a clock that the
 * tests move.
 */
#include "fs/client/fileclient/cc/zuve_client.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <ostream>
#include <string>
#include <thread>

#include "fs/client/fileclient/cc/api_support/options.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/zuvecomms.h"
#include "fs/client/fileclient/cc/settings.h"
#include "fs/common/clock.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"
#include "tests/rpc/unfinished.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Threads of the library stay until the process ends, so all tests share a cluster.
struct World {
  World() {
    setenv("VEXA_HOME", cluster.home().c_str(), 1);
    // The nodes must be tried in the order of the list, or the expected strings such as "012"
    // would vary.
    clientInitParams->shuffleZuveBindings = false;
    time.SkipSleeps();
    EXPECT_GT(RpcThr::Initialize({.processName = "test"}, 1), 0);
    for (const char* name : {"zuve0", "zuve1", "zuve2"}) ports.push_back(cluster.Port(name));
  }
  clk::TestTime time;  // from the start: threads that begin to wait without it don't see it move
  test::LocalCluster cluster;
  std::vector<uint16_t> ports;
};

class ZuveClientTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { world = new World; }
  static void TearDownTestSuite() { delete world; }
  // What an earlier test left in this file could change which nodes the next one asks.
  void SetUp() override { unlink(("/tmp/unreachableZuves." + std::to_string(getuid())).c_str()); }
  void TearDown() override { world->cluster.Heal(); }

  // A client that knows the first `count` nodes.
  std::unique_ptr<ZuveClient> Client(size_t count = 3) {
    std::vector<ZuveAddress> zuves;
    for (uint32_t i = 0; i < count; ++i) {
      zuves.push_back({.ips = {IpAddr(0x7f000001)}, .port = world->ports[i], .node = i});
    }
    // The client gets a pointer to the fixture's mode, so it must not outlive the fixture.
    auto client = std::make_unique<ZuveClient>(nullptr, "local", &mode_);
    EXPECT_EQ(client->Init(std::move(zuves), ServerKey), 0);
    return client;
  }

  // The nodes that were asked, in order.
  static std::string Asked(int procedure) {
    // The last character of a server's name is its number, so requests to zuve0 and then zuve1
    // give "01". Requests that met a fault are included.
    std::string nodes;
    for (const test::Request& r : world->cluster.Requests(ZuveProgramId, procedure)) {
      nodes += r.server.back();
    }
    return nodes;
  }

  MountMode mode_;
  static World* world;
};
World* ZuveClientTest::world = nullptr;

// ---- What a request does while nodes fail

struct Failure {
  // A status of 0 is a fault as well: it makes a node answer with success whatever it would have
  // said. With -1 for `times`, the fault lasts until the cluster is healed.
  const char* node;  // "" for all
  int status = -1;   // -1: the connection breaks instead
  int times = -1;
};

struct Row {
  const char* what;
  bool hard;
  int procedure;
  std::vector<Failure> failures;
  int expected;
  const char* asked;  // nodes in order
  int64_t seconds;    // of waiting: the five of a renewal of the list, and back-off
  ZuveRules rules = {};

  friend std::ostream& operator<<(std::ostream& os, const Row& r) {
    return os << r.what << (r.hard ? ", hard mount" : ", soft mount");
  }
};

// Any node can answer the first procedure, but only the master the second. So when zuve0 answers
// ESRCH, a read moves on to zuve1, while a call for the master keeps asking zuve0.
constexpr int kRead = zuve::GetZkConnectStringProc;
constexpr int kMaster = zuve::ClusterInfoProc;

// Take "no master for a while", where zuve0 is the real master. Seven refusals give "0120120",
// then the list is renewed and zuve0 uses up the eighth. Now zuve1 and zuve2 refuse by themselves,
// and zuve0 answers, which makes "01201200120".
const Row kRows[] = {
    {"all is well", false, kRead, {}, 0, "0", 0},
    {"an answer", true, kRead, {{"zuve0", ENOENT}}, ENOENT, "0", 0},
    {"an answer", true, kRead, {{"zuve0", EAGAIN}}, EAGAIN, "0", 0},
    {"first node away", false, kRead, {{"zuve0"}}, 0, "01", 0},
    {"first node away", true, kRead, {{"zuve0"}}, 0, "01", 1},
    {"two nodes away", true, kRead, {{"zuve0"}, {"zuve1"}}, 0, "012", 2},
    {"all away", false, kRead, {{""}}, EAGAIN, "012", 5},
    {"all away", false, kRead, {{""}}, ECONNRESET, "012", 5, {.tellWhy = true}},
    // The renewal of the list finds that the first node is back.
    {"all away for a while", true, kRead, {{"", -1, 3}}, 0, "0120", 2 + 5 + 3},

    {"the next node is the master", false, kMaster, {{"zuve0", EROFS}, {"zuve1", 0}}, 0, "01", 0},
    {"a reader is sent to the master", true, kRead, {{"zuve0", EROFS}}, 0, "01", 0},
    {"no master", false, kMaster, {{"", EROFS}}, EROFS, "0120120", 5},
    // The renewal of the list puts the first node first again.
    {"no master for a while", true, kMaster, {{"", EROFS, 8}}, 0, "01201200120", 5 + 7},

    {"master starts", true, kMaster, {{"zuve0", ESRCH, 3}}, 0, "0000", 1 + 2 + 3},
    {"node starts", true, kRead, {{"zuve0", ESRCH}}, 0, "01", 0},

    {"not there yet", true, kRead, {{"zuve0", ENOENT, 2}}, 0, "000", 3, {.retryNotFound = true}},
    {"not there", false, kRead, {{"", ENOENT}}, ENOENT, "000", 2, {.retryNotFound = true}},
    {"not there", false, kRead, {{"", ENOENT}}, ENOENT, "0", 0, {.retryAgain = true}},
    {"busy", false, kRead, {{"", EAGAIN}}, EAGAIN, "000", 2, {.retryAgain = true}},
    {"busy", true, kRead, {{"zuve0", 119}}, 0, "01", 0, {.retryServerBusy = true}},
    {"busy is an answer", true, kRead, {{"zuve0", 119}}, 119, "0", 0},
};

class ZuveCallTest : public ZuveClientTest, public testing::WithParamInterface<Row> {};

TEST_P(ZuveCallTest, BothRoads) {
  const Row& row = GetParam();
  for (const bool async : {false, true}) {
    SCOPED_TRACE(async ? "asynchronous" : "blocking");
    mode_.Set(row.hard);
    const std::unique_ptr<ZuveClient> client = Client();
    for (const Failure& f : row.failures) {
      test::Fault fault{.server = f.node, .program = ZuveProgramId, .times = f.times};
      // An error is limited to the row's procedure. A broken connection hits whatever the client
      // asks of this program, and so uses up `times` with other calls, too.
      if (f.status >= 0) {
        fault.procedure = row.procedure;
        fault.status = f.status;
      } else {
        fault.apply = fault.reply = false;
        fault.close = true;
      }
      world->cluster.Inject(fault);
    }
    world->cluster.Log();

    const zuve::ClusterInfoRequest request;
    zuve::ClusterInfoResponse reply;
    const ZuveRequest call{.procId = static_cast<uint16_t>(row.procedure),
                           .request = &request,
                           .reply = &reply,
                           .status = &ZuveClient::StatusOf<zuve::ClusterInfoResponse>,
                           .rules = row.rules};
    if (async) {
      std::atomic<bool> done = false;
      std::thread clock([&] {
        // Nothing else moves the clock while this thread waits for the result. Each real
        // millisecond or so counts as 100, so ten seconds of back-off pass in about a tenth of a
        // second.
        for (; !done; usleep(1000)) world->time.Advance(100);
      });
      // Both objects are used until the call completes, so they must stay in place until Wait
      // returns.
      ZuveCallWA wa;
      SyncWrapper result;
      client->CallAsync(call, &SyncWrapper::Signal, &result, &wa);
      EXPECT_EQ(result.Wait(), row.expected);
      done = true;
      clock.join();
    } else {
      const int64_t start = clk::MonoMs();
      EXPECT_EQ(client->Call(call), row.expected);
      // Sleeps move the test's clock by themselves here, so the waiting can be measured. Fractions
      // of a second are dropped. The other road has no such check, as its clock runs on
      // regardless.
      EXPECT_EQ((clk::MonoMs() - start) / 1000, row.seconds);
    }
    EXPECT_EQ(Asked(row.procedure), row.asked);
    // Faults without a limit would otherwise still be there for the second road, together with
    // those injected anew.
    world->cluster.Heal();
  }
}
INSTANTIATE_TEST_SUITE_P(Script, ZuveCallTest, testing::ValuesIn(kRows));

}  // namespace
}  // namespace vexa::fs
