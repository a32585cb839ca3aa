// Paths and URIs as callers give them, and what the environment says about shared memory.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/clock.h"

namespace vexa::fs {
namespace {

// Checks how paths and URIs from callers are taken apart, and how startup code arrives at shared
// memory sizes and time stamps. The parsing tests walk tables of inputs with their expected
// results. The working directory and the environment belong to the whole process, so each test
// that uses them first sets what it relies on. The time tests call GetTime from several threads at
// once, and then under a clock that the test moves.
TEST(Uri, ParsePath) {
  const struct {
    const char *uri, *path;
  } cases[] = {
      {"/a/b", "/a/b"},      {"VEXAFS://h:1/a/b", "/a/b"}, {"vexafs://h", ""},
      {"vexafs:/a", "/a"},   {"vexafs:///a", "/a"},        {"a/b", "a/b"},
      {"other://h/a/b", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(parsePath(c.uri), c.path) << c.uri;
}

TEST(Uri, Normalize) {
  const struct {
    const char *path, *normal;
  } cases[] = {{"//a///b/", "/a/b"}, {"/", "/"}, {"///", "/"}, {"a", "a"}, {"a//", "a"}};
  for (const auto& c : cases) {
    std::string path = c.path;
    EXPECT_EQ(normalize(&path), 0);
    EXPECT_EQ(path, c.normal) << c.path;
  }
  std::string empty;
  EXPECT_EQ(normalize(&empty), EINVAL);
}

TEST(Uri, ClusterOfAPath) {
  bool named = false;
  EXPECT_EQ(parseClusterName("/vexa/c2/data", &named), "c2");
  EXPECT_TRUE(named);
  EXPECT_EQ(parseClusterName("/vexa/c2"), "c2");
  EXPECT_EQ(parseClusterName("/vexa/", &named), "");
  parseClusterName("/vexa2/c2", &named);
  EXPECT_FALSE(named);
}

TEST(Uri, WorkingDirectory) {
  const std::string user = apiCommonGetUserName(getuid());
  EXPECT_EQ(setWorkingDirectory("/user/u1"), 0);
  // A relative path is added to the directory set just before, so this step depends on the one
  // above it.
  EXPECT_EQ(setWorkingDirectory("x"), 0);
  EXPECT_EQ(getWorkingDirectory(), "/user/u1/x");
  EXPECT_EQ(setWorkingDirectory("vexafs://h:1/home/$USERNAME/$USERNAME"), 0);
  EXPECT_EQ(getWorkingDirectory(), "/home/" + user + "/" + user);
  // Input that gives no usable path is refused with EINVAL and must leave the old directory in
  // place, which the last check confirms.
  for (const char* bad : {"", "vexafs://h", "other://h/a"}) {
    EXPECT_EQ(setWorkingDirectory(bad), EINVAL) << bad;
  }
  EXPECT_EQ(getWorkingDirectory(), "/home/" + user + "/" + user);
}

TEST(Startup, SharedMemoryByTheEnvironment) {
  struct Case {
    int option;
    const char *shmem, *share, *additional;  // null: not set
    // The share is a percentage of the pages before the additional ones are added: 10 % of 5000 is
    // 500, then 5000 + 2048 gives 7048. Shares of 101 and -5 lie outside 0 to 100 and give no
    // read-ahead pages.
    int pages, readAhead, large;
  } const cases[] = {
      {0, nullptr, nullptr, nullptr, 0, 0, 0},
      {1, nullptr, nullptr, nullptr, 2560, 0, 0},
      {2560, nullptr, "50", nullptr, 2560, 1280, 0},
      {2560, nullptr, "101", nullptr, 2560, 0, 0},
      {2560, nullptr, "-5", nullptr, 2560, 0, 0},
      {2560, "100", nullptr, nullptr, 2560, 0, 0},
      {2560, "5000", "10", "1000", 7048, 500, 2048},
      {0, nullptr, nullptr, "33554432", 4096, 0, 4096},
  };
  const auto set = [](const char* name, const char* value) {
    // A null has to unset the variable, or the value of the previous case would still count.
    value ? setenv(name, value, 1) : unsetenv(name);
  };
  for (const Case& c : cases) {
    set("VEXA_CLIENT_SHMEM", c.shmem);
    set("VEXA_CLIENT_RASHARE", c.share);
    set("VEXA_CLIENT_ADDITIONAL_SHMEM", c.additional);
    const ShmemSizes sizes = getEnvShMemVariables(c.option);
    EXPECT_EQ(sizes.pages, c.pages);
    EXPECT_EQ(sizes.readAheadPages, c.readAhead);
    EXPECT_EQ(sizes.largePoolPages, c.large);
  }
}

// Two creators of one name are told apart by their time stamps.
TEST(Startup, TimesNeverRepeat) {
  // Each thread fills a set of its own, so no lock is needed; the sets are merged after the join.
  std::set<uint64_t> seen[4];
  std::thread threads[4];
  for (int t = 0; t < 4; ++t) {
    threads[t] = std::thread([&seen, t] {
      for (int i = 0; i < 1000; ++i) {
        uint32_t sec, husec;
        GetTime(&sec, &husec);
        EXPECT_LT(husec, 10000u);
        // One number for both parts, unique because husec stays below 10,000: 5 s and 12 become
        // 50,012. Widening first avoids an overflow of 32 bits.
        seen[t].insert(uint64_t{sec} * 10000 + husec);
      }
    });
  }
  for (std::thread& t : threads) t.join();
  std::set<uint64_t> all;
  for (const auto& s : seen) all.insert(s.begin(), s.end());
  // 4 threads with 1000 times each; a time given twice, in one thread or in two, would make the
  // set smaller.
  EXPECT_EQ(all.size(), 4000u);
}

TEST(Startup, TimesFollowAClockThatIsSetBack) {
  const auto now = [] {
    uint32_t sec, husec;
    GetTime(&sec, &husec);
    return int64_t{sec} * 10000 + husec;
  };
  clk::TestTime time;
  const int64_t start = now();
  time.Advance(-900);
  EXPECT_GT(now(), start);
  // Many at once take the times ahead of the clock, which isn't a step back.
  int64_t last = now();
  // At 10,000 units a second, 100,000 growing times reach at least 10 s ahead.
  for (int i = 0; i < 100'000; ++i) {
    const int64_t next = now();
    ASSERT_GT(next, last);
    last = next;
  }
  time.Advance(-3'600'000);
  // After an hour back, times must follow the clock again; 3590 s instead of 3600 leaves some
  // slack.
  EXPECT_LT(now(), start - 3590 * 10000);
  // Undoes both steps: 900 + 3,600,000 ms.
  time.Advance(3'600'900);
}

}  // namespace
}  // namespace vexa::fs
