#pragma once

#include <sys/uio.h>

#include <cstddef>

namespace vexa::fs {

// A growing array of I/O vectors. With `allocMem` it owns the buffers (made with new char[]) and
// frees them in its destructor; to take over a buffer, call ResetIov for it.
class IovArray {
 public:
  static constexpr int kMinIovs = 8;  // up to this many need no allocation

  explicit IovArray(bool allocMem) : allocMem_(allocMem) {}
  ~IovArray();
  IovArray(const IovArray&) = delete;
  IovArray& operator=(const IovArray&) = delete;

  void AddIov(void* buffer, size_t len);
  // Adds a new buffer of this length and returns it.
  char* AddIov(size_t len);

  iovec* iov(int index) { return &iovs_[index]; }
  iovec* iovs() { return iovs_; }
  const iovec* iovs() const { return iovs_; }
  int niovs() const { return niovs_; }

  // Forgets a buffer, or all of them, without freeing anything. The count stays.
  void ResetIov(int index) { iovs_[index] = {}; }
  void Reset();
  // Frees every buffer and empties the array.
  void Clear();

 private:
  iovec inlineIovs_[kMinIovs];
  iovec* iovs_ = inlineIovs_;
  int nallocIovs_ = kMinIovs;
  int niovs_ = 0;
  const bool allocMem_;
};

}  // namespace vexa::fs
