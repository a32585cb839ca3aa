// What failed requests tell about servers and containers.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

// Takes a failed server out of the container's replicas and marks it down. Does nothing if the
// entry no longer names the server, as a newer location may have replaced it.
void CidCache::RemoveServer(uint32_t cid, ServerIdx serverId, bool isUpdate) {
  cid = ServedAs(cid);
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  if (!entry || entry->noDelete) return;
  ContainerState& state = entry->state;
  const auto end = state.replicas.begin() + state.numReplicas;
  const auto lost = std::find_if(state.replicas.begin(), end, [serverId](const ReplicaState& r) {
    return r.server == serverId;
  });
  if (lost != end) {
    // Closes the gap and keeps the order: A, B, C without A becomes B, C.
    std::move(lost + 1, end, lost);
    --state.numReplicas;
  } else if (state.master.server != serverId) {
    return;
  }
  int64_t alive = 0;
  // Only a server that isn't marked down yet gets the time, so that repeated failures don't make
  // it look as if it had just failed.
  servers_[serverId].downSinceMs.compare_exchange_strong(alive, clk::MonoMs());
  quick_.Drop(cid);
  if (ShouldRemoveEntry(Look(entry), isUpdate, serverId)) Drop(entry);
}

void CidCache::HandleEnodevForCid(uint32_t cid, ServerIdx serverId, bool isUpdate) {
  // The request was for a snapshot's container, which may have moved alone.
  RemoveSnapMapEntry(cid);
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  if (!entry || entry->noDelete) return;
  ContainerState& state = entry->state;
  const auto end = state.replicas.begin() + state.numReplicas;
  const auto replica = std::find_if(state.replicas.begin(), end, [serverId](const ReplicaState& r) {
    return r.server == serverId;
  });
  quick_.Drop(cid);
  if (replica != end) {
    // A copy that answered ENODEV stays in the list with the time noted, unless ShouldRemoveEntry
    // wants the whole entry gone.
    replica->lastEnodevMs = clk::MonoMs();
    if (ShouldRemoveEntry(Look(entry), isUpdate, serverId)) {
      Drop(entry);
    } else {
      state.receivedEnodev = true;
    }
  } else if (state.master.server == serverId) {
    Drop(entry);  // a master without a copy: the whole entry is out of date
  }
}

// Drops the entry if the server that answered is still its master. An entry filled 400 ms ago
// stays, one of 1500 ms goes, so a row of such answers doesn't cause a lookup each time.
void CidCache::HandleEsrchForCid(uint32_t cid, ServerIdx serverId) {
  constexpr int64_t kJustNowMs = 1000;
  cid = ServedAs(cid);
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  if (!entry || entry->noDelete || entry->state.master.server != serverId) return;
  if (clk::MonoMs() - entry->filledMs > kJustNowMs) Drop(entry);
}

void CidCache::ForgetContainersOf(ServerIdx master) {
  MutexLock lock(cidMtx_);
  for (auto it = entries_.begin(); it != entries_.end();) {
    // The iterator moves on first, because Drop erases the element it stood on.
    CidCacheEntry* const entry = it++->second.get();
    if (entry->state.master.server == master && !entry->noDelete) Drop(entry);
  }
}

void CidCache::RemoveEntryForCid(uint32_t cid) {
  if (cid == 0) return;
  bool keepsVolumes = false;
  // A snapshot's container may be served as another one, so both entries go. If the two ids are
  // equal, the second round normally finds nothing.
  for (const uint32_t c : {cid, ServedAs(cid)}) {
    MutexLock lock(cidMtx_);
    CidCacheEntry* const entry = Find(c);
    if (!entry) continue;
    if (entry->noDelete) {
      keepsVolumes = true;
    } else {
      Drop(entry);
    }
  }
  // An entry that must stay also keeps what is known of its volumes.
  if (!keepsVolumes) ForgetVolumes(cid);
}

bool CidCache::HasNewMaster(uint32_t cid, ServerIdx failed) {
  const ServerChoice master = TryGetBinding(cid, true);
  return master && master.serverId != failed;
}

// Tells the ZUVE that a container's server failed, and takes over the location it answers with.
// Returns 0 when another try makes sense, otherwise an error. The request is sent without cidMtx_
// held.
int CidCache::ReportNodeFailure(uint32_t cid, const ServerChoice& failed) {
  cid = ServedAs(cid);
  if (HasNewMaster(cid, failed.serverId)) return 0;  // another thread has reported it
  const std::string peer = failed.binding->GetPeerSockAddr();
  if (!failed.binding->firstIp_.valid()) {
    TRACE(Cidcache, ERROR, "ReportNodeFailure failed, GetPeer error for cid: %u", cid);
    return EADDRNOTAVAIL;
  }
  zuve::ContainerOnFileServerFailRequest request;
  zuve::ContainerOnFileServerFailResponse reply;
  request.set_containerid(static_cast<int32_t>(cid));
  failed.binding->firstIp_.toIPAddress(request.mutable_fileserver());
  request.mutable_fileserver()->set_port(failed.binding->port());
  request.set_serverid(static_cast<int64_t>(failed.binding->peerId_));
  const int err = ReportToZuve(&request, &reply);

  // Both must say EAGAIN: `err` alone could come from the call itself rather than from the ZUVE's
  // answer.
  const bool knowsBetter = err == EAGAIN && reply.status() == EAGAIN;  // the server is there
  if (err && !knowsBetter) {
    TRACE(Cidcache, ERROR, "ReportNodeFailure failed for server: %s, error %s(%d) for cid %u",
          peer.c_str(), STRERROR(err), err, cid);
    return err == ErrServerRetry ? EAGAIN : err;
  }
  if (!knowsBetter && !reply.has_container()) {
    TRACE(Cidcache, ERROR, "ReportNodeFailure: cid: %u, server: %s, no container info from zuve",
          cid, peer.c_str());
    return 0;
  }
  // Before the new location is added, not after: the ZUVE may list the same server again, and
  // removing it later would take it out of the fresh entry.
  if (!knowsBetter) RemoveServer(cid, failed.serverId, true);
  // When the ZUVE contradicts the report, its location is taken only if it names a master.
  if (reply.has_container() && (!knowsBetter || reply.container().has_mserver())) {
    AddContainerInfo(cid, reply.container(),
                     {.onMasterFailover = true, .from = "ReportNodeFailure"});
  }
  MutexLock lock(cidMtx_);
  // Searched for only now, since AddContainerInfo may have made or replaced the entry.
  CidCacheEntry* const entry = Find(cid);
  if (knowsBetter) {
    if (servers_[failed.serverId].valid) MarkAlive(failed.serverId);
    // It exists, though perhaps not where we look for it.
    if (entry && !entry->noDelete && !reply.has_container()) Drop(entry);
  } else if (entry && entry->state.master.server) {
    // It may be the same master, and only the connection broke.
    MarkAlive(entry->state.master.server);
  }
  return 0;
}

}  // namespace vexa::fs
