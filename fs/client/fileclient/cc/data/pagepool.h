// Memory for file data: pages of 8 KiB, one for each 8 KiB of a file.
//
// Pages of the shared segment can be filled and read by file servers on this host, and by RDMA,
// without copying. There is a limited number of them; the others come from the heap.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

constexpr uint32_t kPageSize = 8192;
constexpr uint64_t PageOf(uint64_t offset) { return offset / kPageSize; }
constexpr uint32_t OffsetInPage(uint64_t offset) { return offset % kPageSize; }
// How many pages a range touches.
constexpr int PagesIn(uint64_t start, uint64_t length) {
  return length == 0 ? 0 : static_cast<int>(PageOf(start + length - 1) - PageOf(start) + 1);
}

// ---- Heap pages. Any thread ------------------------------------------------------------------

uint8_t* AllocOnePage();
void FreeOnePage(uint8_t* page);          // also takes one of the shared segment
void AllocRegIov(iovec* iov, int count);  // whole pages
void FreeRegIov(iovec* iov, int count);   // skips and leaves empty entries

// Whether page caches may grow by `count` pages.
bool CanAllocCachedPages(int count);
void SetMaxCachedPages(uint64_t count);  // 8 GiB by default
// Whether an eighth of this is in use, so that new caches should be small.
bool AreManyPagesInUse();

// ---- The shared segment ----------------------------------------------------------------------

// One for the process; without Init it has no pages. Any thread may call it.
class Shmem {
 public:
  // Makes the segment, open to the group that the file servers run as. Its last
  // `largePagePoolPages` pages are left to the pool of large ones. 0 or an errno.
  int Init(int numTotalPages, int numRAPages, int largePagePoolPages);

  uint8_t* AllocPage();  // null when all are in use
  void FreePage(uint8_t* page);
  uint8_t* AllocRAPage();  // for read-ahead, which may use only a part of them
  void FreeRAPage(uint8_t* page);
  int AvailRAPages();
  int NumRAPages() const { return numRAPages_; }
  bool HasPlenty();                                    // enough to leave pages with their readers
  bool AllocIov(iovec* iov, int count, int left = 0);  // all, or none if fewer than `left` stayed
  void FreeIov(iovec* iov, int count);

  bool Contains(const void* start, size_t length) const;
  bool IovecUsesOnlyShmem(const iovec* iov, int count) const;
  // For requests to servers. A write can't name pages whose offset needs more than 32 bits.
  int32_t GetShmid() const { return shmid_; }
  uint32_t GetPageIndex(const void* p) const;
  uint64_t GetShmOff(const void* p) const;
  uint8_t* base() const { return base_; }
  size_t size() const { return shmSize_; }
  int TotalPages() const { return numTotalPages_; }

 private:
  uint8_t* Take() VEXA_REQUIRES(mtx_);
  void Give(uint8_t* page) VEXA_REQUIRES(mtx_) { avail_[numAvail_++] = GetPageIndex(page); }

  int shmid_ = -1;
  uint8_t* base_ = nullptr;
  size_t shmSize_ = 0;
  int numTotalPages_ = 0;
  int numRAPages_ = 0;

  Mutex mtx_;  // innermost
  // Free pages. The list lies outside of the segment, as others write there, too. Pages that were
  // never used aren't in it, so they take no memory. Threads may use it while the process exits.
  uint32_t* avail_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int numAvail_ VEXA_GUARDED_BY(mtx_) = 0;
  int numUsed_ VEXA_GUARDED_BY(mtx_) = 0;  // pages from here on were never used
  int availRAPages_ VEXA_GUARDED_BY(mtx_) = 0;
};
extern Shmem shmem;

// ---- Pages for a transfer --------------------------------------------------------------------

// Pages from the segment or, when it hasn't enough, from the heap; released at the end.
class StagingPages {
 public:
  StagingPages() = default;
  ~StagingPages() { Free(); }
  StagingPages(StagingPages&& other) noexcept
      : iov_(std::exchange(other.iov_, {})), numShm_(std::exchange(other.numShm_, 0)) {}
  StagingPages& operator=(StagingPages&& other) noexcept {
    std::swap(iov_, other.iov_);
    std::swap(numShm_, other.numShm_);
    return *this;
  }

  // Adds pages for data that will wait. An eighth of the segment is left to AllocShm.
  void More(int count);
  // These use only the heap, or only the segment. False when the segment hasn't enough: no pages
  // then.
  void AllocHeap(int count);
  bool AllocShm(int count);
  void Free();
  // For a failed transfer, when the server may still access the pages: releases them only when it
  // must have given up.
  void FreeLater();

  // Pages lent to a server of this host with one request. Pages that are put here are released when
  // they aren't needed any more: after a late answer, or when the connection is closed.
  struct Lent;

  iovec* iov() { return iov_.data(); }
  int size() const { return static_cast<int>(iov_.size()); }
  bool fromShm() const { return !iov_.empty() && numShm_ == iov_.size(); }

 private:
  std::vector<iovec> iov_;
  size_t numShm_ = 0;  // from the segment; they come first
};

struct StagingPages::Lent {
  StagingPages pages;
  ~Lent() { pages.FreeLater(); }  // a connection that we have closed may still be served
};

// Describes a buffer as one piece for each page of the file that it covers.
int fillIov(iovec* iov, int maxIov, void* buffer, uint64_t startOff, uint32_t length);
// Describes `length` bytes of the source after the first `skip`. Copies nothing.
int CopyIovUpto(iovec* to, int maxIov, const iovec* from, int numFrom, size_t skip, size_t length);

// ---- Pages of 128 KiB, for the object-store gateway ------------------------------------------

class LargePagePool {
 public:
  static constexpr size_t kLargePage = 131072;

  // Takes its share of the segment; `pages` counts pages of 8 KiB.
  void Init(int pages);
  // Hands out the addresses of up to `count` pages, and returns how many.
  int BulkAlloc(int count, uint64_t* pages);
  // The addresses come from the gateway: any that isn't a page in use is ignored.
  void BulkFree(int count, const uint64_t* pages);
  void GetInfo(uint8_t** base, size_t* size);
  // Whether the bytes begin at the start of a page, and end in it.
  bool IsOnePage(const void* start, size_t length);

 private:
  Mutex poolLock_;
  uint8_t* base_ = nullptr;
  size_t size_ = 0;
  uint64_t* avail_ VEXA_GUARDED_BY(poolLock_) = nullptr;
  int numAvail_ VEXA_GUARDED_BY(poolLock_) = 0;
  bool* isTaken_ VEXA_GUARDED_BY(poolLock_) = nullptr;  // by place in the pool
};
extern LargePagePool largePagePool;

}  // namespace vexa::fs
