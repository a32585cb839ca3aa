// Walks through trees with links of all kinds, and the security policies that are set on the way.
#include "fs/client/fileclient/cc/java/readdiriter.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <set>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/java/tree_policies.h"
#include "fs/client/fileclient/cc/names/policies.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/policyserver.pb.h"
#include "tests/support/cluster.h"
#include "tests/support/manyfiles.h"

namespace vexa::fs {
namespace {

using Paths = std::multiset<std::string>;

// Runs the tree walk and the policy changes against two local clusters, which are started once for
// the suite, the first being introduced to the second. SetUp() makes a directory named after the
// running test, and At() puts it before paths on their way to a client, so tests share the
// clusters without meeting each other's files. Walk() and PoliciesOf() turn what comes back into
// short forms that can be compared with plain text. Faults injected into the first cluster are
// healed after each test, or they could reach the next one.
class ReaddirIterTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    other_ = new test::LocalCluster({"--name=other"});
    cluster_->Introduce(*other_);
    // Has to be set before the connections below, which give just a cluster's name.
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    client_ = connectCluster("local", {}, nullptr);
    otherClient_ = connectCluster("other", {}, nullptr);
    ASSERT_TRUE(client_ && otherClient_);
  }
  static void TearDownTestSuite() {
    // Both clients are released while the clusters they talk to still exist.
    ReleaseClient(client_, WhenUnused::kPurge);
    ReleaseClient(otherClient_, WhenUnused::kPurge);
    delete other_;
    delete cluster_;
  }
  // Paths in the tests begin below a directory of their own.
  void SetUp() override {
    base_ = std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    Mkdir("");
  }
  void TearDown() override { cluster_->Heal(); }

  std::string At(const std::string& path) const { return base_ + path; }
  // The default argument is evaluated at each call, so it is the client_ that SetUpTestSuite() has
  // connected by then. A failed ASSERT leaves just this helper, and the test itself goes on.
  void Mkdir(const std::string& path, VexClient* client = client_) {
    VexClntFileAttr attr;
    attr.mode = 0755;
    ASSERT_EQ(mkdirs(client, At(path), attr, nullptr), 0) << path;
  }
  void MakeFile(const std::string& path, VexClient* client = client_) {
    int err = 0;
    ASSERT_TRUE(create(client, At(path), {}, &err)) << path << ": " << err;
  }
  // The target is stored as given, without At(). Relative targets thus work as they are, while
  // absolute ones inside the test's directory need At() from the caller.
  void Link(const std::string& path, const std::string& target, VexClient* client = client_) {
    ASSERT_EQ(createSymlink(client, target, At(path), false), 0) << path;
  }

  // Adds to `visited` without clearing it, so callers clear it between walks. As a multiset it
  // keeps duplicates, and an entry that is visited twice spoils the comparison. Names must begin
  // with base_, which is cut off: "/LinksAreLeftAlone/d" becomes "/d".
  int Walk(const std::string& path, bool recursive, Paths* visited) {
    ReaddirIter iter(
        [&](const DirEntryCtx& entry) {
          visited->insert(entry.name.substr(base_.size()));
          return 0;
        },
        recursive);
    return iter.ForEachDirEntry(client_, At(path));
  }
  // Gives "-" for a file without policies and the error's text for other failures, so that a
  // failure shows up in the compared string.
  std::string PoliciesOf(const std::string& path, VexClient* client = client_) {
    Fid fid;
    std::string names;
    EXPECT_EQ(lookupattr(client, At(path), nullptr, &fid), 0) << path;
    const int err = GetSecurityPolicyNames(*client, fid, &names);
    return err == ENODATA ? "-" : err ? strerror(err) : names;
  }

  std::string base_;
  static inline test::LocalCluster *cluster_, *other_;
  static inline VexClient *client_, *otherClient_;
};

// The links lead to the parent, to the top, to nothing, and to a directory beside the tree. A walk
// that followed them would go in circles, fail, or report /outside/x/g.
TEST_F(ReaddirIterTest, LinksAreLeftAlone) {
  for (const char* dir : {"/d", "/d/e", "/outside/x"}) Mkdir(dir);
  for (const char* file : {"/d/e/f", "/outside/x/g"}) MakeFile(file);
  Link("/d/e/up", "..");
  Link("/d/e/top", At("/d"));
  Link("/d/a dead one", "/nowhere");
  Link("/d/away", "../outside");
  Paths visited;
  EXPECT_EQ(Walk("/d", true, &visited), 0);
  EXPECT_EQ(visited, (Paths{"/d", "/d/e", "/d/e/f"}));
  // The server may leave their attributes out.
  ReaddirResponse list;
  // A made-up listing with one entry that has a name and a cookie but no attributes. The walk has
  // to find out in another way that "away" is a link, and still visit nothing but /d.
  list.set_eod(true);
  list.add_ent()->set_name("away");
  list.mutable_ent(0)->set_cookie(1);
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = ReaddirProc,
                    .status = 0,
                    .body = list.SerializeAsString()});
  visited.clear();
  EXPECT_EQ(Walk("/d", true, &visited), 0);
  EXPECT_EQ(visited, Paths{"/d"});
  visited.clear();
  // A link that is the start of the walk is followed, and the paths below it keep the link's name
  // instead of /outside.
  EXPECT_EQ(Walk("/d/away", true, &visited), 0) << "unless they are named";
  EXPECT_EQ(visited, (Paths{"/d/away", "/d/away/x", "/d/away/x/g"}));
  visited.clear();
  EXPECT_EQ(Walk("/d", false, &visited), 0);
  EXPECT_EQ(visited, Paths{"/d"});
  visited.clear();
  EXPECT_EQ(Walk("/d/e/f", true, &visited), 0) << "a file by itself";
  EXPECT_EQ(visited, Paths{"/d/e/f"});
  EXPECT_EQ(Walk("/none", true, &visited), ENOENT);
  // A start path of more than 4096 characters is refused with EINVAL, whereas one that grows too
  // long during a walk gives ENAMETOOLONG, as LargeAndDeepTrees shows.
  EXPECT_EQ(Walk(std::string(4096, 'x'), true, &visited), EINVAL);
}

