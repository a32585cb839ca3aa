// Access control expressions through the C file API, compared with what the cluster then has.
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <map>
#include <set>
#include <string>
#include <thread>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/xattr_aces.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

using Expressions = std::map<int, std::string>;  // by kind of access

// Expressions as a test gives them, null where none is given. Designated initializers must follow
// this order of fields.
struct Aces {
  const char* readAce = nullptr;
  const char* writeAce = nullptr;
  const char* executeAce = nullptr;
  const char* addChildAce = nullptr;
  const char* deleteChildAce = nullptr;
  const char* lookupAce = nullptr;
  const char* readDirAce = nullptr;
};

// The clusters and the connection serve all the tests of the suite, and files stay from one test
// to the next, so each test works under paths of its own.
class AcesTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    other_ = new test::LocalCluster({"--name=other"});
    cluster_->Introduce(*other_);
    // The 1 replaces a value that the environment may already have. This has to come before
    // hdfsConnect, which is given no more than the name "default".
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    fs_ = hdfsConnect("default", 0);
    ASSERT_NE(fs_, nullptr);
  }
  static void TearDownTestSuite() {
    // The connection goes first, while the servers it talks to still run.
    hdfsDisconnect(fs_);
    delete other_;
    delete cluster_;
  }
  // Faults left over must not reach the next test. VolumesInATree, for one, injects a last time
  // after its final check.
  void TearDown() override { cluster_->Heal(); }

  // Opening for writing and closing at once leaves an empty file. A failed ASSERT leaves only this
  // helper, and the test that called it goes on.
  void Make(const std::string& path) {
    const hdfsFile file = hdfsOpenFile(fs_, path.c_str(), O_WRONLY, 0, 0, 0);
    ASSERT_TRUE(file && hdfsCloseFile(fs_, file) == 0) << path;
  }
  // The new link is addressed by the Fid of its directory plus a name, so the directory is looked
  // up first. The target is stored as text: it may be relative, and nothing needs to exist there.
  void Link(const std::string& directory, const char* name, const std::string& target) {
    Fid fid;
    ASSERT_EQ(lookupattr(fs_->clnt, directory, nullptr, &fid), 0);
    ASSERT_EQ(createSymlink(*fs_->clnt, fid, target, name, nullptr), 0);
  }
  // Returns the error code itself, and not -1 as hdfsDeleteAces does. With isSet the given
  // expressions replace all that are stored; without it they are merged into them.
  int Set(const std::string& path, const Aces& a, bool isSet = true, bool recursive = false) {
    const auto text = [](const char* given) { return const_cast<char*>(given); };
    // Filled by position. All seven are of type char*, so the compiler wouldn't notice two that
    // are swapped.
    hdfsFileAces aces = {text(a.readAce),     text(a.writeAce),       text(a.executeAce),
                         text(a.addChildAce), text(a.deleteChildAce), text(a.lookupAce),
                         text(a.readDirAce)};
    return hdfsSetAces(fs_, path.c_str(), &aces, isSet, recursive);
  }
  // The stored expressions; their order is checked, too. {{-1, ""}} without the attribute.
  Expressions Stored(const std::string& path) {
    char value[1000];
    const int size = hdfsGetXattr(fs_, path.c_str(), "ace", value, sizeof value);
    // Any failure but a missing attribute becomes its message under the key -1. It then equals
    // neither kNone nor real expressions, and the failed comparison prints the reason.
    if (size < 0) return {{-1, errno == ENODATA ? "" : strerror(errno)}};
    FileACEs aces;
    EXPECT_TRUE(aces.ParseFromArray(value, size));
    Expressions found;
    for (const FileACE& ace : aces.aces()) {
      // The map would sort the entries and hide their stored order, so it is checked while
      // reading. The strict < also catches a kind of access that is stored twice.
      EXPECT_TRUE(found.empty() || found.rbegin()->first < ace.accesstype());
      found[ace.accesstype()] = ace.boolexp();
    }
    return found;
  }
  // Differs from an empty map, which stands for an attribute that exists but holds no expressions.
  static inline const Expressions kNone = {{-1, ""}};

  // Static because gtest makes a new AcesTest object for each test, while SetUpTestSuite runs once
  // and without an object.
  static test::LocalCluster* cluster_;
  static test::LocalCluster* other_;
  static hdfsFS fs_;
};
test::LocalCluster* AcesTest::cluster_ = nullptr;
test::LocalCluster* AcesTest::other_ = nullptr;
hdfsFS AcesTest::fs_ = nullptr;

