// Volumes by name: the walk of a path asks here where a volume link leads.
#pragma once

#include <cerrno>
#include <cstdint>
#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// What a volume link says about the volume that it leads to.
struct VolumeLink {
  std::string name = {};
  VolLinkAttributeType type{};  // writable, mirror, or like the directory that holds the link
  int64_t mtimeMs = 0;          // of the link: it is looked up again when that changes; 0: unknown
  uint32_t parentCid = 0;       // container of that directory; 0 for the root volume
};

struct VolumeRoot {
  Fid fid;
  bool fromVolCache = false;  // remembered, and so perhaps stale
};
// What requests to a remembered root answer when the volume lies elsewhere by now. Then
// VolumeLookup::MarkVolumeStale is due, and another lookup.
constexpr bool RootMayBeStale(int err) { return err == ENOENT || err == ESTALE; }

struct VolumeProps {
  std::string name = {};
  Fid mountDir = {};  // empty when it isn't mounted
  bool isClusterRoot = false;
};

// One for each client, which owns it. Any thread may call it. All but the removals may ask the
// ZUVE and wait; a volume is asked for once at a time, other threads wait for that answer.
//
// volnameMtx_ is held for the table only, never together with another lock.
class VolumeLookup {
 public:
  VolumeLookup(VexClient* client, ZuveClient* zuve, CidCache* cidCache, bool dontCache);
  ~VolumeLookup();

  int GetCidForVolume(const VolumeLink& link, VolumeRoot* root);
  // The cluster's root volume, when a client starts: also learns the ZUVE's nodes, how the client
  // reaches them, its place in the cluster, and the coordination service's address.
  int GetClusterRoot(const std::string& rootVolName, VolumeRoot* root);
  // What is known already: false when GetCidForVolume would have to ask. For scheduler queues.
  bool TryGetCidForVolume(const VolumeLink& link, VolumeRoot* root);

  int GetVolumeProperties(uint32_t volId, zuve::VolumePropertiesLookupResponse* reply);
  // -2 on any failure.
  int GetVolumeProp(uint32_t volId, VolumeProps* props);

  // Forgets, but for volumes that are just being looked up.
  void RemoveVolume(const std::string& name);
  void RemoveVolumeEntryForCid(uint32_t cid);
  // The next walk through the link asks again.
  void MarkVolumeStale(const std::string& name, uint32_t cid);

 private:
  struct VolnameCacheEntry {
    uint32_t cid = 0;     // 0: a thread is looking it up; nobody else touches the entry then
    int64_t addedMs = 0;  // clk::MonoMs
    int64_t linkMtimeMs = 0;
    bool stale = false;

    bool IsFresh(int64_t mtimeMs) const;
  };
  // What a link asks for: the same volume can have a root for writers and one for each mirror.
  struct Wanted {
    std::string key;
    std::string srcClusterName;
    bool mirror = false;
  };
  int WantedBy(const VolumeLink& link, Wanted* wanted);
  int Find(const VolumeLink& link, bool isClusterRoot, VolumeRoot* root);
  int Ask(const VolumeLink& link, const Wanted& wanted, bool isClusterRoot, uint32_t* cid);

  VexClient* const client_;
  ZuveClient* const zuve_;
  CidCache* const cidCache_;
  const bool dontCache_;

  Mutex volnameMtx_;
  CondVar lookupDone_;
  // By Wanted::key, which begins with the name and a zero.
  std::unordered_map<std::string, VolnameCacheEntry> volumes_ VEXA_GUARDED_BY(volnameMtx_);
};

}  // namespace vexa::fs
