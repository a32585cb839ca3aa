// Connections to other clusters while the default one is away.

#include <gtest/gtest.h>
#include <resolv.h>

#include <fstream>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/common/errors.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"
#include "tests/support/tempdir.h"

// Stands in for the C library's: DNS knows no clusters.
extern "C" int res_nsearch(res_state, const char*, int, int, unsigned char*, int) { return -1; }

namespace vexa::fs {
namespace {

// Follows one process through the states of its default cluster: silent, back with a list of its
// group, and refusing for lack of a ticket. In each, the error has to tell "doesn't exist" from
// "can't be known now".
TEST(DefaultAway, OthersAreFound) {
  test::LocalCluster home;
  const test::LocalCluster listed({"--name=listed"});
  test::LocalCluster grouped({"--name=grouped"});
  test::LocalCluster secure({"--secure", "--name=secure"});
  setenv("VEXA_HOME", home.home().c_str(), 1);
  // Key and ticket come from the secure cluster, whereas VEXA_HOME, and with it the list of
  // clusters, is that of `home`.
  setenv("VEXA_KEYFILE_KEY", test::ReadFile(secure.home() + "/conf/keyfilekey").c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", (secure.home() + "/ticket").c_str(), 1);
  int err = 0;
  // Has to connect before the silence begins. The reference is held until the end of the test.
  VexClient* const usual = connectCluster("local", {}, &err);
  ASSERT_NE(usual, nullptr) << err;

  test::FastTime time;
  // From here on requests to the default cluster's ZUVEs are held for an hour, until Heal is given
  // this number.
  const int silence = home.Inject({.program = ZuveProgramId, .times = -1, .holdMs = 3'600'000});
  // Introduced after the silence began, so the default cluster can't be the one that tells of it.
  home.Introduce(listed);
  VexClient* client = connectCluster("listed", 0, {}, &err);
  ASSERT_NE(client, nullptr) << err;
  ReleaseClient(client, WhenUnused::kPurge);

  EXPECT_EQ(connectCluster("unknown", 0, {}, &err), nullptr);
  // Not ENOENT: while the default cluster is silent, nobody can say that there is no such cluster.
  // The same connect gives ENOENT further below, when it answers again.
  EXPECT_EQ(err, EAGAIN);
  EXPECT_EQ(connectWithOptions({.clusterName = "without servers"}, &err), nullptr);
  EXPECT_EQ(err, EAGAIN);

  // The ticket is for the cluster's name. Connecting by address fails, but doesn't spoil that.
  for (const char* const server : {"zuve0", "zuve1", "zuve2"}) {
    EXPECT_EQ(connectCluster("127.0.0.1", secure.Port(server), {}, &err), nullptr);
    EXPECT_EQ(err, EAGAIN);
  }
  // Now the name is known for the same servers, and the ticket fits. The failures by address must
  // not have marked them as unusable.
  home.Introduce(secure);
  client = connectCluster("secure", 0, {}, &err);
  ASSERT_NE(client, nullptr) << err;
  ReleaseClient(client, WhenUnused::kPurge);

  const uint16_t port = grouped.Port("zuve0");
  const std::string address = "127.0.0.1:" + std::to_string(port);
  // This line has the address in the place of the name, so the client's name is the address, too.
  std::ofstream(home.home() + "/conf/vexa-clusters.conf", std::ios::app)
      << address << " secure=false\n";
  client = connectCluster("127.0.0.1", port, {}, &err);
  ASSERT_NE(client, nullptr) << err;
  EXPECT_EQ(client->clusterName(), address);
  ReleaseClient(client, WhenUnused::kPurge);

  // Once the default cluster is back, it tells whose server that is.
  home.Heal(silence);
  zuve::ClusterGroupListResponse group;
  group.add_ccconfs()->set_clustername("grouped");
  group.mutable_ccconfs(0)->set_zuveips(address);
  // Adds the group to every reply to this procedure, until Heal is given the number.
  const int answer = home.Inject({.program = ZuveProgramId,
                                  .procedure = zuve::ClusterGroupListProc,
                                  .times = -1,
                                  .merge = group.SerializeAsString()});
  // The new list may arrive some time after the servers answer again. Until then the connect can
  // still succeed under the old name, so the name that LookupCluster finds is what counts. Each
  // client is released, so the repeated tries leave none behind.
  EXPECT_TRUE(test::Eventually([&] {
    client = connectCluster("127.0.0.1", port, {}, &err);
    if (client) ReleaseClient(client, WhenUnused::kPurge);
    const ClusterConfEntry* const found = ccp.load()->LookupCluster("127.0.0.1", port);
    return found && found->name == "grouped";
  }));
  // Now that the default cluster answers, a missing name is certain, and EAGAIN turns into ENOENT.
  EXPECT_TRUE(
      test::Eventually([&] { return !connectCluster("unknown", 0, {}, &err) && err == ENOENT; }));

  EXPECT_EQ(connectCluster("localhost", secure.Port("zuve0"), {}, &err), nullptr);
  EXPECT_EQ(err, ENOENT) << "listed as 127.0.0.1";

  // Without a ticket, nobody can tell either.
  home.Heal(answer);
  home.Inject({.program = ZuveProgramId,
               .procedure = zuve::ClusterGroupListProc,
               .times = 2,
               .status = ErrTicketExpired});
  EXPECT_EQ(connectCluster("unknown", 0, {}, &err), nullptr);
  // The reason for the missing list is passed on. ENOENT would claim that the cluster doesn't
  // exist, though nobody could be asked.
  EXPECT_EQ(err, ErrTicketExpired);
  EXPECT_EQ(connectCluster("127.0.0.1", 1, {}, &err), nullptr);
  EXPECT_EQ(ccp.load()->LookupCluster("127.0.0.1", 1), nullptr) << "the next connect asks again";

  // What is new in this host's own list is found, too, though the group's is in use.
  std::ofstream(home.home() + "/conf/vexa-clusters.conf", std::ios::app) << "late 10.0.0.1\n";
  // Nothing connects to "late", so its address needs no server; being found in the list is enough.
  EXPECT_EQ(ccp.load()->RefreshClusters(), 0);
  EXPECT_NE(ccp.load()->LookupCluster("late"), nullptr);
  ReleaseClient(usual, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