TEST_F(AcesTest, StoredAndReadBack) {
  Make("/one");
  Aces aces = {.readAce = "u:root | g:0 & !r:guest",
               .writeAce = "u:7",
               .executeAce = "m:1d",
               .addChildAce = "a:60s",
               .deleteChildAce = "s:2k",
               .lookupAce = "p",
               .readDirAce = "r:auditor"};
  EXPECT_EQ(Set("/one", aces), EINVAL) << "& and | don't mix";
  EXPECT_EQ(errno, EINVAL);
  EXPECT_EQ(Stored("/one"), kNone);
  // Brackets settle the order that was ambiguous above.
  aces.readAce = "u:root | (g:0 & !r:guest)";
  ASSERT_EQ(Set("/one", aces), 0);
  // Operators are stored after their operands: g:0 and !r:guest become "g:0 r:guest ! &", and the
  // | that joins them to the user comes last. The user root turns into 0, while roles keep their
  // names. Units are resolved: 1d is 86400 seconds, 2k is 2048 bytes. "p" alone has no leading
  // space.
  EXPECT_EQ(Stored("/one"), (Expressions{{AceRead, " u:0 g:0 r:guest ! & |"},
                                         {AceWrite, " u:7"},
                                         {AceExecute, " m:86400"},
                                         {AceReadDir, " r:auditor"},
                                         {AceAddChild, " a:60"},
                                         {AceDeleteChild, " s:2048"},
                                         {AceLookupDir, "p"}}));

  // Merging replaces what is given and keeps the rest. Setting nothing takes all away.
  ASSERT_EQ(Set("/one", {.writeAce = "u:8", .lookupAce = "u:9"}, false), 0);
  EXPECT_EQ(Stored("/one")[AceWrite], " u:8");
  EXPECT_EQ(Stored("/one")[AceLookupDir], " u:9");
  EXPECT_EQ(Stored("/one")[AceExecute], " m:86400");
  // Two of the seven were replaced and none was added or lost.
  EXPECT_EQ(Stored("/one").size(), 7u);
  ASSERT_EQ(Set("/one", {.readAce = "u:12345", .readDirAce = "p"}), 0);
  EXPECT_EQ(Stored("/one").size(), 2u);

  char buffer[100];
  hdfsFileAces found = {};
  // One byte too few: the call fails and leaves found as it was. 28 bytes are demanded although
  // the two strings, with their terminators, fill only 8 and 2.
  EXPECT_EQ(hdfsGetAces(fs_, "/one", buffer, 27, &found), ERANGE);
  EXPECT_EQ(found.readAce, nullptr);
  ASSERT_EQ(hdfsGetAces(fs_, "/one", buffer, 28, &found), 0);
  EXPECT_STREQ(found.readAce, "u:12345");
  // The results point into the caller's buffer, so they are valid only as long as it is.
  EXPECT_EQ(found.readDirAce, buffer + 12);
  EXPECT_STREQ(found.readDirAce, "p");
  EXPECT_EQ(found.writeAce, nullptr);

  ASSERT_EQ(Set("/one", {}), 0);
  // The attribute is still there, only empty. It takes hdfsDeleteAces to remove it.
  EXPECT_EQ(Stored("/one"), Expressions());
  EXPECT_EQ(hdfsDeleteAces(fs_, "/one"), 0);
  EXPECT_EQ(Stored("/one"), kNone);
  // Reading a file without the attribute is no error, but deleting what isn't there is one,
  // reported as -1 with errno.
  EXPECT_EQ(hdfsGetAces(fs_, "/one", buffer, 1, &found), 0);
  EXPECT_EQ(hdfsDeleteAces(fs_, "/one"), -1);
  EXPECT_EQ(errno, ENODATA);
}

