// Finds volumes by name. Path walks use it to find where a volume link leads.
#pragma once

#include <cerrno>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// What a volume link says about its volume.
struct VolumeLink {
  std::string name = {};
  // Writable, mirror, or the same as the directory that holds the link.
  VolLinkAttributeType type{};
  int64_t mtimeMs = 0;     // of the link: it is looked up again when that changes; 0: unknown
  uint32_t parentCid = 0;  // container of that directory; 0 for the root volume
};

struct VolumeRoot {
  Fid fid;
  bool fromVolCache = false;  // from the cache, so perhaps stale
};
// Whether a request to a cached root failed because the volume may have moved. Then call
// VolumeLookup::MarkVolumeStale, and look it up again.
constexpr bool RootMayBeStale(int err) { return err == ENOENT || err == ESTALE; }

struct VolumeProps {
  std::string name = {};
  Fid mountDir = {};  // empty when it isn't mounted
  bool isClusterRoot = false;
};

// One for each client, which owns it. Any thread may call it. All functions except the removals may
// ask the ZUVE and wait. While a volume is being looked up, others that need it wait for the same
// answer.
//
// volnameMtx_ guards only the table, and is never held together with another lock.
class VolumeLookup {
 public:
  VolumeLookup(VexClient* client, ZuveClient* zuve, CidCache* cidCache, bool dontCache);
  ~VolumeLookup();

  // Callers that can't wait use FindVolumeWA.
  int GetCidForVolume(const VolumeLink& link, VolumeRoot* root);
  // Finds the cluster's root volume when a client starts. It also learns the ZUVE's nodes, how the
  // client reaches them, the client's place in the cluster, and the coordination service's address.
  int LearnClusterRoot(const std::string& rootVolName, VolumeRoot* root);
  // The same without waiting: false when GetCidForVolume would have to ask. For scheduler queues.
  bool TryGetCidForVolume(const VolumeLink& link, VolumeRoot* root);

  int GetVolumeProperties(uint32_t volId, zuve::VolumePropertiesLookupResponse* reply);
  // -2 on any failure.
  int GetVolumeProp(uint32_t volId, VolumeProps* props);

  // Forget volumes, except those that are just being looked up.
  void RemoveVolume(const std::string& name);
  void RemoveVolumeEntryForCid(uint32_t cid);
  // Makes the next walk through the link ask again.
  void MarkVolumeStale(const std::string& name, uint32_t cid);

 private:
  friend class FindVolumeWA;

  struct VolnameCacheEntry {
    uint32_t cid = 0;
    int64_t addedMs = 0;  // clk::MonoMs
    int64_t linkMtimeMs = 0;
    bool stale = false;

    bool IsFresh(int64_t mtimeMs) const;
  };
  // What a link leads to: the same volume can have a root for writers and one for each mirror.
  struct Wanted {
    std::string key;
    std::string srcClusterName;
    bool mirror = false;
  };
  int WantedBy(const VolumeLink& link, Wanted* wanted);
  int Ask(const VolumeLink& link, const Wanted& wanted, bool isClusterRoot, uint32_t* cid);

  VexClient* const client_;
  ZuveClient* const zuve_;
  CidCache* const cidCache_;
  const bool dontCache_;

  struct Lookup {
    WaitList ended;
    bool hasEnded = false;
    int err = 0;
    uint32_t cid = 0;
  };
  // By Wanted::key, and whether it is as patient as a hard mount: those who give up after a few
  // tries don't wait for those who don't.
  using LookupId = std::pair<std::string, bool>;

  Mutex volnameMtx_;
  // By Wanted::key, which begins with the name and a zero.
  std::unordered_map<std::string, VolnameCacheEntry> volumes_ VEXA_GUARDED_BY(volnameMtx_);
  std::map<LookupId, std::shared_ptr<Lookup>> lookups_ VEXA_GUARDED_BY(volnameMtx_);
};

// Finds a volume's root. An operation, which waits or calls back: async/steps.h. Only the one who
// asks the ZUVE keeps a thread.
class FindVolumeWA : public AsyncOp<FindVolumeWA> {
 public:
  VolumeLink link;
  bool isClusterRoot = false;  // see VolumeLookup::LearnClusterRoot

  VolumeRoot root;

 private:
  friend AsyncOp;
  void Run(int);
  void Asked(int err);
  void Await(int);

  VolumeLookup::Wanted wanted_;
  bool isHard_ = false;
  uint32_t cid_ = 0;
  std::shared_ptr<VolumeLookup::Lookup> lookup_;
};

}  // namespace vexa::fs
