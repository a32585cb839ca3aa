// What the programs of all servers share: a replica is as new as its master. What a server may
// answer still depends on its part in the container.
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
  TabletIndex tablets;  // before the tree: its tables take theirs out
  Tree tree{&places, &chunks};
  Feeds feeds;
  Buckets buckets;

  // A new, empty volume; see Places::AddVolume.
  void AddVolume(const std::string& name, int containers) VEXA_EXCLUDES(tree.mutex);
  void AddOrders(Orders* orders);
};

}  // namespace vexa::cluster
