#include "tests/cluster/store/blocks.h"

#include <lz4.h>
#include <zlib.h>

#include <cstring>

#include "fs/proto/common.pb.h"

namespace vexa::cluster {
namespace {

// The packed block is a sequence of runs. A control byte below 32 is followed by that many literal
// bytes and one more. Others start a copy of what was written 1 to 8192 bytes before: three bits
// give the length, where 7 means that another byte of length follows, and thirteen the distance.
bool UnpackLzf(std::string_view packed, char* block) {
  size_t in = 0, out = 0;
  while (in < packed.size()) {
    const uint8_t control = packed[in++];
    if (control < 32) {
      const size_t length = control + size_t{1};
      if (in + length > packed.size() || out + length > kBlockSize) return false;
      memcpy(block + out, packed.data() + in, length);
      in += length;
      out += length;
      continue;
    }
    size_t length = control >> 5;
    if (length == 7) {
      if (in == packed.size()) return false;
      length += static_cast<uint8_t>(packed[in++]);
    }
    length += 2;
    if (in == packed.size()) return false;
    const size_t distance = (control & 31) * size_t{256} + static_cast<uint8_t>(packed[in++]) + 1;
    if (distance > out || out + length > kBlockSize) return false;
    for (; length > 0; --length, ++out) block[out] = block[out - distance];
  }
  return out == kBlockSize;
}

}  // namespace

uint32_t BlockSum(std::string_view bytes, size_t start) {
  const char* p = bytes.data();
  size_t left = bytes.size();
  uint32_t sum = 0;
  size_t lane = start % 4;
  const auto one = [&] {
    sum ^= static_cast<uint32_t>(static_cast<uint8_t>(*p++)) << (8 * lane);
    lane = (lane + 1) % 4;
    --left;
  };
  while (left > 0 && lane != 0) one();
  typedef uint32_t Words __attribute__((vector_size(16)));
  Words wide[4] = {};
  for (; left >= sizeof wide; left -= sizeof wide, p += sizeof wide) {
    Words words[4];
    memcpy(words, p, sizeof words);
    for (int i = 0; i < 4; ++i) wide[i] ^= words[i];
  }
  const Words folded = wide[0] ^ wide[1] ^ wide[2] ^ wide[3];
  for (int i = 0; i < 4; ++i) sum ^= folded[i];
  while (left > 0) one();
  return sum;
}

bool Unpack(uint32_t type, std::string_view packed, char* block) {
  switch (type) {
    case fs::FCT_OLDLZF:
    case fs::FCT_LZF:
      return UnpackLzf(packed, block);
    case fs::FCT_LZ4:
      return LZ4_decompress_safe(packed.data(), block, static_cast<int>(packed.size()),
                                 kBlockSize) == static_cast<int>(kBlockSize);
    case fs::FCT_ZLIB: {
      uLongf length = kBlockSize;
      return uncompress(reinterpret_cast<Bytef*>(block), &length,
                        reinterpret_cast<const Bytef*>(packed.data()), packed.size()) == Z_OK &&
             length == kBlockSize;
    }
    default:
      return false;
  }
}

}  // namespace vexa::cluster
