// Which user requests name, depending on the process's user, the thread's, tickets and settings.

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <thread>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/client/fileclient/cc/users/user_info.h"
#include "fs/common/clock.h"
#include "fs/common/cluster_options.h"
#include "fs/common/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

using Gids = std::vector<uint32_t>;
// Keeps the order, so comparisons also check which group comes first.
Gids GidsOf(const CredentialsMsg& creds) { return {creds.gids().begin(), creds.gids().end()}; }

IdentityRef User(const Identity& user) { return std::make_shared<Identity>(user); }

class IdentityTest : public testing::Test {
 protected:
  // Only "open" is declared to be without security. The tests use "sealed" as the secure
  // counterpart.
  IdentityTest() {
    ParseClusterOptions("open", "secure=false");
    SetClusterConfParsingDone();
  }

  // The name follows from the uid: 500 gives "user500", by which tests later ask for the ticket's
  // own user.
  TicketAndKey Ticket(uint32_t uid, const Gids& gids) {
    TicketAndKey ticket;
    ticket.mutable_usercreds()->set_uid(uid);
    ticket.mutable_usercreds()->set_username("user" + std::to_string(uid));
    for (const uint32_t gid : gids) ticket.mutable_usercreds()->add_gids(gid);
    return ticket;
  }
  // Stores the ticket for the whole process. A client that is to use it needs UpdateCredentials
  // afterwards.
  void Install(const TicketAndKey& ticket) {
    ASSERT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(ServerKey, "sealed", ticket), 0);
  }
};

TEST_F(IdentityTest, ProcessUserWithEffectiveGroupFirst) {
  VexClient client({.clusterName = "open"});
  EXPECT_FALSE(client.securityEnabled());
  CredentialsMsg creds;
  SetattrMsg owner;
  const uint64_t ops = 5;
  ASSERT_EQ(client.AddCredentials(&creds, {.owner = &owner, .clusterOps = &ops}), 0);
  EXPECT_EQ(creds.uid(), getuid());
  ASSERT_GT(creds.gids_size(), 0);
  EXPECT_EQ(creds.gids(0), getegid());
  EXPECT_EQ(creds.capabilities().clusteropsmask(), 5u);
  EXPECT_EQ(owner.uid(), getuid());
  // New files get the real group, while the credentials start with the effective one. The two
  // differ in programs that run with another group's rights.
  EXPECT_EQ(owner.gid(), getgid());
}

