// Start-up and the clients of a cluster: how they are made, shared and destroyed.

#include "fs/client/fileclient/cc/api_support/connect.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/workerpool.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

namespace vexa::fs {
namespace {

// The library starts only once in a process, so the tests build on each other.
class ConnectTest : public testing::Test {
 protected:
  // VEXA_HOME has to be set before the first connect, which starts the library.
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
  }
  static void TearDownTestSuite() { delete cluster_; }

  // One cluster serves the whole suite, so what a test leaves in it is there for the next ones:
  // the line for "absent" that ThreadsShareAFailure adds, for example, stays in the list.
  static test::LocalCluster* cluster_;
};
test::LocalCluster* ConnectTest::cluster_ = nullptr;

// Each step takes away or replaces one thing that start-up needs, expects the matching error and
// puts it back. The connect at the end succeeds only if none of the failures has left start-up
// half done.
TEST_F(ConnectTest, StartsAgainAfterAFailure) {
  const std::filesystem::path home = cluster_->home();
  std::filesystem::rename(home / "hadoop", home / "elsewhere");
  int err = 0;
  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);
  EXPECT_EQ(err, ENOENT);
  std::filesystem::rename(home / "elsewhere", home / "hadoop");

  // Relative paths couldn't begin in a working directory outside the clusters.
  const std::filesystem::path options = home / "hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml";
  std::filesystem::rename(options, home / "options");
  // The stream is a temporary, so the file is complete and closed before connectCluster reads it.
  std::ofstream(options) << "<configuration><property><name>fs.vexa.working.dir</name>"
                            "<value>file:///home</value></property></configuration>";
  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);
  EXPECT_EQ(err, EINVAL);
  std::filesystem::rename(home / "options", options);

  // Traces that the options ask for appear at once.
  const std::filesystem::path list = home / "conf/vexa-clusters.conf";
  std::filesystem::rename(list, home / "list");
  std::filesystem::rename(options, home / "options");
  std::ofstream(options) << "<configuration><property><name>fs.vexa.trace</name>"
                            "<value>DEBUG</value></property></configuration>";
  testing::internal::CaptureStderr();
  // The list of clusters is away, so this fails, but only after the options with the trace level
  // have been read.
  EXPECT_EQ(connectCluster("default", 0, {}, &err), nullptr);
  EXPECT_EQ(err, ENOENT);
  std::string traces = testing::internal::GetCapturedStderr();
  std::filesystem::rename(home / "options", options);
  // The level applies to the whole process and would otherwise stay at DEBUG for the later tests.
  SetTracing("DEFAULT");
  EXPECT_NE(traces.find("DEBUG"), std::string::npos) << traces;

  // Traces that are kept in memory appear when connecting has failed.
  GT.load()->GetMyGT().SetMode(GTraceSingleThread::kInMemory);
  testing::internal::CaptureStderr();
  EXPECT_EQ(connectVexaDBCluster("default", &err), nullptr);
  EXPECT_EQ(err, ENOENT);
  traces = testing::internal::GetCapturedStderr();
  // The list has been away since the step before; it returns just below.
  EXPECT_NE(traces.find("Cluster not found in " + list.string()), std::string::npos) << traces;
  std::filesystem::rename(home / "list", list);

  VexClient* client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  EXPECT_EQ(client->clusterPath(), "/vexa/local");
  // A container id other than 0 shows that the root of the cluster has been looked up.
  EXPECT_NE(client->GetRootFid().cid, 0u);
  // With kPurge, the last release destroys the client at once. Without it, an unused client stays
  // until DestroyUnused takes it, as CleanerTakesWhatNobodyUses shows.
  ReleaseClient(client, WhenUnused::kPurge);
}

