// Pages for file data, and how buffers are described with them.

#include "fs/client/fileclient/cc/data/pagepool.h"

#include <gtest/gtest.h>
#include <sys/shm.h>

#include <cerrno>
#include <numeric>
#include <set>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {
namespace {

// Checks the sources of pages for file data and the lists of buffers built over them. The PagePool
// tests cut a buffer at page borders, select part of a list and reuse heap pages. The Segment
// tests use one shared-memory segment that is set up once for the suite, so each has to return
// what it takes, or the next would find fewer pages.
std::vector<size_t> Lengths(const iovec* iov, int n) {
  std::vector<size_t> lengths;
  for (int i = 0; i < n; ++i) lengths.push_back(iov[i].iov_len);
  return lengths;
}

TEST(PagePool, BuffersAreCutAtPagesOfTheFile) {
  char buffer[20000];
  iovec iov[8];
  // The buffer starts at file offset 4096, halfway into a page of 8192 bytes: 4096 bytes finish
  // that page, 8192 fill the next and 7712 remain. With room for two entries it stops after two.
  const int n = fillIov(iov, 8, buffer, 4096, sizeof buffer);
  EXPECT_EQ(Lengths(iov, n), (std::vector<size_t>{4096, 8192, 7712}));
  EXPECT_EQ(iov[2].iov_base, buffer + 12288);
  EXPECT_EQ(PagesIn(4096, sizeof buffer), 3);
  EXPECT_EQ(fillIov(iov, 2, buffer, 4096, sizeof buffer), 2);
  EXPECT_EQ(fillIov(iov, 8, buffer, 4096, 0), 0);
}

TEST(PagePool, PartsOfBufferLists) {
  char a[10], b[10], c[10];
  const iovec from[] = {{a, 10}, {b, 10}, {c, 10}};
  // The length counts from behind the skipped bytes: skip 5 and length 16 give the last 5 bytes of
  // a, all 10 of b and 1 of c. If the list ends first, as with skip 25 and length 100, the result
  // is shorter.
  const struct {
    int room;
    size_t skip, length;
    std::vector<size_t> lengths;
    const void* first;
  } cases[] = {
      {4, 0, 30, {10, 10, 10}, a},   {4, 10, 5, {5}, b},     {4, 5, 15, {5, 10}, a + 5},
      {4, 5, 16, {5, 10, 1}, a + 5}, {1, 5, 16, {5}, a + 5}, {4, 25, 100, {5}, c + 5},
      {4, 30, 1, {}, nullptr},       {4, 3, 0, {}, nullptr}, {0, 3, 9, {}, nullptr},
  };
  for (const auto& c : cases) {
    iovec to[4];
    const int n = CopyIovUpto(to, c.room, from, 3, c.skip, c.length);
    EXPECT_EQ(Lengths(to, n), c.lengths) << "skip " << c.skip << " length " << c.length;
    EXPECT_EQ(n > 0 ? to[0].iov_base : nullptr, c.first);
  }
}

TEST(PagePool, FreedHeapPagesServeAgain) {
  iovec iov[100];
  AllocRegIov(iov, 100);
  std::set<void*> pages;
  for (iovec& i : iov) {
    memset(i.iov_base, 0xaa, i.iov_len);
    pages.insert(i.iov_base);
  }
  EXPECT_EQ(pages.size(), 100u);
  uint8_t* const one = static_cast<uint8_t*>(iov[50].iov_base);
  // Held back, so that 99 pages are free and one is in use. With a limit of 0 just those 99 can be
  // had; with 101 there is room for one new page besides, hence 100 but not 101.
  iov[50] = {};
  FreeRegIov(iov, 100);
  FreeRegIov(iov, 100);  // they are empty now
  SetMaxCachedPages(0);
  EXPECT_TRUE(CanAllocCachedPages(99));
  EXPECT_FALSE(CanAllocCachedPages(100));
  EXPECT_FALSE(CanAllocCachedPages(-1));
  SetMaxCachedPages(101);
  EXPECT_TRUE(CanAllocCachedPages(100));
  EXPECT_FALSE(CanAllocCachedPages(101));
  uint8_t* const again = AllocOnePage();
  EXPECT_EQ(pages.count(again), 1u);
  FreeOnePage(again);
  FreeOnePage(one);
  FreeOnePage(nullptr);
}

// The process's segment has 10 pages, of which reading ahead may take 2, and 40 for large pages.
class Segment : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_EQ(shmem.Init(50, 2, 40), 0);
    largePagePool.Init(40);
  }
};

