// Entries of the location cache, and how they are filled: by a request to the ZUVE, or from a
// location in another reply.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/common/clock.h"
#include "fs/common/topology.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {
namespace {

// When the ZUVE lists a server again that failed, we trust that after this time.
constexpr int64_t kTrustAgainMs = 300 * 1000;

// The first name that isn't empty, or an empty string if no address has one.
std::string HostName(const Server& server) {
  for (const IPAddress& ip : server.ips()) {
    if (!ip.hostname().empty()) return ip.hostname();
  }
  return {};
}

// The server's index in the list as the ZUVE sent it, or the size of the list if it isn't there.
int PositionOf(const zuve::ContainerInfo& info, const Server& server) {
  int i = 0;
  while (i < info.aservers_size() && info.aservers(i).serverid() != server.serverid()) ++i;
  return i;
}

// The first server added also becomes the master.
void AddServer(zuve::ContainerInfo* info, const Server& server) {
  *info->add_aservers() = server;
  if (!info->has_mserver()) *info->mutable_mserver() = server;
}

}  // namespace

// Turns the ZUVE's answer into bindings, sorted by nearness, without touching the cache; Enter
// does that later under the lock. Works on a copy because sorting changes the order, while `given`
// still tells each server's original position.
CidCache::Location CidCache::Locate(uint32_t cid, const zuve::ContainerInfo& given) {
  zuve::ContainerInfo info = given;
  Topology::SortActiveServers(&info, MyTopology());
  // Counts on the unreachable servers being last after the sort: with 5 servers of which 2 are
  // unreachable, indexes 3 and 4 are marked as such.
  const int reachable = info.aservers_size() - info.unreachableservers_size();
  // Without this, servers that carry no id would all compare equal to a master without one.
  const bool knowsMaster = info.has_mserver() && info.mserver().has_serverid();

  Location location;
  for (int i = 0; i < info.aservers_size(); ++i) {
    const Server& server = info.aservers(i);
    Location::Replica replica;
    replica.isMaster = knowsMaster && server.serverid() == info.mserver().serverid();
    // The master is kept, wherever it is in the list.
    const bool full = location.replicas.size() == MaxReplicas;
    if (full && !replica.isMaster) continue;
    replica.bindings = BindingsOf(server);
    if (replica.bindings.empty()) {
      TRACE(Cidcache, ERROR, "ContainerInfo reported with a server with no ips for cid: %u", cid);
      continue;
    }
    replica.hostname = HostName(server);
    replica.position = server.has_serverid() ? PositionOf(given, server) : i;
    if (client_ && server.sorngwinfo().gatewayid() > 0) {
      replica.gateway = std::make_shared<GatewayInfo>(server.sorngwinfo());
      replica.gatewayBindings = GetBindingToSornGw(*client_, *replica.gateway);
    }
    const RpcBinding& binding = *replica.bindings[0];
    if (i >= reachable) {
      replica.nearness = Location::kUnreachable;
    } else if (binding.peerLocal() && !(binding.flags_ & kRpcExternal)) {
      replica.nearness = Location::kLocal;
    }
    // The master takes the place of the last replica. This comes after the check for bindings, so
    // a master without addresses costs no other copy its place.
    if (full) location.replicas.pop_back();
    location.replicas.push_back(std::move(replica));
  }
  // Stable, so servers that are equally near keep the order the topology gave them.
  std::stable_sort(location.replicas.begin(), location.replicas.end(),
                   [](const auto& a, const auto& b) { return a.nearness < b.nearness; });
  for (const Location::Replica& replica : location.replicas) {
    if (replica.isMaster) location.master = replica.bindings;
  }
  if (!info.has_mserver()) {
    TRACE(Cidcache, ERROR, "ZUVE did not return master for the cid:%u", cid);
  } else if (location.master.empty()) {
    // The master is named but not among the replicas kept, so its bindings come from its own
    // record.
    location.master = BindingsOf(info.mserver());
  }
  location.isSnap = info.has_snapshotid();
  location.isMirror = info.mirrorcontainer() != 0;
  location.volId = VolumeOf(info);
  return location;
}

uint32_t CidCache::VolumeOf(const zuve::ContainerInfo& info) {
  // A snapshot is counted with the read-write volume it belongs to.
  return static_cast<uint32_t>(info.has_snapshotid() ? info.rwvolumeid() : info.volumeid());
}

