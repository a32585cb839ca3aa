// Where requests go: the addresses of a server, the choice among replicas, and the cache of
// locations. The test plays the ZUVE.

#include "fs/client/fileclient/cc/servers/cidcache.h"

#include <gtest/gtest.h>
#include <netinet/in.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <map>
#include <ostream>
#include <random>
#include <semaphore>
#include <set>
#include <sstream>
#include <thread>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/reply_policy.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

namespace vexa::fs {
namespace {

// ---- Addresses

struct ServerCase {
  const char* what;
  // As the cases show, 1 asks for the internal addresses, 2 for the external ones and 3 for both.
  // The group's type repeats it.
  int clientClass;
  bool firstPortOnly;
  std::vector<int> ports;  // of the internal addresses 10.0.0.1 and 10.0.0.2; the first is primary
  std::vector<int> externalPorts;  // of 20.0.0.1
  const char* expected;            // port/type: last bytes of the networks

  friend std::ostream& operator<<(std::ostream& os, const ServerCase& c) { return os << c.what; }
};

class ServerPorts : public testing::TestWithParam<ServerCase> {};

TEST_P(ServerPorts, AreGrouped) {
  const ServerCase& c = GetParam();
  Server server;
  for (size_t i = 0; i < c.ports.size(); ++i) {
    if (i > 0) {
      server.add_secondaryports(c.ports[i]);
    } else {
      for (const uint32_t ip : {0x0a000001, 0x0a000002}) {
        IpAddr(ip).toIPAddress(server.add_ips());
        server.mutable_ips()->rbegin()->set_port(c.ports[i]);
      }
    }
    // The fixed distance of 100 lets the check below work for any group: 5660 must come with 5760.
    // Groups without such a port have 0 and are passed over.
    server.add_rdmaports(static_cast<uint32_t>(c.ports[i] + 100));
  }
  for (const int port : c.externalPorts) server.add_externalports(port);
  if (!c.externalPorts.empty()) IpAddr(0x14000001).toIPAddress(server.add_externalips());

  std::string found;
  for (const PortGroup& group : GroupByPort(server, c.clientClass, c.firstPortOnly)) {
    found += std::to_string(group.port) + "/" + std::to_string(group.type) + ":";
    for (const IpAddr& ip : group.ips) found += " " + ip.toString();
    if (group.rdmaPort) {
      EXPECT_EQ(group.rdmaPort, group.port + 100);
    }
    found += "; ";
  }
  EXPECT_EQ(found, c.expected);
}

#define BOTH " 10.0.0.1 10.0.0.2"
// The cases fix these rules: a fifth port is dropped, and 0 and 70000 give no group. A client from
// outside gets the internal addresses if there are no external ones. With both kinds, a group goes
// by its internal port, and the third external port is ignored because it has no internal partner.
INSTANTIATE_TEST_SUITE_P(
    All, ServerPorts,
    testing::Values(ServerCase{"three ports",
                               1,
                               false,
                               {5660, 5661, 5662},
                               {},
                               "5660/1:" BOTH "; 5661/1:" BOTH "; 5662/1:" BOTH "; "},
                    ServerCase{"one port wanted", 1, true, {5660, 5661}, {}, "5660/1:" BOTH "; "},
                    ServerCase{"a fifth port",
                               1,
                               false,
                               {1, 2, 3, 4, 5},
                               {},
                               "1/1:" BOTH "; 2/1:" BOTH "; 3/1:" BOTH "; 4/1:" BOTH "; "},
                    ServerCase{"from inside", 1, false, {5660}, {7660}, "5660/1:" BOTH "; "},
                    ServerCase{"from outside", 2, false, {5660}, {7660}, "7660/2: 20.0.0.1; "},
                    ServerCase{
                        "from outside, no translation", 2, false, {5660}, {}, "5660/2:" BOTH "; "},
                    ServerCase{"both ways",
                               3,
                               false,
                               {5660, 5661},
                               {7660, 7661, 7662},
                               "5660/3:" BOTH " 20.0.0.1; 5661/3:" BOTH " 20.0.0.1; "},
                    ServerCase{"bad ports", 1, false, {0, 70000}, {}, ""}));

// ---- The choice

constexpr int64_t kNow = 1000000000;

// "1 2x 3e30 m2 F E": replica 1; replica 2, which is down; replica 3, which lacked the container 30
// s ago; the master is 2; a failover; an earlier answer that a container was missing.
ContainerState StateOf(const std::string& text) {
  ContainerState state;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    if (word == "F" || word == "E") {
      (word == "F" ? state.onMasterFailover : state.receivedEnodev) = true;
      continue;
    }
    const bool isMaster = word[0] == 'm';
    // Adding the bool skips the 'm'. A server is one digit, followed by 'x' or 'e' and seconds:
    // "3e30" gives server 3, usable, with lastEnodevMs 30000 before kNow, and "m2x" gives the
    // master 2, which is down.
    const char* p = word.c_str() + isMaster;
    ReplicaState r;
    r.server = static_cast<ServerIdx>(*p++ - '0');
    r.usable = *p != 'x';
    if (*p == 'e') r.lastEnodevMs = kNow - 1000 * atoi(p + 1);
    (isMaster ? state.master : state.replicas[static_cast<size_t>(state.numReplicas++)]) = r;
  }
  return state;
}

TEST(ChooseReplica, FollowsTheStateOfServers) {
  // The numbers are the servers chosen for a reader and for a writer, 0 if there is none. A
  // replica that lacked the container is avoided for less than 60 s: after 59 the reader goes to
  // 2, after 60 back to 1. If it is the only one, it is asked all the same. After a failover
  // readers follow the master, and get nobody while it is down.
  const struct {
    const char* state;
    int read, update;
  } cases[] = {
      {"1 2 3 m2", 1, 2}, {"1x 2 3 m3", 2, 3},   {"1x 2x m3", 3, 3},    {"1x 2x m3x", 0, 0},
      {"1 2", 1, 0},      {"1e59 2 m1 E", 2, 1}, {"1e60 2 m1 E", 1, 1}, {"1e1 m1 E", 1, 1},
      {"1 2 m2 F", 2, 2}, {"1 2 m2x F", 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.state);
    EXPECT_EQ(ChooseReplica(StateOf(c.state), false, kNow), c.read);
    EXPECT_EQ(ChooseReplica(StateOf(c.state), true, kNow), c.update);
  }
}

TEST(ShouldRemoveEntry, WhenNobodyIsLeftToAsk) {
  // A writer needs the master: "2 m1" goes when 1 is lost, though 2 remains, and "1 2 m1" stays
  // when 3 is lost. A reader's entry stays while somebody can still be asked, so "1x 2x m1" is
  // kept for its master. With E, "1e0 2e9 m1" goes because both replicas have lacked the
  // container.
  const struct {
    const char* state;
    bool isUpdate;
    int lost;
    bool expected;
  } cases[] = {
      {"m1", false, 1, true},          {"2 m1", true, 1, true},
      {"2 m1x", true, 3, true},        {"1 2 m1", true, 3, false},
      {"1x 2x m1", false, 3, false},   {"1e0 2 m1", false, 1, false},
      {"1e0 2 m1 E", false, 1, false}, {"1e0 2e9 m1 E", false, 1, true},
      {"1e0 2x m1 E", false, 1, true}, {"1e0 m1", false, 1, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ShouldRemoveEntry(StateOf(c.state), c.isUpdate, static_cast<ServerIdx>(c.lost)),
              c.expected)
        << c.state;
  }
}

// ---- The cache

// The cluster as the test's ZUVE and servers know it.
struct World {
  struct Container {
    std::vector<int> servers = {};
    int master = 0;      // 0: none
    int snapshotOf = 0;  // a volume; 0: none
    bool isNew = false;  // it exists, though no server has reported it yet
    // The first counts all look-ups of the container, the second those under way. The cache must
    // merge questions asked at the same time, so the second may not pass 1.
    int asked = 0;
    int asking = 0;
  };

