/*
 * Packs a body into separately compressed chunks and unpacks it. Compress fills the descriptor and
 * the chunks behind it in step, each at its own position in the same buffer. For reading,
 * Deserialize has to come first: it checks the stored lengths against the bytes that follow, and
 * Decompress then takes the chunks from the same reader, relying on those checks. The descriptor
 * only points to its list of lengths, so the reader's buffer has to outlive it.
 */
#include "fs/common/rowfmt/chunks.h"

#include <algorithm>
#include <cstdio>

#include "fs/common/arena.h"
#include "fs/common/compressor.h"

namespace vexa::fs {
namespace {

constexpr uint8_t kMagic = 'Z';
constexpr uint32_t kUnit = 8192;  // of chunk sizes
// Also the mask for the flags' low three bits: 0x21 means type 2 and chunks of 8192 bytes.
constexpr uint32_t kMaxUnits = 7;

}  // namespace

uint32_t RowColCompressionDesc::compressedSize(uint32_t chunk) const {
  uint16_t size;
  // The lengths may lie at an odd address, so they are copied instead of read through a uint16_t
  // pointer.
  memcpy(&size, sizes_ + sizeof size * chunk, sizeof size);
  return size;
}

uint32_t RowColCompressionDesc::Deserialize(ByteReader* r) {
  uint8_t magic = 0, flags = 0;
  r->ReadUint(&magic);
  if (magic != kMagic) {
    printf("invalid magic in compression desc, expected %x found %x\n", kMagic, magic);
    return kMalformed;
  }
  // A read error needs no check of its own: without a byte, flags stays 0, and the chunk size of 0
  // is refused below.
  r->ReadUint(&flags);
  compressionType_ = flags >> 4;
  chunkSize_ = (flags & kMaxUnits) * kUnit;
  if (compressionType_ > CompressionType::MaxVal) {
    printf("invalid compressionType %u from flags %u\n", compressionType_, flags);
    return kMalformed;
  }
  if (chunkSize_ == 0) {
    printf("invalid chunkSize %u from flags %u\n", chunkSize_, flags);
    return kMalformed;
  }
  if (r->ReadUint(&nChunks_, sizeof(uint16_t))) {
    printf("input buf insufficient for nchunks\n");
    return kMalformed;
  }
  if (r->ReadUint(&lastChunkSize_, sizeof(uint16_t))) {
    printf("input buf insufficient for uncompressedSz of last chunk\n");
    return kMalformed;
  }
  if (lastChunkSize_ > chunkSize_) {
    printf("uncompressedSz %u of last chunk is > chunkSize %u\n", lastChunkSize_, chunkSize_);
    return kMalformed;
  }
  sizes_ = r->ReadGetDataPtrForSize(nChunks_ * static_cast<uint32_t>(sizeof(uint16_t)));
  if (!sizes_) {
    printf("input buf insufficient for compressedSz for chunk %u\n",
           r->BytesLeft() / static_cast<uint32_t>(sizeof(uint16_t)));
    return kMalformed;
  }
  // The sum can't wrap before this test: 65535 chunks of 57344 bytes are below 2^32. The limit
  // also bounds what the arena has to provide for a damaged descriptor.
  if (TotalUncompressedSize() > RowColCompressor::kMaxInput) {
    printf("compressed body is said to have %u bytes\n", TotalUncompressedSize());
    return kMalformed;
  }
  return CheckChunks(r->BytesLeft());
}

uint32_t RowColCompressionDesc::CheckChunks(uint32_t bytesLeft) const {
  for (uint32_t i = 0; i < nChunks_; ++i) {
    const uint32_t clen = compressedSize(i), ulen = uncompressedSize(i);
    if (clen > ulen) {
      printf("compressedSz %u of chunk at index %u is > %s %u\n", clen, i,
             i + 1 == nChunks_ ? "uncompressedSz" : "chunkSize", ulen);
      return kMalformed;
    }
    // bytesLeft shrinks with each chunk, so Decompress can later take all of them without running
    // out.
    if (clen > bytesLeft) {
      printf("input buffer incomplete for decompression of chunk %u expected %d found %d\n", i,
             clen, bytesLeft);
      return kMalformed;
    }
    bytesLeft -= clen;
  }
  return 0;
}

size_t RowColCompressor::Compress(const StringRef& input, uint32_t type, uint8_t* out) {
  constexpr uint32_t kChunk = RowColCompressionDesc::kChunkSize;
  const uint8_t* in = reinterpret_cast<const uint8_t*>(input.data());
  size_t left = input.size();
  const size_t nChunks = (left + kChunk - 1) / kChunk;
  ByteWriter desc(out, RowColCompressionDesc::ComputeSerializedSize(left));
  desc.WriteByte(kMagic);
  desc.WriteByte(static_cast<uint8_t>(type << 4 | kChunk / kUnit));
  desc.WriteUint(nChunks, sizeof(uint16_t));
  // A full last chunk has to count as 8192, not 0, hence the shift by one: 16384 bytes give 8192,
  // 20000 give 3616.
  desc.WriteUint(left ? (left - 1) % kChunk + 1 : 0, sizeof(uint16_t));

  uint8_t* pos = out + RowColCompressionDesc::ComputeSerializedSize(left);
  uint8_t padded[kChunk];
  while (left) {
    const uint32_t len = static_cast<uint32_t>(std::min<size_t>(left, kChunk));
    const uint8_t* chunk = in;
    if (len < kChunk) {  // readers of LZ4 expect that every chunk unpacks to its full size
      std::fill(std::copy_n(in, len, padded), padded + kChunk, 0);
      chunk = padded;
    }
    // A chunk that doesn't become shorter doesn't fit, and stays uncompressed.
    const iovec room{pos, len - 1};
    uint16_t stored = 0;
    // The room is one byte less than len, so whatever fits is shorter than the plain chunk, and
    // equal lengths can stand for "not compressed". Padding is compressed along with a short chunk
    // but is never stored plain: the fallback copies just len bytes of the input.
    if (Compressor::Compress(type, chunk, kChunk, &room, 1, &stored, nullptr) != 0) {
      std::copy_n(in, len, pos);
      stored = static_cast<uint16_t>(len);
    }
    desc.WriteUint(stored, sizeof stored);
    pos += stored;
    in += len;
    left -= len;
  }
  return static_cast<size_t>(pos - out);
}

uint32_t RowColCompressor::Decompress(const RowColCompressionDesc& desc, ByteReader* r,
                                      uint8_t* out) {
  for (uint32_t i = 0; i < desc.nChunks(); ++i) {
    const uint32_t clen = desc.compressedSize(i), ulen = desc.uncompressedSize(i);
    // Not null after Deserialize's checks. The cast is needed because iovec has no const pointer.
    uint8_t* const stored = const_cast<uint8_t*>(r->ReadGetDataPtrForSize(clen));
    if (clen == ulen) {
      std::copy_n(stored, clen, out);
    } else {
      const iovec in{stored, clen};
      const int result =
          Compressor::Decompress(desc.compressionType(), &in, 1, out, static_cast<int>(ulen));
      if (result < 0) {
        printf("decompress failed %d for chunk %d clen %d ulen %d\n", result, i, clen, ulen);
        return static_cast<uint32_t>(-result);
      }
    }
    out += ulen;
  }
  return 0;
}

uint32_t RowColCompressor::Decompress(ByteReader* r, Arena* arena, ByteReader* out) {
  RowColCompressionDesc desc;
  if (const uint32_t err = desc.Deserialize(r)) return err;
  uint8_t* const plain = reinterpret_cast<uint8_t*>(arena->Allocate(desc.TotalUncompressedSize()));
  if (const uint32_t err = Decompress(desc, r, plain)) return err;
  out->Init(plain, desc.TotalUncompressedSize(), false);
  return 0;
}

}  // namespace vexa::fs
