#include "fs/common/sparememory.h"

#include <pthread.h>

#include <algorithm>

#include "fs/common/workerpool.h"

namespace vexa::fs {

using Block = SpareMemory::Block;

static void Free(Block* chains) {
  while (chains) {
    Block* chain = std::exchange(chains, chains->nextChain);
    while (chain) ::operator delete(std::exchange(chain, chain->next));
  }
}

constinit std::atomic<SpareMemory*> SpareMemory::all_{nullptr};

SpareMemory::SpareMemory(int mostChains) : most_(kIsUsed ? mostChains : 0) {
  static const int watched = pthread_atfork(nullptr, nullptr, BeginAnew);
  static_cast<void>(watched);
  older_ = all_.load();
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
    spare->isWatched_ = true;  // the workers are gone, too, so nothing could run the check
  }
}

Block* SpareMemory::Take() {
  MutexLock lock(mtx_);
  if (!first_) return nullptr;
  unneeded_ = std::min(unneeded_, --count_);
  return std::exchange(first_, first_->nextChain);
}

void SpareMemory::Keep(Block* chain) {
  chain->nextChain = nullptr;
  {
    MutexLock lock(mtx_);
    if (count_ < most_) {
      chain->nextChain = first_;
      first_ = std::exchange(chain, nullptr);
      ++count_;
      if (std::exchange(isWatched_, true)) return;
    }
  }
  if (chain) {
    Free(chain);
  } else {
    LookLater();
  }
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
    unneeded_ = count_;
    isWatched = isWatched_ = count_ > 0;
  }
  if (isWatched) LookLater();
  Free(unneeded);
}

int SpareMemory::chains() const {
  MutexLock lock(mtx_);
  return count_;
}

// Null for sizes that come from the heap. `room`: the real size of the block.
static SpareMemory* SpareBlocksFor(size_t bytes, size_t* room) {
  *room = bytes;
  const bool isSpare = bytes >= SpareBlocks::kLeast && bytes <= SpareBlocks::kLarge;
  if (!SpareMemory::kIsUsed || !isSpare) return nullptr;
  static SpareMemory& middle = *new SpareMemory(4096);  // 128 MiB
  static SpareMemory& large = *new SpareMemory(64);     // 8 MiB
  const bool isMiddle = bytes <= SpareBlocks::kMiddle;
  *room = isMiddle ? SpareBlocks::kMiddle : SpareBlocks::kLarge;
  return isMiddle ? &middle : &large;
}

void* SpareBlocks::Take(size_t bytes) {
  size_t room;
  SpareMemory* const spare = SpareBlocksFor(bytes, &room);
  void* const memory = spare ? spare->Take() : nullptr;
  return memory ? memory : ::operator new(room);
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