  std::mutex mtx;
  std::map<uint32_t, Container> containers;
  std::set<int> dead;
  // Any value but 0 fails look-ups and reports alike.
  int zuveErr = 0;
  bool missesNobody = false;  // the ZUVE takes no server for dead
  int busyReports = 0;        // so many reports come at a bad time
  int reports = 0;
  std::function<void()> whileAsked;
};

constexpr int kFirstPort = 20000;

// Replaces the calls that would reach the ZUVE with answers from World, while the choice of
// servers, the waiting and the bookkeeping stay those of CidCache. Tests change World and then see
// what the cache makes of it.
class TestCache : public CidCache {
 public:
  explicit TestCache(World* world) : CidCache(nullptr, "test", nullptr, &mode), world_(world) {
    SetTopology("/here");
  }

  int getContainerInfo(const std::vector<uint32_t>& cids,
                       zuve::ContainerLookupResponse* reply) override {
    std::function<void()> whileAsked;
    int err = 0;
    {
      std::lock_guard lock(world_->mtx);
      World::Container& c = world_->containers[cids.at(0)];
      ++c.asked;
      EXPECT_EQ(++c.asking, 1) << "asked for twice at a time";
      whileAsked = world_->whileAsked;
      err = world_->zuveErr;
      if (err == 0 && c.servers.empty() && !c.isNew) err = ENOENT;
      // The answer is written before whileAsked runs. A change made there shows only in the next
      // look-up, which is what the tests that count look-ups build on.
      if (err == 0) Describe(c, reply->add_containers());
    }
    // Called without the lock, since some tests take it in there and others block until they are
    // told to go on.
    if (whileAsked) whileAsked();
    std::lock_guard lock(world_->mtx);
    --world_->containers[cids[0]].asking;
    return err;
  }

