// What the programs of all servers share, so replicas are always up to date. A server may still
// only answer according to its role for a container.
#pragma once

#include <string>

#include "tests/cluster/store/buckets.h"
#include "tests/cluster/store/chunk.h"
#include "tests/cluster/store/feeds.h"
#include "tests/cluster/store/places.h"
#include "tests/cluster/store/table.h"
#include "tests/cluster/store/tree.h"
#include "tests/cluster/store/users.h"

namespace vexa::cluster {

class Orders;

struct Store {
  Places places;
  Users users;
  ChunkTable chunks;
  TabletIndex tablets;  // declared before the tree, whose tables remove theirs
  Tree tree{&places, &chunks};
  Feeds feeds;
  Buckets buckets;

  // Adds an empty volume; see Places::AddVolume.
  void AddVolume(const std::string& name, int containers) VEXA_EXCLUDES(tree.mutex);
  void AddOrders(Orders* orders);
};

}  // namespace vexa::cluster
