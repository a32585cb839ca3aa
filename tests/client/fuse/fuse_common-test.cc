// What the calls of a mount share: their frame, their users, and the records of the daemon.

#include "fs/client/fileclient/cc/fuse/fuse_common.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <atomic>
#include <string>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// ---- Calls

std::atomic<int> liveCalls{0};

// A directory creation as a call of the mount. Run starts the op and names Made as its
// continuation, and Made ends the call with Finish. The constructor and destructor keep liveCalls,
// so a callback can see whether the object that served it still exists.
struct TestMkdirWA : FuseCall<TestMkdirWA> {
  static constexpr char kName[] = "testmkdir";
  MkdirOp op;
  FuseFid* child = nullptr;

  TestMkdirWA() { ++liveCalls; }
  ~TestMkdirWA() { --liveCalls; }

  void Run(int) { Do<&TestMkdirWA::Made>(&op); }
  void Made(int err) {
    // The continuation has to be on the queue that follows from the parent, the same fid that
    // TestMkdir hands to Start.
    EXPECT_EQ(MyCpuQid(), GetBrennCpuQid(op.parent));
    // The child is written before Finish, since the caller may read it, or let it go out of scope,
    // as soon as it is called back. A failed op leaves it as it was. Nothing here may touch a
    // member after Finish, as the object is gone by the time of the callback.
    if (!err) *child = FuseFidOf(op.child);
    Finish(err);
  }
};

void TestMkdir(hdfsFS fs, const FuseFid* dir, const char* name, FuseFid* child, void* creds,
               CallbackFunc* cb, void* cbArg) {
  // Take gets the verdict on the arguments before either pointer is followed. When it gives no
  // object, the caller has already been called back with EINVAL, so there is nothing left to do
  // but return.
  TestMkdirWA* const wa = TestMkdirWA::Take(fs, dir && name, creds, cb, cbArg);
  if (!wa) return;
  wa->op.parent = FidOf(*dir);
  wa->op.name = name;
  wa->child = child;
  wa->Start(wa->op.parent);
}

TEST(FuseCallTest, ActsForItsUserAndIsGoneWhenItCallsBack) {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  ASSERT_NE(client, nullptr);
  ASSERT_EQ(VexaThreadPool::InitForClient(), 0);
  hdfs_internal fs;
  fs.clnt = client;
  fs.type = FUSE;

  // The user's groups are known from then on.
  cluster.Order("user jane 1001 100 200");
  void* creds = &fs;
  FuseCreds jane = {.uid = 1001, .gid = 300, .clientIp = 0x0a000001};
  SyncWrapper found;
  get_client_creds(&fs, &jane, &creds, &SyncWrapper::Signal, &found, nullptr);
  ASSERT_EQ(found.Wait(), 0);
  ASSERT_NE(creds, nullptr);

  struct Ended {
    SyncWrapper done;
    int live = -1;
    static void Signal(void* arg, int err) {
      auto* const self = static_cast<Ended*>(arg);
      // The count is read before the signal. Signal lets the test go on, and it may then start
      // another call or drop this object.
      self->live = liveCalls;
      SyncWrapper::Signal(&self->done, err);
    }
  };
  const FuseFid root = FuseFidOf(client->GetRootFid());
  ASSERT_EQ(fusePopulateUserInfo(&fs, 0, 0, 0), 0);
  cluster.Log();
  // The call without creds stands between two of jane's, so a user left behind by one call would
  // show in the request of the next.
  for (const char* name : {"janes", "mine", "janes2"}) {
    const bool isJane = name[0] == 'j';
    Ended ended;
    FuseFid child = {};
    TestMkdir(&fs, &root, name, &child, isJane ? creds : nullptr, &Ended::Signal, &ended);
    EXPECT_EQ(ended.done.Wait(), 0);
    EXPECT_EQ(ended.live, 0);
    EXPECT_NE(child.cinum, 0u);
    const test::Request last = cluster.Requests(FileServerProgramId, MkdirSUProc).back();
    const CredentialsMsg sent = last.As<MkdirRequest>().creds();
    EXPECT_EQ(sent.uid(), isJane ? 1001u : 0u);
    // The gid of the creds, 300, is sent first, although the groups ordered for jane are 100 and
    // 200.
    EXPECT_EQ(sent.gids(0), isJane ? 300u : 0u);
    EXPECT_EQ(sent.clientip(), isJane ? 0x0a000001u : 0u);
  }

  SyncWrapper unfound;
  // It starts out non-null, so the check for null below proves that the failed lookup has cleared
  // it.
  void* none = &fs;
  get_client_creds(nullptr, &jane, &none, &SyncWrapper::Signal, &unfound, nullptr);
  EXPECT_EQ(unfound.Wait(), -1);
  EXPECT_EQ(none, nullptr);

  // Calls that can't be right are refused at once.
  Ended refused[3];
  TestMkdir(nullptr, &root, "x", nullptr, creds, &Ended::Signal, &refused[0]);
  TestMkdir(&fs, nullptr, "x", nullptr, creds, &Ended::Signal, &refused[1]);
  hdfs_internal unconnected;
  TestMkdir(&unconnected, &root, "x", nullptr, creds, &Ended::Signal, &refused[2]);
  for (Ended& ended : refused) {
    // This is read before Wait on purpose. It would still be -1 if the refusal hadn't called back
    // before TestMkdir returned.
    EXPECT_EQ(ended.live, 0);
    EXPECT_EQ(ended.done.Wait(), EINVAL);
  }
  clear_client_creds(&fs, creds);
  clear_client_creds(&fs, nullptr);
  SetThreadUser(nullptr);
  ReleaseClient(client, WhenUnused::kPurge);
}