  int ReportToZuve(zuve::ContainerOnFileServerFailRequest* request,
                   zuve::ContainerOnFileServerFailResponse* reply) override {
    std::lock_guard lock(world_->mtx);
    ++world_->reports;
    if (world_->zuveErr) return world_->zuveErr;
    // Each such report uses up one of the busy ones, so with 5 the sixth is the first to be
    // handled.
    if (world_->busyReports > 0) return --world_->busyReports, ErrServerRetry;
    World::Container& c = world_->containers[static_cast<uint32_t>(request->containerid())];
    const int failed = request->fileserver().port() - kFirstPort;
    if (world_->missesNobody) {
      reply->set_status(EAGAIN);
      return EAGAIN;
    }
    const bool lives = !world_->dead.contains(failed);
    // If the dead server was the master, the last live one in the list takes over: of {1, 2, 3}
    // with 1 dead, that is 3. With none alive the container has no master. A server that lives is
    // answered with EAGAIN and keeps its role.
    if (!lives && c.master == failed) {
      c.master = 0;
      for (const int server : c.servers) {
        if (!world_->dead.contains(server)) c.master = server;
      }
    }
    reply->set_status(lives ? EAGAIN : 0);
    Describe(c, reply->mutable_container());
    return reply->status();
  }

  std::vector<RpcBinding*> BindingsOf(const Server& server) override {
    return GetServerBindings(server, {.clusterName = "test"});
  }
  void ForgetVolumes(uint32_t cid) override { forgotten = cid; }

  // Packs both outcomes into one number: the port 20002 becomes 2, and an error comes back
  // negative, such as -ENODEV.
  int ServerFor(uint32_t cid, bool isUpdate = false) {
    const ServerChoice choice = GetBinding(cid, isUpdate);
    return choice ? choice.binding->port() - kFirstPort : -choice.err;
  }

  MountMode mode;
  std::atomic<uint32_t> forgotten{0};

 private:
  static void Describe(const World::Container& c, zuve::ContainerInfo* info) {
    // A plain container belongs to volume 7. A snapshot names its original's volume besides, and
    // that is the one the cache is expected to report.
    info->set_volumeid(7);
    if (c.snapshotOf) {
      info->set_snapshotid(1);
      info->set_rwvolumeid(c.snapshotOf);
    }
    for (const int id : c.servers) FillServer(id, info->add_aservers());
    if (c.master) FillServer(c.master, info->mutable_mserver());
  }
  // Servers with small numbers are near.
  static void FillServer(int id, Server* server) {
    server->set_serverid(static_cast<uint64_t>(id));
    // The cache sits at "/here". Server 1 is at "/here/x" and server 3 at "/here/x/x/x", so
    // readers are expected to choose the smallest number that is usable.
    std::string topology = "/here";
    for (int i = 0; i < id; ++i) topology += "/x";
    server->set_topology(topology);
    IpAddr(INADDR_LOOPBACK).toIPAddress(server->add_ips());
    server->mutable_ips(0)->set_port(kFirstPort + id);
    server->mutable_ips(0)->set_hostname("host" + std::to_string(id));
  }

  World* const world_;
};

class CidCacheTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { EXPECT_GT(RpcThr::Initialize({.processName = "test"}, 1), 0); }
  // Pauses in the cache pass at once on the test clock, so waits of many seconds cost no real
  // time.
  CidCacheTest() { time.SkipSleeps(); }

  clk::TestTime time;
  World world;
  TestCache cache{&world};
};

TEST_F(CidCacheTest, ManyThreadsAskOnceAndShareTheOutcome) {
  world.containers[5] = {.servers = {1, 2}, .master = 2};
  for (const int err : {0, EIO}) {
    world.zuveErr = err;
    world.containers[5].asked = 0;
    std::counting_semaphore<> goOn{0};
    // Holds each look-up until the loop below lets it go, so that the threads gather behind it.
    world.whileAsked = [&] { goOn.acquire(); };
    std::atomic<int> done{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&, i] {
        // Readers get the nearest server, 1, and writers the master, 2. On failure both get the
        // same error.
        EXPECT_EQ(cache.ServerFor(5, i % 2), err ? -err : i % 2 ? 2 : 1);
        ++done;
      });
    }
    // Threads that come too late to share a failure ask again.
    while (done < 8) {
      goOn.release();
      std::this_thread::yield();
    }
    for (std::thread& t : threads) t.join();
    if (err == 0) {
      EXPECT_EQ(world.containers[5].asked, 1);
    }
    // A location stays in the cache but a failure doesn't: afterwards the place is simply unknown,
    // and the next caller has to ask.
    EXPECT_EQ(cache.TryGetBinding(5, false).err, err ? EINPROGRESS : 0);
    cache.RemoveEntryForCid(5);
  }
  EXPECT_EQ(cache.forgotten, 5u);
}