// Each row is a thread's user and the groups that requests should carry. An effective group that
// is already listed moves to the front without being repeated: 8 with {7, 8, 9} gives {8, 7, 9}.
// With neither groups nor an effective group, the machine has to know the user.
TEST_F(IdentityTest, ThreadUser) {
  VexClient client({.clusterName = "open"});
  const Identity kNobodyKnows = {.uid = 987654};
  struct Case {
    const char* name;
    Identity user;
    int err;
    Gids gids;
  } const cases[] = {
      {"groups as given", {.uid = 12345, .gids = {7, 8}}, 0, {7, 8}},
      {"effective group first", {.uid = 12345, .egid = 8, .gids = {7, 8, 9}}, 0, {8, 7, 9}},
      {"effective group added", {.uid = 12345, .egid = 10, .gids = {7, 8}}, 0, {10, 7, 8}},
      {"effective group alone", {.uid = 987654, .egid = 10}, 0, {10}},
      {"groups of this machine", {.uid = 1}, 0, {1}},  // daemon, on every Unix
      {"unknown", kNobodyKnows, EINVAL, {}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    CredentialsMsg creds;
    SetattrMsg owner;
    // Holds for one round of the loop, so no user carries over into the next case.
    ActAs user(User(c.user));
    EXPECT_EQ(client.AddCredentials(&creds, {.owner = &owner}), c.err);
    if (c.err) continue;
    EXPECT_EQ(creds.uid(), c.user.uid);
    EXPECT_EQ(GidsOf(creds), c.gids);
    EXPECT_EQ(owner.uid(), c.user.uid);
    // Unlike the process's own user above, a thread's user owns new files with the first group of
    // the credentials.
    EXPECT_EQ(owner.gid(), c.gids[0]);
  }
  // Threads that mustn't wait can find out beforehand.
  const IdentityRef learned = User({.uid = 1}), other = User({.uid = 2});
  // User 1 was looked up in the table above and is remembered, user 2 wasn't. Null means the
  // process's own user, whose groups the client has already.
  EXPECT_FALSE(client.MustAskForUser(learned.get()));
  EXPECT_TRUE(client.MustAskForUser(other.get()));
  EXPECT_FALSE(client.MustAskForUser(nullptr));

  // The client's own user has the groups that the client knows, and the caller's address.
  ActAs user(User({.uid = getuid(), .gids = {1, 2, 3}, .clientIp = 77}));
  CredentialsMsg creds;
  ASSERT_EQ(client.AddCredentials(&creds), 0);
  EXPECT_EQ(GidsOf(creds), client.identity()->user->gids);
  EXPECT_EQ(creds.clientip(), 77u);
}

TEST_F(IdentityTest, NamedUser) {
  VexClient client({.clusterName = "open"});
  CredentialsMsg creds;
  EXPECT_EQ(client.AddCredentials(&creds, {.username = "daemon"}), 0);
  EXPECT_EQ(creds.uid(), 1u);
  EXPECT_EQ(client.AddCredentials(&creds, {.username = "no such user"}), EINVAL);
  uint32_t uid = 0;
  EXPECT_EQ(client.GetCallerUid(&uid, {.username = "daemon"}), 0);
  EXPECT_EQ(uid, 1u);
}

// Goes through three tickets: one without the right to act for others, one with it, and one that
// also lists groups and therefore demands a proof from each user. The thread's user stays 600
// throughout, except in the inner block.
TEST_F(IdentityTest, TicketDecidesOnSecureClusters) {
  TicketAndKey ticket = Ticket(500, {50, 51});
  Install(ticket);
  VexClient client({.clusterName = "sealed"});
  ASSERT_TRUE(client.securityEnabled());
  ASSERT_EQ(client.UpdateCredentials(), 0);
  ActAs user(User({.uid = 600, .gids = {60}}));
  CredentialsMsg creds;
  uint32_t uid = 0;
  EXPECT_EQ(client.AddCredentials(&creds), EACCES);  // the ticket doesn't let it act for others
  EXPECT_EQ(client.GetCallerUid(&uid), EACCES);
  {
    // Hides user 600 until the block ends; the checks after it count on 600 being back.
    const ActAs nobody(nullptr);
    ASSERT_EQ(client.AddCredentials(&creds), 0);
    EXPECT_EQ(creds.uid(), 500u);
    EXPECT_EQ(GidsOf(creds), Gids({50, 51}));
  }
  // A name given with the request goes before the thread's user, and naming the ticket's own user
  // isn't acting for another.
  ASSERT_EQ(client.AddCredentials(&creds, {.username = "user500"}), 0);
  EXPECT_EQ(creds.uid(), 500u);

  ticket.set_canuserimpersonate(true);
  Install(ticket);
  ASSERT_EQ(client.UpdateCredentials(), 0);
  ASSERT_EQ(client.AddCredentials(&creds), 0);
  EXPECT_EQ(creds.uid(), 600u);
  EXPECT_FALSE(creds.has_encryptedimpersonationmsg());

  // The ticket keeps the right set above; the group only adds the demand for a proof.
  ticket.add_impersonatedgids(10);
  Install(ticket);
  ASSERT_EQ(client.UpdateCredentials(), 0);
  EXPECT_EQ(client.AddCredentials(&creds), ENOENT);  // nothing proves that it may
  ActAs proven(User({.uid = 600, .gids = {60}, .encryptedImpersonationMsg = "proof"}));
  ASSERT_EQ(client.AddCredentials(&creds), 0);
  EXPECT_EQ(creds.encryptedimpersonationmsg(), "proof");

  // The proof doesn't last as long as the handle that keeps it.
  client.uidCache().init([](uint32_t, uint32_t, UserInfo* found) {
    *found = {{60}, "user", "new proof"};
    return 0;
  });
  // With a source for proofs in place, the one in the handle no longer suffices and the client
  // wants to ask. AddCredentials does so and remembers the answer, after which no wait is needed.
  EXPECT_TRUE(client.MustAskForUser(ThreadUser().get()));
  ASSERT_EQ(client.AddCredentials(&creds), 0);
  EXPECT_EQ(creds.encryptedimpersonationmsg(), "new proof");
  EXPECT_FALSE(client.MustAskForUser(ThreadUser().get()));
}

// The user that a face names, as the face keeps it.
struct UserRecord : ApiCommonUserInfo {
  const char* name = "daemon";  // uid and group 1, on every Unix
  bool impersonated = true;
  uid_t uid = 0;
  Gids gids;
  std::string message;

  bool isImpersonatedUser() override { return impersonated; }
  uid_t getUserID() override { return uid; }
  void setUserID(uid_t id) override { uid = id; }
  // Points into the vector, so it holds only until the next setGroupIDList.
  gid_t* getGroupIDList() override { return gids.data(); }
  uint32_t getNumGroupIDs() override { return gids.size(); }
  int setGroupIDList(gid_t* list, uint32_t count) override {
    gids.assign(list, list + count);
    return 0;
  }
  int setEncryptedImpersonationMsg(const uint8_t* text, int len) override {
    // Goes by the length, so the message may contain zeros and needs none at the end.
    message.assign(reinterpret_cast<const char*>(text), len);
    return 0;
  }
  const uint8_t* getEncryptedImpMsg() override {
    return reinterpret_cast<const uint8_t*>(message.data());
  }
  int getEncryptedLen() override { return message.size(); }
  const char* getUserName() override { return name; }
  // Stays valid whatever the test puts into name, which lets it try the full name as the second
  // choice.
  const char* getFullUserName() override { return "daemon"; }
};

TEST_F(IdentityTest, UserOfAFace) {
  VexClient client({.clusterName = "open"});
  ActAs somebody(User({.uid = 600, .gids = {60}}));  // makes no difference
  UserRecord user;
  ASSERT_EQ(apiCommonGetUserInfo(&client, &user), 0);
  EXPECT_EQ(user.uid, 1u);
  EXPECT_EQ(user.gids, Gids({1}));
  user.name = "no such user";  // but the full name is known
  EXPECT_EQ(apiCommonGetUserInfo(&client, &user), 0);
  EXPECT_EQ(user.uid, 1u);
  // Now the name isn't looked up at all and the process's user is taken, but a null name is still
  // refused below.
  user.impersonated = false;
  ASSERT_EQ(apiCommonGetUserInfo(&client, &user), 0);
  EXPECT_EQ(user.uid, getuid());
  // Filling in the record doesn't touch the thread's user.
  EXPECT_EQ(ThreadUser()->uid, 600u);
  user.name = nullptr;
  EXPECT_EQ(apiCommonGetUserInfo(&client, &user), EINVAL);
}

// Others mustn't get the rights of the client's own user instead.
TEST_F(IdentityTest, RightToActForOthersGoesWithTheTicket) {
  TicketAndKey ticket = Ticket(500, {50});
  ticket.set_canuserimpersonate(true);
  Install(ticket);
  VexClient client({.clusterName = "sealed"});
  ASSERT_EQ(client.UpdateCredentials(), 0);
  ticket.set_canuserimpersonate(false);
  Install(ticket);
  ASSERT_EQ(client.UpdateCredentials(), 0);

  const ActAs nobody(nullptr);
  UserRecord user;
  user.uid = 600;
  CredentialsMsg creds;
  // Setting the user succeeds even though the right is gone; the refusal comes when a request
  // needs credentials.
  EXPECT_EQ(apiCommonSetThreadUser(&client, &user), 0);
  EXPECT_EQ(client.AddCredentials(&creds), EACCES);
  EXPECT_EQ(apiCommonSetThreadUser(&client, nullptr), 0);
  EXPECT_EQ(client.AddCredentials(&creds), 0);

  // With ~0u for the uid, the name alone decides. A refusal is a null handle with the reason in
  // errno.
  EXPECT_FALSE(GetFSFromClient(&client, "daemon", ~0u));
  EXPECT_EQ(errno, EACCES);
  const std::unique_ptr<hdfs_internal> own(GetFSFromClient(&client, "user500", ~0u));
  EXPECT_TRUE(own);

  // This client never saw the ticket that had the right, yet it refuses too, so the memory of the
  // right isn't kept in a single client.
  VexClient later({.clusterName = "sealed"});
  ASSERT_EQ(later.UpdateCredentials(), 0);
  EXPECT_FALSE(GetFSFromClient(&later, "daemon", ~0u));
  EXPECT_EQ(errno, EACCES);
}

// A service acts for others on its default cluster only. On another one, which they reach by its
// name or a link, they mustn't get the service's rights.
TEST_F(IdentityTest, RightToActForOthersOnTheDefaultClusterOnly) {
  const std::string list = test::MakeTempDir() + "/clusters.conf";
  // The temporary stream closes at the end of the statement, so the list is complete before the
  // parser reads it.
  std::ofstream(list) << "sealed secure=true 127.0.0.1:7222\nfar secure=true 127.0.0.1:7223\n";
  FCClusterConfParser clusters(list.c_str(), false, nullptr);
  // Every client in the process uses this pointer. It has to be put back before the local parser
  // goes away, or later tests would follow a dangling pointer.
  FCClusterConfParser* const former = ccp.exchange(&clusters);
  TicketAndKey ticket = Ticket(500, {50});
  // Install would store it for "sealed". This ticket never has the right to act for others; only
  // the one for "sealed" gets it in the loop.
  ASSERT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(ServerKey, "far", ticket), 0);
  VexClient far({.clusterName = "far"});
  ASSERT_EQ(far.UpdateCredentials(), 0);

  UserRecord user;
  user.uid = 600;
  user.gids = {60};
  CredentialsMsg creds;
  const ActAs nobody(nullptr);
  // First the default cluster's ticket has the right, then it has lost it. Neither may change what
  // happens on "far": others are refused, and the service itself, with a null user, goes on.
  for (const bool mayStill : {true, false}) {
    SCOPED_TRACE(mayStill);
    ticket.set_canuserimpersonate(mayStill);
    Install(ticket);
    EXPECT_EQ(apiCommonSetThreadUser(&far, &user), 0);
    EXPECT_EQ(far.AddCredentials(&creds), EACCES);
    EXPECT_EQ(apiCommonSetThreadUser(&far, nullptr), 0);
    EXPECT_EQ(far.AddCredentials(&creds), 0);
    EXPECT_FALSE(GetFSFromClient(&far, "daemon", ~0u));
    EXPECT_EQ(errno, EACCES);
  }
  ccp = former;
}

