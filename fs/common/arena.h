// Memory for many small things that are freed all at once: the parts of a parsed document, the keys
// of a reply. An arena is used by one thread at a time.
//
//   Arena arena(ArenaDbg::TagSpill);
//   char* name = arena.Allocate(len);
//   Node* node = arena.New<Node>(name);   // its destructor will not run
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

namespace vexa::fs {

// What each feature holds in arenas, counted while MemDebugEnabled is set. Only the host program
// sets it: before the first arena, or the outstanding counts start below zero.
class ArenaDbg {
 public:
  // clang-format off
#define VEXA_ARENA_TAGS(X)                                                                         \
  X(TagMisc) X(TagPut) X(TagLogWriter) X(TagMemIndex) X(TagBucketRec) X(TagSpill)                  \
  X(TagPrefetchScanner) X(TagColSet) X(TagValueCache) X(TagSpillGet) X(TagSpillScan) X(TagOndrel)  \
  X(TagBucketRowFetcher) X(TagJsonComparator) X(TagArAggregator) X(TagArSender) X(TagInitPid1)     \
  X(TagInitPid2) X(TagTopicPurge) X(TagRowIndexInfo) X(TagFPTree) X(TagArrayElementFilter)         \
  X(TagLcUserTopic) X(TagPartition) X(TagRowBuilder) X(TagInitPidTGWA) X(TagOndrelRecoveryTGWA)    \
  X(TagTopicAsyncTGWA) X(TagMTGGetOneTGWA) X(TagUpdateAndGetOneRowTGWA) X(TagGetOneTGWA)           \
  X(TagApplyFilterTGWA) X(TagAtomicUpdateTGWA) X(TagTransformDeleteTopTGWA) X(TagStack)            \
  X(TagValueCache2) X(TagSiDecoder) X(TagTopicMetaFetchTGWA) X(TagBucketRowFetcher2)               \
  X(TagMergeScanner) X(TagPartitionGetWA) X(TagGetContext) X(TagSpillScanner) X(TagMergeRowDesc)   \
  X(TagIpStateCleanup) X(TagUpdateAndGet) X(TagJsonUpdateAndGet) X(TagKMetadata)                   \
  X(TagKFindCoordinator) X(TagKJoinGroup) X(TagKSyncGroup) X(TagKHeartbeat) X(TagKLeaveGroup)      \
  X(TagKOffsetCommit) X(TagKOffsetFetch) X(TagKListGroups) X(TagKDescribeGroups)                   \
  X(TagKDeleteGroups) X(TagKApiVersions) X(TagKFetch) X(TagKFallback) X(TagOndrelGroup)            \
  X(TagKListOffsets) X(TagKWLPAdminAPIs) X(TagKProduce) X(TagDDMFilter) X(TagMSI) X(TagOLTStats)   \
  X(TagMax)
  // clang-format on
#define VEXA_ARENA_TAG_ID(tag) tag,
  enum Id : int { VEXA_ARENA_TAGS(VEXA_ARENA_TAG_ID) };
#undef VEXA_ARENA_TAG_ID

  struct MemoryUse {
    std::atomic<int64_t> outstandingArenas, totalArenas;
    std::atomic<int64_t> outstandingBytes, totalBytes;
    std::atomic<int64_t> outstandingBlocks, totalBlocks;
    std::atomic<int64_t> sizes[31];  // blocks taken, by log2 of their length
  };

  static bool MemDebugEnabled;
  static MemoryUse AllocCnt[TagMax];
  static const char* const Names[TagMax + 1];
};

class Arena {
 public:
  static constexpr size_t kDefaultBlockSz = 4096;

  explicit Arena(ArenaDbg::Id tag);
  ~Arena();
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  // Null when n is 0; otherwise memory that lasts until FreeMem, neither zeroed nor aligned.
  char* Allocate(size_t n) {
    if (n == 0) return nullptr;
    if (n > allocBytesLeft_) return AllocateFallback(n);
    return Take(n);
  }
  // The same, aligned to 8 bytes.
  char* AllocateAligned(size_t n) {
    if (n == 0) return nullptr;
    const size_t slop = -reinterpret_cast<uintptr_t>(allocPtr_) & (kAlign - 1);
    if (slop > allocBytesLeft_ || n > allocBytesLeft_ - slop) return AllocateFallback(n);
    Take(slop);
    return Take(n);
  }
  template <typename T, typename... Args>
  T* New(Args&&... args) {
    static_assert(alignof(T) <= kAlign);
    return new (AllocateAligned(sizeof(T))) T(std::forward<Args>(args)...);
  }

  // Frees all memory; the arena can be used again.
  void FreeMem();
  // The size of the arena's blocks, used or not.
  size_t blocksMemSz() const { return blocksMemSz_; }

  // Owners chain arenas that belong to one result. Destroying an arena leaves the others alone.
  void setNext(Arena* next) { next_ = next; }
  Arena* getNext() const { return next_; }

  // For an arena made with new that several results share. It starts with one owner; the last one
  // to leave destroys it, on any thread.
  void AddOwner() { owners_.fetch_add(1, std::memory_order_relaxed); }
  void Release() {
    if (owners_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

 private:
  static constexpr size_t kAlign = 8;
  // Larger requests get a block of their own; the current one is for small requests.
  static constexpr size_t kMaxShared = 1024;

  struct Block {  // followed by its bytes
    Block* prev;
    size_t len;
  };

  char* Take(size_t n) {
    char* p = allocPtr_;
    allocPtr_ += n;
    allocBytesLeft_ -= n;
    return p;
  }
  char* AllocateFallback(size_t n);
  char* AllocateNewBlock(size_t len);

  char* allocPtr_ = nullptr;
  size_t allocBytesLeft_ = 0;
  Block* blocks_ = nullptr;  // newest first
  size_t blocksMemSz_ = 0;
  int sharedBlocks_ = 0;  // blocks for small requests so far; later ones are larger
  Arena* next_ = nullptr;
  const ArenaDbg::Id tag_;
  std::atomic<int> owners_{1};
};

// Puts a standard container's elements into an arena, or on the heap when that is null.
template <typename T>
struct ArenaAllocator {
  using value_type = T;
  static_assert(alignof(T) <= 8);

  explicit ArenaAllocator(Arena* a) : arena(a) {}
  template <typename U>
  ArenaAllocator(const ArenaAllocator<U>& o) : arena(o.arena) {}  // NOLINT

  T* allocate(size_t n) {
    if (!arena) return static_cast<T*>(::operator new(n * sizeof(T)));
    return reinterpret_cast<T*>(arena->AllocateAligned(n * sizeof(T)));
  }
  void deallocate(T* p, size_t) {
    if (!arena) ::operator delete(p);
  }
  bool operator==(const ArenaAllocator& o) const { return arena == o.arena; }

  Arena* arena;
};

}  // namespace vexa::fs
