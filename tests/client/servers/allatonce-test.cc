#include "fs/client/fileclient/cc/servers/allatonce.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/common/workerpool.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

// While a server is silent, for instance.
TEST(AllAtOnceTest, ManyCallersShareAFewThreads) {
  constexpr size_t kCallers = 300, kItems = 31;
  std::atomic<int> asked{0};
  std::atomic<bool> isSilent{true};
  std::vector<std::vector<int>> items(kCallers, std::vector<int>(kItems));
  std::vector<std::thread> callers;
  for (std::vector<int>& mine : items) {
    callers.emplace_back([&] {
      AllAtOnce(&mine, [&](int& item) {
        ++asked;
        isSilent.wait(true);
        ++item;
      });
    });
  }
  // All callers are at work, and what comes next gets its thread after those that help.
  EXPECT_TRUE(test::Eventually([&] { return asked >= static_cast<int>(kCallers) + 128; }));
  std::atomic<bool> hasRun{false};
  WorkerPool::Run([&] { hasRun = true; });
  EXPECT_TRUE(test::Eventually([&] { return hasRun.load(); }));
  EXPECT_LE(WorkerPool::Threads(), 128 + 5);
  isSilent = false;
  isSilent.notify_all();
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(items, std::vector(kCallers, std::vector<int>(kItems, 1)));
}

}  // namespace
}  // namespace vexa::fs