// Requests never see a mixture of two tickets.
TEST_F(IdentityTest, RefreshDuringRequests) {
  // Round brackets matter: 100 groups that are all 1, and three that are all 2. Uid and groups
  // match in value and the lengths differ, so a mixture of two tickets shows.
  const Gids many[] = {Gids(100, 1), Gids(3, 2)};
  Install(Ticket(1, many[0]));
  VexClient client({.clusterName = "sealed"});
  ASSERT_EQ(client.UpdateCredentials(), 0);
  std::atomic<bool> stop = false;
  std::atomic<int> bad = 0, good = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      CredentialsMsg creds;
      while (!stop) {
        const int err = client.AddCredentials(&creds);
        // The uid is checked before it serves as an index; 0 would read in front of the array.
        const bool ok = !err && (creds.uid() == 1 || creds.uid() == 2) &&
                        GidsOf(creds) == many[creds.uid() - 1];
        ++(ok ? good : bad);
      }
    });
  }
  // Runs at least 2000 refreshes, and longer if the readers haven't had 1000 good results by then,
  // so that the two really overlap. Even rounds install uid 1, odd ones uid 2.
  for (int i = 0; i < 2000 || good < 1000; ++i) {
    Install(Ticket(1 + i % 2, many[i % 2]));
    EXPECT_EQ(client.UpdateCredentials(), 0);
  }
  // The threads use this function's locals and must have ended before it returns.
  stop = true;
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(bad, 0);
}

