/*
 * Maps ranges of logical offsets to pieces of the buffers. ForPieces checks the range, seeks if it
 * doesn't start at the remembered position, and passes piece after piece to a callback; CopyIn,
 * CopyOut and Map differ only in that callback. Init or AllocInit has to come first, as a handler
 * without buffers accepts only empty ranges.
 */
#include "fs/server/common/iovhandle.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>

namespace vexa::fs {

void IOVHandler::Init(iovec* iov, int niov, int byteCount) {
  ReleaseMem();
  uint64_t size = 0;
  for (int i = 0; i < niov; ++i) size += iov[i].iov_len;
  iov_ = iov;
  niov_ = niov;
  totalLen_ =
      static_cast<int>(std::min<uint64_t>(size, static_cast<uint32_t>(std::max(byteCount, 0))));
  curOff_ = curIdx_ = 0;
  curoffInIov_ = 0;
  Advance(0);
}

void IOVHandler::AllocInit(int byteCount) {
  constexpr int kBuffer = 8192;
  // Rounds up without overflow: 8193 bytes take two buffers, the second with a length of 1.
  const int n = byteCount > 0 ? (byteCount - 1) / kBuffer + 1 : 0;
  auto* const iov = new iovec[static_cast<size_t>(n)];
  for (int i = 0; i < n; ++i) {
    iov[i] = {new char[kBuffer], static_cast<size_t>(std::min(kBuffer, byteCount - i * kBuffer))};
  }
  Init(iov, n, byteCount);
  // Set after Init, whose ReleaseMem would otherwise delete the previous buffers even if they are
  // the caller's.
  allocVec_ = true;
}

void IOVHandler::ReleaseMem() {
  if (!allocVec_) return;
  for (int i = 0; i < niov_; ++i) delete[] static_cast<char*>(iov_[i].iov_base);
  delete[] iov_;
  iov_ = nullptr;
  niov_ = totalLen_ = 0;
  allocVec_ = false;
}

// The position is never the end of a buffer, except after the last one.
void IOVHandler::Advance(size_t len) {
  curOff_ += static_cast<int>(len);
  curoffInIov_ += len;
  // Also steps over buffers of length 0, where ForPieces would get pieces of no length and never
  // finish.
  while (curIdx_ < niov_ && curoffInIov_ >= iov_[curIdx_].iov_len) {
    curoffInIov_ -= iov_[curIdx_++].iov_len;
  }
}

int IOVHandler::SeekToOffset(int offset) {
  if (offset < 0 || offset > totalLen_) return EINVAL;
  curOff_ = curIdx_ = 0;
  curoffInIov_ = 0;
  Advance(static_cast<size_t>(offset));
  return 0;
}

template <typename Use>
int IOVHandler::ForPieces(int offset, int byteCount, Use use) {
  // The subtraction can't overflow, as offset + byteCount could. An offset past the end makes the
  // difference negative, so it fails too.
  if (offset < 0 || byteCount < 0 || byteCount > totalLen_ - offset) return EINVAL;
  if (offset != curOff_) SeekToOffset(offset);
  for (auto left = static_cast<size_t>(byteCount); left > 0;) {
    const iovec& v = iov_[curIdx_];
    const size_t len = std::min(left, v.iov_len - curoffInIov_);
    // An error leaves the position at the piece that was refused.
    if (const int err = use(static_cast<char*>(v.iov_base) + curoffInIov_, len)) return err;
    left -= len;
    Advance(len);
  }
  return 0;
}

int IOVHandler::CopyIn(const char* src, int byteCount, int offset) {
  return ForPieces(offset, byteCount, [&](char* place, size_t len) {
    memcpy(place, src, len);
    src += len;
    return 0;
  });
}

int IOVHandler::CopyOut(char* dst, int byteCount, int offset) {
  return ForPieces(offset, byteCount, [&](const char* place, size_t len) {
    memcpy(dst, place, len);
    dst += len;
    return 0;
  });
}

int IOVHandler::CopyOutIovec(const iovec* dst_iov, int dst_niov, int offset, int byteCount) {
  if (offset < 0 || offset > totalLen_) return 0;
  // A negative count copies nothing. The range is limited here, so CopyOut can't fail below.
  const int wanted = std::min(byteCount, totalLen_ - offset);
  int copied = 0;
  for (int i = 0; i < dst_niov && copied < wanted; ++i) {
    const int len =
        static_cast<int>(std::min(dst_iov[i].iov_len, static_cast<size_t>(wanted - copied)));
    CopyOut(static_cast<char*>(dst_iov[i].iov_base), len, offset + copied);
    copied += len;
  }
  return copied;
}

int IOVHandler::Map(int offset, int byteCount, iovec* in_iov, int in_niov, int* retniov) {
  *retniov = 0;
  return ForPieces(offset, byteCount, [&](char* place, size_t len) {
    // On E2BIG, the entries filled so far stay and are counted.
    if (*retniov >= in_niov) return E2BIG;
    in_iov[(*retniov)++] = {place, len};
    return 0;
  });
}

}  // namespace vexa::fs
