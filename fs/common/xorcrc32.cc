#include "fs/common/xorcrc32.h"

#include <bit>
#include <cstring>

namespace vexa::fs {

static_assert(std::endian::native == std::endian::little);

uint32_t XorCrc32::Compute(const void* data, size_t len, size_t pos) {
  // Words are taken from the first byte on, wherever it lies: a shifted start only rotates the
  // result. Four sums of 16 bytes keep the loads, not the exclusive-ors, the limit.
  using Lane = uint64_t __attribute__((vector_size(16)));
  const char* p = static_cast<const char*>(data);
  Lane sum[4] = {};
  for (; len >= sizeof(sum); len -= sizeof(sum), p += sizeof(sum)) {
    Lane in[4];
    memcpy(in, p, sizeof(in));
    for (int i = 0; i < 4; ++i) sum[i] ^= in[i];
  }
  const Lane folded = sum[0] ^ sum[1] ^ sum[2] ^ sum[3];
  uint64_t x = folded[0] ^ folded[1];
  for (; len >= 8; len -= 8, p += 8) {
    uint64_t word;
    memcpy(&word, p, 8);
    x ^= word;
  }
  uint64_t tail = 0;
  memcpy(&tail, p, len);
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
