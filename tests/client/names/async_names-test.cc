// Asynchronous operations on names, against the local cluster: they give the same answers as the
// blocking ones, keep their promises about threads, and hold up nobody.

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/readdir_async.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

constexpr int kQid = GlobalDispatch::CpuQ_DBHelper1;

// The user in these tests: the owner of everything, but not the client's own identity.
const IdentityRef kSomebody =
    std::make_shared<Identity>(Identity{.uid = 0, .egid = 7, .gids = {7}});

// Starts an operation on a scheduler queue, and waits for its end.
class Started {
 public:
  // The queue gets this object and its link_ by address, so a Started must stay in place until
  // Wait has returned. start_ is filled before ExecuteAt, as the step may run before the
  // constructor ends.
  Started(int qid, std::function<void(DispatchCallback cb, void* arg)> start) : qid_(qid) {
    start_ = std::move(start);
    GlobalDispatch::ExecuteAt(qid, &Start, this, 0, &link_);
  }
  int Wait() { return done_.Wait(); }

 private:
  static void Start(void* arg, int) {
    auto* const self = static_cast<Started*>(arg);
    EXPECT_EQ(ThreadUser(), nullptr);  // no step leaves its user behind
    // The user is set only while the operation is being started. Later steps run outside this
    // scope, so the operation itself has to remember for whom it works.
    const ActAs user(kSomebody);
    self->start_(&Done, self);
    self->hasReturned_ = true;
  }
  // Checks the promise about threads: the callback comes on the queue that started the operation,
  // and not from inside the starting call, as hasReturned_ would still be false then.
  static void Done(void* arg, int err) {
    auto* const self = static_cast<Started*>(arg);
    EXPECT_TRUE(self->hasReturned_);
    EXPECT_EQ(MyCpuQid(), self->qid_);
    // This must be the last step. The signal lets Wait return, and the temporary in Run is
    // destroyed right after that.
    SyncWrapper::Signal(&self->done_, err);
  }

  const int qid_;
  std::function<void(DispatchCallback cb, void* arg)> start_;
  GlobalDispatchWA link_;
  bool hasReturned_ = false;  // for steps of the queue only
  SyncWrapper done_;
};

class AsyncNamesTest : public test::ClientTest {
 protected:
  static void SetUpTestSuite() {
    ClientTest::SetUpTestSuite();
    ASSERT_EQ(VexaThreadPool::InitForClient(), 0);
    g_clientSettings.configuredLocalIO = false;
  }
  // Each test works in a directory with its own name, as they share one client and one cluster.
  // The log starts after that directory was made, so counts leave out its requests.
  void SetUp() override {
    path_ = std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    dir_ = MakeDirs("");
    cluster_->Log();
  }

  // The temporary lives until Wait has returned, so the references in the lambda hold for the
  // whole operation. Tests start the same wa several times, so a start may not build on old
  // results.
  template <typename WA>
  static int Run(WA* wa) {
    return Started(kQid, [&](DispatchCallback cb, void* arg) { wa->Start(*client_, cb, arg); })
        .Wait();
  }
  static int Send(FileServerOp* op) {
    return Started(kQid, [&](DispatchCallback cb, void* arg) { op->Start(*client_, cb, arg); })
        .Wait();
  }

  // Below the directory of the test.
  Fid MakeDirs(const std::string& path) {
    Fid fid;
    VexClntFileAttr attr;
    attr.mode = 0755;
    // Directories that exist already are no error: tests call this again with part of an earlier
    // path just to learn its id. An empty path gives the directory of the test itself.
    EXPECT_EQ(
        TraverseAndCreateDirs(*client_, path_ + '/' + path, "", {.attr = attr}, &fid, nullptr), 0);
    return fid;
  }
  // EXPECT and not ASSERT, which gtest allows only in functions that return nothing. A caller who
  // keeps the returned reference keeps the file open, which the tests of hidden names rely on.
  static InodeRef MakeFile(const Fid& dir, const std::string& name) {
    CreateOp op(dir, name);
    op.attr.mode = 0644;
    EXPECT_EQ(op.Wait(*client_), 0) << name;
    return op.inode;
  }
  static std::set<std::string> Names(const Fid& dir) {
    std::vector<VexClntFileAttr> entries;
    EXPECT_EQ(Readdir(*client_, dir, {}, &entries), 0);
    std::set<std::string> names;
    for (const VexClntFileAttr& entry : entries) names.insert(entry.name);
    return names;
  }
  static size_t Requests(int procedure) {
    return cluster_->Requests(FileServerProgramId, procedure).size();
  }