TEST_F(CidCacheTest, AnswersWithoutServersAreErrors) {
  world.whileAsked = nullptr;
  // The World would answer ENOENT for an unknown container, so EINVAL shows that 0 is refused as a
  // number.
  EXPECT_EQ(cache.ServerFor(0), -EINVAL);
  EXPECT_EQ(cache.ServerFor(6), -ENOENT);
  EXPECT_EQ(cache.forgotten, 6u);
  world.containers[6] = {.servers = {1}};
  // The earlier ENOENT wasn't kept, so the container is found as soon as it has a server.
  EXPECT_EQ(cache.ServerFor(6), 1);
  EXPECT_EQ(cache.ServerFor(6, true), -ENODEV);  // it has no master
  zuve::ContainerInfo info;
  info.add_aservers()->set_serverid(1);
  // A server without an address is no location. The entry is refused, and the look-up below finds
  // the real one.
  EXPECT_FALSE(cache.AddContainerInfo(7, info, {}));
  world.containers[7] = {.servers = {2}};
  EXPECT_EQ(cache.ServerFor(7), 2);
}

TEST_F(CidCacheTest, SnapshotsBelongToTheirVolume) {
  world.containers[8] = world.containers[9] = {.servers = {1}, .master = 1, .snapshotOf = 5};
  EXPECT_EQ(cache.ServerFor(8), 1);
  // This location comes from a source that doesn't know the volume.
  EXPECT_TRUE(cache.AddEntriesForCid(9, {IpAddr(INADDR_LOOPBACK)}, {kFirstPort + 1}, "test"));
  for (const uint32_t cid : {8, 9}) {
    int err = -1;
    // For 9 the location is known already but the volume isn't, so the cache has to ask for it in
    // spite of the entry.
    EXPECT_EQ(cache.GetVolIdForCid(cid, &err), 5u) << cid;
    EXPECT_EQ(err, 0);
  }
}

// While the ZUVE is asked, another reply brings the location, but not the master.
TEST_F(CidCacheTest, WritersGetTheMasterThatTheyAskedFor) {
  world.containers[9] = {.servers = {1, 2}, .master = 2};
  // This entry arrives in the middle of the writer's look-up and names server 1 without a master.
  // A writer that took it would miss the answer it is waiting for.
  world.whileAsked = [&] {
    zuve::ContainerInfo info;
    IpAddr(INADDR_LOOPBACK).toIPAddress(info.add_aservers()->add_ips());
    info.mutable_aservers(0)->mutable_ips(0)->set_port(kFirstPort + 1);
    EXPECT_TRUE(cache.AddContainerInfo(9, info, {}));
  };
  EXPECT_EQ(cache.ServerFor(9, true), 2);
}

TEST_F(CidCacheTest, WritersEndWhenTheZuveRefuses) {
  cache.mode.Set(true);
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  cache.RemoveServer(9, cache.GetBinding(9, true).serverId, false);
  // A refusal is final even on a hard mount, where the writer would otherwise wait. Readers still
  // have server 2 and need no answer from the ZUVE.
  world.zuveErr = EACCES;
  EXPECT_EQ(cache.ServerFor(9, true), -EACCES);
  EXPECT_EQ(cache.ServerFor(9), 2);
}

TEST_F(CidCacheTest, WritersWaitWhileTheZuveIsBusy) {
  cache.mode.Set(true);
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  cache.RemoveServer(9, cache.GetBinding(9, true).serverId, false);
  world.dead = {1};
  world.busyReports = 5;
  EXPECT_EQ(cache.ServerFor(9, true), 2);
  // Five reports met the busy ZUVE. The sixth was handled and made server 2 the master.
  EXPECT_EQ(world.reports, 6);
}

TEST_F(CidCacheTest, WritersWaitForTheNextMaster) {
  world.containers[8] = {.servers = {1}, .snapshotOf = 5};
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  const ServerChoice former = cache.GetBinding(9, true);
  // With both servers dead, the report finds no successor and leaves the container without a
  // master.
  world.dead = {1, 2};
  EXPECT_EQ(cache.ReportNodeFailure(9, former), 0);
  world.containers[9].asked = 0;
  // Server 2 is dead in the World, but nobody has told the cache. It still offers it to readers,
  // without a look-up.
  EXPECT_EQ(cache.ServerFor(9), 2);  // readers needn't wait
  EXPECT_EQ(world.containers[9].asked, 0);
  EXPECT_EQ(cache.ServerFor(9, true), -ENODEV);

  cache.mode.Set(true);
  world.whileAsked = [&] {
    std::lock_guard lock(world.mtx);
    // The fifth look-up has its answer already when the master is set, so the sixth is the first
    // to bring it. The count includes what the soft writer above asked.
    if (world.containers[9].asked == 5) world.containers[9].master = 2;
  };
  EXPECT_EQ(cache.ServerFor(9, true), 2);
  EXPECT_EQ(world.containers[9].asked, 6);
  EXPECT_EQ(cache.ServerFor(8, true), -ENODEV);  // a snapshot never gets one
}

