/*
 * Handles the writes for which ByteWriter's inline code has no room, and fills plain buffers
 * through a callback. A writer with a callback hands over its pending bytes first, so the order is
 * kept; one without ends the process.
 */
#include "fs/common/rowfmt/bytes.h"

#include <cstdio>
#include <cstdlib>

namespace vexa::fs {
namespace {

[[noreturn, gnu::cold]] void BeyondEnd(size_t size) {
  fprintf(stderr, "Row format: more was written than the computed size, %zu\n", size);
  abort();
}

}  // namespace

void WriterContextPrinter(void* writerContext, const uint8_t* bytes, size_t len) {
  WriterContext* const c = static_cast<WriterContext*>(writerContext);
  if (len > c->len - c->i) BeyondEnd(c->len);
  if (len) memcpy(c->buf + c->i, bytes, len);
  c->i += static_cast<uint32_t>(len);
}

void ByteWriter::WriteBeyond(const void* bytes, size_t n) {
  if (!printerCB_) BeyondEnd(static_cast<size_t>(end_ - begin_));
  Flush();
  if (n <= Room()) return WriteBytes(bytes, n);
  // Only a write longer than the empty piece comes here: 1500 bytes go straight to the callback,
  // 100 are buffered.
  printerCB_(arg_, static_cast<const uint8_t*>(bytes), n);
  handedOut_ += n;
}

void ByteWriter::Flush() {
  if (!printerCB_ || pos_ == begin_) return;
  const size_t n = static_cast<size_t>(pos_ - begin_);
  printerCB_(arg_, begin_, n);
  handedOut_ += n;
  pos_ = begin_;
}

}  // namespace vexa::fs
