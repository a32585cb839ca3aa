/*
 * Keeps the vectors inside the object up to 8, then in a heap array that doubles to 16, 32 and so
 * on.
 */
#include "fs/common/iovarray.h"

#include <algorithm>

namespace vexa::fs {

IovArray::~IovArray() {
  // Must come first: the pointers to the buffers are in iovs_.
  if (allocMem_) Clear();
  if (iovs_ != inlineIovs_) delete[] iovs_;
}

void IovArray::AddIov(void* buffer, size_t len) {
  if (niovs_ == nallocIovs_) {
    iovec* larger = new iovec[nallocIovs_ * 2];
    std::copy_n(iovs_, niovs_, larger);
    if (iovs_ != inlineIovs_) delete[] iovs_;
    iovs_ = larger;
    nallocIovs_ *= 2;
  }
  iovs_[niovs_++] = {buffer, len};
}

char* IovArray::AddIov(size_t len) {
  char* buffer = new char[len];
  AddIov(buffer, len);
  return buffer;
}

// A later Clear is harmless, as deleting null does nothing.
void IovArray::Reset() { std::fill_n(iovs_, niovs_, iovec{}); }

void IovArray::Clear() {
  for (int i = 0; i < niovs_; ++i) delete[] static_cast<char*>(iovs_[i].iov_base);
  niovs_ = 0;
}

}  // namespace vexa::fs