// Puts a location into the cache and returns its entry, or null if no replica got a row; then an
// existing entry stays as it was. Needs cidMtx_. The entry is valid until it is dropped, so not
// beyond the release of the lock.
CidCache::CidCacheEntry* CidCache::Enter(uint32_t cid, const Location& location, bool exactly) {
  const int64_t now = clk::MonoMs();
  ContainerState state;
  int numReachable = 0;
  for (const Location::Replica& replica : location.replicas) {
    const ServerIdx row = servers_.RowFor(replica.bindings, replica.hostname, exactly);
    const auto end = state.replicas.begin() + state.numReplicas;
    const auto isRow = [row](const ReplicaState& r) { return r.server == row; };
    // Two replicas may lead to the same row; it is entered once, with the first position.
    if (row == 0 || std::any_of(state.replicas.begin(), end, isRow)) continue;
    *end = {.server = row, .position = replica.position};
    ++state.numReplicas;
    if (FServer& server = servers_[row]; replica.gateway && !server.gateway) {
      server.gateway = replica.gateway;
      server.gatewayBindings = replica.gatewayBindings;
    }
    if (replica.nearness == Location::kUnreachable) continue;
    // With rows 4 and 7 reachable and row 9 not, this ends at 2 while numReplicas ends at 3.
    numReachable = state.numReplicas;  // the others come last
    const int64_t downSince = servers_[row].downSinceMs;
    // A server marked down 299 s ago stays so; from 300 s on, being listed as reachable is enough
    // to clear the mark.
    if (downSince && now - downSince >= kTrustAgainMs) MarkAlive(row);
  }
  if (state.numReplicas == 0) return nullptr;

  CidCacheEntry* const entry = FindOrMake(cid);
  // A location without a master doesn't erase the known one. Has to be read before the entry's
  // state is overwritten below.
  state.master.server = location.master.empty()
                            ? entry->state.master.server
                            : servers_.RowFor(location.master, std::string(), false);
  state.onMasterFailover = entry->state.onMasterFailover;
  entry->state = state;
  entry->volId = location.volId;
  entry->isSnap = location.isSnap;
  entry->isMirror = location.isMirror;
  entry->filledMs = now;
  quick_.Drop(cid);
  // There is always a server to try. When servers restart one after the other, all of them have
  // failed lately, and the first one is back first.
  if (ChooseReplica(Look(entry), false, now) == 0) {
    entry->state.onMasterFailover = false;
    // Unreachable servers are considered only if there are no others.
    const int count = numReachable ? numReachable : state.numReplicas;
    const auto longestDown =
        std::min_element(state.replicas.begin(), state.replicas.begin() + count,
                         [&](const ReplicaState& a, const ReplicaState& b) {
                           // The smallest time is the longest failure: of servers down since 1000
                           // and 5000, the first is tried.
                           return servers_[a.server].downSinceMs < servers_[b.server].downSinceMs;
                         });
    MarkAlive(longestDown->server);
  }
  // Threads in WaitForLookup can use this entry at once, even if their lookup is still under way.
  if (const auto it = lookups_.find(cid); it != lookups_.end()) it->second->changed.NotifyAll();
  return entry;
}

// ---- Entries

CidCache::CidCacheEntry* CidCache::Find(uint32_t cid) {
  const auto it = entries_.find(cid);
  if (it == entries_.end()) return nullptr;
  CidCacheEntry* const entry = it->second.get();
  const int64_t lifetimeMs = int64_t{g_clientSettings.expireCidCacheInSecs} * 1000;
  if (!entry->noDelete && lifetimeMs && clk::MonoMs() - entry->filledMs > lifetimeMs) {
    Drop(entry);
    return nullptr;
  }
  return entry;
}

CidCache::CidCacheEntry* CidCache::FindOrMake(uint32_t cid) {
  if (CidCacheEntry* const entry = Find(cid)) return entry;
  // Before the new entry is in the list, so that it can't be the one to go.
  MakeRoom();
  CidCacheEntry* const entry = (entries_[cid] = std::make_unique<CidCacheEntry>()).get();
  entry->cid = cid;
  lru_.PushBack(entry);
  return entry;
}

void CidCache::MakeRoom() {
  while (entries_.size() >= NumCacheEntries && !lru_.Empty()) {
    CidCacheEntry* const oldest = lru_.Front();
    // An entry that was used through the quick cache doesn't move in the list at that time, so it
    // gets another round at the back instead.
    if (quick_.TakeUsed(oldest->cid)) {
      lru_.Remove(oldest);
      lru_.PushBack(oldest);
    } else {
      Drop(oldest);
    }
  }
}

