// Users and groups from a database and a cluster of the test's own.
#include "fs/client/fileclient/cc/users/id_names.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <pwd.h>

#include <cstring>
#include <map>

#include "baseutils/src/cc/unix_users.h"
#include "fs/client/fileclient/cc/servers/cluster_users.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/ace/aceutils.h"
#include "fs/common/clock.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace {

// Replaces the C library's user and group lookups with two maps in memory and installs a pretend
// cluster behind them, so that tests can tell which source gave a name. Code under test reaches
// the maps through the extern "C" functions and both Answer overloads, and the cluster through
// AskZuve, which counts its calls in clusterAsked. The fixture empties the remembered names and
// that counter before each test. The map of users is shared and can change, so a test that alters
// it has to put it back if later ones need the old names.
std::map<uint32_t, std::string> machineUsers = {{7, "ann"}};
// Needs more than the first buffer.
const std::string kLongName(3000, 'x');
const std::map<uint32_t, std::string> machineGroups = {{70, "staff"}, {71, kLongName}};

// A non-null name selects the entry and id is then ignored; otherwise id selects it. No match
// returns 0 with *found null, the way in which these functions tell an absent user from a failed
// lookup.
int Answer(const char* name, uint32_t id, char* buffer, size_t size, passwd* entry,
           passwd** found) {
  *found = nullptr;
  for (const auto& [uid, user] : machineUsers) {
    if (name ? user != name : uid != id) continue;
    // The size leaves out the terminating zero, so an equal size is too small as well: "ann" needs
    // 4 bytes. ERANGE tells the caller to come back with a larger buffer.
    if (user.size() >= size) return ERANGE;
    *entry = {};
    // The entry points into the caller's buffer, not into the map, so it stays intact when a test
    // changes the map.
    entry->pw_name = strcpy(buffer, user.c_str());
    entry->pw_uid = uid;
    entry->pw_gid = 70;
    *found = entry;
  }
  return 0;
}

int Answer(const char* name, uint32_t id, char* buffer, size_t size, group* entry, group** found) {
  // Static because the entry still points here after the return. The list has no members but needs
  // its null at the end.
  static char* noMembers[] = {nullptr};
  *found = nullptr;
  for (const auto& [gid, text] : machineGroups) {
    if (name ? text != name : gid != id) continue;
    // For kLongName this refuses buffers of up to 3000 bytes; 3001 are enough.
    if (text.size() >= size) return ERANGE;
    *entry = {};
    entry->gr_name = strcpy(buffer, text.c_str());
    entry->gr_gid = gid;
    entry->gr_mem = noMembers;
    *found = entry;
  }
  return 0;
}

}  // namespace

// These stand in for the C library's.
extern "C" {
// The definitions in the program take precedence over those of the shared library. The 0 passed as
// id has no effect here because the name is set.
int getpwnam_r(const char* name, passwd* entry, char* buffer, size_t size, passwd** found) {
  return Answer(name, 0, buffer, size, entry, found);
}
int getpwuid_r(uid_t uid, passwd* entry, char* buffer, size_t size, passwd** found) {
  return Answer(nullptr, uid, buffer, size, entry, found);
}
int getgrnam_r(const char* name, group* entry, char* buffer, size_t size, group** found) {
  return Answer(name, 0, buffer, size, entry, found);
}
int getgrgid_r(gid_t gid, group* entry, char* buffer, size_t size, group** found) {
  return Answer(nullptr, gid, buffer, size, entry, found);
}
// Gives everyone 40 groups with the primary one in the middle, at index 20, so that a test can
// notice whether the caller moves it to the front. The count needed is reported even on failure,
// which lets the caller enlarge its array and repeat the call.
int getgrouplist(const char* user, gid_t primary, gid_t* groups, int* count) {
  const int room = *count;
  *count = 40;
  // Room for 10 gets 1000 to 1009 and then -1; nothing is written past the caller's array.
  for (int i = 0; i < room && i < 40; ++i) groups[i] = i == 20 ? primary : 1000 + i;
  return room < 40 ? -1 : 40;
}
}

