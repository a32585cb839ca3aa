// What is fetched ahead of those who read offloaded files.

#include "fs/client/fileclient/cc/tiers/tierahead.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tiers/rastate.h"
#include "fs/client/fileclient/cc/tiers/tieradvise.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/sorngateway.pb.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Tests read-ahead for offloaded files at two levels. The first three tests feed reads to a bare
// RAState and check the windows that TrackRead returns, one of tokens and one of advice. The
// fixture's tests then read through a stream of a second client and look among the cluster's
// requests for what read-ahead has sent, polling where that happens in the background. The last
// test sends advice by fid, without a stream.
constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kNoEnd = ~0ull;

// Whatever is due has been fetched before the next read.
RAState::Windows Track(RAState* state, uint64_t offset, uint64_t length, uint64_t limit) {
  // While a window is outstanding, TrackRead hands out no other of its kind, so both are reported
  // as fetched right away: true stands for tokens, false for advice. Without this, later reads in
  // a case would get "- -".
  const auto windows = state->TrackRead(offset, static_cast<uint32_t>(length), limit);
  state->Fetched(true);
  state->Fetched(false);
  return windows;
}

// "a+b" for b MiB from there on.
std::string Name(const RAState::Window& w) {
  // Both numbers are cut to whole MiB, so a window that isn't aligned to one would look as if it
  // were.
  return w.length ? std::to_string(w.start / kMiB) + "+" + std::to_string(w.length / kMiB) : "-";
}

TEST(TierReadAheadRules, FollowTheReader) {
  struct Read {
    double at;  // MiB
    uint32_t length;
    const char* expected;  // tokens, advice
  };
  const uint32_t unit = 128 << 10;
  // The reads of a case share one state. In the small steps, the read at 0.375 gets tokens for
  // 3+2, that is up to 5, so the one at 0.5 needs none, while advice goes on with 4+1. In the
  // large steps, the second read already gets 4 MiB of tokens and 2 of advice, and the third no
  // more than that. Lone bytes far apart get nothing, and a reader at a new place gets windows
  // from the second read in a row.
  const struct {
    const char* what;
    std::vector<Read> reads;
  } cases[] = {
      {"small steps",
       {{0, unit, "0+1 0+1"},
        {0, 1, "- -"},
        {0.125, unit / 2, "1+1 1+1"},
        {0.1875, unit / 2, "- -"},
        {0.25, unit, "2+1 2+1"},
        {0.375, unit, "3+2 3+1"},
        {0.5, unit, "- 4+1"}}},
      {"large steps",
       {{0, 4 * unit, "0+2 0+1"}, {0.5, 4 * unit, "2+4 1+2"}, {1, 4 * unit, "6+4 3+2"}}},
      {"not in order", {{1, unit, "0+1 0+1"}, {0, 8 * unit, "1+4 1+2"}, {1, unit, "- -"}}},
      {"elsewhere",
       {{50, 1, "- -"},
        {70, 1, "- -"},
        {90, 1, "- -"},
        {110, 1, "- -"},
        {130, 4 * unit, "- -"},
        {130.5, 4 * unit, "131+1 131+1"},
        {131, 4 * unit, "132+2 132+1"},
        {50, 1, "- -"},
        {131.5, 4 * unit, "134+4 133+2"}}},
  };
  for (const auto& c : cases) {
    RAState state;
    for (const Read& read : c.reads) {
      // The offsets are multiples of 1/16 MiB, so the conversion from double is exact.
      const auto windows =
          Track(&state, static_cast<uint64_t>(read.at * kMiB), read.length, kNoEnd);
      EXPECT_EQ(Name(windows.tokens) + " " + Name(windows.advise), read.expected)
          << c.what << " at " << read.at;
    }
  }
}

