// Names and attributes as a mount asks for them, against the local cluster: each call in both its
// forms, with the same results.

#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

// What a caller learns: the result of the blocking form or what the callback got, and errno.
struct Outcome {
  // The return value of the blocking form, or the code given to the callback. Zero is success. For
  // a failure some calls tell the error itself, others -1 or 1, so the tests state it apart from
  // `err`.
  int told = 0;
  // Taken from errno only when `told` isn't zero. A success leaves 0 here, whatever errno held.
  int err = 0;
};

// The parameter picks the form: true for the callbacks, false for the blocking calls. Cluster and
// mount are shared by the whole suite, so a test works below `dir_`, a directory that SetUp makes
// for it alone, and has to put back any global setting it changes.
class FuseNamesTest : public testing::TestWithParam<bool> {
 protected:
  // The cluster comes first, since its home directory goes into the environment before the client
  // connects. The handle is then filled in by hand as a mount's: both its type and the client's
  // own flag say so.
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    fs_ = new hdfs_internal;
    fs_->clnt = connectCluster("local", {}, nullptr);
    ASSERT_NE(fs_->clnt, nullptr);
    fs_->type = FUSE;
    fs_->clnt->isFuseClient = true;
    ASSERT_EQ(VexaThreadPool::InitForClient(), 0);
  }
  // The client is released while the cluster still exists, and before the handle that points to it
  // is deleted.
  static void TearDownTestSuite() {
    ReleaseClient(fs_->clnt, WhenUnused::kPurge);
    delete fs_;
    delete cluster_;
  }
  void SetUp() override {
    // Has to come before the directory is made, as isAsync() chooses its suffix. It is set anew
    // for each test because the model test changes it on its way.
    isAsync_ = GetParam();
    // Back to user 0, whoever the test before acted as, so that the test's directory belongs to
    // that user.
    ASSERT_EQ(fusePopulateUserInfo(fs_, 0, 0, 0), 0);
    FuseFid root = FuseFidOf(client().GetRootFid());
    FuseFileAttr attr;
    // For a parameterized test this is a name such as "Lookup/Async". It is cut at the slash and
    // gets a suffix instead, which gives "LookupA" or "LookupB". Thus both forms can run against
    // one cluster without meeting each other's files.
    const std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    ASSERT_EQ(
        mkdir_ll(fs_, &root, (name.substr(0, name.find('/')) + (isAsync() ? "A" : "B")).c_str(), 0,
                 0755, true, &dir_, &attr),
        0);
  }
  // Also runs after a test that stopped at an ASSERT, so neither its injected faults nor its user
  // should reach the next test.
  void TearDown() override {
    cluster_->Heal();
    SetThreadUser(nullptr);
  }

  static VexClient& client() { return *fs_->clnt; }
  static bool isAsync() { return isAsync_; }

  template <typename Blocking, typename Async, typename... Args>
  static Outcome Call(Blocking blocking, Async async, Args... args) {
    return CallWith(fs_, blocking, async, args...);
  }
  // Runs one operation in the chosen form and brings both to the same Outcome. The asynchronous
  // functions take the same arguments as the blocking ones, followed by four more, of which the
  // second is the callback and the third its argument. Arguments are passed by value, so results
  // come back through the pointers among them.
  template <typename Blocking, typename Async, typename... Args>
  static Outcome CallWith(hdfsFS fs, Blocking blocking, Async async, Args... args) {
    // No expectation in these tests uses 77 as an errno, so a blocking call that fails without
    // setting errno is noticed.
    errno = 77;
    if (!isAsync()) {
      const int told = blocking(fs, args...);
      return {told, told ? errno : 0};
    }
    // Lives on this stack frame while another thread may write to it, so the function may not
    // return before Wait() has.
    struct Ended {
      SyncWrapper done;
      int err = 0;
    } ended;
    async(
        fs, args..., nullptr,
        [](void* arg, int told) {
          // errno belongs to a thread, so it has to be read here, in the callback, and not after
          // Wait(). It is stored before the signal because the waiting thread may read it, and
          // leave the frame, as soon as it is signalled.
          static_cast<Ended*>(arg)->err = told ? errno : 0;
          SyncWrapper::Signal(&static_cast<Ended*>(arg)->done, told);
        },
        &ended, nullptr);
    const int told = ended.done.Wait();
    return {told, ended.err};
  }

  // Creates the file with the client's own operation and not through the mount's calls, so the
  // set-up is the same for both forms. The reference that is returned keeps the inode in use;
  // callers that need just the id let it go at once.
  InodeRef MakeFile(const std::string& name, uint32_t mode = 0644) {
    CreateOp op(FidOf(dir_), name);
    op.attr.mode = mode;
    EXPECT_EQ(op.Wait(client()), 0) << name;
    return op.inode;
  }
  // Where removed files of the volume are while they are open.
  FuseFid HiddenFilesOf(const char* uid) {
    // Walks down from the root of the volume that `dir_` is in: first the directory for hidden
    // files, then the one named after the user's number, such as "0". Either lookup failing leaves
    // the result at zeros.
    FuseFid root = FuseFidOf(VexClient::VolumeRootFid(dir_.cid)), all = {}, own = {};
    EXPECT_EQ(lookup_ll(fs_, &root, kPhantomFilesDir, &all, nullptr), 0);
    EXPECT_EQ(lookup_ll(fs_, &all, uid, &own, nullptr), 0);
    return own;
  }
  // Uses the form under test. `parent` is a copy, since the calls want a pointer they may write
  // through.
  FuseFid MakeDir(const std::string& name, FuseFid parent) {
    FuseFid fid = {};
    FuseFileAttr attr;
    EXPECT_EQ(
        Call(&mkdir_ll, &mkdir_async_ll, &parent, name.c_str(), 0, 0755, true, &fid, &attr).told,
        0);
    return fid;
  }
  // Asks for hidden names too, so that a test can tell whether a removed file has left one behind.
  // An empty directory gives an empty set: "." and ".." are not part of it.
  std::set<std::string> Names(const FuseFid& dir) {
    std::vector<VexClntFileAttr> entries;
    EXPECT_EQ(Readdir(client(), FidOf(dir), {.showHidden = true}, &entries), 0);
    std::set<std::string> names;
    for (const VexClntFileAttr& entry : entries) names.insert(entry.name);
    return names;
  }
  Outcome Lookup(const char* name, FuseFid* child, FuseFileAttr* attr) {
    return Call(&lookup_ll, &lookup_async_ll, &dir_, name, child, attr);
  }

  static test::LocalCluster* cluster_;
  static hdfs_internal* fs_;
  // Static, because the static Call functions read it.
  static bool isAsync_;  // the form to call
  FuseFid dir_ = {};
};
test::LocalCluster* FuseNamesTest::cluster_ = nullptr;
hdfs_internal* FuseNamesTest::fs_ = nullptr;
bool FuseNamesTest::isAsync_ = false;

// The suffix becomes part of the test's name after a slash, which SetUp relies on when it cuts the
// name.
INSTANTIATE_TEST_SUITE_P(Forms, FuseNamesTest, testing::Bool(),
                         [](const auto& form) { return form.param ? "Async" : "Blocking"; });

// Pastes both function names from one word: CALL(mkdir, ...) becomes Call(&mkdir_ll,
// &mkdir_async_ll, ...).
#define CALL(name, ...) Call(&name##_ll, &name##_async_ll, __VA_ARGS__)
// Evaluates the call once and then checks both values, so it can be used for calls that change
// something. The text of the call is printed with a failure.
#define EXPECT_OUTCOME(call, expectedTold, expectedErr) \
  do {                                                  \
    const Outcome outcome = call;                       \
    EXPECT_EQ(outcome.told, expectedTold) << #call;     \
    EXPECT_EQ(outcome.err, expectedErr) << #call;       \
  } while (false)

// ---- Lookup and attributes -------------------------------------------------------------------

TEST_P(FuseNamesTest, Lookup) {
  const InodeRef file = MakeFile("file", 0640);
  // Volumes belong to the cluster and not to the test's directory, so each form needs one with its
  // own name. Both are linked as "vol" below.
  cluster_->Order(std::string("volume Mounted") + (isAsync() ? "A 1" : "B 1"));
  ASSERT_EQ(
      createVolLink(client(), isAsync() ? "MountedA" : "MountedB", FidOf(dir_), "vol", true, false),
      0);
  FuseFid fid = {};
  FuseFileAttr attr = {};
  for (int round : {0, 1}) {  // from the server, then from what is remembered
    EXPECT_OUTCOME(Lookup("file", &fid, &attr), 0, 0);
    EXPECT_EQ(FidOf(fid), file->primaryFid()) << round;
    EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0640u) << round;
    EXPECT_OUTCOME(Lookup("vol", &fid, &attr), 0, 0);
    EXPECT_TRUE(S_ISDIR(attr.stbuf.st_mode)) << round;
    // Looking up the link leads to the root of the other volume, hence another cid than that of
    // the directory it is in.
    EXPECT_NE(fid.cid, dir_.cid);
  }
  EXPECT_OUTCOME(Lookup("file", &fid, nullptr), 0, 0);
  // Lookup tells the error itself, not -1, and does so in both forms.
  EXPECT_OUTCOME(Lookup("none", &fid, &attr), ENOENT, ENOENT);
  // Data that hasn't been sent yet counts.
  file->set_filesize(12345);
  // The server still has an empty file. The size comes from the inode that `file` keeps in use.
  EXPECT_OUTCOME(Lookup("file", &fid, &attr), 0, 0);
  EXPECT_EQ(attr.stbuf.st_size, 12345);
}

