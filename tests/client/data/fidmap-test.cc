// Where the bytes of a file lie: the division into chunks, and their ids.

#include "fs/client/fileclient/cc/data/fidmap.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/common/clock.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Checks how an offset in a file is turned into a chunk, its id and the part of a read that lies
// in it. SliceAt is plain arithmetic on a layout and is tested with a table. The FidmapTest cases
// go through Look to the client's fidmap and count GetFidMapProc requests with Fetches, so a
// look-up that is answered from memory shows as an unchanged count. SetUp makes a new file without
// data in the primary one and starts the log after that.
TEST(SliceAt, DividesFiles) {
  constexpr uint64_t kMiB = 1 << 20;
  // A slice stops at the nearest border, and the rest of the range needs another call. With a
  // first piece of 65536 bytes in the primary file, 20000 bytes at 60000 give 65536 - 60000 =
  // 5536; 2 MiB from 3 MiB give chunk 3, offset 0 and just 1 MiB.
  const struct {
    const char* what;
    FileLayout layout;
    uint64_t start, length;
    ChunkSlice expected;
  } cases[] = {
      {"undivided", {0, true}, 5 * kMiB, 7, {0, 5 * kMiB, 7, true}},
      {"undivided, elsewhere", {0, false}, 5 * kMiB, 7, {0, 5 * kMiB, 7, false}},
      {"first piece", {kMiB, true}, 60000, 20000, {0, 60000, 5536, true}},
      {"its last byte", {kMiB, true}, 65535, 2, {0, 65535, 1, true}},
      {"behind it", {kMiB, true}, 65536, 20000, {0, 65536, 20000, false}},
      {"without one", {kMiB, false}, 60000, 20000, {0, 60000, 20000, false}},
      {"end of a chunk", {kMiB, true}, kMiB - 1, 20000, {0, kMiB - 1, 1, false}},
      {"a later chunk", {kMiB, true}, 3 * kMiB, 2 * kMiB, {3, 0, kMiB, false}},
  };
  for (const auto& c : cases) {
    const ChunkSlice slice = SliceAt(c.layout, c.start, c.length);
    EXPECT_EQ(slice.chunkIdx, c.expected.chunkIdx) << c.what;
    EXPECT_EQ(slice.offset, c.expected.offset) << c.what;
    EXPECT_EQ(slice.length, c.expected.length) << c.what;
    EXPECT_EQ(slice.inPrimaryFid, c.expected.inPrimaryFid) << c.what;
  }
}

class FidmapTest : public test::ClientTest {
 protected:
  static constexpr uint64_t kChunk = 65536;

  void SetUp() override {
    file_ = test::NewFile(*client_, {.chunkSize = kChunk, .dataInPrimaryFid = false});
    cluster_->Log();
  }

  ChunkFid Look(uint64_t offset, bool isUpdate = false, int expected = 0) {
    ChunkFid chunk;
    EXPECT_EQ(client_->fidmap().GetFidForOffset(file_.get(), offset, isUpdate, &chunk, nullptr),
              expected);
    return chunk;
  }
  static size_t Fetches() { return cluster_->Requests(FileServerProgramId, GetFidMapProc).size(); }

  InodeRef file_;
};

TEST_F(FidmapTest, OneRequestFor64Chunks) {
  // The id that the allocation returns is remembered, so the read of chunk 64 below needs no
  // GetFidMapProc request.
  const Fid last = Look(64 * kChunk, true).fid;  // makes chunk 64
  EXPECT_NE(last.cid, 0u);
  file_->set_filesize(65 * kChunk);
  EXPECT_EQ(Look(64 * kChunk).fid, last);
  EXPECT_EQ(Fetches(), 0u);
  EXPECT_EQ(Look(0).fid.cid, 0u);  // holes
  // Chunks 0 and 63 are answered by the same request, as one covers 64 consecutive indexes. Index
  // 65 lies beyond them and costs a second request, although chunk 64 is already known.
  EXPECT_EQ(Look(63 * kChunk).fid.cid, 0u);
  EXPECT_EQ(Fetches(), 1u);
  EXPECT_TRUE(Look(65 * kChunk).eof);
  EXPECT_EQ(Fetches(), 2u);

  // A hole that is written becomes a chunk, also for readers.
  const Fid made = Look(5 * kChunk, true).fid;
  EXPECT_NE(made.cid, 0u);
  EXPECT_EQ(Look(5 * kChunk).fid, made);
  EXPECT_EQ(Fetches(), 2u);

  Fid fid;
  EXPECT_EQ(GetIdxFid(*client_, file_.get(), 5, &fid), 0);
  EXPECT_EQ(fid, made);
  EXPECT_EQ(GetIdxFid(*client_, file_.get(), 65, &fid), ENOENT);

  std::vector<CidCache::HostPort> replicas;
  CidCache::HostPort master;
  EXPECT_EQ(GetFidMap(*client_, file_.get(), 5 * kChunk, false, &fid, &replicas, &master), 0);
  EXPECT_EQ(fid, made);
  EXPECT_FALSE(replicas.empty());
}

