// Reads of open files: through the pages of a stream, ahead of the reader, and past the cache.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <random>
#include <semaphore>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagesout.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/common/clock.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Tests reading on two levels. The first tests feed positions to a bare ReadAheadWindow and look
// at the ranges it proposes. Those of StreamReadTest store a file, restart the request log, read
// through an InodePlus in one or several of the four ways of Read(), and compare the bytes as well
// as the requests that reached the servers. Many inject faults that delay, hold or fail requests
// before the read starts and lift them with Heal(), so that the order of events is forced instead
// of left to chance.
constexpr uint32_t kKiB = 1024, kMiB = 1024 * kKiB;

// What the window fetches when the reader goes on at `pos`: the start and end of each piece.
std::vector<std::pair<uint64_t, uint64_t>> GoOn(ReadAheadWindow* window, uint64_t pos,
                                                uint64_t chunkSize) {
  std::vector<std::pair<uint64_t, uint64_t>> pieces;
  // The window has to know the new position before it is asked for pieces. An empty range from
  // Next() means that nothing more is due at this position.
  window->MoveTo(pos);
  for (ReadAheadWindow::Range piece; (piece = window->Next(chunkSize)).length > 0;) {
    pieces.emplace_back(piece.start, piece.start + piece.length);
  }
  return pieces;
}

TEST(ReadAheadWindow, StaysAheadOfASteadyReader) {
  // The first chunk size is a multiple of the page size, the second isn't, so its chunks end
  // within a page.
  for (const uint64_t chunk : {3 * kMiB + 512 * kKiB, 3 * kMiB + 77}) {
    ReadAheadWindow window(true);
    uint64_t ahead = 0;
    for (uint64_t pos = 0; pos < 10 * kMiB; pos += 8192) {
      for (const auto& [start, end] : GoOn(&window, pos, chunk)) {
        // Nothing is fetched until the reader has come 512 KiB far in order. The first piece then
        // starts at 576 KiB, 64 KiB ahead of it.
        EXPECT_GE(pos, 512 * kKiB);
        EXPECT_EQ(start, ahead ? ahead : 576 * kKiB);  // without a gap
        EXPECT_LE(end, pos + ReadAheadWindow::kAhead + 64 * kKiB);
        // A piece stays within one chunk. The last byte is at end - 1; end itself may already be
        // the first byte of the next chunk.
        EXPECT_EQ(start / chunk, (end - 1) / chunk);
        // With chunks of 3 MiB + 77, a piece that ends with the first chunk at 3,145,805 is
        // rounded up to 3,153,920, the end of its page, and that is where the next piece has to
        // start.
        ahead = (end + 8191) / 8192 * 8192;  // pages are fetched whole
      }
      if (pos >= 512 * kKiB) {
        EXPECT_GT(ahead, pos + ReadAheadWindow::kAhead - 512 * kKiB);
      }
    }
    // After a jump, the reader has to read in order again first.
    EXPECT_TRUE(GoOn(&window, 40 * kMiB, chunk).empty());
    EXPECT_TRUE(GoOn(&window, 40 * kMiB + 8192, chunk).empty());
  }

  ReadAheadWindow off(false);
  // A window made with false proposes nothing, even to a reader that goes steadily forward.
  for (uint64_t pos = 0; pos < 2 * kMiB; pos += 8192) EXPECT_TRUE(GoOn(&off, pos, 0).empty());
}

// Pages that a reader leaves unread make room.
TEST(ReadAheadWindow, TellsWhatTheReaderLeaves) {
  // The warm-up below moves in steps of 8 KiB and ends exactly at kPos, so the page at kPos counts
  // as read and what is left begins one page later. By then the window has fetched up to kEnd.
  constexpr uint64_t kPos = 40 * 64 * kKiB, kEnd = kPos + 4 * kMiB;
  const struct {
    uint64_t to, leftEnd;
    bool replacesFar;  // what it leaves makes room for pages far ahead, too
  } cases[] = {
      {kPos + 8192, 0, true},                         // goes on
      {kPos + 24 * kKiB, kPos + 24 * kKiB, true},     // skips a little
      {kPos + 700 * kKiB, kPos + 696 * kKiB, false},  // skips much
      {kEnd + 100 * kMiB, kEnd, false},
      {0, kEnd, false},
  };
  for (const auto& c : cases) {
    ReadAheadWindow window(true);
    for (uint64_t pos = 0; pos <= kPos; pos += 8192) GoOn(&window, pos, 0);
    // Returns the fetched pages between the reader's old and new place. The page it lands in isn't
    // among them: a skip of 700 KiB lands in the page that starts at 696 KiB, so the range ends
    // there. A jump back or beyond kEnd leaves everything up to kEnd.
    const ReadAheadWindow::Range left = window.MoveTo(c.to);
    EXPECT_EQ(left.length ? left.start + left.length : 0, c.leftEnd) << c.to;
    if (left.length) {
      EXPECT_EQ(left.start, kPos + 8192);
    }
    // Asks about a piece 2 MiB ahead of the new position. After a small skip it may take the place
    // of what was left, after a long one it may not.
    EXPECT_EQ(window.MayReplace({c.to + 2 * kMiB, 512 * kKiB}), c.replacesFar) << c.to;
  }
}

