// Written data on its way to the servers: what goes together, in which order, and who learns of a
// failure.

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <deque>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/flush.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/data/wbuffer.h"
#include "fs/client/fileclient/cc/data/writerpc.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Both are unsigned 32-bit values, so a product such as 4096 * kMiB would wrap to 0. Larger
// positions need a 64-bit factor in front, as in i * 64 * kKiB with a uint64_t i.
constexpr uint32_t kKiB = 1024, kMiB = 1024 * kKiB;

// Each case pairs what a buffer already holds with the slice that would come next. The answer is
// true if the buffer has to leave first, because the two can't share a request.
TEST(FlushRequired, GoesTogetherOnlyWhatFollows) {
  struct Case {
    const char* what;
    BufferFill fill;
    ChunkSlice slice;
    bool endsAtBlocks = false;
    bool expected = false;
  };
  // These 100 bytes end at 70'000, so they began at 69'900. A slice fits on only if it starts
  // exactly at 70'000: 70'001 leaves a gap and 69'999 overlaps the last byte.
  const BufferFill fill = {.chunkIdx = 3, .endOffset = 70'000, .fileBytes = 100, .wireLen = 100};
  // Fields left out are false, so a case without flags expects the slice to join. The larger cases
  // probe two limits. Plain data may span two clusters of 65'536 bytes, and one byte in a third is
  // too much. Packed data may span 64 blocks of 8192 bytes: 63 * 8192 plus one block still fits,
  // while a single byte after 64 * 8192 doesn't, although the 60'000 bytes on the wire are the
  // same in both cases.
  const Case cases[] = {
      {"the next bytes", fill, {.chunkIdx = 3, .offset = 70'000, .length = 5}},
      {"another chunk", fill, {.chunkIdx = 4, .offset = 70'000, .length = 5}, false, true},
      {"the primary id",
       fill,
       {.chunkIdx = 3, .offset = 70'000, .length = 5, .inPrimaryFid = true},
       false,
       true},
      {"a gap", fill, {.chunkIdx = 3, .offset = 70'001, .length = 5}, false, true},
      {"an overlap", fill, {.chunkIdx = 3, .offset = 69'999, .length = 5}, false, true},
      {"the rest of a block", fill, {.chunkIdx = 3, .offset = 70'000, .length = 5}, true, true},
      {"a second cluster",
       {.endOffset = 131'072, .fileBytes = 65'536, .wireLen = 65'536},
       {.offset = 131'072, .length = 65'536}},
      {"a third one",
       {.endOffset = 196'608, .fileBytes = 131'072, .wireLen = 131'072},
       {.offset = 196'608, .length = 1},
       false,
       true},
      {"the 64th block of packed ones",
       {.endOffset = 63 * 8192, .fileBytes = 63 * 8192, .wireLen = 60'000},
       {.offset = 63 * 8192, .length = 8192}},
      {"the 65th",
       {.endOffset = 64 * 8192, .fileBytes = 64 * 8192, .wireLen = 60'000},
       {.offset = 64 * 8192, .length = 1},
       false,
       true},
  };
  for (const Case& c : cases) {
    // The case's name is streamed in because the loop shares one expectation, which couldn't tell
    // otherwise which case failed.
    EXPECT_EQ(FlushRequired(c.fill, c.slice, c.endsAtBlocks), c.expected) << c.what;
  }
}

// The tests write through streams or directly through a file's writes(), disturb the servers with
// Inject(), and then judge by two things: the bytes a fresh stream reads back, and the requests
// recorded since Log(). Faults injected with times = -1 or a long hold last until Heal(), so a
// test has to heal before it waits for the delayed work.
class WritesTest : public test::ClientTest {
 protected:
  // What the servers have.
  static std::string Content(const InodeRef& file) {
    // The extra byte keeps the buffer from being empty for an empty file, and leaves room to
    // notice a read that returns more than the known size.
    std::string bytes(file->fileSize() + 1, '\0');
    InodePlus stream(file, INPUT_STREAM, nullptr);
    const int64_t n = stream.pread(0, bytes.data(), static_cast<uint32_t>(bytes.size()));
    stream.closeFile(false);
    // A failed read becomes an empty string, so that the caller's comparison fails. Without the
    // check, a negative count would turn into a huge size. A short read shortens the result in the
    // same way.
    bytes.resize(n < 0 ? 0 : static_cast<size_t>(n));
    return bytes;
  }
  // Only the newer write procedure is covered. Requests that fall back to FileWriteProc don't show
  // up here, which is why the test of older servers collects those itself.
  static std::vector<WriteFileRequest> Requests() {
    std::vector<WriteFileRequest> requests;
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileWriteMCProc)) {
      requests.push_back(r.As<WriteFileRequest>());
    }
    return requests;
  }

  // Makes files until `absent` has so many, whose server no longer answers. The others are those of
  // the other server.
  static void FilesOfAbsentServer(size_t number, std::vector<InodeRef>* absent,
                                  std::vector<InodeRef>* others) {
    // The loop also goes on until there is a file on the other server, so callers may use
    // others[0] and others.size() as a divisor. In return, `absent` can end up with more files
    // than asked for.
    while (absent->size() < number || others->empty()) {
      const InodeRef file = test::NewFile(*client_, {.dataInPrimaryFid = false});
      ChunkFid chunk;
      // ASSERT macros need a function that returns void, hence the output pointers. A failure
      // leaves this helper only, not the test that called it.
      ASSERT_EQ(client_->fidmap().GetFidForOffset(file.get(), 0, true, &chunk, nullptr), 0);
      const auto master = client_->cidCache().GetBinding(chunk.fid.cid, true).binding;
      // The colon is part of the comparison so that a port matches as a whole: ":80" isn't the end
      // of "host:7080", but "80" would be.
      const bool isAbsent =
          master->GetPeerSockAddr().ends_with(":" + std::to_string(cluster_->Port("fs1")));
      (isAbsent ? absent : others)->push_back(file);
    }
    // This comes after the loop because making files and looking up their chunks needs answers
    // from both servers. The hold stays until the test calls Heal().
    cluster_->Inject({.server = "fs1", .times = -1, .holdMs = 600'000});
  }
};

// All combinations of local I/O, four compressor settings and three step sizes run, which makes 24
// files. The content fills three chunks of 1 MiB and puts 77 bytes in a fourth, so that each run
// crosses chunk borders and ends in an incomplete block.
TEST_F(WritesTest, FromFrontToBack) {
  for (const bool local : {false, true}) {
    g_clientSettings.configuredLocalIO = local;
    for (const int compressor :
         {-1, int{CompressionType::LZF}, int{CompressionType::LZ4}, int{CompressionType::ZLIB}}) {
      for (const uint32_t step : {777u, 64 * kKiB, kMiB}) {
        const std::string content = test::SomeBytes(3 * kMiB + 77);
        const InodeRef file =
            test::NewFile(*client_, {.chunkSize = kMiB, .compressor = compressor});
        InodePlus stream(file, OUTPUT_STREAM, nullptr);
        cluster_->Log();
        for (size_t done = 0; done < content.size(); done += step) {
          // The last step is cut to what is left. With steps of 777 bytes, 3'145'805 bytes take
          // 4049 writes, the last of which has 509 bytes.
          const auto part = static_cast<uint32_t>(std::min<size_t>(step, content.size() - done));
          ASSERT_EQ(stream.write(&content[done], part), part);
        }
        EXPECT_EQ(stream.Tell(), content.size());
        EXPECT_EQ(stream.flushBuffers(), 0);
        EXPECT_TRUE(Content(file) == content) << local << " " << compressor << " " << step;
        // Small steps don't mean small requests.
        const std::vector<WriteFileRequest> requests = Requests();
        // Steps of 64 KiB make 49 writes and steps of 777 bytes make 4049, so staying below 40
        // requests is possible only if neighbouring writes are combined.
        EXPECT_LT(requests.size(), 40u);
        EXPECT_TRUE(compressor < 0 || requests.back().compressortype() == uint32_t(compressor));
        EXPECT_EQ(stream.closeFile(true), 0);
        // A closed stream refuses data. Calls that return a byte count, such as write() and
        // pread(), report errors as negative numbers, whereas flushBuffers() and closeFile()
        // return the positive error code.
        EXPECT_EQ(stream.write(content.data(), 1), -EBADF);
      }
    }
  }
}

// An incomplete block, and then data that can't be compressed.
TEST_F(WritesTest, BlocksThatStayPlain) {
  std::string content(200'000, '\0');
  std::minstd_rand random;
  // The generator starts from its default seed, so each run gets the same bytes. They look random
  // enough that a compressor gains nothing, and the blocks have to be sent as they are.
  for (char& c : content) c = static_cast<char>(random() >> 9);
  const InodeRef file = test::NewFile(*client_, {.compressor = CompressionType::LZ4});
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  // 66'000 is 8 * 8192 + 464, so this write ends 464 bytes into a block. The next one continues in
  // the middle of that block, and both parts have to come back intact.
  ASSERT_EQ(stream.pwrite(0, content.data(), 66'000), 66'000);
  ASSERT_EQ(stream.pwrite(66'000, &content[66'000], 134'000), 134'000);
  EXPECT_EQ(stream.closeFile(true), 0);
  EXPECT_TRUE(Content(file) == content);
}

// Data that found no room in the shared segment goes there when it is sent, if there is some by
// then.
TEST_F(WritesTest, WhileManyWaitInTheSegment) {
  g_clientSettings.configuredLocalIO = true;
  const std::string content = test::SomeBytes(100'000);
  // Takes single pages until the segment refuses another, which it does once about `left` of them
  // would remain. With 0 it takes all that are free. The caller owns the pages and has to hand
  // them to give().
  const auto takeAllBut = [](int left) {
    std::vector<iovec> pages;
    for (iovec page; shmem.AllocIov(&page, 1, left);) pages.push_back(page);
    return pages;
  };
  const auto give = [](std::vector<iovec> pages) {
    shmem.FreeIov(pages.data(), static_cast<int>(pages.size()));
    return static_cast<int>(pages.size());
  };
  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    // The first round leaves an eighth of the pages, which is enough when the data is sent. The
    // second leaves none, so the data has to travel over the network.
    for (const int left : {shmem.TotalPages() / 8, 0}) {
      const InodeRef file = test::NewFile(*client_, {.chunkSize = 0, .compressor = compressor});
      // The file is made before the pages are taken, so that a shortage can affect nothing but the
      // write under test.
      const std::vector<iovec> taken = takeAllBut(left);
      cluster_->Log();
      InodePlus stream(file, OUTPUT_STREAM, nullptr);
      EXPECT_EQ(stream.pwrite(100, content.data(), 100'000), 100'000);
      EXPECT_EQ(stream.closeFile(true), 0);
      // A request is marked remote exactly when its data isn't in the segment. Here that has to be
      // so if no page was left, and mustn't be so if an eighth was.
      for (const WriteFileRequest& request : Requests()) EXPECT_EQ(request.isremote(), left == 0);
      // Pages of finished requests come back a little later. Each try takes all free pages,
      // returns them at once and counts them, until there are as many as before the write. With
      // left = 0 the first try is enough.
      EXPECT_TRUE(test::Eventually([&] { return give(takeAllBut(0)) >= left; }));
      give(taken);
      // The first 100 bytes were never written and read as zeros, so the comparison starts behind
      // them.
      EXPECT_TRUE(Content(file).substr(100) == content);
    }
  }
}

// A server of this host may still read the pages of a request whose connection was lost.
TEST_F(WritesTest, PagesOfLostRequestsAreNotUsedAtOnce) {
  g_clientSettings.configuredLocalIO = true;
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  cluster_->Log();
  // The request arrives, but the connection is closed instead of an answer being sent. The client
  // has to send the data again, and closing the stream still succeeds.
  cluster_->Inject({.procedure = FileWriteMCProc, .reply = false, .close = true});
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  EXPECT_EQ(stream.write("text", 4), 4);
  EXPECT_EQ(stream.closeFile(true), 0);
  while (VexClntWriteBuffer::NumUsed() > 0) std::this_thread::yield();
  // This is the segment offset of the first page that the lost request named. The request is the
  // first in the log, ahead of the repeated one.
  const uint32_t lent = Requests()[0].blockinfo(0).shmiov(0).base();
  std::vector<iovec> free;
  // With everything else finished, all pages that the segment is willing to give are taken. If the
  // lent page were among them, new data could be put where the server is still reading.
  for (iovec page; shmem.AllocIov(&page, 1);) free.push_back(page);
  // Requests name pages by their offset in the segment, while the allocator hands out addresses,
  // so the addresses are converted before they are compared.
  for (const iovec& page : free) EXPECT_NE(shmem.GetShmOff(page.iov_base), lent);
  shmem.FreeIov(free.data(), static_cast<int>(free.size()));
}

// Data that is sent at once comes from the writer's memory, unless it is to be shared with servers.
TEST_F(WritesTest, SentAtOnce) {
  g_clientSettings.configuredLocalIO = true;
  const std::string content = test::SomeBytes(300'000);
  for (const bool shared : {false, true}) {
    g_clientSettings.fastLocalDirectIO = shared;
    const InodeRef file = test::NewFile(*client_);
    InodePlus stream(file, OUTPUT_STREAM, nullptr);
    // With this flag pwrite() sends the data before it returns, so the requests can be examined
    // without a flush, and a server's error is the result of the write itself.
    stream.flushInline = true;
    cluster_->Log();
    ASSERT_EQ(stream.pwrite(100, content.data(), 300'000), 300'000);
    for (const WriteFileRequest& request : Requests()) EXPECT_EQ(request.isremote(), !shared);
    EXPECT_EQ(Content(file).substr(100), content);
    // The writer learns of a failure, and can try again.
    cluster_->Inject({.procedure = FileWriteMCProc, .status = EDQUOT});
    EXPECT_EQ(stream.pwrite(0, "again", 5), -EDQUOT);
    EXPECT_EQ(stream.pwrite(0, "again", 5), 5);
    EXPECT_EQ(Content(file).substr(0, 5), "again");
    // Another stream's data in the same request is lost, too, and that stream hasn't been told.
    InodePlus other(file, OUTPUT_STREAM, nullptr);
    // This stream doesn't send at once, so its five bytes stay in a buffer. The next write begins
    // at offset 5, directly behind them, and takes them along in its request.
    EXPECT_EQ(other.pwrite(0, "other", 5), 5);
    cluster_->Inject({.procedure = FileWriteMCProc, .status = EDQUOT});
    EXPECT_EQ(stream.pwrite(5, "mine", 4), -EDQUOT);
    // The writer of "other" was told that its write had succeeded, so closing is the first chance
    // to report the loss. The stream that already got the error from pwrite() gets it again when
    // it is closed.
    EXPECT_EQ(other.closeFile(true), EDQUOT);
    EXPECT_EQ(stream.closeFile(true), EDQUOT);
  }
  // The last round left the setting on, and it belongs to the whole process rather than to this
  // test.
  g_clientSettings.fastLocalDirectIO = false;
}

// They belong to another group than the segment, or to none that it could be given to.
TEST_F(WritesTest, ServersThatCantUseTheSegmentGetTheDataOverTheNetwork) {
  const std::string content = test::SomeBytes(300'000);
  const InodeRef file = test::NewFile(*client_);
  // In the first round the write is refused and in the second the read that Content() makes.
  // Either refusal has to make the client repeat the request over the network, with no error for
  // the caller.
  for (const int procedure : {FileWriteMCProc, FileReadMCProc}) {
    g_clientSettings.configuredLocalIO = true;
    cluster_->Inject({.procedure = procedure, .status = EFAULT});
    InodePlus stream(file, OUTPUT_STREAM, nullptr);
    EXPECT_EQ(stream.pwrite(0, content.data(), 300'000), 300'000);
    EXPECT_EQ(stream.closeFile(true), 0);
    EXPECT_TRUE(Content(file) == content);
    // One refusal turns local I/O off for the whole process, so the loop turns it on again at the
    // start of each round. In the second round this has to be checked after Content(), because
    // that is where the refusal happens.
    EXPECT_FALSE(g_clientSettings.configuredLocalIO);
  }
}

// They know neither the procedure nor newer compression, and each byte still comes once. A buffer's
// data may need several requests then.
TEST_F(WritesTest, OlderServers) {
  std::string content(2 * kMiB + 77, '\0');
  std::minstd_rand random;
  // Four letters carry two bits each, so the data does compress, but at best to about a quarter.
  // The long content therefore stays too large for a single request even when it is packed.
  for (char& c : content) c = "acgt"[random() >> 9 & 3];
  // After a refusal the client avoids the newer procedure for a while. This spins until it is
  // willing to try it again; otherwise a round wouldn't begin with the refusal that it is meant to
  // test.
  const auto awaitNewProcedure = [] {
    while (!client_->UseMCProc()) continue;
  };
  for (const char* const older : {"", "fs1"}) {
    for (const int compressor :
         {-1, int{CompressionType::LZF}, int{CompressionType::LZ4}, int{CompressionType::ZLIB}}) {
      // Five bytes fit in one request. 2 MiB + 77 bytes spread over three chunks of 1 MiB, the
      // last of which holds 77 bytes.
      for (const uint32_t size : {5u, 2 * kMiB + 77}) {
        for (const bool local : {false, true}) {
          SCOPED_TRACE(older + std::to_string(compressor) + " " + std::to_string(size));
          g_clientSettings.configuredLocalIO = local;
          awaitNewProcedure();
          const InodeRef file =
              test::NewFile(*client_, {.chunkSize = kMiB, .compressor = compressor});
          cluster_->Log();
          // A refused request leaves no data on the server, so whatever Content() finds came
          // through the older procedure or from a server that accepts the newer one.
          cluster_->Inject({.server = older,
                            .procedure = FileWriteMCProc,
                            .times = -1,
                            .apply = false,
                            .reject = 2});
          InodePlus stream(file, OUTPUT_STREAM, nullptr);
          EXPECT_EQ(stream.write(content.data(), size), size);
          EXPECT_EQ(stream.closeFile(true), 0);
          cluster_->Heal();
          EXPECT_TRUE(Content(file) == content.substr(0, size));
          // This adds up bytes of the file, as count() gives them, while wireLen adds up the
          // packed length of the blocks in a request. The limit applies to the second number, so a
          // buffer that was packed well for newer servers may have to be split here.
          uint32_t bytes = 0;
          for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileWriteProc)) {
            const auto request = r.As<WriteFileRequest>();
            uint32_t wireLen = 0;
            for (const auto& block : request.blockinfo()) wireLen += block.length();
            EXPECT_LE(wireLen, WriteBlocks::kMaxWireLen);
            // The older procedure gets LZF whatever the file's own compressor is, including files
            // with LZ4, ZLIB or -1.
            EXPECT_EQ(request.compressortype(), uint32_t{CompressionType::LZF});
            bytes += request.count();
          }
          // A sum above the size would mean that bytes were sent twice, and one below it that some
          // were left out. If only fs1 refuses, the other server can take its share through the
          // newer procedure, which isn't counted here, so the sum says nothing then.
          EXPECT_TRUE(bytes == size || *older);
        }
      }
    }
  }
  // The client outlives this test, and other tests look for requests of the newer procedure, so
  // they mustn't start while it is still avoided.
  awaitNewProcedure();
}

// Writes in pieces of any size, without waiting.
int WriteAsync(InodePlus* stream, uint64_t pos, std::string& bytes) {
  const size_t size = bytes.size();
  // The middle piece is empty on purpose. 9000 bytes are split into 3000, 0 and 6000, and a single
  // byte into 0, 0 and 1, so an empty piece at the front is covered as well.
  const iovec iov[] = {{&bytes[0], size / 3}, {&bytes[0], 0}, {&bytes[size / 3], size - size / 3}};
  SyncWrapper done;
  writeAsync(stream, pos, iov, 3, static_cast<uint32_t>(size), nullptr, &SyncWrapper::Signal,
             &done);
  // The pieces and the wrapper live on this stack frame, so the function can't return before the
  // write has signalled its end. The result is the byte count or a negative error.
  return done.Wait();
}

// Servers may be asked to cut a file twice, and by then there is new data.
TEST_F(WritesTest, WritesDuringATruncationComeAfterIt) {
  const InodeRef file = test::NewFile(*client_);
  InodePlus stream(file, READ_WRITE_STREAM, nullptr);
  ASSERT_EQ(stream.write("0123456789", 10), 10);
  cluster_->Log();
  // The first answer is held back for 50 ms and then cut off, so the client has to ask again. The
  // check for two requests below makes sure that this really happened.
  cluster_->Inject({.procedure = SetattrSUProc, .delayMs = 50, .cut = 0});
  std::thread cuts([&] {
    VexClntFileAttr attr;
    attr.mask = TruncateBit;
    attr.fileSize = 5;
    EXPECT_EQ(SetAttr(*client_, file->primaryFid(), attr, false, false, nullptr), 0);
  });
  // The write mustn't start before the server has the first request. Otherwise it could simply
  // come before the truncation, and nothing would be tested.
  ASSERT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, SetattrSUProc));
  // Byte 7 lies behind the new end at 5. If it reached the server between the two truncations, the
  // second would cut it off again.
  EXPECT_EQ(stream.pwrite(7, "x", 1), 1);
  EXPECT_EQ(stream.flushBuffers(), 0);
  cuts.join();
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, SetattrSUProc).size(), 2u);
  EXPECT_EQ(file->fileSize(), 8u);
  // Five old bytes stay, 5 and 6 become a hole and 7 is the new one, which makes 8. The length is
  // given because the literal contains zero bytes, at which the string would end otherwise.
  EXPECT_EQ(Content(file), std::string("01234\0\0x", 8));
  EXPECT_EQ(stream.closeFile(true), 0);
}

TEST_F(WritesTest, TruncationsComeAfterEarlierWrites) {
  const InodeRef file = test::NewFile(*client_);
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  cluster_->Inject({.procedure = FileWriteMCProc, .holdMs = 50});
  EXPECT_EQ(stream.write("text", 4), 4);
  {
    // The constructor returns once the four bytes, which the server holds for 50 ms, are gone. A
    // count of 2 would mean that the truncation could pass them. The inner block ends the cut
    // before the stream is closed.
    const InodeWrites::Cut cut(&file->writes(), 0);
    EXPECT_EQ(file->wbufCount, 1u);  // only its own place is left
  }
  EXPECT_EQ(stream.closeFile(true), 0);
}

TEST_F(WritesTest, OverlappingWritesKeepTheirOrder) {
  const std::string a(8192, 'a'), b(8192, 'b'), c(8192, 'c');
  std::vector<uint64_t> offsets;
  // The second write overlaps the first and waits for it; the third doesn't, unless this machine is
  // slower than the delay.
  for (int delay = 100; delay <= 10'000 && (offsets.empty() || offsets[1] != 1 << 20);
       delay *= 10) {
    const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
    InodePlus stream(file, OUTPUT_STREAM, nullptr);
    cluster_->Log();
    cluster_->Inject({.procedure = FileWriteMCProc, .delayMs = delay});
    stream.pwrite(0, a.data(), 8192);
    // The first write has to be under way before the second is made. Together with the wait for
    // its arrival, this ensures that the overlap is with a request the server hasn't answered.
    file->writes().FlushBuffersNoWait();
    ASSERT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
    // These bytes reach from 4096 to 12'288 and share 4096 to 8191 with the first write. Sent at
    // the same time, the two could be applied in either order, and old bytes could win.
    stream.pwrite(4096, b.data(), 8192);
    stream.pwrite(1 << 20, c.data(), 8192);
    EXPECT_EQ(stream.flushBuffers(), 0);
    // Each round is judged alone. If the third write didn't come second, the loop tries again with
    // ten times the delay, up to 10'000.
    offsets.clear();
    for (const WriteFileRequest& request : Requests()) offsets.push_back(request.offset());
    ASSERT_EQ(offsets.size(), 3u);
    stream.closeFile(true);
  }
  // The write at 1 MiB passes the one at 4096, although it was made later: waiting is for data
  // that overlaps, not for the whole file.
  EXPECT_EQ(offsets, (std::vector<uint64_t>{0, 1 << 20, 4096}));
}

// A thread writes the bytes behind its own, which another thread has just written.
TEST_F(WritesTest, NewerDataComesAfterThatOfAnotherThread) {
  // All of it lies within one 64 KiB range of the file, from 64 to 128 KiB. The other thread
  // writes the first 16 KiB and this one the remaining 48, so the two pieces are neighbours that
  // may or may not share a buffer.
  constexpr uint32_t kStart = 64 * kKiB, kMiddle = 80 * kKiB, kEnd = 128 * kKiB;
  const std::string content = test::SomeBytes(kEnd);
  // Whether the two writes meet depends on timing, so several rounds give that a better chance.
  for (int i = 0; i < 5; ++i) {
    // It compresses slowly, so that both write at the same time.
    const InodeRef file =
        test::NewFile(*client_, {.chunkSize = 0, .compressor = CompressionType::ZLIB});
    InodePlus stream(file, OUTPUT_STREAM, nullptr);
    cluster_->Log();
    cluster_->Inject({.procedure = FileWriteMCProc, .holdMs = 50});
    std::thread other([&] { stream.pwrite(kStart, &content[kStart], kMiddle - kStart); });
    while (file->wbufCount == 0) std::this_thread::yield();
    EXPECT_EQ(stream.pwrite(kMiddle, &content[kMiddle], kEnd - kMiddle), kEnd - kMiddle);
    other.join();
    // A count of two means that the pieces didn't go together. Waiting for the first request makes
    // sure that the bytes written next meet data that is already at the server.
    if (file->wbufCount == 2) {  // so one is on its way
      EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
    }
    // This replaces the first three bytes of this thread's own piece. If the older piece arrived
    // later, it would overwrite them, and the final read would show the old text.
    EXPECT_EQ(stream.pwrite(kMiddle, "new", 3), 3);
    EXPECT_EQ(stream.closeFile(true), 0);
    EXPECT_EQ(Content(file).substr(kMiddle, 3), "new");
  }
}

// Without the flush, it would be sent four seconds later. Only the data's server is asked.
TEST_F(WritesTest, AFlushSendsWhatIsJustBeingWritten) {
  const std::string content = test::SomeBytes(64 * kKiB);
  const InodeRef file =
      test::NewFile(*client_, {.chunkSize = 0, .compressor = CompressionType::ZLIB});  // slow
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  // The first byte makes the client look up where the data goes. That happens before Log(), so any
  // container lookup counted at the end must come from the flushes.
  EXPECT_EQ(stream.write("x", 1), 1);
  EXPECT_EQ(stream.flushBuffers(), 0);
  cluster_->Log();
  const int64_t beganMs = clk::MonoMs();
  int duringWrites = 0;
  // A round counts only if the flush began while the writer was still busy. The loop wants ten of
  // those and gives up after 199 rounds on a machine where that rarely happens.
  for (uint64_t i = 1; duringWrites < 10 && i < 200; ++i) {
    std::atomic<bool> isWritten{false};
    std::thread writer([&] {
      stream.pwrite(i * 64 * kKiB, content.data(), 64 * kKiB);
      isWritten = true;
    });
    while (file->wbufCount == 0 && !isWritten) std::this_thread::yield();
    FlushFileWA flush;
    flush.inode = file.get();
    SyncWrapper flushed;
    // The flush runs on its own and signals the wrapper at its end. Both are local to this round,
    // so Wait() has to come before they go out of scope.
    flush.Start(*client_, &SyncWrapper::Signal, &flushed);
    duringWrites += !isWritten;
    writer.join();
    EXPECT_EQ(flushed.Wait(), 0);
  }
  // Ten flushes that missed the data being written would take about 4 seconds each, 40 in all,
  // which is far above this limit.
  EXPECT_LT(clk::MonoMs() - beganMs, 20'000);
  EXPECT_EQ(cluster_->Requests(ZuveProgramId, zuve::ContainerLookupProc).size(), 0u);
  EXPECT_EQ(stream.closeFile(true), 0);
}

// The writers of other files don't notice that a server doesn't answer.
TEST_F(WritesTest, AnAbsentServerHurtsOnlyItsOwnFiles) {
  std::vector<InodeRef> absent, others;
  FilesOfAbsentServer(30, &absent, &others);
  const auto write = [](const InodeRef& file, uint64_t at) {
    // An iovec has no pointer to constant data, hence the cast. Writing only reads from it.
    iovec text = {const_cast<char*>("text"), 4};
    return file->writes().WriteBuffered({.startOff = at, .iov = &text, .numIov = 1, .length = 4});
  };
  for (const InodeRef& file : absent) {
    EXPECT_EQ(write(file, 0), 4);
    file->writes().FlushBuffersNoWait();
  }
  std::atomic<int> written{0};
  std::thread writer([&] {
    // The counter picks the next file in turn and also gives the position, so no write overlaps an
    // earlier one. It is atomic because the main thread watches it to notice a standstill.
    for (; written < 500; ++written) {
      const InodeRef& file = others[static_cast<size_t>(written) % others.size()];
      EXPECT_EQ(write(file, 4 * static_cast<uint64_t>(written)), 4);
      EXPECT_EQ(file->writes().FlushBuffers(), 0);
    }
  });
  EXPECT_TRUE(test::Eventually([&] { return written == 500; }));
  // Healing comes before join(), so that the writer can end even if it did get stuck and the check
  // above failed.
  cluster_->Heal();
  writer.join();
  for (const InodeRef& file : absent) {
    // The hanging writes weren't given up: once the server answers, each flush succeeds and the
    // text is there.
    EXPECT_EQ(file->writes().FlushBuffers(), 0);
    EXPECT_EQ(Content(file), "text");
  }
}

// It doesn't go behind data of the same container that nobody waits for, unless that is the same
// file's.
TEST_F(WritesTest, AFlushOvertakesOtherFiles) {
  constexpr int kAtOnce = 16;
  cluster_->Log();
  cluster_->Inject({.procedure = FileWriteMCProc, .times = kAtOnce, .holdMs = 600'000});
  std::vector<InodeRef> files;
  // The first 16 requests are held by the server and the files beyond those queue behind them.
  // Closing with false doesn't wait for the data, so nobody is waiting for any of it.
  for (int i = 0; i < kAtOnce + 4; ++i) {
    files.push_back(test::NewFile(*client_, {.chunkSize = 0}));
    InodePlus stream(files.back(), OUTPUT_STREAM, nullptr);
    EXPECT_EQ(stream.write("text", 4), 4);
    EXPECT_EQ(stream.closeFile(false), 0);
  }
  ASSERT_TRUE(cluster_->AwaitRequests(kAtOnce, FileServerProgramId, FileWriteMCProc));
  const std::string content = test::SomeBytes(WriteBlocks::kMaxWireLen + 100);
  std::atomic<int> flushed = 0;
  std::vector<std::thread> writers;
  // One writer has 100 bytes more than a request can carry, so its data needs two. The other fits
  // in one and can pass the queue at once.
  for (const uint32_t size : {WriteBlocks::kMaxWireLen + 100, 100u}) {
    files.push_back(test::NewFile(*client_, {.chunkSize = 0}));
    // Size and file are captured by value, because the loop variables change and `files` may move
    // its elements when it grows.
    writers.emplace_back([&, size, file = files.back()] {
      InodePlus stream(file, OUTPUT_STREAM, nullptr);
      EXPECT_EQ(stream.write(content.data(), size), size);
      EXPECT_EQ(stream.flushBuffers(), 0);
      ++flushed;
      EXPECT_EQ(stream.closeFile(true), 0);
    });
  }
  // The small flush gets through while 16 requests are held. The large one has to stay behind the
  // first part of its own file, which went into the queue before anybody flushed.
  EXPECT_TRUE(test::Eventually([&] { return flushed == 1; }));
  // The second part of the large file would have an offset above 0. Seeing none shows that it
  // didn't overtake the first part.
  for (const WriteFileRequest& request : Requests()) EXPECT_EQ(request.offset(), 0u);
  cluster_->Heal();
  for (std::thread& writer : writers) writer.join();
  EXPECT_TRUE(Content(files[kAtOnce + 4]) == content);
}

// If the process dies, its files have no gaps.
TEST_F(WritesTest, NewerDataDoesntOvertakeAFlush) {
  constexpr uint32_t kAtOnce = 16, kOlder = 100, kNewer = WriteBlocks::kMaxWireLen;
  const std::string content = test::SomeBytes(kOlder + kNewer);
  clk::TestTime time;  // as slow servers get more requests after a while
  const auto write = [&](const InodeRef& file, uint32_t at, uint32_t size) {
    iovec iov = {const_cast<char*>(&content[at]), size};
    EXPECT_EQ(
        file->writes().WriteBuffered({.startOff = at, .iov = &iov, .numIov = 1, .length = size}),
        size);
  };
  cluster_->Log();
  cluster_->Inject({.procedure = FileWriteMCProc, .times = -1, .holdMs = 600'000});
  std::vector<InodeRef> files;
  // There is one flush more than the server gets at once, so 17 of them. The arrays stay alive
  // until all are waited for at the end, since the flushes signal into them.
  FlushFileWA flushes[kAtOnce + 1];
  SyncWrapper flushed[kAtOnce + 1];
  for (uint32_t i = 0; i <= kAtOnce; ++i) {
    // Before the last file is written, the server has to hold the requests of the 16 others. The
    // last one's data then has to queue.
    EXPECT_TRUE(i < kAtOnce || cluster_->AwaitRequests(i, FileServerProgramId, FileWriteMCProc));
    files.push_back(test::NewFile(*client_, {.chunkSize = 0}));
    write(files[i], 0, kOlder);
    flushes[i].inode = files[i].get();
    flushes[i].Start(*client_, &SyncWrapper::Signal, &flushed[i]);
  }
  const InodeRef last = files.back();
  // This fills a whole request and starts at 100, directly behind the bytes that are being
  // flushed. A scheduler that preferred full requests would be tempted to send it first.
  write(last, kOlder, kNewer);
  last->writes().FlushBuffersNoWait();
  // The seventeenth request with offset 0 is the older part of the last file. If the newer part
  // took that place, its offset would be 100 and the count would stay at 16.
  EXPECT_TRUE(test::Eventually([&] {
    const auto requests = Requests();
    return std::count_if(requests.begin(), requests.end(),
                         [](const auto& r) { return r.offset() == 0; }) == kAtOnce + 1;
  }));
  cluster_->Heal();
  for (SyncWrapper& flush : flushed) EXPECT_EQ(flush.Wait(), 0);
  EXPECT_TRUE(Content(last) == content);
}

// A file isn't urgent for ever because somebody flushed it once.
TEST_F(WritesTest, DataAfterAFlushLetsOtherFlushesPass) {
  constexpr uint32_t kAtOnce = 16, kLen = WriteBlocks::kMaxWireLen;
  cluster_->Log();
  const auto hold = [&](int times) {
    return cluster_->Inject({.procedure = FileWriteMCProc, .times = times, .holdMs = 600'000});
  };
  // The number that Inject() returns allows this one hold to be lifted separately from the later
  // ones.
  const int first = hold(1);
  const InodeRef big = test::NewFile(*client_, {.chunkSize = 0});
  const InodeRef other = test::NewFile(*client_, {.chunkSize = 0});
  const std::string content = test::SomeBytes((kAtOnce + 2) * kLen);
  InodePlus stream(big, OUTPUT_STREAM, nullptr), otherStream(other, OUTPUT_STREAM, nullptr);
  EXPECT_EQ(stream.write(content.data(), 100), 100);
  FlushFileWA flush;
  flush.inode = big.get();
  SyncWrapper flushed;
  // The flush begins when the file has just 100 bytes, so it covers only those. Everything written
  // after this point has nobody waiting for it.
  flush.Start(*client_, &SyncWrapper::Signal, &flushed);
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
  hold(kAtOnce);
  // The whole content is 18 full requests long, so more of the big file is left than the server
  // takes at once and some of it has to queue.
  const auto rest = static_cast<uint32_t>(content.size() - 100);
  EXPECT_EQ(stream.write(&content[100], rest), rest);
  EXPECT_TRUE(cluster_->AwaitRequests(1 + kAtOnce, FileServerProgramId, FileWriteMCProc));
  EXPECT_EQ(otherStream.write("text", 4), 4);
  // This flush returns while 17 requests are still held. If the big file had stayed urgent after
  // its own flush, the four bytes would have to wait behind the rest of it.
  EXPECT_EQ(otherStream.flushBuffers(), 0);
  cluster_->Heal(first);
  cluster_->Heal();
  EXPECT_EQ(flushed.Wait(), 0);
  EXPECT_EQ(stream.closeFile(true), 0);
  EXPECT_EQ(otherStream.closeFile(true), 0);
  EXPECT_TRUE(Content(big) == content);
}

// Thousands of files may wait for absent servers.
TEST_F(WritesTest, ManyFilesOfAnAbsentServerKeepFewBuffers) {
  constexpr uint32_t kStep = 8 << 10, kMost = 20;
  std::vector<InodeRef> absent, others;
  FilesOfAbsentServer(300, &absent, &others);
  std::string bytes = test::SomeBytes(kStep);
  iovec iov = {bytes.data(), kStep};
  // Each step makes a buffer. Returns how many there are before the writer has to wait.
  const auto write = [&](const InodeRef& file, bool mayWait) {
    for (uint32_t i = 0; i < kMost; ++i) {
      // Waiting for the queue each time makes sure that what stops the writer is the number of
      // buffers its server keeps, not a crowded queue.
      g_WriteQueue.Wait();  // its own limit doesn't matter here
      uint32_t done = 0;
      const WriteArgs args = {.startOff = i * kStep, .iov = &iov, .numIov = 1, .length = kStep};
      // With mayWait false, WriteSome() returns EINPROGRESS where it would otherwise block. The
      // index is then the number of buffers that were accepted, and kMost means that the limit
      // wasn't reached.
      if (file->writes().WriteSome(args, mayWait, &done) == EINPROGRESS) return i;
      file->writes().FlushBuffersNoWait();
    }
    return kMost;
  };
  // A single file may have all 20 buffers. After some 300 files of the same server, the last one
  // gets only 2: the allowance shrinks as the total grows, but doesn't reach zero.
  EXPECT_EQ(write(absent[0], false), kMost);
  for (size_t i = 1; i + 1 < absent.size(); ++i) write(absent[i], false);
  EXPECT_EQ(write(absent.back(), false), 2u);
  // The other server's files aren't charged for this. Its writer may wait here, yet reaches 20
  // buffers and flushes while the absent server is still silent.
  EXPECT_EQ(write(others[0], true), kMost);
  EXPECT_EQ(others[0]->writes().FlushBuffers(), 0);
  cluster_->Heal();
  for (const InodeRef& file : absent) EXPECT_EQ(file->writes().FlushBuffers(), 0);
  // Once the server has answered, the same file that was limited to 2 buffers gets 20 again.
  EXPECT_EQ(write(absent.back(), true), kMost);
  EXPECT_EQ(absent.back()->writes().FlushBuffers(), 0);
}

TEST_F(WritesTest, FailureReachesAllWhoDepend) {
  const std::string bytes(10'000, 'x');
  // The rounds differ in who discovers the loss: a flush of the stream, a sync through the stream,
  // or a sync of the file without any stream.
  for (const int how : {0, 1, 2}) {
    const InodeRef file = test::NewFile(*client_);
    InodePlus stream(file, OUTPUT_STREAM, nullptr), other(file, OUTPUT_STREAM, nullptr);
    cluster_->Inject({.procedure = FileWriteMCProc, .status = EDQUOT});
    // The write itself succeeds because the data is only buffered. The injected failure shows up
    // when it is sent.
    EXPECT_EQ(stream.write(bytes.data(), 10'000), 10'000);
    if (how == 0) {
      EXPECT_EQ(stream.flushBuffers(), EDQUOT);
    } else if (how == 1) {
      EXPECT_EQ(stream.flushToDisk({}), EDQUOT);
    } else {
      EXPECT_EQ(SyncFile(*client_, file.get()), EDQUOT);
    }
    // The stream stays broken although its error has been reported, and a refused write doesn't
    // move the position.
    EXPECT_EQ(stream.write(bytes.data(), 10'000), -EDQUOT);
    EXPECT_EQ(stream.Tell(), 10'000u);
    // This stream wrote nothing, but it was open when the data was lost, so its flush and its
    // close both report that.
    EXPECT_EQ(other.flushBuffers(), EDQUOT);
    EXPECT_EQ(stream.closeFile(true), EDQUOT);
    // The reader is opened after the loss and while a broken stream is still open. Its close
    // returns 0, so an error belongs to the streams that were open at the time, not to whoever
    // comes later.
    InodePlus reader(file, INPUT_STREAM, nullptr);
    EXPECT_EQ(other.closeFile(true), EDQUOT);
    // There is room again for streams that are opened now.
    InodePlus next(file, OUTPUT_STREAM, nullptr);
    EXPECT_EQ(next.write(bytes.data(), 10'000), 10'000);
    EXPECT_EQ(next.closeFile(true), 0);
    EXPECT_EQ(reader.closeFile(true), 0);
  }
}

// It would leave a gap in the file.
TEST_F(WritesTest, NothingFollowsLostData) {
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  cluster_->Log();
  cluster_->Inject({.procedure = FileWriteMCProc, .status = EDQUOT, .delayMs = 600'000});
  EXPECT_EQ(stream.pwrite(0, "lost", 4), 4);
  file->writes().FlushBuffersNoWait();
  ASSERT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
  // Byte 3 belongs to both writes, so the second has to wait for the first. The caller still gets
  // 4, because the data is accepted into a buffer.
  EXPECT_EQ(stream.pwrite(3, "more", 4), 4);  // waits for the first
  cluster_->Heal();
  EXPECT_EQ(stream.closeFile(true), EDQUOT);
  // The waiting data is dropped together with the first. Had it been sent, the file would have
  // bytes from 3 on and nothing before them.
  EXPECT_EQ(Requests().size(), 1u);
}

// The connection is lost while the process has no descriptors for a new one.
TEST_F(WritesTest, WrittenDataWaitsForDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors to look at objects";
#endif
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  EXPECT_EQ(stream.write("text", 4), 4);
  // The connection is closed while the text is still in its buffer, so closing the stream needs a
  // new one.
  RpcThr::CloseBinding(client_->cidCache().GetBinding(file->primaryFid().cid, true).binding);
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // Only the soft limit goes to 0. Descriptors that are open keep working, new ones are refused,
  // and the unchanged hard limit allows the old value to be restored.
  const rlimit none = {0, usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  std::thread later([&] {
    usleep(200'000);
    setrlimit(RLIMIT_NOFILE, &usual);
  });
  const test::FastTime fast;
  // The shortage lasts 200 ms. The data has to wait that long and then be sent, instead of being
  // reported as lost.
  EXPECT_EQ(stream.closeFile(true), 0);
  later.join();
  EXPECT_EQ(Content(file), "text");
}

TEST_F(WritesTest, DataThatChangedInMemoryIsNotSentAgain) {
  g_clientSettings.configuredLocalIO = false;
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  std::string bytes = test::SomeBytes(100'000);
  const iovec iov = {bytes.data(), bytes.size()};
  // The blocks are made from the caller's memory and still depend on it afterwards, as the changes
  // to `bytes` below show. It has to stay in place until the operation is over.
  IovReader data(&iov);
  WriteBlocks blocks;
  blocks.Start(CompressionType::LZF, 0);
  blocks.Add(&data, 100'000, false, true);
  CredentialsMsg creds;
  ASSERT_EQ(client_->AddCredentials(&creds), 0);
  WriteChunkOp op;
  op.inode = file.get();
  op.fid = file->primaryFid();
  op.blocks = &blocks;
  op.creds = &creds;
  cluster_->Log();
  // One bit changes after the blocks were prepared. What is sent then no longer matches them, and
  // that has to end in EIO after a single request, since repeating it can't help.
  bytes[77'777] ^= 1;
  EXPECT_EQ(op.Wait(*client_), EIO);
  EXPECT_EQ(Requests().size(), 1u);
  // Flipping the same bit again restores the original, and the very same operation succeeds. The
  // refusal was about the content and left nothing behind in the operation or its blocks.
  bytes[77'777] ^= 1;
  EXPECT_EQ(op.Wait(*client_), 0);
  // The operation goes past the file's write buffers, so the size is set by hand. Content() asks
  // for no more than the known size plus one and would find too little otherwise.
  file->set_filesize(100'000);
  EXPECT_TRUE(Content(file) == bytes);
}

TEST_F(WritesTest, AsynchronousWritesAtThePosition) {
  const InodeRef file = test::NewFile(*client_);
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  std::string content;
  for (uint32_t i = 0; i < 20; ++i) {
    std::string bytes = test::SomeBytes(9000, i);
    // A position of all ones stands for wherever the stream is. Each write has to move that place
    // by 9000 bytes, so the twenty of them end at 180'000.
    EXPECT_EQ(WriteAsync(&stream, ~0ull, bytes), 9000);
    content += bytes;
  }
  EXPECT_EQ(stream.Tell(), content.size());
  EXPECT_EQ(stream.flushBuffers(), 0);
  EXPECT_TRUE(Content(file) == content);
  EXPECT_EQ(stream.closeFile(true), 0);
  EXPECT_EQ(WriteAsync(&stream, 0, content), -EBADF);
}

TEST_F(WritesTest, UnknownUserFailsAlone) {
  const InodeRef file = test::NewFile(*client_);
  InodePlus stranger(file, OUTPUT_STREAM, std::make_shared<Identity>(Identity{.uid = 987654}));
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  // The user is turned away when writing, before any data is accepted. That is why the other
  // stream isn't affected, and why closing the stranger's stream later reports nothing.
  EXPECT_EQ(stranger.write("x", 1), -EINVAL);
  EXPECT_EQ(stream.write("y", 1), 1);
  EXPECT_EQ(stream.closeFile(true), 0);
  EXPECT_EQ(stranger.closeFile(true), 0);
}

// A user without the right to write changes nothing for the others. Servers are asked about users
// whom the process serves, once for each file that isn't their own.
TEST_F(WritesTest, RefusedWritersFailAlone) {
  const InodeRef file = test::NewFile(*client_);
  // Owner 4242 and group 4243 stay the same and only the mode varies. The user 4250 is in that
  // group, so the group's bits decide about him.
  const auto setMode = [&](uint32_t mode) {
    VexClntFileAttr attr;
    attr.mask = ModeBit | UserBit | GroupBit;
    attr.mode = mode;
    attr.uid = 4242;
    attr.gid = 4243;
    ASSERT_EQ(SetAttr(*client_, file->primaryFid(), attr, false, false, nullptr), 0);
  };
  const auto user = [](uint32_t uid, std::vector<uint32_t> gids = {4243, 1}) {
    return std::make_shared<Identity>(Identity{.uid = uid, .gids = std::move(gids)});
  };
  const auto timesAsked = [] {
    return cluster_->Requests(FileServerProgramId, PermissionProc).size();
  };
  setMode(0640);
  InodePlus owner(file, OUTPUT_STREAM, user(4242)), other(file, OUTPUT_STREAM, user(4250));
  InodePlus own(file, OUTPUT_STREAM, nullptr);  // the program acts for itself
  cluster_->Log();
  // Nothing is remembered from a refusal: this write, the asynchronous one and the one that meets
  // EIO each cause a question, which makes 3. None of them may extend the file, so its size stays
  // 0 despite the offset of 1 MiB.
  EXPECT_EQ(other.pwrite(kMiB, "x", 1), -EACCES);
  std::string text = "x";
  EXPECT_EQ(WriteAsync(&other, 0, text), -EACCES);
  cluster_->Inject({.procedure = PermissionProc, .status = EIO});
  EXPECT_EQ(other.pwrite(5, "x", 1), -EIO);
  EXPECT_EQ(file->fileSize(), 0u);
  EXPECT_EQ(other.flushBuffers(), 0);
  EXPECT_EQ(timesAsked(), 3u);

  setMode(0660);
  InodePlus again(file, OUTPUT_STREAM, user(4250, {1, 4243}));  // his groups in another order
  // The owner and the program itself need no question. User 4250 causes one for all his writes,
  // and the second stream with his groups in another order shares the answer, so the total goes
  // from 3 to 4.
  for (InodePlus* const stream : {&owner, &own, &other, &again}) {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(stream->pwrite(i, "x", 1), 1);
    EXPECT_EQ(stream->flushBuffers(), 0);
  }
  EXPECT_EQ(timesAsked(), 4u);
  // A server that doesn't know the question stops nobody, and a failure none who could write.
  cluster_->Inject({.procedure = PermissionProc, .status = EOPNOTSUPP});
  InodePlus third(file, OUTPUT_STREAM, user(4251));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(third.pwrite(i, "x", 1), 1);
  EXPECT_EQ(third.closeFile(true), 0);
  EXPECT_EQ(timesAsked(), 5u);
  // Nor does a container that moves.
  cluster_->Inject({.procedure = PermissionProc, .times = 2, .status = ESTALE});
  InodePlus fourth(file, OUTPUT_STREAM, user(4252));
  EXPECT_EQ(fourth.pwrite(0, "x", 1), 1);
  EXPECT_EQ(fourth.closeFile(true), 0);
  EXPECT_EQ(timesAsked(), 8u);
  {
    clk::TestTime time;
    // A minute later the earlier permission is checked again. The question fails, but this user
    // could write before, so his writes go on, and three of them cause just one more question.
    time.Advance(60'000);
    cluster_->Inject({.procedure = PermissionProc, .status = EIO});
    for (int i = 0; i < 3; ++i) EXPECT_EQ(other.pwrite(i, "x", 1), 1);
    EXPECT_EQ(timesAsked(), 9u);
  }

  // The right is lost while data is on its way.
  EXPECT_EQ(other.pwrite(3, "y", 1), 1);
  cluster_->Inject({.procedure = FileWriteMCProc, .status = EACCES});
  // The write was accepted under the old rights and is refused by the server. This user's stream
  // breaks, while the owner and the program itself can write the same byte and flush without an
  // error.
  EXPECT_EQ(other.flushBuffers(), EACCES);
  EXPECT_EQ(other.pwrite(3, "y", 1), -EACCES);
  for (InodePlus* const stream : {&owner, &own}) {
    EXPECT_EQ(stream->pwrite(3, "z", 1), 1);
    EXPECT_EQ(stream->flushBuffers(), 0);
  }
  EXPECT_EQ(other.closeFile(true), EACCES);
  EXPECT_EQ(Content(file), "xxxz");

  // Lost data concerns everybody.
  EXPECT_EQ(owner.pwrite(4, "z", 1), 1);
  cluster_->Inject({.procedure = FileWriteMCProc, .status = ENOSPC});
  // Running out of space isn't a matter of one user's rights. The owner wrote the lost byte, but
  // the program's own stream has to report the failure too.
  for (InodePlus* const stream : {&owner, &own}) EXPECT_EQ(stream->flushBuffers(), ENOSPC);
  for (InodePlus* const stream : {&owner, &own, &again}) stream->closeFile(true);
}

// The files' own server doesn't say who may write. That doesn't hold up the server of their chunks.
TEST_F(WritesTest, QuestionsAboutRightsWaitAlone) {
  const auto user = std::make_shared<Identity>(Identity{.uid = 4250, .gids = {4250}});
  const iovec iov = {const_cast<char*>("x"), 1};
  const auto write = [&](InodePlus* stream, SyncWrapper* done) {
    Inode* const file = stream->inode();
    uint64_t pos = 0;
    // Looks for a chunk that isn't in the container of the file itself, in steps of 1 MiB. The id
    // starts out as 0, so at least one lookup is made. Only with such a chunk do the question and
    // the data go to different places.
    for (ChunkFid chunk; chunk.fid.cid == 0 || chunk.fid.cid == file->primaryFid().cid;) {
      pos += kMiB;
      ASSERT_EQ(client_->fidmap().GetFidForOffset(file, pos, true, &chunk, nullptr), 0);
    }
    writeAsync(stream, pos, &iov, 1, 1, nullptr, &SyncWrapper::Signal, done, true);
  };
  cluster_->Inject({.procedure = PermissionProc, .times = -1, .holdMs = 600'000});
  // The running writes keep pointers to the streams and wrappers. A deque doesn't move its
  // elements when it grows at the end, whereas a vector would leave those pointers dangling.
  std::deque<InodePlus> others;
  std::deque<SyncWrapper> waiting;
  // All 80 writers wait for an answer about their rights. If waiting kept a thread or a place in
  // the data server's queue, so many would block the write that follows.
  for (int i = 0; i < 80; ++i) {
    write(&others.emplace_back(test::NewFile(*client_, {.chunkSize = kMiB}), OUTPUT_STREAM, user),
          &waiting.emplace_back());
  }
  InodePlus own(test::NewFile(*client_, {.chunkSize = kMiB}), OUTPUT_STREAM, nullptr);
  std::atomic<bool> isWritten{false};
  // The program acts for itself here and needs no question. It writes in a thread of its own so
  // that a standstill shows as a failed check rather than a test that hangs.
  std::thread writer([&] {
    SyncWrapper done;
    write(&own, &done);
    EXPECT_EQ(done.Wait(), 1);
    isWritten = true;
  });
  EXPECT_TRUE(test::Eventually([&] { return isWritten.load(); }));
  cluster_->Heal();
  writer.join();
  // The results don't matter, but each write has to end before its stream is closed and its
  // wrapper destroyed.
  for (SyncWrapper& done : waiting) done.Wait();
  for (InodePlus& stream : others) stream.closeFile(true);
  own.closeFile(true);
}

// Adjacent bytes of users with different rights go apart. Reads act for whoever opened the file.
TEST_F(WritesTest, EachUserActsWithTheirOwnRights) {
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  VexClntFileAttr attr;
  attr.mask = ModeBit;
  attr.mode = 0666;
  ASSERT_EQ(SetAttr(*client_, file->primaryFid(), attr, false, false, nullptr), 0);
  cluster_->Log();
  uint64_t pos = 0;
  IdentityRef user;
  // The first two differ in their groups alone and the last two in the user id alone. Either
  // difference has to keep the bytes out of a common request.
  for (const Identity& next :
       {Identity{.uid = 4242, .gids = {4243}}, Identity{.uid = 4242, .gids = {4244}},
        Identity{.uid = 4245, .gids = {4244}}}) {
    user = std::make_shared<Identity>(next);
    iovec text = {const_cast<char*>("x"), 1};
    EXPECT_EQ(file->writes().WriteBuffered(
                  {.startOff = pos++, .iov = &text, .numIov = 1, .length = 1, .user = user}),
              1);
  }
  EXPECT_EQ(file->writes().FlushBuffers(), 0);
  // The three bytes are neighbours and would fit in one request, so three requests show that the
  // users kept them apart.
  EXPECT_EQ(Requests().size(), 3u);

  // `user` still holds the last identity of the loop, so the read has to carry 4245.
  InodePlus stream(file, INPUT_STREAM, user);
  char bytes[3];
  EXPECT_EQ(stream.read(bytes, 3), 3);
  const auto reads = cluster_->Requests(FileServerProgramId, FileReadMCProc);
  ASSERT_EQ(reads.size(), 1u);
  EXPECT_EQ(reads[0].As<ReadFileRequest>().creds().uid(), 4245u);
  EXPECT_EQ(stream.closeFile(true), 0);
}

TEST_F(WritesTest, SyncReachesEveryChunk) {
  const InodeRef file = test::NewFile(*client_, {.chunkSize = kMiB});
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  // The first two positions are both in chunk 0 and the third is in chunk 3, so chunks 1 and 2
  // don't exist.
  for (const uint64_t pos : {0u, 100 * kKiB, 3 * kMiB}) EXPECT_EQ(stream.pwrite(pos, "x", 1), 1);
  const auto synced = [](int procedure) {
    return cluster_->Requests(FileServerProgramId, procedure).size();
  };
  // This syncs the file's own id and two chunks of four. Between them is a hole.
  cluster_->Log();
  VexClntFileAttr after;
  EXPECT_EQ(stream.flushToDisk({.rangeSync = true, .minOff = 5, .maxOff = 9, .after = &after}), 0);
  EXPECT_EQ(after.fileSize, 3 * kMiB + 1);
  ASSERT_EQ(synced(SyncFileAndConfirmProc), 3u);
  // The file's own id has to be synced last, so that it is confirmed after the chunks' data. It is
  // also the request that carries the range.
  const auto last = cluster_->Requests(FileServerProgramId, SyncFileAndConfirmProc)
                        .back()
                        .As<SyncFileAndConfirmRequest>();
  EXPECT_EQ(Fid(last.fid()), file->primaryFid());
  EXPECT_EQ(last.maxoff(), 9u);
  EXPECT_EQ(SyncFile(*client_, file.get()), 0);
  EXPECT_EQ(synced(SyncFileProc), 3u);

  // Skipping one request makes the second of three fail, and the next fault hits the third. The
  // error has to come through from any place in the sequence. Closing still returns 0, as no
  // written data was lost.
  cluster_->Inject({.procedure = SyncFileAndConfirmProc, .skip = 1, .status = EIO});
  EXPECT_EQ(stream.flushToDisk({}), EIO);
  cluster_->Inject({.procedure = SyncFileProc, .skip = 2, .status = EIO});
  EXPECT_EQ(SyncFile(*client_, file.get()), EIO);
  EXPECT_EQ(stream.closeFile(true), 0);
}

TEST_F(WritesTest, FilesWithoutAName) {
  const uint32_t cid = client_->GetRootFid().cid;
  Fid kept, dropped;
  ASSERT_EQ(CreateDanglingWithTimeout(*client_, cid, FSTRegSpill, 0, nullptr, nullptr, &kept), 0);
  ASSERT_EQ(CreateDanglingWithTimeout(*client_, cid, FSTRegNoParent, 0, nullptr, nullptr, &dropped),
            0);
  // The file that is confirmed can be synced afterwards, while the deleted one answers ESTALE. The
  // two syncs at the end tell the two fates apart.
  EXPECT_EQ(CreateConfirm(*client_, kept), 0);
  EXPECT_EQ(DeleteDangling(*client_, dropped, 0), 0);
  EXPECT_EQ(SyncFileAndConfirm(*client_, kept, {}), 0);
  EXPECT_EQ(SyncFileAndConfirm(*client_, dropped, {}), ESTALE);
}

TEST_F(WritesTest, HolesAndAdvice) {
  const InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  InodePlus stream(file, READ_WRITE_STREAM, nullptr);
  std::string content = test::SomeBytes(400'000);
  EXPECT_EQ(stream.write(content.data(), 400'000), 400'000);
  char byte;
  // Offset 200'000 lies in the cluster that starts at 196'608, which is removed below. Reading it
  // through the same stream before and after shows that old bytes aren't served again.
  EXPECT_EQ(stream.readll(200'000, &byte, 1), 1);
  VexClntFileAttr after;
  // Clusters are given as first and last, both included. 2 to 1 is refused, and 2 to 3 removes the
  // bytes from 131'072 up to 262'144.
  EXPECT_EQ(PunchHole(*client_, file->primaryFid(), 2, 1, &after), EINVAL);
  EXPECT_EQ(PunchHole(*client_, file->primaryFid(), 2, 3, &after), 0);
  std::fill_n(content.begin() + 2 * 65536, 2 * 65536, '\0');
  EXPECT_TRUE(Content(file) == content);
  EXPECT_EQ(stream.readll(200'000, &byte, 1), 1);
  EXPECT_EQ(byte, 0);

  // Servers may be asked twice, and by then there is new data.
  cluster_->Log();
  // As with truncations, the lost answer makes the client ask twice. The write into the hole has
  // to wait for both, or the second request would erase it.
  cluster_->Inject({.procedure = PunchHoleProc, .delayMs = 50, .cut = 0});
  std::thread punches([&] {
    VexClntFileAttr changed;
    EXPECT_EQ(PunchHole(*client_, file->primaryFid(), 2, 3, &changed), 0);
  });
  ASSERT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, PunchHoleProc));
  EXPECT_EQ(stream.pwrite(200'000, "new", 3), 3);
  EXPECT_EQ(stream.flushBuffers(), 0);
  punches.join();
  EXPECT_EQ(Content(file).substr(200'000, 3), "new");

  cluster_->Log();
  // A length of 0 means up to the end of the file: 400'000 - 60'000 = 340'000 bytes.
  EXPECT_EQ(AdviseFile(*client_, file.get(), Advice::kWillNeed, 60'000, 0), 0);
  const auto advice = cluster_->Requests(FileServerProgramId, AdviseFileProc);
  ASSERT_EQ(advice.size(), 1u);
  EXPECT_EQ(advice[0].As<AdviseFileRequest>().count(), 340'000u);
  // The range starts at the end of the file and covers nothing, so the call succeeds without a
  // request and the count stays at 1.
  EXPECT_EQ(AdviseFile(*client_, file.get(), Advice::kDontNeed, 400'000, 5), 0);
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, AdviseFileProc).size(), 1u);
  stream.closeFile(true);
}

// Without a flush, data and times follow some seconds later, as the user who wrote.
TEST_F(WritesTest, IdleDataAndTimesFollow) {
  clk::TestTime time;
  const InodeRef file = test::NewFile(*client_, {.chunkSize = kMiB});
  VexClntFileAttr attr;
  attr.mask = ModeBit | UserBit;
  attr.mode = 06777;
  attr.uid = 4242;
  ASSERT_EQ(SetAttr(*client_, file->primaryFid(), attr, false, false, nullptr), 0);
  const auto user = std::make_shared<Identity>(Identity{.uid = 4242, .gids = {4243}});
  InodePlus stream(file, OUTPUT_STREAM, user);
  cluster_->Log();
  // A write of no bytes succeeds without any effect: no buffer, no request and no question to a
  // server.
  EXPECT_EQ(stream.pwrite(2 * kMiB, "x", 0), 0);
  EXPECT_EQ(cluster_->Requests().size(), 0u);
  EXPECT_EQ(stream.pwrite(2 * kMiB, "x", 1), 1);
  EXPECT_EQ(stream.pwrite(kMiB, "x", 1), 1);  // makes the first write leave
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
  // Four seconds pass without another write, and the second byte leaves although nobody flushes.
  time.Advance(4000);
  EXPECT_TRUE(cluster_->AwaitRequests(2, FileServerProgramId, FileWriteMCProc));
  for (const WriteFileRequest& request : Requests()) EXPECT_EQ(request.creds().uid(), 4242u);

  while (file->wbufCount != 0) std::this_thread::yield();

  // Only the last chunk's server tells the file's own server of a write. For other chunks the
  // client does it.
  time.Advance(4000);
  EXPECT_TRUE(cluster_->AwaitRequests(2, FileServerProgramId, SetattrSUProc));
  EXPECT_EQ(stream.closeFile(true), 0);
  const auto updates = cluster_->Requests(FileServerProgramId, SetattrSUProc);
  ASSERT_EQ(updates.size(), 2u);
  const auto first = updates[0].As<SetattrRequest>(), second = updates[1].As<SetattrRequest>();
  // Of 06777, only 0777 remains, so the set-group-id bit is gone as well. The second update asks
  // for the server's own clock as modification time, and is sent as the user who wrote.
  EXPECT_EQ(first.sattr().mode() & 07777, 0777u);  // others wrote, so the set-uid bit is gone
  EXPECT_TRUE(second.sattr().setservermtime());
  EXPECT_EQ(second.creds().uid(), 4242u);
}

// While one server keeps an update of a file's times, idle data and other updates go on.
TEST_F(WritesTest, TimesThatCannotBeSentHoldNobodyUp) {
  clk::TestTime time;
  IdleFlusherList& idle = client_->idleFlusher();
  const InodeRef stuck = test::NewFile(*client_);
  const InodeRef file = test::NewFile(*client_, {.chunkSize = kMiB, .dataInPrimaryFid = false});
  ChunkFid chunk;
  // Searches for a chunk outside the container of the stuck file, storing a byte at each try so
  // that the chunk exists. The limit of 20 tries keeps an unlucky placement from looping for ever.
  for (uint64_t at = 0; chunk.fid.cid == 0 || chunk.fid.cid == stuck->primaryFid().cid;
       at += kMiB) {
    ASSERT_LT(at, 20 * kMiB);
    test::Store(*client_, file.get(), at, "x");
    ASSERT_EQ(client_->fidmap().GetFidForOffset(file.get(), at, false, &chunk, nullptr), 0);
  }
  VexClntFileAttr attr = file->fattr();
  attr.fid = chunk.fid;
  // The chunk's id is used as if it were a file of its own. That gives an inode whose updates go
  // to another container than the one that is held up.
  const InodeRef elsewhere = client_->itab().CreateOrUpdate(chunk.fid, attr);

  cluster_->Log();
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = SetattrSUProc, .delayMs = 600'000});
  idle.EnqueueInodeDeferredOp(stuck.get(), SETMTIME, ThreadUser());
  time.Advance(4000);
  // The first update has to be at the server before anything else is queued, so that the rest
  // really runs beside an update that hangs.
  ASSERT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, SetattrSUProc));

  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  EXPECT_EQ(stream.pwrite(0, "y", 1), 1);
  idle.EnqueueInodeDeferredOp(elsewhere.get(), SETMTIME, ThreadUser());
  time.Advance(4000);
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileWriteMCProc));
  EXPECT_TRUE(cluster_->AwaitRequests(2, FileServerProgramId, SetattrSUProc));
  const auto updates = cluster_->Requests(FileServerProgramId, SetattrSUProc);
  // The second update carries the chunk's id, so it is the new one and not a repetition of the one
  // that hangs.
  EXPECT_EQ(Fid(updates.back().As<SetattrRequest>().node()), chunk.fid);
  cluster_->Heal();
  stream.closeFile(true);
  idle.RunInodeDeferredOp(stuck.get(), SETMTIME);
}

// Attributes that left the server before the data arrived there must not hide the data.
TEST_F(WritesTest, OldAttributesDontCutTheFile) {
  const InodeRef file = test::NewFile(*client_);
  std::atomic<bool> stop = false;
  // This thread asks for attributes without a pause, so some answers are bound to cross with the
  // writes. Such an answer carries a size from before the latest byte.
  std::thread asks([&] {
    VexClntFileAttr attr;
    while (!stop) ASSERT_EQ(GetAttr(*client_, file->primaryFid(), &attr, true), 0);
  });
  InodePlus stream(file, READ_WRITE_STREAM, nullptr);
  for (int i = 0; i < 1000 && !HasFailure(); ++i) {
    ASSERT_EQ(stream.pwrite(i, "x", 1), 1);
    ASSERT_EQ(stream.flushBuffers(), 0);
    char byte = 0;
    // Each round makes the file one byte longer and reads that byte. If an old answer set the size
    // back to i, the read at i would find the end of the file and return 0.
    ASSERT_EQ(stream.pread(i, &byte, 1), 1) << i;
  }
  stop = true;
  asks.join();
  stream.closeFile(true);
}

TEST_F(WritesTest, AccessTimeOnceAnHour) {
  clk::TestTime time;
  const InodeRef file = test::NewFile(*client_);
  test::Store(*client_, file.get(), 0, "x");
  AttrMsg old;
  old.set_atimeupdateneeded(true);
  file->UpdateTimesFromMsg(old);
  GetattrResponse stillOld;
  stillOld.mutable_attr()->set_atimeupdateneeded(true);
  // Each fresh set of attributes says that the access time is out of date, so what limits the
  // updates is the client's own hour and not an answer that clears the mark.
  cluster_->Inject({.procedure = GetattrProc, .times = -1, .merge = stillOld.SerializeAsString()});
  cluster_->Log();
  const auto read = [&] {
    InodePlus stream(file, INPUT_STREAM, nullptr);
    char byte;
    EXPECT_EQ(stream.pread(0, &byte, 1), 1);
    EXPECT_EQ(stream.closeFile(true), 0);
    // The count runs from Log() on, so a value that doesn't change means that this read caused no
    // update.
    return cluster_->Requests(FileServerProgramId, UpdateAtimeProc).size();
  };
  EXPECT_EQ(read(), 1u);
  file->UpdateTimesFromMsg(old);
  // 3500 seconds are less than an hour, so the count stays at 1. Another 200 make 3700, and the
  // next read brings the second update.
  time.Advance(3500'000);
  EXPECT_EQ(read(), 1u);
  file->UpdateTimesFromMsg(old);
  time.Advance(200'000);
  EXPECT_EQ(read(), 2u);

  // The access time isn't updated after the program has set one itself.
  file->UpdateTimesFromMsg(old);
  // Again more than an hour has passed, so this read would cause an update when the stream is
  // closed. Setting the time in between has to cancel it, or the chosen value of 1000 would be
  // overwritten.
  time.Advance(3700'000);
  InodePlus stream(file, INPUT_STREAM, nullptr);
  char byte;
  EXPECT_EQ(stream.pread(0, &byte, 1), 1);
  VexClntFileAttr attr;
  attr.mask = AtimeBit;
  attr.atime = 1000;
  EXPECT_EQ(SetAttr(*client_, file->primaryFid(), attr, false, true, nullptr), 0);
  EXPECT_EQ(stream.closeFile(true), 0);
  // The last request is the one that set the time, so closing the stream sent nothing after it.
  EXPECT_EQ(cluster_->Requests(FileServerProgramId).back().procedure, SetattrSUProc);
}

}  // namespace
}  // namespace vexa::fs
