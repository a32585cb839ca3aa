/*
 * Maps a volume link to the container of the volume's root, from a table or by asking the ZUVE.
 * WantedBy turns the link into a key, under which both finished answers and running lookups are
 * filed. FindVolumeWA checks the table in Run, then joins a running lookup or calls Ask without
 * the lock; Asked stores the answer and wakes the others, who check in Await whether it suits them
 * too. Ask also passes on what the reply says about containers, topology and nodes. The removals
 * at the end work on finished answers and leave running lookups alone.
 */
#include "fs/client/fileclient/cc/servers/volume_lookup.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/common/topology.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

static int64_t LifetimeMs() {
  return int64_t{g_clientSettings.expireCidCacheInSecs.load(std::memory_order_relaxed)} * 1000;
}

VolumeLookup::VolumeLookup(VexClient* client, ZuveClient* zuve, CidCache* cidCache, bool dontCache)
    : client_(client), zuve_(zuve), cidCache_(cidCache), dontCache_(dontCache) {}

VolumeLookup::~VolumeLookup() = default;

// If the link's time is known, it is looked up again only when that changes.
bool VolumeLookup::VolnameCacheEntry::IsFresh(int64_t mtimeMs) const {
  // Comes first, so a stale mark counts whatever the lifetime and the link's time say.
  if (stale) return false;
  const int64_t lifetime = LifetimeMs();
  // With a lifetime of 0, entries stay valid until they are marked or removed, even if the link's
  // time changes.
  if (lifetime == 0) return true;
  // Without a link time, age decides: at a lifetime of 60 s, an entry added at 1,000 ms is fresh
  // up to and including 61,000 ms.
  return mtimeMs ? mtimeMs == linkMtimeMs : clk::MonoMs() - addedMs <= lifetime;
}

// Fills *wanted, which must be empty at first. A link to "vol" gives the key "vol", zero for
// writers, and "vol", zero, "mirror src" for the mirror of cluster "src", so the two never share
// an entry. An unknown link type gives ENOENT.
int VolumeLookup::WantedBy(const VolumeLink& link, Wanted* wanted) {
  switch (link.type) {
    case VolLinkAttrTypeWritable:
      break;
    case VolLinkAttrTypeMirror:
      wanted->mirror = true;
      break;
    case VolLinkAttrTypeDefault:
      // Without a parent there is nothing to take after, so such a link leads to the writable
      // volume.
      wanted->mirror = link.parentCid && cidCache_->TryIsMirror(link.parentCid);
      break;
    default:
      TRACE(Volcache, ERROR,
            "Volume Link to %s, failing with error %s(%d), has unknown vollink type %d",
            link.name.c_str(), STRERROR(ENOENT), ENOENT, link.type);
      return ENOENT;
  }
  // The zero ends the name. Without it, removing "vol1" by prefix would also hit "vol10".
  wanted->key = link.name + '\0';
  if (wanted->mirror) {
    if (link.parentCid) wanted->srcClusterName = cidCache_->SourceCluster(link.parentCid);
    wanted->key += "mirror " + wanted->srcClusterName;
  }
  return 0;
}

// An unknown link type gives false as well; GetCidForVolume then gets the ENOENT from the
// operation.
bool VolumeLookup::TryGetCidForVolume(const VolumeLink& link, VolumeRoot* root) {
  Wanted wanted;
  if (WantedBy(link, &wanted)) return false;
  MutexLock lock(volnameMtx_);
  const auto found = volumes_.find(wanted.key);
  if (found == volumes_.end() || !found->second.IsFresh(link.mtimeMs)) return false;
  *root = {VexClient::VolumeRootFid(found->second.cid), true};
  return true;
}

int VolumeLookup::GetCidForVolume(const VolumeLink& link, VolumeRoot* root) {
  if (TryGetCidForVolume(link, root)) return 0;
  FindVolumeWA find;
  find.link = link;
  const int err = find.Wait(*client_);
  if (!err) *root = find.root;
  return err;
}

// A mirror link without a parent, so the request names no source cluster. isClusterRoot makes Ask
// request the ZUVE's addresses and the coordination service's.
int VolumeLookup::LearnClusterRoot(const std::string& rootVolName, VolumeRoot* root) {
  FindVolumeWA find;
  find.link = {.name = rootVolName, .type = VolLinkAttrTypeMirror};
  find.isClusterRoot = true;
  const int err = find.Wait(*client_);
  if (!err) *root = find.root;
  return err;
}

