/*
 * Sets up the cache of a cluster, sends its requests to the ZUVE, maps snapshot containers to
 * read-write ones and answers questions about volumes, mirrors, hosts and topology. Init writes
 * the binding options, port function and salt without a lock, which is why it has to come before
 * other threads. Lookups and failure reports both pass through Ask, which adds the client's
 * credentials. Facts about containers are read from entries under cidMtx_: methods that use
 * GetEntry may block for a lookup, while those that use Find answer from what is already known.
 */
#include "fs/client/fileclient/cc/servers/cidcache.h"

#include <cerrno>
#include <random>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

constexpr size_t kMaxSnapshots = 131072;  // containers; further ones are looked up themselves

// Services on this host accept requests that are sealed with the file server's utility key. If
// there is none, uses the user's key for the cluster instead.
void SetUserKeyAsBrennUtilKey(const std::string& clusterName) {
  Security* const security = Security::GetSecurityInstance();
  Key key;
  TicketAndKey ticket;
  // The order matters: GetKey returning 0 means that a utility key exists, and it must not be
  // overwritten. A missing ticket isn't reported; the key simply stays unset.
  if (!MyClusterOptions().IsSecurityEnabled(clusterName.c_str()) ||
      security->GetKey(BrennUtilKey, &key) == 0 ||
      security->GetTicketAndKeyForCluster(ServerKey, clusterName.c_str(), &ticket) != 0) {
    return;
  }
  key = ticket.userkey();
  security->SetKey(BrennUtilKey, key);
}

// Completes the request in place, so its type needs the iptype, ipv6support and creds fields. An
// error from AddCredentials is returned before anything is sent; EAGAIN means that even a refresh
// found no ZUVE.
template <typename Request, typename Reply>
int Ask(ZuveClient& zuve, VexClient& client, uint16_t procId, Request* request, Reply* reply,
        const ZuveRules& rules) {
  // A client that was given its root container may know no ZUVE, and there may never be one.
  if (zuve.numZuveBindings() == 0 && !zuve.RefreshZuves()) return EAGAIN;
  request->set_iptype(IPTypeOf(client.clientClass()));
  request->set_ipv6support(true);
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  return zuve.Call(procId, *request, reply, rules);
}

}  // namespace

CidCache::CidCache(VexClient* client, std::string clusterName, ZuveClient* zuve,
                   MountMode* mountMode)
    : client_(client), clusterName_(std::move(clusterName)), zuve_(zuve), mountMode_(mountMode) {}

CidCache::~CidCache() = default;

void CidCache::Init(const BindingOptions& options) {
  bindingOptions_ = options;
  selectFunc_ = clientInitParams->rpcServerSelectFuncType;
  IpAddr local;
  // Only traced: Init goes on, and the salt is then made from the address as it was constructed.
  if (RpcThr::GetLocalIpAddresses(&local, 1) == 0) {
    TRACE(Cidcache, ERROR, "CidCache::CreateCache No local IP addresses found, check VEXA_SUBNETS");
  }
  // With function 2 the salt is random, so that clients on the same host differ too; otherwise it
  // depends on the host's address and not on the process.
  salt_ = selectFunc_ == 2 ? std::random_device()() : static_cast<uint32_t>(local.hash());
  SetUserKeyAsBrennUtilKey(clusterName_);
}

// ---- Requests to the ZUVE

int CidCache::getContainerInfo(const std::vector<uint32_t>& cids,
                               zuve::ContainerLookupResponse* reply) {
  return LookUp(cids, false, reply);
}

int CidCache::LookUp(const std::vector<uint32_t>& cids, bool needsMaster,
                     zuve::ContainerLookupResponse* reply) {
  zuve::ContainerLookupRequest request;
  if (client_->isSornGateway) request.set_needsorngwinfo(true);
  // The message has signed ids, so those above INT32_MAX travel as negative numbers with the same
  // bits.
  for (const uint32_t cid : cids) request.add_containerid(static_cast<int32_t>(cid));
  return Ask(*zuve_, *client_, zuve::ContainerLookupProc, &request, reply,
             {.needsMaster = needsMaster, .retryServerBusy = true});
}

