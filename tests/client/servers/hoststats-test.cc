/*
 * Sends commands through HostStats to a service in a private network and checks the final status,
 * the number of requests that arrived and the content of the first one. A table varies which nodes
 * are given, whether this host has the service and how often it fails. A second part lets the
 * service hang and checks that UpdateZuveInfoFile gives up in time. Both parts use the same
 * cluster and client, and the second has to come last because it leaves a silent service and a
 * stopped ZUVE behind.
 */
#include "fs/client/fileclient/cc/servers/hoststats.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/unreachable_zuves.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/programs.h"
#include "tests/support/cluster.h"
#include "tests/support/network.h"

namespace vexa::fs {
namespace {

using clustermetrics::ExecuteCommandRequest;
using clustermetrics::ExecuteCommandResponse;

// The service answers on 127.0.0.1 only, so other loopback addresses stand for dead nodes.
TEST(HostStats, AsksWhoeverCan) {
  if (!test::EnterPrivateNetwork()) GTEST_SKIP() << "needs a network of its own";
  clk::TestTime time;
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  cluster.Start("commands");

  const struct {
    const char* what;
    std::vector<int> nodes;  // last bytes of their addresses
    bool local;
    // There are two attempts at most: one failure costs a second request and ends well, two end
    // with -1.
    int failures;  // answers with an error before the first good one
    int expected;
    size_t requests;
  } cases[] = {
      {"one node", {1}, false, 0, 0, 1},
      {"the third node", {2, 3, 1}, false, 0, 0, 1},
      {"no node alive", {2, 3}, false, 0, -1, 0},
      {"no node", {}, false, 0, -1, 0},
      {"no node, but this host", {}, true, 0, 0, 1},
      {"a second chance", {1}, false, 1, 0, 2},
      {"all fail", {1}, false, 2, -1, 2},
      {"this host fails", {1}, true, 1, 0, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const std::string role = cluster.home() + "/roles/fileserver";
    if (c.local) {
      std::filesystem::create_directories(role);
    } else {
      // Removes just the empty directory, and does nothing if it isn't there.
      std::filesystem::remove(role);
    }
    std::vector<ZuveAddress> nodes;
    for (const int node : c.nodes) {
      // Two ports of a node, which has the service once.
      for (const uint16_t port : {7222, 7223}) {
        // Node 3, for example, becomes 127.0.0.3. Both ports carry the same node number.
        nodes.push_back({.ips = {IpAddr(0x7f000000u + static_cast<uint32_t>(node))},
                         .port = port,
                         .node = static_cast<uint32_t>(node)});
      }
    }
    HostStats stats(client, "local");
    stats.SetNodes(nodes);
    if (c.failures) {
      cluster.Inject({.program = HoststatsProgramId, .times = c.failures, .status = EIO});
    }
    cluster.Log();
    ExecuteCommandResponse reply;
    stats.ExecuteCommand(clustermetrics::VOLUME_CREATE, "-name v", &reply);
    EXPECT_EQ(reply.status(), c.expected);
    const auto requests = cluster.Requests(HoststatsProgramId);
    EXPECT_EQ(requests.size(), c.requests);
    if (!requests.empty()) {
      const auto request = requests[0].As<ExecuteCommandRequest>();
      EXPECT_EQ(request.commandid(), clustermetrics::VOLUME_CREATE);
      EXPECT_EQ(request.args(), "-name v");
      EXPECT_TRUE(request.creds().has_uid());
    }
  }

  // A service that hangs is asked to write down which node is away. That is only a hint to others,
  // so nobody waits for it for long.
  test::Fault silence{.program = HoststatsProgramId, .times = -1};
  // The command is neither carried out nor answered.
  silence.apply = silence.reply = false;
  cluster.Inject(silence);
  cluster.Stop("zuve2");
  unlink(UnreachableZuves::FileOf(true).c_str());
  std::atomic<bool> done = false;
  // UpdateZuveInfoFile blocks this thread while it waits for the test's clock, so another thread
  // has to move it: 20 ms for each real millisecond or so.
  std::thread clock([&] {
    for (; !done; usleep(1000)) time.Advance(20);
  });
  const int64_t start = clk::MonoMs();
  EXPECT_EQ(client->zuve().UpdateZuveInfoFile(), -1);
  // Measured on the test's clock, so the limit takes about ten real seconds to reach.
  EXPECT_LT(clk::MonoMs() - start, 200'000);
  done = true;
  clock.join();
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
