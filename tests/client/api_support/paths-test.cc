// Whole operations on paths against the local cluster, above all that no file's data is lost.

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <map>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"

namespace vexa::fs {
namespace {

// Runs operations on paths through client_ and compares what is left in the cluster with what
// should be. SetUp gives each test, or each row of a table, a new directory, and At puts paths
// below it. Files are told apart by their sizes, so the map that Tree returns shows a file that
// was lost, replaced or moved. Some tests inject faults or delays into the server's answers, and
// others use a second client to change things that client_ still remembers.
class PathsTest : public test::ClientTest {
 protected:
  // Paths in the tests begin below a directory of their own.
  void SetUp() override {
    // The number is shared by all tests in the process. Tests with rows call SetUp again for each
    // row, and so never see what an earlier row has left.
    static int number = 0;
    base_ = "/test" + std::to_string(++number);
    Mkdir("");
  }

  std::string At(const std::string& path) const { return base_ + path; }
  void Mkdir(const std::string& path) {
    VexClntFileAttr attr;
    // Parents that are missing are made too, and a directory that exists already is no error.
    // Several tests rely on both.
    attr.mode = 0755;
    ASSERT_EQ(mkdirs(client_, At(path), attr, nullptr), 0) << path;
  }
  // Each file has a size of its own, by which it is known wherever it goes.
  void MakeFile(const std::string& path, uint64_t size) {
    std::string_view parent, name;
    // The views parent and name need a string that outlives them, so the path is kept in a
    // variable.
    const std::string full = At(path);
    ASSERT_TRUE(SplitPath(full, &parent, &name));
    WalkResult dir;
    ASSERT_EQ(LookupFid(*client_, parent, {}, &dir), 0);
    CreateOp op(dir.fid, std::string(name));
    op.attr.mode = 0644;
    ASSERT_EQ(op.Wait(*client_), 0);
    op.inode.reset();
    // Only the size is set and nothing is written, so even a file of 300,000 bytes costs no data.
    Resize(path, size);
  }
  int Resize(const std::string& path, uint64_t size) {
    VexClntFileAttr attr;
    // Only what the mask names is changed. Unlike truncate, which refuses to lengthen a file, this
    // can also make it larger.
    attr.mask = TruncateBit;
    attr.fileSize = size;
    return setattr(client_, At(path), attr);
  }

  // Everything there is: files with their sizes, links with their targets.
  std::map<std::string, std::string> Tree(const std::string& path = "") {
    std::map<std::string, std::string> tree;
    std::vector<VexClntFileAttr> entries;
    EXPECT_EQ(readdirplus(client_, At(path), {}, &entries), 0) << path;
    for (const VexClntFileAttr& entry : entries) {
      const std::string name = path + '/' + entry.name;
      // The entry describes a link itself and not its target, so links to directories aren't
      // entered and nothing is listed twice through them.
      if (entry.isDirectory()) {
        tree[name] = "dir";
        tree.merge(Tree(name));
      } else if (entry.isSymboliclink()) {
        // The subscript makes the entry first, and readlink fills in its value.
        EXPECT_EQ(readlink(client_, At(name), &tree[name]), 0);
      } else {
        tree[name] = std::to_string(entry.fileSize);
      }
    }
    return tree;
  }

