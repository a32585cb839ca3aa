// Reads of file data from the servers, blocking and asynchronous.

#include "fs/client/fileclient/cc/data/readrpc.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <future>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Reads file data from a test cluster and checks the bytes, the results and the requests that the
// servers saw. The Read helpers lead a read either through FileRead::Start and a SyncWrapper or
// through FileRead::Wait, depending on the test's parameter, and leave its outcome in outcome_,
// which the next read overwrites. Tests that look at requests call cluster_->Log() first and
// Requests() afterwards. Faults, settings and the RPC timeout outlast a single read, so tests undo
// what would disturb later ones.
constexpr uint64_t kChunk = 1 << 18;

// Every test runs with blocking and with asynchronous reads.
class ReadRpcTest : public test::ClientTest, public testing::WithParamInterface<bool> {
 protected:
  // The settings are global and some tests switch local reads on, so each test begins with them
  // off.
  void SetUp() override { g_clientSettings.configuredLocalIO = false; }

  // Reads into a buffer of exactly that size. Returns the result or a negative errno.
  static int64_t Read(Inode* file, uint64_t start, uint32_t length, std::string* bytes,
                      SecondaryFid* memo = nullptr) {
    // The filler reveals bytes that a read claims but didn't write. On an error the string ends up
    // empty.
    bytes->assign(length, 'x');
    std::vector<iovec> iov(PagesIn(start, length));
    const ReadArgs args = {
        .inode = file,
        .startOff = start,
        .length = length,
        .iov = iov.data(),
        .numIov = fillIov(iov.data(), static_cast<int>(iov.size()), bytes->data(), start, length),
        .memo = memo};
    const int64_t result = Read(args);
    bytes->resize(static_cast<size_t>(std::max<int64_t>(result, 0)));
    return result;
  }
  static int64_t Read(const ReadArgs& args) {
    FileRead read = {args};
    int64_t result;
    if (GetParam()) {
      SyncWrapper done;
      read.Start(*client_, &SyncWrapper::Signal, &done);
      result = done.Wait();
    } else {
      result = read.Wait(*client_);
    }
    outcome_ = read.outcome;
    return result;
  }
  static std::vector<ReadFileRequest> Requests() {
    std::vector<ReadFileRequest> requests;
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileReadMCProc)) {
      requests.push_back(r.As<ReadFileRequest>());
    }
    return requests;
  }

  static ReadOutcome outcome_;
};
ReadOutcome ReadRpcTest::outcome_;

INSTANTIATE_TEST_SUITE_P(Roads, ReadRpcTest, testing::Bool(), [](const auto& info) {
  return std::string(info.param ? "Asynchronous" : "Blocking");
});

