/*
 * Runs the codecs on generated blocks and checks that what they compress comes back unchanged,
 * that poor input is refused and that damaged input ends in an error or a full result. Most tests
 * go through Compressed, which also checks length and checksum, and then through Decompress, which
 * takes the wanted length from the size of its output vector. Buffers are allocated at exactly the
 * size under test, so a step outside them lands beyond the allocation. Generators have fixed
 * seeds, so a failure can be repeated.
 */
#include "fs/common/compressor.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "fs/common/xorcrc32.h"

namespace vexa::fs {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kCodecs[] = {CompressionType::LZF, CompressionType::LZ4, CompressionType::ZLIB};

// Data with matches of all lengths and distances, between parts that can't be compressed.
Bytes MixedBlock(size_t len, uint32_t seed) {
  std::mt19937 rng(seed);
  Bytes data;
  while (data.size() < len) {
    // Seven parts in eight have 1 to 40 bytes, the others up to 600.
    const size_t n = 1 + rng() % (rng() % 8 ? 40 : 600);
    if (data.empty() || rng() % 3 == 0) {
      for (size_t i = 0; i < n % 50; ++i) data.push_back(static_cast<uint8_t>(rng()));
    } else {
      const size_t distance = 1 + rng() % std::min<size_t>(data.size(), rng() % 2 ? 10 : 8192);
      // The index moves along as data grows, so a distance shorter than n repeats bytes just
      // copied: after "ab", distance 2 and n = 5 append "ababa".
      for (size_t i = 0; i < n; ++i) data.push_back(data[data.size() - distance]);
    }
  }
  // The last part may run past len.
  data.resize(len);
  return data;
}

Bytes RandomBlock(size_t len) {
  std::mt19937 rng(7);
  Bytes data(len);
  for (uint8_t& b : data) b = static_cast<uint8_t>(rng());
  return data;
}

// A compressed block in a buffer of exactly its size, for the address sanitizer.
Bytes Compressed(uint32_t type, const Bytes& data) {
  Bytes out(data.size());
  const iovec iov = {out.data(), out.size()};
  uint16_t len = 0;
  uint32_t crc = 0;
  const int rc = Compressor::Compress(type, data.data(), data.size(), &iov, 1, &len, &crc);
  EXPECT_EQ(rc, 0) << CompressionName(type) << ' ' << data.size();
  // At least an eighth must be saved: 8192 bytes may become 7168 at most.
  EXPECT_LE(len, data.size() - data.size() / 8);
  EXPECT_EQ(crc, XorCrc32::Compute(out.data(), len));
  return Bytes(out.begin(), out.begin() + len);
}

// Takes the block by value, since an iovec needs a pointer to mutable bytes.
int Decompress(uint32_t type, Bytes block, Bytes* out) {
  const iovec iov = {block.data(), block.size()};
  return Compressor::Decompress(type, &iov, 1, out->data(), static_cast<int>(out->size()));
}

TEST(CompressorTest, RoundTripsOfAllSizes) {
  for (const uint32_t type : kCodecs) {
    // Goes 200, 297, up to 7960 and 8057, then through each length to 8192.
    for (size_t len = 200; len <= 8192; len += len < 8000 ? 97 : 1) {
      const Bytes data = MixedBlock(len, static_cast<uint32_t>(len));
      Bytes out(len);
      ASSERT_EQ(Decompress(type, Compressed(type, data), &out), static_cast<int>(len));
      ASSERT_EQ(out, data) << CompressionName(type) << ' ' << len;
    }
  }
}

TEST(CompressorTest, BlocksInTwoPieces) {
  const Bytes data = MixedBlock(2000, 5);
  for (const uint32_t type : kCodecs) {
    const Bytes whole = Compressed(type, data);
    // The first and last cut leave one piece empty. Together the pieces have no byte to spare.
    for (size_t cut = 0; cut <= whole.size(); ++cut) {
      Bytes a(cut), b(whole.size() - cut);
      const iovec pieces[] = {{a.data(), a.size()}, {b.data(), b.size()}};
      uint16_t len = 0;
      uint32_t crc = 0;
      ASSERT_EQ(Compressor::Compress(type, data.data(), data.size(), pieces, 2, &len, &crc), 0);
      ASSERT_EQ(len, whole.size());
      ASSERT_TRUE(std::equal(a.begin(), a.end(), whole.begin()));
      ASSERT_TRUE(std::equal(b.begin(), b.end(), whole.begin() + cut));
      ASSERT_TRUE(XorCrc32::VerifyCRC(pieces, 2, crc));
      Bytes out(data.size());
      ASSERT_EQ(Compressor::Decompress(type, pieces, 2, out.data(), out.size()), 2000);
      ASSERT_EQ(out, data);
    }
    // One byte less than the block needs must be refused, even with no place for length and
    // checksum.
    Bytes tooSmall(whole.size() - 1);
    const iovec iov = {tooSmall.data(), tooSmall.size()};
    EXPECT_EQ(Compressor::Compress(type, data.data(), data.size(), &iov, 1, nullptr, nullptr), -7);
  }
}

TEST(CompressorTest, RefusesWhatDoesNotShrinkByAnEighth) {
  const Bytes data = RandomBlock(8192);
  Bytes out(8192);
  const iovec iov = {out.data(), out.size()};
  for (const uint32_t type : kCodecs) {
    // A refused call must leave both outputs alone, which 4711 shows.
    uint16_t len = 4711;
    uint32_t crc = 4711;
    EXPECT_EQ(Compressor::Compress(type, data.data(), 8192, &iov, 1, &len, &crc), -7);
    EXPECT_EQ(Compressor::Compress(type, data.data(), 0, &iov, 1, &len, &crc), -7);
    EXPECT_EQ(len, 4711);
    EXPECT_EQ(crc, 4711u);
  }
  EXPECT_EQ(Compressor::Compress(31, data.data(), 8192, &iov, 1, nullptr, nullptr), -22);
  EXPECT_EQ(Compressor::Decompress(4, &iov, 1, out.data(), 8192), -22);
}

TEST(CompressorTest, LzfFormat) {
  // A zero, 31 times "264 bytes from one back", once 5 bytes, two literal zeros.
  Bytes expected = {0, 0};
  // 0xe0 and 255 make a length of 7 + 255 + 2 = 264, and 0x60 one of 3 + 2 = 5. In all, 1 + 31 *
  // 264 + 5 + 2 = 8192.
  for (int i = 0; i < 31; ++i) expected.insert(expected.end(), {0xe0, 255, 0});
  expected.insert(expected.end(), {0x60, 0, 1, 0, 0});
  EXPECT_EQ(Compressed(CompressionType::LZF, Bytes(8192)), expected);
  EXPECT_EQ(Compressed(CompressionType::OLD_LZF, Bytes(8192)), expected);

  const struct {
    const char* what;
    Bytes block;
    std::string text;
    int result;
  } cases[] = {
      {"overlapping copy", {1, 'a', 'b', 0x60, 1}, "abababa", 7},
      {"more than wanted", {1, 'a', 'b', 0xe0, 200, 1}, "abababa", 7},
      {"fewer than wanted", {1, 'a', 'b', 0x60, 1}, "abababaXXX", -52},
      {"reference before the start", {1, 'a', 'b', 0x60, 2}, "abXXX", -7},
      {"literals cut off", {3, 'a', 'b'}, "XXX", -7},
      {"reference cut off", {1, 'a', 'b', 0x60}, "abX", -7},
      {"long reference cut off", {1, 'a', 'b', 0xe0, 1}, "abX", -7},
      {"nothing", {}, "X", -7},
      {"longer than any block", Bytes(8192), "X", -7},
  };
  for (const auto& c : cases) {
    // The length of the text is also the length wanted, and an X is a byte that must stay
    // unwritten. {1, 'a', 'b', 0x60, 1} gives two literals and five bytes from two back, so 7
    // bytes, too few when 10 are wanted.
    Bytes out(c.text.size(), 'X');
    EXPECT_EQ(Decompress(CompressionType::LZF, c.block, &out), c.result) << c.what;
    EXPECT_EQ(std::string(out.begin(), out.end()), c.text) << c.what;
  }
}

// Mostly useful with the address sanitizer.
TEST(CompressorTest, DamagedBlocksStayWithinTheirBuffers) {
  std::mt19937 rng(11);
  for (const uint32_t type : kCodecs) {
    const Bytes good = Compressed(type, MixedBlock(8192, 6));
    int failed = 0;
    for (int i = 0; i < 4000; ++i) {
      Bytes block = good;
      for (int n = 1 + rng() % 4; n > 0; --n) block[rng() % block.size()] = rng();
      if (rng() % 2) block.resize(rng() % block.size() + 1);
      Bytes out(rng() % 4 ? 8192 : 1 + rng() % 8192);
      const int rc = Decompress(type, block, &out);
      // Damage to a literal can go unnoticed without the checksum, so the contents aren't
      // compared.
      ASSERT_TRUE(rc < 0 || rc == static_cast<int>(out.size()));
      failed += rc < 0;
    }
    // Guards against damage so mild that the error paths are hardly reached.
    EXPECT_GT(failed, 1000) << CompressionName(type);
  }
}

TEST(CompressorTest, AReadCanStopBeforeTheEndOfABlock) {
  const Bytes data = MixedBlock(8192, 9);
  for (const uint32_t type : kCodecs) {
    for (size_t wanted = 1; wanted < 8192; wanted += 61) {
      Bytes out(wanted);
      ASSERT_EQ(Decompress(type, Compressed(type, data), &out), static_cast<int>(wanted));
      ASSERT_TRUE(std::equal(out.begin(), out.end(), data.begin()));
    }
  }
}

// Type 0 ranks equal to 1, so 1 <= 0 holds and 1 > 0 doesn't. A plain comparison of the numbers
// would get this wrong.
TEST(CompressionTypeTest, TheOldDefaultCountsAsLzf) {
  EXPECT_TRUE(CompressionType::Equal(0, 1));
  EXPECT_TRUE(CompressionType::LessThanEqual(1, 0));
  EXPECT_TRUE(CompressionType::GreaterThan(2, 0));
  EXPECT_FALSE(CompressionType::GreaterThan(1, 0));
  EXPECT_STREQ(CompressionName(4), "unknown");
}

}  // namespace
}  // namespace vexa::fs
