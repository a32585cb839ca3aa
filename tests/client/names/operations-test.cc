// Operations on names and attributes, one by one, against the local cluster: what they answer, what
// they leave in the caches, and what becomes of them when a reply is lost.

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/manyfiles.h"

namespace vexa::fs {
namespace {

// Runs name and attribute operations through the client against a test cluster and checks three
// things: the answer, what later lookups find, and which requests went out. The fixture makes one
// directory per test, kept as `path_` and `dir_`, and the helpers create and look up names in it.
// A test starts the cluster's log or injects a fault before the call under test, then reads the
// logged requests afterwards. Lookups that skip the cache show what the servers hold, plain ones
// also what the client remembers. Tests of removal run the same steps with `Rmdirs` and
// `RmdirsBatched`, whose errors differ in places.
class OperationsTest : public test::ClientTest {
 protected:
  // Each test has a directory of its own.
  void SetUp() override {
    // The running test's name serves as the directory's name, so tests can use names such as
    // "file" or "top" again without meeting each other's entries.
    path_ = std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    ASSERT_EQ(TraverseAndCreateDirs(*client_, path_, "", {.attr = WithMode(0755)}, &dir_, nullptr),
              0);
    // Called after the directory is made, so that the requests for making it stay out of what the
    // tests count.
    cluster_->Log();
  }

  // Leaves the mask alone. That is enough for making directories, but a caller that passes the
  // result to `SetAttr` has to set `ModeBit` itself, as the "setattr" case below does.
  static VexClntFileAttr WithMode(uint32_t mode) {
    VexClntFileAttr attr;
    attr.mode = mode;
    return attr;
  }
  // Returns the op's inode also when the call fails: with EEXIST it is the file that was there
  // already, with EISDIR or EPROTO it is empty. An unexpected error fails the test but doesn't
  // stop it, so callers that need the file must check the reference.
  static InodeRef Create(const Fid& dir, const std::string& name, int expected = 0) {
    CreateOp op(dir, name);
    op.attr.mode = 0644;
    EXPECT_EQ(op.Wait(*client_), expected) << name;
    return op.inode;
  }
  // `name` is relative to `dir_` and may have several parts. Links in the middle are followed, but
  // a link at the end gives its own fid, since `resolveLast` is false. Pass `skipCache` to learn
  // what the servers hold rather than what this client remembers.
  Fid Lookup(const std::string& name, int expected = 0, bool skipCache = false) {
    WalkResult found;
    const LookupOptions options = {.startFid = &dir_, .resolveLast = false, .skipCache = skipCache};
    EXPECT_EQ(LookupFid(*client_, name, options, &found), expected) << name;
    return found.fid;
  }
  // Counts what is in the cluster's log, so a test either calls `Log` before the step it measures
  // or compares two counts.
  static size_t Requests(int procedure = 0) {
    return cluster_->Requests(FileServerProgramId, procedure).size();
  }

