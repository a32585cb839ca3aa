/*
 * Runs random operations on the tree and the range map and compares the results with a simple
 * model: std::map for the tree, a list searched from end to end for the ranges. Fixed seeds make a
 * failing run repeatable. The last test spells out the borders of ranges by hand.
 */
#include "fs/server/db/rangemap.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace vexa::fs {
namespace {

// Up to 3 bytes out of 4 choices give only 1 + 4 + 16 + 64 = 85 keys, so repeats are frequent.
// Zero bytes and bytes above 0x7f expose comparisons that stop at a zero or treat char as signed.
std::string RandomKey(std::mt19937& rng) {
  std::string key(rng() % 4, 0);
  for (char& c : key) c = "\0a\x7f\xff"[rng() % 4];
  return key;
}

class RBTreeTest : public testing::TestWithParam<bool> {};

TEST_P(RBTreeTest, AgreesWithAMap) {
  Arena arena(ArenaDbg::TagMisc);
  RBTree<int> tree(GetParam() ? &arena : nullptr);
  std::map<std::string, int> model;
  std::mt19937 rng(1);
  for (int i = 0; i < 20'000; ++i) {
    // The tree has to copy the key, which is freed after the call.
    const std::string key = RandomKey(rng);
    const auto found = model.find(key);
    switch (rng() % 6) {
      case 0:
        // Like emplace, Put leaves the value of an existing key alone and returns false.
        ASSERT_EQ(tree.Put(key, i), model.emplace(key, i).second);
        break;
      case 1:
        tree.GetOrInsert(key) += i;
        model[key] += i;
        break;
      case 2:
        ASSERT_EQ(tree.Remove(key), model.erase(key) == 1);
        break;
      case 3: {
        const int* value = tree.Get(key);
        ASSERT_EQ(value != nullptr, found != model.end());
        if (value) {
          ASSERT_EQ(*value, found->second);
        }
        break;
      }
      case 4: {
        StringRef k = key;
        const int* value = tree.NGet(&k);
        const auto next = model.lower_bound(key);
        ASSERT_EQ(value != nullptr, next != model.end());
        // A hit moves k to the key found, the first at or after it; a miss leaves k unchanged.
        // PGet below does the same with the last key at or before it.
        ASSERT_EQ(k.view(), value ? next->first : key);
        break;
      }
      case 5: {
        StringRef k = key;
        const int* value = tree.PGet(&k);
        const auto above = model.upper_bound(key);
        ASSERT_EQ(value != nullptr, above != model.begin());
        ASSERT_EQ(k.view(), value ? std::prev(above)->first : key);
        break;
      }
    }
    ASSERT_EQ(tree.size(), model.size());
  }
  auto expected = model.begin();
  for (const auto& [key, value] : tree) {
    ASSERT_EQ(key.view(), expected->first);
    ASSERT_EQ(value, (expected++)->second);
  }
}

INSTANTIATE_TEST_SUITE_P(HeapAndArena, RBTreeTest, testing::Bool());

TEST(RangeMapTest, AgreesWithAListOfRanges) {
  struct Range {
    std::string start, end;
    int id;
    bool Holds(const std::string& key) const { return start <= key && (end.empty() || key < end); }
  };
  std::vector<Range> model;
  RangeMap<int> map;
  std::mt19937 rng(2);
  for (int i = 0; i < 30'000; ++i) {
    std::string start = RandomKey(rng), end = RandomKey(rng);
    if (!end.empty() && end < start) swap(start, end);
    const Range asked{start, end, i};
    // Equal ends ask for the range that holds this one key. Two empty strings mean all keys
    // instead, as an empty end is no limit.
    const bool point = start == end && !end.empty();
    const Range* first = nullptr;
    for (const Range& r : model) {
      const bool overlaps =
          r.Holds(start) || (!point && r.start >= start && (end.empty() || r.start < end));
      if (overlaps && (!first || r.start < first->start)) first = &r;
    }
    const int* found = map.FindFirstInRange(start, end);
    ASSERT_EQ(found ? *found : -1, first ? first->id : -1);

    if (rng() % 3 == 0 && !model.empty()) {
      const size_t victim = rng() % model.size();
      // Remove needs the exact end; with a different one, the range stays.
      ASSERT_FALSE(map.Remove(model[victim].start, model[victim].end + "x"));
      ASSERT_TRUE(map.Remove(model[victim].start, model[victim].end));
      model.erase(model.begin() + victim);
    } else if (!point) {
      // Insert has to refuse exactly those ranges for which the search above found an overlap.
      ASSERT_EQ(map.Insert(start, end, i), first == nullptr);
      if (!first) model.push_back(asked);
    }
    ASSERT_EQ(map.Count(), model.size());
  }
}

TEST(RangeMapTest, EndsAreExclusive) {
  RangeMap<int> map;
  ASSERT_TRUE(map.Insert("b", "d", 1));
  ASSERT_TRUE(map.Insert("f", "", 2));
  // 0 means that nothing is found. "d" is the end of the first range and so outside it, while "z"
  // lies in the second, which has no end.
  const struct {
    const char *start, *end;
    int found;
  } cases[] = {{"c", "c", 1}, {"d", "d", 0}, {"d", "g", 2}, {"a", "b", 0},
               {"z", "z", 2}, {"", "", 1},   {"", "b", 0},  {"e", "", 2}};
  for (const auto& c : cases) {
    const int* found = map.FindFirstInRange(c.start, c.end);
    EXPECT_EQ(found ? *found : 0, c.found) << c.start << '-' << c.end;
  }
}

}  // namespace
}  // namespace vexa::fs