// After a restart of the whole cluster, the ZUVE may not know yet which servers have a container.
TEST_F(CidCacheTest, HardMountsWaitForTheFirstServer) {
  world.containers[8] = {.snapshotOf = 5, .isNew = true};
  world.containers[9] = {.servers = {1}, .master = 1};
  const ServerChoice former = cache.GetBinding(9, true);
  world.dead = {1};
  // The container now has no server and no master, but it exists, so look-ups succeed with an
  // empty answer instead of ENOENT.
  world.containers[9] = {.isNew = true};
  EXPECT_EQ(cache.ReportNodeFailure(9, former), 0);
  EXPECT_EQ(cache.ServerFor(9), -ENODEV);
  EXPECT_EQ(cache.ServerFor(9, true), -ENODEV);

  cache.mode.Set(true);
  int err = 0;
  // These calls don't wait for a server, even on a hard mount.
  EXPECT_EQ(cache.GetVolIdForCid(9, &err), 0u);
  EXPECT_EQ(err, ENODEV);
  EXPECT_EQ(cache.GetReplica(9, 0).err, ENODEV);
  EXPECT_EQ(cache.GetHostsPortsForCid(9, nullptr, nullptr), ENODEV);
  EXPECT_EQ(cache.ServerFor(8, true), -ENODEV);  // a snapshot never gets a master

  // Nobody waits for a server when the client closes.
  std::thread last([&] { EXPECT_EQ(cache.ServerFor(9), -ENODEV); });
  const auto asked = [&] {
    std::lock_guard lock(world.mtx);
    return world.containers[9].asked;
  };
  const int before = asked();
  // Five more look-ups show that the thread is waiting and asking again. Only then is the mount
  // made soft, which must end it with ENODEV.
  EXPECT_TRUE(test::Eventually([&] { return asked() >= before + 5; }));
  cache.mode.Set(false);
  last.join();
  cache.mode.Set(true);

  // Threads share their look-ups with one that doesn't wait.
  std::atomic<int> refused{0};
  world.whileAsked = [&] {
    std::lock_guard lock(world.mtx);
    // The assignment replaces the whole container while a look-up of it is under way. Setting
    // asking to 1 keeps that one counted, or its end would take the number to -1 and upset the
    // check in the next.
    if (refused == 20) world.containers[9] = {.servers = {2}, .master = 2, .asking = 1};
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] { EXPECT_EQ(cache.ServerFor(9, i % 2), 2); });
  }
  while (refused < 20) {
    // The third argument asks for an answer without waiting. These 20 refusals must not end the
    // threads that share the look-ups and do wait.
    EXPECT_EQ(cache.GetBinding(9, refused % 2, true).err, ENODEV);
    ++refused;
  }
  for (std::thread& t : threads) t.join();
}

// Pauses would add up, for a server may have hundreds of containers.
TEST_F(CidCacheTest, KnownServersAreAskedWithoutAPause) {
  constexpr uint32_t kContainers = 100;
  for (uint32_t cid = 1; cid <= kContainers; ++cid) {
    world.containers[cid] = {.servers = {1, 2}, .master = 1};
    EXPECT_EQ(cache.ServerFor(cid, true), 1);
  }
  const int64_t beganMs = test::SkippedMs();
  world.dead = {1};
  // The server is given up on behalf of container 1, but all 100 have it as their master. Each
  // writer below must find the new one by itself.
  cache.RemoveServer(1, cache.GetBinding(1, true).serverId, true);
  for (uint32_t cid = 1; cid <= kContainers; ++cid) EXPECT_EQ(cache.ServerFor(cid, true), 2);

  // The other server has restarted as well, and the ZUVE knows that it is back.
  cache.RemoveServer(1, cache.GetBinding(1, true).serverId, true);
  EXPECT_GT(cache.ServerFor(2), 0);
  // The limit covers more than 100 calls together, so a pause of only 1 ms in each would already
  // break it.
  EXPECT_LT(test::SkippedMs() - beganMs, 100);
}

// Otherwise each of them drops what readers need.
TEST_F(CidCacheTest, WritersShareTheNewsThatThereIsNoMaster) {
  world.containers[9] = {.servers = {1}};
  // Makes a look-up last about 1 ms of real time, so that the second writer has a chance to join
  // the first one's.
  world.whileAsked = [] { usleep(1000); };
  const auto asked = [&] {
    const int before = world.containers[9].asked;
    std::thread other([&] { EXPECT_EQ(cache.ServerFor(9, true), -ENODEV); });
    EXPECT_EQ(cache.ServerFor(9, true), -ENODEV);
    other.join();
    return world.containers[9].asked - before;
  };
  // Who comes too late to share the answer asks again.
  EXPECT_TRUE(test::Eventually([&] { return asked() == 1; }));
}

TEST_F(CidCacheTest, LocationsExpireAndTheOldestMakeRoom) {
  // Fills the cache to its last place, so that the two containers after this each push one out.
  for (uint32_t cid = 1; cid <= CidCache::NumCacheEntries; ++cid) {
    world.containers[cid] = {.servers = {1}, .master = 1};
    cache.ServerFor(cid);
  }
  for (const uint32_t cid : {1, 2}) cache.ServerFor(cid);  // of these, the second was used lately
  world.containers[5000] = world.containers[5001] = world.containers[2];
  cache.ServerFor(5000);
  cache.ServerFor(5001);
  // Container 2 was used again and stays, while 3, untouched since it was loaded, had to make
  // room.
  EXPECT_EQ(cache.TryGetVolIdForCid(2), 7u);
  EXPECT_EQ(cache.TryGetVolIdForCid(3), 0u);
  cache.setNoDelete(2, true);
  // This is 12 hours and one second. Container 5000 has expired by then, but 2 is marked to be
  // kept and outlives its time.
  time.Advance(43201 * 1000);
  EXPECT_EQ(cache.TryGetBinding(5000, false).err, EINPROGRESS);
  EXPECT_EQ(cache.TryGetBinding(2, false).err, 0);
}

