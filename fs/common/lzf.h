#pragma once

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

// The system's own codec, quick and simple. A block is a sequence of items without header or end
// mark, each introduced by a byte c:
//
//   c < 32           c + 1 literal bytes follow
//   c >> 5 = 1..6    copy (c >> 5) + 2 bytes of what was produced, from a distance back
//   c >> 5 = 7       copy as many as the next byte says, + 9
//
// The distance is (c & 31) * 256 + the byte that follows + 1. A copy may overlap what it makes.
class LZF {
 public:
  static constexpr size_t kTableSize = 8192 * sizeof(uint16_t);

  // Compresses at most 65,535 bytes. The length, or 0 when the result would be longer than
  // `room`. `table` has kTableSize bytes, aligned to 2.
  static int Compress(const uint8_t* in, size_t len, uint8_t* out, size_t room, void* table);
  // Returns how many bytes were produced, at most `room`, or -7 for a damaged block.
  static int Decompress(const uint8_t* in, size_t len, uint8_t* out, size_t room);
};

}  // namespace vexa::fs
