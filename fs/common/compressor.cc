/*
 * Connects codecs that work on one contiguous piece with callers whose buffers may be scattered.
 * Both directions work in the caller's memory when its first buffer is enough, and otherwise go
 * through ioBuf of the scratch memory; the codecs' tables lie apart from it in codec. Compress
 * caps the output so that a poor result fails, then spreads the block over the buffers. Decompress
 * gathers first, then checks the length before it picks the codec.
 */
#include "fs/common/compressor.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "fs/common/lz4compressor.h"
#include "fs/common/lzf.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"
#include "fs/common/zlibcompressor.h"

namespace vexa::fs {

const char* CompressionName(uint8_t type) {
  static const char* const names[] = {"default", "lzf", "lz4", "zlib"};
  return type <= CompressionType::MaxVal ? names[type] : "unknown";
}

// The memory goes away with its thread, so the pointer must not be kept longer than that.
CompressorScratchMem* CreateCompressScratchMem() {
  thread_local std::unique_ptr<CompressorScratchMem> mine;
  if (!mine) mine = std::make_unique<CompressorScratchMem>();
  return mine.get();
}

int Compressor::Compress(uint32_t type, const uint8_t* in, uint32_t inLen, const iovec* out,
                         int nOut, uint16_t* retLen, uint32_t* crc, CompressorScratchMem* scratch) {
  if (type > CompressionType::MaxVal) return -EINVAL;
  if (inLen > CompressChunkSize) return -E2BIG;
  if (!scratch) scratch = CreateCompressScratchMem();

  // The codecs write one piece: the caller's buffer, or ours when the caller's are in pieces.
  size_t room = 0;
  for (int i = 0; i < nOut; ++i) room += out[i].iov_len;
  // This cap makes a block that compresses badly fail: 8192 bytes may become 7168 at most. Below 8
  // bytes the division gives 0, and the cap is inLen itself.
  room = std::min<size_t>(room, inLen - inLen / 8);
  const bool direct = nOut > 0 && out[0].iov_len >= room;
  uint8_t* block = direct ? static_cast<uint8_t*>(out[0].iov_base) : scratch->ioBuf;

  int len = 0;
  switch (type) {
    case CompressionType::OLD_LZF:
    case CompressionType::LZF:
      len = LZF::Compress(in, inLen, block, room, scratch->codec);
      break;
    case CompressionType::LZ4:
      len = LZ4Compressor::Compress(in, inLen, block, room, scratch->codec);
      break;
    case CompressionType::ZLIB:
      len = ZLIBCompressor::Compress(in, inLen, block, room, scratch->codec);
      break;
  }
  if (len <= 0) return len ? len : -E2BIG;

  if (!direct) {
    const uint8_t* from = block;
    // The buffers can't run out, as room is at most their sum. Empty ones are passed over without
    // a memcpy, so their address may be null.
    for (size_t left = len; left; ++out) {
      const size_t n = std::min(left, out->iov_len);
      if (n) memcpy(out->iov_base, from, n);
      from += n;
      left -= n;
    }
  }
  if (retLen) *retLen = static_cast<uint16_t>(len);
  // Taken from the contiguous block, so the way the caller divides its buffers has no influence on
  // it.
  if (crc) *crc = XorCrc32::Compute(block, len);
  return 0;
}

int Compressor::Decompress(uint32_t type, const iovec* in, int nIn, uint8_t* out, int outLen,
                           CompressorScratchMem* scratch) {
  if (type > CompressionType::MaxVal || outLen < 0) return -EINVAL;
  if (!scratch) scratch = CreateCompressScratchMem();

  const uint8_t* block = nIn > 0 ? static_cast<const uint8_t*>(in[0].iov_base) : nullptr;
  size_t len = nIn > 0 ? in[0].iov_len : 0;
  // No compressed block is longer than this: a first buffer as long holds all of it, and the others
  // are ignored. But an LZF block ends only where the buffers end.
  constexpr size_t kLongest = CompressChunkSize - CompressChunkSize / 8;
  const bool lzf = type <= CompressionType::LZF;
  // An LZ4 block with 4096 bytes in the first of two buffers is gathered; with 7168 there, it is
  // read in place.
  if (nIn > 1 && (lzf || len < kLongest)) {
    len = 0;
    for (int i = 0; i < nIn; ++i) {
      const size_t n = std::min(in[i].iov_len, sizeof(scratch->ioBuf) - len);
      if (n) memcpy(scratch->ioBuf + len, in[i].iov_base, n);
      len += n;
    }
    block = scratch->ioBuf;
  }
  // Gathering stops at 8192 bytes, so an LZF block of that length may have been cut off and is
  // refused.
  if (len == 0 || (lzf && len >= CompressChunkSize)) return -E2BIG;

  int produced = 0;
  switch (type) {
    case CompressionType::OLD_LZF:
    case CompressionType::LZF:
      produced = LZF::Decompress(block, len, out, outLen);
      break;
    case CompressionType::LZ4:
      produced = LZ4Compressor::Decompress(block, len, out, outLen);
      break;
    case CompressionType::ZLIB:
      produced = ZLIBCompressor::Decompress(block, len, out, outLen, scratch->codec);
      break;
  }
  if (produced < 0) return produced;
  if (produced < outLen) {
    TRACE(FSCommon, ERROR, "a %s block holds %d bytes instead of %d", CompressionName(type),
          produced, outLen);
    return -EBADE;
  }
  return outLen;
}

}  // namespace vexa::fs