// Sends one request and spreads the reply over the client, the ZuveClient and the CidCache. *cid
// is set only if the call succeeds. It takes no lock itself, and must be called without
// volnameMtx_.
int VolumeLookup::Ask(const VolumeLink& link, const Wanted& wanted, bool isClusterRoot,
                      uint32_t* cid) {
  zuve::ContainerRootLookupRequest request;
  zuve::ContainerRootLookupResponse reply;
  request.set_rootpath(link.name);
  request.set_wantmirror(wanted.mirror);
  if (!wanted.srcClusterName.empty()) request.set_srcclustername(wanted.srcClusterName);
  request.set_wantclienttopo(cidCache_->WantsTopology());
  request.set_needzkinfo(isClusterRoot);
  request.set_wantzuveips(isClusterRoot);
  request.add_supportedfeatures(VexaClusterDefaults().featureset62());
  request.set_ipv6support(true);
  int err = client_->AddCredentials(request.mutable_creds());
  if (!err) err = zuve_->Call(zuve::ContainerRootLookupProc, request, &reply, {.tellWhy = true});
  if (err == ESRCH) err = EAGAIN;  // all nodes are reachable, but still starting
  if (err) {
    TRACE_FAILURE(Volcache, err, "Lookup of volume %s failed, error %s(%d), vtype %d wantMirror %d",
                  link.name.c_str(), STRERROR(err), err, link.type, wanted.mirror);
    return err;
  }

  if (isClusterRoot && reply.ipports_size() > 0) {
    const int clientClass = GetClientClass(client_->clusterName(), reply);
    client_->SetClientClass(clientClass);
    zuve_->ProcessZUVEIPs(reply, clientClass);
  }
  // Must come before the sorting below, which uses MyTopology: the first reply may bring the very
  // topology by which its mirrors are sorted.
  if (reply.has_clienttopo()) cidCache_->SetTopology(reply.clienttopo());
  if (reply.has_zkconnectstring()) client_->SetZkConnectString(reply.zkconnectstring());

  Topology::SortMirrorContainers(&reply, cidCache_->MyTopology());
  // After sorting, the first mirror is the preferred one. A reply without mirrors names its
  // container separately.
  const zuve::ContainerInfo& container =
      reply.mirrorcontainers_size() ? reply.mirrorcontainers(0) : reply.container();
  *cid = static_cast<uint32_t>(container.containerid());
  // 0 stands for no container, so it must not get into the table as an answer.
  if (*cid == 0) {
    TRACE(Volcache, ERROR, "Lookup of volume %s: the ZUVE names no container", link.name.c_str());
    return ENODEV;
  }
  // Done before the caller learns the container, so that the CidCache has been told of it by the
  // time the root is used.
  cidCache_->AddContainerInfo(
      *cid, container,
      {.isMirror = reply.ismirror(),
       .srcClusterName = reply.has_srcclustername() ? reply.srcclustername().c_str() : nullptr,
       .from = "ContainerRootLookup"});
  return 0;
}

// ---- The operation

void FindVolumeWA::Run(int) {
  VolumeLookup& volumes = client().volumes();
  // Await may run this again, so the previous round's values must go.
  wanted_ = {};
  if (const int err = volumes.WantedBy(link, &wanted_)) return Complete(err);
  MutexLock lock(volumes.volnameMtx_);
  const auto found = volumes.volumes_.find(wanted_.key);
  if (found != volumes.volumes_.end() && found->second.IsFresh(link.mtimeMs)) {
    root = {VexClient::VolumeRootFid(found->second.cid), true};
    lock.Unlock();
    return Complete(0);
  }
  // Part of the lookup's key. Asked needs the same value to erase it, whatever the mount mode is
  // by then.
  isHard_ = client().mountMode().IsHard();
  const auto [slot, isFirst] = volumes.lookups_.try_emplace({wanted_.key, isHard_});
  if (isFirst) slot->second = std::make_shared<VolumeLookup::Lookup>();
  lookup_ = slot->second;
  // The mutex is held from the search in lookups_ until this joins the list, so the WakeAll in
  // Asked can't be missed.
  if (!isFirst) return DoWaitIn<&FindVolumeWA::Await>(&lookup_->ended, volumes.volnameMtx_);
  lock.Unlock();
  DoWaiting<&FindVolumeWA::Asked>(
      [this] { return client().volumes().Ask(link, wanted_, isClusterRoot, &cid_); });
}