  std::string path_;
  Fid dir_;
};

TEST_F(OperationsTest, MainRoad) {
  const InodeRef made = Create(dir_, "file");
  ASSERT_TRUE(made);
  EXPECT_EQ(made->fattr().mode, 0644u);
  // Taken after the creation: if the count stays the same over the lookup, the creation itself has
  // left the name in the cache.
  const size_t before = Requests();
  EXPECT_EQ(Lookup("file"), made->primaryFid());  // remembered
  EXPECT_EQ(Requests(), before);

  int err = 0;
  InodeRef opened = Open(*client_, path_ + "/file", nullptr, true, nullptr, &err);
  EXPECT_EQ(err, 0);
  // The same object, not just the same fid: whoever opens the file shares one inode, whether by
  // path or by fid.
  EXPECT_EQ(opened.get(), made.get());
  EXPECT_EQ(*opened->name(), path_ + "/file");
  EXPECT_EQ(Open(*client_, made->primaryFid(), true, &err).get(), made.get());

  // The fourth argument asks for a regular file. With true a directory is refused with EINVAL,
  // with false the same path opens.
  EXPECT_FALSE(Open(*client_, path_, nullptr, true, nullptr, &err));
  EXPECT_EQ(err, EINVAL);
  EXPECT_TRUE(Open(*client_, path_, nullptr, false, nullptr, &err));
  EXPECT_FALSE(Open(*client_, path_ + "/none", nullptr, true, nullptr, &err));
  EXPECT_EQ(err, ENOENT);

  VexClntFileAttr attr;
  // The mask says which fields count. `fileSize` takes effect through `TruncateBit`, so the empty
  // file grows to 77 bytes.
  attr.mask = ModeBit | MtimeBit | TruncateBit;
  attr.mode = 0600;
  attr.mtime = 2005;
  attr.fileSize = 77;
  VexClntFileAttr after;
  EXPECT_EQ(SetAttr(*client_, made->primaryFid(), attr, true, true, &after), 0);
  EXPECT_EQ(after.mode, 0600u);
  EXPECT_EQ(after.fileSize, 77u);
  // `SetAttr` was given a fid, not this inode, yet the open file must show the new size at once.
  EXPECT_EQ(made->fileSize(), 77u);
  EXPECT_EQ(GetAttr(*client_, made->primaryFid(), &after), 0);
  EXPECT_EQ(after.mode, 0600u);
  uint64_t size = 0;
  EXPECT_EQ(GetFileSize(*client_, made->primaryFid(), &size), 0);
  EXPECT_EQ(size, 77u);
}

// Another machine may make the same name within the same 100 us. Only one of the two may take the
// file for its own: names are used as locks.
TEST_F(OperationsTest, OthersFileWithTheSameTime) {
  const Fid lock = Create(dir_, "lock")->primaryFid();
  uint32_t sec, husec;
  // Times never repeat, so asking often takes them ahead of the clock: the next one is known.
  int asked = 0;
  // At one step of 100 us a call, 100,000 calls cover 10 s, more than the loop should take, so the
  // times handed out no longer depend on the clock. The loop then goes on until the last digit is
  // 9, so that the next time falls on a whole millisecond.
  do {
    GetTime(&sec, &husec);
  } while (++asked < 100'000 || husec % 10 != 9);
  VexClntFileAttr others;
  others.mask = MtimeBit | AtimeBit;
  // File times are in milliseconds, `husec` in units of 100 us. After 1239 comes 1240, which is
  // 124 ms, and 1239 / 10 + 1 is 124 as well. After 9999 the sum gives 1000 ms, which carries into
  // the next second correctly.
  others.mtime = others.atime = uint64_t{sec} * 1000 + husec / 10 + 1;
  ASSERT_EQ(SetAttr(*client_, lock, others, false, false, nullptr), 0);
  // This creation gets the very time that the file now bears. Equal times alone must not make the
  // client believe that the file is its own.
  Create(dir_, "lock", EEXIST);
}

TEST_F(OperationsTest, ExistingNames) {
  const InodeRef file = Create(dir_, "file");
  // The caller that loses still gets the existing file, as the same inode object.
  EXPECT_EQ(Create(dir_, "file", EEXIST).get(), file.get());
  Fid link;
  ASSERT_EQ(createSymlink(*client_, dir_, "file", "link", &link), 0);
  EXPECT_EQ(createSymlink(*client_, dir_, "file", "link", &link), EEXIST);
  std::string target;
  EXPECT_EQ(Readlink(*client_, link, &target), 0);
  EXPECT_EQ(target, "file");
  EXPECT_EQ(Readlink(*client_, file->primaryFid(), &target), EINVAL);
  // Leads to the test's own directory by an absolute path, for the `mkdir("up")` below.
  ASSERT_EQ(createSymlink(*client_, dir_, path_, "up", nullptr), 0);

  // Gives the error together with the fid, so that one comparison shows both that an existing
  // directory counts as success and which directory was found.
  const auto mkdir = [&](const char* name) {
    Fid made;
    const int err =
        TraverseAndCreateDirs(*client_, path_, name, {.attr = WithMode(0755)}, &made, nullptr);
    return std::pair(err, made);
  };
  const Fid sub = mkdir("sub").second;
  EXPECT_EQ(mkdir("sub"), std::pair(0, sub));
  EXPECT_EQ(mkdir("up"), std::pair(0, dir_));  // behind the link
  EXPECT_EQ(mkdir("link").first, ENOTDIR);
  EXPECT_EQ(mkdir("file").first, ENOTDIR);
  EXPECT_FALSE(Create(dir_, "sub", EISDIR));

  // Links and what they lead to aren't mixed up, whichever was asked for first.
  for (int round = 0; round < 2; ++round) {
    // In the first round the link's own fid is asked for before its target, in the second after
    // it. A cache that kept one entry for both would answer one of them wrongly.
    EXPECT_EQ(Lookup("link"), link);
    int err = 0;
    EXPECT_EQ(Open(*client_, path_ + "/link", nullptr, true, nullptr, &err).get(), file.get());
  }

  EXPECT_EQ(Link(*client_, file->primaryFid(), dir_, "other"), 0);
  EXPECT_EQ(Lookup("other"), file->primaryFid());
  // Making the link must also refresh the attributes of the inode that is held here, without
  // another `GetAttr`.
  EXPECT_EQ(file->fattr().nlink, 2);
  EXPECT_EQ(Link(*client_, file->primaryFid(), dir_, "sub"), EEXIST);
  EXPECT_EQ(Unlink(*client_, dir_, "other"), 0);
  Lookup("other", ENOENT);
  EXPECT_EQ(Unlink(*client_, dir_, "sub"), EISDIR);
  EXPECT_EQ(Rmdir(*client_, dir_, "sub"), 0);
}

TEST_F(OperationsTest, Trees) {
  Fid fid;
  ASSERT_EQ(
      TraverseAndCreateDirs(*client_, path_ + "/a/b", "c", {.attr = WithMode(0500)}, &fid, nullptr),
      0);
  VexClntFileAttr attr;
  EXPECT_EQ(GetAttr(*client_, fid, &attr), 0);
  EXPECT_EQ(attr.mode & 0777, 0500u);
  // The mode that was asked for goes to the last directory unchanged. The ones on the way get 0700
  // instead of 0500, as their owner couldn't make the next directory in them without write
  // permission.
  EXPECT_EQ(GetAttr(*client_, Lookup("a/b"), &attr), 0);
  EXPECT_EQ(attr.mode & 0777, 0700u);  // can be entered
  EXPECT_EQ(Lookup("a/b/c"), fid);

  // The second time nothing is made. Below a link, directories are made where the link leads.
  Fid again;
  EXPECT_EQ(TraverseAndCreateDirs(*client_, path_ + "/a/b", "c", {}, &again, nullptr), 0);
  EXPECT_EQ(again, fid);
  ASSERT_EQ(createSymlink(*client_, dir_, "a", "link", nullptr), 0);
  EXPECT_EQ(TraverseAndCreateDirs(*client_, path_ + "/link/x", "", {.attr = WithMode(0755)}, &fid,
                                  nullptr),
            0);
  // Asks the servers, so the answer can't come from what the client noted while it went through
  // the link.
  EXPECT_EQ(Lookup("a/x", 0, true), fid);

  const MkdirsOptions only = {.attr = WithMode(0755), .createIntermediate = false};
  EXPECT_EQ(TraverseAndCreateDirs(*client_, path_ + "/none", "d", only, &fid, nullptr), ENOENT);
  Create(dir_, "file");
  EXPECT_EQ(TraverseAndCreateDirs(*client_, path_, "file", {}, &fid, nullptr), ENOTDIR);
  EXPECT_EQ(TraverseAndCreateDirs(*client_, path_ + "/file/x", "y", {}, &fid, nullptr), ENOTDIR);
  // The first part has 4091 characters; with a slash and the four of the last name the path comes
  // to 4096. The length has to be judged for both parts together.
  EXPECT_EQ(
      TraverseAndCreateDirs(*client_, "/" + std::string(4090, 'x'), "1234", {}, &fid, nullptr),
      EINVAL);

  // Somebody else removes a directory that is remembered.
  const Fid old = Lookup("a/x");
  // A new instance has caches of its own, so `client_` doesn't see the removal and still remembers
  // `a/x` when it is asked to make `y` below it.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_EQ(Rmdir(*other, Lookup("a"), "x"), 0);
  ReleaseClient(other, WhenUnused::kPurge);
  EXPECT_EQ(
      TraverseAndCreateDirs(*client_, path_ + "/a/x", "y", {.attr = WithMode(0755)}, &fid, nullptr),
      0);
  // The remembered directory is gone, so `x` must have been made anew, with another fid. The
  // lookup skips the cache because the old entry is what is in doubt.
  EXPECT_NE(Lookup("a/x", 0, true), old);
}

// The connection closes after the request was applied: it is sent again.
TEST_F(OperationsTest, OneReplyLost) {
  clk::TestTime time;
  // Waits between tries pass in test time, so that the resends don't slow the test down.
  time.SkipSleeps();
  Create(dir_, "gone");
  Create(dir_, "old");
  Fid empty;
  ASSERT_EQ(
      TraverseAndCreateDirs(*client_, path_, "empty", {.attr = WithMode(0755)}, &empty, nullptr),
      0);
  const InodeRef file = Create(dir_, "file");
  const Fid fid = file->primaryFid();
  cluster_->Order("volume Lost 1");
  const VolumeMount mount = {.parent = dir_, .name = "mount", .volName = "Lost"};
  // The first request has removed the name already, so the second finds nothing. With `isKnown`
  // set the op still answers 0.
  const auto remove = [&](const char* name, bool isDirectory) {
    RemoveOp op(dir_, name, isDirectory);
    op.isKnown = true;
    return op.Wait(*client_);
  };
  // The cases run in this order on one directory and build on each other. By the time of "readdir"
  // it holds new, pipe, made, link, second, newer and file, which are the 7 entries expected
  // there. "mount" and "unmount" come later and would change that number. A case added before
  // "readdir" that leaves a name behind changes it too.
  const struct {
    const char* what;
    int procedure;
    std::function<int()> call;
    int expected;
  } cases[] = {
      {"create", CreateProc, [&] { return Create(dir_, "new") ? 0 : EIO; }, 0},
      {"device", CreateDevProc,
       [&] {
         CreateOp op(dir_, "pipe");
         op.isDevice = true;
         op.attr.filesubType = FSTDevPipe;
         return op.Wait(*client_);
       },
       0},
      {"mkdir", MkdirSUProc,
       [&] {
         Fid made;
         return TraverseAndCreateDirs(*client_, path_, "made", {}, &made, nullptr);
       },
       0},
      {"symlink", SymlinkProc,
       [&] { return createSymlink(*client_, dir_, "file", "link", nullptr); }, 0},
      {"link", HardLinkProc, [&] { return Link(*client_, fid, dir_, "second"); }, 0},
      {"setattr", SetattrSUProc,
       [&] {
         VexClntFileAttr attr = WithMode(0600);
         attr.mask = ModeBit;
         return SetAttr(*client_, fid, attr, false, false, nullptr);
       },
       0},
      {"rename", RenameProc, [&] { return Rename(*client_, dir_, "old", dir_, "newer"); }, ENOENT},
      {"unlink", UnlinkProc, [&] { return remove("gone", false); }, 0},
      {"rmdir", RmdirProc, [&] { return remove("empty", true); }, 0},
      {"getattr", GetattrProc,
       [&] {
         VexClntFileAttr attr;
         return GetAttr(*client_, fid, &attr, true);
       },
       0},
      {"walk", PathWalkPlusProc, [&] { return Lookup("file", 0, true) == fid ? 0 : EIO; }, 0},
      {"readdir", ReaddirProc,
       [&] {
         std::vector<VexClntFileAttr> entries;
         const int err = Readdir(*client_, dir_, {}, &entries);
         return entries.size() == 7 ? err : EIO;
       },
       0},
      {"mount", VolMountProc, [&] { return MountVolume(*client_, mount); }, 0},
      {"unmount", VolUnmountProc, [&] { return UnmountVolume(*client_, mount); }, 0},
  };
  for (const auto& c : cases) {
    cluster_->Log();
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = c.procedure, .reply = false, .close = true});
    EXPECT_EQ(c.call(), c.expected) << c.what;
    // Exactly two: the request whose reply was lost and one more. A third would mean that the
    // client repeats more than it must.
    EXPECT_EQ(Requests(c.procedure), 2u) << c.what;
  }
  // The answers above could be right while the directory is wrong, so the result of each change is
  // looked up on the servers.
  for (const char* name : {"new", "pipe", "made", "link", "second", "newer", "file"}) {
    Lookup(name, 0, true);
  }
  for (const char* name : {"old", "gone", "empty", "mount"}) Lookup(name, ENOENT, true);