TEST_P(FuseNamesTest, SpecialFiles) {
  FuseFid first = {}, second = {};
  FuseFileAttr attr = {}, dirAttr = {};
  // The length of the special file's text depends on these attributes, so they are fetched to work
  // it out below.
  ASSERT_EQ(getattr_ll(fs_, &dir_, &dirAttr, nullptr, DEFAULT), 0);
  EXPECT_OUTCOME(Lookup(".dfs_attributes", &first, &attr), 0, 0);
  EXPECT_OUTCOME(Lookup(".dfs_attributes", &second, &attr), 0, 0);
  EXPECT_EQ(first.cid, 2047u);
  EXPECT_EQ(first.uniq, 12648430u);
  // Two lookups of the same special name don't give the same file: the number goes up by one each
  // time.
  EXPECT_EQ(second.cinum, first.cinum + 1);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0644u);
  // The text holds the chunk size as decimal digits, and is one character shorter if the directory
  // can compress. With a chunk size of 65536, which has 5 digits, and compression, that is 29 + 5
  // - 1 = 33 bytes.
  const size_t digits = std::to_string(dirAttr.chunkSize).size();
  EXPECT_EQ(attr.stbuf.st_size, static_cast<off_t>(29 + digits - dirAttr.canCompress));
  EXPECT_OUTCOME(Lookup(".tier_attributes", &first, &attr), 0, 0);
  EXPECT_GE(first.cinum, 1048575u);
  // Cleared, so that the values checked next can't be left over from the lookup.
  attr = {};
  EXPECT_OUTCOME(CALL(special_getattr, &dir_, first, &attr), 0, 0);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0644u);
  EXPECT_EQ(attr.stbuf.st_mtim.tv_sec, 1454911765);
  // The whole name has to match. This one merely begins like a special name, so it is an ordinary
  // name that doesn't exist.
  EXPECT_OUTCOME(Lookup(".dfs_attributes2", &first, &attr), ENOENT, ENOENT);

  // With this index the special names are refused. The setting is global, so it is put back for
  // the tests that follow.
  g_clientSettings.libIndex = 16;
  EXPECT_OUTCOME(Lookup(".dfs_attributes", &first, &attr), EINVAL, EINVAL);
  g_clientSettings.libIndex = 0;
}

