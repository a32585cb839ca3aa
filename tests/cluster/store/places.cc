/*
 * Keeps volumes, containers and hosts in maps under one lock, and picks the server that acts as
 * master. The first name in a container's servers is its master while hasMaster is true; Admit
 * tests this, and Elect and Move change it. SetHost records which servers run, and ReplaceMaster
 * and HoldElections rely on that through Elect. Lookups return copies, so what a caller holds may
 * since have changed.
 */
#include "tests/cluster/store/places.h"

#include <algorithm>
#include <cerrno>

namespace vexa::cluster {

Volume Places::AddVolume(const std::string& name, int containers) {
  fs::WriteLock lock(mutex_);
  Volume volume;
  volume.id = nextVolume_++;
  volume.name = name;
  volume.root = nextContainer_;
  for (auto& [id, older] : volumes_) {
    if (older.name != name) continue;
    older.name += ".old";
    // The new volume's ids are still empty, so the swap also unmounts the older one.
    std::swap(volume.mountDir, older.mountDir);
    std::swap(volume.mountPoint, older.mountPoint);
  }
  for (int i = 0; i < containers; ++i) {
    const uint32_t id = nextContainer_++;
    Container& container = containers_[id];
    container.id = id;
    container.volume = volume.id;
    container.servers = {"fs0", "fs1"};
    // The first volume, if it has 3 containers, gets 2049, 2050 and 2051, with fs0, fs1 and fs0 as
    // masters.
    if (i % 2 == 1) std::swap(container.servers[0], container.servers[1]);
    volume.containers.push_back(id);
  }
  return volumes_[volume.id] = volume;
}

std::optional<Volume> Places::FindVolume(const std::string& name) const {
  for (const Volume& volume : Volumes()) {
    if (volume.name == name) return volume;
  }
  return std::nullopt;
}

std::optional<Volume> Places::FindVolume(uint32_t id) const {
  fs::ReadLock lock(mutex_);
  const auto found = volumes_.find(id);
  return found == volumes_.end() ? std::nullopt : std::optional<Volume>(found->second);
}

std::optional<Volume> Places::VolumeOf(uint32_t container) const {
  const std::optional<Container> found = Find(container);
  return found ? FindVolume(found->volume) : std::nullopt;
}

std::vector<Volume> Places::Volumes() const {
  fs::ReadLock lock(mutex_);
  std::vector<Volume> all;
  for (const auto& [id, volume] : volumes_) all.push_back(volume);
  return all;
}

void Places::SetMount(const std::string& volume, const fs::Fid& dir, const fs::Fid& point) {
  fs::WriteLock lock(mutex_);
  for (auto& [id, candidate] : volumes_) {
    if (candidate.name != volume) continue;
    candidate.mountDir = dir;
    candidate.mountPoint = point;
  }
}

std::optional<Container> Places::Find(uint32_t container) const {
  fs::ReadLock lock(mutex_);
  const auto found = containers_.find(container);
  return found == containers_.end() ? std::nullopt : std::optional<Container>(found->second);
}

int Places::Admit(const std::string& server, uint32_t container, bool change) const {
  fs::ReadLock lock(mutex_);
  const auto found = containers_.find(container);
  if (found == containers_.end()) return ENODEV;
  const std::vector<std::string>& servers = found->second.servers;
  if (std::find(servers.begin(), servers.end(), server) == servers.end()) return ENODEV;
  if (!change) return 0;
  // In this order, a change to a snapshot gives ESRCH on a replica that isn't the master and EROFS
  // on the master, while reads are allowed on both.
  if (!found->second.hasMaster || servers.front() != server) return ESRCH;
  return container >= kFirstSnapshotContainer ? EROFS : 0;
}

uint32_t Places::NextForData(uint32_t container) {
  fs::WriteLock lock(mutex_);
  const auto found = containers_.find(container);
  if (found == containers_.end()) return container;
  // One turn counter serves all volumes: at turn 4 with 3 containers, 4 % 3 picks the second.
  // AddSnapshot doesn't extend this list, so snapshots get no new chunks.
  const std::vector<uint32_t>& all = volumes_[found->second.volume].containers;
  return all[turn_++ % all.size()];
}

bool Places::SameVolume(uint32_t container, uint32_t other) const {
  fs::ReadLock lock(mutex_);
  const auto first = containers_.find(container), second = containers_.find(other);
  return first != containers_.end() && second != containers_.end() &&
         first->second.volume == second->second.volume;
}

void Places::SetHost(const std::string& name, uint16_t port, bool running) {
  fs::WriteLock lock(mutex_);
  Host& host = hosts_[name];
  // hosts_[name] has already added the entry, so in an empty map the first host gets 7001. A
  // restart keeps the id, even on another port.
  if (host.id == 0) host.id = 7000 + hosts_.size();
  host.name = name;
  host.port = port;
  host.running = running;
  if (running) host.reported = false;
}

std::vector<Host> Places::Hosts() const {
  fs::ReadLock lock(mutex_);
  std::vector<Host> all;
  for (const auto& [name, host] : hosts_) all.push_back(host);
  return all;
}

Host Places::FindHost(const std::string& name) const {
  fs::ReadLock lock(mutex_);
  const auto found = hosts_.find(name);
  return found == hosts_.end() ? Host() : found->second;
}

bool Places::ReplaceMaster(uint32_t container, uint64_t failed) {
  fs::WriteLock lock(mutex_);
  const auto found = containers_.find(container);
  if (found == containers_.end()) return false;
  for (auto& [name, host] : hosts_) {
    if (host.id != failed) continue;
    if (host.running) return false;
    host.reported = true;
  }
  Container& place = found->second;
  // Another client's report may have come first, or the dead server wasn't the master here.
  if (place.hasMaster && hosts_[place.servers.front()].running) return true;
  // While elections are held, true means that the report was taken, not that there is a new
  // master; HoldElections(false) elects one later if a server runs.
  if (holdsElections_) place.hasMaster = false;
  return holdsElections_ || Elect(&place);
}

// Takes the first running server: with fs0 dead, {fs0, fs1} becomes {fs1, fs0}. When none runs,
// the order and hasMaster stay as they were.
bool Places::Elect(Container* container) {
  for (std::string& name : container->servers) {
    if (!hosts_[name].running) continue;
    std::swap(container->servers.front(), name);
    return container->hasMaster = true;
  }
  return false;
}

void Places::HoldElections(bool hold) {
  fs::WriteLock lock(mutex_);
  holdsElections_ = hold;
  for (auto& [id, container] : containers_) {
    if (!hold && !container.hasMaster) Elect(&container);
  }
}

bool Places::Move(uint32_t container, const std::vector<std::string>& servers) {
  fs::WriteLock lock(mutex_);
  const auto found = containers_.find(container);
  // An empty list is refused, as ReplaceMaster looks at the first server.
  if (found == containers_.end() || servers.empty()) return false;
  found->second.servers = servers;
  found->second.hasMaster = true;
  return true;
}

uint32_t Places::NewSnapshot() {
  fs::WriteLock lock(mutex_);
  return nextSnapshot_++;
}

// Copies the container's record with its servers and master of this moment; later elections treat
// the two separately. The id comes from the counter that NewSnapshot uses: after 256000049 for the
// first snapshot, its first container gets 256000050.
uint32_t Places::AddSnapshot(uint32_t container, uint32_t snapshot) {
  fs::WriteLock lock(mutex_);
  Container copy = containers_[container];
  copy.snapshotOf = container;
  copy.snapshot = snapshot;
  copy.id = nextSnapshot_++;
  containers_[copy.id] = copy;
  return copy.id;
}

}  // namespace vexa::cluster
