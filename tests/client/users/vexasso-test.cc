// A user with a web token, and two clusters that give tickets for it.
#include "fs/client/fileclient/cc/users/vexasso.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/common/clock.h"
#include "fs/common/newfile.h"
#include "fs/common/security.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"
#include "tests/support/network.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

void Write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }

class SignOnTest : public testing::Test {
 protected:
  static constexpr const char* kNames[] = {"one", "two"};

  static void SetUpTestSuite() {
    if (!test::EnterPrivateNetwork()) return;  // the port is fixed
    setenv("VEXA_KEYFILE_KEY", "000102030405060708090a0b0c0d0e0f", 1);
    const std::string tokens = test::MakeTempDir() + "/tokens";
    std::string clusters, logins = "# for the sign-on\n", authorities;
    for (int i = 0; i < 2; ++i) {
      const std::string name = kNames[i], address = "127.0.0." + std::to_string(i + 1);
      clusters_[i] = std::make_unique<test::LocalCluster>(std::vector<std::string>{
          "--secure", "--name=" + name, "login=" + address, "login.tokens=" + tokens});
      clusters += test::ReadFile(clusters_[i]->home() + "/conf/vexa-clusters.conf");
      // Nobody listens at the first address.
      logins += name + " secure=true 127.0.0.9 localhost," + address + "\n";
      authorities += test::ReadFile(clusters_[i]->home() + "/conf/ssl_truststore.pem");
    }
    tokens_ = tokens;
    home_ = clusters_[0]->home();
    setenv("VEXA_HOME", home_.c_str(), 1);
    Write(home_ + "/conf/other.pem", test::ReadFile(home_ + "/conf/ssl_truststore.pem"));
    Write(home_ + "/conf/vexa-clusters.conf", clusters);
    Write(home_ + "/conf/global-vexa-clusters.conf", logins);
    Write(home_ + "/conf/ssl_truststore.pem", authorities);
  }
  static void TearDownTestSuite() {
    for (auto& cluster : clusters_) cluster.reset();
  }

  void SetUp() override {
    if (!clusters_[0]) GTEST_SKIP() << "needs a network of its own";
    Write(tokens_, "first root\n");
    Write(token_, "fir\nst\n");  // its lines are one token
    std::filesystem::remove(ticket_);
  }
  void TearDown() override {
    for (int i = 0; clusters_[0] && i < 2; ++i) SetFault(i, "");
  }

  static void SetFault(int cluster, const std::string& fault) {
    clusters_[cluster]->Order("login-fault " + fault);
  }
  int SignOn(const char* trustStore = "/conf/ssl_truststore.pem", const char* cluster = nullptr) {
    return getTicketFromToken(nullptr, token_.c_str(), ticket_.c_str(), false,
                              (home_ + "/conf/global-vexa-clusters.conf").c_str(),
                              (home_ + trustStore).c_str(), nullptr, cluster);
  }
  int SignOnTo(const char* cluster) { return SignOn("/conf/ssl_truststore.pem", cluster); }
  // The ticket of a cluster by the ticket file.
  std::string TicketOf(const std::string& name) {
    std::istringstream lines(test::ReadFile(ticket_));
    for (std::string cluster, ticket; lines >> cluster >> ticket;) {
      if (cluster == name) return ticket;
    }
    return "";
  }
  size_t FilesInHome() {
    const std::filesystem::directory_iterator files(home_);
    return std::distance(begin(files), end(files));
  }

  static std::string home_, tokens_;
  static std::unique_ptr<test::LocalCluster> clusters_[2];
  const std::string token_ = home_ + "/token";
  std::string ticket_ = home_ + "/ticket";
};
std::string SignOnTest::home_, SignOnTest::tokens_;
std::unique_ptr<test::LocalCluster> SignOnTest::clusters_[2];

TEST_F(SignOnTest, TicketsOfAllClusters) {
  ASSERT_EQ(SignOn(), 0);
  EXPECT_TRUE(test::ReadFile(ticket_).starts_with("one ")) << test::ReadFile(ticket_);
  EXPECT_NE(TicketOf("two"), "");
  // The last new token is kept: it works again, the first one doesn't.
  EXPECT_EQ(test::ReadFile(tokens_), test::ReadFile(token_).substr(0, 32) + " root\n");
  for (const std::string& file : {token_, ticket_}) {
    struct stat status;
    stat(file.c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0600u) << file;
  }
  EXPECT_EQ(SignOn(), 0);
  Write(token_, "first");
  EXPECT_EQ(SignOn(), -1);
}

