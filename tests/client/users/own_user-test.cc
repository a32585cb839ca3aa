// A process that never had the right to act for others serves them as its own user. This program is
// such a process, until its last test gives it that right.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_user_info.h"
#include "fs/common/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

class OwnUserTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    const std::string list = test::MakeTempDir() + "/clusters.conf";
    std::ofstream(list) << "home secure=true 127.0.0.1:7222\nfar secure=true 127.0.0.1:7223\n"
                           "open secure=false 127.0.0.1:7224\n";
    ccp = new FCClusterConfParser(list.c_str(), false, nullptr);
    setenv("VEXA_TICKETFILE_LOCATION", (list + ".ticket").c_str(), 1);  // there is none
  }

  static void Install(const char* cluster, bool mayActForOthers) {
    TicketAndKey ticket;
    ticket.mutable_usercreds()->set_uid(500);
    ticket.mutable_usercreds()->set_username("service");
    ticket.mutable_usercreds()->add_gids(50);
    ticket.set_canuserimpersonate(mayActForOthers);
    ASSERT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(ServerKey, cluster, ticket), 0);
  }

  // Serves a user in both ways. The uid that the cluster sees, or the negative error.
  static int64_t Serve(VexClient& client) {
    const ActAs restored(nullptr);
    const std::unique_ptr<hdfs_internal> fs(GetFSFromClient(&client, "daemon", ~0u));
    const int fileErr = fs ? 0 : errno;
    VexaCUserInfo user("daemon", true);
    user.setUserID(1);
    CredentialsMsg creds;
    int err = apiCommonSetThreadUser(&client, &user);
    if (!err) err = client.AddCredentials(&creds);
    EXPECT_EQ(fileErr, err);
    if (err) return -err;
    return creds.uid();
  }
};

TEST_F(OwnUserTest, ServesOthers) {
  VexClient open({.clusterName = "open"});
  EXPECT_EQ(Serve(open), getuid());

  Install("far", false);
  VexClient far({.clusterName = "far"});
  ASSERT_EQ(far.UpdateCredentials(), 0);
  EXPECT_EQ(Serve(far), 500) << "without a ticket for the default cluster";
  Install("home", false);
  EXPECT_EQ(Serve(far), 500);
}

// Whoever could act as himself once mustn't get the process's rights later.
TEST_F(OwnUserTest, NoLongerOnceItHadTheRight) {
  VexClient before({.clusterName = "far"});
  ASSERT_EQ(before.UpdateCredentials(), 0);
  EXPECT_EQ(Serve(before), 500);
  const std::unique_ptr<hdfs_internal> kept(GetFSFromClient(&before, "daemon", ~0u));
  ASSERT_TRUE(kept);
  const ActAs restored(nullptr);
  CredentialsMsg creds;
  EXPECT_EQ(GetVexClntFromFS(kept.get()), &before);
  EXPECT_EQ(before.AddCredentials(&creds), 0);
  Install("home", true);
  VexClient meanwhile({.clusterName = "far"});
  ASSERT_EQ(meanwhile.UpdateCredentials(), 0);
  Install("home", false);
  VexClient home({.clusterName = "home"});
  ASSERT_EQ(home.UpdateCredentials(), 0);
  for (VexClient* const client : {&before, &meanwhile, &home}) EXPECT_EQ(Serve(*client), -EACCES);
  EXPECT_EQ(GetVexClntFromFS(kept.get()), &before);
  EXPECT_EQ(before.AddCredentials(&creds), EACCES);
}

}  // namespace
}  // namespace vexa::fs
