#pragma once

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

// Blocks in the zlib format, with header and Adler-32. `state` is the codec's share of a
// CompressorScratchMem; zlib takes its memory from there.
class ZLIBCompressor {
 public:
  // The length, 0 when the result would be longer than `room`, or a negative code of zlib's.
  static int Compress(const uint8_t* in, size_t len, uint8_t* out, size_t room, void* state);
  // Returns how many bytes were produced, at most `room`, or a negative code of zlib's.
  static int Decompress(const uint8_t* in, size_t len, uint8_t* out, size_t room, void* state);
};

}  // namespace vexa::fs