TEST_P(ReadRpcTest, AnyRangeOfAnyFile) {
  const std::string content = test::SomeBytes(700'001);
  std::vector<test::StoredAs> forms;
  // Chunk sizes of 32 pages, 13.5 pages and an odd number of bytes, so that chunks also begin in
  // the middle of the file's pages, halfway or at uneven offsets.
  for (const uint64_t chunkSize : {kChunk, uint64_t{110'592}, uint64_t{70'001}}) {
    for (const int compressor : {-1, int{CompressionType::LZ4}}) {
      for (const bool inPrimary : {true, false}) {
        forms.push_back(
            {.chunkSize = chunkSize, .dataInPrimaryFid = inPrimary, .compressor = compressor});
      }
    }
  }
  for (const test::StoredAs& as : forms) {
    InodeRef file = test::NewFile(*client_, as);
    test::Store(*client_, file.get(), 0, content, as);
    for (const bool local : {false, true}) {
      g_clientSettings.configuredLocalIO = local;
      // Carried from read to read, so that it can name another chunk than the one needed next and
      // must not be taken for it.
      SecondaryFid memo;
      // Chosen around borders: 65536 is just behind the first piece, 262'143 is the last byte of a
      // 256 KiB chunk and 700'000 the last of the file. At 700'001 substr still works and gives an
      // empty string.
      for (const uint64_t start : {0, 100, 65000, 65536, 262'143, 500'000, 700'000, 700'001}) {
        for (const uint32_t length : {1, 8192, 300'000, 800'000}) {
          std::string bytes;
          const std::string expected = content.substr(start, length);
          EXPECT_EQ(Read(file.get(), start, length, &bytes, &memo), expected.size());
          EXPECT_TRUE(bytes == expected)
              << start << " " << length << " " << as.chunkSize << " " << as.compressor << local;
          // Reaching the end exactly isn't eof: one byte at 700'000 is delivered with eof false,
          // while 8192 bytes from there are cut to one and set it.
          EXPECT_EQ(outcome_.eof, expected.size() < length);
          EXPECT_EQ(outcome_.localBytesRead, local ? expected.size() : 0);
        }
      }
    }
  }
}

TEST_P(ReadRpcTest, OneRequestForEachChunk) {
  InodeRef file = test::NewFile(*client_, {.chunkSize = kChunk});
  test::Store(*client_, file.get(), 0, std::string(65536, 'a'));
  test::Store(*client_, file.get(), 2 * kChunk, "end");
  cluster_->Log();
  std::string bytes;
  // The second and the third piece are holes.
  EXPECT_EQ(Read(file.get(), 0, 1'000'000, &bytes), 2 * kChunk + 3);
  // The first piece has 65536 bytes in the primary file; the rest of chunk 0 and the whole of
  // chunk 1 were not written. They come back as zeros without a request of their own, and the
  // file's size of 2 * 262144 + 3 = 524291 ends the read before the million bytes are reached.
  EXPECT_TRUE(bytes == std::string(65536, 'a') + std::string(2 * kChunk - 65536, '\0') + "end");
  const std::vector<ReadFileRequest> requests = Requests();
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(Fid(requests[0].fid()), file->primaryFid());
  EXPECT_EQ(requests[0].count(), 65536u);
  EXPECT_EQ(requests[1].offset(), 0u);
  EXPECT_EQ(requests[1].count(), 3u);
  EXPECT_TRUE(requests[0].isremote());
}

// The read opens the file.
TEST_P(ReadRpcTest, ByIdAndByName) {
  InodeRef file = test::NewFile(*client_, {.chunkSize = 0});
  test::Store(*client_, file.get(), 0, "content");
  const Fid fid = file->primaryFid();
  const std::string name = test::LastName();
  for (const bool byName : {false, true}) {
    char bytes[100];
    iovec iov = {bytes, sizeof bytes};
    InodeRef opened;
    const ReadArgs args = {.length = sizeof bytes,
                           .iov = &iov,
                           .numIov = 1,
                           .fid = byName ? client_->GetRootFid() : fid,
                           .name = byName ? name : "",
                           .opened = &opened};
    EXPECT_EQ(Read(args), 7);
    EXPECT_EQ(std::string(bytes, 7), "content");
    ASSERT_TRUE(opened);
    // While file is held, opening by id or by name leads to the same Inode object and not to a
    // second one.
    EXPECT_EQ(opened.get(), file.get());
  }
}

TEST_P(ReadRpcTest, TriesAgainWhereThatHelps) {
  clk::TestTime time;
  time.SkipSleeps();
  const std::string content = test::SomeBytes(50'000);
  InodeRef file = test::NewFile(*client_, {.chunkSize = kChunk, .dataInPrimaryFid = false});
  test::Store(*client_, file.get(), 0, content);
  // Damaged data is worth one more try, and a second damaged reply ends in EIO. ESTALE, EMOVED2
  // and a reply that is cut short are tried again as well. EACCES and the two faults that set data
  // end the read after one request.
  const struct {
    test::Fault fault;
    int64_t result;
    size_t requests;
  } cases[] = {
      {{.flip = 20'000}, 50'000, 2},   {{.times = 2, .flip = 20'000}, -EIO, 2},
      {{.status = ESTALE}, 50'000, 2}, {{.status = EACCES}, -EACCES, 1},
      {{.cut = 30'000}, 50'000, 2},    {{.status = EMOVED2}, 50'000, 2},
      {{.data = -1}, -EPROTO, 1},      {{.data = 1}, -EPROTO, 1},
  };
  for (const auto& c : cases) {
    test::Fault fault = c.fault;
    fault.procedure = FileReadMCProc;
    cluster_->Inject(fault);
    cluster_->Log();
    std::string bytes;
    EXPECT_EQ(Read(file.get(), 0, 50'000, &bytes), c.result) << &c - cases;
    EXPECT_TRUE(c.result < 0 || bytes == content) << &c - cases;
    const std::vector<ReadFileRequest> requests = Requests();
    EXPECT_EQ(requests.size(), c.requests) << &c - cases;
    // The servers are told when a try follows a checksum failure, and just then: the retry after
    // ESTALE leaves the flag unset.
    EXPECT_EQ(requests.back().retryingoncrcfailure(), c.fault.flip >= 0) << &c - cases;
    cluster_->Heal();
  }
}

TEST_P(ReadRpcTest, ServersLearnOfFailedTries) {
  clk::TestTime time;
  time.SkipSleeps();
  InodeRef file = test::NewFile(*client_, {.chunkSize = kChunk});
  test::Store(*client_, file.get(), 0, "content");
  cluster_->Inject({.procedure = FileReadMCProc, .times = 2, .status = ErrServerRetry});
  cluster_->Log();
  std::string bytes;
  EXPECT_EQ(Read(file.get(), 0, 7, &bytes), 7);
  const std::vector<ReadFileRequest> requests = Requests();
  ASSERT_EQ(requests.size(), 3u);
  for (int i = 0; i < 3; ++i) {
    // The first try sends its 0 explicitly, which differs from leaving the field out.
    EXPECT_TRUE(requests[i].has_numretries());
    EXPECT_EQ(requests[i].numretries(), i);
    EXPECT_FALSE(requests[i].isoffloadread());
  }
}

// Reads that move data to a tier.
TEST_P(ReadRpcTest, OffloadReads) {
  InodeRef file = test::NewFile(*client_, {.chunkSize = kChunk, .dataInPrimaryFid = false});
  test::Store(*client_, file.get(), 0, std::string(2 * kChunk, 'a'));
  ReadFileResponse records;
  records.add_vcdlist()->set_len(4711);
  const int fault = cluster_->Inject(
      {.procedure = FileReadMCProc, .times = -1, .merge = records.SerializeAsString()});
  cluster_->Log();
  std::string bytes(kPageSize, 'x');
  iovec iov = {bytes.data(), bytes.size()};
  std::vector<VcdAttr> offloaded;
  for (const uint64_t start : {uint64_t{0}, kChunk}) {
    EXPECT_EQ(Read({.inode = file.get(),
                    .startOff = start,
                    .length = kPageSize,
                    .iov = &iov,
                    .numIov = 1,
                    .offloaded = &offloaded,
                    .offloadCookie = 815}),
              kPageSize);
  }
  cluster_->Heal(fault);
  // Each read appends its records, so after two reads from two chunks there are two entries.
  ASSERT_EQ(offloaded.size(), 2u);
  EXPECT_EQ(offloaded[1].len(), 4711u);
  ASSERT_EQ(Requests().size(), 2u);
  EXPECT_TRUE(Requests()[0].isoffloadread());
  EXPECT_EQ(Requests()[0].offloadreadcookie().cookie(), 815u);
  // Blocks that cross the file's pages can't be handed on as they are stored.
  file = test::NewFile(*client_, {.chunkSize = kChunk + 1});
  // Chunk 1 would begin at 262145, off the page borders, so the read is refused although it stays
  // within chunk 0.
  EXPECT_EQ(Read({.inode = file.get(),
                  .length = kPageSize,
                  .iov = &iov,
                  .numIov = 1,
                  .offloaded = &offloaded}),
            -EPROTO);
}

// A local server that doesn't answer keeps the pages that it was offered in shared memory, but
// doesn't hold up the reader.
TEST_P(ReadRpcTest, SilentLocalServers) {
  g_clientSettings.configuredLocalIO = true;
  // Shortened just for the read's first request. It is set back as soon as a server has received
  // that one.
  const int seconds = RpcBinding::timeoutSeconds_.exchange(1);
  const auto freePages = [] {
    std::vector<uint8_t*> pages;
    while (uint8_t* const page = shmem.AllocPage()) pages.push_back(page);
    for (uint8_t* const page : pages) shmem.FreePage(page);
    return pages.size();
  };
  const std::string content = test::SomeBytes(50'000);
  InodeRef file = test::NewFile(*client_, {.chunkSize = kChunk});
  test::Store(*client_, file.get(), 0, content);
  const size_t before = freePages();
  cluster_->Log();
  cluster_->Inject({.procedure = FileReadMCProc, .reply = false});
  std::string bytes;
  // Runs in a thread of its own, since this one must restore the timeout while the read is still
  // waiting.
  auto result = std::async(std::launch::async, [&] { return Read(file.get(), 0, 50'000, &bytes); });
  EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, FileReadMCProc));
  RpcBinding::timeoutSeconds_ = seconds;  // the other requests have the usual time
  EXPECT_EQ(result.get(), 50'000);
  EXPECT_TRUE(bytes == content);
  clk::SleepMs(1500);
  // 50'000 bytes need 7 pages of 8192. After 1.5 seconds the timeout of one second has passed, yet
  // the pages stay withheld, because the silent server may still write to them.
  EXPECT_EQ(freePages(), before - 7);
  RpcBinding::timeoutSeconds_ = 1;  // then a closed connection's pages are free again
  // Restarting both closes the connection whichever of them got the request, and that lets the
  // pages go.
  for (const char* const server : {"fs0", "fs1"}) {
    cluster_->Stop(server);
    cluster_->Start(server);
  }
  EXPECT_TRUE(test::Eventually([&] { return freePages() == before; }));
  RpcBinding::timeoutSeconds_ = seconds;
}

}  // namespace
}  // namespace vexa::fs