  // Somebody else was faster.
  ASSERT_EQ(createVolLink(*client_, "Lost", dir_, "mount", true, false), 0);
  // Unlike in the cases above, the request is dropped before it is applied. The second try then
  // meets a link with the wanted name and volume that this client didn't make, and it must report
  // EEXIST instead of success.
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = VolMountProc,
                    .apply = false,
                    .reply = false,
                    .close = true});
  EXPECT_EQ(MountVolume(*client_, mount), EEXIST);
}

// All requests of a walk are made as the walk's user.
TEST_F(OperationsTest, WalksForANamedUser) {
  const char* const kUser = "daemon";  // 1 on every Unix
  Create(dir_, "f");
  ASSERT_EQ(createSymlink(*client_, dir_, "f", "l", nullptr), 0);
  cluster_->Log();
  // The link comes first, so that its target has to be read with a request of its own. The
  // repeated "/f" leaves just the attributes to fetch, which gives the `GetattrProc` request
  // checked below.
  for (const char* name : {"/l", "/f", "/f"}) {  // the last from the caches, except for attributes
    WalkResult found;
    EXPECT_EQ(LookupFid(*client_, path_ + name, {.needAttrs = true, .username = kUser}, &found), 0);
  }
  // The second parameter is there to let the compiler deduce `Request`, the type as which the
  // logged requests are parsed.
  const auto check = [&]<typename Request>(int procedure, const Request&) {
    const auto requests = cluster_->Requests(FileServerProgramId, procedure);
    // Without this the loop would pass also if no such request had been sent.
    EXPECT_FALSE(requests.empty()) << procedure;
    for (const test::Request& r : requests) {
      EXPECT_EQ(r.As<Request>().creds().uid(), 1u) << procedure;
    }
  };
  check(PathWalkPlusProc, PathWalkPlusRequest());
  check(ReadlinkProc, ReadlinkRequest());
  check(GetattrProc, GetattrRequest());
}

