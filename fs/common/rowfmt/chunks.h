// The compressed form of a document's body: chunks of up to 8192 bytes, each compressed on its own
// or kept plain, behind a descriptor:
//
//   'Z', compression type << 4 | chunk size / 8192
//   uint16_t number of chunks, uint16_t plain length of the last one
//   uint16_t stored length of each chunk
//
// All chunks but the last have the chunk size. A chunk whose stored and plain lengths are equal
// isn't compressed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/rowfmt/bytes.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;

class RowColCompressionDesc {
 public:
  static constexpr uint32_t kChunkSize = 8192;  // what is written here

  // Reads a descriptor, which stays in the reader's buffer, and checks that all its chunks follow.
  uint32_t Deserialize(ByteReader* r);

  uint32_t compressionType() const { return compressionType_; }
  uint32_t nChunks() const { return nChunks_; }
  uint32_t compressedSize(uint32_t chunk) const;
  uint32_t uncompressedSize(uint32_t chunk) const {
    return chunk + 1 == nChunks_ ? lastChunkSize_ : chunkSize_;
  }
  uint32_t TotalUncompressedSize() const {
    return nChunks_ ? (nChunks_ - 1) * chunkSize_ + lastChunkSize_ : 0;
  }

  // The size of the descriptor for that many bytes.
  static size_t ComputeSerializedSize(size_t inputLen) {
    return 6 + 2 * ((inputLen + kChunkSize - 1) / kChunkSize);
  }

 private:
  uint32_t CheckChunks(uint32_t bytesLeft) const;

  uint32_t compressionType_ = 0;
  uint32_t chunkSize_ = kChunkSize;
  uint32_t nChunks_ = 0;
  uint32_t lastChunkSize_ = 0;
  const uint8_t* sizes_ = nullptr;
};

class RowColCompressor {
 public:
  static constexpr size_t kMaxInput = size_t{256} << 20;

  // `out` needs this much room.
  static size_t MaxCompressedSize(size_t inputLen) {
    return RowColCompressionDesc::ComputeSerializedSize(inputLen) + inputLen;
  }
  // Returns the length of descriptor and chunks.
  static size_t Compress(const StringRef& input, uint32_t type, uint8_t* out);

  // The reader is right after the descriptor. `out` has room for TotalUncompressedSize. Returns the
  // codec's error for a damaged chunk.
  static uint32_t Decompress(const RowColCompressionDesc& desc, ByteReader* r, uint8_t* out);
  // Reads descriptor and chunks. The decompressed bytes are put into the arena.
  static uint32_t Decompress(ByteReader* r, Arena* arena, ByteReader* out);
};

}  // namespace vexa::fs