TEST(ReadAheadWindow, SizesOfFills) {
  ReadAheadWindow window(true);
  window.MoveTo(0);
  EXPECT_EQ(window.FillSize(100), 100u);
  // A first read fetches what it needs and no more, and at most 512 KiB at once.
  EXPECT_EQ(window.FillSize(kMiB), 512 * kKiB);
  // Four moves of one page each make the reader a steady one, after which even 100 bytes are worth
  // a request of 64 KiB.
  for (uint64_t pos = 8192; pos <= 4 * 8192; pos += 8192) window.MoveTo(pos);
  EXPECT_EQ(window.FillSize(100), 64 * kKiB);  // small steps, one after the other
}

class StreamReadTest : public test::ClientTest {
 protected:
  static void SetUpTestSuite() {
    // This static method hides the one of the base class, which therefore has to be called by
    // name.
    ClientTest::SetUpTestSuite();
    g_clientSettings.configuredLocalIO = false;
  }

  static InodeRef File(const std::string& content, uint64_t chunkSize = 4 * kMiB) {
    InodeRef file = test::NewFile(*client_, {.chunkSize = chunkSize});
    test::Store(*client_, file.get(), 0, content);
    return file;
  }
  // Makes new files until the chunk at 1 MiB of one lies on another server than that of the first.
  // This ends only on a cluster with at least two servers to choose from.
  static std::pair<InodeRef, InodeRef> FilesOfTwoServers(const std::string& content) {
    const auto serverOf = [](const InodeRef& file) {
      ChunkFid chunk;
      EXPECT_EQ(client_->fidmap().GetFidForOffset(file.get(), kMiB, false, &chunk, nullptr), 0);
      return client_->MasterOf(chunk.fid.cid);
    };
    const InodeRef one = File(content);
    InodeRef other = File(content);
    while (serverOf(other) == serverOf(one)) other = File(content);
    return {one, other};
  }
  static std::vector<ReadFileRequest> Requests() {
    std::vector<ReadFileRequest> requests;
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileReadMCProc)) {
      requests.push_back(r.As<ReadFileRequest>());
    }
    return requests;
  }
  static uint64_t EndOfRequests() {
    // Pieces may be logged in any order, so the furthest end counts and not that of the last
    // request. An empty log gives 0.
    uint64_t end = 0;
    for (const ReadFileRequest& r : Requests()) end = std::max(end, r.offset() + r.count());
    return end;
  }

  // Reads in one of four ways.
  static int64_t Read(InodePlus* stream, uint32_t way, uint64_t pos, char* to, uint32_t length) {
    // Takes the way modulo 4, so that callers can pass the number of a thread. The results are
    // alike in all four: the number of bytes, or a negative error.
    SyncWrapper done;
    switch (way % 4) {
      case 0:
        return stream->readll(pos, to, length);
      case 1:
        return stream->pread(pos, to, length);
      case 2:
        preadAsync(stream, {.pos = pos, .length = length}, to, &SyncWrapper::Signal, &done);
        return done.Wait();
      default:
        std::vector<iovec> iov(PagesIn(pos, length));
        std::vector<Page*> pages(iov.size());
        PagesRead read = {
            .stream = stream,
            .out = {.pos = pos, .length = length, .iov = iov.data(), .pages = pages.data()}};
        read.Start(*client_, &SyncWrapper::Signal, &done);
        // The result is kept while the pages are copied and dropped, as the count of filled
        // vectors is another number than that of the bytes.
        const int result = done.Wait();
        for (int i = 0; i < read.out.count; ++i) {
          memcpy(to, iov[i].iov_base, iov[i].iov_len);
          to += iov[i].iov_len;
        }
        DropPages(stream, pages.data(), read.out.count);
        return result;
    }
  }
};

TEST_F(StreamReadTest, FromFrontToBack) {
  // The small file is just long enough for reading ahead to begin, and the large one spans several
  // chunks of 4 MiB. The odd 77 bytes make the last read a short one.
  for (const uint32_t size : {700 * kKiB + 77, 20 * kMiB + 77}) {
    const std::string content = test::SomeBytes(size);
    const InodeRef file = File(content);
    // With steps of 4,000 bytes the large file takes more than 5,200 reads, but the limit below
    // works out at 361 requests.
    for (const uint32_t step : {4000u, 64 * kKiB, kMiB}) {
      cluster_->Log();
      InodePlus stream(file, INPUT_STREAM, nullptr);
      // The last reads still ask for a full step although less is left, so the buffer has room for
      // one step more.
      std::string bytes(size + step, '\0');
      size_t done = 0;
      for (int64_t n; (n = stream.read(bytes.data() + done, step)) > 0;) done += n;
      bytes.resize(done);
      EXPECT_TRUE(bytes == content) << size << " in steps of " << step;
      EXPECT_EQ(stream.Tell(), size);
      EXPECT_EQ(stream.bytesRead().total, size);
      // Small steps don't mean small requests.
      EXPECT_LT(Requests().size(), 20 + size / (60 * kKiB));
      EXPECT_EQ(stream.closeFile(true), 0);
      // A closed stream refuses reads with a negative error instead of reporting the end of the
      // file.
      EXPECT_EQ(stream.read(bytes.data(), 1), -EBADF);
    }
  }
}

