#include "fs/common/xorcrc32.h"

#include <bit>
#include <cstring>

namespace vexa::fs {

static_assert(std::endian::native == std::endian::little);

uint32_t XorCrc32::Compute(const void* data, size_t len, size_t pos) {
  // Words are taken from the first byte on, wherever it lies: a shifted start only rotates the
  // result. Four sums of 16 bytes keep the loads, not the exclusive-ors, the limit.
  using Lane = uint64_t __attribute__((vector_size(16)));
  using Unaligned [[gnu::aligned(1), gnu::may_alias]] = Lane;
  const char* p = static_cast<const char*>(data);
  Lane a = {}, b = {}, c = {}, d = {};
  for (; len >= 4 * sizeof(Lane); len -= 4 * sizeof(Lane), p += 4 * sizeof(Lane)) {
    const Unaligned* in = reinterpret_cast<const Unaligned*>(p);
    a ^= in[0];
    b ^= in[1];
    c ^= in[2];
    d ^= in[3];
  }
  const Lane folded = a ^ b ^ c ^ d;
  uint64_t x = folded[0] ^ folded[1];
  for (; len >= 8; len -= 8, p += 8) {
    uint64_t word;
    memcpy(&word, p, 8);
    x ^= word;
  }
  uint64_t tail = 0;
  if (len) memcpy(&tail, p, len);
  x ^= tail;
  return std::rotl(static_cast<uint32_t>(x ^ x >> 32), static_cast<int>(pos % 4) * 8);
}

bool XorCrc32::VerifyCRC(const iovec* iov, int count, uint32_t expected) {
  uint32_t crc = 0;
  size_t pos = 0;
  for (int i = 0; i < count; ++i) {
    crc ^= Compute(iov[i].iov_base, iov[i].iov_len, pos);
    pos += iov[i].iov_len;
  }
  return crc == expected;
}

}  // namespace vexa::fs