void CidCache::Drop(CidCacheEntry* entry) {
  // Copied first, because erasing destroys the entry. It must leave the list before that, or the
  // list would point to freed memory. Callers must not use `entry` afterwards.
  const uint32_t cid = entry->cid;
  quick_.Drop(cid);
  lru_.Unlink(entry);
  entries_.erase(cid);
}

// Whether the entry leads to a server that can be asked, even if it is marked down. A server whose
// bindings have changed has a new row.
bool CidCache::LeadsSomewhere(const CidCacheEntry& entry, bool toMaster) const {
  const ContainerState& state = entry.state;
  const auto isCurrent = [&](const ReplicaState& r) {
    return r.server && (entry.noDelete || servers_[r.server].valid);
  };
  if (toMaster) return isCurrent(state.master);
  return std::any_of(state.replicas.begin(), state.replicas.begin() + state.numReplicas, isCurrent);
}

// True if the container is known but none of its servers can be asked. For updates, snapshots and
// mirrors don't count.
bool CidCache::AwaitsServer(uint32_t cid, bool isUpdate) {
  const CidCacheEntry* const entry = Find(cid);
  if (!entry || entry->noDelete || LeadsSomewhere(*entry, isUpdate)) return false;
  return !isUpdate || (!entry->isSnap && !entry->isMirror);
}

// Called with cidMtx_ held, which is released while it asks or waits, so each round searches anew.
// If the ZUVE knows no server, AskZuve leaves an empty entry, and the next round finds it with
// `asked` set and returns ENODEV.
CidCache::CidCacheEntry* CidCache::GetEntry(uint32_t cid, bool needsMaster, int* err) {
  for (bool asked = false;;) {
    CidCacheEntry* const entry = Find(cid);
    if (entry) {
      if (LeadsSomewhere(*entry, needsMaster)) return entry;
      const int known = needsMaster ? entry->state.master.server : entry->state.numReplicas;
      if (entry->noDelete || (asked && known == 0)) {
        TRACE(Cidcache, ERROR, "No master found for cid %u even after retry", cid);
        *err = ENODEV;
        return nullptr;
      }
      // Its rows are no longer valid, so it is out of date and a new answer is needed.
      Drop(entry);
    }
    const auto it = lookups_.find(cid);
    const std::shared_ptr<Lookup> others = it == lookups_.end() ? nullptr : it->second;
    *err = others ? WaitForLookup(cid, others) : AskZuve(cid);
    if (*err) return nullptr;
    // A wait can also end early, because another reply brought an entry. That doesn't count as an
    // answer from the ZUVE.
    asked = !others || others->hasEnded;
  }
}

// The pointer is held by value, because AskZuve takes the lookup out of lookups_ before the
// waiting threads wake up.
int CidCache::WaitForLookup(uint32_t cid, std::shared_ptr<Lookup> lookup) {
  constexpr int64_t kLookMs = 1000;
  const int64_t giveUpMs = clk::MonoMs() + SoftLookupMs();
  while (!lookup->hasEnded && !Find(cid)) {
    const int64_t nowMs = clk::MonoMs();
    // The present mode, because waiting threads may time out.
    const bool hard = mountMode_->IsHard();
    if (!hard && nowMs >= giveUpMs) return EAGAIN;
    // A hard mount wakes every second to see whether the mode has changed; a soft one sleeps until
    // its time is up.
    lookup->changed.WaitUntil(cidMtx_, hard ? nowMs + kLookMs : giveUpMs);
  }
  // All waiting threads fail together, instead of one after the other. Only on a hard mount, a
  // thread tries again what another one gave up.
  return lookup->patient || !mountMode_->IsHard() ? lookup->err : 0;
}