// A caller that finds a file which another has just made doesn't take it for its own.
TEST_F(OperationsTest, TwoCreators) {
  std::vector<std::thread> threads;
  std::atomic<int> winners{0};
  for (int round = 0; round < 50; ++round) {
    winners = 0;
    for (int i = 0; i < 4; ++i) {
      // The name is copied into the closure because it is built for this thread; the rest is
      // captured by reference and stays alive, since the threads are joined within the round.
      threads.emplace_back([&, name = "f" + std::to_string(round)] {
        CreateOp op(dir_, name);
        const int err = op.Wait(*client_);
        EXPECT_TRUE(err == 0 || err == EEXIST) << err;
        // Losers must get the file as well, so that they can go on with the one that exists.
        EXPECT_TRUE(op.inode);
        if (err == 0) ++winners;
      });
    }
    for (std::thread& t : threads) t.join();
    threads.clear();
    // Two winners would mean that two callers believe they hold the same lock; none would mean
    // that nobody knows who made the file.
    EXPECT_EQ(winners, 1);
  }
}

TEST_F(OperationsTest, RepliesThatMakeNoSense) {
  const Fid file = Create(dir_, "file")->primaryFid();
  const struct {
    const char* what;
    int procedure;
    std::function<int()> call;
    int expected;
  } cases[] = {
      {"create", CreateProc, [&] { return Create(dir_, "x", EPROTO) ? 0 : EPROTO; }, EPROTO},
      {"mkdir", MkdirSUProc,
       [&] {
         MkdirOp op(dir_, "y");
         return op.Wait(*client_);
       },
       EINVAL},
      {"getattr", GetattrProc,
       [&] {
         VexClntFileAttr attr;
         return GetAttr(*client_, file, &attr, true);
       },
       EPROTO},
      {"walk", PathWalkPlusProc,
       [&] {
         WalkResult found;
         return LookupFid(*client_, path_, {.skipCache = true}, &found);
       },
       EPROTO},
      {"readdir", ReaddirProc,
       [&] {
         std::vector<VexClntFileAttr> entries;
         return Readdir(*client_, dir_, {}, &entries);
       },
       EPROTO},
  };
  // The length is given because the string contains a zero byte, at which the constructor without
  // a length would stop.
  const std::string onlyStatus("\x08\x00", 2);
  for (const auto& c : cases) {
    // A listing asks more than once, for larger and larger pages.
    cluster_->Inject({.program = FileServerProgramId,
                      .procedure = c.procedure,
                      .times = c.procedure == ReaddirProc ? 3 : 1,
                      .body = onlyStatus});
    EXPECT_EQ(c.call(), c.expected) << c.what;
  }
}

