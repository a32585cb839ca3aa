// What the ZUVE knows: volumes, their containers, and the file servers that hold them.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::cluster {

struct Volume {
  uint32_t id = 0;
  std::string name;
  uint32_t root = 0;                 // container with the root directory, which is (root, 16, 2)
  std::vector<uint32_t> containers;  // also the root one
  uint64_t quotaMb = 0;
  fs::Fid mountPoint;  // the entry that shows this volume in another one; none: not mounted
  fs::Fid mountDir;    // the directory with that entry
};

struct Container {
  uint32_t id = 0;
  uint32_t volume = 0;
  std::vector<std::string> servers;  // the master first
  bool hasMaster = true;             // false: the first one was it, and is dead
  uint32_t snapshotOf = 0;           // a snapshot's: the container that it shows
  uint32_t snapshot = 0;             // the snapshot's id
};

// A process of the cluster, as clients learn of it.
struct Host {
  std::string name;
  uint64_t id = 0;
  uint16_t port = 0;
  bool running = false;
  bool reported = false;  // clients reported it as dead after its last start
};

inline constexpr uint32_t kRootInode = 16;
inline constexpr uint32_t kRootUniq = 2;
inline constexpr uint32_t kFirstSnapshotContainer = 256000049;

class Places {
 public:
  // Adds a volume with this many containers, each on all file servers, which take turns as master.
  // An older volume of that name is renamed to NAME.old, and the new one takes over its mount
  // point.
  Volume AddVolume(const std::string& name, int containers) VEXA_EXCLUDES(mutex_);
  std::optional<Volume> FindVolume(const std::string& name) const VEXA_EXCLUDES(mutex_);
  std::optional<Volume> FindVolume(uint32_t id) const VEXA_EXCLUDES(mutex_);
  // Volume of a container.
  std::optional<Volume> VolumeOf(uint32_t container) const VEXA_EXCLUDES(mutex_);
  std::vector<Volume> Volumes() const VEXA_EXCLUDES(mutex_);
  void SetMount(const std::string& volume, const fs::Fid& dir, const fs::Fid& point)
      VEXA_EXCLUDES(mutex_);

  std::optional<Container> Find(uint32_t container) const VEXA_EXCLUDES(mutex_);
  // Whether a server may answer for the container: 0, ENODEV when it doesn't hold it, or ESRCH for
  // a change when it isn't the master.
  int Admit(const std::string& server, uint32_t container, bool change) const VEXA_EXCLUDES(mutex_);
  // The volume's containers take turns in receiving new chunks.
  uint32_t NextForData(uint32_t container) VEXA_EXCLUDES(mutex_);
  // Another container of the same volume, if it has more than one.
  uint32_t Another(uint32_t container) VEXA_EXCLUDES(mutex_) {
    const uint32_t next = NextForData(container);
    return next == container ? NextForData(container) : next;
  }
  // Whether both belong to one volume.
  bool SameVolume(uint32_t container, uint32_t other) const VEXA_EXCLUDES(mutex_);

  void SetHost(const std::string& name, uint16_t port, bool running) VEXA_EXCLUDES(mutex_);
  std::vector<Host> Hosts() const VEXA_EXCLUDES(mutex_);
  // Handles a client's report that a server (its id) is dead. If it was the container's master, a
  // living replica takes over. False when the server lives, or nobody can take over.
  bool ReplaceMaster(uint32_t container, uint64_t failed) VEXA_EXCLUDES(mutex_);
  // Until HoldElections(false), containers whose master is reported as dead have none.
  void HoldElections(bool hold) VEXA_EXCLUDES(mutex_);

  // The host has no id when the name is unknown.
  Host FindHost(const std::string& name) const VEXA_EXCLUDES(mutex_);

  // Replaces the replicas; the first one is the master.
  bool Move(uint32_t container, const std::vector<std::string>& servers) VEXA_EXCLUDES(mutex_);
  uint32_t NewSnapshot() VEXA_EXCLUDES(mutex_);
  // Adds a container that shows `container` as it is now.
  uint32_t AddSnapshot(uint32_t container, uint32_t snapshot) VEXA_EXCLUDES(mutex_);

 private:
  // Puts a living server first; false when there is none.
  bool Elect(Container* container) VEXA_REQUIRES(mutex_);

  mutable fs::SharedMutex mutex_;
  std::map<std::string, Host> hosts_ VEXA_GUARDED_BY(mutex_);
  std::map<uint32_t, Volume> volumes_ VEXA_GUARDED_BY(mutex_);
  std::map<uint32_t, Container> containers_ VEXA_GUARDED_BY(mutex_);
  uint32_t nextVolume_ VEXA_GUARDED_BY(mutex_) = 10;
  uint32_t nextContainer_ VEXA_GUARDED_BY(mutex_) = 2049;
  uint32_t nextSnapshot_ VEXA_GUARDED_BY(mutex_) = kFirstSnapshotContainer;  // of both kinds of ids
  uint32_t turn_ VEXA_GUARDED_BY(mutex_) = 0;
  bool holdsElections_ VEXA_GUARDED_BY(mutex_) = false;
};

}  // namespace vexa::cluster