  std::string path_;
  Fid dir_;
};

// ---- Walks

std::string TextOf(const WalkResult& r) {
  // As text, two results are compared in one step and a failure shows both in full. The rest of
  // the path and the use of caches must agree too, not just error and id.
  std::ostringstream text;
  text << "error " << r.err << ", " << r.fid.ToString() << ", type " << r.attr.fileType
       << (r.attr.volAttr ? " of a volume" : "") << (r.fromCaches ? ", remembered" : "")
       << ", goes on with '" << r.trailPath << "'";
  return text.str();
}

// Both walks go the same ways through a tree with everything in it, with and without caches.
TEST_F(AsyncNamesTest, BothWalksAgree) {
  cluster_->Order("spread 2");
  cluster_->Order("volume AsyncVol 2");
  const Fid deep = MakeDirs("a/b/c");
  const Fid b = MakeDirs("a/b");
  cluster_->Order("spread 0");
  MakeFile(deep, "file");
  ASSERT_EQ(createVolLink(*client_, "AsyncVol", b, "vol", true, false), 0);
  // Targets are read from the directory of the link. toUp leaves the test's directory and comes
  // back by its name, toLink leads through toRoot to a/b/c, toSelf ends in ELOOP, and a path that
  // goes on behind toFile ends in ENOTDIR.
  const std::pair<const char*, std::string> links[] = {
      {"toA", "a"},
      {"toUp", "../" + path_.substr(1) + "/a/b"},
      {"toRoot", path_ + "/a"},
      {"toVol", "a/b/vol/./in/.."},
      {"toLink", "toRoot/b/c"},
      {"toSelf", "toSelf"},
      {"toCluster", "/vexa/elsewhere/x"},
      {"toUri", "vexafs:///x"},
      {"toNone", "none/x"},
      {"toFile", "a/b/c/file"},
  };
  std::vector<std::string> words = {"a", "b", "c", "vol", "in", "file", ".", "..", "none"};
  for (const auto& [name, target] : links) {
    ASSERT_EQ(createSymlink(*client_, dir_, target, name, nullptr), 0);
    words.push_back(name);
  }
  // From a/b/c three steps up reach the test's directory, where the other toA leads to a. A walk
  // that read the target from its own start would end elsewhere.
  ASSERT_EQ(createSymlink(*client_, deep, "../../../toA", "toA", nullptr), 0);
  // This path goes through the volume link, so in and b are made inside the volume. toVol needs in
  // for its "./in/..".
  MakeDirs("a/b/vol/in/b");

  std::mt19937 random(1);
  std::map<int, int> errors;
  for (int i = 0; i < 300; ++i) {
    std::string path;
    for (size_t n = random() % 6 + 1; n > 0; --n) path += '/' + words[random() % words.size()];
    const bool fromRoot = random() % 2;
    const LookupOptions options = {.startFid = fromRoot ? nullptr : &dir_,
                                   .resolveLast = random() % 2 == 0,
                                   .needAttrs = random() % 2 == 0,
                                   .skipCache = random() % 8 == 0};
    LookupFidWA lookup;
    lookup.path = fromRoot ? path_ + path : path.substr(1);
    lookup.options = options;
    // Both start with the same caches: empty ones, or what the first walk of this path has left
    // there.
    std::string expected[2], results[2];
    client_->names().ForgetAll();
    for (std::string& text : expected) {
      WalkResult result;
      LookupFid(*client_, lookup.path, options, &result);
      text = TextOf(result);
    }
    client_->names().ForgetAll();
    for (std::string& text : results) {
      EXPECT_EQ(Run(&lookup), lookup.result.err);
      text = TextOf(lookup.result);
    }
    for (int round : {0, 1}) {
      ASSERT_EQ(results[round], expected[round])
          << lookup.path << " round " << round << " resolveLast " << options.resolveLast
          << " needAttrs " << options.needAttrs << " skipCache " << options.skipCache;
    }
    ++errors[lookup.result.err];
  }
  // Paths that all ended the same way would prove little, so each of these ends has to come up at
  // least three times in the 300 walks.
  for (const int err : {0, ENOENT, ENOTDIR, ELOOP, int{ErrOtherCluster}}) {
    EXPECT_GT(errors[err], 2) << err;
  }
}