TEST_F(IdentityTest, AdministratorAllowsImpersonationByAFile) {
  if (getuid() != 0) GTEST_SKIP() << "the directory has to belong to root";
  const std::string proxy = test::MakeHome() + "/conf/proxy";
  std::filesystem::create_directory(proxy);
  // Set explicitly, since the umask also has a say in the mode of a new directory. Write access
  // for the group makes the directory count for nothing, as the end of this test shows.
  chmod(proxy.c_str(), 0755);

  {
    VexClient client({.clusterName = "open"});
    EXPECT_TRUE(client.UserValidForOperation(1, "daemon"));  // nobody wants a check
    EXPECT_FALSE(client.identity()->impersonationEnabled);
  }
  // Comes before the second client is made; the first one, without the variable, checks nobody.
  setenv("VEXA_IMPERSONATION_ENABLED", "1", 1);
  clk::TestTime time;
  VexClient client({.clusterName = "open"});
  EXPECT_FALSE(client.UserValidForOperation(1, "daemon"));
  // The process's own user needs no file.
  EXPECT_TRUE(client.UserValidForOperation(0, "root"));

  // The file's name is that of the user who may act for others, here the process's. It can be
  // empty.
  std::ofstream(proxy + "/root") << "";
  EXPECT_FALSE(client.UserValidForOperation(1, "daemon"));  // remembered
  // A refusal is remembered for a while, too; after 301 s the directory is looked at again.
  time.Advance(301'000);
  EXPECT_TRUE(client.UserValidForOperation(1, "daemon"));
  EXPECT_FALSE(client.UserValidForOperation(1, ""));

  UserRecord user;
  user.uid = 1;
  user.message = "proof";
  EXPECT_EQ(apiCommonSetThreadUser(&client, &user), 0);
  ASSERT_NE(ThreadUser(), nullptr);
  EXPECT_EQ(ThreadUser()->uid, 1u);
  EXPECT_EQ(ThreadUser()->encryptedImpersonationMsg, "proof");

  chmod(proxy.c_str(), 0775);
  // Without this, the earlier permission might still be remembered and hide the new mode.
  time.Advance(301'000);
  user.uid = 2;
  // The clock moves on after each round, so the second refusal comes from a fresh look and not
  // from memory. The last step also lets the repaired mode below be noticed.
  for (int i = 0; i < 2; ++i) {  // nor is the process's user taken instead
    EXPECT_EQ(apiCommonSetThreadUser(&client, &user), EACCES);
    // A refused change leaves the former user in force.
    EXPECT_EQ(ThreadUser()->uid, 1u);
    time.Advance(301'000);
  }
  chmod(proxy.c_str(), 0755);
  EXPECT_EQ(apiCommonSetThreadUser(&client, &user), 0);
  EXPECT_EQ(ThreadUser()->uid, 2u);
  EXPECT_EQ(apiCommonSetThreadUser(&client, nullptr), 0);
  EXPECT_EQ(ThreadUser(), nullptr);
  // The environment outlasts the test and would make clients of later ones check as well.
  unsetenv("VEXA_IMPERSONATION_ENABLED");
  unsetenv("VEXA_HOME");
}

}  // namespace
}  // namespace vexa::fs
