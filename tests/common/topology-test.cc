#include "fs/common/topology.h"

#include <gtest/gtest.h>

#include <set>

namespace vexa::fs {
namespace {

TEST(Topology, Distances) {
  struct Case {
    const char* from;
    const char* to;
    int distance;
  };
  const Case cases[] = {
      {"/rackA/node1", "/rackA/node1", 0},
      {"/rackA/node1", "/rackA/node2", 2},
      {"/rackA/node1", "/rackB/node5", 4},
      {"/rackA", "/rackA/node1", 1},
      {"/a/b", "/a/bc", 2},
      {"/a", "/a/b/c", 2},
      {"/a/b", "/c", 3},
      {"", "/a", 1000},
      {"a/b", "/a", 1000},
      {"/a", "a", 1000},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Topology::GetDistance(c.from, c.to), c.distance) << c.from << " " << c.to;
    EXPECT_EQ(Topology::GetDistance(c.to, c.from), c.distance) << c.to << " " << c.from;
  }
}

TEST(Topology, NearestFirst) {
  std::set<std::vector<int>> orders;
  for (int i = 0; i < 1000; ++i) orders.insert(Topology::NearestFirst({4, 2, 1000, 2, 4, 2}));
  EXPECT_EQ(orders.size(), 6u) << "every order of the three nearest";
  for (const std::vector<int>& o : orders) {
    EXPECT_EQ((std::vector<int>{o.begin() + 3, o.end()}), (std::vector<int>{0, 4, 2}));
  }
  EXPECT_EQ(Topology::NearestFirst({1000, 1000, 1000}), (std::vector<int>{0, 1, 2}));
  EXPECT_TRUE(Topology::NearestFirst({}).empty());
}

}  // namespace
}  // namespace vexa::fs
