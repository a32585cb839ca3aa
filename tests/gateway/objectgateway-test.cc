// The object store as its gateway uses it: a separate process (gateway.c) stores objects, accounts
// and buckets, while servers stop and replies get lost.
//
// GATEWAY_ROUNDS=100 makes it run longer.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <future>
#include <sstream>
#include <string>
#include <vector>

#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve_procs.h"
#include "fs/proto/zuves3server.pb.h"
#include "tests/support/cluster.h"
#include "tests/support/javaprogram.h"
#include "tests/support/network.h"

namespace vexa::test {
namespace {

// Looked up at the start, as the link to this program changes in a private network.
const std::string library = LibraryPath();
const std::string program =
    std::filesystem::read_symlink("/proc/self/exe").parent_path() / "vexa-gateway";

// The gateway's process. One thread at a time.
class Gateway {
 public:
  explicit Gateway(const LocalCluster& cluster) {
    setenv("VEXA_HOME", cluster.home().c_str(), 1);
    setenv("VEXA_CLIENT_ADDITIONAL_SHMEM", "16777216", 1);  // 128 pages
    int orders[2], answers[2];
    if (pipe2(orders, O_CLOEXEC) != 0 || pipe2(answers, O_CLOEXEC) != 0) abort();
    process_ = fork();
    if (process_ == 0) {
      dup2(orders[0], STDIN_FILENO);
      dup2(answers[1], STDOUT_FILENO);
      execl(program.c_str(), program.c_str(), library.c_str(), nullptr);
      _exit(127);
    }
    close(orders[0]);
    close(answers[1]);
    orders_ = fdopen(orders[1], "w");
    answers_ = fdopen(answers[0], "r");
    EXPECT_EQ(Answer(), std::vector<int>{0});
  }
  ~Gateway() {
    fclose(orders_);
    int status = -1;
    waitpid(process_, &status, 0);
    EXPECT_EQ(status, 0);
    fclose(answers_);
  }

  // Returns the errno, and the numbers that gateway.c answers to the order.
  std::vector<int> Order(const std::string& order) {
    fprintf(orders_, "%s\n", order.c_str());
    fflush(orders_);
    return Answer();
  }
  int Try(const std::string& order) { return Order(order).front(); }
  // Repeats the order until it succeeds, and returns the number of failures.
  int Repeat(const std::string& order) {
    int failures = 0;
    while (failures < 20 && Try(order) != 0) ++failures;
    EXPECT_LT(failures, 20) << order;
    return failures;
  }

 private:
  std::vector<int> Answer() {
    char line[200] = "";
    std::istringstream words(fgets(line, sizeof line, answers_) ? line : "-1");
    std::vector<int> numbers;
    for (int number; words >> number;) numbers.push_back(number);
    return numbers;
  }