TEST(TierReadAheadRules, NothingIsLeftOutOrFetchedTwice) {
  constexpr uint64_t kChunk = 256 * kMiB;
  RAState state;
  uint64_t tokens = 0, advice = 0;
  for (uint64_t at = 0; at < 3 * kChunk; at += kMiB / 2) {
    // The limit is the end of the chunk that holds the read: for 256 MiB it is (1 + 1) * 256 = 512
    // MiB.
    const uint64_t chunkEnd = (at / kChunk + 1) * kChunk;
    const auto windows = Track(&state, at, kMiB / 2, chunkEnd);
    for (const auto& [window, end] :
         {std::pair{windows.tokens, &tokens}, {windows.advise, &advice}}) {
      if (window.length == 0) continue;
      // A start behind *end would leave a gap, one before it would fetch a stretch twice.
      EXPECT_EQ(window.start, *end);
      EXPECT_LT(window.start, chunkEnd);
      *end = window.start + window.length;
    }
    // Both kinds have to cover the read just made, also where one chunk gives way to the next.
    EXPECT_GT(std::min(tokens, advice), at + kMiB / 2 - 1);
  }
}

TEST(TierReadAheadRules, OneWindowOfAKindAtATime) {
  RAState state;
  const auto read = [&](uint64_t at) {
    const auto windows = state.TrackRead(at, kMiB / 2, kNoEnd);
    return Name(windows.tokens) + " " + Name(windows.advise);
  };
  EXPECT_EQ(read(0), "0+2 0+1");
  EXPECT_EQ(read(kMiB / 2), "- -");
  // Also for a reader who begins anew elsewhere.
  for (const uint64_t at : {50, 70, 90, 110, 130}) EXPECT_EQ(read(at * kMiB), "- -");
  EXPECT_EQ(read(131 * kMiB), "- -");
  // Frees the tokens alone. The next read gets 132+4 of them, but no advice, as that window from
  // the first read is still out.
  state.Fetched(true);
  EXPECT_EQ(read(131 * kMiB + kMiB / 2), "132+4 -");
}

class TierReadAheadTest : public test::ClientTest {
 protected:
  // Two chunks, the second of 4 MiB and 12345 bytes, so that the file ends in the middle of a
  // block.
  static constexpr size_t kSize = 9 * kMiB + 12345;
  static constexpr test::StoredAs kStored = {.chunkSize = 5 * kMiB};

  void SetUp() override {
    reader_ = connectCluster("local", {.newInstance = true}, nullptr);
    ASSERT_NE(reader_, nullptr);
    content_ = test::SomeBytes(kSize);
    const InodeRef file = test::NewFile(*client_, kStored);
    fid_ = file->primaryFid();
    test::Store(*client_, file.get(), 0, content_, kStored);
    cluster_->Order("offload " + fid_.ToString() + " 0");
    cluster_->Log();
  }
  void TearDown() override {
    ClientTest::TearDown();
    ReleaseClient(reader_, WhenUnused::kPurge);
  }

  std::unique_ptr<InodePlus> OpenStream() {
    int err = 0;
    return std::make_unique<InodePlus>(Open(*reader_, fid_, true, &err), INPUT_STREAM, nullptr);
  }
  void ExpectRead(InodePlus* stream, uint64_t start, uint32_t length) {
    // Filled beforehand, so that bytes which pread counts but doesn't write show up in the
    // comparison.
    std::string bytes(length, 'x');
    EXPECT_EQ(stream->pread(start, bytes.data(), length), length);
    EXPECT_TRUE(bytes == content_.substr(start, length));
  }

  // Each test has its own: what it does in the background ends with it, and it knows none of the
  // tier's files from before.
  VexClient* reader_ = nullptr;
  Fid fid_;
  std::string content_;
};

TEST_F(TierReadAheadTest, WhereDataLiesIsAskedForOnce) {
  const auto stream = OpenStream();
  // Ten reads, the last of 12345 bytes. Asking once for each of them would exceed the five
  // requests expected below.
  for (uint64_t at = 0; at < kSize; at += kMiB) {
    ExpectRead(stream.get(), at, static_cast<uint32_t>(std::min(kMiB, kSize - at)));
  }
  stream->closeFile(false);
  // The first 64 KiB, and two records for each chunk.
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, FileClusterScanProc).size(), 5u);
  const int gateway = SORNGatewayServerProgramId;
  EXPECT_EQ(cluster_->Requests(gateway, sorngateway::GetVcdLocationsProc).size(), 5u);
}

