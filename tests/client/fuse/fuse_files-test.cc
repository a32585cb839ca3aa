// A mount's start, its files and its calls on paths, against the local cluster. Whole programs on a
// mounted cluster: tests/fuse/mount-test.cc.

#include "fs/client/fileclient/cc/libhdfs/fuse_files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/fuse/fuse_read_pattern.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_mount.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/common/gtrace.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/cluster.h"
#include "tests/support/eventually.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// ---- Which reads go through the cache --------------------------------------------------------

constexpr uint64_t kBlock = 128 * 1024, kMiB = 1 << 20;

TEST(ReadPatternTest, ReadsAheadOnceTwoWindowsWereInOrder) {
  ReadPattern pattern;
  // Ahead of the first fetch lie 3 MiB that the reader is left to get by itself, so the first
  // advice has to start there.
  uint64_t fetched = 3 * kMiB;  // what comes before is read by then
  for (uint64_t at = 0; at < 20 * kMiB; at += kBlock) {
    const ReadPattern::Advice advice = pattern.Next(at, 0);
    EXPECT_FALSE(advice.skipCache) << at;
    if (!advice.fetch) continue;
    EXPECT_GE(at, 2 * kMiB + 3 * kBlock);
    // Each fetch starts where the one before it ended, so nothing is fetched twice and nothing is
    // left out.
    EXPECT_EQ(advice.from, fetched);
    fetched += advice.fetch;
    // However far the fetches have come, they end at most 4 MiB after the read that caused them.
    EXPECT_LE(fetched - at, 4 * kMiB);
  }
  EXPECT_GE(fetched, 23 * kMiB);
  // The reader starts again from the beginning.
  fetched = 0;
  // The same pattern goes on, so the jump back to 0 has to be survived. Here fetched is just a sum
  // of lengths, no longer a position.
  for (uint64_t at = 0; at < 10 * kMiB; at += kBlock) {
    const ReadPattern::Advice advice = pattern.Next(at, 0);
    fetched += advice.fetch;
    if (advice.fetch) {
      // The subtraction is unsigned: a fetch from behind the reader would wrap to a huge number
      // and fail here too.
      EXPECT_LT(advice.from - at, 4 * kMiB);
    }
  }
  EXPECT_GT(fetched, 4 * kMiB);
}

TEST(ReadPatternTest, JumpsGoPastTheCacheUntilReadingIsInOrderAgain) {
  ReadPattern pattern;
  // Asking for the same place again isn't reading in order, but the first three times are
  // forgiven. The fourth goes past the cache.
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(pattern.Next(5 * kMiB + kBlock, 0).skipCache);
  EXPECT_TRUE(pattern.Next(5 * kMiB + kBlock, 0).skipCache);
  EXPECT_TRUE(pattern.Next(6 * kMiB, 0).skipCache);  // expects the next one from now on
  bool skips = true;
  // The read at 7 MiB is one more jump, since 6 MiB + 128 KiB was expected. The 15 reads after it
  // are in order, and just the last answer counts.
  for (uint64_t at = 7 * kMiB; at < 9 * kMiB; at += kBlock) skips = pattern.Next(at, 0).skipCache;
  EXPECT_FALSE(skips);
}

TEST(ReadPatternTest, NothingIsFetchedForTheNextChunk) {
  constexpr uint64_t kChunk = 4 * kMiB;
  ReadPattern pattern;
  uint64_t fetched[3] = {};  // in each chunk
  for (uint64_t at = 0; at < 3 * kChunk; at += kBlock) {
    const ReadPattern::Advice advice = pattern.Next(at, kChunk);
    if (advice.fetch) {
      // The end of a fetch must lie in the chunk of the reader. An end right on the border would
      // already count as the next chunk, so a fetch stops short of it.
      EXPECT_EQ((advice.from + advice.fetch) / kChunk, at / kChunk);
    }
    fetched[at / kChunk] += advice.fetch;
  }
  // The first chunk gets 768 KiB and the others 2.75 MiB each. In the first one, reading ahead has
  // to wait until the reader has proved to be in order; later chunks profit from what the pattern
  // has learned.
  EXPECT_EQ(fetched[0], 3 * kMiB / 4);
  EXPECT_EQ(fetched[1], 11 * kMiB / 4);
  EXPECT_EQ(fetched[2], 11 * kMiB / 4);
}

// ---- Calls -----------------------------------------------------------------------------------

