/*
 * Compares FindBlocks with a slow reference for 2000 ranges of a file of several chunks. Expected
 * walks a range in steps of kFirstPiece, asks the fidmap for the fid of each step and joins
 * neighbours with the same fid. The special cases at the end, which the random ranges never reach,
 * have their results written out.
 */
#include "fs/client/fileclient/cc/api_support/file_blocks.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <tuple>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

using Piece = std::tuple<uint64_t, uint64_t, Fid>;  // offset, length

// What the blocks of a range have to be, found piece by piece.
std::vector<Piece> Expected(VexClient& client, Inode* file, const BlockRange& range) {
  std::vector<Piece> pieces;
  // A range may reach beyond the end of the file; one that starts there yields no pieces.
  const uint64_t end = std::min(range.start + range.length, file->fileSize());
  for (uint64_t at = range.start; at < end;) {
    const uint64_t next = std::min(end, (at / kFirstPiece + 1) * kFirstPiece);
    ChunkFid chunk;
    // Unless the primary fid is wanted, the first piece counts as part of what follows it, so the
    // fid is asked for at kFirstPiece instead.
    const bool inFirst = at < kFirstPiece && !range.usePrimaryFid;
    EXPECT_EQ(
        client.fidmap().GetFidForOffset(file, inFirst ? kFirstPiece : at, false, &chunk, nullptr),
        0);
    if (!pieces.empty() && std::get<2>(pieces.back()) == chunk.fid) {
      std::get<1>(pieces.back()) += next - at;
    } else {
      pieces.emplace_back(at, next - at, chunk.fid);
    }
    at = next;
  }
  return pieces;
}

TEST(FileBlocksTest, RandomRanges) {
  constexpr uint64_t kSize = 1'500'000, kChunk = 262'144;
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  const hdfsFS fs = hdfsConnect("default", 0);
  ASSERT_NE(fs, nullptr);
  const hdfsFile out = hdfsOpenFile(fs, "/f", O_WRONLY, 0, 0, kChunk);
  const std::string data(kSize, 'x');
  ASSERT_EQ(hdfsWrite(fs, out, data.data(), static_cast<tSize>(kSize)), kSize);
  ASSERT_EQ(hdfsCloseFile(fs, out), 0);

  VexClient& client = *fs->clnt;
  int err = 0;
  const InodeRef file = Open(client, "/f", nullptr, true, nullptr, &err);
  ASSERT_TRUE(file) << err;
  ASSERT_EQ(file->chunkSize(), kChunk);
  // The fixed seed gives the same ranges in each run, so a failure can be repeated.
  std::mt19937 random(7);
  for (int i = 0; i < 2000; ++i) {
    // Every third range starts at a multiple of kFirstPiece and has a length of such a multiple
    // plus 1. As usePrimaryFid alternates with i, six rounds cover both kinds of range with both
    // settings.
    const uint64_t round = i % 3 ? 1 : kFirstPiece;  // some begin and end with a piece
    const BlockRange range = {.start = random() % kSize / round * round,
                              .length = (random() % kSize + 1) / round * round + 1,
                              .usePrimaryFid = i % 2 == 0};
    std::vector<FileBlock> blocks;
    ASSERT_EQ(FindBlocks(client, file.get(), range, &blocks), 0);
    std::vector<Piece> found;
    for (const FileBlock& block : blocks) {
      found.emplace_back(block.offset, block.length, block.fid);
      EXPECT_FALSE(block.replicas.empty());
      EXPECT_NE(block.master.port, 0);
    }
    ASSERT_EQ(found, Expected(client, file.get(), range)) << range.start << " " << range.length;
  }

  std::vector<FileBlock> blocks;
  // An empty range inside the file still has one block, of length 0. Expected would find none, so
  // this can't be among the random ranges.
  EXPECT_EQ(FindBlocks(client, file.get(), {.start = kChunk, .length = 0}, &blocks), 0);
  ASSERT_EQ(blocks.size(), 1u);
  EXPECT_EQ(blocks[0].length, 0u);
  // The vector still holds the block from the call before, so this also shows that FindBlocks
  // clears it.
  EXPECT_EQ(FindBlocks(client, file.get(), {.start = kSize, .length = 1}, &blocks), 0);
  EXPECT_TRUE(blocks.empty());
  const InodeRef root = Open(client, "/", nullptr, false, nullptr, &err);
  EXPECT_EQ(FindBlocks(client, root.get(), {.length = 100}, &blocks), 0);
  EXPECT_EQ(blocks.size(), 1u);
  hdfsDisconnect(fs);
}

}  // namespace
}  // namespace vexa::fs