// Servers say when a client has to report that a link was read. If the report fails, nobody is
// disturbed.
TEST_F(AsyncNamesTest, ReadingALinkIsAnAccess) {
  ASSERT_EQ(createSymlink(*client_, dir_, "/", "link", nullptr), 0);
  ReadlinkResponse isDue;
  isDue.mutable_attr()->set_atimeupdateneeded(true);
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = ReadlinkProc,
                    .times = -1,
                    .merge = isDue.SerializeAsString()});
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = UpdateAtimeProc, .times = -1, .status = EROFS});
  LookupFidWA lookup;
  lookup.path = "link";
  lookup.options = {.startFid = &dir_};
  EXPECT_EQ(Run(&lookup), 0);
  EXPECT_EQ(Requests(UpdateAtimeProc), 1u);
  EXPECT_EQ(lookup.Wait(*client_), 0);
  EXPECT_EQ(Requests(UpdateAtimeProc), 2u);
}

// A volume whose remembered root has gone is looked for once more.
TEST_F(AsyncNamesTest, VolumesThatMoved) {
  cluster_->Order("volume Moving 1");
  ASSERT_EQ(createVolLink(*client_, "Moving", dir_, "vol", true, false), 0);
  const auto look = [&](const std::string& path) {
    LookupFidWA lookup;
    lookup.path = path;
    lookup.options = {.startFid = &dir_, .needAttrs = true};
    EXPECT_EQ(Run(&lookup), 0);
    return lookup.result.fid;
  };
  const Fid before = look("vol");
  // A second order for the same name gives the volume a new root, as the check of cid shows, while
  // the client still remembers the old one.
  cluster_->Order("volume Moving 1");
  client_->names().ForgetAll();
  // Nothing is removed here. The servers answer ENOENT to a request of this kind, after letting
  // skip others pass, as if the remembered root were gone.
  const auto removeOldRoot = [](int procedure, int skip) {
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = procedure, .skip = skip, .status = ENOENT});
  };
  // The first PathWalkPlus of the walk is answered normally, the second fails. The walk must then
  // ask where the volume is and still end with 0.
  removeOldRoot(PathWalkPlusProc, 1);
  const Fid after = look("vol");
  EXPECT_NE(after.cid, before.cid);

  cluster_->Order("volume Moving 1");
  // With nothing valid at hand for the root, the listing has to ask by Getattr, and that request
  // meets the injected ENOENT.
  client_->itab().Invalidate(after, true);
  removeOldRoot(GetattrProc, 0);
  ClientReaddirWA list;
  list.op.parent = dir_;
  EXPECT_EQ(Run(&list), 0);
  ASSERT_EQ(list.op.entries.size(), 1u);
  EXPECT_EQ(list.op.entries[0].name, "vol");
  // By default a volume link is listed as the directory it leads to. The root has the same cinum
  // in the new volume, and only its cid is higher.
  EXPECT_EQ(list.op.entries[0].fid.cinum, after.cinum);
  EXPECT_GT(list.op.entries[0].fid.cid, after.cid);
  EXPECT_TRUE(list.op.entries[0].isDirectory());
  list.isFuseCall = list.showVols = true;
  list.op.cookie = 0;
  EXPECT_EQ(Run(&list), 0);
  ASSERT_EQ(list.op.entries.size(), 3u);  // with "." and ".."
  EXPECT_TRUE(list.op.entries[2].isVolLink());
  EXPECT_EQ(list.op.entries[2].volAttr->volName, "Moving");
}

// ---- Files and directories

