/*
 * Turns integers into bytes and back, and builds streams of bytes out of pages of one size.
 * FixedIOVWriter fills its last page before it gets another, from a PageStock or the heap, and
 * ReleaseMem returns the pages to where they came from. The Put functions for such a writer end in
 * CopyIn, so a number may straddle two pages.
 */
#include "fs/server/common/coding.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

namespace vexa::fs {

// The fixed-width functions copy integers as they are in memory, which gives the format's byte
// order only on such machines.
static_assert(std::endian::native == std::endian::little);

constexpr std::align_val_t kSlab{2 << 20};  // the system can allocate that much as one page

PageStock::~PageStock() {
  for (void* const slab : slabs_) operator delete(slab, kSlab);
}

char* PageStock::Take() {
  MutexLock lock(mtx_);
  if (free_.empty()) {
    constexpr auto kSize = static_cast<size_t>(kSlab);
    void* const slab = operator new(kSize, kSlab);
    madvise(slab, kSize, MADV_HUGEPAGE);
    slabs_.push_back(slab);
    // One slab gives 256 pages of 8192 bytes. They go in from the end, so that back() hands them
    // out by ascending address.
    for (size_t end = kSize; end > 0; end -= kPageSize) {
      free_.push_back(static_cast<char*>(slab) + end - kPageSize);
    }
  }
  char* const page = free_.back();
  free_.pop_back();
  return page;
}

void PageStock::Give(std::span<const iovec> pages) {
  MutexLock lock(mtx_);
  for (const iovec& page : pages) free_.push_back(static_cast<char*>(page.iov_base));
}

void FixedIOVWriter::CopyIn(const void* bytes, size_t len) {
  const auto* from = static_cast<const char*>(bytes);
  while (len > 0) {
    if (vecs_.empty() || vecs_.back().iov_len == allocSz_) {
      vecs_.push_back({});
      vecs_.back().iov_base = stock_ ? stock_->Take() : new char[allocSz_];
    }
    iovec& page = vecs_.back();
    const size_t n = std::min(len, allocSz_ - page.iov_len);
    memcpy(static_cast<char*>(page.iov_base) + page.iov_len, from, n);
    page.iov_len += n;
    from += n;
    len -= n;
  }
}

void FixedIOVWriter::CopyOut(void* dst, uint64_t offset, size_t len) const {
  auto* to = static_cast<char*>(dst);
  while (len > 0) {
    // Division finds the page because only the last one can be partly full. With pages of 8192
    // bytes, 4 bytes at 8190 are 2 from page 0 and 2 from page 1.
    const iovec& page = vecs_[offset / allocSz_];
    const size_t start = offset % allocSz_, n = std::min(len, page.iov_len - start);
    memcpy(to, static_cast<const char*>(page.iov_base) + start, n);
    to += n;
    offset += n;
    len -= n;
  }
}

void FixedIOVWriter::ReleaseMem() {
  if (stock_) {
    stock_->Give(vecs_);
  } else {
    for (const iovec& page : vecs_) delete[] static_cast<char*>(page.iov_base);
  }
  // Forgetting the pages lets the writer start again at offset 0 and keeps the destructor from
  // releasing them twice.
  vecs_.clear();
}

void EncodeFixed16(char* dst, uint16_t value) { memcpy(dst, &value, sizeof value); }

void EncodeFixed32(char* dst, uint32_t value) { memcpy(dst, &value, sizeof value); }

uint32_t DecodeFixed32(const char* src) {
  uint32_t value;
  memcpy(&value, src, sizeof value);
  return value;
}

void PutFixed16(FixedIOVWriter* out, uint16_t value) { out->CopyIn(&value, sizeof value); }

void PutFixed32(FixedIOVWriter* out, uint32_t value) { out->CopyIn(&value, sizeof value); }

void PutFixed32(std::string* out, uint32_t value) {
  out->append(reinterpret_cast<const char*>(&value), sizeof value);
}

char* EncodeVarint32(char* dst, uint32_t value) {
  // 300 becomes 0xAC 0x02: its low seven bits, 0x2C, with the high bit set, then 300 >> 7 = 2.
  for (; value >= 0x80; value >>= 7) *dst++ = static_cast<char>(value | 0x80);
  *dst++ = static_cast<char>(value);
  return dst;
}

void PutVarint32(FixedIOVWriter* out, uint32_t value) {
  char bytes[5];
  out->CopyIn(bytes, static_cast<size_t>(EncodeVarint32(bytes, value) - bytes));
}

const char* GetVarint32Ptr(const char* src, uint32_t* value) {
  *value = 0;
  for (int shift = 0; shift < 35; shift += 7) {
    const auto byte = static_cast<uint8_t>(*src++);
    *value |= static_cast<uint32_t>(byte & 0x7f) << shift;
    if (byte < 0x80) return src;
  }
  // The fifth byte still promised another one.
  return nullptr;
}

}  // namespace vexa::fs
