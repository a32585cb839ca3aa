// A node that registers with the ZUVE, its heartbeats, and what their answers make it do.
#include "fs/client/fileclient/cc/node/client_node.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/node/mem_guard.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/stats.h"
#include "fs/common/util.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/nfsmon.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/cluster.h"
#include "tests/support/fasttime.h"
#include "tests/support/network.h"

namespace vexa::fs {
namespace {

using zuve::FileServerCommand;
using zuve::FileServerHeartbeatRequest;
using zuve::FileServerHeartbeatResponse;
using zuve::FileServerRegisterRequest;
using zuve::FileServerRegisterResponse;

// A file in /tmp is named after this id, and other copies of the test may run at the same time.
const std::string kHostId = [] {
  // Written in hexadecimal because readHostId parses it that way: process 4660 writes "1234" and
  // gets 4660 back, which NfsServer compares with getpid().
  char id[20];
  snprintf(id, sizeof id, "%x", getpid());
  return std::string(id);
}();

// The tests share one cluster and one client, made before the first test and kept until the last.
// A change to a client field or to a file in the cluster's home therefore outlives a test unless
// it is put back, while injected faults are healed by TearDown. A null cluster means that no
// private network could be entered, and the tests are skipped.
class ClientNodeTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    if (!test::EnterPrivateNetwork("veth0", "10.9.0.1")) return;
    cluster = new test::LocalCluster;
    setenv("VEXA_HOME", cluster->home().c_str(), 1);
    clientInitParams->shuffleZuveBindings = false;  // the master is the first to be asked
    setenv("VEXA_ENABLE_CLIENT_DEBUG_TOOL", "1", 1);
    int err = 0;
    client = connectCluster("local", {}, &err);
    ASSERT_NE(client, nullptr) << err;
    Write("hostname", "node1.example\n");
    Write("hostid", kHostId + "\n");
  }
  static void TearDownTestSuite() {
    if (client) ReleaseClient(client, WhenUnused::kPurge);
    delete cluster;
  }
  // A fresh log keeps Last and Requests from returning what an earlier test has sent. After a skip
  // googletest still calls TearDown, hence its own check for a null cluster.
  void SetUp() override {
    if (!cluster) GTEST_SKIP() << "needs a network of its own";
    cluster->Log();
  }
  void TearDown() override {
    if (cluster) cluster->Heal();
  }

  static void Write(const std::string& name, const std::string& text) {
    std::ofstream(cluster->home() + "/" + name) << text;
  }
  static void Answer(int procedure, const MessageLite& merged) {
    cluster->Inject(
        {.program = ZuveProgramId, .procedure = procedure, .merge = merged.SerializeAsString()});
  }
  template <typename Request>
  static Request Last(int program, int procedure) {
    const auto requests = cluster->Requests(program, procedure);
    // Not an ASSERT, since the function returns a value. If nothing was logged, the test fails but
    // goes on with an empty message instead of calling back() on an empty vector.
    EXPECT_FALSE(requests.empty());
    return requests.empty() ? Request() : requests.back().As<Request>();
  }

  static test::LocalCluster* cluster;
  static VexClient* client;
};
test::LocalCluster* ClientNodeTest::cluster = nullptr;
VexClient* ClientNodeTest::client = nullptr;