// ---- Records

TEST(FuseRecordsTest, ModesByType) {
  const struct {
    FileType type;
    int subtype;
    mode_t expected;
  } cases[] = {
      {FTRegular, 0, S_IFREG},
      {FTDirectory, 0, S_IFDIR},
      {FTSymlink, 0, S_IFLNK},
      {FTVolLink, 0, S_IFLNK},
      {FTKvstore, 0, S_IFLNK},
      {FTDevice, FSTDevPipe, S_IFIFO},
      {FTDevice, FSTDevSocket, S_IFSOCK},
      {FTDevice, FSTDevBlock, S_IFBLK},
      {FTDevice, FSTDevChar, S_IFCHR},
  };
  for (const auto& c : cases) {
    VexClntFileAttr attr;
    attr.fid = {2049, 33, 5};
    attr.fileType = c.type;
    attr.filesubType = static_cast<FileSubType>(c.subtype);
    attr.mode = 0640;
    attr.major = 8;
    attr.minor = 1;
    struct stat st = {};
    EXPECT_EQ(fuseCreateStatFileInfo(&attr, &st), 0);
    EXPECT_EQ(st.st_mode, c.expected | 0640) << c.type << ' ' << c.subtype;
    // Each case has major 8 and minor 1, so the zero expected for the other types shows that the
    // numbers count for devices only.
    EXPECT_EQ(st.st_rdev, c.type == FTDevice ? makedev(8, 1) : 0);
  }
}

