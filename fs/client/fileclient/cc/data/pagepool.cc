/*
 * Supplies the memory for file data: single pages from the heap or from a segment shared with the
 * servers, and large pages from the end of that segment. Freed heap pages are kept in a list for
 * the next caller, while the segment has a fixed number of pages and can run out. StagingPages
 * combines both kinds for a transfer, shared pages first. Shmem::Init must come before
 * LargePagePool::Init, which takes its place from the segment's base and page count.
 */
#include "fs/client/fileclient/cc/data/pagepool.h"

#include <sys/ipc.h>
#include <sys/shm.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

Shmem shmem;
LargePagePool largePagePool;

// ---- Heap pages

namespace {

// Keeps freed pages for later use. When there are many in all, freed ones go back to the heap.
class HeapPages {
 public:
  // Takes up to `count` free pages, but counts `count` pages as in use.
  int Take(uint8_t** pages, int count) {
    MutexLock lock(mtx_);
    const int found = std::min(count, numFree_);
    for (int i = 0; i < found; ++i) {
      pages[i] = free_;
      free_ = Next(free_);
    }
    numFree_ -= found;
    // Counts the pages that the caller will allocate itself: with 1 free page and `count` 4, it
    // returns 1 and the total grows by 3.
    numPages_ += count - found;
    return found;
  }

  // Keeps what it can. Returns how many pages, counted from the end, the caller has to free.
  int Give(uint8_t* const* pages, int count) {
    MutexLock lock(mtx_);
    // Keeps all or none. With 8200 pages in all, 64 returned ones go to the heap; that leaves
    // 8136, so the next ones are kept.
    const int kept = numPages_ <= kKept ? count : 0;
    for (int i = 0; i < kept; ++i) {
      Next(pages[i]) = free_;
      free_ = pages[i];
    }
    numFree_ += kept;
    numPages_ -= count - kept;
    return count - kept;
  }

  bool AreManyInUse() {
    MutexLock lock(mtx_);
    // With the initial limit of 1 << 20, this is true from 131072 pages on. A limit below 8 makes
    // it true at once.
    return static_cast<uint64_t>(numPages_ - numFree_) >= maxCached_ / 8;
  }
  bool HaveRoomFor(int count) {
    if (count < 0) return false;
    MutexLock lock(mtx_);
    // Free pages may be used even above the limit. Nothing is reserved, so another thread may take
    // the room before the caller allocates.
    return count <= numFree_ || static_cast<uint64_t>(numPages_ + count - numFree_) <= maxCached_;
  }
  void SetMaxCached(uint64_t count) {
    MutexLock lock(mtx_);
    maxCached_ = count;
  }

 private:
  static constexpr int64_t kKept = 8192;

  // A free page begins with the address of the next one.
  static uint8_t*& Next(uint8_t* page) { return *reinterpret_cast<uint8_t**>(page); }

  Mutex mtx_;  // innermost
  uint8_t* free_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int numFree_ VEXA_GUARDED_BY(mtx_) = 0;
  int64_t numPages_ VEXA_GUARDED_BY(mtx_) = 0;  // free and in use
  uint64_t maxCached_ VEXA_GUARDED_BY(mtx_) = 1 << 20;
};
HeapPages heapPages;

uint8_t* NewPage() {
  void* const page = malloc(kPageSize);
  if (!page) abort();  // like operator new without exceptions
  return static_cast<uint8_t*>(page);
}

constexpr int kBatch = 64;

}  // namespace

uint8_t* AllocOnePage() {
  uint8_t* page = nullptr;
  return heapPages.Take(&page, 1) ? page : NewPage();
}

// Accepts null. Pages from AllocRAPage must go through FreeRAPage instead, or their quota isn't
// restored. Large pages don't belong here either, though they lie in the segment too.
void FreeOnePage(uint8_t* page) {
  if (shmem.Contains(page, 1)) {
    shmem.FreePage(page);
  } else if (page && heapPages.Give(&page, 1)) {
    free(page);
  }
}

void AllocRegIov(iovec* iov, int count) {
  uint8_t* pages[kBatch];
  for (int done = 0; done < count; done += kBatch) {
    const int batch = std::min(kBatch, count - done);
    const int found = heapPages.Take(pages, batch);
    for (int i = 0; i < batch; ++i) iov[done + i] = {i < found ? pages[i] : NewPage(), kPageSize};
  }
}

