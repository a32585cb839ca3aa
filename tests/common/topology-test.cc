/*
 * Checks how far apart two places in a tree of slash-separated paths are, and the orders that
 * follow from it: indexes by distance, the servers of a container, and the containers of a
 * mirrored volume. The two sorting functions are called with plain structs, which offer just the
 * accessors that the sorting calls. Ties may come out in random order, so the tests either collect
 * many results or use distances that differ.
 */
#include "fs/common/topology.h"

#include <gtest/gtest.h>

#include <set>

namespace vexa::fs {
namespace {

// A distance counts the steps up to the common parent and down again: /rackA/node1 to /rackB/node5
// is two up and two down, so 4. Whole components are compared, so /a/b and /a/bc are siblings at
// 2. If either path is empty or lacks the leading slash, the result is 1000.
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

// The result holds indexes into the argument. Indexes 1, 3 and 5 share the smallest distance 2 and
// may come in 3! = 6 orders, all of which should turn up in 1000 calls.
TEST(Topology, NearestFirst) {
  std::set<std::vector<int>> orders;
  for (int i = 0; i < 1000; ++i) orders.insert(Topology::NearestFirst({4, 2, 1000, 2, 4, 2}));
  EXPECT_EQ(orders.size(), 6u) << "every order of the three nearest";
  for (const std::vector<int>& o : orders) {
    // Iterators don't convert to int, so the braces copy a range here. Behind the shuffled three,
    // 0 and 4 keep their order at distance 4, and 2 is last.
    EXPECT_EQ((std::vector<int>{o.begin() + 3, o.end()}), (std::vector<int>{0, 4, 2}));
  }
  EXPECT_EQ(Topology::NearestFirst({1000, 1000, 1000}), (std::vector<int>{0, 1, 2}));
  EXPECT_TRUE(Topology::NearestFirst({}).empty());
}

// Has the parts of the ZUVE's messages that the sorting uses.
template <typename T>
struct List : std::vector<T> {
  using std::vector<T>::vector;
  int size() const { return static_cast<int>(std::vector<T>::size()); }
  const T& operator[](int i) const { return this->data()[i]; }
  void Clear() { this->clear(); }
  T* Add() { return &this->emplace_back(); }
  void Swap(List* other) { this->swap(*other); }
};

struct Place {
  std::string path;
  int64_t createdMs = 0;
  const std::string& topology() const { return path; }
};

struct Container {
  List<Place> active, unreachable;
  const List<Place>& aservers() const { return active; }
  List<Place>* mutable_aservers() { return &active; }
  const List<Place>& unreachableservers() const { return unreachable; }
};

struct Volume {
  Place place;
  const Volume& mirrorinfo() const { return *this; }
  const Volume& topology() const { return *this; }
  int64_t datasrcsnapcreatetimemillis() const { return place.createdMs; }
  const std::string& topologyrestricted() const { return place.path; }
};

struct Mirrors {
  List<int> containers;
  List<Volume> volumes;
  const List<int>& mirrorcontainers() const { return containers; }
  const List<Volume>& mirrorvolprops() const { return volumes; }
  List<int>* mutable_mirrorcontainers() { return &containers; }
  List<Volume>* mutable_mirrorvolprops() { return &volumes; }
};

std::string Paths(const List<Place>& places) {
  std::string out;
  for (const Place& p : places) out += p.path + " ";
  return out;
}

TEST(Topology, ActiveServers) {
  Container c{{{"/b/3"}, {"/a/2"}, {"/a/1"}, {"/a/9"}, {"/b/9"}}, {{"/b/9"}, {"/a/9"}}};
  // From /a/1 the reachable servers are at 0, 2 and 4. The unreachable ones follow, sorted among
  // themselves. No distance occurs twice in a group, so one order is right.
  Topology::SortActiveServers(&c, "/a/1");
  EXPECT_EQ(Paths(c.active), "/a/1 /a/2 /b/3 /a/9 /b/9 ");
  Container odd{{{"/a/1"}}, {{"/b/9"}, {"/a/9"}}};
  Topology::SortActiveServers(&odd, "/a/1");
  EXPECT_EQ(Paths(odd.active), "/a/9 /b/9 ");
}

TEST(Topology, Mirrors) {
  constexpr int64_t kHour = 3600 * 1000, kNow = 1000 * kHour;
  Mirrors m{{1, 2, 3, 4},
            {{{"/b", kNow - kHour}}, {{"/a/1", kNow - kHour - 1}}, {{"/a", kNow}}, {{"", kNow}}}};
  // No clock is passed, so age counts from the newest volume. Container 2 is one millisecond over
  // an hour older and drops out, though it is nearest; container 1, at exactly an hour, stays. The
  // rest are at distances 1, 3 and 1000.
  Topology::SortMirrorContainers(&m, "/a/1");
  EXPECT_EQ(m.containers, (List<int>{3, 1, 4})) << "without the one that is too old";
  EXPECT_EQ(m.volumes[1].place.path, "/b");
  // Two containers but one volume: both containers stay.
  Mirrors uneven{{1, 2}, {{{"/b", kNow}}}};
  Topology::SortMirrorContainers(&uneven, "/a/1");
  EXPECT_EQ(uneven.containers.size(), 2);
}

}  // namespace
}  // namespace vexa::fs
