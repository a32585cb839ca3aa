// Open files of the object-store gateway, and its questions about ids and paths, through the tables
// of calls that it finds in the library.

#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/objectstore/host_admin.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/hosttest.h"
#include "tests/support/storedfile.h"

namespace vexa::test {
namespace {

// These tests drive the gateway's tables of calls against a test cluster: they open files by fid
// or by path, hand over shared pages as writes, and compare what the completions, the close and
// later reads report. Most follow one path: TakePages fetches numbered pages, OpenFid gives a
// handle, and WriteAndClose queues the writes and closes without waiting for them. Faults are
// injected into cluster_ to delay, hold or fail chosen procedures, so the moment of each injection
// matters. A write's completion and the close tell different things: a queued write can complete
// with 0 and its data still be lost, which then shows in the close.
const GniFileClientCalls& files = gniFileClientCalls;

class HostFilesTest : public HostTest {
 protected:
  // All pages of the pool, each with the number of its write in every byte.
  static std::vector<uint64_t> TakePages(int wanted) {
    std::vector<uint64_t> pages(static_cast<size_t>(wanted));
    int count = 0;
    // The pool may hold fewer pages than wanted and still answers 0, so the vector is cut to the
    // count that came. Callers that need an exact number have to check the size themselves.
    EXPECT_EQ(Ask(gniSharedMemoryCalls.getSharedMemPages, wanted, pages.data(), &count), 0);
    pages.resize(static_cast<size_t>(count));
    for (size_t i = 0; i < pages.size(); ++i) {
      // A byte holds the number modulo 256, so up to 256 pages can be told apart by their content.
      memset(reinterpret_cast<void*>(pages[i]), static_cast<int>(i), kPage);
    }
    return pages;
  }
  static int PagesLeft() {
    // Counts by draining the pool and giving everything back, so the result never exceeds 1000.
    // Pages that a write still holds are missing from it, which is how the tests find pages that
    // weren't returned.
    const std::vector<uint64_t> pages = TakePages(1000);
    gniSharedMemoryCalls.freeSharedMemPages(static_cast<int>(pages.size()),
                                            const_cast<uint64_t*>(pages.data()));
    return static_cast<int>(pages.size());
  }
  static uint64_t OpenFid(::Fid fid, int flags) {
    uint64_t fh = 0;
    EXPECT_EQ(Ask(files.openFid, fs_, &fid, flags, &fh, nullptr), 0);
    return fh;
  }
  // Gives all pages to the library, one after the other in the file, and closes the file at once.
  static int WriteAndClose(uint64_t fh, const std::vector<uint64_t>& pages, Completion* told) {
    // Has to outlive the writes, since the library stores each count through a pointer into it. It
    // is read only after the close.
    std::vector<ssize_t> written(pages.size());
    for (size_t i = 0; i < pages.size(); ++i) {
      iovec iov = {reinterpret_cast<void*>(pages[i]), kPage};
      // With false as the sixth argument the memory must be a page of the pool. The page belongs
      // to the library from here on, while iov itself ends with each turn of the loop.
      files.fileWrite(fh, &iov, 1, static_cast<off_t>(i * kPage), &written[i], false,
                      &Completion::Run, told);
    }
    const int err = Ask(files.fileClose, fh);
    // Each write has to count its whole page even if the close fails; the loss shows in err alone.
    EXPECT_EQ(std::count(written.begin(), written.end(), ssize_t{kPage}),
              static_cast<ssize_t>(pages.size()));
    return err;
  }