TEST_P(FuseNamesTest, Attributes) {
  const InodeRef file = MakeFile("file", 0751);
  FuseFid fid = FuseFidOf(file->primaryFid());
  FuseFileAttr attr = {};
  // Neither 0 nor 1, so the checks below show that the call wrote to it.
  int present = 7;
  file->set_filesize(5000);  // written, but not yet on the server
  // SERVER gives the size that the server knows, which is 0, although 5000 is known here.
  EXPECT_OUTCOME(CALL(getattr, &fid, &attr, &present, SERVER), 0, 0);
  EXPECT_EQ(attr.stbuf.st_size, 0);
  // Set once more, so that the next check doesn't depend on what the server's answer did to the
  // size held here.
  file->set_filesize(5000);
  EXPECT_OUTCOME(CALL(getattr, &fid, &attr, &present, DEFAULT), 0, 0);
  EXPECT_EQ(attr.stbuf.st_size, 5000);
  EXPECT_EQ(present, 0);
  // `present` tells whether CACHE could answer. It is 1 here, was 0 after the DEFAULT call
  // although attributes were handed over, and is 0 again for the unknown file further down.
  EXPECT_OUTCOME(CALL(getattr, &fid, &attr, &present, CACHE), 0, 0);
  EXPECT_EQ(present, 1);
  clk::TestTime time;
  time.Advance(10'000);  // old, but still all that is known
  EXPECT_EQ(getattrcache_ll(fs_, &fid, &attr), 0);

  // A uniq of 0 stands for one that the caller doesn't know. The call finds the file by the other
  // two numbers and fills in the third.
  FuseFid partial = {fid.cid, fid.cinum, 0};
  EXPECT_OUTCOME(CALL(getattr, &partial, &attr, nullptr, DEFAULT), 0, 0);
  EXPECT_EQ(FidOf(partial), FidOf(fid));

  int mode = 0;
  EXPECT_OUTCOME(CALL(inode_filetype, &fid, &mode), 0, 0);
  // Just the permission bits come back, without the S_IFREG that st_mode carries.
  EXPECT_EQ(mode, 0751);

  // The same file number with another uniq is a different file, one that doesn't exist.
  FuseFid gone = {fid.cid, fid.cinum, fid.uniq + 1};
  EXPECT_OUTCOME(CALL(getattr, &gone, &attr, &present, DEFAULT), -1, ESTALE);
  // Knowing nothing is no failure for CACHE: the call succeeds and says so in `present`.
  // getattrcache_ll has no such argument, so it returns -1 for the same file.
  EXPECT_OUTCOME(CALL(getattr, &gone, &attr, &present, CACHE), 0, 0);
  EXPECT_EQ(present, 0);
  EXPECT_EQ(getattrcache_ll(fs_, &gone, &attr), -1);
  EXPECT_EQ(errno, 1);
  EXPECT_OUTCOME(CALL(inode_filetype, &gone, &mode), -1, ESTALE);

  // Programs may still be in a directory that was removed here, and look at it. If somebody else
  // removed it, the answer is ESTALE.
  FuseFid dir = MakeDir("dir", dir_), other = MakeDir("other", dir_), found = {};
  // Fetches the attributes while the directory still exists, to compare them with what is told
  // after its removal.
  ASSERT_EQ(Lookup("dir", &found, &attr).told, 0);
  const struct stat before = attr.stbuf;
  EXPECT_OUTCOME(CALL(remove, &dir_, "dir", &dir, false, false), 0, 0);
  // Goes past the mount's own removal, so for the mount it is as if somebody else had removed the
  // directory.
  ASSERT_EQ(Rmdir(client(), FidOf(dir_), "other"), 0);
  // A new directory takes over the name. It must not be mistaken for the removed one, which is
  // still asked for by its id.
  MakeDir("dir", dir_);
  // Even SERVER has to succeed for the directory removed through the mount, though the name is
  // gone there. The answer has no links left, but the mode and time from before.
  for (const fetch_loc_t from : {DEFAULT, SERVER}) {
    attr = {};
    EXPECT_OUTCOME(CALL(getattr, &dir, &attr, nullptr, from), 0, 0);
    EXPECT_EQ(attr.stbuf.st_nlink, 0u);
    EXPECT_EQ(attr.stbuf.st_mode, before.st_mode);
    EXPECT_EQ(attr.stbuf.st_mtim.tv_nsec, before.st_mtim.tv_nsec);
    EXPECT_OUTCOME(CALL(getattr, &other, &attr, nullptr, from), -1, ESTALE);
  }

  FuseFid root = {};
  EXPECT_OUTCOME(CALL(getattrpath, "/", &root, &attr), 0, 0);
  EXPECT_EQ(FidOf(root), client().GetRootFid());
  EXPECT_TRUE(S_ISDIR(attr.stbuf.st_mode));
  // The root is accepted, a path below it isn't. The asynchronous form tells the error itself, the
  // blocking one -1 with errno.
  EXPECT_OUTCOME(CALL(getattrpath, "/x", &root, &attr), isAsync() ? EINVAL : -1, EINVAL);
}

TEST_P(FuseNamesTest, Rights) {
  // The file belongs to user 0 and the call is made as 1005, so the last digit of the mode counts:
  // 4 in 0604 allows reading, and 5 in the directory's 0755 allows reading and searching.
  FuseFid file = FuseFidOf(MakeFile("file", 0604)->primaryFid());
  cluster_->Order("user joe 1005 1005");
  ASSERT_EQ(fusePopulateUserInfo(fs_, 1005, 1005, 0), 0);
  int allowed = 77;
  // A right that is missing is no failure. The call succeeds and `allowed` holds those of the
  // requested rights that the user has, so F_OK, which asks for none, gives 0.
  EXPECT_OUTCOME(CALL(access, &file, R_OK | W_OK | X_OK, false, &allowed), 0, 0);
  EXPECT_EQ(allowed, R_OK);
  EXPECT_OUTCOME(CALL(access, &dir_, R_OK | W_OK | X_OK, true, &allowed), 0, 0);
  EXPECT_EQ(allowed, R_OK | X_OK);
  EXPECT_OUTCOME(CALL(access, &file, F_OK, false, &allowed), 0, 0);
  EXPECT_EQ(allowed, 0);
  file.uniq += 1;
  // A failed call must leave the result alone, which the 77 makes visible.
  allowed = 77;
  EXPECT_OUTCOME(CALL(access, &file, R_OK, false, &allowed), -1, ESTALE);
  EXPECT_EQ(allowed, 77);
}

TEST_P(FuseNamesTest, ExtendedAttributes) {
  FuseFid file = FuseFidOf(MakeFile("file")->primaryFid());
  char* value = nullptr;
  int length = 77;
  // Without a name and with the last argument true, the call lists the names. A file without
  // attributes has a list of length 0.
  EXPECT_OUTCOME(CALL(getxattr, &file, nullptr, &value, &length, 100ul, true), 0, 0);
  EXPECT_EQ(length, 0);
  free(value);
  // The value has a zero byte in its middle, so its length can't come from strlen. The literal is
  // in two parts because "\056" in one piece would be read as a single octal character. The parts
  // have 5 bytes each, 10 in all.
  EXPECT_OUTCOME(CALL(setxattr, &file, "user.a",
                      "0123\0"
                      "56789",
                      10ul),
                 0, 0);
  // An empty value is a value: the attribute exists and its name is in the list below.
  EXPECT_OUTCOME(CALL(setxattr, &file, "user.bc", "", 0ul), 0, 0);
  const struct {
    const char* name;  // null: the list
    size_t room;
    std::string expected;  // of `room` bytes; empty: nothing is handed over
    // The full length, whatever the room, so a caller can ask with no room first and then
    // allocate. The list has each name with its zero byte: "user.a" takes 7 and "user.bc" 8,
    // together 15.
    int length;
  } cases[] = {
      {"user.a", 0, "", 10},
      {"user.a", 9, "", 10},
      {"user.a", 10,
       std::string("0123\0"
                   "56789",
                   10),
       10},
      {nullptr, 0, "", 15},
      {nullptr, 8, std::string("user.a\0", 8), 15},
      {nullptr, 15, std::string("user.a\0user.bc\0", 15), 15},
  };
  for (const auto& c : cases) {
    value = nullptr;
    EXPECT_OUTCOME(CALL(getxattr, &file, c.name, &value, &length, c.room, !c.name), 0, 0);
    EXPECT_EQ(length, c.length);
    // Compares `room` bytes, zero bytes included. A list, unlike a value, may be cut: with room
    // for 8 bytes, "user.a" and its zero byte take 7, "user.bc" no longer fits, and the last byte
    // is zero.
    EXPECT_EQ(value ? std::string(value, c.room) : "", c.expected);
    // The buffer belongs to the caller. It may be null here, which free accepts.
    free(value);
  }
  // The server removes the attribute, but its answer is lost. The repeated request finds nothing,
  // which must still count as success; the second call below really has nothing to remove.
  cluster_->Inject({.procedure = RemoveXAttrProc, .reply = false, .close = true});
  EXPECT_OUTCOME(CALL(removexattr, &file, "user.a"), 0, 0);
  EXPECT_OUTCOME(CALL(removexattr, &file, "user.a"), ENODATA, ENODATA);
  EXPECT_OUTCOME(CALL(getxattr, &file, "user.a", &value, &length, 0ul, false), ENODATA, ENODATA);
  // The name has no prefix such as "user.", so it is refused.
  EXPECT_OUTCOME(CALL(setxattr, &file, "nonsense", "x", 1ul), EINVAL, EINVAL);
}

// ---- Listings --------------------------------------------------------------------------------

TEST_P(FuseNamesTest, ListingsInPages) {
  std::set<std::string> expected = {".", ".."};
  for (int i = 0; i < 10; ++i) {
    MakeFile("f" + std::to_string(i));
    expected.insert("f" + std::to_string(i));
  }
  // The reference is held to the end of the test, so that the size set next stays known here.
  const InodeRef open = MakeFile("fopen");
  expected.insert("fopen");
  open->set_filesize(777);  // not on the server yet
  // There are 13 names with "." and "..", so the listing takes at least three pages.
  constexpr int kRoom = 5;
  // One more than the call is told about. The last element is a guard that must stay untouched.
  ReadDirEntry entries[kRoom + 1];
  FuseFid fids[kRoom + 1];
  int hasAce[kRoom + 1];
  readdir_resp_t resp = {};
  resp.cFid = fids;
  resp.hasAce = hasAce;
  // Reads one page in the chosen form. The error comes back in `err`, while the entries, the ids
  // and the end mark go to `entries` and `resp`. Readdir doesn't fit CALL, because its blocking
  // form returns a pointer and not a code.
  const auto list = [&](FuseFid* dir, uint64_t offset, int* count) {
    // A pattern that no real entry has, so that a write beyond the room given shows in the guard.
    memset(entries, 0xee, sizeof entries);
    int err = 77;
    *count = kRoom;
    resp.numEntries = kRoom;
    const auto buffer = reinterpret_cast<char*>(entries);
    if (isAsync()) {
      SyncWrapper done;
      readdir_async_ll(fs_, dir, false, false, false, count, &err, offset, true, buffer, 65536,
                       &resp, nullptr, &SyncWrapper::Signal, &done, nullptr);
      // The callback has to be told the same error that is written to `err`.
      EXPECT_EQ(done.Wait(), err);
    } else {
      EXPECT_EQ(readdir_ll(fs_, dir, false, false, false, count, &err, offset, true, buffer, 65536,
                           &resp),
                nullptr);
    }
    EXPECT_EQ(entries[kRoom].namelen, static_cast<int>(0xeeeeeeee));
    return err;
  };
  // A server may send more than it was asked for.
  cluster_->Inject({.program = FileServerProgramId, .procedure = ReaddirProc, .merge = [] {
                      // Three surplus entries are added to a reply, together with the claim that
                      // the directory ends there. None of them may turn up in `found`, nor may the
                      // claim stop the listing early, as all 13 names are expected.
                      ReaddirResponse more;
                      more.set_eod(true);
                      for (int i = 0; i < 3; ++i) {
                        auto* const entry = more.add_ent();
                        entry->set_name("invented");
                        entry->set_cookie(1000 + i);
                        Fid(2049, 99, 9).CopyTo(entry->mutable_node());
                      }
                      return more.SerializeAsString();
                    }()});
  // Counts duplicates, so a name that is given on two pages is noticed as well as one that is left
  // out.
  std::multiset<std::string> found;
  uint64_t offset = 0;
  int pages = 0;
  int count = 0;
  do {
    ASSERT_EQ(list(&dir_, offset, &count), 0);
    ASSERT_LE(count, kRoom);
    for (int i = 0; i < count; ++i) {
      const std::string name(entries[i].filename, entries[i].namelen);
      // The name has to end with a zero byte exactly where its length says.
      EXPECT_STREQ(entries[i].filename, name.c_str());
      found.insert(name);
      // The offset of the last entry seen is where the next page goes on.
      offset = entries[i].offset;
      // Leaves out "." and "..", which are directories. The ids are in an array of their own, at
      // the same index as the entries.
      if (name[0] == 'f') {
        FuseFid child = {};
        EXPECT_TRUE(S_ISREG(entries[i].stbuf.st_mode));
        EXPECT_EQ(entries[i].stbuf.st_size, name == "fopen" ? 777 : 0);
        EXPECT_EQ(Lookup(name.c_str(), &child, nullptr).told, 0);
        EXPECT_EQ(FidOf(child), FidOf(fids[i]));
      }
    }
  } while (!resp.eod && ++pages < 20);
  EXPECT_EQ(found, std::multiset<std::string>(expected.begin(), expected.end()));
  // Asking again after the last entry is no error. It gives no entries and says that the directory
  // has ended.
  EXPECT_EQ(list(&dir_, offset, &count), 0);
  EXPECT_EQ(count, 0);
  EXPECT_TRUE(resp.eod);

  // A directory that was removed here while it was open is empty. If somebody else removed it, the
  // answer is ESTALE, as there may be a new one.
  FuseFid removed = MakeDir("sub", dir_);
  EXPECT_OUTCOME(CALL(remove, &dir_, "sub", &removed, false, false), 0, 0);
  // Reset, so that the true expected below has to come from this call.
  resp.eod = false;
  EXPECT_EQ(list(&removed, 0, &count), 0);
  EXPECT_EQ(count, 0);
  EXPECT_TRUE(resp.eod);
  // The same directory number with another uniq: an id the server doesn't know, as after a removal
  // by somebody else.
  FuseFid gone = {dir_.cid, dir_.cinum, dir_.uniq + 1};
  EXPECT_EQ(list(&gone, 0, &count), ESTALE);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(list(nullptr, 0, &count), EINVAL);
  SyncWrapper done;
  // Both `count` and `err` are null here, which the asynchronous form accepts.
  readdir_async_ll(fs_, &dir_, false, false, false, nullptr, nullptr, 0, true,
                   reinterpret_cast<char*>(entries), 65536, &resp, nullptr, &SyncWrapper::Signal,
                   &done, nullptr);
  EXPECT_EQ(done.Wait(), 0) << "only the directory's end is asked for";
}

// ---- Names that come and change --------------------------------------------------------------

TEST_P(FuseNamesTest, NewNames) {
  FuseFid sub = {}, link = {};
  FuseFileAttr attr = {};
  EXPECT_OUTCOME(CALL(mkdir, &dir_, "sub", 0, 0750, true, &sub, &attr), 0, 0);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFDIR | 0750u);
  // Here the asynchronous form tells 1 and the blocking one -1, so the reason is in errno alone.
  EXPECT_OUTCOME(CALL(mkdir, &dir_, "sub", 0, 0750, true, &link, &attr), isAsync() ? 1 : -1,
                 EEXIST);
  // `link` was passed for the new id. The failed call hasn't touched it.
  EXPECT_EQ(link.cid, 0u);

  EXPECT_OUTCOME(CALL(symlink, "sub/x", &dir_, "link", 0, &link, &attr), 0, 0);
  EXPECT_TRUE(S_ISLNK(attr.stbuf.st_mode));
  // The id and the attributes may be null if the caller doesn't want them.
  EXPECT_OUTCOME(CALL(symlink, "x", &dir_, "link", 0, nullptr, nullptr), EEXIST, EEXIST);
  EXPECT_OUTCOME(CALL(symlink, "", &dir_, "link2", 0, nullptr, nullptr), -1, EINVAL);

  // The blocking form returns the text, or null with errno; the asynchronous one writes the text
  // to `target` and tells the error. Either way the caller has to free the text, so it is copied
  // first.
  const auto readlink = [&](FuseFid fid, int expected) {
    const char* target = nullptr;
    if (isAsync()) {
      SyncWrapper done;
      readlink_async_ll(fs_, &fid, &target, nullptr, &SyncWrapper::Signal, &done, nullptr);
      EXPECT_EQ(done.Wait(), expected);
    } else {
      target = readlink_ll(fs_, &fid);
      EXPECT_EQ(target ? 0 : errno, expected);
    }
    const std::string text = target ? target : "";
    free(const_cast<char*>(target));
    return text;
  };
  EXPECT_EQ(readlink(link, 0), "sub/x");
  // Something that isn't a link gives EINVAL, here a directory.
  EXPECT_EQ(readlink(sub, EINVAL), "");
  // Tables look like links.
  const InodeRef table = MakeFile("table");
  GetattrResponse reply;
  reply.mutable_attr()->set_type(FTKvstore);
  // Forgets what is known about the file, so that the next call asks the server and gets the
  // changed reply, which makes it a table.
  client().itab().Invalidate(table->primaryFid(), true);
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = GetattrProc,
                    .merge = reply.SerializeAsString()});
  const Fid id = table->primaryFid();
  // The text is made from the file's id: numbers 5, 6 and 7 would give "vexa::table::5.6.7".
  EXPECT_EQ(readlink(FuseFidOf(id), 0), "vexa::table::" + std::to_string(id.cid) + '.' +
                                            std::to_string(id.cinum) + '.' +
                                            std::to_string(id.uniq));

  InodePlus open(MakeFile("file"), READ_WRITE_STREAM, nullptr);
  ASSERT_EQ(open.write("text", 4), 4);  // no server has it yet
  FuseFid file = FuseFidOf(open.inode()->primaryFid());
  // The attributes combine both sides: the new link count of 2 and the size of 4, which is known
  // just here until the file is closed.
  EXPECT_OUTCOME(CALL(link, &file, &dir_, "file2", &attr), 0, 0);
  EXPECT_EQ(attr.stbuf.st_nlink, 2u);
  EXPECT_EQ(attr.stbuf.st_size, 4);
  EXPECT_EQ(open.closeFile(true), 0);
  EXPECT_OUTCOME(CALL(link, &file, &dir_, "file2", nullptr), isAsync() ? EEXIST : -1, EEXIST);
  // A directory of another volume. A hard link can't lead from one volume to another.
  FuseFid elsewhere = {dir_.cid + 1, dir_.cinum, dir_.uniq};
  EXPECT_OUTCOME(CALL(link, &file, &elsewhere, "file3", nullptr), isAsync() ? EXDEV : -1, EXDEV);

  // Without a new name the old one is kept, so this moves "file2" into `sub`.
  EXPECT_OUTCOME(CALL(rename, &dir_, "file2", &sub, nullptr), 0, 0);
  EXPECT_OUTCOME(CALL(rename, &sub, "file2", &sub, "file3"), 0, 0);
  EXPECT_OUTCOME(CALL(rename, &sub, "file2", &sub, "file3"), ENOENT, ENOENT);
  EXPECT_EQ(Names(sub), std::set<std::string>{"file3"});
}

