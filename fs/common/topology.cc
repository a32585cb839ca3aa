/*
 * Turns places in the topology tree into distances, and distances into an order of indexes.
 * Callers pass one distance per server or mirror and use the returned indexes to rearrange their
 * own lists. Mirrors go through the same sort, after those that are too old have been marked with
 * a distance of their own.
 */
#include "fs/common/topology.h"

#include <algorithm>
#include <numeric>
#include <random>

#include "fs/proto/common.pb.h"

namespace vexa::fs {

// Each "/" from the fork on is one edge. "/data/rack7/node12" and "/data/rack7/node15" share 17
// characters, fork at the "/" before "node", and are 1 + 1 = 2 apart.
int Topology::GetDistance(std::string_view from, std::string_view to) {
  if (!from.starts_with('/') || !to.starts_with('/')) return kUnknown;
  const size_t common = static_cast<size_t>(
      std::mismatch(from.begin(), from.end(), to.begin(), to.end()).first - from.begin());
  if (common == from.size() && common == to.size()) return 0;
  // Where the paths part: after the shorter one if that is an ancestor, else at the last "/" that
  // both have.
  const std::string_view longer = common == from.size() ? to : from;
  size_t fork = common;
  // The shared text may end inside a name: "/data/rack1" is no ancestor of "/data/rack12", so the
  // fork moves back to the "/" before "rack1".
  if (common != std::min(from.size(), to.size()) || longer[common] != '/') {
    fork = from.rfind('/', common - 1);
  }
  return static_cast<int>(std::count(from.begin() + fork, from.end(), '/') +
                          std::count(to.begin() + fork, to.end(), '/'));
}

std::vector<int> Topology::NearestFirst(const std::vector<int>& distances) {
  static thread_local std::minstd_rand random{std::random_device{}()};
  std::vector<int> order(distances.size());
  std::iota(order.begin(), order.end(), 0);
  const auto distance = [&](int i) { return distances[static_cast<size_t>(i)]; };
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return distance(a) < distance(b); });
  // Without a known distance there is no nearest group, so the given order stays.
  if (order.empty() || distance(order[0]) >= kUnknown) return order;
  const auto farther = std::find_if(order.begin(), order.end(),
                                    [&](int i) { return distance(i) > distance(order[0]); });
  std::shuffle(order.begin(), farther, random);
  return order;
}

std::vector<int> Topology::FreshMirrorsNearestFirst(const std::vector<int64_t>& createdMs,
                                                    std::vector<int> distances) {
  // Sorts behind kUnknown, so a fresh mirror at an unknown place is kept while a stale one is
  // dropped.
  constexpr int kStale = kUnknown + 1;
  const auto toleranceMs =
      static_cast<int64_t>(VexaClusterDefaults().mirrortimeskewtolerancesec()) * 1000;
  // Needs at least one mirror, and as many times as distances.
  const int64_t newest = *std::max_element(createdMs.begin(), createdMs.end());
  for (size_t i = 0; i < distances.size(); ++i) {
    if (createdMs[i] < newest - toleranceMs) distances[i] = kStale;
  }
  std::vector<int> order = NearestFirst(distances);
  std::erase_if(order, [&](int i) { return distances[static_cast<size_t>(i)] == kStale; });
  return order;
}

}  // namespace vexa::fs