int CidCache::ReportToZuve(zuve::ContainerOnFileServerFailRequest* request,
                           zuve::ContainerOnFileServerFailResponse* reply) {
  return Ask(*zuve_, *client_, zuve::ContainerOnFileServerFailProc, request, reply,
             {.needsMaster = true});
}

std::vector<RpcBinding*> CidCache::BindingsOf(const Server& server) {
  // A copy, so that setting the client class for this call leaves the shared options as Init
  // stored them.
  BindingOptions options = bindingOptions_;
  options.clientClass = client_->clientClass();
  return GetServerBindings(server, options);
}

void CidCache::ForgetVolumes(uint32_t cid) { client_->volumes().RemoveVolumeEntryForCid(cid); }

// ---- Snapshots

bool CidCache::isSnapShot(uint32_t cid) {
  // Computed once, at the first call; the language makes this initialization thread-safe.
  static const std::pair<uint32_t, uint32_t> range = [] {
    const VexaClusterDefaults defaults;
    return std::pair(defaults.snapcontainermin(), defaults.snapcontainermax());
  }();
  // Both limits are exclusive: neither the minimum nor the maximum itself counts as a snapshot.
  return cid > range.first && cid < range.second;
}

void CidCache::AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid) {
  if (!isSnapShot(snapCid)) return;
  MutexLock lock(snapCidMapMtx_);
  // emplace keeps an existing mapping, so another rwCid for the same snapshot has no effect until
  // RemoveSnapMapEntry. Once the map is full, new pairs are dropped silently.
  if (snapCidMap_.size() < kMaxSnapshots) snapCidMap_.emplace(snapCid, rwCid);
}

void CidCache::RemoveSnapMapEntry(uint32_t snapCid) {
  if (!isSnapShot(snapCid)) return;
  MutexLock lock(snapCidMapMtx_);
  snapCidMap_.erase(snapCid);
}

uint32_t CidCache::GetRWCid(uint32_t snapCid) {
  // Spares ordinary containers the lock, which matters because ServedAs comes through here for
  // each choice of a server.
  if (!isSnapShot(snapCid)) return 0;
  MutexLock lock(snapCidMapMtx_);
  const auto it = snapCidMap_.find(snapCid);
  return it == snapCidMap_.end() ? 0 : it->second;
}

uint32_t CidCache::ServedAs(uint32_t cid) {
  const uint32_t rwCid = GetRWCid(cid);
  // A snapshot without a mapping is looked up under its own id.
  return rwCid ? rwCid : cid;
}

// ---- Facts about a container

void CidCache::setNoDelete(uint32_t cid, bool noDelete) {
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  // The test for an unchanged value protects the list: without it, a repeated call would remove an
  // entry that isn't linked or add one twice.
  if (!entry || entry->noDelete == noDelete) return;
  entry->noDelete = noDelete;
  if (noDelete) {
    lru_.Remove(entry);
  } else {
    lru_.PushBack(entry);
  }
}

uint64_t CidCache::GetVolIdForCid(uint32_t cid, int* err) {
  *err = 0;
  {
    // The lock ends with this block, because the request below may block.
    MutexLock lock(cidMtx_);
    const CidCacheEntry* const entry = GetEntry(cid, false, err);
    if (!entry) return 0;
    if (entry->volId) return entry->volId;
  }
  // The location came from a source that didn't know the volume.
  zuve::ContainerLookupResponse reply;
  *err = getContainerInfo({cid}, &reply);
  // An empty reply becomes an error here, so that containers(0) is read only if it exists.
  if (*err == 0 && reply.containers().empty()) *err = ENODEV;
  if (*err) {
    TRACE(Cidcache, ERROR, "Getting VolId for cid %u err %d", cid, *err);
    return 0;
  }
  const uint32_t volId = VolumeOf(reply.containers(0));
  // The entry may have been removed while the lock was free. Then nothing is stored, but the
  // caller still gets the volume.
  SetVolIdForCid(cid, volId);
  return volId;
}

uint64_t CidCache::TryGetVolIdForCid(uint32_t cid) {
  MutexLock lock(cidMtx_);
  const CidCacheEntry* const entry = Find(cid);
  return entry ? entry->volId : 0;
}

