// Arena, byte strings, hash tables, I/O vectors and per-thread blocks.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <thread>
#include <unordered_map>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/blacklistedae.h"
#include "fs/common/clock.h"
#include "fs/common/hashtable.h"
#include "fs/common/iovarray.h"
#include "fs/common/sparememory.h"
#include "fs/common/thrdlocal.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

// The second round shows that an arena can be used again after FreeMem.
TEST(ArenaTest, SmallRequestsShareABlockAndLargeOnesLeaveItAlone) {
  Arena arena(ArenaDbg::TagMisc);
  EXPECT_EQ(arena.Allocate(0), nullptr);
  EXPECT_EQ(arena.AllocateAligned(0), nullptr);
  for (int round = 0; round < 2; ++round) {
    char* first = arena.Allocate(3);
    EXPECT_EQ(arena.blocksMemSz(), 4096u);
    // The 3 bytes before it are padded to 8.
    EXPECT_EQ(arena.AllocateAligned(8), first + 8);
    char* large = arena.Allocate(4081);
    memset(large, 1, 4081);
    // A large request adds exactly its own size, without rounding up to 4096.
    EXPECT_EQ(arena.blocksMemSz(), 4096u + 4081);
    // Small requests go on in the first block, at 8 + 8 = 16, as if the large one hadn't happened.
    EXPECT_EQ(arena.Allocate(1024), first + 16);
    arena.FreeMem();
    EXPECT_EQ(arena.blocksMemSz(), 0u);
  }
}

// The counters are shared by the process, so the exact numbers hold only while nothing else uses
// TagSpill with counting switched on.
TEST(ArenaTest, UseIsCountedByTag) {
  ArenaDbg::MemDebugEnabled = true;
  const ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[ArenaDbg::TagSpill];
  Arena* arena = new Arena(ArenaDbg::TagSpill);
  arena->Allocate(1);
  arena->Allocate(5000);
  // A block of 4096 for the single byte, and 5000 for the large request.
  EXPECT_EQ(use.outstandingBytes, 9096);
  EXPECT_EQ(use.outstandingBlocks, 2);
  // Both sizes lie between 2^12 and 2^13, and both are counted at index 12.
  EXPECT_EQ(use.sizes[12], 2);
  // A new arena has one owner. With a second one, the first Release leaves it alive and the next
  // ends it, after which the pointer must not be used.
  arena->AddOwner();
  arena->Release();
  EXPECT_EQ(use.outstandingArenas, 1);
  arena->Release();
  EXPECT_EQ(use.outstandingArenas, 0);
  EXPECT_EQ(use.outstandingBytes, 0);
  // Unlike the outstanding values, the total doesn't go down when memory is freed.
  EXPECT_EQ(use.totalBytes, 9096);
  ArenaDbg::MemDebugEnabled = false;
  EXPECT_STREQ(ArenaDbg::Names[ArenaDbg::TagOLTStats], "TagOLTStats");
  EXPECT_EQ(ArenaDbg::TagMax, 68);
}

TEST(ArenaTest, SmallRequestsTakeLargerBlocksInTheEnd) {
  Arena arena(ArenaDbg::TagMisc);
  // Sixteen requests of 1024 bytes fill four blocks of 4096 exactly, so the next request needs a
  // new block.
  for (int i = 0; i < 4 * 4; ++i) arena.Allocate(1024);
  EXPECT_EQ(arena.blocksMemSz(), 4 * 4096u);
  // These 64 requests fit exactly into one block of 64 KiB, where small blocks would have taken
  // sixteen.
  for (int i = 0; i < 64; ++i) memset(arena.Allocate(1024), 1, 1024);
  EXPECT_EQ(arena.blocksMemSz(), 4 * 4096u + (64 << 10));
}

// The memory that the process has in use, in MB.
long ResidentMb() {
  // The first two numbers in statm are the total and the resident size, both in pages.
  long pages = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> pages >> resident;
  return resident * sysconf(_SC_PAGESIZE) >> 20;
}