  // Tests that work in the root clear this, after which At returns paths as they are.
  std::string base_;
};

using TreeMap = std::map<std::string, std::string>;

// ---- Rename

TEST_F(PathsTest, RenameLosesNothing) {
  // Each row starts with /f, /g and /d/h of 1, 2 and 3 bytes. A target that is a directory, or a
  // link to one, takes the file in: /f to /toDir ends as /d/f. Another link is itself replaced: /f
  // to /toG leaves /g with its 2 bytes. In the row with an empty target, that is the directory /f
  // is in already, so /f stays.
  const struct {
    const char* from;
    const char* to;
    int expected;
    const char* ends;                // where the file /f (1 byte) is afterwards
    const char* replaced = nullptr;  // size of the file that may go
  } rows[] = {
      {"/f", "/new", 0, "/new"},
      {"/f", "/f", 0, "/f"},
      {"/f", "/d/../f", 0, "/f"},
      {"/f", "/same", 0, "/same", nullptr},  // a second name of /f: see below
      {"/f", "/g", 0, "/g", "2"},
      {"/f", "/d", 0, "/d/f"},
      {"/f", "/d/", 0, "/d/f"},
      {"/f", "/toDir", 0, "/d/f"},
      {"/f", "/toDir/x", 0, "/d/x"},
      {"/f", "/toG", 0, "/toG"},
      {"/f", "/loose", 0, "/loose"},
      {"/f", "/none/x", ENOENT, "/f"},
      {"/f", "/g/x", ENOTDIR, "/f"},
      {"/f", "", 0, "/f"},
      {"/none", "/g", ENOENT, "/f"},
      {"/none", "/none", ENOENT, "/f"},
      {"/d", "/d", 0, "/f"},
      {"/d", "/d/sub", EINVAL, "/f"},
      {"/d", "/g", ENOTDIR, "/f"},
      {"/toG", "/g", 0, "/f", "2"},
      {"/toDir/../f", "/d/h", 0, "/d/h", "3"},
  };
  for (const auto& row : rows) {
    SetUp();
    SCOPED_TRACE(std::string(row.from) + " to " + row.to);
    Mkdir("/d/sub");
    MakeFile("/f", 1);
    MakeFile("/g", 2);
    MakeFile("/d/h", 3);
    ASSERT_EQ(createSymlink(client_, "g", At("/toG"), false), 0);
    ASSERT_EQ(createSymlink(client_, At("/d"), At("/toDir"), false), 0);
    ASSERT_EQ(createSymlink(client_, "nowhere", At("/loose"), false), 0);
    // Compares the text; two char pointers would only be compared as addresses.
    if (row.to == std::string("/same")) {
      ASSERT_EQ(createHardlink(client_, At("/f"), At("/same")), 0);
    }
    EXPECT_EQ(rename(client_, At(row.from), At(row.to)), row.expected);
    const TreeMap tree = Tree();
    std::multiset<std::string> sizes;
    for (const auto& [path, what] : tree) sizes.insert(what);
    for (const char* size : {"1", "2", "3"}) {
      const bool mayGo = row.replaced && std::string(row.replaced) == size;
      // Only a count of zero means a loss. In the row with /same, size 1 may well be there twice,
      // since both names belong to one file.
      EXPECT_EQ(sizes.count(size) == 0, mayGo) << size;
    }
    ASSERT_TRUE(tree.contains(row.ends));
    EXPECT_EQ(tree.at(row.ends), "1");
    // The caches agree.
    VexClntFileAttr attr;
    // Tree lists directories, whereas this looks up the single path with the client that renamed,
    // so a stale entry in its caches would show here.
    EXPECT_EQ(lookupattr(client_, At(row.ends), &attr, nullptr), 0);
    EXPECT_EQ(attr.fileSize, 1u);
  }
  // The root itself can't be moved, whatever the target.
  EXPECT_EQ(rename(client_, "/", "/x"), EINVAL);
}

// Servers that refuse to replace a file, and what can fail on the way.
TEST_F(PathsTest, RenameOntoAFileThatServersKeep) {
  // More refusals than the client makes attempts to give the replaced file its name back.
  constexpr int kSeveral = 10;
  // The first request, /f to /g, is always refused with EEXIST. The client then moves /g aside,
  // repeats the rename, and if that fails moves the old /g back. The faults in a row count from
  // the request after the refusal: with skip 1, moving aside works and the repeated rename is hit.
  const struct {
    const char* what;
    std::vector<test::Fault> faults;  // besides the first refusal
    int expected;
    TreeMap tree;
  } rows[] = {
      {"it goes aside", {}, 0, {{"/g", "1"}}},
      {"can't go aside", {{.times = 1, .status = EACCES}}, EACCES, {{"/f", "1"}, {"/g", "2"}}},
      {"it comes back",
       {{.skip = 1, .times = 1, .status = EACCES}},
       EACCES,
       {{"/f", "1"}, {"/g", "2"}}},
      {"it can't come back",
       {{.skip = 1, .times = kSeveral, .status = EACCES}},
       EACCES,
       {{"/f", "1"}, {"", "2"}}},
      {"lost while it goes aside", {{.reply = false, .close = true}}, 0, {{"/g", "1"}}},
      {"lost in the middle", {{.skip = 1, .reply = false, .close = true}}, 0, {{"/g", "1"}}},
  };
  clk::TestTime time;
  time.SkipSleeps();
  for (const auto& row : rows) {
    SetUp();
    SCOPED_TRACE(row.what);
    MakeFile("/f", 1);
    MakeFile("/g", 2);
    // This has to be injected before the faults of the row, which are meant for the requests after
    // it.
    cluster_->Inject({.program = FileServerProgramId, .procedure = RenameProc, .status = EEXIST});
    // A copy, because the rows are const and leave out the program and procedure.
    for (test::Fault fault : row.faults) {
      fault.program = FileServerProgramId;
      fault.procedure = RenameProc;
      cluster_->Inject(fault);
    }
    EXPECT_EQ(rename(client_, At("/f"), At("/g")), row.expected);
    // Faults that weren't used up, as may happen with kSeveral, would otherwise hit the renames of
    // the next row.
    cluster_->Heal();
    TreeMap tree = Tree();
    if (row.tree.contains("")) {  // the replaced file keeps some other name
      for (auto it = tree.begin(); it != tree.end(); ++it) {
        if (it->second != "2") continue;
        EXPECT_NE(it->first, "/g");
        // The name the file got while aside isn't fixed, so its key is replaced by the empty one
        // that the row uses. Extracting the node makes the iterator useless for the loop, hence
        // the break.
        auto node = tree.extract(it);
        node.key() = "";
        tree.insert(std::move(node));
        break;
      }
    }
    EXPECT_EQ(tree, row.tree);
  }
}

TEST_F(PathsTest, RenameWithALostReply) {
  clk::TestTime time;
  time.SkipSleeps();
  MakeFile("/f", 1);
  MakeFile("/g", 2);
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = RenameProc, .reply = false, .close = true});
  // The client hears nothing and has to ask again. If the first request was carried out, /f is
  // already gone by then, and that must still count as success.
  EXPECT_EQ(rename(client_, At("/f"), At("/g")), 0);
  EXPECT_EQ(Tree(), (TreeMap{{"/g", "1"}}));