// ---- Listings and removal of trees

TEST_F(OperationsTest, FortyThousandEntries) {
  constexpr int kEntries = 40'000;
  ASSERT_EQ(test::MakeFiles(*client_, dir_, kEntries), kEntries);
  cluster_->Log();
  std::vector<VexClntFileAttr> entries;
  ASSERT_EQ(Readdir(*client_, dir_, {.path = path_}, &entries), 0);
  std::set<std::string> names;
  for (const VexClntFileAttr& entry : entries) {
    // A listing brings the attributes along, so callers needn't ask for each entry.
    EXPECT_TRUE(entry.valid && entry.isRegular());
    names.insert(entry.name);
  }
  EXPECT_EQ(entries.size(), kEntries);
  // Compared with the number of entries, the set shows that none was listed twice where one page
  // ends and the next begins.
  EXPECT_EQ(names.size(), kEntries);
  std::vector<uint32_t> sizes;
  for (const test::Request& r : cluster_->Requests(FileServerProgramId, ReaddirProc)) {
    sizes.push_back(r.As<ReaddirRequest>().bytecount());
  }
  ASSERT_GT(sizes.size(), 3u);
  // Pages grow by a factor of four, 64 KiB, 256 KiB, 1 MiB, and then stay at that size.
  EXPECT_EQ(std::vector(sizes.begin(), sizes.begin() + 4),
            (std::vector<uint32_t>{65536, 262144, 1048576, 1048576}));

  ReaddirOp some(dir_);
  EXPECT_EQ(ReaddirLite(*client_, &some, 10), 0);
  EXPECT_EQ(some.entries.size(), 10u);
  EXPECT_EQ(some.entries[9].name, entries[9].name);
  // A page holds far more than 10 entries. The cookie must be that of the tenth entry and not that
  // of the page's end, or the next call would leave out what was cut off.
  EXPECT_EQ(some.cookie, entries[9].offset);
  EXPECT_FALSE(some.eod);
  // The same op goes on from its cookie and its entries are replaced, so index 0 is now the
  // eleventh entry of the directory.
  EXPECT_EQ(ReaddirLite(*client_, &some, 5), 0);
  EXPECT_EQ(some.entries[0].name, entries[10].name);
}

// An entry with long attributes may not fit into what is left of a page.
TEST_F(OperationsTest, EmptyPageInTheMiddle) {
  constexpr int kEntries = 3000;
  ASSERT_EQ(test::MakeFiles(*client_, dir_, kEntries), kEntries);
  cluster_->Log();
  // The first page arrives as usual; the second comes without entries and without the mark for the
  // end of the directory.
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = ReaddirProc,
                    .skip = 1,
                    .body = std::string("\x08\x00", 2)});
  std::vector<VexClntFileAttr> entries;
  EXPECT_EQ(Readdir(*client_, dir_, {}, &entries), 0);
  EXPECT_EQ(entries.size(), kEntries);
  std::vector<ReaddirRequest> requests;
  for (const test::Request& r : cluster_->Requests(FileServerProgramId, ReaddirProc)) {
    requests.push_back(r.As<ReaddirRequest>());
  }
  ASSERT_GE(requests.size(), 3u);
  // An empty page that isn't the last must not end the listing. The client asks again from the
  // same cookie with four times the room, so that the entry that didn't fit can come.
  EXPECT_EQ(requests[2].cookie(), requests[1].cookie());
  EXPECT_EQ(requests[2].bytecount(), 4 * requests[1].bytecount());
}

TEST_F(OperationsTest, RemovesPageByPage) {
  ASSERT_EQ(test::MakeFiles(*client_, dir_, 3000), 3000);
  // Without a name the directory's contents are removed and the directory itself stays, which is
  // why it can still be listed below.
  EXPECT_EQ(RmdirsBatched(*client_, dir_, nullptr), 0);
  EXPECT_GT(Requests(ReaddirProc), 1u);
  ReaddirOp left(dir_);
  EXPECT_EQ(ReaddirLite(*client_, &left, 0), 0);
  EXPECT_TRUE(left.entries.empty() && left.eod);
}

