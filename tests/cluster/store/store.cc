/*
 * Sets up the state that the servers share, and lets text orders change it while they run.
 * AddVolume registers a volume with places and then builds its root in the tree. AddOrders wraps
 * this and a few changes to places and users as orders, which return an error text or an empty
 * string.
 */
#include "tests/cluster/store/store.h"

#include <iterator>

#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

void Store::AddVolume(const std::string& name, int containers) {
  const Volume volume = places.AddVolume(name, containers);
  fs::MutexLock lock(tree.mutex);
  tree.MakeRoot(volume);
  int ignored;
  // Links the new root to the directory where the volume is mounted, so that its parent is found
  // there.
  if (volume.mountDir.cid != 0) {
    tree.Find({volume.root, kRootInode, kRootUniq}, &ignored)->parent = volume.mountDir;
  }
}

// The orders capture this store, so it has to outlive them.
void Store::AddOrders(Orders* orders) {
  orders->Add("volume NAME CONTAINERS",
              "a new volume, also in the place of an old one of that name",
              [this](std::istream& words, Orders::Lines*) {
                std::string name;
                int containers = 0;
                words >> name >> containers;
                // A missing or malformed number leaves 0 and ends here, too.
                if (containers < 1) return "a volume needs containers";
                AddVolume(name, containers);
                return "";
              });
  orders->Add("place CID NAME...", "the file servers of a container, its master first",
              [this](std::istream& words, Orders::Lines*) {
                uint32_t container = 0;
                words >> container;
                const std::vector<std::string> names{std::istream_iterator<std::string>(words), {}};
                return places.Move(container, names) ? "" : "no such container";
              });
  orders->Add("elections 0|1", "0: containers whose master dies have none until 1",
              [this](std::istream& words, Orders::Lines*) {
                bool allowed = true;
                words >> allowed;
                places.HoldElections(!allowed);
                return "";
              });
  orders->Add("user NAME UID GID...", "one more user", [this](std::istream& words, Orders::Lines*) {
    Person person;
    words >> person.name >> person.uid;
    person.gids.assign(std::istream_iterator<uint32_t>(words), {});
    // A malformed UID fails the stream, so no group is read and this catches it as well.
    if (person.gids.empty()) return "a user needs a group";
    users.Add(person);
    return "";
  });
}

}  // namespace vexa::cluster