TEST(ArenaTest, LargeBlocksTakeWhatIsUsedAndGiveItBack) {
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
  GTEST_SKIP() << "the sanitizer takes memory of its own";
#endif
  constexpr size_t kMb = 1 << 20;
  constexpr int kCount = 16;
  clk::TestTime time;
  ::operator delete(::operator new(31 * kMb));  // from now on, the heap doesn't map smaller ones
  const long before = ResidentMb();
  std::vector<std::unique_ptr<char[]>> others;  // keep the heap from shrinking
  {
    std::list<Arena> arenas;
    for (int i = 0; i < kCount; ++i) {
      // Asks for 30 MB but touches only 8, so that resident memory shows whether the untouched
      // rest costs anything.
      memset(arenas.emplace_back(ArenaDbg::TagMisc).Allocate(30 * kMb), 1, 8 * kMb);
      memset(arenas.back().Allocate(8 * kMb), 1, 8 * kMb);
      others.push_back(std::make_unique<char[]>(100'000));
    }
    // Allows the 16 MB touched in each arena and 30 MB of slack, 286 in all. Sixteen fully
    // resident blocks of 30 MB would take 480.
    EXPECT_LT(ResidentMb(), before + 2 * 8 * kCount + 30);
  }
  // Eight spare blocks are left, and leave no room for spare ones of another size.
  {
    std::list<Arena> arenas;
    for (int i = 0; i < 100; ++i) {
      memset(arenas.emplace_back(ArenaDbg::TagMisc).Allocate(2 * kMb - 100), 1, 2 * kMb - 100);
    }
  }
  // Eight blocks with 8 MB in use each, and the same slack.
  EXPECT_LT(ResidentMb(), before + 8 * 8 + 30);
  // The spare blocks go back only as time passes, so each attempt moves the test clock on.
  EXPECT_TRUE(test::Eventually([&] {
    time.Advance(500);
    return ResidentMb() < before + 30;
  }));
}

TEST(SpareMemoryTest, GoesBackWhenNobodyNeedsIt) {
  if (!SpareMemory::kIsUsed) GTEST_SKIP() << "the sanitizer wants memory to be freed at once";
  clk::TestTime time;
  auto& spare = *new SpareMemory(3);
  const auto keep = [&spare] {
    SpareMemory::Block* chain = nullptr;
    // Each block is built in raw memory and points to the one before, so chain ends up as the head
    // of two blocks. Keep takes over the whole chain.
    for (int i = 0; i < 2; ++i) chain = new (::operator new(100)) SpareMemory::Block{chain};
    spare.Keep(chain);
  };
  EXPECT_EQ(spare.Take(), nullptr);
  for (int i = 0; i < 4; ++i) keep();
  // The store was made for three chains, so the fourth isn't kept.
  EXPECT_EQ(spare.chains(), 3);
  // One of them stays in use all the time.
  EXPECT_TRUE(test::Eventually([&] {
    SpareMemory::Block* const chain = spare.Take();
    EXPECT_NE(chain, nullptr);
    spare.Keep(chain);
    time.Advance(500);
    return spare.chains() == 1;
  }));
  // Now nobody takes the last chain any more, so it goes as well.
  EXPECT_TRUE(test::Eventually([&] {
    time.Advance(500);
    return spare.chains() == 0;
  }));
}

// One thread takes the objects and another gives them back, so reuse works only if spare objects
// pass between threads. Each thread is joined before the next starts, so the containers need no
// lock.
TEST(SpareMemoryTest, ObjectsGoRoundBetweenThreads) {
  if (!SpareMemory::kIsUsed) GTEST_SKIP() << "the sanitizer wants memory to be freed at once";
  struct Object {
    char bytes[100];
  };
  constexpr size_t kCount = 1000;
  std::set<void*> seen;
  for (int round = 0; round < 20; ++round) {
    std::vector<void*> objects(kCount);
    std::thread([&] {
      for (void*& object : objects) seen.insert(object = SpareObjects<Object>::Take());
    }).join();
    // No object may be handed out twice while it is in use.
    EXPECT_EQ(std::set<void*>(objects.begin(), objects.end()).size(), kCount);
    std::thread([&] {
      for (void* const object : objects) SpareObjects<Object>::Keep(object);
    }).join();
  }
  // Twenty rounds take 20,000 objects, yet may touch only 128 addresses more than one round needs.
  EXPECT_LE(seen.size(), kCount + 128);
}

TEST(SpareMemoryTest, ListsGoRoundBetweenThreads) {
  if (!SpareMemory::kIsUsed) GTEST_SKIP() << "the sanitizer wants memory to be freed at once";
  struct Element {
    char bytes[64];
  };
  using List = std::vector<Element, SpareAllocator<Element>>;
  std::optional<List> list;
  // Sizes on both sides of two limits: lists of 513 to 2048 elements, or just over 32 KiB up to
  // 128 KiB, must get the same memory again. For the others nothing is promised.
  for (const size_t size : {1, 2, 512, 513, 1024, 2048, 2049}) {
    const Element* former = nullptr;
    for (int round = 0; round < 3; ++round) {
      list.emplace(size);
      for (Element& e : *list) memset(e.bytes, 1, sizeof e.bytes);
      if (round > 0 && size > 512 && size <= 2048) {
        EXPECT_EQ(list->data(), former) << size;
      }
      former = list->data();
      // Frees the list in a thread that ends at once, so the memory must outlive that thread to be
      // found in the next round. The old pointer is only compared, not followed.
      std::thread([&] { list.reset(); }).join();
    }
  }
}

// A forked child may free the memory that it inherits, at the latest when it exits.
TEST(SpareMemoryTest, InAForkedChild) {
  if (!SpareMemory::kIsUsed) GTEST_SKIP() << "the sanitizer wants memory to be freed at once";
  struct Record {
    char bytes[48];
  };
  using Spare = SpareObjects<Record>;
  const auto use = [] {
    std::vector<void*> taken(300);
    for (void*& memory : taken) memory = Spare::Take();
    for (void* const memory : taken) Spare::Keep(memory);
  };
  // Fills the spare lists before the first fork, so that the child inherits objects to reuse.
  use();
  constexpr size_t kPage = 4096;
  auto& mapped = *new SpareMemory(1, kPage);
  std::atomic<bool> isOver{false};
  std::vector<std::thread> others;
  for (int i = 0; i < 3; ++i) {
    // These threads keep taking and giving back while the main thread forks, so a fork can come in
    // the middle of their work. The child has only the forking thread, and nobody there would
    // finish what the others began.
    others.emplace_back([&] {
      while (!isOver) use();
    });
  }
  int status = 0;
  for (int i = 0; i < 100 && status == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // If the child hangs, the signal ends it, and its status is no longer 0.
      alarm(10);
      use();
      void* const page =
          mmap(nullptr, kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
      mapped.Keep(new (page) SpareMemory::Block);
      // Take must find nothing, as the child has to free the page at once. _exit skips the exit
      // handlers inherited from the test program.
      _exit(mapped.Take() ? 1 : 0);  // nothing would free it later
    }
    waitpid(child, &status, 0);
  }
  EXPECT_EQ(status, 0);
  isOver = true;
  for (std::thread& other : others) other.join();
}

TEST(StringRefTest, OrderIsBytewise) {
  // In ascending order.
  const StringRef sorted[] = {StringRef(), "a", "ab", "abc", "abd", "b", "\xff"};
  for (size_t i = 0; i < std::size(sorted); ++i) {
    for (size_t j = 0; j < std::size(sorted); ++j) {
      // The result must be exactly -1, 0 or 1. "\xff" comes last only if bytes are compared as
      // unsigned.
      EXPECT_EQ(sorted[i].cmp(sorted[j]), i < j ? -1 : i > j) << i << ' ' << j;
    }
  }
  EXPECT_TRUE(StringRef().equals(""));
}

TEST(MurmurTest, KnownValues) {
  // Computed with an independent implementation in Python.
  const struct {
    const char* text;
    uint64_t seed, hash;
  } cases[] = {{"", 0x0, 0x0000000000000000},
               {"a", 0x0, 0x071717d2d36b6b11},
               {"a", 0x7fffffff, 0x43c977fe96f7f877},
               {"1234567", 0x1, 0xa53c8f05908f0328},
               {"12345678", 0x1, 0x890060166fadafa0},
               {"123456789", 0x1, 0x1c8ac7c7d0fc5cf9},
               {"fd00::2 and more than one block", 0x7fffffff, 0x917d9ca1a6c37a20}};
  for (const auto& c : cases) {
    // The hash works on blocks of 8 bytes, so lengths 7, 8 and 9 cover a tail alone, a block alone
    // and both. The last text has 31 bytes, three blocks and the longest tail.
    EXPECT_EQ(MurmurHash64A(c.text, static_cast<int>(strlen(c.text)), c.seed), c.hash) << c.text;
  }
}

TEST(HashTableTest, LatestOfEqualKeysComesFirst) {
  HashTableBase<const char*, int, hash_t, compare_t> table(7);
  for (int i = 1; i <= 3; ++i) table.Insert("same", i);
  table.Insert("other", 9);
  for (int i = 3; i >= 1; --i) {
    // The temporary string has another address than the literal, so keys must be compared by their
    // characters.
    EXPECT_EQ(table.Lookup(std::string("same").c_str()), i);
    EXPECT_EQ(table.size(), static_cast<uint32_t>(i + 1));
    EXPECT_TRUE(table.Remove("same"));
  }
  // A missing key gives 0, which can't be told from a stored 0.
  EXPECT_EQ(table.Lookup("same"), 0);
  EXPECT_FALSE(table.Remove("same"));
  EXPECT_EQ(table.Lookup("other"), 9);
}

TEST(HashTableTest, AgreesWithAMap) {
  HashTableBase<uint32_t, int, hash_uint_t, compare_uint_t> table(31);
  std::unordered_map<uint32_t, int> model;
  uint32_t key = 1;
  for (int i = 1; i < 10'000; ++i) {
    key = key * 1103515245 + 12345;
    // Only 256 different keys occur, so they keep coming back: a key that is present is removed,
    // an absent one inserted.
    const uint32_t k = key >> 16 & 255;
    if (model.erase(k)) {
      ASSERT_TRUE(table.Remove(k));
    } else {
      table.Insert(k, i);
      model[k] = i;
    }
  }
  size_t seen = 0;
  table.ForEach([&](uint32_t k, int v) {
    EXPECT_EQ(model.at(k), v);
    ++seen;
  });
  // Together with the check of each pair, an equal count shows that none is missing or visited
  // twice.
  EXPECT_EQ(seen, model.size());
}

TEST(AeHashTableTest, TimesOnlyRise) {
  AeHashTable table;
  table.AddOrModify(5, 100);
  // An earlier time must not shorten an entry that is already there.
  table.AddOrModify(5, 50);
  EXPECT_EQ(table.GetBlacklistTime(5), 100u);
  table.AddOrModify(5, 200);
  EXPECT_EQ(table.GetBlacklistTime(5), 200u);
  table.Remove(5);
  EXPECT_EQ(table.GetBlacklistTime(5), 0u);
}

// The address sanitizer notices buffers that are freed twice or never.
TEST(IovArrayTest, OwnedBuffersGoWithTheArray) {
  IovArray owned(true);
  char* taken = nullptr;
  for (int i = 1; i <= 20; ++i) {
    char* buffer = owned.AddIov(i);
    memset(buffer, i, i);
    if (i == 10) taken = buffer;
  }
  EXPECT_EQ(owned.niovs(), 20);
  // Indexes start at 0, so the nineteenth buffer, of 19 bytes, is at 18.
  EXPECT_EQ(owned.iov(18)->iov_len, 19u);
  EXPECT_EQ(*static_cast<char*>(owned.iov(18)->iov_base), 19);
  // Makes the array give up the tenth buffer, which the test then frees itself. Without this it
  // would be freed twice.
  owned.ResetIov(9);
  delete[] taken;

  char mine[4];
  // This array must not free its buffers: mine is on the stack.
  IovArray borrowed(false);
  borrowed.AddIov(mine, sizeof(mine));
}

TEST(ThreadLocalStoreTest, EachBlockIsDestroyedOnce) {
  static int destroyed;
  // The blocks hold 1, 10 and 100, so the sum tells which were destroyed and whether one was
  // destroyed twice. It is reset because a static keeps its value when the test is repeated.
  destroyed = 0;
  static ThreadLocalStore& store =
      *new ThreadLocalStore([](void* p) { destroyed += *static_cast<int*>(p); });
  std::thread([] {
    EXPECT_EQ(store.getLocalStore(), nullptr);
    int* block = static_cast<int*>(store.createLocalStore(sizeof(int)));
    EXPECT_EQ(*block, 0);
    *block = 1;
    EXPECT_EQ(store.getLocalStore(), block);
  }).join();
  // The end of the thread destroyed its block, with no call from the test.
  EXPECT_EQ(destroyed, 1);

  *static_cast<int*>(store.createLocalStore(sizeof(int))) = 10;
  store.deleteLocalStore();
  // With no block left, a second call does nothing.
  store.deleteLocalStore();
  EXPECT_EQ(destroyed, 11);
  *static_cast<int*>(store.createLocalStore(sizeof(int))) = 100;
  ThreadLocalStore::deleteAllLocalStoreForThread();
  EXPECT_EQ(destroyed, 111);
  EXPECT_EQ(store.getLocalStore(), nullptr);
}

}  // namespace
}  // namespace vexa::fs