void FreeRegIov(iovec* iov, int count) {
  uint8_t* pages[kBatch];
  int n = 0;
  for (int i = 0; i < count; ++i) {
    if (iov[i].iov_base) pages[n++] = static_cast<uint8_t*>(iov[i].iov_base);
    iov[i] = {};
    // The last entry hands in what was gathered, even if it has no page itself.
    if (n == kBatch || i == count - 1) {
      for (int left = heapPages.Give(pages, n); left > 0; --left) free(pages[n - left]);
      n = 0;
    }
  }
}

bool AreManyPagesInUse() { return heapPages.AreManyInUse(); }
bool CanAllocCachedPages(int count) { return heapPages.HaveRoomFor(count); }
void SetMaxCachedPages(uint64_t count) { heapPages.SetMaxCached(count); }

// ---- The shared segment

// The group of the platform's servers; 0 when it isn't known.
static gid_t GetVexaGid() {
  std::ifstream conf(VexaHome() + "/conf/daemon.conf");
  for (std::string line; std::getline(conf, line);) {
    constexpr std::string_view kKey = "vexa.daemon.group=";
    if (!line.starts_with(kKey)) continue;
    uint32_t gid = 0;
    // The first line with the key decides, and a name that can't be resolved also gives 0.
    return GetGid(line.c_str() + kKey.size(), &gid) == 0 ? gid : 0;
  }
  return 0;
}

// The segment exists only as long as a process has it attached, so a dead process leaves nothing
// behind.
static int MakeSegment(size_t size, int* shmid, uint8_t** base) {
  const int id = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
  if (id < 0) {
    const int err = errno;
    fprintf(stderr, "Failed to create shared memory, %s(%d)\n", strerror(err), err);
    return err;
  }
  void* const address = shmat(id, nullptr, 0);
  if (address == reinterpret_cast<void*>(-1)) {
    const int err = errno;
    fprintf(stderr, "Failed to attach to shared memory id %d, error %d\n", id, err);
    // Nobody is attached, so without this the segment would outlast the process.
    shmctl(id, IPC_RMID, nullptr);
    return err;
  }
  int err = 0;
  shmid_ds status;
  // Must come after attaching: the mark for removal takes effect at the last detach, and would
  // destroy an unattached segment at once. The id stays usable for the calls below.
  if (shmctl(id, IPC_RMID, nullptr) != 0) {
    err = errno;
    fprintf(stderr, "Failed shm-rmid for shmid %d, error %d\n", id, err);
  } else if (shmctl(id, IPC_STAT, &status) != 0) {
    err = errno;
    fprintf(stderr, "Failed shm-stat for shmid %d, %s error %d\n", id, strerror(err), err);
  } else {
    status.shm_perm.gid = GetVexaGid();
    status.shm_perm.mode = 0660;
    // A user namespace may lack the group. Then only root's servers can use the segment.
    if (shmctl(id, IPC_SET, &status) != 0 && errno != EINVAL) {
      err = errno;
      fprintf(stderr, "Failed shm-set for shmid %d, %s error %d\n", id, strerror(err), err);
    }
  }
  if (err) {
    shmdt(address);
    return err;
  }
  *shmid = id;
  *base = static_cast<uint8_t*>(address);
  return 0;
}

// Call it once, before other threads use the segment, as its base and size are read without the
// lock. Of 1000 pages with 200 for the large pool, 0 to 799 are handed out here and the rest is
// left to LargePagePool. `numRAPages` is a quota within the ordinary pages, not an area of its
// own.
int Shmem::Init(int numTotalPages, int numRAPages, int largePagePoolPages) {
  if (largePagePoolPages < 0 || numTotalPages < largePagePoolPages) return EINVAL;
  const size_t size = size_t{kPageSize} * static_cast<size_t>(numTotalPages);
  if (size > 0) {
    if (const int err = MakeSegment(size, &shmid_, &base_)) return err;
  }
  shmSize_ = size;
  numTotalPages_ = numTotalPages - largePagePoolPages;
  numRAPages_ = numRAPages;
  {
    MutexLock lock(mtx_);
    avail_ = new uint32_t[static_cast<size_t>(numTotalPages_)];
    availRAPages_ = numRAPages;
  }
  if (g_RdmaHelper->RegisterMemoryFunc) g_RdmaHelper->RegisterMemoryFunc(0, base_, shmSize_);
  return 0;
}

// Returned pages go first, then those never handed out, from the front of the segment. `numUsed_`
// marks how far that has got, not how many pages are in use now.
uint8_t* Shmem::Take() {
  uint32_t index;
  if (numAvail_ > 0) {
    index = avail_[--numAvail_];
  } else if (numUsed_ < numTotalPages_) {
    index = static_cast<uint32_t>(numUsed_++);
  } else {
    return nullptr;
  }
  return base_ + size_t{index} * kPageSize;
}

