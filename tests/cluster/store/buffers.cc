/*
 * Recycles buffers above 4 KiB and up to 1 MiB through free lists by size, which are refilled from
 * 32 MiB slabs. Other sizes use ordinary shared arrays. The deleter of a pooled buffer puts it
 * back on its list.
 */
#include "tests/cluster/store/buffers.h"

#include <sys/mman.h>

#include <cstdlib>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::cluster {
namespace {

constexpr size_t kUnit = 8192;
constexpr size_t kLargest = 1 << 20;
constexpr size_t kHugePage = 2 << 20;
constexpr size_t kSlab = 32 << 20;

class Pool {
 public:
  char* Take(size_t units) VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    std::vector<char*>& known = free_[units];
    if (!known.empty()) {
      char* const buffer = known.back();
      known.pop_back();
      return buffer;
    }
    const size_t size = units * kUnit;
    // What is left of the old slab is too small for this request and is given up.
    if (left_ < size) {
      next_ = static_cast<char*>(std::aligned_alloc(kHugePage, kSlab));
      if (!next_) abort();
      madvise(next_, kSlab, MADV_HUGEPAGE);
      left_ = kSlab;
    }
    // Example: three units from a fresh slab leave 33529856 bytes, and the buffer starts at that
    // offset.
    left_ -= size;
    return next_ + left_;
  }
  void GiveBack(char* buffer, size_t units) VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    free_[units].push_back(buffer);
  }

 private:
  fs::Mutex mutex_;
  std::vector<char*> free_[kLargest / kUnit + 1] VEXA_GUARDED_BY(mutex_);  // by size in units
  char* next_ VEXA_GUARDED_BY(mutex_) = nullptr;  // in a slab, which is used from its end
  size_t left_ VEXA_GUARDED_BY(mutex_) = 0;
};

}  // namespace

std::shared_ptr<char[]> NewBuffer(size_t size) {
  // Small files would waste most of a unit.
  if (size <= kUnit / 2 || size > kLargest) return std::make_shared_for_overwrite<char[]>(size);
  static Pool* const pool = new Pool;  // outlives all data
  // Rounds up: 8193 bytes take two units. The deleter needs the same count to find the right list.
  const size_t units = (size + kUnit - 1) / kUnit;
  return {pool->Take(units), [units](char* buffer) { pool->GiveBack(buffer, units); }};
}

}  // namespace vexa::cluster
