// Compression of data blocks of up to 8192 bytes. A block is worth storing compressed only when
// that saves at least an eighth of it; otherwise Compress refuses and the caller keeps it plain.
//
// Results are 0, lengths, or negative errors as other nodes know them: -7 (E2BIG) when a block
// doesn't compress enough or a stream is damaged, -52 (EBADE) when fewer bytes than wanted come
// out, -22 (EINVAL) for an unknown type, and zlib's own codes.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

// As stored with files and sent in messages.
struct CompressionType {
  enum : uint8_t {
    OLD_LZF = 0,  // the same codec as LZF
    LZF = 1,
    LZ4 = 2,
    ZLIB = 3,
    MaxVal = ZLIB,
    OFF = 31,
    DefaultCompressionType = LZF,
  };

  // These two treat OLD_LZF as LZF.
  static bool Equal(uint8_t a, uint8_t b) { return Order(a) == Order(b); }
  static bool LessThanEqual(uint8_t a, uint8_t b) { return Order(a) <= Order(b); }
  static bool GreaterThanEqual(uint8_t a, uint8_t b) { return Order(a) >= Order(b); }
  static bool GreaterThan(uint8_t a, uint8_t b) { return Order(a) > Order(b); }

 private:
  static uint8_t Order(uint8_t type) { return type == OLD_LZF ? uint8_t{LZF} : type; }
};

// "default", "lzf", "lz4", "zlib"; "unknown" for all others.
const char* CompressionName(uint8_t type);

// Working memory of the codecs: nothing else is allocated for a block. One thread at a time.
struct CompressorScratchMem {
  CompressorScratchMem() {}  // leaves the memory as it is

  static constexpr size_t kBlock = 8192;
  alignas(16) char codec[80 << 10];  // tables and states, laid out by each codec
  uint8_t ioBuf[kBlock];             // a compressed block that the caller has in pieces
};

// The calling thread's own memory, made on first use.
CompressorScratchMem* CreateCompressScratchMem();

class Compressor {
 public:
  static constexpr size_t CompressChunkSize = CompressorScratchMem::kBlock;

  // Compresses into the buffers of `out`, filled one after the other. The compressed length and
  // its XorCrc32 are stored where wanted, and only on success, which is 0. Without `scratch` the
  // thread's own is used.
  static int Compress(uint32_t type, const uint8_t* in, uint32_t inLen, const iovec* out, int nOut,
                      uint16_t* retLen, uint32_t* crc, CompressorScratchMem* scratch = nullptr);

  // Decompresses the block in the buffers of `in` and returns `outLen`. A block may hold more
  // than that: the rest is dropped, and nothing is written beyond `outLen`. After a failure the
  // output holds whatever could be read. LZF blocks have to end where `in` ends.
  static int Decompress(uint32_t type, const iovec* in, int nIn, uint8_t* out, int outLen,
                        CompressorScratchMem* scratch = nullptr);
};

}  // namespace vexa::fs
