// How the object-store gateway keeps an object: files without a name, their sync, and files that
// become the chunks of another.

#include <fcntl.h>

#include <cerrno>
#include <ostream>
#include <set>
#include <string>
#include <vector>

#include "fs/common/fid.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/hosttest.h"
#include "tests/support/storedfile.h"

namespace vexa::test {
namespace {

// Drives the gateway's file calls against a test cluster and compares what they return with the
// requests that the cluster logged. The parameterized test writes single bytes at chosen offsets,
// may inject a fault, syncs by file id and counts the sync requests. The other tests take objects
// from creation through writing to confirmation, deletion or import into a larger file. Faults and
// the log belong to the cluster, so a test sets them up just before the call that they are meant
// for.
const GniFileClientCalls& files = gniFileClientCalls;

constexpr uint64_t kChunk = 1 << 20;
// No case expects this as a real size. The empty file reports 0, which must stay distinct from
// nothing being reported.
constexpr uint64_t kNothing = 777;  // stays if no size is reported

struct SyncCase {
  const char* what;
  std::vector<uint64_t> writtenAt;  // a byte at each of these offsets
  bool dataInPrimaryFid = true;
  uint64_t chunkSize = kChunk;
  int64_t verifyBlocks = 0;
  Fault fault = {};

  // From here on the fields are what the case expects. A case that leaves size alone expects none
  // to be reported.
  int result = 0;
  size_t requests = 0;
  bool confirmed = true;  // the last request went to the file's own id
  uint64_t size = kNothing;