void FindVolumeWA::Asked(int err) {
  VolumeLookup& volumes = client().volumes();
  {
    MutexLock lock(volumes.volnameMtx_);
    // A failure also drops an older answer, so the next caller asks again instead of getting a
    // root that could not be confirmed.
    if (err || volumes.dontCache_) {
      volumes.volumes_.erase(wanted_.key);
    } else {
      // Stores the link time of the one who asked. Others with a different time will find the
      // entry not fresh.
      volumes.volumes_[wanted_.key] = {
          .cid = cid_, .addedMs = clk::MonoMs(), .linkMtimeMs = link.mtimeMs, .stale = false};
    }
    lookup_->err = err;
    lookup_->cid = cid_;
    lookup_->hasEnded = true;
    // In one critical section with the table's change: whoever comes later finds the new entry,
    // not a lookup that has ended.
    volumes.lookups_.erase({wanted_.key, isHard_});
    lookup_->ended.WakeAll();
  }
  lookup_ = nullptr;
  // Straight from the ZUVE, so not marked as cached. After an error the root means nothing, and
  // GetCidForVolume doesn't copy it.
  root = {VexClient::VolumeRootFid(cid_), false};
  Complete(err);
}

void FindVolumeWA::Await(int) {
  VolumeLookup& volumes = client().volumes();
  MutexLock lock(volumes.volnameMtx_);
  // A wake-up alone proves nothing; hasEnded decides, and otherwise this waits again.
  if (!lookup_->hasEnded) {
    return DoWaitIn<&FindVolumeWA::Await>(&lookup_->ended, volumes.volnameMtx_);
  }
  const int err = lookup_->err;
  root = {VexClient::VolumeRootFid(lookup_->cid), true};
  lookup_ = nullptr;
  // Then Run checks the stored entry against this link's own time: if the asker's link had time
  // 100 and this one has 200, it asks again. With dontCache_ nothing was stored, so the shared
  // answer is taken as it is; running again would only send another request.
  const bool isRemembered = !err && !volumes.dontCache_;
  lock.Unlock();
  // All who wait fail together, instead of one after the other. But that user may have had fewer
  // rights, and the mount may have become hard.
  const bool triesAgain =
      err == EACCES || err == EPERM || (err && !isHard_ && client().mountMode().IsHard());
  // This link may be newer than the one that was looked up.
  if (isRemembered || triesAgain) return Run(0);
  Complete(err);
}

// ---- Properties

int VolumeLookup::GetVolumeProperties(uint32_t volId, zuve::VolumePropertiesLookupResponse* reply) {
  if (!reply) return EINVAL;
  zuve::VolumePropertiesLookupRequest request;
  request.set_volumeid(static_cast<int32_t>(volId));
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  return zuve_->Call(zuve::VolumePropertiesLookupProc, request, reply, {.tellWhy = true});
}

// Leaves *props untouched on failure. The errno is only traced, as callers get -2 for all of them.
int VolumeLookup::GetVolumeProp(uint32_t volId, VolumeProps* props) {
  zuve::VolumePropertiesLookupResponse reply;
  if (const int err = GetVolumeProperties(volId, &reply)) {
    TRACE(Volcache, ERROR, "VolumePropertiesLookupRequest failed err=%s, %d, volId=%u",
          STRERROR(err), err, volId);
    return -2;
  }
  const zuve::VolumeProperties& found = reply.volproperties();
  props->name = found.volumename();
  props->mountDir = found.mountdirfid();
  props->isClusterRoot = props->name == VexaClusterDefaults().clusterrootname();
  return 0;
}

// ---- Forgetting

void VolumeLookup::RemoveVolume(const std::string& name) {
  // Covers the writable root and all mirrors of the name, whose keys differ only after the zero.
  const std::string prefix = name + '\0';
  MutexLock lock(volnameMtx_);
  std::erase_if(volumes_, [&](const auto& volume) { return volume.first.starts_with(prefix); });
}

void VolumeLookup::RemoveVolumeEntryForCid(uint32_t cid) {
  // 0 means no container, so there is nothing to forget.
  if (cid == 0) return;
  MutexLock lock(volnameMtx_);
  std::erase_if(volumes_, [&](const auto& volume) { return volume.second.cid == cid; });
}

// Both name and container must match. If a root in container 7 failed but a new lookup has
// meanwhile stored 9, the new entry stays fresh. A marked entry remains in the table until the
// next lookup overwrites or erases it.
void VolumeLookup::MarkVolumeStale(const std::string& name, uint32_t cid) {
  const std::string prefix = name + '\0';
  MutexLock lock(volnameMtx_);
  for (auto& [key, volume] : volumes_) {
    if (volume.cid == cid && key.starts_with(prefix)) volume.stale = true;
  }
}

}  // namespace vexa::fs
