/*
 * Tests the client of the Zuve nodes against a local cluster: which node gets a request, in what
 * order others are tried, how long the client waits and what error the caller sees. A test makes
 * nodes fail, starts the record of requests anew, calls, and compares the nodes asked and the time
 * skipped with what it expects. Other tests change the list of nodes, by hand or through the
 * cluster list, while the last group checks the record of unreachable nodes on files of its own.
 * World holds the cluster and the clock that skips sleeps.
 */
#include "fs/client/fileclient/cc/servers/zuve_client.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <ostream>
#include <string>
#include <thread>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/unreachable_zuves.h"
#include "fs/client/fileclient/cc/servers/zuve_op.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

// Threads of the library stay until the process ends, so all tests share a cluster.
struct World {
  World() {
    setenv("VEXA_HOME", cluster.home().c_str(), 1);
    // Without shuffling the nodes are tried in the order of the list, which the tests write down
    // as strings such as "012".
    clientInitParams->shuffleZuveBindings = false;
    time.SkipSleeps();
    EXPECT_GT(RpcThr::Initialize({.processName = "test"}, 1), 0);
    // The index is the number in the name: ports[1] belongs to zuve1.
    for (const char* name : {"zuve0", "zuve1", "zuve2"}) ports.push_back(cluster.Port(name));
  }
  clk::TestTime time;  // from the start: threads that begin to wait without it don't see it move
  // All processes of a user share the record of unreachable nodes, including other tests.
  const std::string name = "zuves" + std::to_string(getpid());
  // Members are made in the order they are declared, so name has to stay above the cluster that
  // uses it.
  test::LocalCluster cluster{{"--name=" + name}};
  std::vector<uint16_t> ports;
};

class ZuveClientTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { world = new World; }
  static void TearDownTestSuite() { delete world; }
  // Takes back every fault, so a test may end while nodes are still failing.
  void TearDown() override { world->cluster.Heal(); }

  // A client that knows the first `count` nodes. `record` is added to the name of its record of
  // unreachable nodes, so that no other test reads it.
  std::unique_ptr<ZuveClient> Client(size_t count = 3, const char* record = "") {
    std::vector<ZuveAddress> zuves;
    for (uint32_t i = 0; i < count; ++i) {
      zuves.push_back({.ips = {IpAddr(0x7f000001)}, .port = world->ports[i], .node = i});
    }
    // The client gets a pointer to mode_, which therefore has to outlive it; as a member of the
    // fixture it outlives the clients a test holds.
    auto client = std::make_unique<ZuveClient>(nullptr, world->name + record, &mode_);
    EXPECT_EQ(client->Init(zuves, ServerKey), 0);
    return client;
  }

  // The nodes that were asked, in order.
  static std::string Asked(int procedure) {
    std::string nodes;
    for (const test::Request& r : world->cluster.Requests(ZuveProgramId, procedure)) {
      // The last character of "zuve1" is the node's number, so requests to zuve0 and then zuve1
      // give "01".
      nodes += r.server.back();
    }
    return nodes;
  }

  // Breaks the connection instead of answering; "" stands for all nodes.
  static test::Fault Away(const char* server) {
    test::Fault fault{.server = server, .program = ZuveProgramId, .times = -1};
    // The request is neither carried out nor answered. With times at -1 this goes on until Heal().
    fault.apply = fault.reply = false;
    fault.close = true;
    return fault;
  }

  MountMode mode_;
  static World* world;
};
World* ZuveClientTest::world = nullptr;

// ---- What a request does while nodes fail

struct Failure {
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
  int64_t seconds;    // of waiting: five for a renewal of the list, and back-off
  ZuveRules rules = {};

  friend std::ostream& operator<<(std::ostream& os, const Row& r) {
    return os << r.what << (r.hard ? ", hard mount" : ", soft mount");
  }
};

// Each node can answer kRead, but only the master answers kMaster; without faults that is zuve0.
constexpr int kRead = zuve::GetZkConnectStringProc;
constexpr int kMaster = zuve::ClusterInfoProc;