TEST_F(AcesTest, TreeWithLinks) {
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/tree/sub/deep"), 0);
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/beside"), 0);
  for (const char* path : {"/tree/sub/file", "/tree/sub/deep/file", "/beside/file", "/file"}) {
    Make(path);
  }
  // Traps for a recursive walk that follows links: "up" leads back into the tree, "beside" out of
  // it, and "dead" nowhere.
  Link("/tree/sub", "up", "..");
  Link("/tree/sub", "beside", "../../beside/file");
  Link("/tree/sub/deep", "dead", "/nowhere");
  Link("/", "toTree", "tree/sub/../../tree");
  // These can't have expressions.
  cluster_->Order("stream messages 1");
  ASSERT_EQ(hdfsRename(fs_, "/messages", "/tree/messages"), 0);
  CreateOp pipe;
  ASSERT_EQ(lookupattr(fs_->clnt, "/tree", nullptr, &pipe.parent), 0);
  pipe.name = "pipe";
  pipe.isDevice = true;
  pipe.attr.filesubType = FSTDevPipe;
  ASSERT_EQ(pipe.Wait(*fs_->clnt), 0);
  // Named directly, they are refused. Inside a tree they are passed over, as the next call shows
  // by returning 0 with both of them in /tree.
  for (const char* path : {"/tree/messages", "/tree/pipe"}) {
    EXPECT_EQ(Set(path, {.readAce = "u:5"}, true, true), EINVAL) << path;
  }
  ASSERT_EQ(Set("/toTree", {.readAce = "u:5"}, true, true), 0);
  const Expressions expected = {{AceRead, " u:5"}};
  for (const char* path :
       {"/tree", "/tree/sub", "/tree/sub/file", "/tree/sub/deep", "/tree/sub/deep/file"}) {
    EXPECT_EQ(Stored(path), expected) << path;
  }
  // /toTree and /tree/sub/up lead to /tree, which has its expression by now. That nothing is found
  // shows that hdfsGetXattr reads the link itself when it is the last part of a path.
  for (const char* path : {"/", "/file", "/beside/file", "/toTree", "/tree/sub/up"}) {
    EXPECT_EQ(Stored(path), kNone) << path;
  }

  // A link that is named is followed. What it leads to keeps its other expressions.
  ASSERT_EQ(Set("/tree/sub/beside", {.readAce = "u:5"}), 0);
  ASSERT_EQ(Set("/tree/sub/beside", {.writeAce = "u:6"}, false), 0);
  EXPECT_EQ(Stored("/beside/file"), (Expressions{{AceRead, " u:5"}, {AceWrite, " u:6"}}));
  EXPECT_EQ(hdfsDeleteAces(fs_, "/tree/sub/beside"), 0);
  EXPECT_EQ(Stored("/beside/file"), kNone);

  // Relative paths begin at the working directory.
  ASSERT_EQ(hdfsSetWorkingDirectory(fs_, "/beside"), 0);
  // There is a /file as well, so a path wrongly resolved from the root would show in the last
  // check. The working directory stays set on the shared fs_.
  ASSERT_EQ(Set("file", {.readAce = "u:1"}), 0);
  EXPECT_EQ(Stored("/beside/file"), (Expressions{{AceRead, " u:1"}}));
  EXPECT_EQ(Stored("/file"), kNone);
}