uint8_t* Shmem::AllocPage() {
  MutexLock lock(mtx_);
  return Take();
}

void Shmem::FreePage(uint8_t* page) {
  MutexLock lock(mtx_);
  Give(page);
}

uint8_t* Shmem::AllocRAPage() {
  MutexLock lock(mtx_);
  if (availRAPages_ < 1) return nullptr;
  uint8_t* const page = Take();
  // The quota shrinks only if there was a page; ordinary allocations may have taken them all.
  if (page) --availRAPages_;
  return page;
}

void Shmem::FreeRAPage(uint8_t* page) {
  MutexLock lock(mtx_);
  Give(page);
  ++availRAPages_;
}

int Shmem::AvailRAPages() {
  MutexLock lock(mtx_);
  return availRAPages_;
}

bool Shmem::HasPlenty() {
  MutexLock lock(mtx_);
  // Free are the returned pages and those never handed out. With 100 in all, 70 begun and 30
  // returned, 60 are free, which is plenty; exactly 50 wouldn't be.
  return numAvail_ + numTotalPages_ - numUsed_ > numTotalPages_ / 2;
}

bool Shmem::AllocIov(iovec* iov, int count, int left) {
  MutexLock lock(mtx_);
  // All or nothing, and `left` more pages must remain free. The lock is held from here on, so Take
  // can't fail below.
  if (numAvail_ + numTotalPages_ - numUsed_ < count + left) return false;
  for (int i = 0; i < count; ++i) iov[i] = {Take(), kPageSize};
  return true;
}

void Shmem::FreeIov(iovec* iov, int count) {
  MutexLock lock(mtx_);
  for (int i = 0; i < count; ++i) {
    if (iov[i].iov_base) Give(static_cast<uint8_t*>(iov[i].iov_base));
    iov[i] = {};
  }
}

bool Shmem::Contains(const void* start, size_t length) const {
  // Without a segment the size is 0, so it contains nothing.
  const size_t offset = reinterpret_cast<uintptr_t>(start) - reinterpret_cast<uintptr_t>(base_);
  // An address below the base wraps around to a huge offset and fails the first test. Subtracting
  // in the second one avoids the overflow that `offset + length` could have.
  return offset < shmSize_ && length <= shmSize_ - offset;
}

bool Shmem::IovecUsesOnlyShmem(const iovec* iov, int count) const {
  return std::all_of(iov, iov + count,
                     [this](const iovec& i) { return Contains(i.iov_base, i.iov_len); });
}

uint32_t Shmem::GetPageIndex(const void* p) const {
  return static_cast<uint32_t>(GetShmOff(p) / kPageSize);
}

// The address must lie in the segment; this isn't checked.
uint64_t Shmem::GetShmOff(const void* p) const {
  return static_cast<uint64_t>(static_cast<const uint8_t*>(p) - base_);
}

// ---- Pages for a transfer

void StagingPages::More(int count) {
  const size_t former = iov_.size();
  iov_.resize(former + static_cast<size_t>(count));
  iovec* const added = iov_.data() + former;
  // Shared pages must form the front part of the list, as `numShm_` alone tells the kinds apart.
  // So once heap pages were added, only heap pages follow. An eighth of the segment stays free for
  // others: 100 pages of 800.
  if (numShm_ == former && shmem.AllocIov(added, count, shmem.TotalPages() / 8)) {
    numShm_ = iov_.size();
  } else {
    AllocRegIov(added, count);
  }
}

void StagingPages::AllocHeap(int count) {
  Free();
  iov_.resize(static_cast<size_t>(count));
  AllocRegIov(iov_.data(), count);
}

// The former pages are given back first, so after a failure the list is empty.
bool StagingPages::AllocShm(int count) {
  Free();
  iov_.resize(static_cast<size_t>(count));
  if (shmem.AllocIov(iov_.data(), count)) {
    numShm_ = iov_.size();
    return true;
  }
  iov_.clear();
  return false;
}

void StagingPages::Free() {
  if (iov_.empty()) return;
  const int numShm = static_cast<int>(numShm_);
  if (numShm > 0) shmem.FreeIov(iov(), numShm);
  if (numShm < size()) FreeRegIov(iov() + numShm, size() - numShm);
  iov_.clear();
  numShm_ = 0;
}