TEST_F(ClientNodeTest, MountRegisters) {
  uint64_t fsId = 0, again = 0;
  bool shutdown = false;
  ClientNode node(client);
  ASSERT_EQ(node.RegisterPosixClient({.mountPath = "/mnt/a"}, &fsId, &shutdown), 0);
  EXPECT_FALSE(shutdown);
  const auto request = Last<FileServerRegisterRequest>(ZuveProgramId, zuve::FileServerRegisterProc);
  EXPECT_EQ(static_cast<uint64_t>(request.fileserverid()), fsId);
  EXPECT_GT(request.fileserverid(), 0);
  EXPECT_EQ(request.hostname(), "node1.example");
  EXPECT_EQ(request.posixclientinfo().mountpath(), "/mnt/a");
  EXPECT_TRUE(request.registerasclient());
  EXPECT_TRUE(request.nfsserver());
  EXPECT_TRUE(request.creds().has_uid());
  ASSERT_EQ(request.serveraddresses_size(), 1);
  ASSERT_EQ(request.devices_size(), 1);
  EXPECT_EQ(request.devices(0).devicename(), "veth0");
  // The first octet is in the highest byte: 0x0a, 0x09, 0x00, 0x01 is 10.9.0.1. A MAC address as
  // text has six pairs of digits and five separators, 12 + 5 = 17 characters.
  EXPECT_EQ(request.devices(0).ip(), 0x0a090001u);
  EXPECT_EQ(request.devices(0).netmask(), 0xffffff00u);
  EXPECT_EQ(request.devices(0).macaddress().size(), 17u);

  // With 0 on entry the id depends on the mount path: /mnt/a gives the same one again, and /mnt/b
  // another. An id that isn't 0 on entry is kept, as the 77 shows.
  EXPECT_EQ(node.RegisterPosixClient({.mountPath = "/mnt/a"}, &again, &shutdown), 0);
  EXPECT_EQ(again, fsId);
  again = 0;
  EXPECT_EQ(node.RegisterPosixClient({.mountPath = "/mnt/b"}, &again, &shutdown), 0);
  EXPECT_NE(again, fsId);
  again = 77;
  EXPECT_EQ(node.RegisterPosixClient({.mountPath = "/mnt/b"}, &again, &shutdown), 0);
  EXPECT_EQ(again, 77u);

  cluster->Inject(
      {.program = ZuveProgramId, .procedure = zuve::FileServerRegisterProc, .status = EACCES});
  // A refusal with EACCES is returned and also tells the caller, through shutdown, that the mount
  // has to end.
  EXPECT_EQ(node.RegisterPosixClient({.mountPath = "/mnt/a"}, &fsId, &shutdown), EACCES);
  EXPECT_TRUE(shutdown);
}

TEST_F(ClientNodeTest, Heartbeats) {
  ClientNode node(client);
  uint32_t interval = 0;
  bool reregister = false;
  for (const uint32_t number : {0, 1}) {
    EXPECT_EQ(node.PosixClientHeartbeat(5, false, &reregister, &interval), 0);
    const auto request =
        Last<FileServerHeartbeatRequest>(ZuveProgramId, zuve::FileServerHeartbeatProc);
    EXPECT_EQ(request.requestnum(), number);
    EXPECT_TRUE(request.nfsclientheartbeat());
  }
  EXPECT_EQ(interval, 1000u);
  EXPECT_FALSE(reregister);

  cluster->Inject(
      {.program = ZuveProgramId, .procedure = zuve::FileServerHeartbeatProc, .status = EACCES});
  EXPECT_EQ(node.PosixClientHeartbeat(5, false, &reregister, &interval), EACCES);
  EXPECT_FALSE(reregister);

  FileServerHeartbeatResponse orders;
  orders.set_supportrdmatransport(false);
  orders.add_fileservercmds()->set_work(FileServerCommand::CONTAINER_DELETE);  // not for us
  // This command comes second so that the test notices a loop that stops at a command it doesn't
  // handle.
  orders.add_fileservercmds()->set_work(FileServerCommand::SERVER_REGISTRATION);
  Answer(zuve::FileServerHeartbeatProc, orders);
  EXPECT_EQ(node.PosixClientHeartbeat(5, false, &reregister, &interval), 0);
  EXPECT_TRUE(reregister);
  EXPECT_FALSE(client->supportRdmaTransport);
  // The answer has cleared this field of the client that the whole suite shares, so it is set
  // back.
  client->supportRdmaTransport = true;

  // The mount can end while no ZUVE answers.
  cluster->Inject({.program = ZuveProgramId,
                   .procedure = zuve::FileServerHeartbeatProc,
                   .times = 2,
                   .reply = false});
  const test::FastTime fast;
  // The call has to come back with an error rather than wait until some ZUVE answers. Heal then
  // drops what is left of the silence, and the same node can go on.
  EXPECT_NE(node.PosixClientHeartbeat(5, false, &reregister, &interval), 0);
  cluster->Heal();
  EXPECT_EQ(node.PosixClientHeartbeat(5, false, &reregister, &interval), 0);
}

std::vector<std::string> referred;
char** keptNames = nullptr;  // hosts may keep them