// In "all away for a while" the three failures use up times = 3, so the fourth request, again to
// zuve0, succeeds after 2 + 5 + 3 = 10 s. In "no master for a while" the eight refusals are
// 01201200; then zuve1 and zuve2 refuse by themselves, being no masters, and zuve0 answers:
// 01201200120.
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
    {"the master was away just now",
     false,
     kMaster,
     {{"zuve0", -1, 1}, {"zuve1", -1, 1}, {"zuve2", EROFS}},
     0,
     "0120",
     0},
    {"only the master was away just now",
     true,
     kMaster,
     {{"zuve0", -1, 1}, {"zuve1", EROFS}, {"zuve2", EROFS}},
     0,
     "0120",
     1},
    {"a reader is sent to the master", true, kRead, {{"zuve0", EROFS}}, 0, "01", 0},
    {"no master", false, kMaster, {{"", EROFS}}, EROFS, "0120120", 5},
    // The renewal of the list puts the first node first again.
    {"no master for a while", true, kMaster, {{"", EROFS, 8}}, 0, "01201200120", 5 + 1},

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
      // A broken connection is the default. A failure with a status replaces this fault as a
      // whole, so its server, procedure and times are given again below.
      test::Fault fault = Away(f.node);
      fault.times = f.times;
      if (f.times > 0) fault.procedure = row.procedure;  // other requests don't use it up
      if (f.status >= 0) {
        fault = {.server = f.node, .procedure = row.procedure, .times = f.times};
        fault.status = f.status;
      }
      world->cluster.Inject(fault);
    }
    // Comes after the client was made and the faults were set, so that the record holds just the
    // requests of this call.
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
        // The asynchronous road waits on the test clock without sleeping, so this thread moves it
        // 100 ms for about each real millisecond. It has to run until the result is there, or a
        // pause between tries would hardly end.
        for (; !done; usleep(1000)) world->time.Advance(100);
      });
      ZuveCallWA wa;
      SyncWrapper result;
      client->CallAsync(call, &SyncWrapper::Signal, &result, &wa);
      EXPECT_EQ(result.Wait(), row.expected);
      done = true;
      clock.join();
    } else {
      const int64_t start = test::SkippedMs();
      EXPECT_EQ(client->Call(call), row.expected);
      // Adding 100 forgives a pause that fell a little short: 4950 ms skipped counts as 5 s. Up to
      // 899 ms too many are cut off by the division. The other road isn't timed, since its clock
      // runs by itself.
      EXPECT_EQ((test::SkippedMs() - start + 100) / 1000, row.seconds);
    }
    EXPECT_EQ(Asked(row.procedure), row.asked);
    world->cluster.Heal();
  }
}
INSTANTIATE_TEST_SUITE_P(Script, ZuveCallTest, testing::ValuesIn(kRows));

// Thousands of requests may fail at the same time.
TEST_F(ZuveClientTest, TellsEachNodesErrorNowAndThen) {
  mode_.Set(false);
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  GTraceSingleThread& trace = GT.load()->GetMyGT();
  const std::unique_ptr<ZuveClient> client = Client();
  // Calls ten times. How often the log tells this.
  const auto told = [&](const std::string& line, bool fails = true) {
    testing::internal::CaptureStderr();
    const zuve::ClusterInfoRequest request;
    zuve::ClusterInfoResponse reply;
    for (int i = 0; i < 10; ++i)
      EXPECT_EQ(client->Call(kRead, request, &reply, {.limitMs = 900}) != 0, fails);
    trace.Dump();
    const std::string text = testing::internal::GetCapturedStderr();
    int count = 0;
    for (size_t at = 0; (at = text.find(line, at)) != text.npos; ++at) ++count;
    return count;
  };
  world->cluster.Inject(Away(""));
  // Ten calls fail, but each of the three nodes is told once. More calls right after them add no
  // line; five seconds later each node is told again.
  EXPECT_EQ(told("to ZUVE failed with error"), 3);
  EXPECT_EQ(told("to ZUVE failed with error"), 0);
  world->time.Advance(5'000);
  EXPECT_EQ(told("to ZUVE failed with error"), 3);
  world->cluster.Heal();
  world->cluster.Inject({.program = ZuveProgramId, .times = -1, .status = EIO});
  // A status is an answer, not a node that fails, and is told for each of the ten calls.
  EXPECT_EQ(told("returned status 5"), 10);
  world->cluster.Heal();
  // A cluster without a master is unusual; a node that isn't the master isn't.
  world->cluster.Inject({.program = ZuveProgramId, .times = 2, .status = EROFS});
  // Both refusals are met on the way to the master, and the call succeeds without a line.
  EXPECT_EQ(told("to ZUVE failed", false), 0);
  world->cluster.Inject({.program = ZuveProgramId, .times = -1, .status = EROFS});
  EXPECT_EQ(told("to ZUVE failed with error 30"), 3);
}

// ---- The list of nodes

// The caller gets the error, and the nodes stay in order.
TEST_F(ZuveClientTest, LackOfDescriptorsIsNobodysFault) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors to look at objects";
#endif
  mode_.Set(true);
  const std::unique_ptr<ZuveClient> client = Client();
  // Without an open connection the next call needs a new descriptor.
  RpcThr::CloseBinding(client->GetZuveBinding(false));
  const zuve::ClusterInfoRequest request;
  zuve::ClusterInfoResponse reply;
  const ZuveRequest call{.procId = static_cast<uint16_t>(kRead),
                         .request = &request,
                         .reply = &reply,
                         .status = &ZuveClient::StatusOf<zuve::ClusterInfoResponse>};
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  rlimit none = before;
  // dup() returns the lowest free number. If that is 10, then 0 to 9 are in use, and a limit of 10
  // leaves none to open.
  const int firstFree = dup(0);
  close(firstFree);
  none.rlim_cur = static_cast<rlim_t>(firstFree);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  EXPECT_EQ(client->Call(call), EMFILE);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &before), 0);
  // The node isn't marked as failed, so the same call works as soon as descriptors are free.
  EXPECT_EQ(client->DebugString().find("failed"), std::string::npos);
  EXPECT_EQ(client->Call(call), 0);
}