// Links in the tree, and a directory that is swapped for a link while it is removed, lead to things
// that stay.
TEST_F(OperationsTest, RemovalStaysInTheTree) {
  Fid outside, top, sub;
  ASSERT_EQ(TraverseAndCreateDirs(*client_, path_, "outside", {.attr = WithMode(0755)}, &outside,
                                  nullptr),
            0);
  Create(outside, "precious");
  // Both rounds use the same names, so the first has to clear away `top` and `moved` before it
  // ends.
  for (const bool batched : {false, true}) {
    const auto removal = batched ? &RmdirsBatched : &Rmdirs;
    ASSERT_EQ(TraverseAndCreateDirs(*client_, path_ + "/top", "sub", {.attr = WithMode(0755)}, &sub,
                                    nullptr),
              0);
    top = Lookup("top");
    Create(top, "file");
    Create(sub, "deep");
    ASSERT_EQ(createSymlink(*client_, top, "../outside", "relative", nullptr), 0);
    ASSERT_EQ(createSymlink(*client_, sub, path_ + "/outside", "absolute", nullptr), 0);
    ASSERT_EQ(createSymlink(*client_, dir_, "outside", "link", nullptr), 0);
    // A link that is named itself is refused, not followed and not removed, so it takes an
    // `Unlink` to get rid of it.
    EXPECT_EQ(removal(*client_, dir_, "link"), ENOTDIR);
    EXPECT_EQ(Unlink(*client_, dir_, "link"), 0);

    // After the listing of `top` shows `sub` as a directory, it is moved away.
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = ReaddirProc, .skip = 1, .delayMs = 10'000});
    cluster_->Log();
    std::thread swapper([&] {
      EXPECT_TRUE(cluster_->AwaitRequests(2, FileServerProgramId, ReaddirProc));
      EXPECT_EQ(Rename(*client_, top, "sub", dir_, "moved"), 0);
      EXPECT_EQ(createSymlink(*client_, top, "../outside", "sub", nullptr), 0);
      // Ends the delay once the swap is done, so the removal goes on without waiting the full 10
      // s.
      cluster_->Heal();
    });
    const int err = removal(*client_, dir_, "top");
    swapper.join();
    // Both removals fail, since the tree changed under them, but they notice it at different
    // points. What counts is the next check: nothing behind the link was touched.
    EXPECT_EQ(err, batched ? ENOTEMPTY : ENOTDIR);
    EXPECT_NE(Lookup("outside/precious", 0, true), Fid());
    // A new attempt lists `sub` as the link that it now is and removes it without going through
    // it.
    EXPECT_EQ(removal(*client_, dir_, "top"), 0);
    EXPECT_EQ(removal(*client_, dir_, "moved"), 0);
    Lookup("top", ENOENT, true);
    EXPECT_NE(Lookup("outside/precious", 0, true), Fid());
  }
}

// Users may link any volume. Only where it is mounted, removing the tree removes its files.
TEST_F(OperationsTest, VolumesInARemovedTree) {
  for (const bool batched : {false, true}) {
    const auto removal = batched ? &RmdirsBatched : &Rmdirs;
    // Volumes outlast a round, so each round has its own pair.
    const std::string own = batched ? "OwnB" : "OwnA", other = batched ? "OtherB" : "OtherA";
    Fid top;
    ASSERT_EQ(
        TraverseAndCreateDirs(*client_, path_, "top", {.attr = WithMode(0755)}, &top, nullptr), 0);
    const auto mount = [&](const Fid& dir, const std::string& volume) {
      cluster_->Order("volume " + volume + " 1");
      ASSERT_EQ(MountVolume(*client_, {.parent = dir, .name = volume, .volName = volume}), 0);
    };
    // The mount has moved since its volume's root learned of it.
    mount(dir_, own);
    ASSERT_EQ(Rename(*client_, dir_, own, top, own), 0);
    mount(dir_, other);
    Create(Lookup("top/" + own), "file");
    Create(Lookup(other), "precious");
    // The second link has the same name as the volume's real mount in `dir_`, so a name that
    // matches must not be enough to take it for the mount.
    for (const std::string& name : {std::string("link"), other}) {
      ASSERT_EQ(createVolLink(*client_, other, top, name, true, false), 0);
      EXPECT_EQ(removeRecursive(client_, path_ + "/top/" + name), EINVAL);
    }
    ASSERT_EQ(createVolLink(*client_, "gone", top, "dead", true, false), 0);
    // Puts the way through the link into the cache; the same lookup after the removal must not be
    // answered from there.
    Lookup("top/link/precious");
    {
      const SoftTries soft;
      const std::string place = "place " + std::to_string(Lookup(other).cid);
      // While the volume has no place, its servers can't be reached. Removing a link to it must
      // work all the same. The place is given back before the block ends, as later lookups need
      // the volume.
      cluster_->Order(place + " nowhere");
      EXPECT_EQ(removal(*client_, top, "link"), 0);
      cluster_->Order(place + " fs0 fs1");
    }
    Lookup("top/link/precious", ENOENT);

    // Links are removed also when they are named, even beside the place of the volume, and if the
    // ZUVE only names the mount's directory.
    if (batched) {
      zuve::VolumePropertiesLookupResponse directory;
      dir_.CopyTo(directory.mutable_volproperties()->mutable_mountdirfid());
      // Stays in force for all lookups of volume properties until `Heal` below.
      cluster_->Inject({.program = ZuveProgramId,
                        .procedure = zuve::VolumePropertiesLookupProc,
                        .times = -1,
                        .merge = directory.SerializeAsString()});
    }
    // `top` is not where the volume is mounted, `dir_` is. In `dir_` the directory alone can't
    // tell the link from the mount.
    for (const auto& [dir, path] : {std::pair(top, path_ + "/top"), std::pair(dir_, path_)}) {
      ASSERT_EQ(createVolLink(*client_, other, dir, "named", true, false), 0);
      EXPECT_EQ(removeRecursive(client_, path + "/named"), EINVAL);
      EXPECT_EQ(removal(*client_, dir, "named"), 0);
    }
    cluster_->Heal();
    Lookup("named", ENOENT, true);
    Lookup(other + "/precious", 0, true);
    // Servers keep the place where a volume is mounted.
    EXPECT_EQ(removal(*client_, dir_, "top"), batched ? ENOTEMPTY : EBUSY);
    Lookup("top/" + own + "/file", batched ? 0 : ENOENT, true);
    // When the mount itself is named, both ways remove the files in the volume, and the mount
    // stays until it is unmounted.
    EXPECT_EQ(removal(*client_, top, own.c_str()), EBUSY);
    Lookup("top/" + own + "/file", ENOENT, true);
    ASSERT_EQ(UnmountVolume(*client_, {.parent = top, .name = own, .volName = own}), 0);
    EXPECT_EQ(removal(*client_, dir_, "top"), 0);
    Lookup(other + "/precious", 0, true);
  }
  // The root volume isn't mounted in itself, whatever the ZUVE says.
  const Fid root = client_->GetRootFid();
  zuve::VolumePropertiesLookupResponse reply;
  reply.mutable_volproperties()->set_mounted(true);
  root.CopyTo(reply.mutable_volproperties()->mutable_mountdirfid());
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumePropertiesLookupProc,
                    .merge = reply.SerializeAsString()});
  // With the reply above, this link lies in the very directory that is named as the volume's mount
  // place, which would otherwise speak for a mount.
  ASSERT_EQ(createVolLink(*client_, "vexa.cluster.root", root, "all", true, false), 0);
  EXPECT_EQ(removeRecursive(client_, "/all"), EINVAL);
  // The root directory is shared with the other tests, so the link can't be left there.
  EXPECT_EQ(deleteVolLink(*client_, root, "all"), 0);
}