// Names in any case, addresses, plain paths and URIs of the same cluster give the same client, and
// each successful connect adds a reference that must be released. Only newInstance makes a second
// client.
TEST_F(ConnectTest, AllWaysLeadToOneClient) {
  int err = 0;
  VexClient* const client = connectCluster("default", 0, {}, &err);
  ASSERT_NE(client, nullptr) << err;
  const uint16_t port = cluster_->Port("zuve0");
  EXPECT_EQ(connectCluster("LOCAL", {}, &err), client);
  EXPECT_EQ(connectCluster("127.0.0.1", port, {}, &err), client);
  EXPECT_EQ(connectPath("/some/file", &err), client);
  EXPECT_EQ(connectPath("/vexa/local/file", &err), client);
  EXPECT_EQ(connectPath("vexafs:///vexa/local/file", &err), client);
  EXPECT_EQ(connectPath("vexafs://127.0.0.1:" + std::to_string(port) + "/x", &err), client);
  EXPECT_FALSE(client->asyncSubscriptionCallbackEnabled);
  // Read when a client is made, so it reaches the new one. It is global and is reset at once,
  // before anything else connects.
  clientInitParams->asyncSubscriptionCallbackEnabled = true;
  VexClient* const own = connectCluster("local", {.newInstance = true}, &err);
  clientInitParams->asyncSubscriptionCallbackEnabled = false;
  ASSERT_NE(own, nullptr) << err;
  EXPECT_NE(own, client);
  EXPECT_TRUE(own->asyncSubscriptionCallbackEnabled);
  EXPECT_EQ(ClientRegistry::Get().NumClients(), 2u);

  // A failed connect adds no reference, so these need no release.
  EXPECT_EQ(connectPath("", &err), nullptr);
  EXPECT_EQ(err, EINVAL);
  EXPECT_EQ(connectPath("other://x/y", &err), nullptr);
  EXPECT_EQ(err, EINVAL);

  // Seven connects above returned this client, so it takes seven releases: both clients exist
  // before each of them, and only `own` is left after the last.
  for (int i = 0; i < 7; ++i) {
    EXPECT_EQ(ClientRegistry::Get().NumClients(), 2u);
    ReleaseClient(client, WhenUnused::kPurge);
  }
  EXPECT_EQ(ClientRegistry::Get().NumClients(), 1u);
  ReleaseClient(own, WhenUnused::kPurge);
  // The pointer dangles here, so ReleaseClient must find out that the client is gone without
  // following it.
  ReleaseClient(own, WhenUnused::kPurge);  // already destroyed
  EXPECT_EQ(ClientRegistry::Get().NumClients(), 0u);
}

TEST_F(ConnectTest, ThreadsShareWhatOneOfThemMakes) {
  // Begins the record of requests that is counted below.
  cluster_->Log();
  std::vector<std::thread> threads;
  std::set<VexClient*> clients;
  Mutex mtx;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      VexClient* const client = connectCluster("local", {}, nullptr);
      MutexLock lock(mtx);
      clients.insert(client);
    });
  }
  for (std::thread& t : threads) t.join();
  ASSERT_EQ(clients.size(), 1u);
  // Eight failures would also leave a single element in the set, namely null.
  ASSERT_NE(*clients.begin(), nullptr);
  // A single lookup shows that the other threads waited for the client being made instead of
  // making their own and dropping them.
  EXPECT_EQ(cluster_->Requests(ZuveProgramId, zuve::ContainerRootLookupProc).size(), 1u);
  // Each thread got a reference of its own, though the pointer is the same.
  for (int i = 0; i < 8; ++i) ReleaseClient(*clients.begin(), WhenUnused::kPurge);
  EXPECT_EQ(ClientRegistry::Get().NumClients(), 0u);
}