TEST_P(FuseNamesTest, ChangedAttributes) {
  const InodeRef inode = MakeFile("file");
  FuseFid file = FuseFidOf(inode->primaryFid());
  InodePlus stream(inode, READ_WRITE_STREAM, nullptr);
  ASSERT_EQ(stream.write("0123456789", 10), 10);
  // The same `attr` serves several calls below. The bits passed along decide which of its fields
  // are applied.
  FuseFileAttr attr = {}, after = {};
  attr.stbuf.st_size = 4;
  attr.stbuf.st_mode = 0600;
  attr.stbuf.st_uid = 12;
  attr.stbuf.st_mtim.tv_sec = 1000;
  // No bits, so nothing changes: the size stays 10, though `attr` says 4. The data hasn't been
  // flushed explicitly, yet it counts.
  EXPECT_OUTCOME(CALL(setattr, &file, 0, &attr, 0, &after, false), 0, 0);
  EXPECT_EQ(after.stbuf.st_size, 10);
  // Also cuts what was written through the open stream: the read below asks for 16 bytes and gets
  // the 4 that are left.
  EXPECT_OUTCOME(CALL(setattr, &file, TruncateBit, &attr, 0, &after, false), 0, 0);
  EXPECT_EQ(after.stbuf.st_size, 4);
  char buffer[16] = {};
  EXPECT_EQ(stream.readll(0, buffer, sizeof buffer), 4);
  EXPECT_STREQ(buffer, "0123");
  EXPECT_OUTCOME(CALL(setattr, &file, ModeBit | UserBit | MtimeBit, &attr, 0, &after, false), 0, 0);
  EXPECT_EQ(after.stbuf.st_mode, S_IFREG | 0600u);
  EXPECT_EQ(after.stbuf.st_uid, 12u);
  EXPECT_EQ(after.stbuf.st_mtim.tv_sec, 1000);
  EXPECT_EQ(after.stbuf.st_size, 4);
  stream.closeFile(true);
  file.uniq += 1;
  // Another uniq, so the file isn't found. As with mkdir, the callback is told 1 and the reason is
  // in errno.
  EXPECT_OUTCOME(CALL(setattr, &file, ModeBit, &attr, 0, &after, false), isAsync() ? 1 : -1,
                 ESTALE);
}

// ---- Names that go ---------------------------------------------------------------------------

TEST_P(FuseNamesTest, Removal) {
  FuseFid sub = MakeDir("sub", dir_);
  MakeDir("deep", sub);
  FuseFid file = FuseFidOf(MakeFile("file")->primaryFid());
  const auto remove = [&](const char* name, FuseFid* child, bool recursive, bool spareTables) {
    return CALL(remove, &dir_, name, child, recursive, spareTables);
  };
  EXPECT_OUTCOME(remove("", &sub, false, false), -1, EINVAL);
  EXPECT_OUTCOME(remove("sub", &sub, false, false), ENOTEMPTY, ENOTEMPTY);
  EXPECT_OUTCOME(CALL(rename, &sub, "deep", &sub, "deep2"), 0, 0);  // `sub` isn't marked as removed
  {
    // Keeps the inode in use, so the client still knows after the removal that this directory is
    // gone.
    const InodeRef open = client().itab().CreateOrKeep(FidOf(sub), {});
    EXPECT_OUTCOME(remove("sub", &sub, true, false), 0, 0);
    // Starts the record of requests anew. The rename after it has to fail on what is known here,
    // without a rename request being sent.
    cluster_->Log();
    EXPECT_OUTCOME(CALL(rename, &dir_, "file", &sub, nullptr), ENOENT, ENOENT);
    EXPECT_TRUE(cluster_->Requests(FileServerProgramId, RenameProc).empty());
  }
  // A volume outlives its links.
  const std::string volume = isAsync() ? "KeptA" : "KeptB";
  cluster_->Order("volume " + volume + " 1");
  ASSERT_EQ(createVolLink(client(), volume, FidOf(dir_), "link", true, false), 0);
  FuseFid root = {};
  EXPECT_OUTCOME(Lookup("link", &root, nullptr), 0, 0);
  MakeDir("inside", root);
  {
    // Keeps the volume's root known, as was done for `sub`. Removing the link must not mark this
    // root as removed, or the rename inside it would fail.
    const InodeRef open = client().itab().CreateOrKeep(FidOf(root), {});
    EXPECT_OUTCOME(remove("link", &root, true, false), 0, 0);
    EXPECT_OUTCOME(CALL(rename, &root, "inside", &root, "renamed"), 0, 0);
  }
  // Makes a reply say that the file is a table. Since it has to be asked for, the remembered
  // attributes are dropped before each of the two removals.
  GetattrResponse table;
  table.mutable_attr()->set_type(FTKvstore);
  table.mutable_attr()->set_subtype(FSTKvTable);
  client().itab().Invalidate(FidOf(file), true);
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = GetattrProc,
                    .merge = table.SerializeAsString()});
  EXPECT_OUTCOME(remove("file", &file, false, true), -1, EPERM);
  // The fault was used up by the removal before. The file is an ordinary one again for the server,
  // so sparing tables no longer protects it.
  client().itab().Invalidate(FidOf(file), true);
  EXPECT_OUTCOME(remove("file", &file, false, true), 0, 0);
  EXPECT_OUTCOME(remove("file", nullptr, false, false), ENOENT, ENOENT);
  EXPECT_TRUE(Names(dir_).empty());
}