void StagingPages::FreeLater() {
  // Heap pages can be reused at once. Shared ones are held for the RPC timeout, since another
  // process may still be using them.
  if (numShm_ == 0) {
    Free();
    return;
  }
  // Keeps the step and the pages together until the callback has run, which deletes both.
  struct Held {
    GlobalDispatchWA step;
    StagingPages pages;
  };
  auto* const held = new Held;
  held->pages = std::move(*this);
  held->step.cb = [](void* arg, int) { delete static_cast<Held*>(arg); };
  held->step.arg = held;
  WorkerPool::RunAfter(RpcBinding::timeoutSeconds_ * int64_t{1000}, &held->step);
}

int fillIov(iovec* iov, int maxIov, void* buffer, uint64_t startOff, uint32_t length) {
  auto* at = static_cast<uint8_t*>(buffer);
  int n = 0;
  for (; n < maxIov && length > 0; ++n) {
    // Cuts at the page boundaries of the file, not of the buffer. One page of data that starts
    // 1000 bytes into a page gives pieces of kPageSize - 1000 and 1000 bytes.
    const uint32_t piece = std::min(length, kPageSize - OffsetInPage(startOff));
    iov[n] = {at, piece};
    at += piece;
    startOff += piece;
    length -= piece;
  }
  return n;
}

int CopyIovUpto(iovec* to, int maxIov, const iovec* from, int numFrom, size_t skip, size_t length) {
  int n = 0;
  for (int i = 0; i < numFrom && n < maxIov && length > 0; ++i) {
    // Copies descriptions, not data. From pieces of 100 and 200 bytes with `skip` 150 and `length`
    // 100, the first is passed over, and the second gives 100 bytes from its offset 50. Empty
    // pieces are passed over too.
    if (skip >= from[i].iov_len) {
      skip -= from[i].iov_len;
      continue;
    }
    const size_t piece = std::min(length, from[i].iov_len - skip);
    to[n++] = {static_cast<uint8_t*>(from[i].iov_base) + skip, piece};
    length -= piece;
    skip = 0;
  }
  return n;
}

// ---- Large pages

void LargePagePool::Init(int pages) {
  // Rounds down, so a rest smaller than a large page stays unused.
  const size_t count = size_t{kPageSize} * static_cast<size_t>(pages) / kLargePage;
  MutexLock lock(poolLock_);
  // A later call changes nothing once the pool has its place.
  if (base_) return;
  base_ = shmem.base() + size_t{kPageSize} * static_cast<size_t>(shmem.TotalPages());
  size_ = count * kLargePage;
  avail_ = new uint64_t[count];
  numAvail_ = static_cast<int>(count);
  isTaken_ = new bool[count]{};
  for (size_t i = 0; i < count; ++i) avail_[i] = reinterpret_cast<uint64_t>(base_ + i * kLargePage);
}

int LargePagePool::BulkAlloc(int count, uint64_t* pages) {
  MutexLock lock(poolLock_);
  // May give fewer pages than asked for, even none.
  const int n = std::clamp(count, 0, numAvail_);
  for (int i = 0; i < n; ++i) {
    pages[i] = avail_[--numAvail_];
    isTaken_[(pages[i] - reinterpret_cast<uint64_t>(base_)) / kLargePage] = true;
  }
  return n;
}

void LargePagePool::BulkFree(int count, const uint64_t* pages) {
  MutexLock lock(poolLock_);
  for (int i = 0; i < count; ++i) {
    const uint64_t offset = pages[i] - reinterpret_cast<uint64_t>(base_);
    const size_t place = offset / kLargePage;
    // The range is tested before `isTaken_` is read, and an address below the base fails it by
    // wrapping around. A page returned twice is refused as well, or else two callers could get it
    // later. The other pages are still taken back.
    if (offset % kLargePage != 0 || offset >= size_ || !isTaken_[place]) {
      TRACE(Client, ERROR, "Not a page in use: %lx", pages[i]);
      continue;
    }
    isTaken_[place] = false;
    avail_[numAvail_++] = pages[i];
  }
}

// The start must be the beginning of a large page. Whether the page is in use doesn't matter.
bool LargePagePool::IsOnePage(const void* start, size_t length) {
  MutexLock lock(poolLock_);
  const uint64_t offset = reinterpret_cast<uint64_t>(start) - reinterpret_cast<uint64_t>(base_);
  return offset < size_ && offset % kLargePage == 0 && length <= kLargePage;
}

void LargePagePool::GetInfo(uint8_t** base, size_t* size) {
  MutexLock lock(poolLock_);
  *base = base_;
  *size = size_;
}

}  // namespace vexa::fs
