/*
 * Keeps freed blocks in lists by size, so that the next request can take one instead of going to
 * the heap or the system. SpareBlocks chooses the list from the byte count, and each list guards
 * its chains with its own lock. The first chain kept while no check is pending books one on the
 * worker pool; the check frees what stayed unused and books the next while chains remain. The
 * limit on mapped memory and the reset after a fork reach the lists through all_.
 */
#include "fs/common/sparememory.h"

#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>

#include "fs/common/workerpool.h"

namespace vexa::fs {

using Block = SpareMemory::Block;

constinit std::atomic<SpareMemory*> SpareMemory::all_{nullptr};

SpareMemory::SpareMemory(int mostChains, size_t mapped)
    : mapped_(mapped), most_(kIsUsed ? mostChains : 0) {
  static const int watched = pthread_atfork(nullptr, nullptr, BeginAnew);
  static_cast<void>(watched);
  older_ = all_.load();
  // A failed exchange puts the current head into older_, so the loop needs no body.
  while (!all_.compare_exchange_weak(older_, this)) {
  }
}

// In the child, the other threads are gone. They may have held the locks and left the lists in any
// state.
void SpareMemory::BeginAnew() VEXA_NO_TSA {
  for (SpareMemory* spare = all_.load(); spare; spare = spare->older_) {
    new (&spare->mtx_) Mutex;
    spare->first_ = nullptr;
    spare->count_ = spare->unneeded_ = 0;
    // The workers are gone, too, so nothing could run the check. Large blocks aren't kept, then.
    spare->isWatched_ = true;
    if (spare->mapped_) spare->most_ = 0;
  }
}

Block* SpareMemory::Take() {
  MutexLock lock(mtx_);
  if (!first_) return nullptr;
  // The lowest count since the last check. If the check left 10 chains, taking 4 and then keeping
  // 3 makes count_ 9 but unneeded_ 6, so the next check frees 6.
  unneeded_ = std::min(unneeded_, --count_);
  return std::exchange(first_, first_->nextChain);
}

void SpareMemory::Keep(Block* chain) {
  constexpr size_t kMostMapped = 256 << 20;
  chain->nextChain = nullptr;
  // Must come before the lock: SpareMapped locks each mapped list in turn, this one included.
  // Threads that get here together may thus exceed the limit a little.
  const bool isEnough = mapped_ && SpareMapped() >= kMostMapped;
  {
    MutexLock lock(mtx_);
    if (count_ < most_ && !isEnough) {
      chain->nextChain = first_;
      first_ = std::exchange(chain, nullptr);
      ++count_;
      // look_ serves one check at a time, and isWatched_ says that it is taken.
      if (std::exchange(isWatched_, true)) return;
    }
  }
  if (chain) {
    Free(chain);
  } else {
    LookLater();
  }
}

size_t SpareMemory::SpareMapped() {
  size_t bytes = 0;
  for (SpareMemory* spare = all_.load(); spare; spare = spare->older_) {
    // Counts one block for each chain, as SpareBlocks::Keep gives them back singly.
    if (spare->mapped_) bytes += spare->mapped_ * spare->chains();
  }
  return bytes;
}

void SpareMemory::LookLater() {
  constexpr int64_t kWhileMs = 10'000;
  look_.arg = this;
  look_.cb = [](void* arg, int) { static_cast<SpareMemory*>(arg)->FreeUnneeded(); };
  if (WorkerPool::TryRunAfter(kWhileMs, &look_)) return;
  // Nothing would free the blocks later.
  Block* all;
  {
    MutexLock lock(mtx_);
    all = std::exchange(first_, nullptr);
    count_ = unneeded_ = 0;
    isWatched_ = false;
  }
  Free(all);
}

void SpareMemory::FreeUnneeded() {
  Block* unneeded = nullptr;
  bool isWatched;
  {
    MutexLock lock(mtx_);
    for (; unneeded_ > 0; --unneeded_, --count_) {
      Block* const chain = std::exchange(first_, first_->nextChain);
      chain->nextChain = std::exchange(unneeded, chain);
    }
    // All chains left count as unneeded until Take lowers the number. Five chains kept and never
    // taken survive the first check, where unneeded_ is 0, and go at the second.
    unneeded_ = count_;
    isWatched = isWatched_ = count_ > 0;
  }
  if (isWatched) LookLater();
  Free(unneeded);
}

void SpareMemory::Free(Block* chains) const {
  while (chains) {
    Block* chain = std::exchange(chains, chains->nextChain);
    while (chain) {
      Block* const block = std::exchange(chain, chain->next);
      mapped_ ? static_cast<void>(munmap(block, mapped_)) : ::operator delete(block);
    }
  }
}

int SpareMemory::chains() const {
  MutexLock lock(mtx_);
  return count_;
}

// Null for sizes that come from the heap. `room`: the real size of the block.
static SpareMemory* SpareBlocksFor(size_t bytes, size_t* room) {
  using S = SpareBlocks;
  constexpr size_t kMb = 1 << 20;
  *room = bytes;
  const bool isSpare = bytes >= S::kLeast && (bytes <= S::kLarge || bytes > kMb);
  if (!SpareMemory::kIsUsed || !isSpare) return nullptr;
  static const std::pair<size_t, SpareMemory*> kinds[] = {
      {S::kMiddle, new SpareMemory(4096)},  // 128 MiB
      {S::kLarge, new SpareMemory(64)},     // 8 MiB
      // 256 MiB in all. With fewer, puts of many large rows are slower.
      {2 * kMb, new SpareMemory(128, 2 * kMb)},
      {8 * kMb, new SpareMemory(32, 8 * kMb)},
      {32 * kMb, new SpareMemory(8, 32 * kMb)},
  };
  for (const auto& [size, spare] : kinds) {
    // Sizes ascend, so the first that fits is the smallest: 40,000 bytes exceed kMiddle (32,784)
    // and get a block of 131,088.
    if (bytes > size) continue;
    *room = size;
    return spare;
  }
  return nullptr;
}

void* SpareBlocks::Take(size_t bytes) {
  size_t room;
  SpareMemory* const spare = SpareBlocksFor(bytes, &room);
  if (void* const memory = spare ? spare->Take() : nullptr) return memory;
  // Allocates the full room, because the block may later serve a larger request from the same
  // list.
  if (!spare || !spare->mapped()) return ::operator new(room);
  void* const memory =
      mmap(nullptr, room, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  return memory;
}

void SpareBlocks::Keep(void* memory, size_t bytes) {
  size_t room;
  if (SpareMemory* const spare = SpareBlocksFor(bytes, &room)) {
    spare->Keep(new (memory) SpareMemory::Block);
  } else {
    ::operator delete(memory);
  }
}

}  // namespace vexa::fs