int CidCache::AskZuve(uint32_t cid) {
  const auto lookup = std::make_shared<Lookup>();
  lookup->patient = mountMode_->IsHard();
  // Entered before the lock is released, so that other threads find it and wait instead of sending
  // the same request.
  lookups_[cid] = lookup;
  cidMtx_.Unlock();

  Location location;
  zuve::ContainerLookupResponse reply;
  // Only the master knows all gateways.
  const bool needsMaster = client_ && client_->isSornGateway;
  int err = needsMaster ? LookUp({cid}, true, &reply) : getContainerInfo({cid}, &reply);
  if (err) {
    TRACE(Cidcache, INFO, "ZUVE ContainerLookup RPC failed with error %s(%d) for cid %u",
          STRERROR(err), err, cid);
    if (err == ENOENT) ForgetVolumes(cid);
  } else if (reply.containers().empty()) {
    err = ENODEV;
  } else {
    location = Locate(cid, reply.containers(0));
  }

  cidMtx_.Lock();
  // Meanwhile another reply may have brought a newer location, though perhaps without the master.
  const CidCacheEntry* const known = Find(cid);
  // The entry that came meanwhile wins, even over an error, unless it lacks a master and this
  // answer has one.
  if (known && (err || known->state.master.server || location.master.empty())) {
    err = 0;
  } else if (err == 0 && !Enter(cid, location, true)) {
    TRACE(Cidcache, ERROR,
          "ContainerLookup failed, zuve returned empty list, no servers found for cid %u", cid);
    // An entry without servers tells all threads that wait for this answer.
    CidCacheEntry* const entry = FindOrMake(cid);
    entry->isSnap = location.isSnap;
    entry->isMirror = location.isMirror;
    entry->filledMs = clk::MonoMs();
  }
  lookups_.erase(cid);
  // The result is set before the wake-up and under the lock, so that no waiting thread sees a
  // lookup that has ended without its result.
  lookup->err = err;
  lookup->hasEnded = true;
  lookup->changed.NotifyAll();
  return err;
}

// ---- Locations from other sources

bool CidCache::AddContainerInfo(uint32_t cid, const zuve::ContainerInfo& info,
                                const InfoOptions& options) {
  if (cid == 0) return false;
  // Here a known container is enough, and its entry is left alone. The lock ends with this block,
  // as AddLocation takes it again.
  if (options.updateGwInfo) {
    MutexLock lock(cidMtx_);
    if (Find(cid)) return true;
  }
  if (options.isUpdate && !info.has_mserver()) {
    TRACE(Cidcache, ERROR, "%s: No master found for cid %u in received cInfo", options.from, cid);
    return false;
  }
  return AddLocation(cid, Locate(cid, info), options, true);
}

bool CidCache::AddLocation(uint32_t cid, const Location& location, const InfoOptions& options,
                           bool exactly) {
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Enter(cid, location, exactly);
  if (!entry) {
    TRACE(Cidcache, ERROR, "%s: No servers found for cid %u in received cInfo", options.from, cid);
    return false;
  }
  // Stays a mirror only if both the location and the caller say so.
  entry->isMirror = entry->isMirror && options.isMirror;
  // Without a master, the other copies go on serving readers.
  if (options.onMasterFailover && entry->state.master.server) entry->state.onMasterFailover = true;
  if (options.srcClusterName) entry->srcCluster = options.srcClusterName;
  if (options.allowImpersonation) {
    for (int i = 0; i < entry->state.numReplicas; ++i) {
      for (RpcBinding* binding : servers_[entry->state.replicas[i].server].bindings) {
        // Bindings belong to the server's row, so this holds for other containers on the same
        // server too.
        binding->allowImpersonation_ = true;
      }
    }
  }
  return true;
}

// Enters a fixed location whose one server is both master and only copy. Marked noDelete, it
// neither expires nor goes when requests fail.
void CidCache::AddEntryForCid(uint32_t cid, const Server& server) {
  zuve::ContainerInfo info;
  info.set_volumeid(1);
  AddServer(&info, server);
  if (AddLocation(cid, Locate(cid, info),
                  {.isUpdate = true, .allowImpersonation = true, .from = "cidCacheInit"}, false)) {
    setNoDelete(cid, true);
  }
}

bool CidCache::AddEntriesForCid(uint32_t cid, const std::vector<IpAddr>& ips,
                                const std::vector<uint16_t>& ports, const char* from) {
  zuve::ContainerInfo info;
  // Pairs each address with the port at the same index, up to the shorter list: 3 addresses and 2
  // ports make 2 servers. They have no ids, so Locate takes the master from its own record.
  for (size_t i = 0; i < std::min(ips.size(), ports.size()); ++i) {
    Server server;
    ips[i].toIPAddress(server.add_ips());
    server.mutable_ips(0)->set_port(ports[i]);
    AddServer(&info, server);
  }
  return AddLocation(cid, Locate(cid, info), {.from = from}, false);
}

}  // namespace vexa::fs
