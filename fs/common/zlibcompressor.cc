/*
 * Compresses and decompresses single blocks with zlib, without zlib's allocations touching the
 * heap as long as the caller's scratch memory suffices. Both directions lay a ZlibMemory over that
 * scratch, pass it to zlib through NewStream, run the codec once with Z_FINISH and end the stream
 * before they translate zlib's code. Nothing in the scratch outlives a call, but two calls must
 * not use the same scratch at once.
 */
#include "fs/common/zlibcompressor.h"

#include <zlib.h>

#include <cstdlib>

#include "fs/common/compressor.h"

namespace vexa::fs {
namespace {

// zlib's allocator: memory is handed out only once, and all of it is free again at the end of the
// block. Other builds of zlib may need more than there is; the rest comes from the heap.
struct ZlibMemory {
  char* next;
  char* end;
};

void* Take(void* opaque, unsigned items, unsigned size) {
  ZlibMemory* memory = static_cast<ZlibMemory*>(opaque);
  // Rounding up to 16 keeps every piece as aligned as the first: 100 items of 3 bytes take 304
  // bytes, not 300.
  const size_t bytes = (size_t{items} * size + 15) & ~size_t{15};
  if (bytes > static_cast<size_t>(memory->end - memory->next)) return malloc(bytes);
  void* p = memory->next;
  memory->next += bytes;
  return p;
}

void GiveBack(void* opaque, void* p) {
  const ZlibMemory* memory = static_cast<ZlibMemory*>(opaque);
  // `next` has moved on by now, so the start of the scratch is reckoned back from `end`. Pointers
  // outside it came from malloc.
  const bool ours = p >= memory->end - sizeof(CompressorScratchMem::codec) && p < memory->end;
  if (!ours) free(p);
}

z_stream NewStream(ZlibMemory* memory, const uint8_t* in, size_t len, uint8_t* out, size_t room) {
  z_stream s = {};
  s.zalloc = Take;
  s.zfree = GiveBack;
  s.opaque = memory;
  s.next_in = const_cast<Bytef*>(in);
  s.avail_in = static_cast<uInt>(len);
  s.next_out = out;
  s.avail_out = static_cast<uInt>(room);
  return s;
}

ZlibMemory Memory(void* state) {
  char* begin = static_cast<char*>(state);
  return {begin, begin + sizeof(CompressorScratchMem::codec)};
}

}  // namespace

int ZLIBCompressor::Compress(const uint8_t* in, size_t len, uint8_t* out, size_t room,
                             void* state) {
  ZlibMemory memory = Memory(state);
  z_stream s = NewStream(&memory, in, len, out, room);
  constexpr int kLevel = 6, kWindowBits = 13, kMemLevel = 6;
  int rc = deflateInit2(&s, kLevel, Z_DEFLATED, kWindowBits, kMemLevel, Z_DEFAULT_STRATEGY);
  if (rc != Z_OK) return rc;
  rc = deflate(&s, Z_FINISH);
  const int produced = static_cast<int>(s.total_out);
  deflateEnd(&s);
  if (rc == Z_STREAM_END) return produced;
  return rc == Z_OK || rc == Z_BUF_ERROR ? 0 : rc;
}

int ZLIBCompressor::Decompress(const uint8_t* in, size_t len, uint8_t* out, size_t room,
                               void* state) {
  ZlibMemory memory = Memory(state);
  z_stream s = NewStream(&memory, in, len, out, room);
  int rc = inflateInit(&s);
  if (rc != Z_OK) return rc;
  rc = inflate(&s, Z_FINISH);
  const int produced = static_cast<int>(s.total_out);
  const bool inputLeft = s.avail_in > 0, full = s.avail_out == 0;
  inflateEnd(&s);
  if (rc == Z_STREAM_END) return produced;
  if (rc == Z_BUF_ERROR && inputLeft && full) return produced;  // the block holds more
  // Z_NEED_DICT is positive and Z_OK is 0, so either would pass for a length. Input that is cut
  // short ends here too.
  if (rc == Z_NEED_DICT || rc == Z_BUF_ERROR || rc == Z_OK) return Z_DATA_ERROR;
  return rc;
}

}  // namespace vexa::fs
