#pragma once

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

// Blocks in LZ4's block format, without a frame.
class LZ4Compressor {
 public:
  // The length, or 0 when the result would be longer than `room`. `state` has the codec's share
  // of a CompressorScratchMem.
  static int Compress(const uint8_t* in, size_t len, uint8_t* out, size_t room, void* state);
  // Returns how many bytes were produced, at most `room`, or -52 for a damaged block. Bytes may
  // follow a block that fills the room.
  static int Decompress(const uint8_t* in, size_t len, uint8_t* out, size_t room);
};

}  // namespace vexa::fs