class FuseFilesTest : public testing::TestWithParam<bool> {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    int count = 0;
    char* names[4];
    // Before fuseInit there are no clusters to tell of: the call fails and sets the count to -1.
    EXPECT_EQ(fuseGetClusters(names, 4, &count), -1);
    EXPECT_EQ(count, -1);
    init_params_t config = {};
    // OnlySomeFilesReadAhead counts on this number: two open files can read ahead at a time.
    config.ra_sessions = 2;
    config.asyncMode = true;
    ASSERT_EQ(fuseInit(nullptr, &config), 0);
    // The config was all zeros, so this value was filled in by fuseInit.
    EXPECT_EQ(config.chunksize, 2u << 20);
    ASSERT_EQ(fuseGetClusters(names, 4, &count), 0);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(names[0], "local");
    // The names are allocated for the caller, who has to free them.
    free(names[0]);
    EXPECT_EQ(fuseConnectCluster("nowhere.invalid", &fs_, nullptr), -1);
    EXPECT_EQ(errno, ENOENT);
    uint64_t id = 0;
    ASSERT_EQ(fuseConnectCluster("local", &fs_, &id), 0);
    EXPECT_NE(id, 0u);
  }
  static void TearDownTestSuite() { delete cluster_; }
  void SetUp() override {
    ASSERT_EQ(fusePopulateUserInfo(fs_, 0, 0, 0), 0);
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    // The name of a parameterized test has its form after a slash: "Create/Async" becomes
    // "/CreateA". The letter keeps the two forms apart, as they run on the same cluster.
    path_ = "/" + test.substr(0, test.find('/')) + (isAsync() ? "A" : "B");
    ASSERT_EQ(fuseCreateDirectory(fs_, path_.c_str(), 0, 0755), 0);
    dir_ = Find(path_);
  }
  // Some tests inject failures without an end (times = -1), which would otherwise hit the tests
  // after them.
  void TearDown() override { cluster_->Heal(); }

  static bool isAsync() { return GetParam(); }

  static FuseFid Find(const std::string& path) {
    pathwalk_resp_t found = {};
    EXPECT_EQ(pathwalk(fs_, path.c_str(), 1, &found), 0) << path;
    return found.fid;
  }

  // What a callback was told, with errno.
  struct Told {
    SyncWrapper done;
    int result = 0;
    static void Take(void* arg, int result) {
      auto* const told = static_cast<Told*>(arg);
      // errno belongs to the thread, so it has to be fetched here, on the thread of the callback.
      // The one that waits would read its own. Results of zero and above are passed on as they
      // are, among them calls that give the error itself.
      told->result = result < 0 ? -errno : result;
      SyncWrapper::Signal(&told->done, 0);
    }
    // The comma matters: the result is read after the wait, when the callback has written it.
    int Wait() { return done.Wait(), result; }
  };

  // Gives 0 or a positive errno. The blocking form tells of a failure by a null file, the other
  // one through its callback.
  static int Open(FuseFid fid, int flags, hdfsFile* file) {
    if (isAsync()) {
      Told told;
      open_async_ll(fs_, &fid, flags, 0, nullptr, nullptr, 0, true, file, nullptr, &Told::Take,
                    &told, nullptr);
      return told.Wait();
    }
    *file = open_ll(fs_, &fid, flags, 0, nullptr, nullptr, nullptr, nullptr, 0, true);
    return *file ? 0 : errno;
  }
  // The umask is 022 in both forms, so a mode of 0666 ends up as 0644. Gives 0 or a positive
  // errno.
  int Create(const char* name, int flags, mode_t mode, dev_t* dev, FuseFid* child,
             FuseFileAttr* attr) {
    if (!isAsync()) return create_ll(fs_, &dir_, name, flags, 022, mode, nullptr, dev, child, attr);
    Told told;
    create_async_ll(fs_, &dir_, name, flags, 022, mode, nullptr, dev, child, attr, nullptr,
                    &Told::Take, &told, nullptr);
    return told.Wait();
  }
  // Creates a file in the test's directory and opens it for reading and writing. The caller has to
  // close it.
  hdfsFile OpenNew(const char* name, FuseFid* fid = nullptr) {
    FuseFid child = {};
    FuseFileAttr attr;
    hdfsFile file = nullptr;
    EXPECT_EQ(Create(name, 0, 0644, nullptr, &child, &attr), 0);
    EXPECT_EQ(Open(child, O_RDWR, &file), 0);
    if (fid) *fid = child;
    return file;
  }
  // Bytes, or a negative errno.
  static int Write(hdfsFile file, const std::string& data, uint64_t at) {
    iovec iov = {const_cast<char*>(data.data()), data.size()};
    const auto length = static_cast<uint32_t>(data.size());
    if (!isAsync()) {
      const tSize bytes = writev_ll(fs_, file, &iov, 1, at, length);
      return bytes < 0 ? -errno : bytes;
    }
    Told told;
    writev_async_ll(fs_, file, &iov, 1, at, length, nullptr, &Told::Take, &told, nullptr);
    return told.Wait();
  }
  struct Taken {
    int bytes = 0;
    std::string data = {};
    bool eof = false;
    int past = 0;
    std::vector<size_t> pieces = {};
    bool isShared = false;  // where the server put it
  };
  static Taken Read(hdfsFile file, uint64_t at, uint32_t length, int dora = 0, int past = 0) {
    // A read that isn't aligned touches a part of a page at both ends. With pages of 8192 bytes,
    // 20'000 bytes from 5000 on give 20'000 / 8192 + 2 = 4 pieces, and all four are needed.
    std::vector<iovec> iov(length / kPageSize + 2);
    std::vector<void*> pages(iov.size());
    int count = 0;
    Taken taken;
    if (isAsync()) {
      Told told;
      read_async_ll(fs_, file, iov.data(), &count, at, length, &taken.eof, pages.data(),
                    &taken.past, dora, past, nullptr, &Told::Take, &told, nullptr);
      taken.bytes = told.Wait();
    } else {
      const tSize bytes = read_ll(fs_, file, iov.data(), &count, at, length, &taken.eof,
                                  pages.data(), &taken.past, dora, past);
      taken.bytes = bytes < 0 ? -errno : bytes;
    }
    // The pieces point into memory that the file lends out, so the data has to be copied before
    // the pages are released.
    for (int i = 0; i < count; ++i) {
      taken.data.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
      taken.pieces.push_back(iov[i].iov_len);
      taken.isShared = shmem.Contains(iov[i].iov_base, iov[i].iov_len);
    }
    // The second round releases the same pages again, which must have no effect. What the read
    // said about the cache is passed on, not what was asked for, since the read may decide
    // otherwise.
    for (int i = 0; i < 2; ++i) release_pages(file, pages.data(), count, taken.past);
    return taken;
  }
  // Gives 0 or a positive errno, unlike Flush below, whose errors are negative in both forms.
  static int Close(hdfsFile file) {
    if (!isAsync()) return closefile_ll(fs_, file, true) ? errno : 0;
    Told told;
    closefile_async_ll(fs_, file, true, nullptr, &Told::Take, &told, nullptr);
    return told.Wait();
  }
  static int Flush(hdfsFile file) {
    if (!isAsync()) return flush_ll(fs_, file, false) ? -errno : 0;
    Told told;
    flush_async_ll(fs_, file, &Told::Take, &told, nullptr);
    return told.Wait();
  }

  static test::LocalCluster* cluster_;
  static hdfsFS fs_;
  std::string path_;
  FuseFid dir_ = {};
};
test::LocalCluster* FuseFilesTest::cluster_ = nullptr;
hdfsFS FuseFilesTest::fs_ = nullptr;

INSTANTIATE_TEST_SUITE_P(Forms, FuseFilesTest, testing::Bool(),
                         [](const auto& form) { return form.param ? "Async" : "Blocking"; });

