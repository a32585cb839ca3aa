#include "fs/common/arena.h"

#include <bit>

#include "fs/common/sparememory.h"

namespace vexa::fs {

namespace {

// Scans, large documents and the like take blocks of these sizes, on one thread, and often give
// them back on another.
constexpr size_t kMiddleBlock = 32 << 10, kLargeBlock = 128 << 10;

// Null for other sizes, which come from the heap. `room` receives the blocks' actual size.
SpareMemory* SpareBlocksFor(size_t len, size_t* room) {
  *room = len;
  if (len < kMiddleBlock || len > kLargeBlock) return nullptr;
  static SpareMemory& middle = *new SpareMemory(512);  // 16 MiB
  static SpareMemory& large = *new SpareMemory(64);    // 8 MiB
  if (len == kMiddleBlock) return &middle;
  *room = kLargeBlock;
  return &large;
}

}  // namespace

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
  if (n > kMaxShared) return AllocateNewBlock(n);
  const size_t len = sharedBlocks_++ < kFewBlocks ? kDefaultBlockSz : kMiddleBlock;
  allocPtr_ = AllocateNewBlock(len);
  allocBytesLeft_ = len;
  return Take(n);
}

char* Arena::AllocateNewBlock(size_t len) {
  // A length that overflows must fail like any other that is too large.
  size_t room;
  SpareMemory* const spare = SpareBlocksFor(len, &room);
  const size_t total = room + sizeof(Block) < room ? SIZE_MAX : room + sizeof(Block);
  void* memory = spare ? spare->Take() : nullptr;
  if (!memory) memory = ::operator new(total);
  Block* const block = blocks_ = new (memory) Block{blocks_, len};
  blocksMemSz_ += len;
  if (ArenaDbg::MemDebugEnabled) {
    ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[tag_];
    use.outstandingBytes += len;
    ++use.outstandingBlocks;
    use.totalBytes += len;
    ++use.totalBlocks;
    const size_t sizeClass = std::bit_width(len) - 1;
    ++use.sizes[sizeClass < std::size(use.sizes) ? sizeClass : std::size(use.sizes) - 1];
  }
  return reinterpret_cast<char*>(block + 1);
}

void Arena::FreeMem() {
  int64_t count = 0;
  for (Block* block = blocks_; block; ++count) {
    Block* const prev = block->prev;
    size_t room;
    if (SpareMemory* const spare = SpareBlocksFor(block->len, &room)) {
      spare->Keep(new (block) SpareMemory::Block);
    } else {
      ::operator delete(block);
    }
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