void CidCache::SetVolIdForCid(uint32_t cid, uint64_t volId) {
  MutexLock lock(cidMtx_);
  if (CidCacheEntry* const entry = Find(cid)) entry->volId = volId;
}

// False says something about the container only if *err is 0.
bool CidCache::IsMirror(uint32_t cid, int* err) {
  *err = 0;
  MutexLock lock(cidMtx_);
  const CidCacheEntry* const entry = GetEntry(cid, false, err);
  return entry && entry->isMirror;
}

bool CidCache::TryIsMirror(uint32_t cid) {
  MutexLock lock(cidMtx_);
  const CidCacheEntry* const entry = Find(cid);
  return entry && entry->isMirror;
}

bool CidCache::IsSnapOrMirror(uint32_t cid) {
  // Recognized by the id alone, so this needs neither the lock nor an entry.
  if (isSnapShot(cid)) return true;
  MutexLock lock(cidMtx_);
  const CidCacheEntry* const entry = Find(cid);
  return entry && (entry->isSnap || entry->isMirror);
}

std::string CidCache::SourceCluster(uint32_t cid) {
  MutexLock lock(cidMtx_);
  const CidCacheEntry* const entry = Find(cid);
  return entry ? entry->srcCluster : std::string();
}

int CidCache::GetHostsPortsForCid(uint32_t cid, std::vector<HostPort>* replicas, HostPort* master) {
  cid = ServedAs(cid);
  MutexLock lock(cidMtx_);
  int err = 0;
  // The lookup has to bring a master only if the caller asks for one.
  const CidCacheEntry* const entry = GetEntry(cid, master != nullptr, &err);
  if (!entry) return err;
  const auto hostPort = [&](ServerIdx server) {
    // The first binding stands for the whole server, so each row named by an entry needs at least
    // one.
    const RpcBinding& binding = *servers_[server].bindings[0];
    return HostPort{servers_[server].hostname, binding.firstIp_, binding.port()};
  };
  const ContainerState& state = entry->state;
  // `replicas` may be null; otherwise the hosts are appended to what it holds, in order of
  // preference.
  for (int i = 0; i < state.numReplicas && replicas; ++i) {
    replicas->push_back(hostPort(state.replicas[i].server));
  }
  if (master) *master = hostPort(state.master.server);
  return 0;
}

void CidCache::SetTopology(std::string topology) {
  MutexLock lock(cidMtx_);
  myTopology_ = std::move(topology);
  myTopologyLastRefreshedMs_ = clk::MonoMs();
}

std::string CidCache::MyTopology() {
  MutexLock lock(cidMtx_);
  return myTopology_;
}

bool CidCache::WantsTopology() {
  // Widened before the multiplication: 3,000,000 s would give 3,000,000,000 ms, too much for a
  // signed 32-bit number. A lifetime of 0 means that a topology, once set, never gets old.
  const int64_t lifetimeMs = int64_t{g_clientSettings.expireCidCacheInSecs} * 1000;
  MutexLock lock(cidMtx_);
  return myTopology_.empty() ||
         (lifetimeMs && clk::MonoMs() - myTopologyLastRefreshedMs_ > lifetimeMs);
}

void CidCache::DumpCidInfo(uint32_t cid) {
  MutexLock lock(cidMtx_);
  // Find keeps this free of lookups, so the trace shows what the failed request left behind.
  const CidCacheEntry* const entry = Find(cid);
  if (!entry) {
    TRACE(Cidcache, ERROR, "No entries found for cid %u in the cidcache", cid);
    return;
  }
  const ContainerState& state = entry->state;
  TRACE(Cidcache, ERROR, "cid %u numservers %d master %d", cid, state.numReplicas,
        state.master.server);
  for (int i = 0; i < state.numReplicas; ++i) {
    const FServer& server = servers_[state.replicas[i].server];
    // Reads the row itself, not the replica's `usable`, which may be stale because Look isn't
    // called here.
    TRACE(Cidcache, ERROR, "serverIdx %d valid %d alive %d", state.replicas[i].server,
          server.valid.load(), server.downSinceMs.load() == 0);
    for (const RpcBinding* binding : server.bindings) {
      TRACE(Cidcache, ERROR, "peer %s cid %u", binding->GetPeerSockAddr().c_str(), cid);
    }
  }
}

}  // namespace vexa::fs