  pid_t process_ = -1;
  FILE* orders_ = nullptr;
  FILE* answers_ = nullptr;
};

TEST(ObjectGateway, WhatItStoredStays) {
  LocalCluster cluster;
  Gateway gateway(cluster);
  ASSERT_EQ(gateway.Try("bucket owner 1 /objects b"), 0);
  ASSERT_EQ(gateway.Try("open /objects/b"), 0);

  const char* const rounds = getenv("GATEWAY_ROUNDS");
  int refused = 0;
  for (int round = 0; round < (rounds ? atoi(rounds) : 1); ++round) {
    // Some requests take effect, but their replies are lost; others are refused.
    for (const char* server : {"fs0", "fs1"}) {
      cluster.Inject(
          {.server = server, .skip = 50, .every = 97, .times = -1, .reply = false, .close = true});
    }
    for (const int procedure :
         {fs::FileWriteMCProc, fs::SyncFileAndConfirmProc, fs::DeleteDanglingProc}) {
      cluster.Inject({.program = fs::FileServerProgramId,
                      .procedure = procedure,
                      .every = 31,
                      .times = 3,
                      .status = EIO});
    }
    cluster.Inject({.program = fs::MSIServerProgramId, .every = 29, .times = 3, .status = EIO});
    auto storing = std::async([&] { return gateway.Order("store 400"); });
    for (const char* server : {"fs0", "fs1"}) {
      usleep(200'000);
      cluster.Stop(server);
      usleep(200'000);
      cluster.Start(server);
    }
    const std::vector<int> result = storing.get();
    ASSERT_EQ(result.size(), 3u);
    refused += result[2];
    gateway.Order("delete 3");  // some deletions fail, too
    cluster.Heal();
    EXPECT_EQ(gateway.Order("delete 0"), (std::vector<int>{0, 0}));

    cluster.Order("expire");
    const std::vector<int> found = gateway.Order("check");
    ASSERT_EQ(found.size(), 4u);
    const int stored = found[1];
    EXPECT_GT(stored, 0);
    EXPECT_EQ(found, (std::vector<int>{0, stored, stored, stored}));
    EXPECT_EQ(cluster.Order("nameless"), std::vector{std::to_string(stored)});
  }
  EXPECT_GT(refused, 0);
  EXPECT_EQ(gateway.Order("delete 1"), (std::vector<int>{0, 0}));
  EXPECT_EQ(gateway.Order("check"), (std::vector<int>{0, 0, 0, 0}));
  EXPECT_EQ(cluster.Order("nameless"), std::vector<std::string>{"0"});
}

// For volumes that the cluster has made.
std::string PathOf(int account, const std::string& bucket) {
  return "/var/objstore/domains/primary/accounts/" + std::to_string(account) + "/bucketVols/1/" +
         bucket;
}

// An account with three buckets is created and removed beside another account. Each step fails
// once.
TEST(ObjectGateway, AccountsKeepApart) {
  // The service for volumes has a fixed port.
  if (!EnterPrivateNetwork()) GTEST_SKIP() << "needs a network of its own";
  LocalCluster cluster;
  cluster.Start("commands");
  // A new volume takes seconds, so both accounts are made at the same time.
  Gateway gateway(cluster), neighbour(cluster);
  const auto failOnce = [&](int program, int procedure, int skip = 0) {
    cluster.Inject({.program = program, .procedure = procedure, .skip = skip, .status = EIO});
  };

  const std::string nobodyRunsIt = "\x08\x05";  // status 5
  cluster.Inject({.program = fs::HoststatsProgramId, .times = -1, .body = nobodyRunsIt});
  EXPECT_EQ(gateway.Try("account a"), -1);  // 1
  cluster.Heal();
  failOnce(fs::ZuveS3ServerProgramId, fs::S3AccountCreateInitProc);
  failOnce(fs::ZuveS3ServerProgramId, fs::S3AccountCreateConfirmProc);
  auto failures = std::async([&] { return neighbour.Repeat("account b"); });  // 2
  const int accountFailures = gateway.Repeat("account a");
  EXPECT_EQ(accountFailures + failures.get(), 2);

  failOnce(fs::ZuveS3ServerProgramId, fs::S3LookupBucketProc);
  failOnce(fs::ZuveProgramId, fs::zuve::GetBucketCreateLocationProc);
  failOnce(fs::FileServerProgramId, fs::S3CreateBucketDirProc);
  failOnce(fs::DBServerProgramId, fs::TableCreateProc, 3);
  failOnce(fs::FileServerProgramId, fs::S3BucketCreateFinishProc);
  failures = std::async([&] { return neighbour.Repeat("bucket b 2 - kept"); });
  int bucketFailures = 0;
  for (const char* name : {"x", "y", "z"}) {
    bucketFailures += gateway.Repeat(std::string("bucket a 1 - ") + name);
  }
  EXPECT_EQ(bucketFailures + failures.get(), 5);

  const std::vector<int> all = {0, 30, 30, 30};
  EXPECT_EQ(neighbour.Try("open " + PathOf(2, "kept")), 0);
  EXPECT_EQ(neighbour.Order("store 30"), (std::vector<int>{0, 30, 0}));
  EXPECT_EQ(gateway.Try("open " + PathOf(1, "x")), 0);
  EXPECT_EQ(gateway.Order("store 30"), (std::vector<int>{0, 30, 0}));

  // Names that lead elsewhere, or would if they were cut off, changed or used as patterns.
  for (const std::string& name :
       {std::string("."), std::string(".."), std::string("../x"), std::string("x/"),
        std::string("x/olt"), std::string("/"), std::string("X"), std::string("x "),
        std::string("*"), std::string("x\ty"), std::string("vexa.x"), std::string("127.0.0.1"),
        std::string("%2e%2e"), std::string(64, 'x'), std::string(4000, 'x')}) {
    EXPECT_EQ(gateway.Try("bucket a 1 - " + name), EINVAL) << name;
    EXPECT_EQ(gateway.Try("unbucket " + name), EINVAL) << name;
  }
  for (const char* name : {"...", "x..", "-x"}) {
    EXPECT_EQ(gateway.Try(std::string("bucket a 1 - ") + name), 0) << name;
    EXPECT_EQ(gateway.Try(std::string("unbucket ") + name), 0) << name;
  }
  EXPECT_EQ(gateway.Order("check"), all);

  failOnce(fs::ZuveS3ServerProgramId, fs::S3AccountRemoveInitProc);
  failOnce(fs::ZuveS3ServerProgramId, fs::S3AccountRemoveConfirmProc);
  EXPECT_EQ(gateway.Repeat("unaccount a"), 2);
  EXPECT_EQ(gateway.Try("unaccount a"), ENOENT);
  EXPECT_EQ(gateway.Try("open /var/objstore/domains/primary/accounts/1"), ENOENT);
  EXPECT_EQ(gateway.Try("unbucket x"), ENOENT);
  EXPECT_EQ(neighbour.Order("check"), all);
}

}  // namespace
}  // namespace vexa::test
