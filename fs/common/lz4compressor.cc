/*
 * Compresses and expands single blocks with the LZ4 library, in memory that the caller supplies.
 */
#include "fs/common/lz4compressor.h"

#include <lz4.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "fs/common/compressor.h"

namespace vexa::fs {

// LZ4 keeps its stream state in the caller's `codec` area without checking the size, so a larger
// type has to fail here.
static_assert(sizeof(LZ4_stream_t) <= sizeof(CompressorScratchMem::codec));

int LZ4Compressor::Compress(const uint8_t* in, size_t len, uint8_t* out, size_t room, void* state) {
  return LZ4_compress_fast_extState(state, reinterpret_cast<const char*>(in),
                                    reinterpret_cast<char*>(out), static_cast<int>(len),
                                    static_cast<int>(room), 1);
}

int LZ4Compressor::Decompress(const uint8_t* in, size_t len, uint8_t* out, size_t room) {
  // `len` is only an upper limit for the block, and LZ4 takes an int.
  const int inLen = static_cast<int>(std::min<size_t>(len, INT_MAX));
  const int produced =
      LZ4_decompress_safe_partial(reinterpret_cast<const char*>(in), reinterpret_cast<char*>(out),
                                  inLen, static_cast<int>(room), static_cast<int>(room));
  return produced < 0 ? -EBADE : produced;
}

}  // namespace vexa::fs