// One registration brings the orders for what follows: virtual addresses go to the monitor,
// referrals to the callbacks, and what the monitor couldn't do goes to the ZUVE with the
// heartbeats. The number of heartbeats matters, because the devices are looked at with the 8th and
// the 16th: one more or less shifts the checks at the end.
TEST_F(ClientNodeTest, NfsServer) {
  using nfsmon::VirtualIPMonitorRequest;
  cluster->Start("monitor");
  addReferralsCb = [](int count, char** names, char** ips) {
    keptNames = names;
    for (int i = 0; i < count; ++i) referred.push_back(std::string(names[i]) + "=" + ips[i]);
    return 0;
  };
  clearReferralsCb = [] {
    referred.clear();
    return 0;
  };
  ClientNode node(client);
  FileServerRegisterResponse orders;
  orders.add_fileservercmds()->set_work(FileServerCommand::TAKEOVER_VIRTUAL_IP);
  orders.mutable_fileservercmds(0)->add_vipinfo()->set_state("up");
  orders.add_fileservercmds()->set_work(FileServerCommand::VOLUME_PROPERTIES);
  orders.mutable_serverkey()->set_key("k");
  orders.add_ccconfs()->set_clustername("local");
  orders.add_extnfsservers()->set_name("nas");
  orders.mutable_extnfsservers(0)->set_ips("10.0.0.9");
  Answer(zuve::FileServerRegisterProc, orders);
  nfsmon::VirtualIPMonitorResponse failed;
  failed.add_failedvips()->set_state("down");
  cluster->Inject({.program = VirtualIPMonitorProgramId, .merge = failed.SerializeAsString()});

  uint64_t fsId = 0;
  bool shutdown = false, reregister = false;
  uint32_t interval = 0;
  ASSERT_EQ(node.RegisterPosixClient({.asNfs = true}, &fsId, &shutdown), 0);
  EXPECT_EQ(fsId, static_cast<uint64_t>(getpid()));
  const auto told = Last<VirtualIPMonitorRequest>(VirtualIPMonitorProgramId, VirtualIPMonitorProc);
  ASSERT_EQ(told.fileservercmds_size(), 1);
  EXPECT_EQ(told.fileservercmds(0).vipinfo(0).state(), "up");
  EXPECT_EQ(told.serverkey().key(), "k");
  EXPECT_EQ(referred, std::vector<std::string>{"nas=10.0.0.9"});
  // This reads the array that the callback was given during registration. The node has to keep it
  // alive after the callback returns, since a host may hold on to it.
  EXPECT_STREQ(keptNames[0], "nas");

  // The monitor's failures and the helper's findings are sent until a heartbeat arrives.
  zuve::GetNfsExportsResponse exports;
  exports.add_server()->set_name("nas");
  const std::string exportsFile = "/tmp/extnfs" + kHostId;
  const auto beat = [&] {
    const int err = node.PosixClientHeartbeat(fsId, true, &reregister, &interval);
    return std::pair(
        err, Last<FileServerHeartbeatRequest>(ZuveProgramId, zuve::FileServerHeartbeatProc));
  };
  std::ofstream(exportsFile) << exports.SerializeAsString();
  cluster->Inject(
      {.program = ZuveProgramId, .procedure = zuve::FileServerHeartbeatProc, .status = EACCES});
  // EACCES doesn't count as delivery of a failed address: it is in the refused heartbeat and in
  // the one that succeeds, and is gone from the third.
  for (const int expected : {EACCES, 0}) {
    const auto [err, request] = beat();
    EXPECT_EQ(err, expected);
    EXPECT_EQ(request.failedvips_size(), 1);
    EXPECT_EQ(request.extnfsserversinfo().server_size(), expected ? 1 : 0);
  }
  EXPECT_FALSE(std::filesystem::exists(exportsFile));
  EXPECT_EQ(beat().second.failedvips_size(), 0);

  // Somebody else's link isn't followed.
  std::filesystem::create_symlink("/etc/passwd", exportsFile);
  EXPECT_EQ(beat().second.extnfsserversinfo().status(), -1);
  EXPECT_FALSE(std::filesystem::is_symlink(exportsFile));

  // The devices are looked at with every eighth heartbeat. Without a descriptor that tells nothing.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(beat().first, 0);
  // Seven heartbeats have been sent: two in the loop, one for the failed addresses, one for the
  // link and three just now. The one under the limit is the eighth, so it looks at the devices.
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // Just the soft limit drops to 0, so it can be raised again without privileges. Descriptors that
  // are open already go on working, which lets the heartbeat succeed while no new one can be
  // opened.
  const rlimit none = {0, usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  EXPECT_EQ(node.PosixClientHeartbeat(fsId, true, &reregister, &interval), 0);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  // Had the failed look been taken for an empty list of devices, it would differ from what was
  // registered and cause a needless registration.
  EXPECT_FALSE(reregister);

  ASSERT_EQ(system("ip addr add 10.9.0.2/24 dev veth0"), 0);
  // Heartbeats 9 to 15 don't look at the devices and so miss the new address. The 16th sees it
  // and, in place of being sent, asks for a new registration and has the monitor give up all
  // virtual addresses.
  for (int i = 0; i < 7; ++i) EXPECT_EQ(beat().first, 0);
  EXPECT_FALSE(reregister);
  cluster->Log();
  EXPECT_EQ(node.PosixClientHeartbeat(fsId, true, &reregister, &interval), 0);
  EXPECT_TRUE(reregister);
  EXPECT_TRUE(cluster->Requests(ZuveProgramId, zuve::FileServerHeartbeatProc).empty());
  EXPECT_EQ(Last<VirtualIPMonitorRequest>(VirtualIPMonitorProgramId, VirtualIPMonitorProc)
                .fileservercmds(0)
                .work(),
            FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS);
  addReferralsCb = nullptr;
  clearReferralsCb = nullptr;
}

TEST_F(ClientNodeTest, HostFiles) {
  // A name may have 255 characters, and a newline after them isn't counted. With 256 it is refused
  // rather than cut, and a newline alone is the same as an empty file.
  const struct {
    std::string text;
    int expected;
  } names[] = {{std::string(255, 'h'), 0},
               {std::string(255, 'h') + "\n", 0},
               {std::string(256, 'h'), ENOENT},
               {"\n", ENOENT},
               {"", ENOENT}};
  for (const auto& c : names) {
    Write("hostname", c.text);
    std::string name;
    EXPECT_EQ(ReadHostName(cluster->home(), &name), c.expected) << c.text.size();
  }
  Write("hostname", "node1.example\n");

  // Hexadecimal digits are read up to the first other character, and at most 16 of them: 00ff ends
  // at the blank and is 255, and the final 0 of the second text is the 17th digit and ignored.
  // Without a digit at the start the result is -1, and the id keeps its 0.
  const struct {
    const char* text;
    int expected;
    uint64_t id;
  } ids[] = {{"00ff x", 0, 255}, {"FfFfFfFfFfFfFfFf0", 0, UINT64_MAX}, {"x1", -1, 0}, {"", -1, 0}};
  for (const auto& c : ids) {
    Write("other", c.text);
    uint64_t id = 0;
    EXPECT_EQ(readHostId(cluster->home() + "/other", &id), c.expected) << c.text;
    EXPECT_EQ(id, c.id) << c.text;
  }
}

// ---- What it reports

TEST(NodeStats, Differences) {
  Stats stats = {};
  StatsReporter reporter;
  const auto fill = [&] {
    zuve::FileServerHeartbeatStats s;
    reporter.Fill(&stats, &s);
    return s;
  };
  stats.rpc.callsRecd = 10;
  stats.node.fsadd.faileddisks = 3;
  stats.node.netw.bytesIn[0] = 5;
  stats.node.netw.bytesIn[2] = 7;  // behind an unused slot
  EXPECT_EQ(fill().rpccount(), 10u);
  EXPECT_EQ(stats.node.fsadd.faileddisks, 0u);
  stats.rpc.callsRecd = 12;
  stats.node.netw.bytesIn[0] = 6;
  stats.node.cpu.uptime = 200;
  stats.node.cpu.idle = 50;
  // The calls went from 10 to 12 and bytesIn[0] from 5 to 6 while slot 2 stayed at 7, which gives
  // 2 and 1. For the processor, 50 idle out of 200 is 25 percent.
  const zuve::FileServerHeartbeatStats s = fill();
  EXPECT_EQ(s.rpccount(), 2u);
  EXPECT_EQ(s.networkbytesrecd(), 1u);
  EXPECT_EQ(s.cpuidle(), 25u);
  // Uptime hasn't grown since the last call, so there is nothing to divide by, and 99 is reported
  // instead.
  EXPECT_EQ(fill().cpuidle(), 99u);
}

TEST(NodeStats, DeviceChanges) {
  const auto list = [](const std::string& text) {  // a letter for each device
    Devices devices;
    for (const char c : text) {
      InterfaceInfo* const device = devices.Add();
      // Both cases of a letter have the same address, while the MAC address keeps the case, so c
      // and C differ in the MAC address alone.
      device->set_ip(static_cast<uint64_t>(tolower(c)));
      device->set_gateway(static_cast<uint64_t>(devices.size()));  // isn't compared
      device->set_macaddress(std::string(1, c));
    }
    return devices;
  };
  EXPECT_TRUE(SameDevices(list(""), list("")));
  EXPECT_TRUE(SameDevices(list("abc"), list("cab")));
  EXPECT_FALSE(SameDevices(list("abc"), list("ab")));
  EXPECT_FALSE(SameDevices(list("abc"), list("abd")));
  EXPECT_FALSE(SameDevices(list("abc"), list("abC")));
}

TEST(MemGuard, Limits) {
  const auto text = [](const MemoryLimits& l) {
    return std::to_string(l.maxHeap) + " " + std::to_string(l.alarm) + " " + std::to_string(l.die);
  };
  EXPECT_EQ(text(MemoryLimits::OfHeap(1001)), "1001 1101 1301");
  // For a host the end is fixed first, in KB; the alarm is 80 percent of it and the heap 60. Half
  // of 1024 MB would be 524288, but the end is raised to 4194304. Half of 16384 MB is 8388608 and
  // is used as it is. With 8000000 as the third argument the end becomes 1.5 times that, 12000000.
  EXPECT_EQ(text(MemoryLimits::OfHost(1024, 50, 0)), "2516582 3355443 4194304");
  EXPECT_EQ(text(MemoryLimits::OfHost(16384, 50, 0)), "5033164 6710886 8388608");
  EXPECT_EQ(text(MemoryLimits::OfHost(16384, 50, 8000000)), "7200000 9600000 12000000");
}

// This process is far above one limit and then the other.
TEST(MemGuard, AlarmAndEnd) {
  VMInfo used;
  ASSERT_EQ(GetVMInfo(&used), 0);
  const auto guard = [](uint64_t mb) {
    setenv("NFS4_HEAPSIZE", std::to_string(mb).c_str(), 1);
    auto g = std::make_unique<MemGuard>();
    EXPECT_EQ(g->Init(), 0);
    unsetenv("NFS4_HEAPSIZE");
    return g;
  };
  zuve::FileServerHeartbeatStats stats;
  guard(1 << 20)->Heartbeat(&stats);
  EXPECT_FALSE(stats.has_brennmemoryusagehigh());

  std::string ballast(400 << 20, 'x');
  ASSERT_EQ(GetVMInfo(&used), 0);
  // With 480 MB in use the heap is 400 MB, the alarm 440 and the end 520, so the use lies between
  // the two. The ballast makes small changes in use unimportant.
  const uint64_t heapMb = used.vmRSS / 1024 * 100 / 120;  // between alarm and end
  guard(heapMb)->Heartbeat(&stats);
  EXPECT_TRUE(stats.brennmemoryusagehigh());
  EXPECT_EQ(stats.brennmemoryhighthresholdmb(), heapMb * 110 / 100);
  // Any exit will do: leak checkers may find fault with a forked process.
  EXPECT_EXIT(guard(100)->EnforceLimits(), [](int status) { return WIFEXITED(status); }, "");

  setenv("NFS4_HEAPSIZE", "none", 1);
  EXPECT_EQ(MemGuard().Init(), EINVAL);
  unsetenv("NFS4_HEAPSIZE");
}

// ---- What operators see

TEST_F(ClientNodeTest, ToolsChangeTheThresholdOfSlowCalls) {
  auto& shared = GT.load()->debugShm()->slowOpsTraceThreshold;
  // With -1 the monitor writes back the threshold in force, at first 0 and later the 500 of the
  // case before. The other numbers are taken over, and the last case leaves the threshold at 0 for
  // the tests that follow.
  const struct {
    int written, threshold;
  } cases[] = {{-1, 0}, {500, 500}, {-1, 500}, {0, 0}};
  for (const auto& c : cases) {
    shared = c.written;
    ClientThreads monitor(client);
    monitor.StartMonitorThread();
    // Either side may be the one that changes, so the loop waits until both agree, for at most
    // 10,000 waits of 1 ms.
    for (int i = 0; shared != slowOpsTraceThreshold && i < 10'000; ++i) usleep(1000);
    EXPECT_EQ(shared, c.threshold);
    EXPECT_EQ(slowOpsTraceThreshold, c.threshold);
  }
}

TEST_F(ClientNodeTest, DebugProgram) {
  using namespace clientdebug;  // NOLINT
  RpcBindingRequest request;
  IpAddr(0x7f000001).toIPAddress(request.add_ip());
  request.set_port(RpcServer::Get(0, 0)->listenPort());
  request.set_flags(kRpcNotLocal);
  RpcBinding* const self = RpcBinding::GetBindingTo(request);
  const auto ask = [&](int procedure, const MessageLite& request, auto* reply) {
    const int err = RpcThr::SendRequest(self, {.program = ClientDebugProgramId,
                                               .procedure = static_cast<uint16_t>(procedure),
                                               .request = {.msg = &request},
                                               .reply = reply});
    return err ? err : reply->status();
  };
  GetZuveInfoRequest zuve;
  GetZuveInfoResponse zuves;
  EXPECT_EQ(ask(ZuveInfoProc, zuve, &zuves), 0);
  ASSERT_EQ(zuves.zuveinfo_size(), 3);
  EXPECT_EQ(zuves.zuveinfo(0).valid(), 1);
  // Without an index all three are listed. With one, 0 to 2 are in range, so 3 is the first value
  // past the end.
  for (const int index : {-1, 3, INT32_MIN}) {
    zuve.set_index(index);
    EXPECT_EQ(ask(ZuveInfoProc, zuve, &zuves), ENOENT) << index;
  }

  const uint32_t root = client->GetRootFid().cid;
  GetCidInfoRequest cid;
  GetCidInfoResponse info;
  EXPECT_EQ(ask(CidInfoProc, cid, &info), ENOENT);
  cid.set_cid(root);
  ASSERT_EQ(ask(CidInfoProc, cid, &info), 0);
  ASSERT_GT(info.serverinfo_size(), 0);
  EXPECT_TRUE(info.has_masterinfo());

  ServerInvalidRequest server;
  ClientDebugResponse done;
  EXPECT_EQ(ask(ServerInvalidProc, server, &done), ENOENT);
  server.set_index(static_cast<uint32_t>(info.serverinfo(0).index()));
  EXPECT_EQ(ask(ServerInvalidProc, server, &done), 0);
  // The first request has made the server invalid already, so a repetition finds nothing to do.
  EXPECT_EQ(ask(ServerInvalidProc, server, &done), ENOENT);

  CidCacheRefreshRequest refresh;
  EXPECT_EQ(ask(CidCacheRefreshProc, refresh, &done), ENOENT);
  refresh.set_cid(root);
  EXPECT_EQ(ask(CidCacheRefreshProc, refresh, &done), 0);
  EXPECT_EQ(ask(CidInfoProc, cid, &info), ENOENT);
  EXPECT_NE(ask(99, refresh, &done), 0);

  // Operations that are under way, at the levels that are on by default.
  struct TestWA : SlabWA {
    void Reset() {}
  };
  static CWASlab<TestWA> slab("SomeOperation");
  TestWA* const wa = slab.Allocate();
  wa->dbgInfo.Stamp({"some.cc", 17});
  PrintServerRequest which;
  PrintServerResponse told;
  EXPECT_EQ(ask(GetClientAsyncWAsProc, which, &told), 0);
  // Freed after the call, because the report is about operations that are allocated at that
  // moment. It is read from the trace below, not from the reply.
  slab.Free(wa);
  std::string text(1 << 16, '\0');
  text.resize(static_cast<size_t>(GT.load()->GetMyGT().Print(text.data(), 1 << 16)));
  const size_t line = text.find(" SomeOperation: ");
  ASSERT_NE(line, text.npos) << text;
  EXPECT_TRUE(text.substr(0, text.find('\n', line)).ends_with(" last seen at some.cc:17")) << text;
}

}  // namespace
}  // namespace vexa::fs