// A new file of the same name has nothing to do with the removed one.
TEST_P(FuseNamesTest, RemovalOfOpenFiles) {
  // Eight combinations: hidden names beside the file or in a directory of their own, removal in
  // one call or in two, and a short or a very long name.
  for (const bool inPhantomDir : {false, true}) {
    g_clientSettings.usePhantomFilesDir = inPhantomDir;
    for (const bool inSteps : {false, true}) {
      // 255 bytes is the longest name that Linux allows, so a hidden name can't be made by adding
      // to it.
      for (const std::string& name : {std::string("file"), std::string(255, 'n')}) {
        SCOPED_TRACE(name + (inPhantomDir ? " moved" : "") + (inSteps ? " in steps" : ""));
        // Two generations of removed files at once.
        std::unique_ptr<InodePlus> removed[2];
        for (auto& stream : removed) {
          stream = std::make_unique<InodePlus>(MakeFile(name), READ_WRITE_STREAM, nullptr);
          // Not flushed before the removal, so what is read back below shows that the data
          // outlives the name.
          ASSERT_EQ(stream->write("precious", 8), 8);
          FuseFid fid = FuseFidOf(stream->inode()->primaryFid());
          if (inSteps) {
            bool canDelete = true;
            // The two steps belong together in this order. The first marks the file by its id and
            // says whether it can be deleted at once, which isn't so while it is open. The second
            // then hides the name.
            EXPECT_EQ(mark_delete(fs_, &fid, &dir_, &canDelete), 0);
            EXPECT_FALSE(canDelete);
            EXPECT_EQ(make_hidden(fs_, &dir_, name.c_str()), 0);
          } else {
            EXPECT_OUTCOME(CALL(remove, &dir_, name.c_str(), &fid, false, false), 0, 0);
          }
          // Names() includes hidden names, so this looks for the one name and doesn't expect an
          // empty directory.
          EXPECT_EQ(Names(dir_).count(name), 0u);
        }
        FuseFid fresh = FuseFidOf(MakeFile(name)->primaryFid());
        for (auto& stream : removed) {
          char buffer[9] = {};
          EXPECT_EQ(stream->readll(0, buffer, 8), 8);
          EXPECT_STREQ(buffer, "precious");
          EXPECT_EQ(stream->closeFile(true), 0);
          // Drops the stream's reference, after which the hidden name can go.
          stream.reset();
        }
        FuseFid hiddenIn = dir_;
        // What has to be left where the hidden names were: the new file if that is the directory
        // itself, or nothing if they have their own.
        std::set<std::string> left = {name};
        if (inPhantomDir) {
          hiddenIn = HiddenFilesOf("0");
          left.clear();
        }
        // The thread that sent the last data lets go of the file a moment later.
        for (int i = 0; i < 20'000 && Names(hiddenIn) != left; ++i) clk::SleepMs(1);
        EXPECT_EQ(Names(hiddenIn), left);
        EXPECT_EQ(Names(dir_), std::set<std::string>{name});
        FuseFid found = {};
        EXPECT_OUTCOME(Lookup(name.c_str(), &found, nullptr), 0, 0);
        EXPECT_EQ(FidOf(found), FidOf(fresh));
        // Leaves the directory empty for the next combination.
        EXPECT_OUTCOME(CALL(remove, &dir_, name.c_str(), &fresh, false, false), 0, 0);
      }
    }
  }
  g_clientSettings.usePhantomFilesDir = false;
}

// Programs replace files that others are reading. Nobody can take the hidden names first.
TEST_P(FuseNamesTest, RenameOverOpenFiles) {
  // Opens nothing: it creates the file through the mount's call and returns its id.
  const auto make = [this](const char* name) {
    FuseFid fid = {};
    FuseFileAttr attr;
    EXPECT_OUTCOME(
        CALL(create, &dir_, name, O_CREAT, mode_t{0}, mode_t{0644}, nullptr, nullptr, &fid, &attr),
        0, 0);
    return fid;
  };
  // Declared outside the loop because the files with foreseen names aren't removed. Those of the
  // first round are still there in the second.
  std::set<std::string> left = {"file"};
  for (const bool inPhantomDir : {false, true}) {
    SCOPED_TRACE(inPhantomDir);
    g_clientSettings.usePhantomFilesDir = inPhantomDir;
    // `files[i]` is the file that reader `i` has open and `files[i + 1]` the one that replaces it.
    // The last has no reader.
    FuseFid files[4] = {make("file")};
    hdfsFile readers[3];
    for (int i = 0; i < 3; ++i) {
      readers[i] =
          open_ll(fs_, &files[i], O_RDONLY, 0, nullptr, nullptr, nullptr, nullptr, 0, true);
      ASSERT_NE(readers[i], nullptr);
      const Fid file = FidOf(files[i]);
      // A name that could be guessed from the file's id, such as ".fusefile.12.3" for cinum 12 and
      // uniq 3. A real file takes it first, so the rename has to succeed with another hidden name
      // and leave this file alone.
      const std::string foreseen =
          ".fusefile." + std::to_string(file.cinum) + '.' + std::to_string(file.uniq);
      make(foreseen.c_str());
      left.insert(foreseen);
      files[i + 1] = make("new");
      EXPECT_OUTCOME(CALL(rename, &dir_, "new", &dir_, "file"), 0, 0);
    }
    FuseFileAttr attr;
    for (int i = 0; i < 3; ++i) {
      // Asks the server by id, as the name "file" already leads to the next file.
      EXPECT_EQ(getattr_ll(fs_, &files[i], &attr, nullptr, SERVER), 0) << "it should be kept";
      EXPECT_EQ(closefile_ll(fs_, readers[i], true), 0);
    }
    const FuseFid hiddenIn = inPhantomDir ? HiddenFilesOf("0") : dir_;
    EXPECT_TRUE(test::Eventually(
        [&] { return Names(hiddenIn) == (inPhantomDir ? std::set<std::string>() : left); }));
    EXPECT_EQ(Names(dir_), left);

    // Nobody reads this file, so one request is enough.
    make("new");
    // Starts the record just before the rename, so that creating "new" isn't counted.
    cluster_->Log();
    EXPECT_OUTCOME(CALL(rename, &dir_, "new", &dir_, "file"), 0, 0);
    EXPECT_EQ(cluster_->Requests().size(), 1u);
    EXPECT_OUTCOME(CALL(remove, &dir_, "file", nullptr, false, false), 0, 0);
  }
  g_clientSettings.usePhantomFilesDir = false;
}

// The second rename moves the hidden link. When its answer is lost, it is found where it went.
TEST_P(FuseNamesTest, RenameOverAnOpenFileWithALostAnswer) {
  g_clientSettings.usePhantomFilesDir = true;
  FuseFid old = {}, fresh = {};
  FuseFileAttr attr;
  for (const auto& [name, fid] : {std::pair("old", &old), std::pair("new", &fresh)}) {
    EXPECT_OUTCOME(
        CALL(create, &dir_, name, O_CREAT, mode_t{0}, mode_t{0644}, nullptr, nullptr, fid, &attr),
        0, 0);
  }
  const hdfsFile reader =
      open_ll(fs_, &old, O_RDONLY, 0, nullptr, nullptr, nullptr, nullptr, 0, true);
  ASSERT_NE(reader, nullptr);
  // `skip` lets the first rename pass, so the fault hits the second.
  cluster_->Inject({.procedure = RenameProc, .skip = 1, .reply = false, .close = true});
  EXPECT_OUTCOME(CALL(rename, &dir_, "new", &dir_, "old"), 0, 0);
  EXPECT_OUTCOME(CALL(getattr, &old, &attr, nullptr, SERVER), 0, 0);
  EXPECT_EQ(closefile_ll(fs_, reader, true), 0);
  // Hidden names are removed in the background. Without this wait the next checks could still find
  // the file.
  client().itab().WaitForUnlinks();
  EXPECT_OUTCOME(CALL(getattr, &old, &attr, nullptr, SERVER), -1, ESTALE);
  EXPECT_EQ(Names(dir_), std::set<std::string>{"old"});
  g_clientSettings.usePhantomFilesDir = false;
}

// A directory can be removed, wherever it lies, although files that were in it are open.
TEST_P(FuseNamesTest, RemovalOfAnOpenFileAndItsDirectory) {
  g_clientSettings.usePhantomFilesDir = true;
  // Makes the cluster put the new directory on another volume than its parent; the ASSERT below
  // makes sure that it did. It is switched off again for later directories.
  cluster_->Order("spread 1");
  FuseFid sub = MakeDir("sub", dir_);
  cluster_->Order("spread 0");
  ASSERT_NE(sub.cid, dir_.cid);
  CreateOp op(FidOf(sub), "file");
  ASSERT_EQ(op.Wait(client()), 0);
  auto stream = std::make_unique<InodePlus>(op.inode, READ_WRITE_STREAM, nullptr);
  // Leaves the stream with the reference, so that resetting it below really lets go of the file.
  op.inode.reset();
  FuseFid file = FuseFidOf(stream->inode()->primaryFid());
  EXPECT_OUTCOME(CALL(remove, &sub, "file", &file, false, false), 0, 0);
  // Not recursive, so it succeeds only if the open file has left nothing in the directory. Its
  // hidden name must be elsewhere.
  EXPECT_OUTCOME(CALL(remove, &dir_, "sub", &sub, false, false), 0, 0);
  FuseFileAttr attr;
  EXPECT_OUTCOME(CALL(getattr, &file, &attr, nullptr, SERVER), 0, 0);
  stream.reset();
  client().itab().WaitForUnlinks();
  EXPECT_OUTCOME(CALL(getattr, &file, &attr, nullptr, SERVER), -1, ESTALE);
  g_clientSettings.usePhantomFilesDir = false;
}

// Each user has a directory for hidden names. They are removed there as they were made.
TEST_P(FuseNamesTest, RemovalOfAnothersOpenFile) {
  g_clientSettings.usePhantomFilesDir = true;
  FuseFileAttr attr = {};
  attr.stbuf.st_mode = 0777;
  // The users below don't own the directory and have to be able to remove names from it.
  ASSERT_EQ(setattr_ll(fs_, &dir_, ModeBit, &attr, 0, nullptr, false), 0);
  for (const uint32_t uid : {1005, 1006}) {
    const std::string id = std::to_string(uid);
    cluster_->Order("user u" + id + ' ' + id + ' ' + id);
    auto stream = std::make_unique<InodePlus>(MakeFile("file"), READ_WRITE_STREAM, nullptr);
    FuseFid file = FuseFidOf(stream->inode()->primaryFid());
    ASSERT_EQ(fusePopulateUserInfo(fs_, uid, uid, 0), 0);
    EXPECT_OUTCOME(CALL(remove, &dir_, "file", &file, false, false), 0, 0);
    // The file is closed as user 0, while its hidden name was made by the other user. The name has
    // to go all the same.
    ASSERT_EQ(fusePopulateUserInfo(fs_, 0, 0, 0), 0);
    const FuseFid phantom = HiddenFilesOf(id.c_str());
    EXPECT_EQ(Names(phantom).size(), 1u);
    EXPECT_EQ(stream->closeFile(true), 0);
    stream.reset();
    client().itab().WaitForUnlinks();
    EXPECT_TRUE(Names(phantom).empty());
  }
  g_clientSettings.usePhantomFilesDir = false;
}

// A server that has removed a name, but could not say so, is asked again.
TEST_P(FuseNamesTest, LostReplyOfARemoval) {
  clk::TestTime time;
  // Repeated requests would otherwise wait between the attempts.
  time.SkipSleeps();
  FuseFid file = FuseFidOf(MakeFile("file")->primaryFid());
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = UnlinkProc, .reply = false, .close = true});
  // The repeated request no longer finds the name. As the first one may have removed it, that
  // counts as success.
  EXPECT_OUTCOME(CALL(remove, &dir_, "file", &file, false, false), 0, 0);
  EXPECT_TRUE(Names(dir_).empty());

  // An open file only gets a hidden name, which has to go in the end.
  auto stream = std::make_unique<InodePlus>(MakeFile("open"), READ_WRITE_STREAM, nullptr);
  file = FuseFidOf(stream->inode()->primaryFid());
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = RenameProc, .reply = false, .close = true});
  EXPECT_OUTCOME(CALL(remove, &dir_, "open", &file, false, false), 0, 0);
  EXPECT_EQ(stream->closeFile(true), 0);
  stream.reset();
  client().itab().WaitForUnlinks();
  EXPECT_TRUE(Names(dir_).empty());
}

