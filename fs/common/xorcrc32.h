// The checksum of data blocks: the exclusive-or of their little-endian 32-bit words. Blocks often
// lie in several buffers: the checksums of the pieces, each taken with its position in the block,
// combine by exclusive-or into that of the whole.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

class XorCrc32 {
 public:
  // The checksum of `len` bytes at `data`; the first one is byte `pos` of its block.
  static uint32_t Compute(const void* data, size_t len, size_t pos = 0);

  // The checksum of `len` bytes at buf + off, where `buf` is the (possibly imagined) start of the
  // block.
  static uint32_t ComputeUnalign(const uint8_t* buf, int off, int len) {
    return len > 0 ? Compute(buf + off, static_cast<size_t>(len), static_cast<size_t>(off)) : 0;
  }

  // Whether the block that these buffers hold has this checksum.
  static bool VerifyCRC(const iovec* iov, int count, uint32_t expected);
};

}  // namespace vexa::fs
