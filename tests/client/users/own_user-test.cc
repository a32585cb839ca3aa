// A process that never had the right to act for others serves them as its own user. This program is
// such a process, until one of its tests gives it that right.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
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

  static void Install(const char* cluster, bool mayActForOthers, const char* name = "service",
                      uint32_t uid = 500, ServerKeyType type = ServerKey) {
    TicketAndKey ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    ticket.mutable_usercreds()->set_username(name);
    ticket.mutable_usercreds()->add_gids(50);
    ticket.set_canuserimpersonate(mayActForOthers);
    ASSERT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(type, cluster, ticket), 0);
  }

  static std::unique_ptr<VexClient> ClientOf(const char* cluster) {
    auto client = std::make_unique<VexClient>(VexClient::Options{.clusterName = cluster});
    EXPECT_TRUE(!client->securityEnabled() || client->UpdateCredentials() == 0);
    return client;
  }

  // The uid that a cluster sees when a handle's path leads there, or the negative error.
  static int64_t Seen(const std::unique_ptr<hdfs_internal>& fs, VexClient& client) {
    if (!fs) return -errno;
    const ActAs restored(nullptr);
    GetVexClntFromFS(fs.get());
    CredentialsMsg creds;
    const int err = client.AddCredentials(&creds);
    return err ? -err : int64_t{creds.uid()};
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

// Clusters without security don't need the default cluster's ticket.
TEST_F(OwnUserTest, LooksAtTheDefaultClustersTicketWhenItServes) {
  VexClient open({.clusterName = "open"});
  const std::string file = test::MakeTempDir() + "/damaged";
  std::ofstream(file) << "home " << std::string(100, 'x') << '\n';
  setenv("VEXA_TICKETFILE_LOCATION", file.c_str(), 1);  // not too late
  testing::internal::CaptureStderr();
  EXPECT_EQ(Serve(open), getuid());
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  testing::internal::CaptureStderr();
  EXPECT_NE(VexClient({.clusterName = "home"}).UpdateCredentials(), 0);
  EXPECT_NE(testing::internal::GetCapturedStderr().find(file), std::string::npos);
  std::filesystem::remove(file);
}

// A service has only server tickets until it connects. It may have loaded them as root, and then
// have dropped root's rights.
TEST_F(OwnUserTest, AServiceHasTheRightBeforeItConnects) {
  const uint32_t loader = getuid();
  Install("far", false, "alice", 700);
  const auto serve = [&](uint32_t uid, int64_t seen) {
    Install("home", false, "service", uid, ZuveKey);
    if (loader == 0 && setuid(1) != 0) _exit(2);
    _exit(Serve(*ClientOf("far")) != seen);
  };
  EXPECT_EXIT(serve(loader, -EACCES), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(serve(loader + 1, 700), testing::ExitedWithCode(0), "");
  const auto serveWithLogin = [&] {
    Install("home", false);
    serve(loader, 700);
  };
  EXPECT_EXIT(serveWithLogin(), testing::ExitedWithCode(0), "");
}

TEST_F(OwnUserTest, ServesOthers) {
  VexClient open({.clusterName = "open"});
  EXPECT_EQ(Serve(open), getuid());

  Install("far", false);
  VexClient far({.clusterName = "far"});
  ASSERT_EQ(far.UpdateCredentials(), 0);
  EXPECT_EQ(Serve(far), 500) << "without a ticket for the default cluster";
  Install("home", false);
  EXPECT_EQ(Serve(far), 500);

  Install("far", false, "alice", 700);
  const auto second = ClientOf("far"), home = ClientOf("home");
  const std::unique_ptr<hdfs_internal> alice(GetFSFromClient(second.get(), "alice", ~0u));
  EXPECT_EQ(Seen(alice, *second), 700);
  EXPECT_EQ(Seen(alice, *home), 500);
  EXPECT_EQ(Seen(alice, open), getuid());
  Install("far", false);
}

// Whoever could act as himself once mustn't get the process's rights later.
TEST_F(OwnUserTest, NoLongerOnceItHadTheRight) {
  VexClient open({.clusterName = "open"});
  const std::unique_ptr<hdfs_internal> keptOpen(GetFSFromClient(&open, "daemon", ~0u));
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

  // Work on clusters without security goes on, but doesn't lead into others.
  EXPECT_EQ(Seen(keptOpen, open), getuid());
  EXPECT_EQ(Seen(keptOpen, before), -EACCES);
}

// The process has the right from here on.

TEST_F(OwnUserTest, ActsForOthersWithoutSecurity) {
  const auto open = ClientOf("open");
  EXPECT_EQ(Serve(*open), 1);
  const auto connect = [&open](const char* name, uint32_t uid) {
    return std::unique_ptr<hdfs_internal>(GetFSFromClient(open.get(), name, uid));
  };
  EXPECT_EQ(Seen(connect(nullptr, 1), *open), 1);
  EXPECT_EQ(Seen(connect(nullptr, getuid()), *open), getuid());
  EXPECT_EQ(Seen(connect(nullptr, ~0u), *open), getuid());
  EXPECT_EQ(Seen(connect(nullptr, 987654), *open), -EINVAL);
  EXPECT_EQ(Seen(connect("no such user", ~0u), *open), -EINVAL);

  setenv("VEXA_IMPERSONATION_ENABLED", "1", 1);  // nobody is listed
  EXPECT_EQ(Serve(*ClientOf("open")), -EACCES);
  unsetenv("VEXA_IMPERSONATION_ENABLED");
}

// The service's ticket for the second cluster is that of a user whom it serves. A link from there
// leads to the service's own files.
TEST_F(OwnUserTest, TheTicketsUserIsNotTheServiceElsewhere) {
  Install("home", true, "service", 700);
  Install("far", false, "alice", 700);
  Install("third", false, "alice", 701);
  const auto home = ClientOf("home"), far = ClientOf("far"), third = ClientOf("third"),
             open = ClientOf("open");
  for (const char* const name : {"alice", static_cast<const char*>(nullptr)}) {
    const std::unique_ptr<hdfs_internal> fs(GetFSFromClient(far.get(), name, name ? ~0u : 700));
    EXPECT_EQ(Seen(fs, *far), 700);
    EXPECT_EQ(Seen(fs, *home), -EACCES);
    EXPECT_EQ(Seen(fs, *third), 701);
    EXPECT_EQ(Seen(fs, *open), 700);
  }
  const std::unique_ptr<hdfs_internal> own(GetFSFromClient(far.get(), nullptr, ~0u));
  EXPECT_EQ(Seen(own, *home), 700);
  EXPECT_EQ(Seen(own, *third), 701);
  EXPECT_EQ(Seen(own, *open), getuid());

  Install("far", false);
  const auto renewed = ClientOf("far");
  const std::unique_ptr<hdfs_internal> service(GetFSFromClient(renewed.get(), "service", ~0u));
  EXPECT_EQ(Seen(service, *renewed), 500);
  EXPECT_EQ(Seen(service, *home), 700);
}

}  // namespace
}  // namespace vexa::fs