// The same for renames, also over a file that is open: its readers keep it.
TEST_P(FuseNamesTest, LostReplyOfARename) {
  clk::TestTime time;
  time.SkipSleeps();
  // The server does the rename and closes the connection without an answer. With `apply` false, as
  // further down, it closes without having done it.
  const test::Fault lost = {
      .program = FileServerProgramId, .procedure = RenameProc, .reply = false, .close = true};
  MakeDir("old", dir_);
  cluster_->Inject(lost);
  EXPECT_OUTCOME(CALL(rename, &dir_, "old", &dir_, "dir"), 0, 0);
  EXPECT_EQ(Names(dir_), std::set<std::string>{"dir"});

  auto reader = std::make_unique<InodePlus>(MakeFile("file"), READ_WRITE_STREAM, nullptr);
  FuseFid replaced = FuseFidOf(reader->inode()->primaryFid()), found = {};
  // Makes the client remember which file the name leads to before it is replaced. The lookup after
  // the rename has to give the new one.
  EXPECT_OUTCOME(Lookup("file", &found, nullptr), 0, 0);
  const Fid fresh = MakeFile("new")->primaryFid();
  cluster_->Inject(lost);
  EXPECT_OUTCOME(CALL(rename, &dir_, "new", &dir_, "file"), 0, 0);
  EXPECT_OUTCOME(Lookup("file", &found, nullptr), 0, 0);
  EXPECT_EQ(FidOf(found), fresh);
  FuseFileAttr attr;
  EXPECT_EQ(getattr_ll(fs_, &replaced, &attr, nullptr, SERVER), 0) << "it should be kept";
  EXPECT_EQ(reader->closeFile(true), 0);
  reader.reset();
  client().itab().WaitForUnlinks();
  EXPECT_EQ(Names(dir_), (std::set<std::string>{"dir", "file"}));

  // A rename that wasn't carried out fails, and leaves no hidden name.
  reader = std::make_unique<InodePlus>(client().itab().CreateOrKeep(fresh, {}), READ_WRITE_STREAM,
                                       nullptr);
  test::Fault unheard = lost;
  unheard.apply = false;
  cluster_->Inject(unheard);
  // The source never existed, so this ENOENT is real and mustn't be taken for a rename that was
  // done before. The target has to stay as it was, with its reader.
  EXPECT_OUTCOME(CALL(rename, &dir_, "gone", &dir_, "file"), ENOENT, ENOENT);
  EXPECT_OUTCOME(Lookup("file", &found, nullptr), 0, 0);
  EXPECT_EQ(FidOf(found), fresh);
  EXPECT_EQ(Names(dir_), (std::set<std::string>{"dir", "file"}));
  reader->closeFile(true);
}

// A server does the rename, but asks to try again later. The file that was replaced stays for those
// who have it open.
TEST_P(FuseNamesTest, RenameOverAnOpenFileThatIsRefusedAfterAll) {
  clk::TestTime time;
  time.SkipSleeps();
  FuseFileAttr attr;
  RenameResponse refusal;
  // Put over the real reply, so the server has done the rename but the client reads a request to
  // try again. It is serialized as partial because other fields may be unset.
  refusal.set_status(ErrServerRetry);
  // The rename was done and the client can find out, it was done but looking fails, or it wasn't
  // done because there is no "new". The caller gets ENOENT in all three.
  for (const auto& [isDone, isFound] : {std::pair(true, true), {true, false}, {false, true}}) {
    SCOPED_TRACE(isDone ? isFound ? "done" : "done, but nobody knows" : "not done");
    auto reader = std::make_unique<InodePlus>(MakeFile("file"), READ_WRITE_STREAM, nullptr);
    FuseFid old = FuseFidOf(reader->inode()->primaryFid()), found = {};
    EXPECT_OUTCOME(Lookup("file", &found, nullptr), 0, 0);
    if (isDone) {
      MakeFile("new");
      cluster_->Inject({.program = FileServerProgramId,
                        .procedure = RenameProc,
                        .merge = refusal.SerializePartialAsString()});
    }
    if (!isFound) {
      // Makes the walk fail by which the client could see where the name leads now.
      cluster_->Inject(
          {.program = FileServerProgramId, .procedure = PathWalkPlusProc, .status = EIO});
    }
    EXPECT_OUTCOME(CALL(rename, &dir_, "new", &dir_, "file"), ENOENT, ENOENT);
    EXPECT_OUTCOME(CALL(getattr, &old, &attr, nullptr, SERVER), 0, 0);
    EXPECT_EQ(reader->closeFile(true), 0);
    reader.reset();
    client().itab().WaitForUnlinks();
    // Once the reader is gone, no hidden name may be left. In the first two cases "file" is the
    // new file, in the last the old one.
    EXPECT_EQ(Names(dir_), std::set<std::string>{"file"});
    EXPECT_OUTCOME(CALL(remove, &dir_, "file", nullptr, false, false), 0, 0);
  }
}