TEST_F(CidCacheTest, ReadersAndWritersLeaveFailedServers) {
  world.containers[9] = {.servers = {1, 2, 3}, .master = 1};
  const ServerChoice first = cache.GetBinding(9, true);

  // The first server doesn't answer a reader. The second says that it has lost the container, but
  // has it again later.
  cache.RemoveServer(9, first.serverId, false);
  EXPECT_FALSE(cache.IsServerAlive(first.serverId));
  EXPECT_EQ(cache.ServerFor(9), 2);
  const ServerChoice second = cache.GetBinding(9, false);
  cache.HandleEnodevForCid(9, second.serverId, false);
  EXPECT_EQ(cache.ServerFor(9), 3);
  // Of the three servers, the first doesn't answer and the second lacks the container, which
  // leaves one.
  EXPECT_EQ(cache.ValidNumFileServers(9), 1);
  // After 60 s the second server may be asked again. The first is still taken for dead, or the
  // reader would go there.
  time.Advance(60 * 1000);
  EXPECT_EQ(cache.ServerFor(9), 2);

  // A writer needs the first server, and the ZUVE knows that it is there after all.
  EXPECT_EQ(cache.ServerFor(9, true), 1);
  EXPECT_EQ(world.reports, 1);
  EXPECT_TRUE(cache.IsServerAlive(first.serverId));

  // Now that server is really gone. Everything goes to the new master for half an hour.
  world.dead = {1};
  EXPECT_EQ(cache.ReportNodeFailure(9, first), 0);
  EXPECT_EQ(cache.ServerFor(9, true), 3);
  // Server 2 is nearer and well, yet readers go to the new master too. After 1800 s they return to
  // 2.
  EXPECT_EQ(cache.ServerFor(9), 3);
  // The choice named here is out of date. The cache sees that the failover has happened and
  // doesn't trouble the ZUVE, so the reports stay at 2.
  EXPECT_EQ(cache.ReportNodeFailure(9, first), 0);  // another thread's report: known already
  EXPECT_EQ(world.reports, 2);
  time.Advance(1800 * 1000);
  EXPECT_EQ(cache.ServerFor(9), 2);
}

TEST_F(CidCacheTest, MastersThatAreNoneAnyMoreAreForgotten) {
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  const ServerChoice old = cache.GetBinding(9, true);
  world.containers[9].master = 2;
  // The entry is fresh, so the server's denial is ignored and the old master stays. Once it is
  // more than a second old, the same answer drops it and the next writer finds server 2.
  cache.HandleEsrchForCid(9, old.serverId);  // the ZUVE has named it just now
  EXPECT_EQ(cache.ServerFor(9, true), 1);
  time.Advance(1001);
  cache.HandleEsrchForCid(9, old.serverId);
  EXPECT_EQ(cache.ServerFor(9, true), 2);
  time.Advance(1001);
  // The answer comes from a server that is no longer the master in the cache, so it must not drop
  // the new entry. The two look-ups counted below prove that.
  cache.HandleEsrchForCid(9, old.serverId);  // a late answer
  EXPECT_EQ(cache.MasterOf(9), cache.GetBinding(9, true).serverId);
  EXPECT_EQ(world.containers[9].asked, 2);
}

// The server that readers turned to fails as well, while the first one is back.
TEST_F(CidCacheTest, ServersMayRestartOneAfterTheOther) {
  world.containers[9] = {.servers = {1, 2, 3}, .master = 3};
  // After three rounds each server has failed once. The reader isn't left with an error but starts
  // again with 1, the one whose failure is longest ago.
  for (const int expected : {1, 2, 3, 1, 2}) {
    const ServerChoice choice = cache.GetBinding(9, false);
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice.binding->port() - kFirstPort, expected);
    time.Advance(1000);
    cache.RemoveServer(9, choice.serverId, false);
  }
}

// The master has another address since it started again.
TEST_F(CidCacheTest, WritersFindMastersThatHaveMoved) {
  world.containers[9] = {.servers = {1}, .master = 1};
  const ServerChoice former = cache.GetBinding(9, true);
  world.containers[9] = {.servers = {2}, .master = 2};
  // With this the report is answered before the container is described, so the reply brings no new
  // location. The writer finds server 2 only if the cache looks the container up again.
  world.missesNobody = true;
  EXPECT_EQ(cache.ReportNodeFailure(9, former), 0);
  EXPECT_EQ(cache.ServerFor(9, true), 2);
}