TEST_F(StreamReadTest, PagesServeForThreeSeconds) {
  clk::TestTime time;
  InodePlus stream(File(test::SomeBytes(100'000)), INPUT_STREAM, nullptr);
  char bytes[100];
  cluster_->Log();
  EXPECT_EQ(stream.read(bytes, 100), 100);
  // The first 100 bytes brought in the whole page, 8,192 bytes, so this read and the one of 8,000
  // to 8,099 need no request.
  EXPECT_EQ(stream.read(bytes, 100), 100);
  EXPECT_EQ(stream.readll(8000, bytes, 100), 100);
  EXPECT_EQ(Requests().size(), 1u);
  EXPECT_EQ(Requests()[0].count(), 8192u);
  // Another stream of this process changes the file, so the pages after that are out of date.
  stream.inode()->incrVersion(8192);
  EXPECT_EQ(stream.readll(8000, bytes, 100), 100);
  EXPECT_EQ(Requests().size(), 1u);
  // Byte 8,191 is the last of the first page. The change at 8,192 left that page valid, but this
  // one makes it out of date and has it fetched again.
  stream.inode()->incrVersion(8191);
  EXPECT_EQ(stream.readll(8000, bytes, 100), 100);
  EXPECT_EQ(Requests().size(), 2u);
  // Four seconds are more than pages serve for, so the next read asks again although nothing has
  // changed.
  time.Advance(4000);
  EXPECT_EQ(stream.read(bytes, 100), 100);
  EXPECT_EQ(Requests().size(), 3u);
  stream.closeFile(false);
}

TEST_F(StreamReadTest, FailedReadLeavesThePosition) {
  clk::TestTime time;
  const std::string content = test::SomeBytes(1300 * kKiB);
  InodePlus stream(File(content), INPUT_STREAM, nullptr);
  // The first two requests succeed and the third fails, so the error comes in the middle of the
  // large read. The caller gets the error and no partial count, and the position stays at 100.
  cluster_->Inject({.procedure = FileReadMCProc, .skip = 2, .status = EACCES});
  std::string bytes(content.size(), '\0');
  const auto size = static_cast<uint32_t>(bytes.size());
  EXPECT_EQ(stream.read(bytes.data(), 100), 100);
  EXPECT_EQ(stream.read(bytes.data(), size - 100), -EACCES);
  EXPECT_EQ(stream.Tell(), 100u);
  // Longer than pages serve for, so the second try doesn't lean on what the failed one left
  // behind.
  time.Advance(4000);
  EXPECT_EQ(stream.read(bytes.data() + 100, size), size - 100);
  EXPECT_TRUE(bytes.substr(100) == content.substr(100));
  stream.closeFile(false);
}

// A request fills more pages than its reader wants, and an error in the others doesn't matter.
TEST_F(StreamReadTest, DamageBehindAPageConcernsNobodyElse) {
  const std::string content = test::SomeBytes(300'000);
  InodePlus stream(File(content), INPUT_STREAM, nullptr);
  cluster_->Log();
  // Lets four requests pass and fails the fifth. By then the reader has moved in order for long
  // enough that the request covers more than its own page.
  cluster_->Inject({.procedure = FileReadMCProc, .skip = 4, .status = EIO});
  std::string bytes(5 * kPageSize, '\0');
  for (size_t at = 0; at < bytes.size(); at += kPageSize) {
    EXPECT_EQ(stream.read(bytes.data() + at, kPageSize), kPageSize);
  }
  EXPECT_TRUE(bytes == content.substr(0, bytes.size()));
  // Five pages take six requests: the fifth, a wide one, fails, and the sixth asks again for just
  // the one page that the reader waits for.
  ASSERT_EQ(Requests().size(), 6u);
  EXPECT_GT(Requests()[4].count(), 8192u);
  EXPECT_EQ(Requests()[5].count(), 8192u);
  stream.closeFile(false);
}

// What the reader has left unread makes room for what follows.
TEST_F(StreamReadTest, ReadsAheadAfterEachJump) {
  // Counts the pieces that are being read ahead. Threads other than the test's own may lock and
  // unlock, hence the atomic.
  struct : ReadAheadGuard {
    void Lock() override { ++count; }
    void Unlock() override { --count; }
    std::atomic<int> count{0};
  } underWay;
  const std::string content = test::SomeBytes(40 * kMiB);
  InodePlus stream(File(content, 0), INPUT_STREAM, nullptr);
  stream.aheadGuard = &underWay;
  std::string bytes(4 * kMiB, '\0');
  uint64_t ahead = 0;
  for (const uint64_t place : {0, 20, 10, 30, 0}) {
    // Pages make room only once they are filled.
    EXPECT_TRUE(test::Eventually([&] { return EndOfRequests() >= ahead && underWay.count == 0; }));
    // The next round waits until requests have reached this point. After the 4 MiB from 20 to 24,
    // for instance, they must get to 27 MiB, which is 3 MiB ahead of the reader. In the first
    // round it is 0 and there is nothing to wait for.
    ahead = (place + 7) * kMiB;
    cluster_->Log();
    stream.Seek(place * kMiB);
    // Reads 4 MiB. In pieces of 64 KiB that would be 64 requests, so the limit of 40 holds only if
    // reading ahead sets in again after the jump.
    for (uint32_t at = 0; at < bytes.size(); at += 128 * kKiB) {
      ASSERT_EQ(stream.read(bytes.data() + at, 128 * kKiB), 128 * kKiB);
    }
    EXPECT_EQ(content.compare(place * kMiB, bytes.size(), bytes), 0);
    // Without it, every 64 KiB would take a request.
    EXPECT_LT(Requests().size(), 40u) << place;
  }
  stream.closeFile(false);
}

TEST_F(StreamReadTest, PositionalReadsGoPastTheCache) {
  const std::string content = test::SomeBytes(300'000);
  InodePlus stream(File(content), INPUT_STREAM, nullptr);
  cluster_->Log();
  std::string bytes(300'100, '\0');
  // Asks for 100 bytes more than there are and gets what exists. The position of the stream isn't
  // used or moved by this, as Tell() shows below.
  EXPECT_EQ(stream.pread(0, bytes.data(), 300'100), 300'000);
  bytes.resize(300'000);
  EXPECT_TRUE(bytes == content);
  EXPECT_EQ(stream.Tell(), 0u);
  EXPECT_EQ(stream.pread(300'000, bytes.data(), 1), 0);
  EXPECT_EQ(stream.pread(299'999, bytes.data(), 2), 1);
  stream.closeFile(false);
}

// The pieces of a large read are on their way together. It ends where the first of them does.
TEST_F(StreamReadTest, LargePositionalReadsAskForManyPieces) {
  const std::string content = test::SomeBytes(5 * kMiB + 77);
  const InodeRef file = File(content, kMiB);
  InodePlus stream(file, INPUT_STREAM, nullptr);
  std::string bytes(6 * kMiB, '\0');
  const auto size = static_cast<uint32_t>(bytes.size());
  for (uint32_t way : {1, 2}) {
    cluster_->Log();
    // No answer comes before the fault is lifted, so 16 requests can arrive only if they are sent
    // without waiting for one another.
    const int slow =
        cluster_->Inject({.procedure = FileReadMCProc, .times = -1, .delayMs = 60'000});
    std::thread reader(
        [&] { EXPECT_EQ(Read(&stream, way, 100, bytes.data(), size), content.size() - 100); });
    EXPECT_TRUE(cluster_->AwaitRequests(16, FileServerProgramId, FileReadMCProc));
    cluster_->Heal(slow);
    reader.join();
    EXPECT_EQ(bytes.compare(0, content.size() - 100, content, 100), 0);
    for (const ReadFileRequest& r : Requests()) EXPECT_LE(r.count(), 128 * kKiB);

    // Nine pieces succeed and the tenth fails. The whole read then returns the error, and its
    // bytes don't count in bytesRead(), which below holds the two successful reads alone.
    cluster_->Inject({.procedure = FileReadMCProc, .skip = 9, .status = EACCES});
    EXPECT_EQ(Read(&stream, way, 0, bytes.data(), size), -EACCES);
  }
  EXPECT_EQ(stream.bytesRead().total, 2 * (content.size() - 100));

  // The file is shorter than the client believes: what follows looks like a hole.
  file->set_filesize(size);
  for (uint32_t way : {1, 2}) {
    EXPECT_EQ(Read(&stream, way, 0, bytes.data(), size), content.size());
    EXPECT_EQ(bytes.compare(0, content.size(), content), 0);
  }
  stream.closeFile(false);
}

// The chunks of a file that was just opened have to be looked up. Its first bytes come without
// that, and a failure isn't the end. Somebody may empty the file meanwhile.
TEST_F(StreamReadTest, LargePositionalReadsDuringTheLookUp) {
  constexpr uint32_t kLength = 4 * kMiB;
  const std::string content = test::SomeBytes(5 * kMiB);
  const InodeRef file = File(content);
  InodePlus stream(file, INPUT_STREAM, nullptr);
  std::string bytes(kLength, '\0');
  // Clearing the entries makes the client forget where the chunks are, as if the file had just
  // been opened. The three reads share one buffer, so each must be finished before the next
  // begins.
  const auto begin = [&](uint64_t pos, SyncWrapper* done) {
    client_->fidmap().ClearAllEntriesForFid(file->primaryFid());
    preadAsync(&stream, {.pos = pos, .length = kLength}, bytes.data(), &SyncWrapper::Signal, done);
  };
  SyncWrapper first, second, third;
  const test::Fault isSlow = {.procedure = GetFidMapProc, .holdMs = 60'000};
  cluster_->Log();
  // While the look-up is held, a read request still has to arrive, which shows that the start of
  // the file doesn't depend on it.
  cluster_->Inject(isSlow);
  begin(0, &first);
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileReadMCProc));
  cluster_->Heal();
  EXPECT_EQ(first.Wait(), kLength);
  EXPECT_EQ(content.compare(0, kLength, bytes), 0);

  cluster_->Inject({.procedure = GetFidMapProc, .status = EACCES});
  // Starts at 1 MiB, so the read does need the look-up. That fails once, and the 4 MiB up to the
  // end of the file have to come all the same.
  begin(kMiB, &second);
  EXPECT_EQ(second.Wait(), kLength);
  EXPECT_EQ(content.compare(kMiB, kLength, bytes), 0);

  cluster_->Log();
  cluster_->Inject(isSlow);
  begin(kMiB, &third);
  // Once this request is there, the read hangs in the look-up. The file is emptied only then, and
  // the read has to return 0 instead of the length it had in view when it began.
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, GetFidMapProc));
  VexClntFileAttr empty;
  empty.mask = TruncateBit;
  EXPECT_EQ(SetAttr(*client_, file->primaryFid(), empty, false, false, nullptr), 0);
  cluster_->Heal();
  EXPECT_EQ(third.Wait(), 0);
  stream.closeFile(false);
}

// However many large reads there are, and of however many servers, they leave room for everything
// else. One that was alone at first gives way, too.
TEST_F(StreamReadTest, LargePositionalReadsShareThePieces) {
  constexpr uint32_t kReads = 16, kLength = 3 * kMiB;
  const std::string content = test::SomeBytes(kLength);
  const auto [one, other] = FilesOfTwoServers(content);
  InodePlus streams[] = {{one, INPUT_STREAM, nullptr}, {other, INPUT_STREAM, nullptr}};
  const test::Fault hangs = {.procedure = FileReadMCProc, .times = -1, .delayMs = 60'000};
  cluster_->Log();
  const int first = cluster_->Inject(hangs);
  std::vector<std::thread> readers;
  std::vector<std::string> bytes(kReads, std::string(kLength, '\0'));
  size_t pieces = 0;
  for (std::string& to : bytes) {
    // The index is computed when the lambda is made, before the vector grows, so readers take
    // turns between the two files. A count read later, inside the thread, could be a different
    // one.
    readers.emplace_back([&, i = readers.size() % 2] {
      EXPECT_EQ(streams[i].pread(0, to.data(), kLength), kLength);
    });
    // The share of the n-th reader is 64 / n, but at most 16. Readers one to four add 16 each and
    // make 64; the fifth adds 12, the sixth 10, the sixteenth 4. Those before it keep what they
    // have under way, so the sum may exceed 64 for a while.
    pieces += std::min<size_t>(64 / readers.size(), 16);
    EXPECT_TRUE(cluster_->AwaitRequests(pieces, FileServerProgramId, FileReadMCProc));
  }
  cluster_->Log();
  // The second fault is in place before the first is lifted, so no new piece gets an answer in
  // between. With the log restarted, only pieces sent from here on are counted.
  const int second = cluster_->Inject(hangs);
  cluster_->Heal(first);
  EXPECT_TRUE(cluster_->AwaitRequests(64, FileServerProgramId, FileReadMCProc));
  // Waiting for 64 requests doesn't rule out a 65th. The pause gives one too many the time to show
  // up.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(Requests().size(), 64u);
  cluster_->Heal(second);
  for (std::thread& reader : readers) reader.join();
  for (const std::string& got : bytes) EXPECT_TRUE(got == content);
  for (InodePlus& stream : streams) stream.closeFile(false);
}

// A server that is silent keeps none of the pieces that others could use.
TEST_F(StreamReadTest, LargePositionalReadsDontWaitForOtherServers) {
  constexpr uint32_t kLength = 2 * kMiB;
  const auto [atSilent, elsewhere] = FilesOfTwoServers(test::SomeBytes(3 * kMiB));
  InodePlus hanging(atSilent, INPUT_STREAM, nullptr), stream(elsewhere, INPUT_STREAM, nullptr);
  // Earlier reads don't count.
  std::string former(kLength, '\0');
  for (int i = 0; i < 20; ++i) EXPECT_EQ(stream.pread(kMiB, former.data(), kLength), kLength);
  ChunkFid chunk;
  // Remembers the chunk of the second file, by which its requests are told from those of the
  // hanging reads below.
  EXPECT_EQ(client_->fidmap().GetFidForOffset(elsewhere.get(), kMiB, false, &chunk, nullptr), 0);
  cluster_->Log();
  cluster_->Inject({.procedure = FileReadMCProc, .times = -1, .delayMs = 60'000});
  std::vector<std::thread> readers;
  const auto read = [&](InodePlus* from) {
    client_->fidmap().ClearAllEntriesForFid(from->inode()->primaryFid());  // as when just opened
    // Captures by value, because the parameter `from` is gone by the time the thread may run.
    readers.emplace_back([=] {
      std::string bytes(kLength, '\0');
      EXPECT_EQ(from->pread(kMiB, bytes.data(), kLength), kLength);
    });
  };
  size_t pieces = 0;
  for (size_t i = 1; i <= 16; ++i) {
    read(&hanging);
    pieces += std::min<size_t>(64 / i, 16);
    EXPECT_TRUE(cluster_->AwaitRequests(pieces, FileServerProgramId, FileReadMCProc));
  }
  // Comes last, when 16 reads of the other server's file already hold their shares.
  read(&stream);
  EXPECT_TRUE(test::Eventually([&] {
    std::set<uint64_t> offsets;  // as requests may be repeated
    for (const ReadFileRequest& r : Requests()) {
      if (Fid(r.fid()) == chunk.fid) offsets.insert(r.offset());
    }
    // 2 MiB in pieces of 128 KiB make 16 offsets. They must all be asked for while nothing has
    // been answered, so this read has its full share in spite of the others.
    return offsets.size() == 16;
  }));
  cluster_->Heal();
  for (std::thread& reader : readers) reader.join();
  hanging.closeFile(false);
  stream.closeFile(false);
}

// Later writes may reach the servers first. A reader doesn't get the gap before them, but sees what
// others have added.
TEST_F(StreamReadTest, ReadsEndBeforeGaps) {
  constexpr uint32_t kSize = 100 * kKiB, kMore = 28 * kKiB;
  const std::string content = test::SomeBytes(kSize + 2 * kMore);
  const InodeRef file = File(content.substr(0, kSize - kMore));
  test::Store(*client_, file.get(), kSize - kMore, content.substr(kSize - kMore, kMore));
  // The client is shared by the tests of the suite, so the flag is taken back at the end.
  client_->isFuseClient = true;  // asks servers for what follows the known end
  InodePlus reader(file, INPUT_STREAM, nullptr), writer(file, OUTPUT_STREAM, nullptr);
  const auto write = [&](uint64_t at, uint32_t length) {
    EXPECT_EQ(writer.pwrite(at, &content[at], length), length);
    file->writes().FlushBuffersNoWait();
  };
  std::string bytes(kMiB, '\0');
  write(0, 100);
  EXPECT_EQ(reader.pread(0, bytes.data(), kMiB), kSize);
  file->set_filesize(kSize);

  cluster_->Log();
  const int slowRead = cluster_->Inject({.procedure = FileReadMCProc, .holdMs = 60'000});
  const int slowWrite = cluster_->Inject({.procedure = FileWriteMCProc, .holdMs = 60'000});
  // Starts while the servers hold 100 KiB. Its request is held until the second of the two writes
  // below has passed the first.
  std::thread thread([&] { EXPECT_EQ(reader.pread(0, bytes.data(), kMiB), kSize); });
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileReadMCProc));
  write(kSize, kMore);
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
  // Goes past the held write, which leaves the servers with 100 KiB, a gap of 28 KiB and then 28
  // KiB of data.
  write(kSize + kMore, kMore);
  // One buffer left means that the later write is done and only the held one is outstanding. The
  // reader may go on now, and must stop at 100 KiB, before the gap.
  EXPECT_TRUE(test::Eventually([&] { return file->wbufCount == 1; }));
  cluster_->Heal(slowRead);
  thread.join();
  cluster_->Heal(slowWrite);
  EXPECT_EQ(reader.pread(0, bytes.data(), kMiB), content.size());
  EXPECT_EQ(bytes.compare(0, content.size(), content), 0);
  client_->isFuseClient = false;
  reader.closeFile(false);
  EXPECT_EQ(writer.closeFile(true), 0);
}

// A mount takes pages instead of copies.
TEST_F(StreamReadTest, PagesAreHandedOut) {
  const std::string content = test::SomeBytes(1000 * kKiB);
  InodePlus stream(File(content), INPUT_STREAM, nullptr);
  // Twenty pages are 160 KiB, so the last case below can't be met from the cache at once.
  stream.cachePages = 20;
  for (const bool cached : {true, false}) {
    const struct {
      uint64_t pos;
      uint32_t length;
      // Lengths as the page borders cut them. 20,000 bytes from 4,096 give 4,096 up to the first
      // border, one full page and the remaining 7,712. An empty list means that the division isn't
      // checked.
      std::vector<size_t> pieces;
    } cases[] = {
        {4096, 20000, {4096, 8192, 7712}},
        {8000, 10000, {192, 8192, 1616}},
        {content.size() - 5000, 10000, {5000}},
        {content.size(), 100, {}},
        {500, 900 * kKiB, {}},  // more than the cache holds
    };
    for (const auto& c : cases) {
      std::vector<iovec> iov(PagesIn(c.pos, c.length));
      std::vector<Page*> pages(iov.size());
      PagesRead read = {
          .stream = &stream,
          .cached = cached,
          .out = {.pos = c.pos, .length = c.length, .iov = iov.data(), .pages = pages.data()}};
      SyncWrapper done;
      read.Start(*client_, &SyncWrapper::Signal, &done);
      // For a position right at the end, substr() gives an empty string, which matches a result of
      // 0.
      const std::string expected = content.substr(c.pos, c.length);
      EXPECT_EQ(done.Wait(), static_cast<int>(expected.size()));
      std::string bytes;
      std::vector<size_t> pieces;
      for (int i = 0; i < read.out.count; ++i) {
        bytes.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
        if (iov[i].iov_len) pieces.push_back(iov[i].iov_len);
      }
      EXPECT_TRUE(bytes == expected) << c.pos;
      if (!c.pieces.empty()) {
        EXPECT_EQ(pieces, c.pieces);
      }
      DropPages(&stream, pages.data(), read.out.count);
    }
  }
  SyncWrapper closed, refused;
  closeAsync(&stream, false, &SyncWrapper::Signal, &closed);
  EXPECT_EQ(closed.Wait(), 0);
  // A closed stream hands out no pages, so after the error there is nothing to drop.
  PagesRead late = {.stream = &stream, .out = {.length = 1}};
  late.Start(*client_, &SyncWrapper::Signal, &refused);
  EXPECT_EQ(refused.Wait(), -EBADF);
  EXPECT_EQ(late.out.count, 0);
}

// While all threads that read ahead wait for a silent server, files of other servers are read and
// closed without them.
TEST_F(StreamReadTest, ReadersDontNeedTheThreadsThatReadAhead) {
  constexpr int kMoreThanThreads = 70;
  // Static, because the methods of a local class can't use the automatic variables around it.
  static std::counting_semaphore<> gate(0);
  static std::atomic<int> left = kMoreThanThreads;
  // Lets the threads go by themselves if an assertion leaves the test before the release at its
  // end.
  static const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  struct Stuck : RAWorker {
    ~Stuck() override { --left; }
    void Run() override { gate.try_acquire_until(deadline); }
  };
  // The list takes over the objects. Their destructor counts down, so `left` tells how many have
  // not been disposed of yet.
  for (int i = 0; i < kMoreThanThreads; ++i) g_raList.enq(new Stuck);

  const std::string content = test::SomeBytes(12 * kMiB);
  const InodeRef file = File(content);
  std::string bytes(content.size(), '\0');
  {
    InodePlus stream(file, INPUT_STREAM, nullptr);
    for (size_t at = 0; at < bytes.size(); at += 64 * kKiB) {
      ASSERT_EQ(stream.read(bytes.data() + at, 64 * kKiB), 64 * kKiB);
    }
    EXPECT_TRUE(bytes == content);
    stream.closeFile(false);
  }
  for (uint32_t way = 0; way < 4; ++way) {
    InodePlus stream(file, INPUT_STREAM, nullptr);
    stream.cachePages = 300;
    // 300 pages are about 2.3 MiB, less than what is asked for. The pieces stay queued behind the
    // stuck workers, and the reads below must neither wait for them nor run out of pages.
    stream.readAhead(0, 12 * kMiB, 512 * kKiB);  // takes up all pages
    for (const uint32_t at : {700 * kKiB + 5, 100u, 9 * kMiB}) {
      constexpr uint32_t kLength = 300 * kKiB;
      ASSERT_EQ(Read(&stream, way, at, bytes.data(), kLength), kLength);
      EXPECT_EQ(content.compare(at, kLength, bytes.data(), kLength), 0) << way << ": " << at;
    }
    stream.closeFile(false);  // with pieces that nobody has read
  }
  // Shows that none of the workers was finished during the reads, neither by the gate nor by the
  // deadline. Otherwise the reads might have had help.
  EXPECT_EQ(left, kMoreThanThreads);
  gate.release(kMoreThanThreads);
  EXPECT_TRUE(test::Eventually([&] { return left == 0; }));
}

// When the pages of all streams take much memory, new ones get fewer, and still read ahead in large
// pieces.
TEST_F(StreamReadTest, ManyStreamsGetFewerPages) {
  const std::string content = test::SomeBytes(16 * kMiB);
  const InodeRef file = File(content, 0);
  for (const bool many : {false, true}) {
    // A limit of 0 is exceeded from the start, so the stream counts as one too many. The limit
    // isn't tied to this stream, so it is set back after the loop.
    SetMaxCachedPages(many ? 0 : 1 << 20);
    cluster_->Log();
    InodePlus stream(file, INPUT_STREAM, nullptr);
    std::string bytes(8 * kMiB, '\0');
    for (size_t at = 0; at < bytes.size(); at += 8 * kKiB) {
      ASSERT_EQ(stream.read(bytes.data() + at, 8 * kKiB), 8 * kKiB);
    }
    EXPECT_EQ(content.compare(0, bytes.size(), bytes), 0);
    // Closing the stream gives up what no thread has begun to read.
    const auto readsFar = [] { return EndOfRequests() > 9 * kMiB + 64 * kKiB; };
    // Without the shortage, requests must go beyond 9 MiB + 64 KiB while the reader stops at 8
    // MiB. This is awaited before the close, and the opposite is checked after it, when queued
    // pieces have been given up.
    if (!many) {
      EXPECT_TRUE(test::Eventually(readsFar));
    }
    stream.closeFile(false);
    if (many) {
      EXPECT_FALSE(readsFar());
    }
    // 8 MiB in steps of 8 KiB are 1,024 reads, so this holds only if the pieces are much larger,
    // with few pages too.
    EXPECT_LT(Requests().size(), 60u);
  }
  SetMaxCachedPages(1 << 20);
}

// Many threads use one stream with few pages, in all ways at once, until one of them closes it.
TEST_F(StreamReadTest, ThreadsShareAStream) {
  const std::string content = test::SomeBytes(12 * kMiB);
  InodePlus stream(File(content), INPUT_STREAM, nullptr);
  // 80 pages are 640 KiB, hardly more than a single one of the longest reads, so the threads
  // compete for them.
  stream.cachePages = 80;
  std::atomic<int> reads = 0;
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      std::minstd_rand random(t + 1);
      std::string bytes(600 * kKiB, '\0');
      for (;;) {
        const uint64_t pos = random() % content.size();
        const uint32_t length = random() % 3 ? random() % 20'000 : random() % bytes.size();
        int64_t n;
        // Only this thread uses the position of the stream. Tell() is therefore still right when
        // read() begins, which it wouldn't be with a second sequential reader.
        if (t == 0) {
          // From front to back, with reading ahead.
          const uint64_t before = stream.Tell();
          n = stream.read(bytes.data(), length);
          if (n >= 0) {
            ASSERT_EQ(content.compare(before, n, bytes.data(), n), 0);
            // Goes back to the front at the end, so the thread doesn't spend the rest of the test
            // reading nothing.
            if (before + n == content.size()) stream.Seek(0);
          }
        } else {
          n = Read(&stream, t, pos, bytes.data(), length);
          if (n >= 0) {
            ASSERT_EQ(n, std::min<int64_t>(length, content.size() - pos));
            ASSERT_EQ(content.compare(pos, n, bytes.data(), n), 0);
          }
        }
        // The way out of the loop: once the stream is closed below, reads are refused in whichever
        // of the ways the thread uses.
        if (n == -EBADF) return;
        ASSERT_GE(n, 0);
        ++reads;
      }
    });
  }
  while (reads < 2000) std::this_thread::yield();
  // Closes while the other threads are still reading. They are joined afterwards, so this must not
  // need them to stop first.
  EXPECT_EQ(stream.closeFile(false), 0);
  for (std::thread& t : threads) t.join();
  // A second close reports a positive EBADF, unlike the reads, whose errors are negative.
  EXPECT_EQ(stream.closeFile(false), EBADF);
}

// A read that begins after a write has returned sees what was written, in all ways and through any
// stream.
TEST_F(StreamReadTest, ReadersSeeWhatWasWritten) {
  // Regions aren't multiples of the page size, so neighbours share a page, and a write to one
  // touches pages from which the other is read.
  constexpr uint32_t kRegion = 10'000, kRegions = 40;  // in units of 8 bytes: 1250 words
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 256 * kKiB});
  InodePlus writer(file, OUTPUT_STREAM, nullptr);
  std::atomic<uint64_t> written[kRegions] = {};
  std::vector<uint64_t> words(kRegion / 8, 1);
  for (uint32_t i = 0; i < kRegions; ++i) {
    ASSERT_EQ(writer.pwrite(i * kRegion, words.data(), kRegion), kRegion);
    written[i] = 1;
  }
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < 4; ++t) {
    threads.emplace_back([&, t] {
      InodePlus stream(file, INPUT_STREAM, nullptr);
      std::minstd_rand random(t + 1);
      std::vector<uint64_t> seen(kRegion / 8);
      while (!done) {
        const uint32_t region = random() % kRegions;
        // Loaded before the read begins. Whatever it holds has been written completely by then, so
        // the read must not find anything older.
        const uint64_t least = written[region];
        ASSERT_EQ(Read(&stream, t, region * kRegion, reinterpret_cast<char*>(seen.data()), kRegion),
                  kRegion);
        // The smallest word decides, since a single stale page would show there. Larger numbers
        // are fine: if 57 was noted and 60 is being written, a mixture of 57 and 60 passes, but a
        // 56 doesn't.
        ASSERT_GE(*std::min_element(seen.begin(), seen.end()), least) << "way " << t;
      }
      EXPECT_EQ(stream.closeFile(false), 0);
    });
  }
  std::minstd_rand random(9);
  // One thread does the writing and n only grows, so within a region a larger number is always the
  // newer one.
  for (uint64_t n = 2; n < 3000; ++n) {
    const uint32_t region = random() % kRegions;
    std::fill(words.begin(), words.end(), n);
    ASSERT_EQ(writer.pwrite(region * kRegion, words.data(), kRegion), kRegion);
    // Noted only after pwrite() has returned. Earlier, readers would demand data that they needn't
    // see yet.
    written[region] = n;
  }
  done = true;
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(writer.closeFile(true), 0);
}

}  // namespace
}  // namespace vexa::fs