  // The second request may also hear that its ids are old.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = RenameProc, .reply = false, .close = true});
  cluster_->Inject({.program = FileServerProgramId, .procedure = RenameProc, .status = ESTALE});
  EXPECT_EQ(rename(client_, At("/g"), At("/h")), 0);
  EXPECT_EQ(Tree(), (TreeMap{{"/h", "1"}}));
}

// Programs claim jobs and locks that way.
TEST_F(PathsTest, OneOfTwoWhoRenameAlikeSucceeds) {
  // A client of its own, with caches that know nothing of what client_ does.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  // The skip tells how many requests of that kind pass before one is held. The 3 depends on how
  // many lookups a rename makes before it checks the target.
  constexpr struct {
    int procedure, skip;
  } kSlow[] = {
      {RenameProc, 0}, {PathWalkPlusProc, 3},  // the lookup of what exists already
  };
  for (const auto& [procedure, skip] : kSlow) {
    SetUp();
    MakeFile("/f", 1);
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = procedure, .skip = skip, .holdMs = 20'000});
    cluster_->Log();
    // ENOENT has to reach the caller here. No reply was lost, so the missing /f can't be the work
    // of this client's own earlier request.
    std::thread slow([&] { EXPECT_EQ(rename(client_, At("/f"), At("/g")), ENOENT); });
    // Without this wait the other rename could be over before the slow one has begun, and the two
    // would never overlap.
    EXPECT_TRUE(cluster_->AwaitRequests(skip + 1, FileServerProgramId, procedure));
    EXPECT_EQ(rename(other, At("/f"), At("/g")), 0);
    // Lets the held request go on, or the join would wait out the 20 seconds.
    cluster_->Heal();
    slow.join();
    EXPECT_EQ(Tree(), (TreeMap{{"/g", "1"}}));
  }
  ReleaseClient(other, WhenUnused::kPurge);
}

// ---- Other operations