// Checks the decision alone, with made-up fids. If the place is the link's own fid, it is the
// mount, unless it has several names and its parent is another directory. If the place is just the
// directory, the link must be of the default type, and the directory must not be the volume's own
// root.
TEST_F(OperationsTest, MountsAreToldFromLinks) {
  const Fid dir(1, 20, 1), mount(1, 21, 1), elsewhere(1, 30, 1), root(2, 16, 2);
  constexpr auto kMount = VolLinkAttrTypeDefault;
  const struct {
    const char* what;
    Fid place;
    VolLinkAttributeType type;
    int nlink;
    Fid parent;  // as the link names it
    Fid root;
    bool expected;
  } rows[] = {
      {"the mount", mount, kMount, 1, dir, root, true},
      {"it was moved here", mount, kMount, 1, elsewhere, root, true},
      {"it has a hard link elsewhere", mount, kMount, 2, dir, root, true},
      {"it is a hard link", mount, kMount, 2, elsewhere, root, false},
      {"the ZUVE names the directory", dir, kMount, 1, dir, root, true},
      {"a writable link beside the mount", dir, VolLinkAttrTypeWritable, 1, dir, root, false},
      {"a link to a mirror beside the mount", dir, VolLinkAttrTypeMirror, 1, dir, root, false},
      {"mounted elsewhere", elsewhere, kMount, 1, dir, root, false},
      {"mounted nowhere", {}, kMount, 1, dir, root, false},
      {"the cluster's root", dir, kMount, 1, dir, dir, false},
  };
  for (const auto& row : rows) {
    VexClntFileAttr link;
    link.fid = mount;
    link.nlink = row.nlink;
    link.parentFid = row.parent;
    link.volAttr = std::make_shared<VexClntVolAttr>(VexClntVolAttr{"volume", row.type, mount});
    EXPECT_EQ(IsMount(link, dir, row.root, row.place), row.expected) << row.what;
  }
}