// A link whose answer was lost is found again, with the attributes that the kernel needs. A name
// that leads elsewhere stays.
TEST_P(FuseNamesTest, LostReplyOfALink) {
  clk::TestTime time;
  time.SkipSleeps();
  // `apply` decides whether the server carries out the request before the connection closes. The
  // caller gets no answer in either case.
  const auto lose = [&](int procedure, bool apply) {
    cluster_->Inject({.program = FileServerProgramId,
                      .procedure = procedure,
                      .apply = apply,
                      .reply = false,
                      .close = true});
  };
  FuseFid link = {}, found = {};
  FuseFileAttr attr = {};
  lose(SymlinkProc, true);
  // The repeated request meets the link that the first one made. It has to be recognized, and its
  // id and attributes handed over as if the first answer had come.
  EXPECT_OUTCOME(CALL(symlink, "target", &dir_, "link", 0, &link, &attr), 0, 0);
  EXPECT_TRUE(S_ISLNK(attr.stbuf.st_mode));
  EXPECT_OUTCOME(Lookup("link", &found, nullptr), 0, 0);
  EXPECT_EQ(FidOf(link), FidOf(found));
  lose(SymlinkProc, false);
  // The name is there, but from the link before, which leads to "target" and not to "other". So it
  // isn't ours and the error stands.
  EXPECT_OUTCOME(CALL(symlink, "other", &dir_, "link", 0, &link, &attr), EEXIST, EEXIST);

  FuseFid file = FuseFidOf(MakeFile("file")->primaryFid());
  lose(HardLinkProc, true);
  EXPECT_OUTCOME(CALL(link, &file, &dir_, "second", &attr), 0, 0);
  EXPECT_EQ(attr.stbuf.st_nlink, 2u);
  lose(HardLinkProc, false);
  // "link" is the symbolic link made above and not this file, so the name that is found mustn't
  // pass for the lost result.
  EXPECT_OUTCOME(CALL(link, &file, &dir_, "link", &attr), isAsync() ? EEXIST : -1, EEXIST);
}

// Between the two steps of a removal, another host replaces the file. Nobody has the new one open,
// so no hidden name may be left of it.
TEST_P(FuseNamesTest, RemovalInStepsOfAReplacedFile) {
  auto stream = std::make_unique<InodePlus>(MakeFile("file"), READ_WRITE_STREAM, nullptr);
  FuseFid file = FuseFidOf(stream->inode()->primaryFid());
  MakeFile("new");
  bool canDelete = true;
  EXPECT_EQ(mark_delete(fs_, &file, &dir_, &canDelete), 0);
  EXPECT_FALSE(canDelete);
  // Calls the client directly, without the mount's care for open files, as a rename on another
  // host would look.
  ASSERT_EQ(Rename(client(), FidOf(dir_), "new", FidOf(dir_), "file"), 0);
  // Works by name, so it meets the new file and not the one marked before. Nobody has it open,
  // hence both have to be gone afterwards.
  EXPECT_EQ(make_hidden(fs_, &dir_, "file"), 0);
  EXPECT_TRUE(Names(dir_).empty());
  stream->closeFile(true);
}

// ---- Everything together ---------------------------------------------------------------------

struct Node {
  FuseFid fid = {};
  // 'd' for a directory, 'f' for a file and 'l' for a symbolic link.
  char type = 'd';
  // Stays empty for files and links. The nodes are shared because a hard link puts the same node
  // under a second name.
  std::map<std::string, std::shared_ptr<Node>> entries = {};
};
using NodeRef = std::shared_ptr<Node>;

// Appends `top` itself, whatever its type, and then the directories below it. The list is thus
// never empty, which `pick` below needs.
void Directories(const NodeRef& top, std::vector<NodeRef>* dirs) {
  dirs->push_back(top);
  for (const auto& [name, node] : top->entries) {
    if (node->type == 'd') Directories(node, dirs);
  }
}

// Random changes in a tree, in both forms by turns, while some files are open.
TEST_P(FuseNamesTest, AgreesWithAModel) {
  // Hidden names go to a directory of their own, so the model's directories needn't account for
  // them.
  g_clientSettings.usePhantomFilesDir = true;
  // Fixed seeds make a failure repeatable. The parameter selects the seed here and no longer the
  // form, which is drawn for each step.
  std::mt19937 random(isAsync() ? 1 : 2);
  const NodeRef top = std::make_shared<Node>(Node{.fid = dir_});
  struct Open {
    NodeRef node;
    std::unique_ptr<InodePlus> stream;
  };
  std::vector<Open> open;
  std::map<int, int> errors;
  int numHidden = 0;
  // Stops at the first failure, as model and directory tree would differ from then on and later
  // errors would mean nothing.
  for (int step = 0; step < 3000 && !HasFailure(); ++step) {
    std::vector<NodeRef> dirs;
    Directories(top, &dirs);
    const auto pick = [&] { return dirs[random() % dirs.size()]; };
    const NodeRef dir = pick(), other = pick();
    // Four names in few directories, so that operations often meet something that is already
    // there.
    const std::string name(1, static_cast<char>('a' + random() % 4));
    const std::string newName(1, static_cast<char>('a' + random() % 4));
    const auto there = dir->entries.find(name);
    const NodeRef node = there == dir->entries.end() ? nullptr : there->second;
    const auto isOpen = [&](const NodeRef& n) {
      return std::any_of(open.begin(), open.end(), [&](const Open& o) { return o.node == n; });
    };
    isAsync_ = random() % 2;
    const int what = static_cast<int>(random() % 9);
    SCOPED_TRACE("step " + std::to_string(step) + " operation " + std::to_string(what) + " " +
                 name + " " + newName + (isAsync_ ? " async" : ""));
    FuseFid fid = {};
    FuseFileAttr attr = {};
    // Holds for the operations that make a new name. The others set their own expectation.
    int expected = node ? EEXIST : 0;
    int err = 0;
    switch (what) {
      case 0:
        // Keeps the tree small. A `continue` here skips the whole step with its check, while
        // making a directory over an existing name is still tried.
        if (!node && dirs.size() > 5) continue;
        // Compares errno, since what is told differs between the forms.
        err = CALL(mkdir, &dir->fid, name.c_str(), 0, 0755, true, &fid, &attr).err;
        if (!err) dir->entries[name] = std::make_shared<Node>(Node{.fid = fid});
        break;
      case 1: {
        if (node && node->type == 'd') expected = EISDIR;
        CreateOp op(FidOf(dir->fid), name);
        err = op.Wait(client());
        if (err) break;
        const auto file =
            std::make_shared<Node>(Node{.fid = FuseFidOf(op.inode->primaryFid()), .type = 'f'});
        dir->entries[name] = file;
        // At most nine files are open at once. Beyond that the file is created but not kept open.
        if (open.size() > 8) break;
        open.push_back({file, std::make_unique<InodePlus>(op.inode, READ_WRITE_STREAM, nullptr)});
        break;
      }
      case 2:
        err = CALL(symlink, "x", &dir->fid, name.c_str(), 0, &fid, &attr).err;
        if (!err) dir->entries[name] = std::make_shared<Node>(Node{.fid = fid, .type = 'l'});
        break;
      case 3: {  // link
        if (!node || node->type != 'f') continue;
        expected = other->entries.count(newName) ? EEXIST : 0;
        err = CALL(link, &node->fid, &other->fid, newName.c_str(), &attr).err;
        // The same node under another name, so both names are expected to give one id.
        if (!err) other->entries[newName] = node;
        break;
      }
      case 4: {  // rename
        // Skips an existing target if the source is missing, either one is a directory, both are
        // the same file, or the target is open. What remains is expected to replace the target.
        const auto target = other->entries.find(newName);
        if (target != other->entries.end() &&
            (!node || node->type == 'd' || target->second->type == 'd' || target->second == node ||
             isOpen(target->second))) {
          continue;
        }
        std::vector<NodeRef> below;
        if (node) Directories(node, &below);
        // A directory can't be moved into itself or below itself. `below` starts with the node, so
        // that covers both.
        if (std::count(below.begin(), below.end(), other)) continue;
        expected = node ? 0 : ENOENT;
        err = CALL(rename, &dir->fid, name.c_str(), &other->fid, newName.c_str()).err;
        if (err) break;
        // `node` holds a reference of its own, so it outlives the entry that is erased.
        dir->entries.erase(name);
        other->entries[newName] = node;
        break;
      }
      case 5: {  // remove
        const bool recursive = random() % 4 == 0;
        // Checked in this order: a missing name, then an empty node, which files and links are
        // too, then one with entries, which goes only if the removal is recursive.
        expected = !node ? ENOENT : node->entries.empty() || recursive ? 0 : ENOTEMPTY;
        err = CALL(remove, &dir->fid, name.c_str(), node ? &node->fid : nullptr, recursive, false)
                  .err;
        // Counts removals of open files, to make sure below that the random steps reached this
        // case often enough.
        if (!err && node && isOpen(node)) ++numHidden;
        if (!err) dir->entries.erase(name);
        break;
      }
      case 6:
      case 7: {
        expected = node ? 0 : ENOENT;
        err = CALL(lookup, &dir->fid, name.c_str(), &fid, &attr).err;
        if (err || !node) break;
        EXPECT_EQ(FidOf(fid), FidOf(node->fid));
        EXPECT_EQ(attr.stbuf.st_mode & S_IFMT, node->type == 'd'   ? S_IFDIR
                                               : node->type == 'l' ? S_IFLNK
                                                                   : S_IFREG);
        break;
      }
      case 8:
        // Closes a file just when eight or more are open, so that many steps run while files are
        // in use.
        if (open.size() < 8) continue;
        expected = 0;
        err = open[step % open.size()].stream->closeFile(true);
        open.erase(open.begin() + static_cast<int>(step % open.size()));
        break;
    }
    EXPECT_EQ(err, expected);
    ++errors[err];
  }
  // Makes sure that the random steps were worth something: each of these results has to have come
  // up more than ten times.
  for (const int err : {0, ENOENT, EEXIST, ENOTEMPTY}) EXPECT_GT(errors[err], 10) << err;
  EXPECT_GT(numHidden, 10);

  for (Open& o : open) EXPECT_EQ(o.stream->closeFile(true), 0);
  open.clear();
  // The streams have to be gone first, as their hidden names are removed after that.
  client().itab().WaitForUnlinks();
  if (HasFailure()) return;  // the model no longer tells what is there
  std::vector<NodeRef> dirs;
  Directories(top, &dirs);
  for (const NodeRef& dir : dirs) {
    std::set<std::string> names;
    for (const auto& [name, node] : dir->entries) names.insert(name);
    EXPECT_EQ(Names(dir->fid), names);
  }
  // After all streams are closed, no hidden name of user 0 may be left on the volume.
  EXPECT_TRUE(Names(HiddenFilesOf("0")).empty());
  g_clientSettings.usePhantomFilesDir = false;
}