TEST_F(ReaddirIterTest, IntoAnotherCluster) {
  // In this cluster, the same paths lead to something else.
  Mkdir("/there/x", otherClient_);
  MakeFile("/there/x/f", otherClient_);
  Mkdir("/d");
  // The target is "/vexa/other/IntoAnotherCluster/there". The callback records the cluster of the
  // client that comes with each entry, which must be the other one even for the link itself.
  Link("/d/link", "/vexa/other" + At("/there"));
  std::set<std::pair<std::string, std::string>> visited;
  ReaddirIter iter(
      [&](const DirEntryCtx& entry) {
        visited.emplace(entry.name.substr(base_.size()), entry.vexClnt.clusterName());
        return 0;
      },
      true);
  EXPECT_EQ(iter.ForEachDirEntry(client_, At("/d/link")), 0);
  const std::set<std::pair<std::string, std::string>> all = {
      {"/d/link", "other"}, {"/d/link/x", "other"}, {"/d/link/x/f", "other"}};
  EXPECT_EQ(visited, all);
}

// More than one page, and deeper than paths can be long.
TEST_F(ReaddirIterTest, LargeAndDeepTrees) {
  Fid dir;
  ASSERT_EQ(lookupattr(client_, At(""), nullptr, &dir), 0);
  ASSERT_EQ(test::MakeFiles(*client_, dir, 12000), 12000);
  Paths visited;
  EXPECT_EQ(Walk("", true, &visited), 0);
  // The 12000 files and the directory itself; the files are numbered from 0.
  EXPECT_EQ(visited.size(), 12001u);
  EXPECT_EQ(visited.count("/entry11999"), 1u);

  std::string deep = "/deep";
  // 18 names of 201 characters with their slashes, and "/deep", make 3623. With the test's
  // directory it's 3641, still less than 4096.
  for (int i = 0; i < 18; ++i) deep += '/' + std::string(200, 'n');
  Mkdir(deep);
  visited.clear();
  EXPECT_EQ(Walk("/deep", true, &visited), 0);
  EXPECT_EQ(visited.count(deep), 1u);
  // Moved down, its paths get too long in the end.
  const std::string top = '/' + std::string(250, 'l') + '/' + std::string(250, 'l');
  Mkdir(top);
  // Both paths given here are short, so the rename works, but `top` adds 502 characters to the
  // deepest path: 3641 + 502 = 4143.
  ASSERT_EQ(rename(client_, At("/deep"), At(top + "/deep")), 0);
  MakeFile(top + "/zz");
  visited.clear();
  EXPECT_EQ(Walk(top, true, &visited), ENAMETOOLONG);
  // The error doesn't end the walk: the file beside the deep tree is visited too.
  EXPECT_EQ(visited.count(top + "/zz"), 1u);
}

// The walk makes four calls, for the directory and its three files. An error from the callback is
// kept and returned at the end, but only setShouldAbort(true) stops the walk, here after the
// second call.
TEST_F(ReaddirIterTest, FirstErrorAndAbort) {
  for (const char* file : {"/a", "/b", "/c"}) MakeFile(file);
  for (const bool abort : {false, true}) {
    int calls = 0;
    ReaddirIter iter(
        [&](const DirEntryCtx& entry) {
          if (++calls != 2) return 0;
          entry.iter.setShouldAbort(abort);
          return EPERM;
        },
        true);
    EXPECT_EQ(iter.ForEachDirEntry(client_, At("")), EPERM);
    EXPECT_EQ(calls, abort ? 2 : 4);
  }
}

// ---- Policies. The cluster has public (1), internal (2), secret (3), and retired (4), which no
// file can get.

