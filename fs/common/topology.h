// How near servers are to this node, by their places in the cluster's topology tree, such as
// "/data/rack7/node12".
#pragma once

#include <string_view>
#include <vector>

namespace vexa::fs {

class Topology {
 public:
  static constexpr int kUnknown = 1000;

  // The edges between two places; kUnknown unless both begin with "/".
  static int GetDistance(std::string_view from, std::string_view to);

  // The order in which to try servers at these distances: the nearest first. Equally near ones at
  // the front change places by chance, which spreads the load; all others keep their order.
  static std::vector<int> NearestFirst(const std::vector<int>& distances);
};

}  // namespace vexa::fs
