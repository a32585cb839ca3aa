// Memory that one thread allocates and another one frees, again and again. The heap would return
// its pages to the system and fetch them anew each time.
#pragma once

#include <atomic>
#include <cstddef>
#include <new>
#include <utility>

#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

// Spare blocks of one size. They are taken and given back in chains of any length, so that threads
// that need many small blocks seldom take the lock. Blocks that weren't needed for a while are
// freed. Never destroyed, because threads may outlive main(). Its lock is innermost. A forked child
// starts without spare blocks.
class SpareMemory {
 public:
  struct Block {  // the first bytes of a spare block
    Block* next = nullptr;
    Block* nextChain = nullptr;  // only in a chain's first block
  };
#ifdef __SANITIZE_ADDRESS__
  static constexpr bool kIsUsed = false;  // it has to notice uses after the end of an object
#else
  static constexpr bool kIsUsed = true;
#endif

  // `mapped`: the size of blocks that were mapped one by one. 0: they are from the heap.
  explicit SpareMemory(int mostChains, size_t mapped = 0);

  Block* Take();  // null: there is none
  void Keep(Block* chain);

  int chains() const;
  size_t mapped() const { return mapped_; }

 private:
  static size_t SpareMapped();  // bytes in all lists
  void Free(Block* chains) const;
  void FreeUnneeded();
  void LookLater();
  static void BeginAnew();

  static std::atomic<SpareMemory*> all_;  // the newest
  SpareMemory* older_ = nullptr;
  const size_t mapped_;
  mutable Mutex mtx_;
  int most_ VEXA_GUARDED_BY(mtx_);  // chains; 0: none are kept
  Block* first_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int count_ VEXA_GUARDED_BY(mtx_) = 0;
  int unneeded_ VEXA_GUARDED_BY(mtx_) = 0;  // how many were always left since the last check
  bool isWatched_ VEXA_GUARDED_BY(mtx_) = false;
  GlobalDispatchWA look_;
};

// Memory blocks of any size. Those from the least to the large one are kept for reuse: scans, large
// documents, long lists and producers often allocate them on one thread and free them on another.
// So are those of 1 to 32 MB. The heap would keep their memory for good, so they are mapped one by
// one, in a few sizes; pages that nobody uses take no memory.
struct SpareBlocks {
  static constexpr size_t kLeast = 20 << 10;
  static constexpr size_t kMiddle = (32 << 10) + 16, kLarge = (128 << 10) + 16;

  static void* Take(size_t bytes);
  static void Keep(void* memory, size_t bytes);  // the same number as for Take
};

// Keeps the memory of a class whose objects some threads create and others destroy:
//   static void* operator new(size_t) { return SpareObjects<Record>::Take(); }
//   static void operator delete(void* memory) { SpareObjects<Record>::Keep(memory); }
// Each thread has two chains of it at most, the rest is shared.
template <typename T>
class SpareObjects {
 public:
  static void* Take() {
    Mine& mine = mine_;
    if (!mine.first) {
      mine.first = mine.full ? std::exchange(mine.full, nullptr) : TakeChain();
      if (!mine.first) return ::operator new(sizeof(T));
      mine.count = kChain;  // or less, if it is from a thread that has ended
    }
    SpareMemory::Block* const block = mine.first;
    mine.first = block->next;
    __builtin_prefetch(mine.first, 1);  // another processor has it
    mine.count = mine.first ? mine.count - 1 : 0;
    return block;
  }

  static void Keep(void* memory) {
    Mine& mine = mine_;
    if (!SpareMemory::kIsUsed || !PrepareToKeep()) return ::operator delete(memory);
    if (mine.count == kChain) {
      if (mine.full) Shared().Keep(mine.full);
      mine.full = std::exchange(mine.first, nullptr);
      mine.count = 0;
    }
    mine.first = new (memory) SpareMemory::Block{mine.first};
    ++mine.count;
  }

 private:
  static constexpr int kChain = 64;
  static constexpr size_t kMostBytes = 8 << 20;

  struct Mine {
    SpareMemory::Block* first = nullptr;
    SpareMemory::Block* full = nullptr;
    int count = 0;  // of the first chain, at most
    bool hasEnded = false;
  };
  // The thread's other objects may be destroyed after this one.
  struct AtThreadEnd {
    // From now on, a forked child starts without spare blocks.
    AtThreadEnd() { Shared(); }
    ~AtThreadEnd() {
      Mine& mine = mine_;
      mine.hasEnded = true;
      for (SpareMemory::Block* const chain : {mine.first, mine.full}) {
        if (chain) Shared().Keep(chain);
      }
      mine.first = mine.full = nullptr;
    }
  };

  // False when the thread is ending: nothing would free what it keeps.
  static bool PrepareToKeep() {
    static thread_local const AtThreadEnd atThreadEnd;
    return !mine_.hasEnded;
  }
  static SpareMemory::Block* TakeChain() { return PrepareToKeep() ? Shared().Take() : nullptr; }

  static SpareMemory& Shared() {
    static SpareMemory& shared = *new SpareMemory(kMostBytes / kChain / sizeof(T));
    return shared;
  }

  static inline constinit thread_local Mine mine_;
};

// For vectors that one thread fills and another destroys. Reuses the memory of single elements, and
// large blocks.
template <typename T>
struct SpareAllocator {
  using value_type = T;
  SpareAllocator() = default;
  template <typename U>
  SpareAllocator(const SpareAllocator<U>&) {}  // NOLINT

  T* allocate(size_t count) {
    return static_cast<T*>(count == 1 ? SpareObjects<T>::Take()
                                      : SpareBlocks::Take(count * sizeof(T)));
  }
  void deallocate(T* memory, size_t count) {
    count == 1 ? SpareObjects<T>::Keep(memory) : SpareBlocks::Keep(memory, count * sizeof(T));
  }
  bool operator==(const SpareAllocator&) const { return true; }
};

}  // namespace vexa::fs