// A volume belongs to the tree where it is mounted, and not where others have linked it.
TEST_F(AcesTest, VolumesInATree) {
  VexClient& client = *fs_->clnt;
  // Uses EXPECT because ASSERT can't be used in a function that returns a value. After a failed
  // lookup the caller gets a default Fid.
  const auto at = [&](const char* path) {
    Fid fid;
    EXPECT_EQ(lookupattr(&client, path, nullptr, &fid), 0) << path;
    return fid;
  };
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/home/alice/dir"), 0);
  const Fid home = at("/home"), alice = at("/home/alice"), dir = at("/home/alice/dir");
  cluster_->Order("volume hers 1");
  cluster_->Order("volume payroll 1");
  ASSERT_EQ(MountVolume(client, {.parent = home, .name = "hers", .volName = "hers"}), 0);
  ASSERT_EQ(MountVolume(client, {.parent = home, .name = "payroll", .volName = "payroll"}), 0);
  // The volume's root may go on naming the old place as its parent.
  ASSERT_EQ(hdfsRename(fs_, "/home/hers", "/home/alice/dir/hers"), 0);
  // Three links for the walk to see through: "link" to a volume mounted outside of alice's tree,
  // "again" to one that the tree already holds, and "dead" to a volume that was never created.
  ASSERT_EQ(createVolLink(client, "payroll", alice, "link", true, false), 0);
  ASSERT_EQ(createVolLink(client, "hers", alice, "again", true, false), 0);
  ASSERT_EQ(createVolLink(client, "gone", alice, "dead", true, false), 0);
  {
    // With staysInVolume the lookup stops at the mount point and returns EXDEV, yet fills in its
    // Fid. That Fid then gets a second name in alice's directory, so the tree holds an entry for
    // payroll's mount although the volume is mounted in /home.
    WalkResult mount;
    const LookupOptions options = {.startFid = &home, .skipCache = true, .staysInVolume = true};
    ASSERT_EQ(LookupFid(client, "payroll", options, &mount), EXDEV);
    // Qualified, since the fixture's own Link would hide it.
    ASSERT_EQ(fs::Link(client, mount.fid, alice, "same"), 0);
  }
  for (const char* path : {"/home/alice/dir/hers/file", "/home/payroll/file"}) Make(path);

  // The ZUVE names the mount, or its directory.
  zuve::VolumePropertiesLookupResponse directory;
  dir.CopyTo(directory.mutable_volproperties()->mutable_mountdirfid());
  for (const char* reader : {"u:5", "u:6"}) {
    const Expressions expected = {{AceRead, std::string(" ") + reader}};
    cluster_->Log();
    ASSERT_EQ(Set("/home/alice", {.readAce = reader}, true, true), 0);
    // The four are /home/alice, its dir, the root of hers and the file in it. Following "again"
    // would add to them.
    EXPECT_EQ(cluster_->Requests(FileServerProgramId, SetXAttrProc).size(), 4u) << "each file once";
    EXPECT_EQ(Stored("/home/alice/dir/hers/file"), expected);
    EXPECT_EQ(Stored("/home/alice/dir/hers"), expected);
    EXPECT_EQ(Stored("/home/payroll/file"), kNone);
    EXPECT_EQ(Stored("/home/payroll"), kNone);
    // Takes effect in the second round, whose answers then name dir as the place of the mount. The
    // new reader proves that the expressions found there aren't left from the first round.
    cluster_->Inject({.program = ZuveProgramId,
                      .procedure = zuve::VolumePropertiesLookupProc,
                      .merge = directory.SerializeAsString()});
  }
}

// The path of a directory leads out of the tree before its entries get their expressions.
TEST_F(AcesTest, DirectorySwappedForALink) {
  for (const char* path : {"/swap/dir", "/private"}) ASSERT_EQ(hdfsCreateDirectory(fs_, path), 0);
  for (const char* path : {"/swap/dir/file", "/private/file"}) Make(path);
  // The skip lets the listing of /swap pass and holds up the second one, that of /swap/dir, long
  // enough for the swap.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = ReaddirProc, .skip = 1, .delayMs = 10'000});
  cluster_->Log();
  // Set blocks in the main thread until its listing is answered, so the swap needs another one.
  // Heal ends the delay early.
  std::thread swapper([&] {
    EXPECT_TRUE(cluster_->AwaitRequests(2, FileServerProgramId, ReaddirProc));
    EXPECT_EQ(hdfsRename(fs_, "/swap/dir", "/moved"), 0);
    Link("/swap", "dir", "/private");
    cluster_->Heal();
  });
  EXPECT_EQ(Set("/swap", {.readAce = "u:5"}, true, true), 0);
  swapper.join();
  EXPECT_EQ(Stored("/private/file"), kNone);
  // The walk reached the file through the directory it had found, wherever that is now, and not
  // through the path /swap/dir.
  EXPECT_EQ(Stored("/moved/file"), (Expressions{{AceRead, " u:5"}}));
}