// Otherwise, the last of many threads would wait many times as long as the first one.
TEST_F(ConnectTest, ThreadsShareAFailure) {
  // Appended to the list after the library has started, so connecting has to notice the new line.
  std::ofstream(cluster_->home() + "/conf/vexa-clusters.conf", std::ios::app)
      << "absent secure=false 127.0.0.1:1\n";
  test::FastTime time;
  const int64_t beganMs = test::SkippedMs();
  std::vector<std::thread> threads;
  for (int i = 0; i < 30; ++i) {
    threads.emplace_back([] {
      int err = 0;
      EXPECT_EQ(connectCluster("absent", {}, &err), nullptr);
      EXPECT_NE(err, 0);
    });
  }
  for (std::thread& t : threads) t.join();
  // One after the other, 30 attempts would take 30 * 5 s = 150 s. The limit leaves room for
  // several attempts, but not for one per thread.
  EXPECT_LT(test::SkippedMs() - beganMs, 60'000);  // one attempt takes 5 s
}

// Who only asks in passing gives up sooner than others may.
TEST_F(ConnectTest, PatientThreadsDontShareTheFailureOfOthers) {
  test::FastTime time;
  // The first 20 lookups get ESRCH, which calls for another try, so success takes more patience
  // than the hasty thread may have.
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::ContainerRootLookupProc,
                    .times = 20,
                    .status = ESRCH});  // the cluster is starting
  cluster_->Log();
  std::thread hasty([] {
    const SoftTries soft;
    if (VexClient* const client = connectCluster("local", {}, nullptr)) ReleaseClient(client);
  });
  // Once its lookup has arrived, the hasty thread is in the middle of connecting, and the second
  // connect meets an attempt under way. Without this, the two might not overlap at all.
  EXPECT_TRUE(cluster_->AwaitRequests(1, ZuveProgramId, zuve::ContainerRootLookupProc));
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  // Also makes sure that the other thread has released its reference, if it got one, before the
  // purge below.
  hasty.join();
  ASSERT_NE(client, nullptr) << err;
  ReleaseClient(client, WhenUnused::kPurge);
}

// A thread that has served a user still acts for him.
TEST_F(ConnectTest, ClientsStartAsTheirOwnUser) {
  // Requests can't name this user, for nobody knows his groups.
  const ActAs served(std::make_shared<Identity>(Identity{.uid = 987654}));
  int err = 0;
  // Requests in the name of uid 987654 would fail, so success means that the client was started
  // under another identity.
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  EXPECT_EQ(UpdateClustersFromGNS(), 0);
  ASSERT_NE(ThreadUser(), nullptr);
  // The change of identity must end with the call: afterwards the thread acts for the same user as
  // before.
  EXPECT_EQ(ThreadUser()->uid, 987654u);
  ReleaseClient(client, WhenUnused::kPurge);
}

// ENOENT without a platform directory gets an explanation that names the directory and the
// variable. Other errors get the system's text. Both end with the number of the error, which is
// Linux's.
TEST(NoConnection, TellsWhatIsMissing) {
  const auto told = [](int err) {
    testing::internal::CaptureStderr();
    TellNoConnection("c1", err);
    return testing::internal::GetCapturedStderr();
  };
  // A copy, as the pointer from getenv may become invalid when setenv changes the variable.
  const std::string home = getenv("VEXA_HOME") ? getenv("VEXA_HOME") : "";
  setenv("VEXA_HOME", "/nowhere", 1);
  EXPECT_EQ(told(ENOENT),
            "Cannot connect to cluster c1: there is no platform at /nowhere; VEXA_HOME says where "
            "to look (2)\n");
  EXPECT_EQ(told(ECONNREFUSED), "Cannot connect to cluster c1: Connection refused (111)\n");
  // Unsets the variable if it was missing before; one that was set but empty ends up unset, too.
  home.empty() ? unsetenv("VEXA_HOME") : setenv("VEXA_HOME", home.c_str(), 1);
}

TEST_F(ConnectTest, ClusterThatRefuses) {
  // Just one lookup is refused. A second try would succeed, so the null below also shows that
  // EACCES is final and isn't retried.
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::ContainerRootLookupProc,
                    .times = 1,
                    .status = EACCES});
  int err = 0;
  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);
  EXPECT_EQ(err, EACCES);
  // The client that was being made must not stay in the registry.
  EXPECT_EQ(ClientRegistry::Get().NumClients(), 0u);
}