TEST_F(FidmapTest, EntriesAgeAndCanBeForgotten) {
  clk::TestTime time;
  Look(0, true);
  Look(0);
  EXPECT_EQ(Fetches(), 0u);
  // Time is in milliseconds: after 50 seconds the entry still serves, after 60 in all it is
  // fetched again.
  time.Advance(50'000);
  Look(0);
  EXPECT_EQ(Fetches(), 0u);
  time.Advance(10'000);
  Look(0);
  EXPECT_EQ(Fetches(), 1u);
  // Any offset within a chunk names its entry; kChunk - 1 = 65535 still belongs to chunk 0.
  client_->fidmap().ClearEntryForOffset(file_.get(), kChunk - 1);
  Look(0);
  EXPECT_EQ(Fetches(), 2u);
  client_->fidmap().ClearAllEntriesForFid(file_->primaryFid());
  Look(0);
  EXPECT_EQ(Fetches(), 3u);
}

// Another client may have written there.
TEST_F(FidmapTest, HolesAreLookedForAgain) {
  clk::TestTime time;
  const Fid made = Look(kChunk, true).fid;
  EXPECT_EQ(Look(0).fid.cid, 0u);
  EXPECT_EQ(Look(0).fid.cid, 0u);
  EXPECT_EQ(Fetches(), 1u);
  time.Advance(3000);
  EXPECT_EQ(Look(kChunk).fid, made);
  EXPECT_EQ(Fetches(), 1u);
  Look(0);
  EXPECT_EQ(Fetches(), 2u);
  int err = 0;
  // Opening the file drops what is known of holes before they have aged, but keeps the ids of
  // existing chunks.
  EXPECT_TRUE(Open(*client_, file_->primaryFid(), true, &err));
  EXPECT_EQ(Look(kChunk).fid, made);
  EXPECT_EQ(Fetches(), 2u);
  Look(0);
  EXPECT_EQ(Fetches(), 3u);
}

// Blocking and asynchronous look-ups at once: while an answer is on its way, others wait for it.
// After a failure they ask again, but not on a soft mount that has given up.
TEST_F(FidmapTest, ReadersShareARequest) {
  client_->mountMode().Set(false);
  const Fid made = Look(3 * kChunk, true).fid;
  client_->fidmap().ClearAllEntriesForFid(file_->primaryFid());
  const struct {
    std::optional<int> status;
    // How many of the eight look-ups have to fail; four asynchronous and four blocking ones run in
    // each case. A single EIO reaches one of them, and the others are served by a second request.
    int failed;
    size_t mostFetches;
  } cases[] = {{{}, 0, 1}, {EIO, 1, 2}, {EAGAIN, 8, 4}};  // some may begin late
  for (const auto& [status, expected, mostFetches] : cases) {
    cluster_->Log();
    // The delay keeps the first request under way while the other threads arrive. EAGAIN is
    // injected without limit, so that repeated tries fail too.
    cluster_->Inject({.procedure = GetFidMapProc,
                      .times = status == EAGAIN ? -1 : 1,
                      .status = status,
                      .delayMs = 50});
    struct Op {
      SecondaryFid memo;
      SyncWrapper done;
      GetFidForOffsetWA wa;
    } ops[4];
    std::atomic<int> failed = 0;
    std::vector<std::thread> threads;
    for (Op& op : ops) {
      threads.emplace_back([&] {
        op.wa.inode = file_.get();
        op.wa.offset = 3 * kChunk;
        op.wa.memo = &op.memo;
        op.wa.Start(*client_, &SyncWrapper::Signal, &op.done);
        failed += op.done.Wait() != 0;
      });
      threads.emplace_back([&] {
        ChunkFid chunk;
        const int err =
            client_->fidmap().GetFidForOffset(file_.get(), 3 * kChunk, false, &chunk, nullptr);
        failed += err != 0;
        EXPECT_TRUE(err || chunk.fid == made);
      });
    }
    for (std::thread& t : threads) t.join();
    for (const Op& op : ops) {
      EXPECT_TRUE(op.memo.chunkIdx != 3 || op.memo.fid == made);
    }
    EXPECT_EQ(failed, expected);
    EXPECT_LE(Fetches(), mostFetches);
    // Makes the next case start without remembered ids, or it would send no request and meet no
    // fault.
    client_->fidmap().ClearAllEntriesForFid(file_->primaryFid());
  }
}

TEST_F(FidmapTest, RepliesAreChecked) {
  GetFidMapResponse tooMany;
  for (int i = 0; i < 65; ++i) Fid(1, 2, 3).CopyTo(tooMany.add_fid());
  cluster_->Inject({.procedure = GetFidMapProc, .merge = tooMany.SerializeAsString()});
  Look(0, false, EPROTO);
  AllocateFidResponse hole;
  Fid(0, 2, 3).CopyTo(hole.mutable_fid());
  cluster_->Inject({.procedure = AllocateFidProc, .merge = hole.SerializeAsString()});
  Look(0, true, EPROTO);
  // Sent as the whole body instead of being merged into the server's answer: a success without an
  // id, which is reported as ENOENT and not as EPROTO.
  hole.clear_fid();
  hole.set_status(0);
  cluster_->Inject({.procedure = AllocateFidProc, .body = hole.SerializeAsString()});
  Look(0, true, ENOENT);
}

}  // namespace
}  // namespace vexa::fs
