// The integers in spill files and their blocks, and the pages in which these are built.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Reusable pages for much short-lived data, because getting fresh memory takes longer than filling
// it. Pages are allocated many at a time and freed all together. Any thread may use it.
class PageStock {
 public:
  PageStock() = default;
  ~PageStock();
  PageStock(const PageStock&) = delete;
  PageStock& operator=(const PageStock&) = delete;

  static constexpr size_t kPageSize = 8192;

  char* Take() VEXA_EXCLUDES(mtx_);
  void Give(std::span<const iovec> pages) VEXA_EXCLUDES(mtx_);

 private:
  Mutex mtx_;  // innermost
  std::vector<char*> free_ VEXA_GUARDED_BY(mtx_);
  std::vector<void*> slabs_ VEXA_GUARDED_BY(mtx_);  // each has many pages
};

// A growing row of bytes, in pages that never move, so that it can be written to a file without
// copying it into one buffer. For one thread at a time.
class FixedIOVWriter {
 public:
  explicit FixedIOVWriter(size_t pageSize) : allocSz_(pageSize) {}
  // The stock has to last as long, or is null: then pages of its size come from the heap.
  explicit FixedIOVWriter(PageStock* stock) : allocSz_(PageStock::kPageSize), stock_(stock) {}
  ~FixedIOVWriter() { ReleaseMem(); }
  FixedIOVWriter(const FixedIOVWriter&) = delete;
  FixedIOVWriter& operator=(const FixedIOVWriter&) = delete;

  void CopyIn(const void* bytes, size_t len);
  // All but the last page are full.
  std::span<const iovec> vecs() const { return vecs_; }
  uint64_t CurrentOffset() const {
    return vecs_.empty() ? 0 : (vecs_.size() - 1) * allocSz_ + vecs_.back().iov_len;
  }
  // The range has to lie within what was written.
  void CopyOut(void* dst, uint64_t offset, size_t len) const;
  void ReleaseMem();

 private:
  const size_t allocSz_;
  PageStock* const stock_ = nullptr;
  std::vector<iovec> vecs_;
};

// Little-endian, as all of this format.
void EncodeFixed16(char* dst, uint16_t value);
void EncodeFixed32(char* dst, uint32_t value);
uint32_t DecodeFixed32(const char* src);
void PutFixed16(FixedIOVWriter* out, uint16_t value);
void PutFixed32(FixedIOVWriter* out, uint32_t value);
void PutFixed32(std::string* out, uint32_t value);
// Seven bits to a byte, the lowest first; the high bit tells that more follow. At most 5 bytes.
// Encoders and decoders return the position after the number; null for invalid bytes.
char* EncodeVarint32(char* dst, uint32_t value);
void PutVarint32(FixedIOVWriter* out, uint32_t value);
const char* GetVarint32Ptr(const char* src, uint32_t* value);

}  // namespace vexa::fs
