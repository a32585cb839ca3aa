// Reads and writes bytes in several buffers as if they were in one. It remembers the position after
// the last access, so accesses in order never have to search.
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
  // Allocates buffers of 8 KiB for this many bytes. ReleaseMem frees them.
  void AllocInit(int byteCount);
  void ReleaseMem();

  iovec* Vecs() const { return iov_; }
  int NVecs() const { return niov_; }

  int SeekToOffset(int offset);
  int CopyIn(const char* src, int byteCount, int offset);
  int CopyOut(char* dst, int byteCount, int offset);
  // Copies as much as there is and fits, and returns how much that is.
  int CopyOutIovec(const iovec* dst_iov, int dst_niov, int offset, int byteCount);
  // The places of the range, as up to `in_niov` buffers. E2BIG when that isn't enough.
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
