/*
 * Compares the checksum, an exclusive or of bytes placed in four lanes, with a simple version that
 * takes one byte at a time.
 */
#include "fs/common/xorcrc32.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace vexa::fs {
namespace {

// The byte at position p goes to bits 8 * (p % 4) and up, so position 5 shares a lane with 1.
uint32_t ByteByByte(const std::vector<uint8_t>& bytes, size_t pos) {
  uint32_t crc = 0;
  for (const uint8_t b : bytes) crc ^= uint32_t{b} << 8 * (pos++ % 4);
  return crc;
}

TEST(XorCrc32Test, EveryLengthPositionAndSplit) {
  std::mt19937 rng(3);
  for (size_t len = 0; len < 200; ++len) {
    // Exactly as long as the data, so that the address sanitizer notices reads beyond it.
    std::vector<uint8_t> bytes(len);
    for (uint8_t& b : bytes) b = static_cast<uint8_t>(rng());
    for (size_t pos = 0; pos < 5; ++pos) {
      ASSERT_EQ(XorCrc32::Compute(bytes.data(), len, pos), ByteByByte(bytes, pos)) << len;
    }
    const uint32_t whole = ByteByByte(bytes, 0);
    // The checksums of two parts give that of the whole if the second starts at its true position.
    // Empty parts occur at both ends.
    for (size_t cut = 0; cut <= len; ++cut) {
      const int c = static_cast<int>(cut), n = static_cast<int>(len);
      ASSERT_EQ(XorCrc32::ComputeUnalign(bytes.data(), 0, c) ^
                    XorCrc32::ComputeUnalign(bytes.data(), c, n - c),
                whole);
      const iovec iov[] = {{bytes.data(), cut}, {bytes.data() + cut, len - cut}};
      ASSERT_TRUE(XorCrc32::VerifyCRC(iov, 2, whole));
      ASSERT_FALSE(XorCrc32::VerifyCRC(iov, 2, whole ^ 1));
    }
  }
}

TEST(XorCrc32Test, BytesTakeTheLaneOfTheirPosition) {
  const uint8_t bytes[] = {1, 2, 3, 4};
  EXPECT_EQ(XorCrc32::Compute(bytes, 4, 0), 0x04030201u);
  // At position 1, byte 1 moves to the second lane, and byte 4, at position 4, wraps round to the
  // lowest.
  EXPECT_EQ(XorCrc32::Compute(bytes, 4, 1), 0x03020104u);
}

}  // namespace
}  // namespace vexa::fs