// A server with an additional port gives two entries with the same node number, the additional
// port first: 1:8001/0 and 1:7000/0. Servers named as unreachable are numbered after the others,
// so with both classes 11 gets node 2 and 3 gets node 3.
TEST_F(ZuveClientTest, ListsOfNodes) {
  const struct {
    int clientClass;
    const char* expected;  // address:port/node, "!" when unreachable
  } cases[] = {
      {kInternalAddresses, "1:8001/0 1:7000/0 2:7000/1 3:8003/2! 3:7000/2!"},
      {kExternalAddresses, "11:9001/0 12:9002/1!"},
      {kInternalAddresses | kExternalAddresses,
       "1:8001/0 1:7000/0 2:7000/1 11:9001/2 3:8003/3! 3:7000/3! 12:9002/4!"},
      {0, ""},
  };
  zuve::ContainerRootLookupResponse reply;
  const auto add = [](IPPort* server, int host, int port, int additional = 0) {
    server->add_hosts(host);
    server->set_port(port);
    if (additional) server->add_additionalports(additional);
  };
  add(reply.add_ipports(), 1, 7000, 8001);
  add(reply.add_ipports(), 2, 7000);
  add(reply.add_ipports(), 3, 7000, 8003);
  add(reply.add_unreachableipports(), 3, 7000, 8003);
  add(reply.add_externalipports(), 11, 9001, 8001);  // the additional port is an internal one
  add(reply.add_externalipports(), 12, 9002);
  add(reply.add_unreachableextipports(), 12, 9002);
  reply.add_externalipports()->set_port(9003);  // without addresses, and so of no use
  reply.add_unreachableextipports();
  for (const auto& c : cases) {
    std::string found;
    for (const ZuveAddress& zuve : ZuveAddressesOf(reply, c.clientClass)) {
      found += (found.empty() ? "" : " ") + std::to_string(zuve.ips.at(0).ipv4()) + ":" +
               std::to_string(zuve.port) + "/" + std::to_string(zuve.node) +
               (zuve.reachable ? "" : "!");
    }
    EXPECT_EQ(found, c.expected) << "class " << c.clientClass;
  }
}

// A list of 60 nodes, more than there is room for, and one that is damaged.
TEST_F(ZuveClientTest, TakesWhatFits) {
  const std::unique_ptr<ZuveClient> client = Client();
  zuve::ContainerRootLookupResponse reply;
  // An empty list is no error and takes no node away.
  EXPECT_EQ(client->ProcessZUVEIPs(reply, kInternalAddresses), 0);
  EXPECT_EQ(client->numZuveBindings(), 3);
  for (int i = 0; i < 60; ++i) {
    IPPort* const server = reply.add_ipports();
    server->add_hosts(0x0a000001 + i);
    // 70000 doesn't fit in 16 bits, which makes this the damaged entry. The 59 others still fill
    // all 50 places, and the call reports no error.
    server->set_port(i == 0 ? 70000 : 7222);
    *reply.add_unreachableipports() = *server;
    *reply.add_unreachableipports() = *server;  // more than there are nodes
  }
  EXPECT_EQ(client->ProcessZUVEIPs(reply, kInternalAddresses), 0);
  EXPECT_EQ(client->numZuveBindings(), 50);
}