TEST_F(AsyncNamesTest, Opening) {
  const InodeRef file = MakeFile(dir_, "file");
  ClientOpenWA open;
  open.fid = file->primaryFid();
  open.failIfNotRegular = true;
  EXPECT_EQ(Run(&open), 0);
  EXPECT_EQ(open.inode.get(), file.get());
  open.fid = dir_;
  EXPECT_EQ(Run(&open), EINVAL);
  // The inode of the first open must not be left in the reused work area after a failure.
  EXPECT_FALSE(open.inode);
  open.failIfNotRegular = false;
  EXPECT_EQ(Run(&open), 0);
  open.fid.uniq += 1;
  EXPECT_EQ(Run(&open), ESTALE);
}

TEST_F(AsyncNamesTest, LostReplyOfACreate) {
  clk::TestTime time;
  time.SkipSleeps();
  // The server creates the file, but the reply is lost with the connection. The client sends the
  // request again, hence two of them, and has to take the file for its own instead of reporting
  // EEXIST.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = CreateProc, .reply = false, .close = true});
  CreateOp create(dir_, "file");
  EXPECT_EQ(Send(&create), 0);
  ASSERT_TRUE(create.inode);
  EXPECT_EQ(Requests(CreateProc), 2u);
  CreateOp second(dir_, "file");
  EXPECT_EQ(Send(&second), EEXIST);
  EXPECT_EQ(second.inode.get(), create.inode.get());
}

TEST_F(AsyncNamesTest, NamesThatExist) {
  const Fid sub = MakeDirs("sub");
  MakeFile(dir_, "file");
  cluster_->Order("volume Existing 1");
  ASSERT_EQ(createVolLink(*client_, "Existing", dir_, "vol", true, false), 0);
  ASSERT_EQ(createSymlink(*client_, dir_, "sub", "link", nullptr), 0);
  ASSERT_EQ(createSymlink(*client_, dir_, "file", "toFile", nullptr), 0);
  ASSERT_EQ(createSymlink(*client_, dir_, "/vexa/other/x", "away", nullptr), 0);
  GetVolumeRootFidAndAttrWA volume;
  volume.link = {.name = "Existing", .type = VolLinkAttrTypeWritable};
  ASSERT_EQ(volume.Wait(*client_), 0);
  // A plain directory is EEXIST, but its id is given. A link to a directory or a volume counts as
  // success, with the id of what it leads to. Where child is empty, it isn't checked.
  const struct {
    const char* name;
    int expected;
    Fid child;
  } cases[] = {{"sub", EEXIST, sub}, {"link", 0, sub},       {"vol", 0, volume.fid},
               {"file", EEXIST, {}}, {"toFile", EEXIST, {}}, {"away", ErrOtherCluster, {}}};
  for (const auto& c : cases) {
    MkDirWA mkdir;
    mkdir.op.parent = dir_;
    mkdir.op.name = c.name;
    EXPECT_EQ(Run(&mkdir), c.expected) << c.name;
    if (c.child != Fid()) {
      EXPECT_EQ(mkdir.op.child, c.child) << c.name;
    }
    EXPECT_EQ(mkdir.trailPath, c.expected == ErrOtherCluster ? "/vexa/other/x" : "");
  }
}

// ---- Removal