// What a program writes reaches others, even if it closes things badly or in the wrong order.
TEST_F(ConnectTest, ClientSendsWhatIsLeftWhenItGoes) {
  int err = 0;
  std::string data(300'000, 'x');
  // Puts a changing letter at every 1000th byte, so that lost or exchanged parts show: i = 27000
  // gives 27 % 26 = 1, a 'b'.
  for (size_t i = 0; i < data.size(); i += 1000) data[i] = static_cast<char>('a' + i / 1000 % 26);
  VexClient* client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  auto out = create(client, "/some/dir/file", {}, &err);
  ASSERT_NE(out, nullptr) << err;
  EXPECT_EQ(out->write(data.data(), static_cast<uint32_t>(data.size())),
            static_cast<int64_t>(data.size()));
  EXPECT_EQ(out->closeFile(false), 0);
  // The stream goes before the client that it was created with.
  out.reset();
  ReleaseClient(client, WhenUnused::kPurge);

  // Reads through another connect after the purge, so the bytes have to come from the cluster and
  // not from what the first client held.
  client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  auto in = open(client, INPUT_STREAM, "/some/dir/file", &err);
  ASSERT_NE(in, nullptr) << err;
  // One byte more than was written, so a file that has become too long would show in the count.
  std::string read(data.size() + 1, '\0');
  EXPECT_EQ(in->read(read.data(), static_cast<uint32_t>(read.size())),
            static_cast<int64_t>(data.size()));
  read.pop_back();
  // Not EXPECT_EQ, which would print both strings of 300,000 bytes on failure.
  EXPECT_TRUE(read == data);
  EXPECT_EQ(in->closeFile(true), 0);
  in.reset();
  ReleaseClient(client, WhenUnused::kPurge);
}

// Linux has one entry in this directory for each thread of the process.
size_t NumThreads() {
  const auto tasks = std::filesystem::directory_iterator("/proc/self/task");
  return static_cast<size_t>(std::distance(begin(tasks), end(tasks)));
}

// Clients come and go without leaving threads or memory behind.
TEST_F(ConnectTest, ConnectsAThousandTimes) {
  int err = 0;
  size_t threads = 0, bytes = 0;
  for (int i = 0; i < 1000; ++i) {
    // Every tenth client is made with newInstance, so both ways of making one are covered.
    VexClient* const client = connectCluster("local", {.newInstance = i % 10 == 0}, &err);
    ASSERT_NE(client, nullptr) << err;
    EXPECT_NE(client->GetRootFid().cid, 0u);
    ReleaseClient(client, WhenUnused::kPurge);
    // Measured after 101 rounds, when whatever is set up once and then kept should be in place.
    // What is added later counts as a leak.
    if (i != 100) continue;
    threads = NumThreads();
    bytes = mallinfo2().uordblks;
  }
  // 899 rounds follow the measurement, and 900 * 64 = 57,600 bytes are allowed, so even a leak of
  // 64 bytes per round nearly uses up the limit. uordblks is what malloc has handed out and not
  // got back.
  EXPECT_TRUE(test::Eventually([&] {  // the last ones may still be at their end
    return NumThreads() <= threads + 2 && mallinfo2().uordblks < bytes + 900 * 64;
  }));
}

// Time is moved by hand. An unused client first loses its hard mount mode and is destroyed later;
// one in use is left alone however old it is.
TEST_F(ConnectTest, CleanerTakesWhatNobodyUses) {
  clk::TestTime time;
  int err = 0;
  ClientRegistry& registry = ClientRegistry::Get();
  VexClient* const used = connectCluster("local", {}, &err);
  VexClient* const idle = connectCluster("local", {.newInstance = true}, &err);
  ASSERT_TRUE(used && idle);
  idle->mountMode().Set(true);
  ReleaseClient(idle);
  // The next caller that wants a client of its own gets it.
  EXPECT_EQ(connectCluster("local", {.newInstance = true}, &err), idle);
  // The time without use counts from here.
  ReleaseClient(idle);

  // The minutes add up to 29, 31, 59 and 61 since the release: the hard mode goes between 29 and
  // 31, the client itself between 59 and 61.
  const struct {
    int minutes;
    bool hard;
    size_t clients;
  } steps[] = {{29, true, 2}, {2, false, 2}, {28, false, 2}, {2, false, 1}};
  for (const auto& step : steps) {
    time.Advance(step.minutes * 60'000);
    registry.DestroyUnused();
    ASSERT_EQ(registry.NumClients(), step.clients);
    // After the last step `idle` is destroyed and must not be touched.
    if (step.clients == 2) {
      EXPECT_EQ(idle->mountMode().IsHard(), step.hard);
    }
  }
  // This adds a second reference to `used`, hence the two releases below.
  EXPECT_EQ(connectCluster("local", {}, &err), used);
  ReleaseClient(used);
  ReleaseClient(used, WhenUnused::kPurge);
}

// The default cluster is asked for users whom this machine doesn't know. When it is away, their
// numbers have to do.
TEST_F(ConnectTest, OtherClustersWorkWithoutTheDefaultOne) {
  const test::LocalCluster other({"--name=other"});
  cluster_->Introduce(other);
  int err = 0;
  VexClient* const usual = connectCluster("local", {}, &err);
  VexClient* const client = connectCluster("other", {}, &err);
  ASSERT_TRUE(usual && client) << err;
  // Shows that the default cluster is asked and its answer is used, before it goes away.
  cluster_->Order("user eve 77000 5");
  EXPECT_EQ(apiCommonGetUserName(77000), "eve");

  test::FastTime time;
  uint32_t uid = 77001;
  // Two ways of being away: stopped servers, which can fail quickly, and silent ones, which hold
  // each request for an hour, so that only timeouts help.
  for (const bool isSilent : {false, true}) {
    if (isSilent) cluster_->Inject({.program = ZuveProgramId, .times = -1, .holdMs = 3'600'000});
    for (const char* const zuve : {"zuve0", "zuve1", "zuve2"}) {
      if (!isSilent) cluster_->Stop(zuve);
    }
    const auto ask = [](uint32_t id) { EXPECT_EQ(apiCommonGetUserName(id), std::to_string(id)); };
    std::vector<std::thread> threads;
    // Each thread asks for a number that nobody has asked for before, so no kept answer can serve
    // it.
    for (int i = 0; i < 400; ++i) threads.emplace_back(ask, uid++);
    for (std::thread& thread : threads) thread.join();
    // It isn't asked again soon, or each of these would wait for seconds.
    const int64_t beganMs = test::SkippedMs();
    for (int i = 0; i < 50; ++i) ask(uid++);
    // Allows 120 s / 50 = 2.4 s for each lookup on average, too little if each waited for its own
    // timeout.
    EXPECT_LT(test::SkippedMs() - beganMs, 120'000) << isSilent;
    // 400 callers were waiting at once, so the pool must not grow by a thread for each of them.
    EXPECT_LT(WorkerPool::Threads(), 200) << isSilent;
    cluster_->Heal();
    // In the silent round these servers were never stopped, so Start is also called for running
    // ones.
    for (const char* const zuve : {"zuve0", "zuve1", "zuve2"}) cluster_->Start(zuve);
    // In the first round uid is 77001 + 450 = 77451 by now, the first number not yet asked for.
    cluster_->Order("user adam" + std::to_string(uid) + " " + std::to_string(uid) + " 5");
    // It may take a while until the default cluster is asked again. Early calls can still return
    // the number, which must not be kept as the name for good.
    EXPECT_TRUE(test::Eventually(
        [&] { return apiCommonGetUserName(uid) == "adam" + std::to_string(uid); }));
    // The next round has to begin with a number that has no name yet.
    ++uid;
  }
  ReleaseClient(client, WhenUnused::kPurge);
  ReleaseClient(usual, WhenUnused::kPurge);
}

// Last, as most programs end without disconnecting.
TEST_F(ConnectTest, ProcessEndsWhileConnected) {
  // The client is deliberately not released. The suite then deletes the cluster and the process
  // exits, which must work with a client still connected.
  EXPECT_NE(connectCluster("local", {}, nullptr), nullptr);
}

}  // namespace
}  // namespace vexa::fs