// Only the connection broke, and so did the one to the ZUVE.
TEST_F(CidCacheTest, SoftMountsTryTheServerThatTheyTakeForDead) {
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  cache.RemoveServer(9, cache.GetBinding(9, true).serverId, false);
  // The ZUVE can't be reached, which isn't a refusal. A soft mount then tries the doubtful server
  // rather than failing with the ZUVE's error.
  world.zuveErr = ECONNRESET;
  EXPECT_EQ(cache.ServerFor(9, true), 1);
}

TEST_F(CidCacheTest, SoftMountsGiveUp) {
  world.containers[9] = {.servers = {1}, .master = 1};
  const ServerChoice server = cache.GetBinding(9, true);
  world.dead = {1};
  world.zuveErr = ETIMEDOUT;
  cache.mode.Set(true);
  cache.RemoveServer(9, server.serverId, false);
  // The third argument makes this one call give up on a hard mount, with the ZUVE's error. The
  // mode of the mount must stay as it was.
  EXPECT_EQ(cache.GetBinding(9, false, true).err, ETIMEDOUT);
  EXPECT_TRUE(cache.mode.IsHard());
}

// Also after a look-up for somebody else, for whom the nearest came first.
TEST_F(CidCacheTest, ReplicasAreCountedAsTheZuveListsThem) {
  world.containers[9] = {.servers = {4, 2, 3, 1}, .master = 2};
  for (int round = 0; round < 10; ++round) {
    // Loads the container for a reader, who prefers server 1. Replica 0 must nevertheless be 4,
    // the first in the ZUVE's list.
    cache.ServerFor(9);
    for (int i = 0; i < 4; ++i) {
      const ServerChoice replica = cache.GetReplica(9, i);
      ASSERT_TRUE(replica);
      EXPECT_EQ(replica.binding->port(), kFirstPort + world.containers[9].servers[i]);
    }
    EXPECT_EQ(cache.GetReplica(9, 4).err, EINVAL);
    cache.RemoveEntryForCid(9);
  }
}

TEST_F(CidCacheTest, SnapshotsAreServedWhereTheirOriginalIs) {
  constexpr uint32_t kSnap = 256000049;
  // Snapshots begin at exactly kSnap, and numbers near the top of the range don't count as such
  // either.
  EXPECT_FALSE(CidCache::isSnapShot(kSnap - 1));
  EXPECT_FALSE(CidCache::isSnapShot(2147483600));
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  world.containers[kSnap] = {.servers = {3}, .master = 3};
  cache.AddSnapMapEntry(kSnap, 9);
  // The first original remains. Container 10 doesn't exist in the World, so following this entry
  // would fail.
  cache.AddSnapMapEntry(kSnap, 10);
  const ServerChoice first = cache.GetBinding(kSnap, false);
  EXPECT_EQ(first.binding->port(), kFirstPort + 1);
  // The failure is reported under the snapshot's number but must count for the original's servers,
  // which leaves 2.
  cache.RemoveServer(kSnap, first.serverId, false);
  EXPECT_EQ(cache.ServerFor(kSnap), 2);
  // The snapshot isn't where its original is any more.
  cache.HandleEnodevForCid(kSnap, first.serverId, false);
  EXPECT_EQ(cache.ServerFor(kSnap), 3);
}

TEST_F(CidCacheTest, ServersWithOtherPortsGetNewRows) {
  world.containers[9] = {.servers = {1, 2}, .master = 1};
  int err = 0;
  const std::vector<RpcBinding*>* const former = cache.GetAllBindings(9, true, &err);
  // Callers may still hold the former list while the server gets a new one. The copy shows later
  // that the old list wasn't changed in place.
  const std::vector<RpcBinding*> copy = *former;
  const ServerIdx row = cache.GetBinding(9, true).serverId;

  zuve::ContainerInfo info;
  Server& server = *info.add_aservers();
  IpAddr(INADDR_LOOPBACK).toIPAddress(server.add_ips());
  server.mutable_ips(0)->set_port(kFirstPort + 1);
  // It is the address of server 1 with one port more, so the cache can't reuse the row and must
  // make another. The old row counts as dead from then on.
  server.add_secondaryports(kFirstPort + 100);
  *info.mutable_mserver() = server;
  EXPECT_TRUE(cache.AddContainerInfo(10, info, {.isUpdate = true}));
  EXPECT_EQ(cache.GetAllBindings(10, true, &err)->size(), 2u);
  EXPECT_NE(cache.GetBinding(10, true).serverId, row);
  EXPECT_FALSE(cache.IsServerAlive(row));
  EXPECT_EQ(*former, copy);
  EXPECT_EQ(cache.ServerFor(9), 2);
  // The writer reaches the same server although its old row is dead, and nothing is reported, as
  // the server has only changed its ports.
  EXPECT_EQ(cache.ServerFor(9, true), 1);
  EXPECT_EQ(world.reports, 0);  // the server is well

  std::vector<CidCache::HostPort> hosts;
  CidCache::HostPort master;
  EXPECT_EQ(cache.GetHostsPortsForCid(9, &hosts, &master), 0);
  EXPECT_EQ(hosts.size(), 2u);
  EXPECT_EQ(master.host, "host1");
  EXPECT_EQ(master.port, kFirstPort + 1);
}