// Nodes that had failed come last, in this client and in one that starts later.
TEST_F(ZuveClientTest, RemembersUnreachableNodes) {
  world->cluster.Inject(Away("zuve0"));
  const auto ask = [](ZuveClient& client) {
    zuve::ContainerRootLookupRequest request;
    zuve::ContainerRootLookupResponse reply;
    request.set_rootpath("vexa.cluster.root");
    request.set_wantzuveips(true);
    EXPECT_EQ(client.Call(zuve::ContainerRootLookupProc, request, &reply), 0);
    return reply;
  };
  // The name has to be the one that Client(3, "r") builds, or this would read another cluster's
  // entry.
  const UnreachableZuves record(UnreachableZuves::FileOf(false), world->name + "r");
  EXPECT_TRUE(record.Read().zuves.empty());
  std::unique_ptr<ZuveClient> client;
  // Other processes write the same file, and the last one wins.
  EXPECT_TRUE(test::Eventually([&] {
    // A new client for each attempt, because one that has already put zuve0 last wouldn't meet the
    // failure again.
    client = Client(3, "r");
    const zuve::ContainerRootLookupResponse reply = ask(*client);
    EXPECT_EQ(reply.ipports_size(), 3);
    EXPECT_EQ(client->ProcessZUVEIPs(reply, kInternalAddresses), 0);
    return !record.Read().zuves.empty();
  }));
  EXPECT_GT(client->ZuveInfoFileModTime(), 0);
  const std::unique_ptr<ZuveClient> later = Client(3, "r");
  for (ZuveClient* c : {client.get(), later.get()}) {
    world->cluster.Log();
    ask(*c);
    // zuve0 still fails, but neither client tries it first: one learnt it from its own call, the
    // other from the record at its start.
    EXPECT_EQ(Asked(zuve::ContainerRootLookupProc), "1");
    const std::string nodes = c->DebugString();
    EXPECT_GT(nodes.find(std::to_string(world->ports[0])),
              nodes.find(std::to_string(world->ports[2])));
  }
}

