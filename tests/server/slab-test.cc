/*
 * Checks how many freed objects a Slab keeps for reuse, and what a WASlab reports about those in
 * use.
 */
#include "fs/server/common/slab.h"

#include <gtest/gtest.h>

#include "fs/proto/common.pb.h"

namespace vexa::fs {
namespace {

// alive counts the constructed objects, which tells kept ones from destroyed ones.
struct TestWA {
  static inline int alive = 0;

  TestWA() { ++alive; }
  ~TestWA() { --alive; }

  WADebugInfo dbgInfo;
  void* cbarg = nullptr;
  TestWA* next = nullptr;
  ListLink<TestWA> activeLink;
  char state[1000];
};

TEST(Slab, KeepsIdleObjectsWithinItsBudget) {
  {
    Slab<TestWA> slab("Test");
    // By default, idle objects may take up 1 MiB.
    EXPECT_EQ(static_cast<int>((1 << 20) / sizeof(TestWA)), slab.maxFreeCount());
    slab.set_maxFreeCount(2);
    TestWA* const a = slab.Allocate();
    TestWA* const b = slab.Allocate();
    TestWA* const c = slab.Allocate();
    a->state[0] = 'a';
    slab.Free(b);
    slab.Free(a);
    // b and a already fill the budget of 2, so c is destroyed at once.
    slab.Free(c);
    EXPECT_EQ(2, TestWA::alive);
    EXPECT_EQ(a, slab.Allocate());  // the last one that was freed, unchanged
    EXPECT_EQ('a', a->state[0]);
    EXPECT_EQ(1, slab.activeCount());
    EXPECT_EQ(1, slab.availCount());
    // Only b is idle now; a is in use and survives.
    slab.Shrink();
    EXPECT_EQ(0, slab.availCount());
    EXPECT_EQ(1, TestWA::alive);
    slab.Free(a);
  }
  EXPECT_EQ(0, TestWA::alive);
}

TEST(WASlab, ReportsWhereOperationsStand) {
  WASlab<TestWA> slab("Test");
  TestWA* const first = slab.Allocate();
  TestWA* const silent = slab.Allocate();
  TestWA* const last = slab.Allocate();
  first->cbarg = &slab;
  // silent gets no stamp and isn't reported. The others are stamped in reverse, yet come out in
  // the order of their allocation.
  for (TestWA* wa : {last, first}) wa->dbgInfo.Stamp({"file.cc", wa == first ? 1 : 3});

  ThreadInfos infos;
  slab.FillThreadInfos(&infos);
  ASSERT_EQ(2, infos.size());
  EXPECT_EQ("Test", infos[0].threadid());
  EXPECT_EQ(reinterpret_cast<uint64_t>(&slab), infos[0].cbarg());
  EXPECT_EQ(1, infos[0].stacks(0).lineno());
  EXPECT_EQ("file.cc", infos[1].stacks(0).filename());
  EXPECT_EQ(3, infos[1].stacks(0).lineno());

  slab.Free(first);
  slab.Free(silent);
  EXPECT_EQ(last, slab.FirstActive());
  EXPECT_EQ(nullptr, slab.NextActive(last));
  slab.Free(last);
  TestWA* const again = slab.Allocate();
  // An object must not bring the stamp of an earlier operation into its next use.
  EXPECT_EQ(0, again->dbgInfo.stackValid);
  slab.Free(again);
}

}  // namespace
}  // namespace vexa::fs