// Others remove and rename what has just been listed. The rest still gets its expressions.
TEST_F(AcesTest, EntriesThatAreGoneMeanwhile) {
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/busy/dir"), 0);
  for (const char* path : {"/busy/dir/file", "/busy/old", "/busy/stays"}) Make(path);
  // The first round renames a file that has been listed, the second deletes the directory whose
  // listing is held up.
  for (const bool dirIsGone : {false, true}) {
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = ReaddirProc, .skip = 1, .delayMs = 10'000});
    // A new log for each round. Otherwise the listings of the first could satisfy AwaitRequests in
    // the second before anything is held up.
    cluster_->Log();
    std::thread others([&] {
      EXPECT_TRUE(cluster_->AwaitRequests(2, FileServerProgramId, ReaddirProc));
      EXPECT_EQ(
          dirIsGone ? hdfsDelete(fs_, "/busy/dir", 1) : hdfsRename(fs_, "/busy/old", "/busy/new"),
          0);
      cluster_->Heal();
    });
    const char* const reader = dirIsGone ? "u:6" : "u:5";
    // The walk reports the failure but doesn't stop at it, as /busy/stays shows.
    EXPECT_EQ(Set("/busy", {.readAce = reader}, true, true), dirIsGone ? ESTALE : ENOENT);
    others.join();
    EXPECT_EQ(Stored("/busy/stays"), (Expressions{{AceRead, std::string(" ") + reader}}));
  }
}

TEST_F(AcesTest, ChainsOfLinks) {
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/chain"), 0);
  Make("/chain/0");
  // Link i leads to i - 1, so /chain/8 takes 8 steps to reach the file 0, the most that is
  // allowed, and /chain/9 takes one too many.
  for (int i = 1; i <= 9; ++i) Link("/chain", std::to_string(i).c_str(), std::to_string(i - 1));
  EXPECT_EQ(Set("/chain/8", {.readAce = "p"}), 0);
  EXPECT_EQ(Stored("/chain/0"), (Expressions{{AceRead, "p"}}));
  EXPECT_EQ(Set("/chain/9", {.readAce = "p"}), EINVAL);
  EXPECT_EQ(hdfsDeleteAces(fs_, "/chain/9"), -1);
  EXPECT_EQ(errno, EINVAL);
  // A link to itself runs into an error as well, and not into an endless loop.
  Link("/chain", "self", "self");
  char buffer[10];
  hdfsFileAces found;
  EXPECT_EQ(hdfsGetAces(fs_, "/chain/self", buffer, 10, &found), EINVAL);
}

TEST_F(AcesTest, LinksIntoOtherClusters) {
  const hdfsFS other = hdfsConnect("other", 0);
  ASSERT_NE(other, nullptr);
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/near/sub"), 0);
  ASSERT_EQ(hdfsCreateDirectory(other, "/far/sub"), 0);
  Link("/near", "far", "/vexa/other/far");
  Fid fid;
  ASSERT_EQ(lookupattr(other->clnt, "/far", nullptr, &fid), 0);
  // The fixture's Link works on fs_ only. This link leads back to where the walk could start over,
  // and /near/sub must stay without expressions.
  ASSERT_EQ(createSymlink(*other->clnt, fid, "/vexa/local/near", "near", nullptr), 0);

  ASSERT_EQ(Set("/near/far", {.readAce = "u:5"}, true, true), 0);
  ASSERT_EQ(Set("/near/far/sub", {.writeAce = "u:6"}, false), 0);
  EXPECT_EQ(Stored("/near/sub"), kNone);
  EXPECT_EQ(Stored("/near/far/sub"), (Expressions{{AceRead, " u:5"}, {AceWrite, " u:6"}}));
  // The path exists only in the other cluster. With a null buffer of size 0 the call returns just
  // the length of the value.
  EXPECT_LT(hdfsGetXattr(fs_, "/far/sub", "ace", nullptr, 0), 0);
  EXPECT_GT(hdfsGetXattr(other, "/far/sub", "ace", nullptr, 0), 0);
  EXPECT_EQ(hdfsDisconnect(other), 0);
}

