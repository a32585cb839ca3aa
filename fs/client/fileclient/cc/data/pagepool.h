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
// Pages that a range touches.
constexpr int PagesIn(uint64_t start, uint64_t length) {
  return length == 0 ? 0 : static_cast<int>(PageOf(start + length - 1) - PageOf(start) + 1);
}

// ---- Heap pages. Any thread ------------------------------------------------------------------

uint8_t* AllocOnePage();
void FreeOnePage(uint8_t* page);          // also one of the shared segment
void AllocRegIov(iovec* iov, int count);  // whole pages
void FreeRegIov(iovec* iov, int count);   // skips and leaves empty entries

// Whether page caches may grow by so many pages.
bool CanAllocCachedPages(int count);
void SetMaxCachedPages(uint64_t count);

// ---- The shared segment ----------------------------------------------------------------------

// One for the process; without Init it has no pages. Any thread.
class Shmem {
 public:
  // Makes the segment, open to the group that the file servers run as. The last of the pages, so
  // many of them, are left to the pool of large ones. 0 or an errno.
  int Init(int numTotalPages, int numRAPages, int largePagePoolPages);

  uint8_t* AllocPage();  // null when all are in use
  void FreePage(uint8_t* page);
  uint8_t* AllocRAPage();  // for read-ahead, which may take a part of them only
  void FreeRAPage(uint8_t* page);
  int AvailRAPages();
  int NumRAPages() const { return numRAPages_; }
  bool HasPlenty();                      // to leave pages with those who read from them
  bool AllocIov(iovec* iov, int count);  // all or none
  void FreeIov(iovec* iov, int count);

  bool Contains(const void* start, size_t length) const;
  bool IovecUsesOnlyShmem(const iovec* iov, int count) const;
  // What servers are told. Pages whose offset doesn't fit into 32 bits can't be named in a write.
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
  // Free pages. Outside of the segment, for others write there, too; those that were never used
  // aren't listed, so that they take no memory. Threads may use it while the process exits.
  uint32_t* avail_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int numAvail_ VEXA_GUARDED_BY(mtx_) = 0;
  int numUsed_ VEXA_GUARDED_BY(mtx_) = 0;  // the pages from here on are new
  int availRAPages_ VEXA_GUARDED_BY(mtx_) = 0;
};
extern Shmem shmem;

// ---- Pages for a transfer --------------------------------------------------------------------

// Pages from the segment or, when it has not enough, from the heap; given back at the end.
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

  void Alloc(int count);  // frees the former ones
  void More(int count);   // beside the former ones
  // From one of them only. Without enough in the segment: false, and no pages.
  void AllocHeap(int count);
  bool AllocShm(int count);
  void Free();
  // After a failed transfer whose server may still write to the pages, or read them: they go back
  // only when it must have given up.
  void FreeLater();

  // What is lent to a server of this host with one request. Pages that are left here go back when
  // nobody needs them any more: when it has answered after all, or its connection is closed.
  struct Lent;

  iovec* iov() { return iov_.data(); }
  int size() const { return static_cast<int>(iov_.size()); }
  bool fromShm() const { return !iov_.empty() && numShm_ == iov_.size(); }

 private:
  std::vector<iovec> iov_;
  size_t numShm_ = 0;  // the first ones are from the segment
};

struct StagingPages::Lent {
  StagingPages pages;
  ~Lent() { pages.FreeLater(); }  // a connection that we have closed may still be served
};

// Describes a buffer as one piece for each page of the file that it covers.
int fillIov(iovec* iov, int maxIov, void* buffer, uint64_t startOff, uint32_t length);
// Describes `length` bytes of the source behind the first `skip`. Nothing is copied.
int CopyIovUpto(iovec* to, int maxIov, const iovec* from, int numFrom, size_t skip, size_t length);

// ---- Pages of 128 KiB, for the object-store gateway ------------------------------------------

class LargePagePool {
 public:
  static constexpr size_t kLargePage = 131072;

  // Takes its share of the segment, in pages of 8 KiB.
  void Init(int pages);
  // Their addresses; as many as there are, up to `count`.
  int BulkAlloc(int count, uint64_t* pages);
  // The gateway brings the addresses: one that isn't that of a page in use is passed over.
  void BulkFree(int count, const uint64_t* pages);
  void GetInfo(uint8_t** base, size_t* size);
  // Whether the bytes begin a page, and end there.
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