TEST_F(TierReadAheadTest, ServersGetTheDataReady) {
  const auto stream = OpenStream();
  ExpectRead(stream.get(), 0, 1);
  uint64_t advised = 0;
  EXPECT_TRUE(test::Eventually([&] {
    // Starts again with each poll, because the loop adds up the whole list that Requests returns.
    // A sum carried over would count requests twice that are still in it.
    advised = 0;
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, AdviseFileProc)) {
      const auto request = r.As<AdviseFileRequest>();
      EXPECT_EQ(request.type(), ADVISE_FILE_WILLNEED);
      EXPECT_NE(request.tieredaccesstoken(), "");
      EXPECT_NE(Fid(request.fid()), fid_);
      advised += request.count();
    }
    return advised >= kMiB;
  }));
  // The poll is content with more than 1 MiB, but a single byte read at the start may set off just
  // the first window, 0+1.
  EXPECT_EQ(advised, kMiB);
  stream->closeFile(false);
}

TEST_F(TierReadAheadTest, TheGatewayDoesForServersOutOfReach) {
  const auto stream = OpenStream();
  // Injected after the stream has been opened, so that opening it doesn't run into the fault.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = GetattrProc, .times = -1, .status = EIO});
  ExpectRead(stream.get(), 0, 1);
  const int gateway = SORNGatewayServerProgramId;
  EXPECT_TRUE(test::Eventually([&] {
    for (const test::Request& r : cluster_->Requests(gateway, sorngateway::VcdDataReadProc)) {
      if (r.As<sorngateway::VcdDataReadRequest>().isreadahead()) return true;
    }
    return false;
  }));
  // Checked once the gateway has been asked. Before that, an empty list would prove nothing.
  EXPECT_TRUE(cluster_->Requests(FileServerProgramId, AdviseFileProc).empty());
  stream->closeFile(false);
}

// Nothing of the file or of its client may be gone too early.
TEST_F(TierReadAheadTest, EndsWithItsClient) {
  // Each round slows down another kind of request by 50 ms, so that read-ahead can still be
  // waiting for it when the client is released.
  for (const int procedure : {FileClusterScanProc, GetattrProc, AdviseFileProc}) {
    cluster_->Heal();
    const auto stream = OpenStream();
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = procedure, .times = -1, .delayMs = 50});
    ExpectRead(stream.get(), 0, 100'000);
    // Closed before its client is released, but the object itself is destroyed at the end of the
    // round, when that client is gone.
    stream->closeFile(false);
    ReleaseClient(reader_, WhenUnused::kPurge);
    reader_ = connectCluster("local", {.newInstance = true}, nullptr);
    ASSERT_NE(reader_, nullptr);
  }
}

TEST_F(TierReadAheadTest, AdviceForAnyFid) {
  AdviseFidOp advise;
  advise.fid = fid_;
  advise.advice = Advice::kDontNeed;
  advise.offset = 5;
  // Far more than the 9 MiB of the file. The length is expected to reach the server as it is.
  advise.length = 1000 * kMiB;
  SyncWrapper done;
  advise.Start(*client_, &SyncWrapper::Signal, &done);
  EXPECT_EQ(done.Wait(), 0);
  const auto sent = cluster_->Requests(FileServerProgramId, AdviseFileProc);
  ASSERT_EQ(sent.size(), 1u);
  const auto request = sent[0].As<AdviseFileRequest>();
  EXPECT_EQ(request.type(), ADVISE_FILE_DONTNEED);
  EXPECT_EQ(request.offset(), 5u);
  EXPECT_EQ(request.count(), 1000 * kMiB);
  EXPECT_FALSE(request.has_tieredaccesstoken());

  cluster_->Inject({.program = FileServerProgramId, .procedure = AdviseFileProc, .status = EPERM});
  // The same operation again, now in its blocking form, which returns the server's error.
  EXPECT_EQ(advise.Wait(*client_), EPERM);
}

}  // namespace
}  // namespace vexa::fs