// Threads send requests while servers and the ZUVE die and come back. Each request ends at a live
// server that may answer it, or with a correct error.
TEST_F(CidCacheTest, RequestsSurviveFailures) {
  constexpr int kServers = 5, kContainers = 4, kThreads = 16, kRequests = 400;
  for (uint32_t cid = 1; cid <= kContainers; ++cid) {
    const int first = static_cast<int>(cid);
    // Each container has two neighbours: container 1 has the servers 1 and 2, container 4 has 4
    // and 5. The first is the master.
    world.containers[cid] = {.servers = {first, first % kServers + 1}, .master = first};
  }
  world.whileAsked = [] { std::this_thread::yield(); };
  // What a server answers.
  const auto answer = [this](uint32_t cid, int server, bool isUpdate) {
    // Answers as a real server would: none if it is dead, ENODEV without the container, and ESRCH
    // for an update at a server that isn't the master.
    std::lock_guard lock(world.mtx);
    const World::Container& c = world.containers[cid];
    if (world.dead.contains(server)) return ServerReply{.rpcError = ETIMEDOUT};
    if (std::find(c.servers.begin(), c.servers.end(), server) == c.servers.end()) {
      return ServerReply{.status = ENODEV};
    }
    return ServerReply{.status = isUpdate && c.master != server ? ESRCH : 0};
  };
  const auto request = [&](uint32_t cid, bool isUpdate) {
    // Goes round as a real request does: choose a server, judge its reply, carry out the repair,
    // and start over as long as the verdict says so.
    for (Tries tries;;) {
      const ServerChoice choice = cache.GetBinding(cid, isUpdate);
      if (!choice) return choice.err;
      ServerReply reply = answer(cid, choice.binding->port() - kFirstPort, isUpdate);
      reply.progId = 28;
      reply.isUpdate = isUpdate;
      Verdict verdict = JudgeReply(reply, &tries);
      if (verdict.repair == Repair::kReportServer) {
        const int reported = cache.ReportNodeFailure(cid, choice);
        // A report has an outcome of its own, so the first verdict is replaced by one that also
        // knows whether there is a new master.
        verdict = JudgeReport(reply, reported, cache.HasNewMaster(cid, choice.serverId), &tries);
      } else if (verdict.repair == Repair::kRemoveServer) {
        cache.RemoveServer(cid, choice.serverId, isUpdate);
      } else if (verdict.repair == Repair::kMarkEnodev) {
        cache.HandleEnodevForCid(cid, choice.serverId, isUpdate);
      } else if (verdict.repair == Repair::kDropContainer) {
        cache.RemoveEntryForCid(cid);
      }
      if (!verdict.again) return verdict.error;
    }
  };

  std::atomic<int> running{kThreads};
  std::atomic<int> succeeded{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      std::minstd_rand rng(static_cast<unsigned>(t + 1));
      for (int i = 0; i < kRequests; ++i) {
        const int err = request(1 + rng() % kContainers, rng() % 2);
        // These are the errors that the World itself can cause. Any other would have come from the
        // cache mixing something up.
        const std::set<int> honest = {0, EAGAIN, ENODEV, ESRCH, ETIMEDOUT};
        EXPECT_TRUE(honest.contains(err)) << err;
        succeeded += err == 0;
      }
      --running;
    });
  }
  std::minstd_rand rng(99);
  while (running > 0) {
    {
      std::lock_guard lock(world.mtx);
      const int server = 1 + static_cast<int>(rng() % kServers);
      // Turns the server's state round: erase returns 0 if it wasn't dead, and then it dies.
      if (!world.dead.erase(server)) world.dead.insert(server);
      world.zuveErr = rng() % 4 ? 0 : ETIMEDOUT;
      // A container moves.
      World::Container& c = world.containers[1 + rng() % kContainers];
      // The move leaves the master as it was, so it may name a server that no longer has the
      // container.
      if (rng() % 8 == 0) c.servers[rng() % 2] = server;
    }
    std::this_thread::yield();
  }
  for (std::thread& t : threads) t.join();
  EXPECT_GT(succeeded, 0);

  // All is well again, and soon every request is answered.
  world.zuveErr = 0;
  world.dead.clear();
  for (uint32_t cid = 1; cid <= kContainers; ++cid) {
    // Moves and failovers may have left a master that is no longer among the servers, so a valid
    // one is set before the last check.
    world.containers[cid].master = world.containers[cid].servers[0];
    for (const bool isUpdate : {false, true}) {
      int tries = 0;
      // Stale entries may cost two failed requests, each of which repairs something. The third has
      // to succeed.
      while (request(cid, isUpdate) != 0 && ++tries < 3) {
      }
      EXPECT_LT(tries, 3) << "container " << cid << " update " << isUpdate;
    }
  }
}

}  // namespace
}  // namespace vexa::fs