// Without O_EXCL an existing regular file is as good as a new one, and the caller gets its fid and
// attributes. This doesn't hold for devices.
TEST_P(FuseFilesTest, Create) {
  FuseFid first = {}, fid = {};
  FuseFileAttr attr = {};
  ASSERT_EQ(Create("file", O_EXCL, 0666, nullptr, &first, &attr), 0);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0644u);
  // An existing file will do, except with O_EXCL.
  EXPECT_EQ(Create("file", 0, 0600, nullptr, &fid, &attr), 0);
  EXPECT_EQ(FidOf(fid), FidOf(first));
  // The mode of the existing file stays: it isn't the 0600 that was asked for.
  EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0644u);
  EXPECT_EQ(Create("file", O_EXCL, 0666, nullptr, &fid, &attr), EEXIST);
  // Without a place for the attributes, an existing file is refused even though O_EXCL isn't set.
  EXPECT_EQ(Create("file", 0, 0666, nullptr, &fid, nullptr), EEXIST);
  EXPECT_EQ(Create(nullptr, 0, 0666, nullptr, &fid, &attr), EINVAL);

  dev_t device = makedev(8, 1);
  EXPECT_EQ(Create("device", 0, S_IFCHR | 0600, &device, &fid, &attr), 0);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFCHR | 0600u);
  EXPECT_EQ(attr.stbuf.st_rdev, device);
  EXPECT_EQ(Create("device", 0, S_IFCHR | 0600, &device, &fid, &attr), EEXIST);
  hdfsFile file = nullptr;
  EXPECT_EQ(Open(fid, O_RDONLY, &file), EINVAL);
  EXPECT_EQ(Open(dir_, O_RDONLY, &file), EINVAL);
  EXPECT_EQ(file, nullptr);
}

TEST_P(FuseFilesTest, OpenFlags) {
  FuseFid fid;
  hdfsFile file = OpenNew("file", &fid);
  ASSERT_EQ(Write(file, "0123456789", 0), 10);
  hdfsFile other = nullptr;
  // Cutting a file needs the right to write. The read after it shows that the refused open has
  // left the data alone.
  EXPECT_EQ(Open(fid, O_RDONLY | O_TRUNC, &other), EACCES);
  EXPECT_EQ(Read(file, 0, 100).data, "0123456789");
  ASSERT_EQ(Open(fid, O_RDWR | O_APPEND, &other), 0);
  // With O_APPEND the position starts at the end, here after the ten bytes written above.
  EXPECT_EQ(other->file->Tell(), 10u);
  EXPECT_EQ(Close(other), 0);
  ASSERT_EQ(Open(fid, O_WRONLY | O_TRUNC, &other), 0);
  // The cut was made through another handle, but this one must not go on reading its old pages.
  EXPECT_EQ(Read(file, 0, 100).bytes, 0);
  EXPECT_EQ(Close(other), 0);

  // Synchronous files keep no pages, and their data leaves at once.
  ASSERT_EQ(Open(fid, O_RDWR | O_SYNC, &other), 0);
  cluster_->Log();
  EXPECT_EQ(Write(other, "now", 0), 3);
  // There was no flush and no close yet, so the request must have been sent by the write itself.
  EXPECT_FALSE(cluster_->Requests(28, FileWriteMCProc).empty());
  EXPECT_EQ(inode_has_pending_bufs(fs_, &fid), 0);
  EXPECT_EQ(Read(other, 0, 100).past, 1);
  EXPECT_EQ(Close(other), 0);
  EXPECT_EQ(Close(file), 0);
}