  friend void PrintTo(const SyncCase& c, std::ostream* out) { *out << c.what; }
};

class SyncTest : public HostTest, public testing::WithParamInterface<SyncCase> {};

TEST_P(SyncTest, ChunksThenTheFile) {
  const SyncCase& c = GetParam();
  const fs::InodeRef file =
      NewFile(client(), {.chunkSize = c.chunkSize, .dataInPrimaryFid = c.dataInPrimaryFid});
  for (const uint64_t offset : c.writtenAt) Store(client(), file.get(), offset, "x");
  ::Fid fid = fs::HostFidOf(file->primaryFid());

  // A copy, as the parameter is const and program and procedure are the same for every case.
  Fault fault = c.fault;
  fault.program = fs::FileServerProgramId;
  fault.procedure = fs::SyncFileAndConfirmProc;
  if (fault.status) {
    cluster_->Inject(fault);
    // Successes that come later don't make up for a failure.
    cluster_->Inject({.procedure = fault.procedure, .times = -1, .delayMs = 50});
  }
  cluster_->Log();
  uint64_t lblocks = kNothing, nblocks = kNothing, mtime = kNothing, size = kNothing;
  EXPECT_EQ(Ask(files.syncFileAndConfirm, fs_, &fid, nullptr, c.verifyBlocks, &lblocks, &nblocks,
                &mtime, &size),
            c.result);
  EXPECT_EQ(size, c.size);
  // The time and the size are reported together or not at all.
  EXPECT_EQ(mtime != kNothing, size != kNothing);

  const std::vector<Request> requests =
      cluster_->Requests(fs::FileServerProgramId, fs::SyncFileAndConfirmProc);
  EXPECT_EQ(requests.size(), c.requests);
  // Counts the requests that went to the file's own id. Exactly one is expected, and the check
  // below wants it to be the last, after those of the chunks. If a chunk fails there must be none,
  // or the file would be confirmed without all of its data.
  size_t toFile = 0;
  for (const Request& request : requests) {
    toFile += fs::Fid(request.As<fs::SyncFileAndConfirmRequest>().fid()) == file->primaryFid();
  }
  EXPECT_EQ(toFile, c.confirmed ? 1u : 0u);
  if (c.confirmed) {
    const auto last = requests.back().As<fs::SyncFileAndConfirmRequest>();
    EXPECT_EQ(fs::Fid(last.fid()), file->primaryFid());
    // Only a block count other than 0 asks the server to confirm the creation; a plain sync leaves
    // that out.
    EXPECT_EQ(last.confirmcreate(), c.verifyBlocks != 0);
  }
}

// With chunks of 1 MiB, offset 0 goes to the file's own id, 100,000 to chunk 0, and the other two
// to chunks 1 and 2. That makes three chunk requests and one for the file, so 4. The last byte is
// at 2 * kChunk + 9, which gives a size of 2 * kChunk + 10.
const std::vector<uint64_t> kThreeChunks = {0, 100'000, kChunk, 2 * kChunk + 9};
constexpr uint64_t kThreeChunksSize = 2 * kChunk + 10;

// The request counts follow from where the bytes lie. Nine chunks without data in the primary id
// make 9 + 1 = 10, and a hole at chunk 1 costs no request, so 2 + 1 = 3. With .skip = 1 the second
// chunk request fails, yet all three are sent and the file's own is not. A chunk that answers
// ENOENT is asked once more, so 4 + 1 = 5. With .skip = 3 it is the fourth request, the file's
// own, that fails.
INSTANTIATE_TEST_SUITE_P(
    Files, SyncTest,
    testing::Values(
        SyncCase{.what = "small", .writtenAt = {9}, .requests = 1, .size = 10},
        SyncCase{.what = "empty", .writtenAt = {}, .requests = 1, .size = 0},
        SyncCase{.what = "three chunks beside the first piece",
                 .writtenAt = kThreeChunks,
                 .requests = 4,
                 .size = kThreeChunksSize},
        SyncCase{.what = "the first chunk in the file's own id",
                 .writtenAt = {0, 65'536},
                 .chunkSize = 65'536,
                 .requests = 2,
                 .size = 65'537},
        SyncCase{.what = "many chunks",
                 .writtenAt = {0, kChunk, 2 * kChunk, 3 * kChunk, 4 * kChunk, 5 * kChunk,
                               6 * kChunk, 7 * kChunk, 8 * kChunk},
                 .dataInPrimaryFid = false,
                 .requests = 10,
                 .size = 8 * kChunk + 1},
        SyncCase{.what = "a hole",
                 .writtenAt = {100'000, 2 * kChunk + 9},
                 .requests = 3,
                 .size = kThreeChunksSize},
        SyncCase{
            .what = "confirmed", .writtenAt = {9}, .verifyBlocks = 1, .requests = 1, .size = 10},
        SyncCase{.what = "a chunk fails",
                 .writtenAt = kThreeChunks,
                 .fault = {.skip = 1, .status = EIO},
                 .result = EIO,
                 .requests = 3,
                 .confirmed = false},
        SyncCase{.what = "a chunk was replaced",
                 .writtenAt = kThreeChunks,
                 .fault = {.status = ENOENT},
                 .requests = 5,
                 .size = kThreeChunksSize},
        SyncCase{.what = "the file's own request fails",
                 .writtenAt = kThreeChunks,
                 .fault = {.skip = 3, .status = EIO},
                 .result = EIO,
                 .requests = 4}));

class ObjectsTest : public HostTest {
 protected:
  // Takes the string by value because an iovec needs a pointer to bytes that aren't const.
  static void Write(uint64_t fh, std::string bytes) {
    iovec iov = {bytes.data(), bytes.size()};
    ssize_t written = 0;
    EXPECT_EQ(Ask(files.fileWrite, fh, &iov, 1, off_t{0}, &written, true), 0);
  }
  static std::string Read(uint64_t fh, size_t size) {
    // The filler shows up in the result if the call reports more bytes than it has filled in.
    std::string bytes(size, '?');
    iovec iov = {bytes.data(), bytes.size()};
    ssize_t count = 0;
    EXPECT_EQ(Ask(files.fileRead, fh, &iov, 1, off_t{0}, &count), 0);
    return bytes.substr(0, static_cast<size_t>(count));
  }
  static uint64_t Open(::Fid fid, int flags = O_CREAT | O_RDWR) {
    uint64_t fh = 0;
    EXPECT_EQ(Ask(files.openFid, fs_, &fid, flags, &fh, nullptr), 0);
    return fh;
  }
  // Any error counts as absence, not only ENOENT. The four values aren't looked at, so they share
  // one variable.
  static bool Exists(::Fid fid) {
    uint64_t n;
    return Ask(files.statFid, fs_, &fid, &n, &n, &n, &n) == 0;
  }
};

TEST_F(ObjectsTest, OnlyConfirmedOnesStay) {
  ::Fid kept = NewObject(), left = NewObject(), deleted = NewObject();
  const uint64_t fh = Open(kept);
  Write(fh, "an object");
  uint64_t lblocks = 0, nblocks = 0, mtime = 0, size = 0;
  // Syncs through the open handle, with no file id. The nine bytes written fill one block, so a
  // claim of 5 is refused and 1 is accepted.
  const auto sync = [&](int64_t blocks) {
    return Ask(files.syncFileAndConfirm, fh, nullptr, nullptr, blocks, &lblocks, &nblocks, &mtime,
               &size);
  };
  EXPECT_EQ(sync(5), EINVAL);  // it has another size
  EXPECT_EQ(sync(1), 0);
  // The answer to the deletion is lost and the connection closed, but the call must still report
  // success and the object must be gone.
  cluster_->Inject({.procedure = fs::DeleteDanglingProc, .reply = false, .close = true});
  EXPECT_EQ(Ask(files.deleteFid, fs_, &deleted, uint64_t{0}), 0);
  EXPECT_FALSE(Exists(deleted));
  cluster_->Order("expire");
  EXPECT_TRUE(Exists(kept));
  EXPECT_FALSE(Exists(left));
  // The handle opened before the confirmation still reads the object after the unconfirmed one has
  // expired.
  EXPECT_EQ(Read(fh, 100), "an object");
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

TEST_F(ObjectsTest, LostDataIsNotConfirmed) {
  const ::Fid fid = NewObject();
  const uint64_t fh = Open(fid);
  uint64_t page = 0;
  int count = 0;
  ASSERT_EQ(Ask(gniSharedMemoryCalls.getSharedMemPages, 1, &page, &count), 0);
  ASSERT_EQ(count, 1);
  cluster_->Inject({.procedure = fs::FileWriteMCProc, .times = -1, .status = EDQUOT});
  iovec iov = {reinterpret_cast<void*>(page), 4096};
  ssize_t written = 0;
  // The write returns 0 although the server refuses the data, so the error can only come out
  // later, in the sync and in the close.
  ASSERT_EQ(Ask(files.fileWrite, fh, &iov, 1, off_t{0}, &written, false), 0);
  cluster_->Log();
  uint64_t n;
  EXPECT_EQ(Ask(files.syncFileAndConfirm, fh, nullptr, nullptr, int64_t{1}, &n, &n, &n, &n),
            EDQUOT);
  // The sync must stop at the failed write. A request to the server here could confirm an object
  // whose data is lost.
  EXPECT_TRUE(cluster_->Requests(fs::FileServerProgramId, fs::SyncFileAndConfirmProc).empty());
  EXPECT_EQ(Ask(files.fileClose, fh), EDQUOT);
}

TEST_F(ObjectsTest, NewFilesAreChecked) {
  struct Case {
    int type, subType, compression, result;
  };
  // Cases 3 to 6 each change one value of the valid {1, 9, 31}: the type to 2 or 0, the subtype to
  // 12, or the compression to 1.
  for (const Case& c : {Case{1, 9, 31, 0}, Case{1, 9, 2, 0}, Case{2, 9, 31, EINVAL},
                        Case{1, 12, 31, EINVAL}, Case{1, 9, 1, EINVAL}, Case{0, 9, 31, EINVAL}}) {
    ::Fid fid = {};
    uint64_t snapId = 0;
    cluster_->Log();
    EXPECT_EQ(Ask(files.createDanglingFid, fs_, client().GetRootFid().cid, nullptr, c.type,
                  c.subType, c.compression, int64_t{3}, int64_t{0}, &fid, &snapId),
              c.result);
    // After a refusal both results are still zero, and the log shows that no request was sent.
    EXPECT_EQ(fid.cid != 0, c.result == 0);
    EXPECT_EQ(snapId != 0, c.result == 0);
    const auto requests =
        cluster_->Requests(fs::FileServerProgramId, fs::CreateDanglingWithTimeoutProc);
    ASSERT_EQ(requests.size(), c.result ? 0u : 1u);
    if (c.result) continue;
    const auto sent = requests[0].As<fs::CreateDanglingWithTimeoutRequest>();
    // Compression 31 leaves the attribute out of the request, while 2 sends it.
    EXPECT_EQ(sent.sattr().has_cancompress(), c.compression != 31);
    // No argument says 7200; the client fills in these two hours itself.
    EXPECT_EQ(sent.deleteaftersecs(), 7200u);
    EXPECT_EQ(sent.chunkindex(), 3u);
  }
}

TEST_F(ObjectsTest, PartsBecomeChunks) {
  // Two parts of 131072 bytes, the chunk size given to the import, and a short one that can only
  // be the last chunk.
  const std::string parts[] = {SomeBytes(65536 * 2, 1), SomeBytes(65536 * 2, 2), SomeBytes(99, 3)};
  std::vector<::Fid> fids;
  for (const std::string& part : parts) {
    fids.push_back(NewObject(fs::FTFilelet));
    const uint64_t fh = Open(fids.back());
    Write(fh, part);
    EXPECT_EQ(Ask(files.fileClose, fh), 0);
  }
  const uint64_t fh = Open(NewObject(fs::FTRegular, 65536));
  EXPECT_EQ(Read(fh, 10), "");
  EXPECT_EQ(Ask(files.importFileChunks, fh, fids.data(), 0, uint64_t{131072}), EINVAL);

  // The last chunk comes first. After a failure, the chunks that were imported stay.
  cluster_->Log();
  cluster_->Inject({.procedure = fs::ImportFileChunkProc, .skip = 1, .status = EIO});
  EXPECT_EQ(Ask(files.importFileChunks, fh, fids.data(), 3, uint64_t{131072}), EIO);
  const auto requests = cluster_->Requests(fs::FileServerProgramId, fs::ImportFileChunkProc);
  // Chunk 2 is imported, chunk 1 gets the error, and chunk 0 is no longer asked for, so there are
  // two requests.
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].As<fs::AllocateFidRequest>().chunkindex(), 2u);
  EXPECT_EQ(requests[1].As<fs::AllocateFidRequest>().chunkindex(), 1u);

  const uint64_t whole = Open(NewObject(fs::FTRegular, 65536));
  EXPECT_EQ(Read(whole, 10), "");  // what is remembered now is wrong afterwards
  // New parts, since the failed import has already taken one of the first ones.
  std::vector<::Fid> again;
  for (const std::string& part : parts) {
    again.push_back(NewObject(fs::FTFilelet));
    const uint64_t piece = Open(again.back());
    Write(piece, part);
    EXPECT_EQ(Ask(files.fileClose, piece), 0);
  }
  // Each answer is lost once. What fails after the import doesn't count.
  cluster_->Inject({.procedure = fs::ImportFileChunkProc,
                    .every = 2,
                    .times = 3,
                    .reply = false,
                    .close = true});
  cluster_->Inject({.procedure = fs::GetattrProc, .status = EIO});
  ASSERT_EQ(Ask(files.importFileChunks, whole, again.data(), 3, uint64_t{131072}), 0);
  // Compared inside EXPECT_TRUE so that a mismatch doesn't print 262243 bytes. The read asks for 1
  // MiB, more than the parts hold, so surplus data would show up too.
  EXPECT_TRUE(Read(whole, 1 << 20) == parts[0] + parts[1] + parts[2]);
  EXPECT_EQ(Ask(files.fileClose, whole), 0);
  EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

}  // namespace
}  // namespace vexa::test
