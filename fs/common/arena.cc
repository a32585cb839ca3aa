/*
 * Serves the requests that an arena's current block can't hold and counts, per tag, what arenas
 * take. Small requests share blocks that are cut up by moving a pointer; large ones get a block of
 * their own. All blocks of an arena hang in one list, which FreeMem walks to hand them back
 * together. The counters are static and shared by all arenas, and the outstanding ones go down
 * again in FreeMem and the destructor.
 */
#include "fs/common/arena.h"

#include <bit>
#include <iterator>

#include "fs/common/sparememory.h"

namespace vexa::fs {

bool ArenaDbg::MemDebugEnabled = false;
ArenaDbg::MemoryUse ArenaDbg::AllocCnt[TagMax];
#define VEXA_ARENA_TAG_NAME(tag) #tag,
const char* const ArenaDbg::Names[TagMax + 1] = {VEXA_ARENA_TAGS(VEXA_ARENA_TAG_NAME)};
#undef VEXA_ARENA_TAG_NAME

Arena::Arena(ArenaDbg::Id tag) : tag_(tag) {
  if (!ArenaDbg::MemDebugEnabled) return;
  ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[tag_];
  ++use.outstandingArenas;
  ++use.totalArenas;
}

Arena::~Arena() {
  FreeMem();
  if (ArenaDbg::MemDebugEnabled) --ArenaDbg::AllocCnt[tag_].outstandingArenas;
}

char* Arena::AllocateFallback(size_t n) {
  constexpr int kFewBlocks = 4;
  constexpr size_t kMiddleBlock = SpareBlocks::kMiddle - sizeof(Block);
  // Leaves allocPtr_ alone, so the rest of the current block still serves small requests.
  if (n > kMaxShared) return AllocateNewBlock(n);
  const size_t len = sharedBlocks_++ < kFewBlocks ? kDefaultBlockSz : kMiddleBlock;
  allocPtr_ = AllocateNewBlock(len);
  allocBytesLeft_ = len;
  return Take(n);
}

char* Arena::AllocateNewBlock(size_t len) {
  // A length that overflows must fail like any other that is too large.
  const size_t total = len + sizeof(Block) < len ? SIZE_MAX : len + sizeof(Block);
  Block* const block = blocks_ = new (SpareBlocks::Take(total)) Block{blocks_, len};
  blocksMemSz_ += len;
  if (ArenaDbg::MemDebugEnabled) {
    ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[tag_];
    use.outstandingBytes += len;
    ++use.outstandingBlocks;
    use.totalBytes += len;
    ++use.totalBlocks;
    // A length of 4096 has bit width 13 and counts in sizes[12]; the last entry also takes
    // everything larger.
    const size_t sizeClass = std::bit_width(len) - 1;
    ++use.sizes[sizeClass < std::size(use.sizes) ? sizeClass : std::size(use.sizes) - 1];
  }
  return reinterpret_cast<char*>(block + 1);
}

void Arena::FreeMem() {
  int64_t count = 0;
  for (Block* block = blocks_; block; ++count) {
    // Read before Keep, which gets the memory that holds this header.
    Block* const prev = block->prev;
    SpareBlocks::Keep(block, block->len + sizeof(Block));
    block = prev;
  }
  if (ArenaDbg::MemDebugEnabled) {
    ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[tag_];
    use.outstandingBytes -= blocksMemSz_;
    use.outstandingBlocks -= count;
  }
  blocks_ = nullptr;
  blocksMemSz_ = 0;
  sharedBlocks_ = 0;
  allocPtr_ = nullptr;
  allocBytesLeft_ = 0;
}

}  // namespace vexa::fs