TEST_F(AcesTest, OneReplicaByPosition) {
  Make("/replicas");
  ASSERT_EQ(Set("/replicas", {.readAce = "u:5"}), 0);
  std::set<std::string> servers;
  // Each position has to be answered by a server of its own, which makes two names in the set
  // after both rounds.
  for (const int replica : {0, 1}) {
    cluster_->Log();
    GetXAttrResponse found;
    std::string trailPath;
    EXPECT_EQ(GetXAttr(*fs_->clnt, "/replicas", "ace", &found, &trailPath, replica), 0);
    EXPECT_FALSE(found.value().empty());
    EXPECT_NE(found.acefid().cid(), 0u);
    for (const test::Request& request : cluster_->Requests(FileServerProgramId, GetXAttrProc)) {
      servers.insert(request.server);
    }
  }
  EXPECT_EQ(servers.size(), 2u);

  GetXAttrResponse found;
  std::string trailPath;
  Link("/", "elsewhere", "/vexa/other/dir");
  // GetXAttr doesn't cross into another cluster itself. It hands back the path to go on with: the
  // link's target, /vexa/other/dir, plus the unresolved rest, /file.
  EXPECT_EQ(GetXAttr(*fs_->clnt, "/elsewhere/file", "ace", &found, &trailPath), ErrOtherCluster);
  EXPECT_EQ(trailPath, "/vexa/other/dir/file");
}

TEST_F(AcesTest, Failures) {
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/fail"), 0);
  Make("/fail/file");
  // The status meets one request, and a repeated one gets through. The loop below relies on that.
  const auto fault = [&](int procedure, int status) {
    cluster_->Inject({.program = FileServerProgramId, .procedure = procedure, .status = status});
  };
  char buffer[100];
  hdfsFileAces found = {};

  // Each of these starts again from the lookup.
  for (const int procedure : {PathWalkPlusProc, SetXAttrProc, ReaddirProc}) {
    fault(procedure, ESTALE);
    EXPECT_EQ(Set("/fail", {.readAce = "u:3"}, true, true), 0) << procedure;
    EXPECT_EQ(Stored("/fail/file"), (Expressions{{AceRead, " u:3"}}));
    // Removed again so that the next round can't pass on what this one stored.
    EXPECT_EQ(hdfsDeleteAces(fs_, "/fail/file"), 0);
  }
  fault(SetXAttrProc, ENOSYS);
  EXPECT_EQ(Set("/fail/file", {.readAce = "u:3"}), ENOSYS);

  // Nothing is stored over expressions that can't be read.
  ASSERT_EQ(Set("/fail/file", {.readAce = "u:3"}), 0);
  // Merging has to read the stored expressions first. If it took a failed read for an empty
  // attribute, u:3 would be lost.
  fault(GetXAttrProc, EACCES);
  EXPECT_EQ(Set("/fail/file", {.writeAce = "u:4"}, false), EACCES);
  EXPECT_EQ(Stored("/fail/file"), (Expressions{{AceRead, " u:3"}}));
  char garbage[] = "\xff\xff";
  // Written as a plain attribute, past the checks of hdfsSetAces. The bytes don't parse as
  // FileACEs, which both reading and merging report as EIO.
  ASSERT_EQ(hdfsSetXattr(fs_, "/fail/file", "ace", 3, garbage, 2), 0);
  EXPECT_EQ(hdfsGetAces(fs_, "/fail/file", buffer, 100, &found), EIO);
  EXPECT_EQ(Set("/fail/file", {.writeAce = "u:4"}, false), EIO);

  EXPECT_EQ(Set("/none", {.readAce = "p"}), ENOENT);
  // An unknown user gives the same code as a missing file.
  EXPECT_EQ(Set("/fail/file", {.readAce = "u:no such user"}), ENOENT);
  EXPECT_EQ(Set("", {}), EINVAL);
  EXPECT_EQ(Set("/" + std::string(5000, 'a'), {}), ENAMETOOLONG);
  // Bad arguments: a null handle is EBADF, other null pointers and an empty buffer are EINVAL.
  EXPECT_EQ(hdfsSetAces(fs_, "/fail", nullptr, 1, 0), EINVAL);
  EXPECT_EQ(hdfsSetAces(nullptr, "/fail", &found, 1, 0), EBADF);
  EXPECT_EQ(hdfsGetAces(nullptr, "/fail", buffer, 100, &found), EBADF);
  EXPECT_EQ(hdfsGetAces(fs_, "/fail", nullptr, 100, &found), EINVAL);
  EXPECT_EQ(hdfsGetAces(fs_, "/fail", buffer, 0, &found), EINVAL);
  EXPECT_EQ(hdfsGetAces(fs_, "/fail", buffer, 100, nullptr), EINVAL);
  EXPECT_EQ(hdfsDeleteAces(nullptr, "/fail"), -1);
  EXPECT_EQ(errno, EBADF);
}

}  // namespace
}  // namespace vexa::fs