// Blocking and asynchronous removals go through the tree in the same order, and get equally far.
TEST_F(AsyncNamesTest, RemovalThatFailsMidway) {
  // The links in the tree lead here. The one file must still be there at the end, which shows that
  // removal deletes links without following them.
  const Fid outside = MakeDirs("outside");
  MakeFile(outside, "precious");
  // The number of unlinks that succeed before one is refused; with -1 none is refused.
  for (const int failing : {0, 2, 5, -1}) {
    std::vector<std::pair<std::string, std::string>> removed[2];
    int results[2];
    for (const bool async : {false, true}) {
      // Removals by id don't make the client forget whole paths, which it may know if a round was
      // slow.
      client_->names().ForgetAll();
      const Fid deep = MakeDirs("top/sub/deep");
      const Fid top = MakeDirs("top"), sub = MakeDirs("top/sub");
      for (const Fid& dir : {deep, sub, top}) {
        MakeFile(dir, "f1");
        MakeFile(dir, "f2");
        ASSERT_EQ(createSymlink(*client_, dir, path_ + "/outside", "link", nullptr), 0);
      }
      if (failing >= 0) {
        cluster_->Inject({.program = FileServerProgramId,
                          .procedure = UnlinkProc,
                          .skip = failing,
                          .status = EACCES});
      }
      cluster_->Log();
      RmdirsWA rmdirs;
      rmdirs.parent = dir_;
      rmdirs.name = "top";
      results[async] = async ? Run(&rmdirs) : Rmdirs(*client_, dir_, "top");
      for (const test::Request& r : cluster_->Requests(FileServerProgramId)) {
        if (r.procedure == UnlinkProc) {
          removed[async].emplace_back("unlink", r.As<UnlinkRequest>().name());
        } else if (r.procedure == RmdirProc) {
          removed[async].emplace_back("rmdir", r.As<RmdirRequest>().name());
        }
      }
      EXPECT_EQ(Names(dir_).count("top"), failing >= 0 ? 1u : 0u);
      if (failing >= 0) {
        // The injected refusal is used up, so a second try removes what was left, and the next
        // round can build the same tree.
        EXPECT_EQ(Run(&rmdirs), 0);  // the rest
      }
    }
    EXPECT_EQ(results[0], failing >= 0 ? EACCES : 0);
    EXPECT_EQ(results[1], results[0]);
    EXPECT_EQ(removed[1], removed[0]);
    const auto isUnlink = [](const auto& r) { return r.first == "unlink"; };
    // Three directories with two files and a link each make nine unlinks. The refused one is
    // logged as well, so with failing at 2 there are three.
    EXPECT_EQ(std::count_if(removed[0].begin(), removed[0].end(), isUnlink),
              failing >= 0 ? failing + 1 : 9);
  }
  EXPECT_EQ(Names(outside).size(), 1u);

  // Without a name, only what is in the directory.
  RmdirsWA rmdirs;
  rmdirs.parent = dir_;
  EXPECT_EQ(Run(&rmdirs), 0);
  EXPECT_TRUE(Names(dir_).empty());
  rmdirs.name = "none";
  EXPECT_EQ(Run(&rmdirs), ENOENT);
}

TEST_F(AsyncNamesTest, HiddenNames) {
  for (const bool inPhantomDir : {false, true}) {
    g_clientSettings.usePhantomFilesDir = inPhantomDir;
    InodeRef file = MakeFile(dir_, "file");
    MakeHiddenWA hide;
    hide.parent = dir_;
    hide.name = "file";
    hide.child = file->primaryFid();
    GetPhantomFilesDirFidWA phantom;
    phantom.anyOfVolume = dir_;
    EXPECT_EQ(Run(&phantom), inPhantomDir ? 0 : EOPNOTSUPP);
    const Fid home = inPhantomDir ? phantom.dir : dir_;
    // A rename to another name of the same file would leave both.
    const std::string foreseen =
        ".fusefile." + std::to_string(hide.child.cinum) + '.' + std::to_string(hide.child.uniq);
    EXPECT_EQ(Link(*client_, hide.child, home, foreseen), 0);
    EXPECT_EQ(Run(&hide), 0);
    EXPECT_EQ(Names(home).size(), 2u);
    EXPECT_EQ(Names(dir_).size(), inPhantomDir ? 0u : 2u);

    VexClntFileAttr attr;
    EXPECT_EQ(GetAttr(*client_, hide.child, &attr, true), 0);
    file.reset();
    // Letting go of the last reference makes the client unlink the hidden name in the background.
    // Only that name may go; the test's own link stays.
    client_->itab().WaitForUnlinks();
    EXPECT_EQ(Names(home), std::set{foreseen});
    EXPECT_EQ(Unlink(*client_, home, foreseen), 0);
  }
  g_clientSettings.usePhantomFilesDir = false;
}