TEST_F(PathsTest, Remove) {
  Mkdir("/d/sub");
  MakeFile("/d/f", 1);
  MakeFile("/d/sub/g", 2);
  MakeFile("/h", 3);
  ASSERT_EQ(createSymlink(client_, "d", At("/link"), false), 0);
  EXPECT_EQ(remove(client_, At("/d"), false), ENOTEMPTY);
  // A link in the middle of a path is followed, so this removes /d/f.
  EXPECT_EQ(remove(client_, At("/link/f"), false), 0);
  EXPECT_EQ(remove(client_, At("/none"), false), ENOENT);
  EXPECT_EQ(remove(client_, "/", true), EINVAL);
  // Cleared so that the check below proves that the call itself has set it.
  errno = 0;
  EXPECT_EQ(removeRecursive(client_, At("/h")), EINVAL);
  EXPECT_EQ(errno, EINVAL);
  // A link at the end of the path isn't followed, even when removing recursively: /d and what it
  // holds are still in the tree below.
  EXPECT_EQ(remove(client_, At("/link"), true), 0);
  EXPECT_EQ(Tree(), (TreeMap{{"/d", "dir"}, {"/d/sub", "dir"}, {"/d/sub/g", "2"}, {"/h", "3"}}));
  // This empties the directory but keeps it, whereas remove with true takes the directory as well.
  EXPECT_EQ(removeRecursive(client_, At("/d")), 0);
  EXPECT_EQ(Tree(), (TreeMap{{"/d", "dir"}, {"/h", "3"}}));
  EXPECT_EQ(remove(client_, At("/d"), true), 0);
  EXPECT_EQ(lookupattr(client_, At("/d"), nullptr, nullptr), ENOENT);
}

TEST_F(PathsTest, TruncateAndSetattr) {
  MakeFile("/f", 100);
  ASSERT_EQ(createSymlink(client_, "f", At("/link"), false), 0);
  // The file has 100 bytes, and truncate can't make it longer.
  EXPECT_EQ(truncate(client_, At("/f"), 101), EPERM);
  EXPECT_EQ(truncate(client_, At("/link"), 50), 0);
  // The call through the link has already cut the file to 50 bytes; the same size again is no
  // error.
  EXPECT_EQ(truncate(client_, At("/f"), 50), 0);
  EXPECT_EQ(truncate(client_, At(""), 0), EISDIR);
  int err = 0;
  {
    const auto stream = vexa::fs::open(client_, INPUT_STREAM, At("/f"), &err);
    ASSERT_TRUE(stream);
    // Even a stream that only reads keeps the file from being cut. The size of 50 in the tree
    // below shows that nothing was changed.
    EXPECT_EQ(truncate(client_, At("/f"), 10), EBUSY);
    EXPECT_EQ(stream->closeFile(true), 0);
  }
  EXPECT_EQ(Tree(), (TreeMap{{"/f", "50"}, {"/link", "f"}}));

  // The mode is set on the target, but the times on the link itself.
  VexClntFileAttr attr;
  attr.mask = ModeBit;
  attr.mode = 0600;
  EXPECT_EQ(setattr(client_, At("/link"), attr), 0);
  // The mask is replaced, not extended, so the mode that is still in attr is left alone this time.
  attr.mask = MtimeBit;
  attr.mtime = 5000;
  EXPECT_EQ(setattr(client_, At("/link"), attr), 0);
  VexClntFileAttr file, link;
  EXPECT_EQ(lookupattr(client_, At("/f"), &file, nullptr), 0);
  EXPECT_EQ(lookupattr(client_, At("/link"), &link, nullptr), 0);
  EXPECT_EQ(file.mode & 0777, 0600u);
  EXPECT_NE(file.mtime, 5000u);
  EXPECT_TRUE(link.isSymboliclink());
  EXPECT_EQ(link.mtime, 5000u);
}