// Servers choose what they tell of entries when nobody asks for their attributes.
TEST_F(OperationsTest, RemovalOfEntriesWithoutTypes) {
  cluster_->Order("volume Untyped 1");
  ASSERT_EQ(MountVolume(*client_, {.parent = dir_, .name = "mount", .volName = "Untyped"}), 0);
  Create(Lookup("mount"), "precious");
  for (const auto removal : {&Rmdirs, &RmdirsBatched}) {
    Fid sub;
    ASSERT_EQ(TraverseAndCreateDirs(*client_, path_ + "/top", "sub", {.attr = WithMode(0755)}, &sub,
                                    nullptr),
              0);
    const Fid top = Lookup("top");
    Create(sub, "deep");
    Create(top, "file");
    ASSERT_EQ(createSymlink(*client_, top, "../mount", "link", nullptr), 0);
    ASSERT_EQ(createVolLink(*client_, "Untyped", top, "volume", true, false), 0);
    // The real listing supplies names, cookies and fids; the reply built from it leaves out the
    // rest, so the removal can't see from it which entries are directories or links.
    ReaddirOp list(top);
    ASSERT_EQ(ReaddirLite(*client_, &list, 0), 0);
    ReaddirResponse untyped;
    untyped.set_status(0);
    // Marks the reply as the whole listing, so the removal doesn't ask for another page.
    untyped.set_eod(true);
    for (const VexClntFileAttr& entry : list.entries) {
      ReaddirEnt* const ent = untyped.add_ent();
      ent->set_name(entry.name);
      ent->set_cookie(entry.offset);
      entry.fid.CopyTo(ent->mutable_node());
    }
    // Meets the first listing of the removal, that of `top`; the one of `sub` is answered as
    // usual.
    cluster_->Inject({.program = FileServerProgramId,
                      .procedure = ReaddirProc,
                      .body = untyped.SerializeAsString()});
    EXPECT_EQ(removal(*client_, dir_, "top"), 0);
    Lookup("top", ENOENT, true);
    Lookup("mount/precious", 0, true);
  }
  // A server's own EXDEV isn't a link.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = PathWalkPlusProc, .status = EXDEV});
  // The error goes to the caller as it is. Taking it for the sign of a link would lead to the
  // wrong kind of removal for a mounted volume.
  EXPECT_EQ(Rmdirs(*client_, dir_, "mount"), EXDEV);
}

// Another machine has moved the directory that is remembered, and made a new one.
TEST_F(OperationsTest, RemovalSparesWhatWasMoved) {
  Fid old, fresh;
  const auto mkdir = [&](VexClient* client, Fid* made) {
    return TraverseAndCreateDirs(*client, path_, "dir", {.attr = WithMode(0755)}, made, nullptr);
  };
  ASSERT_EQ(mkdir(client_, &old), 0);
  Create(old, "precious");
  Lookup("dir");
  // Works with caches of its own, so `client_` goes on remembering "dir" as the old directory.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_EQ(Rename(*other, dir_, "dir", dir_, "kept"), 0);
  ASSERT_EQ(mkdir(other, &fresh), 0);
  ReleaseClient(other, WhenUnused::kPurge);
  // The name now belongs to the new directory. Emptying the remembered fid instead would delete
  // the file in "kept".
  EXPECT_EQ(Rmdirs(*client_, dir_, "dir"), 0);
  Lookup("kept/precious", 0, true);
}

// ---- Files that are removed while they are open

TEST_F(OperationsTest, HiddenNames) {
  // Hidden files are unlinked in the background once they are released, so the listing has to wait
  // for that or it might still show them.
  const auto names = [&] {
    client_->itab().WaitForUnlinks();
    ReaddirOp list(dir_);
    EXPECT_EQ(ReaddirLite(*client_, &list, 0), 0);
    std::set<std::string> result;
    for (const VexClntFileAttr& entry : list.entries) result.insert(entry.name);
    return result;
  };
  // 255 bytes is the usual limit for a name, so a hidden name can't be had by adding something to
  // this one.
  const std::string longName(255, 'n');
  for (const std::string& name : {std::string("file"), longName}) {
    InodeRef file = Create(dir_, name);
    const Fid fid = file->primaryFid();
    EXPECT_EQ(MakeHidden(*client_, dir_, name, fid), 0);
    // The file is still in the directory, under another name, and so keeps its one link and stays
    // readable by fid.
    EXPECT_EQ(names().size(), 1u);
    EXPECT_EQ(names().count(name), 0u);
    VexClntFileAttr attr;
    EXPECT_EQ(GetAttr(*client_, fid, &attr, true), 0);
    EXPECT_EQ(attr.nlink, 1);
    // Dropping the last reference removes the hidden name, and with it the file, so its fid
    // becomes stale.
    file.reset();
    EXPECT_TRUE(names().empty());
    EXPECT_EQ(GetAttr(*client_, fid, &attr, true), ESTALE);
  }

  // Another file has taken the hidden name: it stays.
  InodeRef file = Create(dir_, "file");
  EXPECT_EQ(MakeHidden(*client_, dir_, "file", file->primaryFid()), 0);
  const std::string hidden = *names().begin();
  EXPECT_EQ(Rename(*client_, dir_, hidden, dir_, "elsewhere"), 0);
  Create(dir_, hidden);
  // The file that was open is now called "elsewhere". The removal on release must see that the
  // hidden name leads to a different file, and delete neither.
  file.reset();
  EXPECT_EQ(names(), (std::set<std::string>{hidden, "elsewhere"}));

  // Nobody had it open.
  Create(dir_, "closed");
  // The reference that `Create` returned is gone by now, so no later release would clean up. The
  // file has to disappear right away, which leaves the two names from before.
  EXPECT_EQ(MakeHidden(*client_, dir_, "closed", Lookup("closed")), 0);
  EXPECT_EQ(names().size(), 2u);
}

}  // namespace
}  // namespace vexa::fs