// Somebody else gives the name to another file between the lookup and the removal.
TEST_F(AsyncNamesTest, AnotherFileGetsTheHiddenName) {
  for (const bool isOpen : {false, true}) {
    const InodeRef old = MakeFile(dir_, "file");
    InodeRef file = MakeFile(dir_, "new");
    const Fid fid = file->primaryFid();
    // "file" now names the new file, while hide.child below still has the id of the old one, as
    // after an outdated lookup.
    ASSERT_EQ(Rename(*client_, dir_, "new", dir_, "file"), 0);
    if (!isOpen) file.reset();
    MakeHiddenWA hide;
    hide.parent = dir_;
    hide.name = "file";
    hide.child = old->primaryFid();
    EXPECT_EQ(Run(&hide), 0);
    VexClntFileAttr attr;
    if (isOpen) {
      // Somebody holds the new file, so it must live on under a hidden name, though the caller
      // meant the old one.
      EXPECT_EQ(GetAttr(*client_, fid, &attr, true), 0);
    }
    file.reset();
    client_->itab().WaitForUnlinks();
    EXPECT_TRUE(Names(dir_).empty());
  }
}

// Somebody else makes the directory after it wasn't found, and the servers only say that it exists.
TEST_F(AsyncNamesTest, HiddenNamesHaveAnOthersDirectory) {
  g_clientSettings.usePhantomFilesDir = client_->isFuseClient = true;
  GetPhantomFilesDirFidWA phantom;
  phantom.anyOfVolume = dir_;
  EXPECT_EQ(phantom.Wait(*client_), 0);
  const Fid made = phantom.dir;
  // With empty caches the client asks again, is told that there is no directory, tries to make one
  // and hears that it exists. It then has to look once more and find the one from before, without
  // a second MkdirSU.
  client_->names().ForgetAll();
  cluster_->Inject({.program = 28, .procedure = PathWalkPlusProc, .status = ENOENT});
  cluster_->Inject({.program = 28, .procedure = MkdirSUProc, .status = EEXIST});
  cluster_->Log();
  EXPECT_EQ(Run(&phantom), 0);
  EXPECT_EQ(phantom.dir, made);
  EXPECT_EQ(Requests(MkdirSUProc), 1u);
  g_clientSettings.usePhantomFilesDir = client_->isFuseClient = false;
}

// Others can make something in the place of a user's directory for hidden files. That neither keeps
// him from removing open files nor shows them to anybody.
TEST_F(AsyncNamesTest, HiddenNamesWithoutADirectory) {
  g_clientSettings.usePhantomFilesDir = true;
  const auto makeDir = [](const Fid& parent, const std::string& name, uint32_t mode) {
    MkdirOp op(parent, name);
    op.attr.mode = mode;
    EXPECT_EQ(op.Wait(*client_), 0);
    return op.child;
  };
  struct Case {
    const char* what;
    std::function<void(const Fid& all)> prepare;
    // Tells whether what was put at "0" serves the user with uid 0 as his directory. If not, the
    // hidden name stays beside the old one.
    bool isUsed = false;
  };
  const Case cases[] = {
      {"his own", [&](const Fid& all) { makeDir(all, "0", 0700); }, true},
      {"another's",
       [&](const Fid& all) {
         VexClntFileAttr attr;
         attr.mask = UserBit;
         attr.uid = 5;
         EXPECT_EQ(SetAttr(*client_, makeDir(all, "0", 0700), attr, false, false, nullptr), 0);
       }},
      {"open to others", [&](const Fid& all) { makeDir(all, "0", 0711); }},
      {"with inherited expressions",
       [&](const Fid& all) {
         FileACEs aces;
         FileACE& ace = *aces.add_aces();
         ace.set_accesstype(AceLookupDir);
         ace.set_boolexp("p");
         EXPECT_EQ(SetXAttr(*client_, makeDir(all, "0", 0700), "ace", aces.SerializeAsString()), 0);
       },
       true},
      {"a file", [&](const Fid& all) { MakeFile(all, "0"); }},
      {"a volume, perhaps out of reach",
       [&](const Fid& all) {
         cluster_->Order("volume away 1");
         EXPECT_EQ(createVolLink(*client_, "away", all, "0", true, false), 0);
       }},
      {"a link to nowhere",
       [&](const Fid& all) {
         Fid link;
         EXPECT_EQ(createSymlink(*client_, all, "nowhere", "0", &link), 0);
       }},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    // c refers to the element of the array itself, so the difference is its index: taken0, taken1
    // and so on, a fresh volume for each case.
    const std::string name = "taken" + std::to_string(&c - cases);
    cluster_->Order("volume " + name + " 1");
    GetVolumeRootFidAndAttrWA volume;
    volume.link = {.name = name, .type = VolLinkAttrTypeWritable};
    ASSERT_EQ(volume.Wait(*client_), 0);
    const Fid all = makeDir(volume.fid, kPhantomFilesDir, 01777);
    c.prepare(all);
    cluster_->Log();
    const auto staysInPlace = [&] {
      // The file of the previous call was let go when the lambda returned, and its hidden name is
      // unlinked in the background. Without this wait it could still be counted.
      client_->itab().WaitForUnlinks();
      const InodeRef file = MakeFile(volume.fid, "file");
      MakeHiddenWA hide;
      hide.parent = volume.fid;
      hide.name = "file";
      hide.child = file->primaryFid();
      EXPECT_EQ(Run(&hide), 0);
      // One name means that the file was renamed within the volume's root; none, that it went into
      // the directory for hidden files.
      return Names(volume.fid).size() == 1;
    };
    EXPECT_EQ(staysInPlace(), !c.isUsed);
    for (const test::Request& request : cluster_->Requests()) {
      EXPECT_EQ(request.body.find("away"), std::string::npos);
    }
    if (!c.isUsed) continue;
    // It is removed a moment later.
    cluster_->Inject({.procedure = RenameProc, .status = ENOENT});
    // The rename into the known directory fails with ENOENT, so the client has to fall back to a
    // name beside the old one.
    EXPECT_TRUE(staysInPlace());
    // The directory is empty by now, since the call above first waited for the unlink of the
    // earlier file; otherwise Rmdir would fail.
    EXPECT_EQ(Rmdir(*client_, all, "0"), 0);
    EXPECT_TRUE(staysInPlace());
  }
  g_clientSettings.usePhantomFilesDir = false;
}