TEST_P(FuseFilesTest, ReadsHandOutPages) {
  std::string data(100'000, '\0');
  // The value changes every 100 bytes and repeats after 25'600, so pieces that are swapped or
  // taken from a wrong page don't compare equal.
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>(i / 100);
  hdfsFile file = OpenNew("file");
  ASSERT_EQ(Write(file, data, 0), static_cast<int>(data.size()));
  // The same reads are made through the cache and past it, and must give the same pieces.
  for (const int past : {0, 1}) {
    const Taken middle = Read(file, 5000, 20'000, 0, past);
    EXPECT_EQ(middle.past, past);
    EXPECT_EQ(middle.data, data.substr(5000, 20'000));
    EXPECT_TRUE(middle.isShared);
    // The read covers 5000 to 25'000, and pages end at 8192, 16'384 and 24'576. That leaves 3192
    // bytes of the first page, two full pages and 424 bytes of the last.
    EXPECT_EQ(middle.pieces, (std::vector<size_t>{3192, 8192, 8192, 424}));
    EXPECT_FALSE(middle.eof);
    // Of the 50'000 bytes asked for, just 10'000 are left in the file.
    const Taken end = Read(file, 90'000, 50'000, 0, past);
    EXPECT_EQ(end.data, data.substr(90'000));
    const Taken behind = Read(file, 100'000, 1000, 0, past);
    EXPECT_EQ(behind.bytes, 0);
    EXPECT_TRUE(behind.eof);
    EXPECT_TRUE(behind.pieces.empty());
    EXPECT_EQ(Read(file, 0, 0, 0, past).bytes, 0);
  }
  // What is written is read, also through pages that had been read before.
  ASSERT_EQ(Write(file, "changed", 8190), 7);
  EXPECT_EQ(Read(file, 8185, 20).data, data.substr(8185, 5) + "changed" + data.substr(8197, 8));
  EXPECT_EQ(Flush(file), 0);

  cluster_->Inject({.program = 28, .procedure = FileReadMCProc, .times = -1, .status = EIO});
  // This read goes past the cache, so it has to ask the server and gets the error.
  EXPECT_EQ(Read(file, 50'000, 100, 0, 1).bytes, -EIO);
  cluster_->Heal();
  // The failure must not stick to the file or its pages: the same range can be read once the
  // server answers again.
  EXPECT_EQ(Read(file, 50'000, 100).data, data.substr(50'000, 100));
  EXPECT_EQ(Close(file), 0);
}

TEST_P(FuseFilesTest, OnlySomeFilesReadAhead) {
  hdfsFile files[3];
  int enabled = 0;
  for (int i = 0; i < 3; ++i) {
    files[i] = OpenNew(("file" + std::to_string(i)).c_str());
    // The config allows two files to read ahead at a time, so one of the three must go without.
    enabled += files[i]->reads->raEnabled();
  }
  EXPECT_EQ(enabled, 2);
  // The caller asks for reading ahead, but this file has no share in it, so its read goes past the
  // cache nonetheless.
  EXPECT_EQ(Read(files[2], 0, 10, /*dora=*/1).past, 1);
  EXPECT_EQ(Close(files[0]), 0);
  hdfsFile next = OpenNew("next");
  // Closing the first file has given its place back, and the next file to be opened gets it.
  EXPECT_TRUE(next->reads->raEnabled());
  // This frees a place, so that the file opened below is turned down for lack of memory and not
  // for lack of a place.
  EXPECT_EQ(Close(files[1]), 0);
  // Without memory for pages, a file isn't read ahead either.
  fuseSetMaxCachedPages(0);
  hdfsFile poor = OpenNew("poor");
  fuseSetMaxCachedPages(1 << 20);
  // The limit is back to normal by now, but this was settled when the file was opened and stays so
  // until it is closed.
  EXPECT_FALSE(poor->reads->raEnabled());
  EXPECT_EQ(Read(poor, 0, 10).past, 1);
  files[1] = OpenNew("another");
  // The file without memory has taken no place, so the one freed above is still there.
  EXPECT_TRUE(files[1]->reads->raEnabled());
  for (hdfsFile file : {files[1], files[2], next, poor}) EXPECT_EQ(Close(file), 0);
}

TEST_P(FuseFilesTest, LongReadsInOrderGoThroughTheCache) {
  hdfsFile file = OpenNew("file");
  const std::string data(6 * kMiB, 'x');
  ASSERT_EQ(Write(file, data, 0), static_cast<int>(data.size()));
  // There are 24 reads of 256 KiB, each starting where the last one ended, so not one of them may
  // be sent past the cache.
  for (uint64_t at = 0; at < data.size(); at += kMiB / 4) {
    EXPECT_EQ(Read(file, at, kMiB / 4, /*dora=*/1).past, 0) << at;
  }
  EXPECT_EQ(Close(file), 0);
}

TEST_P(FuseFilesTest, FailedReadAheadIsNoFailure) {
  hdfsFile file = OpenNew("file");
  const std::string data(kMiB, 'x');
  ASSERT_EQ(Write(file, data, 0), static_cast<int>(kMiB));
  // The data has to be on the servers, so that there is something to fetch.
  ASSERT_EQ(Flush(file), 0);
  cluster_->Log();
  // Reading 1 MiB ahead in pieces of 256 KiB takes four requests, and each of them fails once.
  cluster_->Inject({.program = 28, .procedure = FileReadMCProc, .times = 4, .status = EIO});
  fuseReadAhead(fs_, file, 0, kMiB - 1, kMiB / 4);
  // All four failures have to be used up by reading ahead. Otherwise the read below could run into
  // one of them and fail rightly.
  EXPECT_TRUE(cluster_->AwaitRequests(4, 28, FileReadMCProc));
  EXPECT_EQ(Read(file, 0, kMiB).data, data);
  EXPECT_EQ(Close(file), 0);
}

// The daemon's locks are held while pages are filled ahead.
TEST_P(FuseFilesTest, ReadAheadUnderLocks) {
  // The mount passes its argument to the lock functions as a number, which here is the address of
  // this struct. "taken" only grows, while "held" must be back at 0 in the end.
  struct Locks {
    std::atomic<int> taken{0};
    std::atomic<int> held{0};
  } locks;
  FuseFid fid;
  hdfsFile file = OpenNew("file", &fid);
  ASSERT_EQ(Write(file, std::string(kMiB, 'x'), 0), static_cast<int>(kMiB));
  // The file is opened anew below, as the lock functions are given to open_ll.
  ASSERT_EQ(Close(file), 0);
  const auto lock = [](uint64_t arg) {
    ++reinterpret_cast<Locks*>(arg)->taken;
    ++reinterpret_cast<Locks*>(arg)->held;
  };
  const auto unlock = [](uint64_t arg) { --reinterpret_cast<Locks*>(arg)->held; };
  file = open_ll(fs_, &fid, O_RDWR, 0, lock, unlock, nullptr, nullptr,
                 reinterpret_cast<uint64_t>(&locks), true);
  ASSERT_NE(file, nullptr);
  // fuseReadAhead gives no result that could be checked, so errno has to be cleared before the
  // call. Pieces of size 0 are refused with EINVAL.
  errno = 0;
  fuseReadAhead(fs_, file, 0, kMiB - 1, 0);
  EXPECT_EQ(errno, EINVAL);
  fuseReadAhead(fs_, file, 0, kMiB - 1, kMiB / 4);
  // A reader needs no lock for what no thread has begun.
  EXPECT_TRUE(test::Eventually([&] { return locks.taken == 4; }));
  EXPECT_EQ(Read(file, 0, kMiB).data, std::string(kMiB, 'x'));
  EXPECT_EQ(Close(file), 0);
  // Each lock was given back by the time the close returned.
  EXPECT_EQ(locks.held, 0);
}

TEST_P(FuseFilesTest, WriteErrorsComeWithTheNextFlush) {
  hdfsFile file = OpenNew("file");
  cluster_->Inject({.program = 28, .procedure = FileWriteMCProc, .times = -1, .status = ENOSPC});
  // The write just fills pages, so it succeeds although the servers refuse the data.
  EXPECT_EQ(Write(file, "lost", 0), 4);
  EXPECT_EQ(Flush(file), -ENOSPC);
  // The servers still refuse, and the close must say so as well: it is the last chance to tell the
  // program that its data is lost.
  EXPECT_EQ(Close(file), ENOSPC);
}

TEST_P(FuseFilesTest, CloseDuringFlush) {
  // Whether the close overtakes the flush is a matter of timing, so it is tried many times.
  for (int i = 0; i < 20; ++i) {
    hdfsFile file = OpenNew(("file" + std::to_string(i)).c_str());
    ASSERT_EQ(Write(file, "text", 0), 4);
    Told flushed;
    flush_async_ll(fs_, file, &Told::Take, &flushed, nullptr);
    // The flush may still be under way. It has to keep what it needs of the file until it has
    // called back, even though the handle is closed here.
    EXPECT_EQ(Close(file), 0);
    EXPECT_EQ(flushed.Wait(), 0);
  }
}

TEST_P(FuseFilesTest, HolesEndWithTheFile) {
  constexpr uint64_t kSize = 300'000'000;  // the last chunk is a hole
  FuseFid fid;
  hdfsFile file = OpenNew("file", &fid);
  FuseFileAttr attr = {};
  attr.stbuf.st_size = kSize;
  ASSERT_EQ(setattr_ll(fs_, &fid, TruncateBit, &attr, 0, &attr, false), 0);
  for (const int past : {0, 1}) {
    // The read asks for 100'000 bytes, but just 10'000 are left. A hole reads as zeros, and they
    // must stop where the file does.
    EXPECT_EQ(Read(file, kSize - 10'000, 100'000, 0, past).data, std::string(10'000, '\0'));
    EXPECT_TRUE(Read(file, kSize, 100, 0, past).eof);
  }
  EXPECT_EQ(Close(file), 0);
}

// Otherwise the kernel would fill the rest with zeros.
TEST_P(FuseFilesTest, WhatOthersAppendIsRead) {
  hdfsFile file = OpenNew("file");
  ASSERT_EQ(Write(file, "0123456789", 0), 10);
  EXPECT_EQ(Read(file, 0, 100).data, "0123456789");
  test::Store(*fs_->clnt, file->file->inode(), 10, "abcdefghij");
  // The handle knew the file as ten bytes long. A read that reaches beyond this has to ask for the
  // size again instead of ending there.
  EXPECT_EQ(Read(file, 0, 100).data, "0123456789abcdefghij");
  EXPECT_EQ(Close(file), 0);
}

// Otherwise the kernel would append after a hole.
TEST_P(FuseFilesTest, ACutTellsTheNewSize) {
  for (int i = 0; i < 20; ++i) {
    FuseFid fid;
    hdfsFile file = OpenNew(("file" + std::to_string(i)).c_str(), &fid);
    ASSERT_EQ(Write(file, std::string(1000, 'x'), 0), 1000);
    ASSERT_EQ(Close(file), 0);
    FuseFileAttr attr = {};
    Told told;
    // The same record holds the wish and receives the answer. Its size is 0 from the start, so the
    // file is cut from 1000 bytes to none, and the old size must not come back in the answer.
    setattr_async_ll(fs_, &fid, TruncateBit, &attr, 0, &attr, false, nullptr, &Told::Take, &told,
                     nullptr);
    ASSERT_EQ(told.Wait(), 0);
    EXPECT_EQ(attr.stbuf.st_size, 0);
  }
}

// Servers learn of a write's time some seconds later, but not after the program has set another.
TEST_P(FuseFilesTest, TimesThatAreSetStay) {
  FuseFid fid;
  hdfsFile file = OpenNew("file", &fid);
  EXPECT_EQ(Close(file), 0);
  // With O_SYNC the data of the two writes leaves at once, so what can still be outstanding after
  // them is the news of their time.
  ASSERT_EQ(Open(fid, O_RDWR | O_SYNC, &file), 0);
  ASSERT_EQ(Write(file, "x", 300'000'000), 1);
  ASSERT_EQ(Write(file, "x", 100'000), 1);
  FuseFileAttr attr = {}, after = {};
  attr.stbuf.st_mtime = 1'000'000'000;
  Told told;
  setattr_async_ll(fs_, &fid, MtimeBit, &attr, 0, &after, false, nullptr, &Told::Take, &told,
                   nullptr);
  EXPECT_EQ(told.Wait(), 0);
  // The close comes after the time was set. If it still sent the time of the writes, that would
  // replace the one the program chose.
  EXPECT_EQ(Close(file), 0);
  // No bit is set, so nothing is changed and the call just fetches the attributes.
  EXPECT_EQ(setattr_ll(fs_, &fid, 0, &attr, 0, &after, false), 0);
  EXPECT_EQ(after.stbuf.st_mtime, 1'000'000'000);
}

TEST_P(FuseFilesTest, RefusedArguments) {
  FuseFid fid;
  hdfsFile file = OpenNew("file", &fid);
  hdfsFile reader = nullptr;
  ASSERT_EQ(Open(fid, O_RDONLY, &reader), 0);
  EXPECT_EQ(Write(reader, "text", 0), -EINVAL);
  EXPECT_EQ(Write(nullptr, "text", 0), -EINVAL);
  iovec iov = {};
  // The vector is empty, but the length claims 100 bytes. This must be noticed before anything is
  // copied.
  EXPECT_EQ(writev_ll(fs_, file, &iov, 1, 0, 100), -1);  // less data than it says
  EXPECT_EQ(errno, EINVAL);
  EXPECT_EQ(fuseFlushBuffers(fs_, reader), 0);
  // The refused close leaves the handle open, and it is closed properly at the end.
  EXPECT_EQ(closefile_ll(nullptr, file, true), -1);
  int told = 0;
  const auto take = [](void* arg, int result) { *static_cast<int*>(arg) = result; };
  flush_async_ll(nullptr, file, take, &told, nullptr);
  // There is no wait before this check, as a refused call calls back before it returns. Mind the
  // results: this call gives the errno, flush_ino_async_ll gives -1.
  EXPECT_EQ(told, EINVAL);
  flush_ino_async_ll(nullptr, &fid, take, &told, nullptr);
  EXPECT_EQ(told, -1);
  closefile_async_ll(fs_, nullptr, true, nullptr, take, &told, nullptr);
  EXPECT_EQ(told, EINVAL);
  uint64_t size = 0;
  EXPECT_EQ(fuseSetFileSize(fs_, file, 100, &size), 0);
  // The size can only grow this way: 10 is less than the 100 set before, so 100 stays and is given
  // back.
  EXPECT_EQ(fuseSetFileSize(fs_, file, 10, &size), 0);
  EXPECT_EQ(size, 100u);
  EXPECT_EQ(Close(reader), 0);
  EXPECT_EQ(Close(file), 0);
}

// ---- Calls on paths

TEST_P(FuseFilesTest, Paths) {
  const std::string name = path_ + "/file", link = path_ + "/link", moved = path_ + "/moved";
  // O_ACCMODE is none of the three ways to open a file. fuseGetVexaAccessBits takes it for reading
  // and writing, but here it is refused.
  EXPECT_EQ(fuseOpenFile(fs_, name.c_str(), O_ACCMODE, 0, 0), nullptr);
  EXPECT_EQ(errno, EINVAL);
  hdfsFile file = fuseCreateFile(fs_, name.c_str(), O_RDWR | O_EXCL, 022, 0666);
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(fuseWrite(fs_, file, "0123456789", 10, 0), 10);
  char buffer[20];
  // The buffer has room for 20 bytes, but from position 3 on the file has just seven.
  EXPECT_EQ(fuseRead(fs_, file, buffer, sizeof buffer, 3, 0, 0), 7);
  EXPECT_EQ(fuseCloseFile(fs_, file), 0);
  EXPECT_EQ(fuseCreateFile(fs_, name.c_str(), O_RDWR | O_EXCL, 022, 0666), nullptr);
  EXPECT_EQ(errno, EEXIST);

  FuseFileAttr attr = {};
  ASSERT_EQ(fuseGetAttr(fs_, name.c_str(), &attr), 0);
  EXPECT_EQ(attr.stbuf.st_mode, S_IFREG | 0644u);
  EXPECT_EQ(attr.stbuf.st_size, 10);
  // The file exists by now. Without O_EXCL it is opened all the same, and O_TRUNC empties it.
  file = fuseCreateFile(fs_, name.c_str(), O_WRONLY | O_TRUNC, 022, 0666);
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(fuseGetFileSize(fs_, file), 0u);
  EXPECT_EQ(fuseCloseFile(fs_, file), 0);

  const timespec times[2] = {{100, 5'000'000}, {0, UTIME_OMIT}};
  const int64_t mtime = attr.stbuf.st_mtim.tv_sec;
  EXPECT_EQ(fuseUtimens(fs_, name.c_str(), times), 0);
  ASSERT_EQ(fuseGetAttr(fs_, name.c_str(), &attr), 0);
  EXPECT_EQ(attr.stbuf.st_atim.tv_sec, 100);
  // The time was fetched before the file was cut above, which may have moved it on, so it can be
  // later but not earlier. UTIME_OMIT must not set it to the 0 that stands beside it.
  EXPECT_GE(attr.stbuf.st_mtim.tv_sec, mtime);
  EXPECT_EQ(fuseTruncate(fs_, (path_ + "/none").c_str(), 0), -1);
  EXPECT_EQ(errno, ENOENT);

  EXPECT_EQ(fuseCreateSymlink(fs_, "0123456789", link.c_str(), 0), 0);
  char target[4];
  EXPECT_EQ(fuseReadLink(fs_, link.c_str(), target, sizeof target), 0);
  // A target that is too long is cut so that the terminator still fits: three characters in four
  // bytes.
  EXPECT_STREQ(target, "012");
  // The errno is the result itself here, as it is for fuseRename below, while fuseTruncate gives
  // -1 and sets errno.
  EXPECT_EQ(fuseReadLink(fs_, name.c_str(), target, sizeof target), EINVAL);
  EXPECT_EQ(fuseCreateDevice(fs_, (path_ + "/socket").c_str(), 0, S_IFSOCK | 0600, 0), 0);
  ASSERT_EQ(fuseGetAttr(fs_, (path_ + "/socket").c_str(), &attr), 0);
  EXPECT_TRUE(S_ISSOCK(attr.stbuf.st_mode));
  EXPECT_EQ(fuseRename(fs_, name.c_str(), moved.c_str()), 0);
  EXPECT_EQ(fuseRename(fs_, name.c_str(), moved.c_str()), ENOENT);
  EXPECT_EQ(fuseRename(nullptr, name.c_str(), moved.c_str()), -1);
}

// Each call gives as many entries as fit, and the next call goes on after them.
TEST_P(FuseFilesTest, ListingsInSmallBuffers) {
  std::vector<std::string> expected = {".", ".."};
  // Links to volumes that are gone aren't listed, and fill whole pages here.
  for (const char* dead : {"dead1", "dead2", "dead3", "dead4"}) {
    ASSERT_EQ(createVolLink(*fs_->clnt, "gone", FidOf(dir_), dead, true, false), 0);
  }
  for (int i = 0; i < 20; ++i) {
    // The names have 5 to 195 characters. Each is the beginning of the next, so the list is in
    // sorted order already and can be compared with the sorted names below.
    expected.push_back("entry" + std::string(static_cast<size_t>(i) * 10, 'x'));
    hdfsFile file = fuseCreateFile(fs_, (path_ + "/" + expected.back()).c_str(), O_RDWR, 0, 0600);
    ASSERT_EQ(fuseCloseFile(fs_, file), 0);
  }
  for (const uint32_t room : {300u, 1000u, 65536u}) {
    // The call gets three times the room, and the names fill the second third. The 16 bytes behind
    // it all must still be 'z' at the end, or something was written beyond the buffer.
    std::vector<char> buffer(3 * room + 16, 'z');
    std::vector<std::string> names;
    uint64_t cookie = 0;
    // The count starts at 1 just to enter the loop. A call that gives no entries marks the end,
    // and the cookie carries the position from one call to the next.
    for (int count = 1; count > 0;) {
      ASSERT_EQ(fuseListDirectory(fs_, path_.c_str(), &count, &cookie, buffer.data(), room), 0);
      const char* name = buffer.data() + room;
      for (int i = 0; i < count; ++i) {
        names.emplace_back(name + 1);
        EXPECT_EQ(static_cast<uint8_t>(*name), names.back().size());
        // A name is stored as a byte with its length, its characters and a terminator, so the next
        // one starts two bytes after its size.
        name += names.back().size() + 2;
      }
      EXPECT_LE(name, buffer.data() + 2 * room);
    }
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, expected) << room;
    EXPECT_EQ(std::string(buffer.end() - 16, buffer.end()), std::string(16, 'z'));
  }
  int count = 0;
  uint64_t cookie = 0;
  char tiny[300];
  // The array is three times the room of 100, as above, but so little room is refused instead of
  // being taken for the end of the directory.
  EXPECT_EQ(fuseListDirectory(fs_, path_.c_str(), &count, &cookie, tiny, 100), -1);
  EXPECT_EQ(errno, EINVAL);
}

// The answer to an open can be older than what another handle has written since, even if that one
// is closed by now.
TEST_P(FuseFilesTest, OpenedWhileAnotherWrites) {
  FuseFid fid;
  EXPECT_EQ(Close(OpenNew("file", &fid)), 0);
  cluster_->Log();
  // The delay holds back the answer to the first open until the other handle has opened, written
  // and closed.
  cluster_->Inject({.program = FileServerProgramId, .procedure = GetattrProc, .delayMs = 100});
  hdfsFile slow = nullptr, quick = nullptr;
  std::thread opening([&] { EXPECT_EQ(Open(fid, O_RDONLY, &slow), 0); });
  while (cluster_->Requests(FileServerProgramId, GetattrProc).empty()) std::this_thread::yield();
  // The loop above has waited for the request of the first open, so this open surely starts later.
  ASSERT_EQ(Open(fid, O_RDWR, &quick), 0);
  EXPECT_EQ(Write(quick, "text", 0), 4);
  EXPECT_EQ(Close(quick), 0);
  opening.join();
  // The delayed answer may still say that the file is empty. The size known from the write has to
  // win, both for the handle and for the attributes below.
  EXPECT_EQ(fuseGetFileSize(fs_, slow), 4u);
  FuseFileAttr attr;
  EXPECT_EQ(getattr_ll(fs_, &fid, &attr, nullptr, DEFAULT), 0);
  EXPECT_EQ(attr.stbuf.st_size, 4);
  EXPECT_EQ(Close(slow), 0);
}

// ---- The mount itself

TEST_P(FuseFilesTest, SizeAndUse) {
  uint64_t capacity = 0, used = 0;
  if (isAsync()) {
    Told told;
    statfs_async_ll(fs_, &dir_, &capacity, &used, nullptr, &Told::Take, &told, nullptr);
    EXPECT_EQ(told.Wait(), 0);
  } else {
    // The blocking form does without a directory here.
    EXPECT_EQ(statfs_ll(fs_, nullptr, &capacity, &used), 0);
  }
  EXPECT_GT(capacity, used);
  EXPECT_EQ(get_diskstatus(nullptr, &capacity, &used), -1);
  EXPECT_EQ(get_diskstatus(fs_, &capacity, &used), 0);
  EXPECT_NE(getNameContainerSize_ll(fs_, &dir_), ~0ull);
}

TEST_P(FuseFilesTest, RegistrationAndHeartbeat) {
  IpAddr ip;
  if (RpcThr::GetLocalIpAddresses(&ip, 1) == 0) GTEST_SKIP() << "needs an outside address";
  uint64_t id = 0;
  int shutdown = 0;
  char home[256];
  snprintf(home, sizeof home, "%s", cluster_->home().c_str());
  // A mount needs a path. As the log starts after this call, the single registration counted below
  // is the good one.
  EXPECT_EQ(fuseRegister(fs_, nullptr, 0, &id, &shutdown, false, 10, home), -1);
  cluster_->Log();
  ASSERT_EQ(fuseRegister(fs_, "/mnt/cluster", 0, &id, &shutdown, false, 10, home), 0);
  EXPECT_NE(id, 0u);
  EXPECT_EQ(shutdown, 0);
  // It starts at 1, so the 0 below proves that the heartbeat has written it.
  int again = 1;
  uint32_t interval = 10000;
  EXPECT_EQ(fuseHeartbeat(fs_, id, &again, false, &interval), 0);
  EXPECT_EQ(again, 0);
  const auto registered = cluster_->Requests(0, zuve::FileServerRegisterProc);
  ASSERT_EQ(registered.size(), 1u);
  EXPECT_EQ(registered[0].As<zuve::FileServerRegisterRequest>().posixclientinfo().mountpath(),
            "/mnt/cluster");
}

// The client outlasts the calls that use it. Callbacks mustn't wait, so a disconnect within one
// returns at once.
TEST_P(FuseFilesTest, DisconnectWhileCallsAreUnderWay) {
  // A client of its own, as the other tests share theirs.
  VexClient* const client = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(client, nullptr);
  // This doesn't keep the client alive: it expires when the client is destroyed, which is how the
  // test sees that moment.
  const std::weak_ptr<UidCache> partOfClient = client->uidCacheRef();
  const hdfsFS fs = GetFSFromClient(client, nullptr, static_cast<uid_t>(-1));
  SetFSHandleType(fs, FUSE);

  constexpr int kCalls = 20;
  Told told[kCalls], disconnected;
  FuseFid made[kCalls] = {};
  FuseFileAttr attrs[kCalls + 1];
  // Callbacks are to find the calls still under way, so the delay is long for that form. The
  // blocking disconnect waits for the calls itself, so there it is short.
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = MkdirSUProc,
                    .times = -1,
                    .delayMs = isAsync() ? 20'000 : 200});
  for (int i = 0; i < kCalls; ++i) {
    // A callback that never came would leave this -1 behind.
    told[i].result = -1;
    mkdir_async_ll(fs, &dir_, std::to_string(i).c_str(), 0, 0755, true, &made[i], &attrs[i],
                   nullptr, &Told::Take, &told[i], nullptr);
  }
  if (isAsync()) {
    struct Last {
      hdfsFS fs;
      Told* told;
    } last = {fs, &disconnected};
    const auto disconnect = [](void* arg, int) {
      const Last last = *static_cast<Last*>(arg);
      Told::Take(last.told, hdfsDisconnect(last.fs));
    };
    // Only the creation of directories is delayed, so this call is answered first and its callback
    // disconnects while the others are still out.
    getattr_async_ll(fs, &dir_, &attrs[kCalls], nullptr, SERVER, nullptr, disconnect, &last,
                     nullptr);
    EXPECT_EQ(disconnected.Wait(), 0);
    // The disconnect has returned, but the calls under way still hold the client.
    EXPECT_FALSE(partOfClient.expired());
    cluster_->Heal();
  } else {
    EXPECT_EQ(hdfsDisconnect(fs), 0);
    // A disconnect outside of a callback returns after the last call has ended. So the client is
    // gone, and the results can be read without a wait.
    EXPECT_TRUE(partOfClient.expired());
    for (const FuseFid& fid : made) EXPECT_NE(fid.cinum, 0u);
    for (const Told& each : told) EXPECT_EQ(each.result, 0);  // all callbacks have returned
  }
  // The callbacks write into arrays of this function, so it may not return before each of them has
  // come.
  for (Told& each : told) EXPECT_EQ(each.Wait(), 0);
  // The last call lets go of the client after its callback, on another thread, so this can take a
  // moment longer.
  EXPECT_TRUE(test::Eventually([&] { return partOfClient.expired(); }));
}

// A refused call calls back on the caller's thread.
TEST_P(FuseFilesTest, DisconnectWhenACallIsRefused) {
  hdfsFS fs = nullptr;
  ASSERT_EQ(fuseConnectCluster("local", &fs, nullptr), 0);
  int result = -1;
  struct Both {
    hdfsFS fs;
    int* result;
  } both = {fs, &result};
  const auto disconnect = [](void* arg, int) {
    const auto& [mount, disconnected] = *static_cast<Both*>(arg);
    *disconnected = hdfsDisconnect(mount);
  };
  // The missing fid has the call refused, so the mount is disconnected while this call is still on
  // the stack. It may not use the mount after calling back.
  getattr_async_ll(fs, nullptr, nullptr, nullptr, SERVER, nullptr, disconnect, &both, nullptr);
  EXPECT_EQ(result, 0);
}

// A daemon that goes into the background after connecting leaves the library's threads behind.
TEST_P(FuseFilesTest, CallsAfterAForkFail) {
  FuseFid fid;
  hdfsFile file = OpenNew("file", &fid);
  const pid_t child = fork();
  if (child == 0) {
    // Without the library's threads, a call that waited for them would hang forever. The alarm
    // ends the child then, and its status isn't 0.
    alarm(60);
    // The result differs from call to call, -1 or the errno itself, but errno has to be ESTALE
    // each time.
    const auto isRefused = [](int result, int expected) {
      return result == expected && errno == ESTALE;
    };
    FuseFileAttr attr;
    hdfsFS anew = nullptr;
    bool areRefused = isRefused(getattr_ll(fs_, &fid, &attr, nullptr, SERVER), -1) &&
                      isRefused(flush_ll(fs_, file, false), -1) &&
                      isRefused(closefile_ll(fs_, file, true), -1) &&
                      isRefused(fuseConnectCluster("local", &anew, nullptr), -1);
    int told = 0;
    const auto take = [](void* arg, int result) { *static_cast<int*>(arg) = result; };
    flush_async_ll(fs_, file, take, &told, nullptr);
    areRefused &= isRefused(told, ESTALE);
    getattr_async_ll(fs_, &fid, &attr, nullptr, SERVER, nullptr, take, &told, nullptr);
    areRefused &= isRefused(told, -1);
    // _exit skips the handlers and destructors that the child has inherited and that would act on
    // the parent's cluster.
    _exit(areRefused ? 0 : 1);
  }
  int status = -1;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  // The parent still has its threads, and the failed close in the child has not taken its handle
  // away.
  EXPECT_EQ(Close(file), 0);
}

// Operators needn't see errors that programs expect and get all the time.
TEST_P(FuseFilesTest, ExpectedErrorsAreNotReported) {
  GTraceSingleThread& trace = GT.load()->GetMyGT();
  // Each thread has a trace of its own. Resetting this one leaves just the messages of the calls
  // below.
  trace.Reset();
  FuseFid child = {};
  FuseFileAttr attr = {};
  ASSERT_EQ(Create("file", 0, 0600, nullptr, &child, &attr), 0);
  EXPECT_EQ(Create("file", O_EXCL, 0600, nullptr, &child, &attr), EEXIST);
  FuseFid root = Find("/");
  const std::string name = path_.substr(1);
  if (isAsync()) {
    Told removed, made;
    remove_async_ll(fs_, &root, name.c_str(), &dir_, false, false, nullptr, &Told::Take, &removed,
                    nullptr);
    // The directory holds the file created above, so it can't be removed.
    EXPECT_EQ(removed.Wait(), ENOTEMPTY);
    mkdir_async_ll(fs_, &root, name.c_str(), 0, 0755, true, &child, &attr, nullptr, &Told::Take,
                   &made, nullptr);
    EXPECT_NE(made.Wait(), 0);
  } else {
    EXPECT_EQ(remove_ll(fs_, &root, name.c_str(), &dir_, false, false), ENOTEMPTY);
    EXPECT_NE(mkdir_ll(fs_, &root, name.c_str(), 0, 0755, true, &child, &attr), 0);
    EXPECT_EQ(errno, EEXIST);
  }
  std::string text(1 << 16, '\0');
  text.resize(static_cast<size_t>(trace.Print(text.data(), 1 << 16)));
  EXPECT_EQ(text.find(" ERROR "), text.npos) << text;
}

TEST_P(FuseFilesTest, MessagesOfTheDaemon) {
  // Gives the text up to the end of the first line that names fuse_ops_ll. The checks below rely
  // on that being the newest message, and the text may have other lines before it, so they search
  // it or look at its end.
  const auto lastLine = [] {
    std::string text(1 << 16, '\0');
    text.resize(static_cast<size_t>(GT.load()->GetMyGT().Print(text.data(), 1 << 16)));
    const size_t end = text.find('\n', text.find("fuse_ops_ll"));
    return text.substr(0, end);
  };
  std::string message;
  for (int i = 0; message.size() < 600; ++i) message += std::to_string(i) + ' ';
  fuseLogging(20, 7, 1, "%s", message.c_str());
  const std::string line = lastLine();
  EXPECT_NE(line.find("FuseOps fs/client/fuse/cc/fuse_ops_ll:7 "), line.npos) << line;
  // The message has at least 600 characters, and the trace keeps the first 508 of them.
  EXPECT_TRUE(line.ends_with(message.substr(0, 508))) << line;
  fuseLogging(20, 8, 4, "nobody wants to know");
  // A message of level 4 isn't recorded, so the line from before is still the newest.
  EXPECT_EQ(lastLine(), line);
  fuseLogging(20, 9, 1, "no %s\n", "a\nb");
  // The newline at the end is dropped and the one inside is written as \x0a, so that a message
  // can't spread over several lines.
  EXPECT_TRUE(lastLine().ends_with(" no a\\x0ab")) << lastLine();
}

}  // namespace
}  // namespace vexa::fs