TEST_F(SignOnTest, ClustersThatGiveNoneKeepTheirTickets) {
  ASSERT_EQ(SignOn(), 0);
  // A cluster that isn't in the list, after lines at which readers would stop.
  const std::string elsewhere = TicketOf("one");
  std::ofstream(ticket_, std::ios::app)
      << "cut " << elsewhere.substr(0, 60) << "\nempty\nelsewhere " << elsewhere << "\n";
  const size_t files = FilesInHome();
  for (const char* fault : {"status", "http", "cut", "line", "authority", "host"}) {
    const std::string one = TicketOf("one"), two = TicketOf("two");
    SetFault(1, fault);
    ASSERT_EQ(SignOn(), 0) << fault;
    EXPECT_NE(TicketOf("one"), one) << fault;
    EXPECT_EQ(TicketOf("two"), two) << fault;
    EXPECT_EQ(TicketOf("elsewhere"), elsewhere) << fault;
    EXPECT_EQ(Security::GetSecurityInstance()->SetTicketAndKeyFile(ticket_.c_str()), 0) << fault;
    // No cluster gives a ticket, so the file isn't touched.
    const std::string before = test::ReadFile(ticket_);
    SetFault(0, fault);
    EXPECT_EQ(SignOn(), -1) << fault;
    EXPECT_EQ(test::ReadFile(ticket_), before) << fault;
    SetFault(0, "");
    // What is lost on the way may have used up the token. Without a ticket, the next one still
    // comes.
    if (fault == std::string("cut")) Write(token_, test::ReadFile(tokens_).substr(0, 32));
  }
  EXPECT_EQ(FilesInHome(), files);  // nothing is left behind
  // Only one of the two is trusted.
  const std::string two = TicketOf("two");
  SetFault(1, "");
  ASSERT_EQ(SignOn("/conf/other.pem"), 0);
  EXPECT_EQ(TicketOf("two"), two);
}

// Programs that read the file stop at such a ticket.
TEST_F(SignOnTest, TicketsThatDontOpenComeLast) {
  const auto names = [this] {
    std::istringstream lines(test::ReadFile(ticket_));
    std::string all;
    for (std::string cluster, ticket; lines >> cluster >> ticket;) all += cluster + " ";
    return all;
  };
  SetFault(0, "seal");
  ASSERT_EQ(SignOn(), 0);
  EXPECT_EQ(names(), "two one ");
  std::ofstream(ticket_, std::ios::app) << "elsewhere " << TicketOf("two") << "\n";
  ASSERT_EQ(SignOn(), 0);
  EXPECT_EQ(names(), "elsewhere two one ");
  SetFault(1, "status");
  ASSERT_EQ(SignOn(), 0);
  EXPECT_EQ(names(), "elsewhere two one ");
}

// Otherwise they would be this user's afterwards.
TEST_F(SignOnTest, StrangersTicketsAreNotTakenOver) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  ASSERT_EQ(SignOn(), 0);
  const std::string ticket = TicketOf("one");
  ticket_ = "/tmp/vexaticket_" + std::to_string(1'000'000'000 + getpid());
  Write(ticket_, "elsewhere " + ticket + "\n");
  ASSERT_EQ(chown(ticket_.c_str(), 1, 1), 0);
  EXPECT_EQ(SignOn(), 0);
  EXPECT_NE(TicketOf("one"), "");
  EXPECT_EQ(TicketOf("elsewhere"), "");
  std::filesystem::remove(ticket_);
}

// Without a path, the token comes from a place where anybody can put one.
TEST_F(SignOnTest, StrangersTokensAreNotUsed) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  // This thread gets a /tmp of its own, and reaches what is in the other one from its directory.
  std::thread user([] {
    ASSERT_EQ(unshare(CLONE_NEWNS), 0);
    ASSERT_EQ(chdir(home_.c_str()), 0);
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    ASSERT_EQ(mount("none", "/tmp", "tmpfs", 0, "mode=1777"), 0);
    const auto signOn = [](const char* change) {
      const std::string script = "cd /tmp && rm -f vexaToken && echo first > token && " +
                                 std::string(change) + " && test -e vexaToken";
      EXPECT_EQ(system(script.c_str()), 0) << change;
      return getTicketFromToken(nullptr, nullptr, "ticket", false, "conf/global-vexa-clusters.conf",
                                "conf/ssl_truststore.pem", nullptr, nullptr);
    };
    for (const char* change :
         {"mv token vexaToken && chown 1 vexaToken", "ln token vexaToken", "ln -s token vexaToken",
          "mv token vexaToken && chmod 666 vexaToken", "mkfifo vexaToken"}) {
      EXPECT_EQ(signOn(change), -1) << change;
    }
    EXPECT_EQ(signOn("mv token vexaToken"), 0);
  });
  user.join();
}