namespace vexa::fs {
namespace {

int clusterAsked = 0;

// Knows eve (8, group 80), the group of guests (80), and of the user half only the groups. Refusals
// name root.
int AskZuve(const ZuveRequest& request) {
  ++clusterAsked;
  EXPECT_TRUE(MachineUsersOnly::Holds());  // the request may look up names itself
  // Stays ENOENT unless a branch below knows the name or number. Since refusals carry id 0, a
  // caller that overlooked the status would hand out root's.
  int status = ENOENT;
  if (request.procId == zuve::ResolveKeyCloakUserProc) {
    const auto& asked = static_cast<const zuve::ResolveKeyCloakUserRequest&>(*request.request);
    auto& reply = static_cast<zuve::ResolveKeyCloakUserResponse&>(*request.reply);
    if (asked.username() == "eve" || asked.uid() == 8) {
      reply.mutable_creds()->set_uid(8);
      reply.mutable_creds()->set_username("eve");
      reply.mutable_creds()->add_gids(80);
      status = 0;
    } else if (asked.username() == "half") {
      // Neither uid nor user name is set, so only the group can be used.
      reply.mutable_creds()->add_gids(81);
      status = 0;
    } else {
      reply.mutable_creds()->set_uid(0);
      reply.mutable_creds()->set_username("root");
      reply.mutable_creds()->add_gids(0);
    }
    reply.set_status(status);
  } else {
    EXPECT_EQ(request.procId, zuve::ResolveGroupProc);
    const auto& asked = static_cast<const zuve::ResolveGroupRequest&>(*request.request);
    auto& reply = static_cast<zuve::ResolveGroupResponse&>(*request.reply);
    if (asked.groupname() == "guests" || asked.gid() == 80) {
      reply.set_groupname("guests");
      reply.set_gid(80);
      status = 0;
    } else {
      reply.set_groupname("root");
      reply.set_gid(0);
    }
    reply.set_status(status);
  }
  // That there is no such user is an answer, not a reason to ask again.
  EXPECT_EQ(request.status(*request.reply), 0);
  // The call itself went well; a refusal travels in the reply's status.
  return 0;
}

class IdNamesTest : public testing::Test {
 protected:
  IdNamesTest() {
    apiCommonClearIdTables();
    AskClusterForUsers(&AskZuve);
    clusterAsked = 0;
  }
  // Built before the constructor's body runs, so the age of remembered names depends on Advance
  // alone.
  clk::TestTime time_;
};

TEST_F(IdNamesTest, MachineFirstThenCluster) {
  uint32_t uid = 0, gid = 0;
  EXPECT_EQ(getUserIdInternal("ann", &uid, &gid), 0);
  EXPECT_EQ(std::pair(uid, gid), std::pair(7u, 70u));
  EXPECT_EQ(GetGid(kLongName.c_str(), &gid), 0);
  EXPECT_EQ(gid, 71u);
  EXPECT_EQ(apiCommonGetGroupName(71), kLongName);
  EXPECT_EQ(clusterAsked, 0);

  EXPECT_EQ(getUserIdInternal("eve", &uid, &gid), 0);
  EXPECT_EQ(std::pair(uid, gid), std::pair(8u, 80u));
  EXPECT_EQ(GetGid("guests", &gid), 0);
  EXPECT_EQ(gid, 80u);
  EXPECT_EQ(apiCommonGetUserName(8), "eve");
  EXPECT_EQ(apiCommonGetGroupName(80), "guests");

  // The cluster's ENOENT reaches callers as EINVAL.
  EXPECT_EQ(GetUid("nobody", &uid), EINVAL);
  EXPECT_EQ(GetGid("nobody", &gid), EINVAL);
  // A null uid means that only the group is wanted, so the incomplete answer will do. GetUid below
  // needs the missing half, fails and leaves the 8 from eve in place.
  EXPECT_EQ(getUserIdInternal("half", nullptr, &gid), 0);
  EXPECT_EQ(gid, 81u);
  EXPECT_EQ(GetUid("half", &uid), EINVAL);
  EXPECT_EQ(uid, 8u);
}

// An expression shows a name only if that can be set again.
TEST_F(IdNamesTest, NamesInExpressions) {
  const auto users = machineUsers;
  // These would be read as a number, as operators or brackets, or lose their blanks. The number 8
  // is shown instead.
  for (const char* name : {"12345", "R&D", "x|y", "(x)", "!x", " x", "x ", ""}) {
    machineUsers[8] = name;
    std::string text;
    EXPECT_EQ(AceUtils::ToInfix("u:7 u:8 | g:70 &", &text), 0);
    EXPECT_EQ(text, "((u:ann | u:8) & g:staff)") << name;
  }
  machineUsers = users;
}

TEST_F(IdNamesTest, PrimaryGroupFirst) {
  UnixUser user;
  std::vector<uint32_t> gids;
  ASSERT_EQ(FindUnixUser(7, &user), 0);
  ASSERT_EQ(GetUnixGroups(user, &gids), 0);
  ASSERT_EQ(gids.size(), 40u);
  EXPECT_EQ(gids[0], 70u);
  // 1000 was at index 0 and has changed places with the primary group; the others needn't move.
  EXPECT_EQ(gids[20], 1000u);
}

// A number given while the cluster could not be asked doesn't hide the name afterwards.
TEST_F(IdNamesTest, WithoutClusterTheNumber) {
  {
    // Ends with the block, after which the cluster may be asked again.
    MachineUsersOnly guard;
    EXPECT_EQ(apiCommonGetUserName(8), "8");
    EXPECT_EQ(clusterAsked, 0);
  }
  EXPECT_EQ(apiCommonGetUserName(8), "eve");
}

TEST_F(IdNamesTest, RemembersForHalfAMinute) {
  EXPECT_EQ(apiCommonGetUserName(9), "9");
  EXPECT_EQ(apiCommonGetUserName(9), "9");
  // That nobody has the number 9 is remembered too, so the second call asks no one.
  EXPECT_EQ(clusterAsked, 1);
  EXPECT_EQ(apiCommonGetUserName(7), "ann");
  machineUsers[7] = "bob";
  time_.Advance(20'000);
  EXPECT_EQ(apiCommonGetUserName(7), "ann");
  // 30'000 ms since the name was looked up, which is enough for it to be read anew.
  time_.Advance(10'000);
  EXPECT_EQ(apiCommonGetUserName(7), "bob");

  // Of two names that tickets give, the newer one counts.
  apiCommonSetIdName(7, "carl");
  apiCommonSetIdName(7, "carla");
  EXPECT_EQ(apiCommonGetUserName(7), "carla");
  apiCommonClearIdTables();
  EXPECT_EQ(apiCommonGetUserName(7), "bob");
}

}  // namespace
}  // namespace vexa::fs