TEST_F(ReaddirIterTest, PoliciesOfATree) {
  Mkdir("/d/e");
  for (const char* file : {"/d/a", "/d/e/f", "/d/z"}) MakeFile(file);
  Fid a;
  ASSERT_EQ(lookupattr(client_, At("/d/a"), nullptr, &a), 0);
  ASSERT_EQ(SetSecurityPolicy(*client_, a, "secret,public"), 0);
  VexClntFileAttr attr;
  // The composite id is needed to replace what the client remembers for it with {3, 1}, the order
  // of "secret,public". The steps below then show that ids needn't be sorted.
  ASSERT_EQ(lookupattr(client_, At("/d/a"), &attr, nullptr), 0);
  // A server may keep them in the order of the names.
  client_->policies().compositeToIds.Insert(attr.compositePolicyId, {3, 1});

  const auto all = [&] {
    return PoliciesOf("/d") + ' ' + PoliciesOf("/d/a") + ' ' + PoliciesOf("/d/e/f") + ' ' +
           PoliciesOf("/d/z");
  };
  // Each step starts from what the one before has left. A duplicate id (3, 3) or a policy that
  // can't be given (4) refuses the whole change, so public isn't added along with 4. Adding {3, 2}
  // to a file with public gives all three in the order of their ids, and setting an empty list
  // removes everything.
  const struct {
    PolicyChange change;
    PolicyIds ids;
    int expected;
    const char* policies;
  } steps[] = {
      {PolicyChange::kAdd, {3, 3}, EINVAL, "- secret,public - -"},
      {PolicyChange::kRemove, {3}, 0, "- public - -"},
      {PolicyChange::kAdd,
       {3, 2},
       0,
       "internal,secret public,internal,secret "
       "internal,secret internal,secret"},
      {PolicyChange::kAdd,
       {1, 4},
       EPERM,
       "internal,secret public,internal,secret "
       "internal,secret internal,secret"},
      {PolicyChange::kRemove, {2, 3}, 0, "- public - -"},
      {PolicyChange::kSet, {2}, 0, "internal internal internal internal"},
      {PolicyChange::kSet, {}, 0, "- - - -"},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.policies);
    EXPECT_EQ(ChangePolicies(client_, At("/d"), step.change, step.ids, true), step.expected);
    EXPECT_EQ(all(), step.policies);
  }

  // One file refuses the policy, but all others get it.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = SetattrSUProc, .skip = 3, .status = EACCES});
  // Three requests pass and the next is refused, which by the expected result is the one for /d/a.
  EXPECT_EQ(ChangePolicies(client_, At("/d"), PolicyChange::kAdd, {1}, true), EACCES);
  EXPECT_EQ(all(), "public - public public");
  // Policies that a file has already aren't sent again.
  cluster_->Log();
  // /d/z has just public, so adding 1, setting {1} and removing 2 would all leave it as it is.
  EXPECT_EQ(ChangePolicies(client_, At("/d/z"), PolicyChange::kAdd, {1}, true), 0);
  EXPECT_EQ(ChangePolicies(client_, At("/d/z"), PolicyChange::kSet, {1}, true), 0);
  EXPECT_EQ(ChangePolicies(client_, At("/d/z"), PolicyChange::kRemove, {2}, true), 0);
  EXPECT_TRUE(cluster_->Requests(FileServerProgramId, SetattrSUProc).empty());

  testing::internal::CaptureStdout();
  EXPECT_EQ(ChangePolicies(client_, At("/d/z"), PolicyChange::kAdd, {2}, false), 0);
  EXPECT_EQ(PrintPolicies(client_, At("/d/e"), false), 0);
  EXPECT_EQ(PrintPolicies(client_, At("/d/a"), true), 0);
  EXPECT_EQ(PrintPolicies(client_, At("/d/z"), false), 0);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            At("/d/e") + " public\n" + At("/d/a") + '\n' + At("/d/z") + " public,internal\n");
}

// Another client has changed what this one remembers.
TEST_F(ReaddirIterTest, PoliciesOfWhatIsThereNow) {
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  MakeFile("/f");
  // Lets client_ remember which file /f is, before the other client moves that file away and puts
  // a new one in its place.
  ASSERT_EQ(lookupattr(client_, At("/f"), nullptr, nullptr), 0);
  ASSERT_EQ(rename(other, At("/f"), At("/old")), 0);
  MakeFile("/f", other);
  EXPECT_EQ(ChangePolicies(client_, At("/f"), PolicyChange::kAdd, {1}, false), 0);
  EXPECT_EQ(PoliciesOf("/f", other), "public");
  // A change made by the remembered id would have landed here.
  EXPECT_EQ(PoliciesOf("/old", other), "-");

  const auto open = fs::open(client_, INPUT_STREAM, At("/f"), nullptr);
  ASSERT_TRUE(open);
  EXPECT_EQ(ChangePolicies(other, At("/f"), PolicyChange::kAdd, {2}, false), 0);
  // The new list must be built from public and internal as they are on the server. Built from what
  // client_ knew, it would drop internal.
  EXPECT_EQ(ChangePolicies(client_, At("/f"), PolicyChange::kAdd, {3}, false), 0);
  EXPECT_EQ(PoliciesOf("/f", other), "public,internal,secret");
  EXPECT_EQ(open->closeFile(false), 0);
  ReleaseClient(other, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