// Each node fails when the ones before it are back, so one of them can always answer.
TEST_F(ZuveClientTest, NodesMayRestartOneAfterTheOther) {
  mode_.Set(false);
  const std::unique_ptr<ZuveClient> client = Client();
  // The client stays with the node that answered last and goes around from there: zuve1 after the
  // first turn, so the second asks 1 and then 2, and the third 2 and then 0.
  for (const auto& [away, asked] : {std::pair("zuve0", "01"), {"zuve1", "12"}, {"zuve2", "20"}}) {
    world->cluster.Inject(Away(away));
    world->cluster.Log();
    const zuve::ClusterInfoRequest request;
    zuve::ClusterInfoResponse reply;
    EXPECT_EQ(client->Call(kRead, request, &reply), 0) << away;
    EXPECT_EQ(Asked(kRead), asked);
    world->cluster.Heal();
    world->time.Advance(10'000);
  }
}

// Anybody can write the record.
TEST_F(ZuveClientTest, RecordedPortsPushNoNodeOut) {
  const UnreachableZuves record(UnreachableZuves::FileOf(false), world->name + "p");
  // 49 more ports and the three nodes would need 52 places, more than the 50 there are. The nodes
  // must win.
  ASSERT_EQ(record.Write({.additionalPorts = 49}), 0);
  const std::string nodes = Client(3, "p")->DebugString();
  for (const uint16_t port : world->ports) {
    EXPECT_NE(nodes.find(std::to_string(port)), std::string::npos) << nodes;
  }
}

// All known nodes are gone, but the cluster list of this host names new ones.
TEST_F(ZuveClientTest, FindsNewNodesInClusterList) {
  for (const bool soft : {true, false}) {
    mode_.Set(!soft);
    // Knows zuve0 alone, which doesn't answer; the other two can only come from the cluster list.
    const std::unique_ptr<ZuveClient> client = Client(1);
    world->cluster.Inject(Away("zuve0"));
    world->time.Advance(601'000);  // since the list was read
    zuve::ClusterInfoRequest request;
    zuve::ClusterInfoResponse reply;
    EXPECT_EQ(client->Call(zuve::GetZkConnectStringProc, request, &reply), 0);
    EXPECT_EQ(client->numZuveBindings(), 3);
    world->cluster.Heal();
  }
}

// The list was changed before the new nodes answer.
TEST_F(ZuveClientTest, TriesNewNodesAgain) {
  mode_.Set(true);
  const std::unique_ptr<ZuveClient> client = Client(1);
  world->cluster.Inject(Away("zuve0"));
  for (const char* const name : {"zuve1", "zuve2"}) {
    test::Fault late = Away(name);
    // The first two requests to each new node fail as well, so the client has to come back to
    // nodes it has just learnt of and found away.
    late.times = 2;
    world->cluster.Inject(late);
  }
  const int64_t start = test::SkippedMs();
  const zuve::ClusterInfoRequest request;
  zuve::ClusterInfoResponse reply;
  EXPECT_EQ(client->Call(zuve::GetZkConnectStringProc, request, &reply), 0);
  EXPECT_LT(test::SkippedMs() - start, 60'000);
}

// Whatever happens to the list meanwhile, a hard mount gets its answer.
TEST_F(ZuveClientTest, ListChangesUnderTraffic) {
  mode_.Set(true);
  const std::unique_ptr<ZuveClient> client = Client();
  test::Fault away = Away("");
  away.every = 5;
  world->cluster.Inject(away);
  world->cluster.Inject({.program = ZuveProgramId, .every = 7, .times = -1, .status = EROFS});
  std::atomic<int> working = 4;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      zuve::ClusterInfoRequest request;
      zuve::ClusterInfoResponse reply;
      for (int n = 0; n < 50; ++n) {
        EXPECT_EQ(client->Call(zuve::GetZkConnectStringProc, request, &reply), 0);
      }
      --working;
    });
  }
  for (int turn = 0; working > 0; ++turn) {
    zuve::ContainerRootLookupResponse reply;
    // Turn 0 lists zuve0 alone, turn 1 zuve1 and zuve2, turn 2 zuve2, zuve0 and zuve1, so size,
    // order and first node change all the time.
    for (int i = 0; i < 1 + turn % 3; ++i) {
      IPPort* const server = reply.add_ipports();
      server->add_hosts(0x7f000001);
      server->set_port(world->ports[static_cast<size_t>(turn + i) % 3]);
    }
    EXPECT_EQ(client->ProcessZUVEIPs(reply, kInternalAddresses), 0);
    usleep(100);
  }
  for (std::thread& t : threads) t.join();
}

// ---- The record of unreachable nodes

class UnreachableZuvesTest : public testing::Test {
 protected:
  static UnreachableZuves::Record Record(uint32_t ip, int additionalPorts = 0) {
    return {{{.ips = {IpAddr(ip), IpAddr(ip + 1)}, .port = 7222}}, additionalPorts};
  }
  std::string Content() {
    std::string content;
    EXPECT_EQ(ReadFileHead(file_, 1 << 20, &content), 0);
    return content;
  }
  void Write(const std::string& content) { std::ofstream(file_) << content; }

  // dir_ has to come first, since file_ is made from it. Each test has a directory of its own.
  const std::string dir_ = test::MakeTempDir(), file_ = dir_ + "/record";
};

TEST_F(UnreachableZuvesTest, Format) {
  const UnreachableZuves record(file_, "prod");
  EXPECT_TRUE(record.Read().zuves.empty());
  ASSERT_EQ(record.Write(Record(0x0a000001, 1)), 0);
  const std::string file = Content();
  // 8 bytes at the start, then eight clusters of 3472 bytes, 264 for the name and 3208 for the
  // nodes: 8 + 8 * 3472 = 27784. Processes share the file, so they have to agree on its size and
  // offsets.
  ASSERT_EQ(file.size(), 27784u);
  const auto number = [&](size_t offset) {
    uint32_t n;
    memcpy(&n, file.data() + offset, sizeof n);
    return n;
  };
  EXPECT_EQ(number(0), 1u);
  EXPECT_STREQ(file.data() + 8, "prod");
  constexpr size_t kInfo = 8 + 264;
  EXPECT_EQ(number(kInfo), 0x0a000001u);
  EXPECT_EQ(number(kInfo + 16), 2u);
  EXPECT_EQ(number(kInfo + 24), 0x0a000002u);
  EXPECT_EQ(number(kInfo + 2800), 2u);
  EXPECT_EQ(number(kInfo + 3000), 7222u);
  EXPECT_EQ(number(kInfo + 3200), 1u);
  EXPECT_EQ(number(kInfo + 3204), 1u);

  // Any address of a node will do, but the port has to match. Differs() below goes the other way:
  // it compares addresses and the number of additional ports and ignores ports.
  EXPECT_TRUE(record.Read().Has({.ips = {IpAddr(0x0a000002)}, .port = 7222}));
  EXPECT_FALSE(record.Read().Has({.ips = {IpAddr(0x0a000002)}, .port = 7223}));
  UnreachableZuves::Record same = Record(0x0a000001, 1);
  same.zuves[0].port = 1;  // ports don't count
  EXPECT_FALSE(record.Differs(same));
  EXPECT_TRUE(record.Differs(Record(0x0a000001, 0)));
  EXPECT_TRUE(record.Differs(Record(0x0a000002, 1)));
}