// ---- What another client has done ------------------------------------------------------------

TEST_P(FuseNamesTest, ChangesElsewhere) {
  hdfsFile_internal open;
  open.file = std::make_unique<InodePlus>(MakeFile("file"), READ_WRITE_STREAM, nullptr);
  InodePlus& stream = *open.file;
  FuseFid file = FuseFidOf(stream.inode()->primaryFid());
  ASSERT_EQ(stream.write("0123456789", 10), 10);
  struct stat st = {};
  st.st_size = 3;
  // Missing attributes are refused even though no bits ask for a change.
  EXPECT_OUTCOME(CALL(setattr, &file, 0, static_cast<FuseFileAttr*>(nullptr), 0,
                      static_cast<FuseFileAttr*>(nullptr), false),
                 isAsync() ? EINVAL : -1, EINVAL);
  // Tells this client of a change that another host has made. The size of 3 replaces the 10 bytes
  // written here, and what was waiting to be sent is dropped.
  EXPECT_OUTCOME(
      Call(&setattr_ll_secondary, &setattr_async_ll_secondary, &file, TruncateBit | ModeBit, &st),
      0, 0);
  EXPECT_EQ(stream.inode()->fileSize(), 3u);
  EXPECT_FALSE(stream.inode()->wbufCount);
  EXPECT_EQ(flush_ll_secondary(fs_, &file, 3), 0);

  // The host that removed the file also removes the hidden name.
  EXPECT_EQ(set_primary_ll(fs_, &open, 0), 0);
  EXPECT_OUTCOME(CALL(remove, &dir_, "file", &file, false, false), 0, 0);
  EXPECT_EQ(stream.closeFile(true), 0);
  open.file.reset();
  client().itab().WaitForUnlinks();
  EXPECT_EQ(Names(dir_).size(), 1u);

  // The directory that SetUp made for this test, as a path from the root.
  const std::string dir = isAsync() ? "/ChangesElsewhereA" : "/ChangesElsewhereB";
  auto* const fid = new FidMsg;
  FidOf(file).CopyTo(fid);
  // The directory in the path doesn't exist, so the call fails with ENOENT.
  EXPECT_EQ(fuseUnlinkSecondary(fs_, "/none/x", fid, 1), -1);
  EXPECT_EQ(errno, ENOENT);
  EXPECT_EQ(fuseTruncateSecondary(fs_, "x", fid, 0, 0), 0);
  EXPECT_EQ(fuseUnlinkSecondary(fs_, (dir + "/file").c_str(), fid, 1), 0);

  // A path that is remembered is looked up again.
  pathwalk_resp_t found = {};
  MakeFile("old");
  // Walks the path once, so that the client has something to remember.
  ASSERT_EQ(pathwalk(fs_, (dir + "/old").c_str(), 1, &found), 0);
  EXPECT_EQ(found.clusterid, client().clusterId());
  cluster_->Log();
  // Reports a rename and doesn't do it: "old" is still found below. What counts is that the walk
  // after it sends requests again.
  EXPECT_EQ(fuseRenameSecondary(fs_, (dir + "/old").c_str(), (dir + "/new").c_str()), 0);
  ASSERT_EQ(pathwalk(fs_, (dir + "/old").c_str(), 1, &found), 0);
  EXPECT_FALSE(cluster_->Requests(FileServerProgramId).empty());
  // 5000 characters are more than the 4096 that Linux allows for a path.
  EXPECT_EQ(pathwalk(fs_, std::string(5000, '/').c_str(), 1, &found), -1);
  EXPECT_EQ(errno, ENAMETOOLONG);
}

// ---- Callers' mistakes -----------------------------------------------------------------------

TEST_P(FuseNamesTest, RefusedArguments) {
  FuseFid fid = dir_;
  FuseFileAttr attr;
  int number = 0;
  char* text = nullptr;
  // A handle without a client, as it is before connecting.
  hdfs_internal unconnected;
// Uses whatever variable `fs` is in scope. errno has to be EINVAL each time, while what is told
// depends on the function.
#define REFUSED(expected, name, ...) \
  EXPECT_OUTCOME(CallWith(fs, &name##_ll, &name##_async_ll, __VA_ARGS__), expected, EINVAL)
  // Some functions tell the error through the callback but return -1 when they block. Others tell
  // -1 in both forms, or the error in both, so those values are written out below.
  const int posix = isAsync() ? EINVAL : -1;
  for (hdfsFS fs : {static_cast<hdfsFS>(nullptr), static_cast<hdfsFS>(&unconnected)}) {
    REFUSED(EINVAL, lookup, &fid, "x", &fid, &attr);
    REFUSED(-1, getattr, &fid, &attr, &number, DEFAULT);
    REFUSED(posix, getattrpath, "/", &fid, &attr);
    REFUSED(-1, inode_filetype, &fid, &number);
    REFUSED(-1, access, &fid, 0, false, &number);
    REFUSED(EINVAL, getxattr, &fid, "x", &text, &number, 1ul, false);
    REFUSED(posix, mkdir, &fid, "x", 0, 0, false, &fid, &attr);
    REFUSED(-1, symlink, "x", &fid, "x", 0, nullptr, nullptr);
    REFUSED(posix, link, &fid, &fid, "x", nullptr);
    REFUSED(-1, remove, &fid, "x", nullptr, false, false);
    REFUSED(EINVAL, rename, &fid, "x", &fid, "y");
    REFUSED(posix, setattr, &fid, 0, &attr, 0, &attr, false);
  }
  // From here on the connection is good and one of the other arguments is missing. The name `fs`
  // is the one the macro expects.
  hdfsFS const fs = fs_;
  REFUSED(EINVAL, lookup, &fid, nullptr, &fid, &attr);
  REFUSED(-1, getattr, &fid, nullptr, &number, DEFAULT);
  REFUSED(EINVAL, setxattr, &fid, "user.x", nullptr, 0ul);
  REFUSED(EINVAL, removexattr, nullptr, "user.x");
  REFUSED(EINVAL, rename, nullptr, "x", &fid, "y");
  REFUSED(EINVAL, special_getattr, &fid, fid, nullptr);
  // Returns a pointer, so it can't go through the macro: null is the failure and errno has the
  // reason.
  EXPECT_EQ(readlink_ll(nullptr, &fid), nullptr);
  EXPECT_EQ(errno, EINVAL);
}

}  // namespace
}  // namespace vexa::fs
