#include "fs/common/arena.h"

#include <bit>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Blocks of the usual size that this thread's large arenas have given back. A large document takes
// hundreds of them: without these, the heap would give the pages back to the system and fetch them
// again, for every document. Small arenas do better with the heap alone.
class Arena::SpareBlocks {
 public:
  static Block* Take() {
    Block* const block = first_;
    if (!block) return nullptr;
    first_ = block->prev;
    --count_;
    return block;
  }
  static bool Keep(Block* block) {
    if (count_ >= most_) return false;
    static thread_local const AtThreadEnd atThreadEnd;
    block->prev = first_;
    first_ = block;
    ++count_;
    return true;
  }

 private:
  // Arenas may outlast it: the thread's other objects have some.
  struct AtThreadEnd {
    ~AtThreadEnd() {
      most_ = 0;
      while (Block* const block = Take()) ::operator delete(block);
    }
  };

#ifdef __SANITIZE_ADDRESS__
  static constexpr int kMost = 0;  // it has to see what is used after its end
#else
  static constexpr int kMost = 256;  // 1 MiB
#endif
  static thread_local Block* first_;
  static thread_local int count_;
  static thread_local int most_;
};

constinit thread_local Arena::Block* Arena::SpareBlocks::first_ = nullptr;
constinit thread_local int Arena::SpareBlocks::count_ = 0;
constinit thread_local int Arena::SpareBlocks::most_ = kMost;

// The same for the replies of scans and the like, which one thread takes and another gives back.
// Whatever size they are of, their blocks have room for the largest.
class Arena::ReplyBlocks {
 public:
  static constexpr size_t kRoom = 128 << 10;
  static bool AreFor(size_t len) { return len > kRoom / 4 && len <= kRoom; }

  // Never destroyed: threads may outlive main().
  static ReplyBlocks& Get() {
    static ReplyBlocks& all = *new ReplyBlocks;
    return all;
  }

  Block* Take() {
    MutexLock lock(mtx_);
    Block* const block = first_;
    if (!block) return nullptr;
    first_ = block->prev;
    --count_;
    return block;
  }
  bool Keep(Block* block) {
    MutexLock lock(mtx_);
    if (count_ >= kMost) return false;
    block->prev = first_;
    first_ = block;
    ++count_;
    return true;
  }

 private:
#ifdef __SANITIZE_ADDRESS__
  static constexpr int kMost = 0;
#else
  static constexpr int kMost = 32;   // 4 MiB
#endif
  Mutex mtx_;  // innermost
  Block* first_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int count_ VEXA_GUARDED_BY(mtx_) = 0;
};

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
  if (n > kMaxShared) return AllocateNewBlock(n);
  allocPtr_ = AllocateNewBlock(kDefaultBlockSz);
  allocBytesLeft_ = kDefaultBlockSz;
  return Take(n);
}

char* Arena::AllocateNewBlock(size_t len) {
  // A length that wraps must fail as any other that cannot be had.
  const size_t room = ReplyBlocks::AreFor(len) ? ReplyBlocks::kRoom : len;
  const size_t total = room + sizeof(Block) < room ? SIZE_MAX : room + sizeof(Block);
  Block* block = len == kDefaultBlockSz     ? SpareBlocks::Take()
                 : ReplyBlocks::AreFor(len) ? ReplyBlocks::Get().Take()
                                            : nullptr;
  if (!block) block = static_cast<Block*>(::operator new(total));
  blocks_ = new (block) Block{blocks_, len};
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
  constexpr size_t kLarge = 64 << 10;
  const bool isLarge = blocksMemSz_ > kLarge;
  int64_t count = 0;
  for (Block* block = blocks_; block; ++count) {
    Block* const prev = block->prev;
    const bool isKept = ReplyBlocks::AreFor(block->len)
                            ? ReplyBlocks::Get().Keep(block)
                            : isLarge && block->len == kDefaultBlockSz && SpareBlocks::Keep(block);
    if (!isKept) ::operator delete(block);
    block = prev;
  }
  if (ArenaDbg::MemDebugEnabled) {
    ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[tag_];
    use.outstandingBytes -= blocksMemSz_;
    use.outstandingBlocks -= count;
  }
  blocks_ = nullptr;
  blocksMemSz_ = 0;
  allocPtr_ = nullptr;
  allocBytesLeft_ = 0;
}

}  // namespace vexa::fs