TEST(FuseRecordsTest, AttributesThereAndBack) {
  VexClntFileAttr attr;
  attr.fid = {2049, 33, 5};
  attr.fileType = FTRegular;
  attr.fileSize = 1025;
  attr.mtime = 1'234'567;
  attr.uid = 4;
  attr.gid = 5;
  attr.nlink = 2;
  attr.chunkSize = 1 << 28;
  attr.compressorType = 3;
  attr.offset = 77;
  FuseFileAttr record = {};
  EXPECT_EQ(fuseConvertToFuseFileAttrs(&attr, &record), 0);
  // Times are held in milliseconds: 1'234'567 becomes 1234 seconds and 567 million nanoseconds.
  EXPECT_EQ(record.stbuf.st_mtim.tv_sec, 1234);
  EXPECT_EQ(record.stbuf.st_mtim.tv_nsec, 567'000'000);
  // Blocks have 512 bytes and are rounded up: two hold 1024 bytes, so 1025 need a third.
  EXPECT_EQ(record.stbuf.st_blocks, 3);
  EXPECT_EQ(record.stbuf.st_nlink, 2u);
  EXPECT_EQ(record.stbuf.st_ino, 4294967295u);

  VexClntFileAttr back;
  // The bits select what is taken over, with TruncateBit standing for the size. Fields that
  // weren't selected keep the zero they had in back.
  fuseConvertToVexClntAttrs(&record, MtimeBit | TruncateBit | UserBit | CompressorTypeBit, &back);
  EXPECT_EQ(back.mtime, attr.mtime);
  EXPECT_EQ(back.fileSize, attr.fileSize);
  EXPECT_EQ(back.uid, attr.uid);
  EXPECT_EQ(back.compressorType, attr.compressorType);
  EXPECT_EQ(back.gid, 0u);  // wasn't selected
  EXPECT_EQ(back.chunkSize, 0u);
  record.stbuf.st_mtim = {-5, 0};  // files can't have these
  record.stbuf.st_atim = {INT64_MAX, 0};
  // Times out of range are clamped, not wrapped. Five seconds before the epoch becomes 0, and
  // INT64_MAX seconds, which would overflow when turned into milliseconds, becomes the latest time
  // there is.
  fuseConvertToVexClntAttrs(&record, MtimeBit | AtimeBit, &back);
  EXPECT_EQ(back.mtime, 0u);
  EXPECT_EQ(back.atime, kLatestTime);

  ReadDirEntry entry;
  EXPECT_EQ(fillFileInfoEntries("/a/file", &attr, &entry), 0);
  EXPECT_STREQ(entry.filename, "file");
  EXPECT_EQ(entry.namelen, 4);
  EXPECT_EQ(entry.offset, 77u);
  // The longest name has 255 bytes, and the entry still needs room for the terminator that the
  // next line relies on.
  EXPECT_EQ(fillFileInfoEntries(std::string(255, 'n').c_str(), &attr, &entry), 0);
  EXPECT_EQ(std::string(entry.filename), std::string(255, 'n'));

  for (const Fid& invalid : {Fid(2049, ~0u, 5), Fid(0x80000000, 33, 5)}) {
    attr.fid = invalid;
    EXPECT_EQ(fuseConvertToFuseFileAttrs(&attr, &record), ENOENT);
    EXPECT_EQ(fillFileInfoEntries("x", &attr, &entry), ENOENT);
  }
}

TEST(FuseRecordsTest, Rights) {
  EXPECT_EQ(posix2vexa_access(X_OK, true), 2);
  EXPECT_EQ(posix2vexa_access(X_OK, false), 32);
  EXPECT_EQ(posix2vexa_access(R_OK | W_OK, false), 5);
  EXPECT_EQ(vexa2posix_access(2, true), X_OK);
  // Right 2 is what X_OK means for a directory. For a file that is 32, so 2 alone grants nothing
  // there.
  EXPECT_EQ(vexa2posix_access(2, false), 0);
  EXPECT_EQ(vexa2posix_access(63, false), R_OK | W_OK | X_OK);
  // O_RDWR gives 1 for reading and 4 for writing, and 0x20 adds 32, the right to execute a file:
  // 37 in all.
  EXPECT_EQ(fuseGetVexaAccessBits(O_RDWR | 0x20), 37);
  EXPECT_EQ(fuseGetVexaAccessBits(O_RDONLY), 1);
  EXPECT_EQ(fuseGetVexaAccessBits(O_WRONLY), 4);
  EXPECT_EQ(fuseGetVexaAccessBits(O_ACCMODE), 5);
}

}  // namespace
}  // namespace vexa::fs
