// A service has only its host's server ticket, and gets the others with that.

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <memory>
#include <thread>
#include <vector>

#include "baseutils/src/cc/securityhelper.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/common/errors.h"
#include "fs/common/security.h"
#include "fs/proto/security.pb.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Only a process of its own can try.
TEST(ServerTicket, WithoutRootsRightsSharedMemoryStays) {
  if (std::filesystem::read_symlink("/proc/self/ns/ipc") != "ipc:[4026531839]") {
    GTEST_SKIP() << "needs the host's shared memory";
  }
  const test::LocalCluster cluster({"--secure"});
  const auto serve = [&] {
    // This runs in the child process of EXPECT_EXIT, so neither the environment nor the user ID
    // changes for the other tests.
    setenv("VEXA_HOME", cluster.home().c_str(), 1);
    setenv("VEXA_TICKETFILE_LOCATION", "/nowhere/ticket", 1);
    // The server's ticket is added while the process is still root, and only then are the rights
    // given up. The exit codes tell the failed step: 2 for this line, 3 for the connection, 1 if
    // local I/O was switched off on the way.
    if (SecurityHelper::AddNewVexaServerTicketEntries() != 0 || setuid(1234) != 0) _exit(2);
    if (!connectCluster("local", {}, nullptr)) _exit(3);
    _exit(g_clientSettings.configuredLocalIO ? 0 : 1);
  };
  // User 1234 still has to reach the cluster's configuration below this directory.
  chmod(cluster.home().c_str(), 0755);
  EXPECT_EXIT(serve(), testing::ExitedWithCode(0), "");
}

TEST(ServerTicket, IsEnough) {
  const test::LocalCluster cluster({"--secure"});
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", "/nowhere/ticket", 1);
  int err = 0;

  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);
  EXPECT_EQ(err, ErrNoTicket);

  // Connections keep the type of their ticket, so an expired one mustn't decide.
  Security& security = *Security::GetSecurityInstance();
  ASSERT_EQ(SecurityHelper::AddNewVexaServerTicketEntries(), 0);
  TicketAndKey ticket;
  ASSERT_EQ(security.GetTicketAndKeyForCluster(ZuveKey, "local", &ticket), 0);
  TicketAndKey expired = ticket;
  // An expiry time of 1 is long past, so the client has a ticket but must answer as if it had
  // none.
  expired.set_expirytime(1);
  ASSERT_EQ(security.SetTicketAndKey(ZuveKey, "local", expired), 0);
  EXPECT_EQ(connectCluster("local", {}, &err), nullptr);
  EXPECT_EQ(err, ErrNoTicket);

  // Its first users come at once, and none may act as the service.
  ASSERT_EQ(security.SetTicketAndKey(ZuveKey, "local", ticket), 0);
  // Twenty threads ask for a new instance each, so none can profit from a client that another one
  // has finished setting up.
  std::vector<std::thread> threads;
  for (int i = 0; i < 20; ++i) {
    threads.emplace_back([] {
      // Each thread has an `err` of its own, as the outer one would be shared.
      int err = 0;
      VexClient* const client = connectCluster("local", {.newInstance = true}, &err);
      ASSERT_NE(client, nullptr) << err;
      const std::unique_ptr<hdfs_internal> alice(GetFSFromClient(client, "alice", ~0u));
      ASSERT_TRUE(alice) << errno;
      GetVexClntFromFS(alice.get());
      // The servers report whom they take the caller for. It must be alice's 2001, although the
      // connection was made with the service's ticket.
      uint32_t uid = 0;
      EXPECT_EQ(client->GetCallerUid(&uid), 0);
      EXPECT_EQ(uid, 2001);
      VexClntFileAttr attr;
      EXPECT_EQ(GetAttr(*client, client->GetRootFid(), &attr, true), 0);
      ReleaseClient(client, WhenUnused::kPurge);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace vexa::fs
