// What higher layers keep with a client.

#include "fs/client/fileclient/cc/client.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/client_threads.h"

namespace vexa::fs {
namespace {

// Checks that parts attached to a client are made once per kind, found again and destroyed from
// the highest layer down. Part::Of finds or adds a part, and the destructor notes its kind here.
// The list is never emptied and the first test compares it as a whole, so that test has to come
// before others that end parts.
std::vector<int> ended;

constexpr VexClient::ExtensionKind kKinds[] = {VexClient::kVcdMaps, VexClient::kTiers,
                                               VexClient::kTables};

struct Part : ClientExtension {
  Part(VexClient& c, VexClient::ExtensionKind k) : client(c), kind(k) {}
  ~Part() override {
    for (const auto lower : kKinds) {
      // While a part is being destroyed, the layers below it must still be there for it to use.
      EXPECT_TRUE(lower >= kind || client.extension(lower));
    }
    // A part that lost the race in Of was never marked, so it leaves no entry.
    if (isSet) ended.push_back(kind);
  }

  static Part& Of(VexClient& client, VexClient::ExtensionKind kind) {
    ClientExtension* part = client.extension(kind);
    // Two threads may both find nothing here. Only the returned pointer counts, as it is the part
    // that the client kept, perhaps that of the other thread.
    if (!part) part = client.SetExtension(kind, std::make_unique<Part>(client, kind));
    static_cast<Part*>(part)->isSet = true;
    return static_cast<Part&>(*part);
  }

  VexClient& client;
  const VexClient::ExtensionKind kind;
  std::atomic<bool> isSet{false};
  std::atomic<int> passes{0};
};

TEST(ClientExtensions, HigherLayersEndFirst) {
  {
    VexClient client({});
    EXPECT_EQ(client.extension(VexClient::kTables), nullptr);
    for (const auto kind : kKinds) {
      Part& part = Part::Of(client, kind);
      EXPECT_EQ(&part, client.extension(kind));
      // The thread uses its part until the client ends, so the client has to stop it before
      // destroying the part.
      client.threads().StartPeriodic("Part" + std::to_string(kind), 0, [&part] { ++part.passes; });
      while (!part.passes) std::this_thread::yield();
    }
  }
  EXPECT_EQ(ended, (std::vector<int>{VexClient::kTiers, VexClient::kVcdMaps, VexClient::kTables}));
}

TEST(ClientExtensions, ThreadsShareOne) {
  VexClient client({});
  std::atomic<Part*> first{nullptr};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      Part* const mine = &Part::Of(client, VexClient::kTables);
      Part* expected = nullptr;
      // The first thread stores its pointer; for the others the exchange fails and puts the stored
      // one into expected, which must equal their own.
      EXPECT_TRUE(first.compare_exchange_strong(expected, mine) || expected == mine);
    });
  }
  for (std::thread& t : threads) t.join();
}

}  // namespace
}  // namespace vexa::fs
