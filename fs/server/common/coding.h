// Integers as spill files and their blocks have them, and the pages that these are built in.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace vexa::fs {

// A growing row of bytes, in pages that stay where they are, so that it can be written to a file
// without being copied together. One thread at a time.
class FixedIOVWriter {
 public:
  explicit FixedIOVWriter(size_t pageSize) : allocSz_(pageSize) {}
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
  std::vector<iovec> vecs_;
};

// Little-endian, as all of this format.
void PutFixed32(FixedIOVWriter* out, uint32_t value);
// Seven bits to a byte, the lowest first; the high bit tells that more follow.
void PutVarint32(FixedIOVWriter* out, uint32_t value);

}  // namespace vexa::fs
