/*
 * Fills a StringRef with a NUL-terminated copy of other bytes, and frees such copies from the
 * heap.
 */
#include "fs/server/db/stringref.h"

#include "fs/common/arena.h"

namespace vexa::fs {

void StringRef::CopyMem(const StringRef& src, Arena* arena) {
  // Empty strings become null without an allocation; ReleaseMem may still be called.
  if (src.empty() || !src.data_) {
    *this = StringRef();
    return;
  }
  // Kept in a local, and data_ is set after the copying, so src may be this very object.
  const size_t size = src.size_;
  char* copy = arena ? arena->Allocate(size + 1) : new char[size + 1];
  memcpy(copy, src.data_, size);
  copy[size] = 0;
  data_ = copy;
  size_ = size;
}

void StringRef::ReleaseMem() {
  delete[] data_;
  *this = StringRef();
}

}  // namespace vexa::fs