TEST_F(PathsTest, OpenAndCreate) {
  MakeFile("/f", 100);
  int err = 0;
  // A directory gives EINVAL here, but EISDIR where create is asked to overwrite it.
  EXPECT_FALSE(open(client_, INPUT_STREAM, At(""), &err));
  EXPECT_EQ(err, EINVAL);
  EXPECT_FALSE(open(client_, INPUT_STREAM, At("/none"), &err));
  EXPECT_EQ(err, ENOENT);
  // Takes over the stream, so that it is closed and freed before the next step uses the same file.
  const auto close = [](std::unique_ptr<InodePlus> stream) {
    ASSERT_TRUE(stream);
    EXPECT_EQ(stream->closeFile(true), 0);
  };
  close(open(client_, INPUT_STREAM, At("/f"), &err));

  // The arguments are shared by all calls below, and each setting stays on for those that follow.
  CreateArgs args;
  args.attr.mode = 0640;
  EXPECT_FALSE(create(client_, At("/f"), args, &err));
  EXPECT_EQ(err, EEXIST);
  args.overwrite = true;
  EXPECT_FALSE(create(client_, At(""), args, &err));
  EXPECT_EQ(err, EISDIR);
  uint64_t bytes = 0;
  args.nameSizeInBytes = &bytes;
  close(create(client_, At("/f"), args, &err));
  EXPECT_GT(bytes, 0u);
  // Missing parents are made: /a and /a/b didn't exist before.
  close(create(client_, At("/a/b/g"), args, &err));
  args.isDevice = true;
  args.attr.filesubType = FSTDevPipe;
  // A device has no stream to return, so null is not a failure here. Only err tells the two apart.
  EXPECT_FALSE(create(client_, At("/pipe"), args, &err));
  EXPECT_EQ(err, 0);
  EXPECT_EQ(
      Tree(),
      (TreeMap{{"/a", "dir"}, {"/a/b", "dir"}, {"/a/b/g", "0"}, {"/f", "0"}, {"/pipe", "0"}}));
}

TEST_F(PathsTest, Links) {
  Mkdir("/d");
  MakeFile("/f", 1);
  EXPECT_EQ(createSymlink(client_, "", At("/l"), true), EINVAL);
  // The last argument tells whether missing parents are made; with true, the next call makes /new.
  EXPECT_EQ(createSymlink(client_, "x", At("/none/l"), false), ENOENT);
  // The target is stored as it is written and needn't exist or make sense from here.
  EXPECT_EQ(createSymlink(client_, "../f", At("/new/l"), true), 0);
  // Like rename, this puts the link into a directory under the file's own name. So /d/f exists
  // now, and the next call fails.
  EXPECT_EQ(createHardlink(client_, At("/f"), At("/d")), 0);
  EXPECT_EQ(createHardlink(client_, At("/f"), At("/d/f")), EEXIST);
  EXPECT_EQ(createHardlink(client_, At("/f"), At("/d/g")), 0);
  EXPECT_EQ(createHardlink(client_, At("/d"), At("/e")), EISDIR);
  EXPECT_EQ(createHardlink(client_, At("/f"), At("/f/x")), ENOTDIR);
  EXPECT_EQ(createHardlink(client_, At("/none"), At("/e")), ENOENT);
  EXPECT_EQ(Tree(), (TreeMap{{"/d", "dir"},
                             {"/d/f", "1"},
                             {"/d/g", "1"},
                             {"/f", "1"},
                             {"/new", "dir"},
                             {"/new/l", "../f"}}));
}

