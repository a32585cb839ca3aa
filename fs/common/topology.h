// How near servers are to this node, according to their places in the cluster's topology tree, such
// as "/data/rack7/node12".
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

namespace vexa::fs {

// The templates take the ZUVE's messages, which their callers include anyway.
class Topology {
 public:
  static constexpr int kUnknown = 1000;

  // The number of edges between two places; kUnknown unless both begin with "/".
  static int GetDistance(std::string_view from, std::string_view to);

  // The order in which to try servers at these distances: the nearest first. Equally near servers
  // at the front are shuffled, which spreads the load; all others keep their order.
  static std::vector<int> NearestFirst(const std::vector<int>& distances);

  // Sorts a container's active servers into the order in which a client at this place tries them.
  // Those that the ZUVE can't reach are at the end of the list, and stay there.
  template <typename ContainerInfo>
  static void SortActiveServers(ContainerInfo* container, std::string_view client) {
    const auto& active = container->aservers();
    const auto& unreachable = container->unreachableservers();
    const auto reachable = std::max<int>(active.size() - unreachable.size(), 0);
    auto sorted = *container->mutable_aservers();
    sorted.Clear();
    for (const int i : ServersNearestFirst(active, reachable, client)) *sorted.Add() = active[i];
    for (const int i : ServersNearestFirst(unreachable, unreachable.size(), client)) {
      *sorted.Add() = unreachable[i];
    }
    container->mutable_aservers()->Swap(&sorted);
  }

  // The same for the mirrors of a volume. Mirrors whose data is much older than the newest one's
  // are dropped.
  template <typename ContainerRootLookupResponse>
  static void SortMirrorContainers(ContainerRootLookupResponse* response, std::string_view client) {
    const auto& containers = response->mirrorcontainers();
    const auto& volumes = response->mirrorvolprops();
    if (containers.size() < 2 || containers.size() != volumes.size()) return;
    std::vector<int64_t> createdMs;
    std::vector<int> distances;
    for (const auto& v : volumes) {
      createdMs.push_back(static_cast<int64_t>(v.mirrorinfo().datasrcsnapcreatetimemillis()));
      distances.push_back(GetDistance(client, v.topology().topologyrestricted()));
    }
    auto sortedContainers = containers;
    auto sortedVolumes = volumes;
    sortedContainers.Clear();
    sortedVolumes.Clear();
    for (const int i : FreshMirrorsNearestFirst(createdMs, distances)) {
      *sortedContainers.Add() = containers[i];
      *sortedVolumes.Add() = volumes[i];
    }
    response->mutable_mirrorcontainers()->Swap(&sortedContainers);
    response->mutable_mirrorvolprops()->Swap(&sortedVolumes);
  }

 private:
  template <typename Servers>
  static std::vector<int> ServersNearestFirst(const Servers& servers, int count,
                                              std::string_view client) {
    std::vector<int> distances;
    for (int i = 0; i < count; ++i) distances.push_back(GetDistance(client, servers[i].topology()));
    return NearestFirst(distances);
  }
  static std::vector<int> FreshMirrorsNearestFirst(const std::vector<int64_t>& createdMs,
                                                   std::vector<int> distances);
};

}  // namespace vexa::fs