TEST_F(UnreachableZuvesTest, StrangersNameNoPorts) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const UnreachableZuves record(file_, "prod");
  ASSERT_EQ(record.Write(Record(1, 3)), 0);
  EXPECT_EQ(record.Read().additionalPorts, 3);
  ASSERT_EQ(chown(file_.c_str(), 1, 1), 0);
  // The nodes in a file of another owner still count; the number of additional ports is read as 0.
  ASSERT_EQ(record.Read().zuves.size(), 1u);
  EXPECT_EQ(record.Read().additionalPorts, 0);
  // Nor do they once somebody else has written the file.
  ASSERT_EQ(UnreachableZuves(file_, "test").Write(Record(1)), 0);
  EXPECT_EQ(record.Read().additionalPorts, 0);
}

TEST_F(UnreachableZuvesTest, NinthClusterReplacesFirst) {
  for (int i = 0; i < 9; ++i) {
    ASSERT_EQ(UnreachableZuves(file_, "c" + std::to_string(i)).Write(Record(1 + i)), 0);
  }
  for (int i = 0; i < 9; ++i) {
    // The file has room for eight clusters, so c8 takes the place of c0. The comparison expects
    // size 0 for i = 0 and 1 for the rest.
    EXPECT_EQ(UnreachableZuves(file_, "c" + std::to_string(i)).Read().zuves.size(), i > 0);
  }
}

TEST_F(UnreachableZuvesTest, DamagedFilesCountAsAbsent) {
  constexpr size_t kInfo = 8 + 264;
  // Values beyond a limit, or negative: 9 of 8 clusters, a next cluster of 8 where the last is 7,
  // 51 of 50 nodes, 101 of 100 addresses. Used as they are, they would lead past the end of the
  // arrays.
  const struct {
    const char* what;
    size_t offset;
    int32_t value;
  } cases[] = {
      {"clusters", 0, 9},          {"clusters", 0, -1},
      {"next cluster", 4, 8},      {"next cluster", 4, -1},
      {"nodes", kInfo + 3200, 51}, {"nodes", kInfo + 3200, -1},
      {"ips", kInfo + 2800, 101},  {"ips", kInfo + 2800, -1},
      {"ports", kInfo + 3204, -1}, {"ports", kInfo + 3204, 1 << 30},
  };
  const UnreachableZuves record(file_, "prod");
  ASSERT_EQ(record.Write(Record(1)), 0);
  const std::string good = Content();
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.what << " " << c.value);
    std::string bad = good;
    memcpy(bad.data() + c.offset, &c.value, sizeof c.value);
    Write(bad);
    EXPECT_TRUE(record.Read().zuves.empty());
    // A damaged file doesn't block the record: writing starts it anew.
    EXPECT_EQ(record.Write(Record(1)), 0);
    EXPECT_EQ(record.Read().zuves.size(), 1u);
  }
  // Only the exact size is taken: one byte less or more is enough to count as absent.
  for (const size_t size : {0ul, 100ul, good.size() - 1, good.size() + 1}) {
    std::string bad = good;
    bad.resize(size);
    Write(bad);
    EXPECT_TRUE(record.Read().zuves.empty()) << size;
  }
  // Somebody else's link is neither followed nor written through.
  Write(good);
  const std::string target = dir_ + "/target";
  std::filesystem::rename(file_, target);
  std::filesystem::create_symlink(target, file_);
  EXPECT_TRUE(record.Read().zuves.empty());
  EXPECT_EQ(record.Write(Record(5)), 0);
  EXPECT_FALSE(std::filesystem::is_symlink(file_));
}

}  // namespace
}  // namespace vexa::fs