// ---- Streams

// Closes wait for reads; nobody waits for the closes.
TEST_F(AsyncNamesTest, TwoClosesWhileReadingAhead) {
  constexpr uint32_t kLength = 1 << 20;
  InodeRef file = test::NewFile(*client_, {});
  test::Store(*client_, file.get(), 0, std::string(4 * kLength, 'x'));
  // The delay keeps the reads under way while the closes and the walks below are started.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = FileReadMCProc, .times = -1, .delayMs = 100});
  constexpr int kQids[] = {kQid, kQid + 1};
  std::unique_ptr<InodePlus> streams[2];
  std::string buffers[2];
  std::optional<Started> reads[2], closes[2];
  for (int i : {0, 1}) {
    streams[i] = std::make_unique<InodePlus>(file, INPUT_STREAM, nullptr);
    streams[i]->readAhead(0, 4 * kLength, kLength / 2);
    buffers[i].resize(kLength);
    // i is taken by value, as the lambda may run on its queue after the loop variable has gone.
    reads[i].emplace(kQids[i], [&, i](DispatchCallback cb, void* arg) {
      preadAsync(streams[i].get(), {.pos = 0, .length = kLength}, buffers[i].data(), cb, arg);
    });
  }
  for (int i : {0, 1}) {
    closes[i].emplace(kQids[i], [&, i](DispatchCallback cb, void* arg) {
      closeAsync(streams[i].get(), true, cb, arg);
    });
  }
  // Other operations of these queues go on meanwhile.
  LookupFidWA lookup;
  lookup.path = path_;
  lookup.options.skipCache = true;
  for (int qid : kQids) {
    // If a close blocked the thread of its queue until the reads end, this walk would be stuck
    // behind it.
    EXPECT_EQ(Started(qid, [&](DispatchCallback cb, void* arg) { lookup.Start(*client_, cb, arg); })
                  .Wait(),
              0);
  }
  for (int i : {0, 1}) {
    EXPECT_EQ(reads[i]->Wait(), static_cast<int>(kLength));
    EXPECT_TRUE(buffers[i] == std::string(kLength, 'x'));
    EXPECT_EQ(closes[i]->Wait(), 0);
    EXPECT_EQ(streams[i]->inode(), nullptr);
  }
}

}  // namespace
}  // namespace vexa::fs