TEST_F(PathsTest, BlocksOfAFile) {
  MakeFile("/f", 300'000);
  std::vector<std::vector<std::string>> hosts;
  EXPECT_EQ(getBlockInfo(client_, At("/f"), 0, 300'000, true, &hosts), 0);
  ASSERT_EQ(hosts.size(), 2u);  // the first 64 KiB, and a hole
  EXPECT_FALSE(hosts[0].empty());
  // The hole was never written, but it is still reported with the hosts of the first part.
  EXPECT_EQ(hosts[0], hosts[1]);
  // Bytes 100 to 1099 lie within the first 64 KiB. The result also shows that the two entries from
  // before are replaced, not added to.
  EXPECT_EQ(getBlockInfo(client_, At("/f"), 100, 1000, true, &hosts), 0);
  EXPECT_EQ(hosts.size(), 1u);
  // A start at the very end of the file is an error here, whereas FindBlocks returns no blocks and
  // 0.
  EXPECT_EQ(getBlockInfo(client_, At("/f"), 300'000, 1, true, &hosts), EINVAL);
  EXPECT_EQ(getBlockInfo(client_, At("/f"), -1, 1, true, &hosts), EINVAL);
  EXPECT_EQ(getBlockInfo(client_, At("/none"), 0, 1, true, &hosts), ENOENT);
}

TEST_F(PathsTest, FromIdsToPaths) {
  Mkdir("/d");
  MakeFile("/d/f", 1);
  ASSERT_EQ(createSymlink(client_, "f", At("/d/link"), false), 0);
  for (const char* path : {"/d", "/d/f"}) {
    Fid fid;
    std::string found;
    ASSERT_EQ(lookupattr(client_, At(path), nullptr, &fid), 0);
    EXPECT_EQ(GetPathFromFid(client_, fid, &found), 0);
    EXPECT_EQ(found, At(path));
  }
  Fid moved;
  std::string newPath;
  ASSERT_EQ(lookupattr(client_, At("/d/f"), nullptr, &moved), 0);
  ASSERT_EQ(rename(client_, At("/d"), At("/e")), 0);
  // The id of a file stays the same when a directory above it is renamed, so the path has to be
  // put together from the present names.
  EXPECT_EQ(GetPathFromFid(client_, moved, &newPath), 0);
  EXPECT_EQ(newPath, At("/e/f"));
  ASSERT_EQ(rename(client_, At("/e"), At("/d")), 0);
  ASSERT_EQ(createHardlink(client_, At("/d/f"), At("/d/second")), 0);
  // With two names either may be the answer. The test removes the one it was given, and then the
  // other must be found.
  EXPECT_EQ(GetPathFromFid(client_, moved, &newPath), 0);
  ASSERT_EQ(remove(client_, newPath, false), 0);
  const std::string left = newPath == At("/d/second") ? At("/d/f") : At("/d/second");
  EXPECT_EQ(GetPathFromFid(client_, moved, &newPath), 0);
  EXPECT_EQ(newPath, left);

  Fid link;
  // This value shows that a failed call leaves the path alone. The size further down is set to 0
  // instead.
  std::string path = "untouched";
  ASSERT_EQ(lookupattr(client_, At("/d/link"), nullptr, &link), 0);
  EXPECT_EQ(GetPathFromFid(client_, link, &path), EINVAL);
  EXPECT_EQ(GetPathFromFid(client_, Fid(link.cid, 99999, 1), &path), ESTALE);
  EXPECT_EQ(path, "untouched");
  uint64_t bytes = 0;
  EXPECT_EQ(getNameContainerSize(client_, At("/d"), &bytes), 0);
  EXPECT_GT(bytes, 0u);
  EXPECT_EQ(getNameContainerSize(client_, At("/none"), &bytes), ENOENT);
  EXPECT_EQ(bytes, 0u);
}

// Files in the root are found by their name alone. That isn't remembered beyond the next change.
TEST_F(PathsTest, NamesInTheRoot) {
  base_.clear();
  MakeFile("/x", 1);
  ASSERT_EQ(rename(client_, "/x", "/y"), 0);
  Mkdir("/z");
  ASSERT_EQ(createSymlink(client_, "z", "/x", false), 0);
  // What is remembered of the file /x or of its absence would be wrong here; the call must see the
  // new link and accept the directory behind it.
  Mkdir("/x");  // the link leads to a directory
  // The root isn't replaced for each test, so the names are removed again. As /x goes first and /z
  // can still be removed, only the link was taken.
  for (const char* path : {"/x", "/y", "/z"}) EXPECT_EQ(remove(client_, path, false), 0);
}

// A directory that has moved isn't found at its old place, however the path is written.
TEST_F(PathsTest, PathsWithMoreSlashes) {
  base_.clear();
  for (const char* from : {"//x", "/x/", "/x//"}) {
    for (const char* old : {"/x", "/x//"}) {
      Mkdir("/x");
      Mkdir("/y");
      // Makes the client remember the directory in one spelling, before it is moved in another.
      // For instance, it is looked up as /x// and renamed as //x.
      EXPECT_EQ(lookupattr(client_, old, nullptr, nullptr), 0);
      EXPECT_EQ(lookupattr(client_, "/y", nullptr, nullptr), 0);
      EXPECT_EQ(rename(client_, from, "/y/z"), 0);
      EXPECT_EQ(lookupattr(client_, old, nullptr, nullptr), ENOENT) << from << ' ' << old;
      // Leaves the root as it was, since the next round makes /x and /y again.
      EXPECT_EQ(remove(client_, "/y", true), 0);
    }
  }
}

// Changes by others are noticed, although the path is remembered.
TEST_F(PathsTest, RememberedPathsThatAreOld) {
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  // Leaves client_ with a remembered file /d/f where there now is a directory of that name. The
  // other client makes both /d and /d/f anew, so neither remembered id is still right.
  const auto refresh = [&] {
    Mkdir("/d");
    if (lookupattr(client_, At("/d/f"), nullptr, nullptr)) MakeFile("/d/f", 1);
    EXPECT_EQ(lookupattr(client_, At("/d/f"), nullptr, nullptr), 0);
    EXPECT_EQ(rename(other, At("/d"), At("/old")), 0);
    EXPECT_EQ(remove(other, At("/old"), true), 0);
    VexClntFileAttr attr;
    attr.mode = 0755;
    EXPECT_EQ(mkdirs(other, At("/d/f"), attr, nullptr), 0);
  };
  VexClntFileAttr attr;
  std::vector<VexClntFileAttr> entries;
  refresh();
  EXPECT_EQ(lookupattr(client_, At("/d/f"), &attr, nullptr), 0);
  EXPECT_TRUE(attr.isDirectory());
  EXPECT_EQ(remove(client_, At("/d"), true), 0);
  refresh();
  EXPECT_EQ(readdirplus(client_, At("/d"), {}, &entries), 0);
  // The one entry is the new directory f; listing by the old id of /d would not find it.
  EXPECT_EQ(entries.size(), 1u);
  EXPECT_EQ(remove(client_, At("/d"), true), 0);
  refresh();
  // The client remembers a file, but has to remove an empty directory.
  EXPECT_EQ(remove(client_, At("/d/f"), false), 0);
  EXPECT_EQ(remove(client_, At("/d"), false), 0);
  refresh();
  EXPECT_EQ(rename(client_, At("/d/f"), At("/x")), 0);
  EXPECT_EQ(Tree(), (TreeMap{{"/d", "dir"}, {"/x", "dir"}}));
  ReleaseClient(other, WhenUnused::kPurge);
}

// A client that has just made something knows that what was there before is gone.
TEST_F(PathsTest, NewNamesWhereOthersTookTheOldOnesAway) {
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  const std::function<int()> rows[] = {
      [&] { return mkdirs(client_, At("/d"), {}, nullptr); },
      [&] { return createSymlink(client_, "e", At("/d"), false); },
  };
  for (const auto& make : rows) {
    SetUp();
    Mkdir("/d");
    Mkdir("/e");
    MakeFile("/d/x", 1);
    // So that the next lookup learns the path afresh, and what it remembers is from before the
    // other client's rename.
    client_->names().ForgetAll();
    EXPECT_EQ(lookupattr(client_, At("/d/x"), nullptr, nullptr), 0);
    EXPECT_EQ(rename(other, At("/d"), At("/old")), 0);
    EXPECT_EQ(make(), 0);
    // Whatever is made at /d, names that were remembered below the old directory must go. Only
    // success would be wrong, so the kind of error is left open.
    EXPECT_NE(lookupattr(client_, At("/d/x"), nullptr, nullptr), 0);
    EXPECT_NE(remove(client_, At("/d/x"), false), 0);
    // The file still exists under its new path, so the remove above didn't reach it by its old id.
    EXPECT_EQ(lookupattr(other, At("/old/x"), nullptr, nullptr), 0);
  }
  ReleaseClient(other, WhenUnused::kPurge);
}

// Changes by the old path don't touch what has been moved away.
TEST_F(PathsTest, ChangesWhereOthersMovedTheDirectory) {
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  const struct {
    std::function<int()> change;
    int expected = ENOENT;
    // What the change itself adds to the tree that is expected in each row.
    TreeMap made = {};
  } rows[] = {
      {[&] { return remove(client_, At("/d/x"), false); }},
      {[&] { return remove(client_, At("/d/sub"), true); }},
      {[&] { return rename(client_, At("/d/x"), At("/z")); }},
      {[&] { return rename(client_, At("/d/sub"), At("/d/x")); }},
      {[&] { return truncate(client_, At("/d/x"), 0); }},
      {[&] { return Resize("/d/x", 0); }},
      {[&] {
        int err = 0;
        // If the file could be opened, err stays 0 and the row fails, because it expects ENOENT.
        if (const auto file = open(client_, OUTPUT_STREAM, At("/d/x"), &err)) {
          file->closeFile(true);
        }
        return err;
      }},
      {[&] {
         MakeFile("/z", 1);
         const int err = rename(client_, At("/z"), At("/d/."));
         // The file has to arrive in the new /d. It is removed there by the other client, so that
         // the tree is the same as in the rows before.
         return err ? err : remove(other, At("/d/z"), false);
       },
       0},
      {[&] {
         int err = 0;
         // Overwriting by the remembered id would empty /old/x; instead a new file is made in the
         // new /d.
         const auto file = create(client_, At("/d/x"), {.overwrite = true}, &err);
         return file ? file->closeFile(true) : err;
       },
       0,
       {{"/d/x", "0"}}},
  };
  for (const auto& row : rows) {
    SetUp();
    Mkdir("/d/sub");
    MakeFile("/d/x", 1);
    EXPECT_EQ(lookupattr(client_, At("/d/x"), nullptr, nullptr), 0);
    EXPECT_EQ(rename(other, At("/d"), At("/old")), 0);
    // A new, empty directory takes the place of the old one, so /d itself is found but nothing
    // below it.
    EXPECT_EQ(mkdirs(other, At("/d"), {}, nullptr), 0);
    EXPECT_EQ(row.change(), row.expected);
    TreeMap tree = {{"/d", "dir"}, {"/old", "dir"}, {"/old/sub", "dir"}, {"/old/x", "1"}};
    tree.insert(row.made.begin(), row.made.end());
    EXPECT_EQ(Tree(), tree);
  }
  ReleaseClient(other, WhenUnused::kPurge);
}

// By the time a thread gets its answer, others have made it out of date.
TEST_F(PathsTest, AnswersThatAreOldAreNotRemembered) {
  MakeFile("/f", 1);
  int err = 0;
  // The stream stays open until the end, so the client holds the file during both changes. The
  // variable hides the function of the same name, which is why that is written in full.
  const auto open = vexa::fs::open(client_, INPUT_STREAM, At("/f"), &err);
  ASSERT_TRUE(open);
  const auto during = [&](const std::function<void()>& change) {
    // Otherwise the lookup could be answered from memory and would send no request to delay.
    client_->names().ForgetAll();
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = PathWalkPlusProc, .delayMs = 10'000});
    cluster_->Log();
    // The lookup itself succeeds, as its answer was right when the server gave it. It just must
    // not be kept.
    std::thread slow([&] { EXPECT_EQ(lookupattr(client_, At("/f"), nullptr, nullptr), 0); });
    // The change may only begin once the server has the request, or the answer would already
    // contain it.
    EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, PathWalkPlusProc));
    change();
    cluster_->Heal();
    slow.join();
  };
  VexClntFileAttr attr;
  during([&] {
    attr.mask = ModeBit;
    attr.mode = 0600;
    EXPECT_EQ(setattr(client_, At("/f"), attr), 0);
  });
  // Had the late answer been remembered, this would still show 0644, the mode from MakeFile.
  EXPECT_EQ(lookupattr(client_, At("/f"), &attr, nullptr), 0);
  EXPECT_EQ(attr.mode, 0600u);
  during([&] { EXPECT_EQ(rename(client_, At("/f"), At("/g")), 0); });
  EXPECT_EQ(lookupattr(client_, At("/f"), nullptr, nullptr), ENOENT);
  EXPECT_EQ(open->closeFile(true), 0);
}

}  // namespace
}  // namespace vexa::fs
