/*
 * Compresses blocks by replacing repeated bytes with references to earlier ones, and expands them
 * again. Compress notes in the caller's table where three-byte sequences were last seen, writes
 * the waiting literals when it finds a match, and gives up with 0 once the result can't fit.
 * Decompress checks each item's length and distance before it copies, and stops when the input
 * ends or the room is full.
 */
#include "fs/common/lzf.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>

namespace vexa::fs {
namespace {

constexpr size_t kMaxLiterals = 32;
constexpr size_t kMaxDistance = 8192;
constexpr size_t kMinMatch = 3;
// The extra length byte reaches 255 and counts from 9, which makes 264.
constexpr size_t kMaxMatch = 264;

template <typename T>
T Load(const uint8_t* p) {
  T value;
  memcpy(&value, p, sizeof(T));
  return value;
}

size_t CommonLength(const uint8_t* a, const uint8_t* b, size_t max) {
  size_t n = 0;
  for (; n + 8 <= max; n += 8) {
    if (const uint64_t diff = Load<uint64_t>(a + n) ^ Load<uint64_t>(b + n)) {
      // On a little-endian machine the lowest differing bit lies in the first differing byte: bit
      // 17 means 17 / 8 = 2 more equal bytes.
      return n + std::countr_zero(diff) / 8;
    }
  }
  while (n < max && a[n] == b[n]) ++n;
  return n;
}

// What `count` literals take.
size_t LiteralSize(size_t count) { return count + (count + kMaxLiterals - 1) / kMaxLiterals; }

uint8_t* PutLiterals(uint8_t* out, const uint8_t* from, size_t count) {
  while (count) {
    const size_t n = std::min(count, kMaxLiterals);
    *out++ = static_cast<uint8_t>(n - 1);
    memcpy(out, from, n);
    out += n;
    from += n;
    count -= n;
  }
  return out;
}

// Copies what was produced `distance` bytes ago, which may be less than `len`: each round doubles
// what repeats.
void Repeat(uint8_t* out, size_t distance, size_t len) {
  const uint8_t* from = out - distance;
  // `out` stays `distance` ahead of `from`, so source and target of a memcpy don't overlap.
  // Distance 3 and length 10 copy 3, 6 and 1 bytes.
  while (len > distance) {
    memcpy(out, from, distance);
    out += distance;
    len -= distance;
    distance *= 2;
  }
  memcpy(out, from, len);
}

}  // namespace

int LZF::Compress(const uint8_t* in, size_t len, uint8_t* out, size_t room, void* table) {
  // Where three bytes with this hash were seen last. 0 also stands for never: what is found there
  // is compared anyway.
  uint16_t* seen = static_cast<uint16_t*>(table);
  memset(seen, 0, kTableSize);
  const auto slot = [&](size_t pos) -> uint16_t& {
    const uint32_t h = __builtin_bswap32(Load<uint32_t>(in + pos)) >> 8;
    return seen[((h >> 11) - h) & 8191];
  };

  uint8_t* const start = out;
  size_t literals = 0;  // begin here and wait to be written
  size_t pos = 0;
  // At least five bytes are left inside the loop: enough to load four, and the shortest match
  // still leaves two literals.
  while (pos + 4 < len) {
    uint16_t& last = slot(pos);
    const size_t ref = last;
    last = static_cast<uint16_t>(pos);
    // `ref >= pos` also turns away position 0, where the cleared table points at the position
    // itself.
    if (ref >= pos || pos - ref > kMaxDistance ||
        (Load<uint32_t>(in + ref) ^ Load<uint32_t>(in + pos)) & 0xffffff) {
      ++pos;
      if (pos - literals > room) return 0;
      continue;
    }
    // The last two bytes of a block are always literals.
    const size_t max = std::min(len - pos - 2, kMaxMatch) - kMinMatch;
    const size_t match = kMinMatch + CommonLength(in + ref + kMinMatch, in + pos + kMinMatch, max);
    const size_t need = LiteralSize(pos - literals) + (match > 8 ? 3 : 2);
    if (need > room) return 0;
    room -= need;
    out = PutLiterals(out, in + literals, pos - literals);
    const size_t distance = pos - ref - 1;
    // Length 20 at distance 300 becomes 225, 11, 43: 20 is 9 + 11, and 299 is 256 + 43. Lengths up
    // to 8 fit into the top three bits.
    if (match > 8) {
      *out++ = static_cast<uint8_t>(7 << 5 | distance >> 8);
      *out++ = static_cast<uint8_t>(match - 9);
    } else {
      *out++ = static_cast<uint8_t>((match - 2) << 5 | distance >> 8);
    }
    *out++ = static_cast<uint8_t>(distance);
    pos += match;
    literals = pos;
    if (pos + 4 < len) slot(pos - 1) = static_cast<uint16_t>(pos - 1);
  }
  if (LiteralSize(len - literals) > room) return 0;
  out = PutLiterals(out, in + literals, len - literals);
  return static_cast<int>(out - start);
}

int LZF::Decompress(const uint8_t* in, size_t len, uint8_t* out, size_t room) {
  const uint8_t* const inEnd = in + len;
  uint8_t* const start = out;
  uint8_t* const outEnd = out + room;
  while (in < inEnd && out < outEnd) {
    const uint8_t c = *in++;
    const size_t left = outEnd - out;
    if (c < 32) {
      const size_t n = c + size_t{1};
      if (n > static_cast<size_t>(inEnd - in)) return -E2BIG;
      // What this copies beyond n is overwritten by the next item or lies after the returned
      // length.
      if (left >= kMaxLiterals && inEnd - in >= static_cast<ptrdiff_t>(kMaxLiterals)) {
        memcpy(out, in, kMaxLiterals);  // a fixed length is faster
      } else {
        memcpy(out, in, std::min(n, left));
      }
      in += n;
      out += std::min(n, left);
      continue;
    }
    size_t n = (c >> 5) + size_t{2};
    if (inEnd - in < (n == 9 ? 2 : 1)) return -E2BIG;
    if (n == 9) n += *in++;
    const size_t distance = (c & 31) * size_t{256} + *in++ + 1;
    if (distance > static_cast<size_t>(out - start)) return -E2BIG;
    // Two copies of 8 bytes may run past n but not past the room. A distance of 8 or more keeps
    // each from overlapping itself; the second may read what the first wrote.
    if (n <= 16 && distance >= 8 && left >= 16) {
      memcpy(out, out - distance, 8);
      memcpy(out + 8, out + 8 - distance, 8);
    } else {
      Repeat(out, distance, std::min(n, left));
    }
    out += std::min(n, left);
  }
  return static_cast<int>(out - start);
}

}  // namespace vexa::fs