  static constexpr size_t kPage = fs::LargePagePool::kLargePage;
};

TEST_F(HostFilesTest, ClosedBehindWritesThatNobodyAwaits) {
  const int all = PagesLeft();
  // With fewer pages there would be fewer writes, and the wait for 200 completions below would not
  // be met.
  ASSERT_GE(all, 200);
  const ::Fid fid = NewObject();
  // The server takes its time, so that most of the writes wait when the file is closed.
  cluster_->Inject({.procedure = fs::FileWriteMCProc, .times = 40, .delayMs = 20});
  Completion told;
  EXPECT_EQ(WriteAndClose(OpenFid(fid, O_CREAT | O_RDWR), TakePages(200), &told), 0);
  EXPECT_EQ(told.Wait(200), 0);
  // The pages went to the library with the writes, so an equal count shows that it has put all 200
  // back.
  EXPECT_EQ(PagesLeft(), all);

  const uint64_t fh = OpenFid(fid, O_RDONLY);
  std::string content(200 * kPage, '?');
  iovec iov = {content.data(), content.size()};
  ssize_t bytes = 0;
  ASSERT_EQ(Ask(files.fileRead, fh, &iov, 1, off_t{0}, &bytes), 0);
  EXPECT_EQ(bytes, static_cast<ssize_t>(content.size()));
  for (size_t i = 0; i < 200; ++i) {
    // Page 130, for example, was filled with byte 0x82, and the cast to char gives the same byte
    // here, whether char is signed or not.
    const std::string page(kPage, static_cast<char>(i));
    ASSERT_EQ(content.compare(i * kPage, kPage, page), 0) << i;
  }
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

// While nothing can be sent, so many writes wait that the last callers have to wait, too.
TEST_F(HostFilesTest, TooManyWritesAreHeldBack) {
  // Each write covers 8192 bytes and the next begins 65536 after it, so a hole of 57344 bytes lies
  // between them and no two touch.
  constexpr size_t kWrites = 400, kLength = 8192, kStride = 65536;
  const std::vector<uint64_t> pages = TakePages(kWrites);
  ASSERT_EQ(pages.size(), kWrites);
  const ::Fid fid = NewObject();
  const uint64_t fh = OpenFid(fid, O_CREAT | O_RDWR);
  const fs::InodeRef file = client().itab().Lookup(fs::FidOf(fid));
  // Holds back the sending for as long as it lives. It sits in a unique_ptr so that it can end in
  // the middle of the test, before the wait for all completions.
  auto cut = std::make_unique<fs::InodeWrites::Cut>(&file->writes(), 0);
  Completion told;
  std::vector<ssize_t> written(kWrites);
  for (size_t i = 0; i < kWrites; ++i) {
    iovec iov = {reinterpret_cast<void*>(pages[i]), kLength};
    // What is held back is the completion, not this thread: if the call itself blocked, the loop
    // would never get to the reset of the cut.
    files.fileWrite(fh, &iov, 1, static_cast<off_t>(i * kStride), &written[i], false,
                    &Completion::Run, &told);
  }
  // Nothing has been sent yet, so these completions only say that a write was accepted. At least
  // 128 must be accepted at once, and at least one of the 400 must still wait.
  EXPECT_GE(told.count(), 128);
  EXPECT_LT(told.count(), static_cast<int>(kWrites));
  cut.reset();
  EXPECT_EQ(told.Wait(kWrites), 0);
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

// Syncs and reads wait for earlier writes only, however long others go on writing.
TEST_F(HostFilesTest, NobodyWaitsForLaterWrites) {
  const ::Fid fid = NewObject();
  const uint64_t fh = OpenFid(fid, O_CREAT | O_RDWR);
  const fs::InodeRef file = client().itab().Lookup(fs::FidOf(fid));
  fs::WriteBehind& behind = file->writes().behind();
  fs::WriteBehind::UnderWay writes[2];
  // Begun before the flusher starts, so that the flush has an earlier write to wait for.
  behind.Began(&writes[0]);
  std::atomic<bool> isFlushed{false};
  // The flush needs a thread of its own, because the write that it waits for is ended by the loop
  // below.
  std::thread flusher([&] {
    EXPECT_EQ(file->writes().FlushBuffers(), 0);
    isFlushed = true;
  });
  int last = 0;
  // The next write begins before the last one ends, so there is no moment without a write under
  // way. First writes[1] begins and writes[0] ends, then the two change places. A flush that
  // waited for later writes as well would never return, and neither would this loop.
  for (; !isFlushed; std::this_thread::yield()) {
    behind.Began(&writes[1 - last]);
    behind.Ended(&writes[last]);
    last = 1 - last;
  }
  flusher.join();
  // One write is still open when the loop ends. It must be ended before the close and before its
  // record leaves the stack.
  behind.Ended(&writes[last]);
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

TEST_F(HostFilesTest, LostWritesAreToldByTheClose) {
  const int all = PagesLeft();
  Creds other = {.uid = 7777, .numGroups = 0, .gids = {}};
  for (const int status : {EDQUOT, EACCES}) {
    // Removes the fault of the round before, which would otherwise still be in force when this
    // round injects its own status.
    cluster_->Heal();
    // The first ten write requests pass, so the error strikes when part of the file has been
    // written already.
    cluster_->Inject({.procedure = fs::FileWriteMCProc, .skip = 10, .times = -1, .status = status});
    Completion told;
    ::Fid fid = NewObject();
    uint64_t fh = 0;
    ASSERT_EQ(Ask(files.openFid, fs_, &fid, O_CREAT | O_RDWR, &fh, &other), 0);
    EXPECT_EQ(WriteAndClose(fh, TakePages(200), &told), status);
    // All completions report 0 although data were lost, as they came when the writes were
    // accepted.
    EXPECT_EQ(told.Wait(200), 0);
    // Pages of failed writes have to return to the pool like those of good ones.
    EXPECT_EQ(PagesLeft(), all);
  }
}

// Servers know nothing of the rights that its users have to objects.
TEST_F(HostFilesTest, TheGatewayDecidesWhoWritesObjects) {
  ::Fid fid = NewObject();
  Creds other = {.uid = 7777, .numGroups = 0, .gids = {}};
  uint64_t fh = 0;
  // Logging starts before the open, so the check at the end covers the open, the writes and the
  // close.
  cluster_->Log();
  EXPECT_EQ(Ask(files.openFid, fs_, &fid, O_WRONLY, &fh, &other), 0);
  Completion told;
  EXPECT_EQ(WriteAndClose(fh, TakePages(2), &told), 0);
  EXPECT_EQ(cluster_->Requests(fs::FileServerProgramId, fs::PermissionProc).size(), 0u);
}

// The gateway goes on before its writes are checked, so the right that it was given has to last.
TEST_F(HostFilesTest, WhoMayWriteAPlainFileLosesNothing) {
  const fs::InodeRef file = NewFile(client(), {.chunkSize = 1 << 20});
  fs::VexClntFileAttr attr;
  attr.mask = fs::ModeBit;
  // The last 6 gives reading and writing to everybody, and so to user 7777, who isn't the owner.
  attr.mode = 0666;
  ASSERT_EQ(SetAttr(client(), file->primaryFid(), attr, false, false, nullptr), 0);
  ::Fid fid = fs::HostFidOf(file->primaryFid());
  Creds other = {.uid = 7777, .numGroups = 0, .gids = {}};
  uint64_t fh = 0;
  ASSERT_EQ(Ask(files.openFid, fs_, &fid, O_WRONLY, &fh, &other), 0);
  // Injected only after the open, which may still ask for the right. If a write or the close
  // depended on a new answer, it would get EIO and the close would not return 0.
  cluster_->Inject({.procedure = fs::PermissionProc, .times = -1, .status = EIO});
  Completion told;
  EXPECT_EQ(WriteAndClose(fh, TakePages(2), &told), 0);
}

// Pages that wait until the file has its next chunk.
TEST_F(HostFilesTest, WaitingPages) {
  const fs::InodeRef file = NewFile(client(), {.chunkSize = 1 << 20});
  const uint64_t fh = OpenFid(fs::HostFidOf(file->primaryFid()), O_RDWR);
  const std::vector<uint64_t> pages = TakePages(4);
  ssize_t written = 0;
  Completion told;
  const auto write = [&](size_t page, off_t offset) {
    // One byte is enough: it holds the number of the page, so a read tells which write came last.
    iovec iov = {reinterpret_cast<void*>(pages[page]), 1};
    files.fileWrite(fh, &iov, 1, offset, &written, false, &Completion::Run, &told);
  };
  // They keep their order although the chunk of the later ones is found meanwhile. Reads wait for
  // them.
  cluster_->Log();
  // Held for ten minutes unless Heal comes first, so the order below doesn't hang on timing.
  cluster_->Inject({.procedure = fs::AllocateFidProc, .holdMs = 600'000});
  // With chunks of 1 MiB this is chunk 100, which the file hasn't got yet.
  write(0, 100 << 20);
  // Only when the request has arrived is it certain that the first page waits for its chunk.
  ASSERT_TRUE(cluster_->AwaitRequests(1, fs::FileServerProgramId, fs::AllocateFidProc));
  write(1, 1 << 20);
  // Creates chunk 1 by another way while page 1 waits for it. Page 2 could now be written at once,
  // and would then be overwritten by page 1.
  Store(client(), file.get(), 1 << 20, "x");
  write(2, 1 << 20);
  char byte = 0;
  iovec iov = {&byte, 1};
  ssize_t count = 0;
  Completion read;
  files.fileRead(fh, &iov, 1, 1 << 20, &count, &Completion::Run, &read);
  cluster_->Heal();
  EXPECT_EQ(read.Wait(), 0);
  EXPECT_EQ(count, 1);
  // Three writers met at this byte: page 1 with 1, Store with x, page 2 with 2. Only the order in
  // which the gateway wrote leaves 2.
  EXPECT_EQ(byte, 2);

  // Chunk 2 is new as well, so the last page needs an allocation, and this one is refused.
  cluster_->Inject({.procedure = fs::AllocateFidProc, .status = ENOSPC});
  write(3, 2 << 20);
  EXPECT_EQ(Ask(files.fileClose, fh), ENOSPC);
  EXPECT_EQ(told.Wait(4), 0);
}

TEST_F(HostFilesTest, FlushedWrites) {
  const uint64_t fh = OpenFid(NewObject(), O_CREAT | O_RDWR);
  std::string data = SomeBytes(100'000);
  iovec iov[] = {{data.data(), data.size()}, {data.data(), 5}};  // only the first counts
  ssize_t bytes = 0;
  cluster_->Log();
  EXPECT_EQ(Ask(files.fileWrite, fh, iov, 2, off_t{0}, &bytes, true), 0);
  EXPECT_EQ(bytes, 100'000);
  EXPECT_GT(cluster_->Requests(fs::FileServerProgramId, fs::FileWriteMCProc).size(), 0u);

  cluster_->Inject({.procedure = fs::FileWriteMCProc, .times = -1, .status = EDQUOT});
  // A flushed write tells its error itself and counts no bytes, unlike the queued ones.
  EXPECT_EQ(Ask(files.fileWrite, fh, iov, 1, off_t{100'000}, &bytes, true), EDQUOT);
  cluster_->Heal();
  EXPECT_EQ(bytes, 0);

  // Refused: a page that isn't from the pool, more bytes than a call can count, a negative offset.
  EXPECT_EQ(Ask(files.fileWrite, fh, iov, 1, off_t{0}, &bytes, false), EINVAL);
  // 2147483648 is one more than an int can hold. The buffer is far smaller, so the calls must
  // refuse before they touch the memory.
  iovec huge = {data.data(), size_t{1} << 31};
  EXPECT_EQ(Ask(files.fileWrite, fh, &huge, 1, off_t{0}, &bytes, true), EINVAL);
  EXPECT_EQ(Ask(files.fileRead, fh, &huge, 1, off_t{0}, &bytes), EINVAL);
  EXPECT_EQ(Ask(files.fileRead, fh, iov, 1, off_t{-1}, &bytes), EINVAL);
  // The error that the flushed write has told already isn't told again by the close.
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

TEST_F(HostFilesTest, Paths) {
  uint64_t fh = 0;
  for (const char* path : {"/host", "/vexa/local/host"}) {
    ASSERT_EQ(Ask(files.fileOpen, uint64_t{0}, path, O_CREAT | O_RDWR, mode_t{0640}, &fh), 0)
        << path;
    EXPECT_EQ(Ask(files.fileClose, fh), 0);
  }
  const auto open = [&](uint64_t fs, const char* path, int flags) {
    return Ask(files.fileOpen, fs, path, flags, mode_t{0640}, &fh);
  };
  // The exclusive open fails because the loop above has created the file in this file system.
  EXPECT_EQ(open(fs_, "/host", O_CREAT | O_EXCL | O_RDWR), EEXIST);
  EXPECT_EQ(open(0, "host", O_RDWR), EINVAL);
  EXPECT_EQ(open(fs_, "/none", O_RDONLY), ENOENT);
  EXPECT_EQ(open(fs_, "/", O_CREAT | O_RDWR), EISDIR);

  // Size starts at 1, so that the 0 expected for the empty file must have been stored by the call.
  uint64_t lblocks, nblocks, mtime, size = 1;
  uint32_t type = 0;
  ::Fid fid = {};
  const auto stat = [&](uint64_t fs, const char* path, Creds* creds) {
    return Ask(files.statFile, fs, path, &lblocks, &nblocks, &mtime, &size, &type, &fid, creds);
  };
  ASSERT_EQ(stat(fs_, "/host", nullptr), 0);
  EXPECT_EQ(size, 0u);
  // The file type is kept in the upper 16 bits.
  EXPECT_EQ(type, uint32_t{fs::FTRegular} << 16);
  EXPECT_EQ(stat(0, "/host", nullptr), ENOENT);
  Creds tooMany = {.uid = 7, .numGroups = 17, .gids = {}};
  EXPECT_EQ(stat(fs_, "/host", &tooMany), EINVAL);

  GniGetPathFromFidWA path = {};
  std::string found;
  struct Copy {
    GniGetPathFromFidWA* path;
    std::string* to;
    Completion done;
  } copy = {&path, &found, {}};
  files.getPathFromFid(
      fs_, &fid, &path,
      [](void* arg, int err) {
        auto* const c = static_cast<Copy*>(arg);
        // The path is copied before Run, since the waiting thread may go on as soon as the
        // completion is told.
        if (!err) *c->to = c->path->path;
        Completion::Run(&c->done, err);
      },
      &copy);
  EXPECT_EQ(copy.done.Wait(), 0);
  EXPECT_EQ(found, "/host");
}

// An operation that hangs can be found under the name of the call.
TEST_F(HostFilesTest, OperationsUnderWayAreListed) {
  const auto isListed = [](const char* slab) {
    const std::vector<fs::LiveOp> ops = fs::BaseWASlab::Report();
    return std::any_of(ops.begin(), ops.end(), [&](const auto& op) { return op.slab == slab; });
  };
  // Every request to either program is held, so both operations are surely still under way when
  // the list is read.
  cluster_->Inject({.program = fs::FileServerProgramId, .times = -1, .holdMs = 60'000});
  cluster_->Inject({.program = fs::ZuveS3ServerProgramId, .times = -1, .holdMs = 60'000});
  uint64_t fh = 0;
  char* why = nullptr;
  Completion opened, removed;
  files.fileOpen(fs_, "/nothing", O_RDONLY, 0, &fh, &Completion::Run, &opened);
  fs::RemoveS3Bucket(fs_, "nobucket", "", &why, &Completion::Run, &removed);
  EXPECT_TRUE(isListed("AsyncOpen"));
  EXPECT_TRUE(isListed("RemoveBucket"));
  cluster_->Heal();
  EXPECT_EQ(opened.Wait(), ENOENT);
  EXPECT_NE(removed.Wait(), 0);
  EXPECT_FALSE(isListed("AsyncOpen"));
}

TEST_F(HostFilesTest, WalksEndAtBuckets) {
  fs::MkdirOp bucket(client().GetRootFid(), "bucket");
  bucket.attr.mode = 0755;
  bucket.isBucketDir = true;
  ASSERT_EQ(bucket.Wait(client()), 0);
  struct Walk {
    GniPathWalkResultWA result = {};
    std::string trail;
    Completion done;
  } walk;
  files.pathWalk(
      fs_, "/bucket/a/b", 1, 0, 0, 1, &walk.result, nullptr,
      [](void* arg, int err) {
        auto* const w = static_cast<Walk*>(arg);
        if (w->result.trailpath) w->trail = w->result.trailpath;
        Completion::Run(&w->done, err);
      },
      &walk);
  // The error comes with a filled result: the fid of the bucket and the part of the path behind
  // it. Neither a nor b exists.
  EXPECT_EQ(walk.done.Wait(), fs::ES3Bucket);
  EXPECT_EQ(walk.trail, "/a/b");
  EXPECT_EQ(fs::FidOf(walk.result.fid), bucket.child);
}

TEST_F(HostFilesTest, OthersRights) {
  fs::CreateOp op(client().GetRootFid(), "private");
  // Others may read but not write, so the same user is refused with O_RDWR and let in with
  // O_RDONLY.
  op.attr.mode = 0644;
  ASSERT_EQ(op.Wait(client()), 0);
  ::Fid fid = fs::HostFidOf(op.inode->primaryFid());
  Creds other = {.uid = 7777, .numGroups = 0, .gids = {}};
  uint64_t fh = 0;
  EXPECT_EQ(Ask(files.openFid, fs_, &fid, O_RDWR, &fh, &other), EACCES);
  EXPECT_EQ(fh, 0u);
  struct Opening {
    bool isOwnUser = false;
    Completion done;
  } opening;
  files.openFid(
      fs_, &fid, O_RDONLY, &fh, &other,
      [](void* arg, int err) {
        auto* const o = static_cast<Opening*>(arg);
        o->isOwnUser = !fs::ThreadUser();  // for the calls that a gateway makes here
        Completion::Run(&o->done, err);
      },
      &opening);
  ASSERT_EQ(opening.done.Wait(), 0);
  EXPECT_TRUE(opening.isOwnUser);
  uint64_t lblocks, nblocks, mtime, size = 1;
  EXPECT_EQ(Ask(files.statFid, fh, nullptr, &lblocks, &nblocks, &mtime, &size), 0);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

TEST_F(HostFilesTest, Chunks) {
  // With no data in the primary fid, chunk 0 has a fid of its own and can be checked like the
  // others.
  const fs::InodeRef file = NewFile(client(), {.chunkSize = 65536, .dataInPrimaryFid = false});
  constexpr uint32_t kChunks = 100;
  // Stores chunks 0, 33, 66 and 99, which leaves holes between them and makes the file 100 chunks
  // long.
  for (uint32_t i = 0; i < kChunks; i += 33) Store(client(), file.get(), i * 65536, "x");
  ::Fid fid = fs::HostFidOf(file->primaryFid());
  // Filled with a cid other than 0, so an entry that the call leaves untouched, in a hole or
  // behind the end, fails the check.
  std::vector<::Fid> fids(130, ::Fid{1, 1, 1});
  bool eof = false;
  ASSERT_EQ(Ask(files.fetchFids, fs_, &fid, uint64_t{0}, 130u, fids.data(), &eof), 0);
  EXPECT_TRUE(eof);
  for (uint32_t i = 0; i < fids.size(); ++i) {
    EXPECT_EQ(fids[i].cid != 0, i < kChunks && i % 33 == 0) << i;
  }
  EXPECT_EQ(Ask(files.adviseFid, fs_, &fid, uint64_t{0}, uint64_t{5}, true), 0);
  cluster_->Inject({.procedure = fs::GetFidMapProc, .status = EIO});
  EXPECT_EQ(Ask(files.fetchFids, fs_, &fid, uint64_t{0}, 3u, fids.data(), &eof), EIO);
}

}  // namespace
}  // namespace vexa::test