TEST_F(Segment, ServersCanAttachIt) {
  auto* const theirs = static_cast<uint8_t*>(shmat(shmem.GetShmid(), nullptr, 0));
  ASSERT_NE(theirs, reinterpret_cast<uint8_t*>(-1));
  uint8_t* const page = shmem.AllocPage();
  theirs[shmem.GetPageIndex(page) * size_t{kPageSize} + 5] = 77;
  EXPECT_EQ(page[5], 77);
  shmem.FreePage(page);
  shmdt(theirs);
}

TEST_F(Segment, GivesAllOrNone) {
  iovec iov[10], more[3];
  ASSERT_TRUE(shmem.AllocIov(iov, 8));
  EXPECT_FALSE(shmem.AllocIov(more, 3));
  // The refused request for 3 must have kept neither of the two remaining pages, or these calls
  // would fail.
  uint8_t* const ahead[] = {shmem.AllocRAPage(), shmem.AllocRAPage()};
  EXPECT_TRUE(ahead[0] && ahead[1]);
  EXPECT_EQ(shmem.AllocPage(), nullptr);
  shmem.FreeIov(iov, 8);
  EXPECT_EQ(shmem.AllocRAPage(), nullptr);  // the share is used up
  for (uint8_t* page : ahead) shmem.FreeRAPage(page);
  std::set<void*> pages;
  ASSERT_TRUE(shmem.AllocIov(iov, 10));
  for (const iovec& i : iov) pages.insert(i.iov_base);
  EXPECT_EQ(pages.size(), 10u);
  EXPECT_TRUE(shmem.IovecUsesOnlyShmem(iov, 10));
  shmem.FreeIov(iov, 10);
}

TEST_F(Segment, KnowsItsBounds) {
  uint8_t* const end = shmem.base() + shmem.size();
  EXPECT_TRUE(shmem.Contains(end - 1, 1));
  EXPECT_FALSE(shmem.Contains(end - 1, 2));
  EXPECT_FALSE(shmem.Contains(end, 0));
  EXPECT_FALSE(shmem.Contains(shmem.base() - 1, 1));
  // Adding this length to the address would wrap around and seem to end inside the segment.
  EXPECT_FALSE(shmem.Contains(shmem.base(), SIZE_MAX));
  EXPECT_FALSE(Shmem().Contains(nullptr, 0));
}

// A server may still write to these pages, so they aren't reused until it must have given up.
TEST_F(Segment, PagesOfFailedTransfersRest) {
  clk::TestTime time;
  StagingPages pages;
  // Takes the whole segment, so that a page handed out before the time is up would be noticed, and
  // More has to turn to the heap.
  EXPECT_TRUE(pages.AllocShm(10));
  pages.FreeLater();
  EXPECT_EQ(pages.size(), 0);
  EXPECT_EQ(shmem.AllocPage(), nullptr);
  pages.More(3);
  EXPECT_FALSE(pages.fromShm());
  pages.Free();
  time.Advance((RpcBinding::timeoutSeconds_ + 1) * 1000);
  uint8_t* page = nullptr;
  while (!page) page = shmem.AllocPage();
  shmem.FreePage(page);
}

TEST_F(Segment, LargePages) {
  uint64_t pages[5];
  // A large page has 131072 bytes, or 16 pages of 8192, so 40 give 2 and leave 8 over. The call
  // returns how many it could supply.
  ASSERT_EQ(largePagePool.BulkAlloc(5, pages), 2);  // 40 small ones hold two and a half
  EXPECT_EQ(largePagePool.BulkAlloc(1, pages + 2), 0);
  EXPECT_EQ(std::max(pages[0], pages[1]) - std::min(pages[0], pages[1]), 131072u);
  uint8_t* base;
  size_t size;
  largePagePool.GetInfo(&base, &size);
  EXPECT_EQ(base, shmem.base() + 10 * size_t{kPageSize});
  EXPECT_EQ(size, 262144u);
  largePagePool.BulkFree(2, pages);
  EXPECT_EQ(largePagePool.BulkAlloc(2, pages), 2);
  largePagePool.BulkFree(2, pages);
}

}  // namespace
}  // namespace vexa::fs