TEST_F(SignOnTest, UnusableFiles) {
  EXPECT_EQ(getTicketFromToken(nullptr, "/nowhere/token", ticket_.c_str()), -1);
  std::filesystem::remove(token_);
  EXPECT_EQ(SignOn(), -1);
  // The disk is full, or the folder gone: the token isn't lost because of that.
  Write(token_, "first");
  EXPECT_EQ(getTicketFromToken(nullptr, token_.c_str(), "/nowhere/ticket", false,
                               (home_ + "/conf/global-vexa-clusters.conf").c_str(), nullptr,
                               nullptr, nullptr),
            -1);
  EXPECT_EQ(SignOn(), 0);
}

// Each token is good for one log-in.
TEST_F(SignOnTest, ProcessesLogInAtOnce) {
  setenv("VEXA_JWT_TOKEN_LOCATION", token_.c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", ticket_.c_str(), 1);
  const auto connect = [](const char* cluster) {
    int err = 0;
    return connectCluster(cluster, {}, &err) ? 0 : err;
  };
  const auto inProcess = [](auto run) {
    const pid_t process = fork();
    if (process == 0) _exit(run());
    return process;
  };
  const auto result = [](pid_t process) {
    int status = -1;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  };
  std::vector<pid_t> processes;
  for (int i = 0; i < 6; ++i)
    processes.push_back(inProcess([&] { return connect(kNames[i % 2]); }));
  for (const pid_t process : processes) EXPECT_EQ(result(process), 0);

  // Nobody else logs in.
  std::filesystem::remove(ticket_);
  Write(token_, "unknown");
  EXPECT_EQ(result(inProcess([&] {
              clk::TestTime time;
              time.SkipSleeps();
              return connect("one");
            })),
            EACCES);
}

// Writes `text` to a file, unless it is empty, and returns what the file holds.
std::string WriteAndRead(const char* cluster, const std::string& text) {
  const hdfsFS fs = hdfsConnect(cluster, 0);
  if (!fs) return "no connection";
  if (!text.empty()) {
    const hdfsFile out = hdfsOpenFile(fs, "/file", O_WRONLY, 0, 0, 0);
    if (!out) return "can't be made";
    hdfsWrite(fs, out, text.data(), static_cast<tSize>(text.size()));
    hdfsCloseFile(fs, out);
  }
  char bytes[100];
  const hdfsFile in = hdfsOpenFile(fs, "/file", O_RDONLY, 0, 0, 0);
  const tSize length = in ? hdfsRead(fs, in, bytes, sizeof bytes) : -1;
  if (in) hdfsCloseFile(fs, in);
  hdfsDisconnect(fs);
  return length < 0 ? "can't be read" : std::string(bytes, static_cast<size_t>(length));
}

// Whether this network has an open connection to the address, written as the kernel does.
bool IsConnectedTo(const std::string& address) {
  std::ifstream connections("/proc/net/tcp");
  for (std::string line; std::getline(connections, line);) {
    std::string number, from, to, state;
    std::istringstream(line) >> number >> from >> to >> state;
    if (to.starts_with(address) && state == "01") return true;
  }
  return false;
}

bool IsAsleep(pid_t thread) {
  const std::string state = test::ReadFile("/proc/self/task/" + std::to_string(thread) + "/stat");
  return state.find(") S") != std::string::npos;
}

// Connects like a program that has no ticket yet.
TEST_F(SignOnTest, ClientsOfTwoClusters) {
  setenv("VEXA_JWT_TOKEN_LOCATION", token_.c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", ticket_.c_str(), 1);
  clk::TestTime time;
  SetFault(1, "silent");
  VexClient* clients[2] = {};
  int err = 0;
  std::atomic<bool> connected = false;
  std::thread connects([&] {
    clients[0] = connectCluster("one", {}, &err);
    connected = true;
  });
  // It waits for the silent one, but not for ever.
  EXPECT_TRUE(test::Eventually([] { return IsConnectedTo("0200007F"); }));
  EXPECT_FALSE(connected);
  EXPECT_NE(TicketOf("one"), "");  // other programs can use it
  time.Advance(30'000);
  connects.join();
  ASSERT_TRUE(clients[0]) << err;
  EXPECT_EQ(TicketOf("two"), "");
  SetFault(1, "");
  clients[1] = connectCluster("two", {}, &err);
  ASSERT_TRUE(clients[1]) << err;
  for (const char* name : kNames) EXPECT_EQ(WriteAndRead(name, name), name);

  // Tickets last for a day. They are renewed before, also while one cluster gives none.
  const std::string one = TicketOf("one"), two = TicketOf("two");
  SetFault(1, "status");
  int ms = 0;
  EXPECT_TRUE(test::Eventually([&] {
    if (ms++ % 1000 == 0) time.Advance(ms == 1 ? 24 * 3600 * 1000 - 60'000 : 1000);
    return TicketOf("one") != one;
  }));
  EXPECT_EQ(TicketOf("two"), two);
  for (const char* name : kNames) EXPECT_EQ(WriteAndRead(name, ""), name);
  for (VexClient* client : clients) ReleaseClient(client, WhenUnused::kPurge);
}

// Tickets are renewed a minute before they end, and a silent cluster can take longer.
TEST_F(SignOnTest, ASilentClusterHoldsUpNoTicket) {
  ASSERT_EQ(SignOn(), 0);
  const std::string one = TicketOf("one"), two = TicketOf("two");
  clk::TestTime time;
  SetFault(0, "silent");
  std::vector<std::thread> threads;
  threads.emplace_back([&] { EXPECT_EQ(SignOnTo("one"), 0); });
  EXPECT_TRUE(test::Eventually([] { return IsConnectedTo("0100007F:1D13"); }));
  const int64_t beginMs = clk::MonoMs();
  threads.emplace_back([&] { EXPECT_EQ(SignOnTo("two"), 0); });
  time.Advance(1500);
  EXPECT_TRUE(test::Eventually([&] {
    time.Advance(1);
    return TicketOf("two") != two;
  }));
  // Those who wait longer would all use the same token.
  EXPECT_LT(clk::MonoMs() - beginMs, 5000);

  // Who comes now gets what the others get.
  const std::string renewed = TicketOf("two");
  std::atomic<pid_t> last = 0;
  threads.emplace_back([&] {
    last = gettid();
    EXPECT_EQ(SignOn(), 0);
  });
  EXPECT_TRUE(test::Eventually([&] { return IsAsleep(last); }));
  time.Advance(30'000);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(TicketOf("two"), renewed);
  EXPECT_EQ(TicketOf("one"), one);
}

TEST_F(SignOnTest, OtherClustersHoldUpNobodyInVain) {
  ASSERT_EQ(SignOn(), 0);
  const std::string one = TicketOf("one"), two = TicketOf("two");
  clk::TestTime time;
  SetFault(1, "silent");
  std::atomic<pid_t> ids[2] = {};
  std::atomic<int> done = 0;
  std::vector<std::thread> threads;
  {
    const FileLock turn(token_);  // of another process
    for (std::atomic<pid_t>& id : ids) {
      threads.emplace_back([&] {
        id = gettid();
        EXPECT_EQ(SignOnTo("one"), 0);
        ++done;
      });
      EXPECT_TRUE(test::Eventually([&] { return IsAsleep(id); }));
    }
  }
  // One asks the other cluster, too.
  EXPECT_TRUE(test::Eventually([&] { return done == 1; }));
  EXPECT_NE(TicketOf("one"), one);
  EXPECT_TRUE(test::Eventually([] { return IsConnectedTo("0200007F:1D13"); }));
  EXPECT_EQ(done, 1);
  time.Advance(30'000);
  for (std::thread& thread : threads) thread.join();

  // Who is refused can't use the others' tickets.
  SetFault(0, "status");
  SetFault(1, "");
  EXPECT_EQ(SignOnTo("one"), -1);
  EXPECT_EQ(TicketOf("two"), two);
}

}  // namespace
}  // namespace vexa::fs
