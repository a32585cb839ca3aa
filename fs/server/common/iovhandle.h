// Bytes that lie in several buffers, read and written as if they lay in one. The place behind the
// last access is remembered, so that going through them in order never searches.
#pragma once

#include <sys/uio.h>

#include <cstddef>

namespace vexa::fs {

// One thread at a time. Ranges that don't lie within the bytes give EINVAL.
class IOVHandler {
 public:
  IOVHandler() = default;
  ~IOVHandler() { ReleaseMem(); }
  IOVHandler(const IOVHandler&) = delete;
  IOVHandler& operator=(const IOVHandler&) = delete;

  // The first `byteCount` bytes of the caller's buffers, which have to last as long.
  void Init(iovec* iov, int niov, int byteCount);
  // New buffers of 8 KiB, for so many bytes. They go with ReleaseMem.
  void AllocInit(int byteCount);
  void ReleaseMem();

  iovec* Vecs() const { return iov_; }
  int NVecs() const { return niov_; }

  int SeekToOffset(int offset);
  int CopyIn(const char* src, int byteCount, int offset);
  int CopyOut(char* dst, int byteCount, int offset);
  // As much as both sides have; returns how much that is.
  int CopyOutIovec(const iovec* dst_iov, int dst_niov, int offset, int byteCount);
  // Where the range lies, as up to `in_niov` buffers. E2BIG when that isn't enough.
  int Map(int offset, int byteCount, iovec* in_iov, int in_niov, int* retniov);

 private:
  // Calls use(place, length) for each piece of the range, until one returns an error.
  template <typename Use>
  int ForPieces(int offset, int byteCount, Use use);
  void Advance(size_t len);

  iovec* iov_ = nullptr;
  int niov_ = 0;
  int totalLen_ = 0;
  bool allocVec_ = false;
  int curOff_ = 0;
  int curIdx_ = 0;
  size_t curoffInIov_ = 0;
};

}  // namespace vexa::fs
