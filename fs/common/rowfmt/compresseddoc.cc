/*
 * Replaces the body of a serialized document by its compressed form, and back. The header is
 * parsed only to find where the body begins and whether it is marked as compressed; its bytes are
 * copied, and just the mark in the first byte changes. A caller that unpacks can ask
 * ComputeSizePostUncompression for the length first and then pass a buffer of that size.
 */
#include "fs/common/rowfmt/compresseddoc.h"

#include <cstring>

#include "fs/common/arena.h"
#include "fs/common/compressor.h"
#include "fs/common/rowfmt/chunks.h"
#include "fs/common/rowfmt/elementtimes.h"

namespace vexa::fs {
namespace {

constexpr size_t kMinLength = 32;  // of documents worth compressing

// Leaves the reader at the body.
uint32_t ReadHeader(ByteReader* r, bool* compressed) {
  RootTimeDescriptor header;
  if (const uint32_t err = header.ParseFromRowCol(r)) return err;
  *compressed = header.hasCompression_;
  // Parsed only to move the reader past it; its values are dropped.
  return TimeDescriptor().ParseFromRowCol(header.timeStamp_, r);
}

}  // namespace

StringRef CompressSerializedDoc(const StringRef& doc, uint32_t compressionType, Arena* arena) {
  if (compressionType > CompressionType::MaxVal || doc.size() < kMinLength ||
      doc.size() > RowColCompressor::kMaxInput) {
    return doc;
  }
  ByteReader r(doc.data(), static_cast<uint32_t>(doc.size()));
  bool compressed;
  if (ReadHeader(&r, &compressed) || compressed) return doc;

  const StringRef body(doc.data() + r.CurrentOffset(), r.BytesLeft());
  // Enough for the worst case, in which each chunk stays plain behind the descriptor.
  char* const out =
      arena->Allocate(r.CurrentOffset() + RowColCompressor::MaxCompressedSize(body.size()));
  memcpy(out, doc.data(), r.CurrentOffset());
  out[0] |= RootTimeDescriptor::kCompressionBit;
  uint8_t* const outBody = reinterpret_cast<uint8_t*>(out) + r.CurrentOffset();
  return {out, r.CurrentOffset() + RowColCompressor::Compress(body, compressionType, outBody)};
}

uint32_t ComputeSizePostUncompression(const StringRef& doc, bool* compressed, size_t* size) {
  ByteReader r(doc.data(), static_cast<uint32_t>(doc.size()));
  if (const uint32_t err = ReadHeader(&r, compressed)) return err;
  *size = doc.size();
  if (!*compressed) return 0;
  *size = r.CurrentOffset();
  // The header's length had to be taken before this, as Deserialize moves the reader.
  RowColCompressionDesc desc;
  if (const uint32_t err = desc.Deserialize(&r)) return err;
  *size += desc.TotalUncompressedSize();
  return 0;
}

uint32_t DecompressSerializedDoc(const StringRef& doc, uint8_t* out, size_t outSize, size_t* used) {
  ByteReader r(doc.data(), static_cast<uint32_t>(doc.size()));
  bool compressed;
  if (ReadHeader(&r, &compressed) || !compressed) {
    if (doc.size() > outSize) return kMalformed;
    if (!doc.empty()) memcpy(out, doc.data(), doc.size());
    *used = doc.size();
    return 0;
  }
  const uint32_t headerLen = r.CurrentOffset();
  RowColCompressionDesc desc;
  if (const uint32_t err = desc.Deserialize(&r)) return err;
  const size_t size = size_t{headerLen} + desc.TotalUncompressedSize();
  // Checked before the first write, so a buffer that is too small stays untouched.
  if (size > outSize) {
    printf("output buffer insufficient for decompression, expected %zu found %zu\n", size, outSize);
    return kMalformed;
  }
  memcpy(out, doc.data(), headerLen);
  // With the mark left in place, the plain result would still be read as compressed.
  out[0] &= static_cast<uint8_t>(~RootTimeDescriptor::kCompressionBit);
  *used = size;
  // *used is already set when a damaged chunk makes this fail.
  return RowColCompressor::Decompress(desc, &r, out + headerLen);
}

}  // namespace vexa::fs
