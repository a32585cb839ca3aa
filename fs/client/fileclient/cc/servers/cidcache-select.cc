// Chooses the server for a request, and one of its ports.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {
namespace {

// A replica that said ENODEV at 100,000 ms is passed over up to 159,999 and is eligible again at
// 160,000, because the comparison below is strict.
constexpr int64_t kEnodevMs = 60 * 1000;
constexpr int64_t kMasterFailoverMs = 1800 * 1000;

// Zero means never and has to be tested first: otherwise, while the clock is still below a minute,
// a replica that never failed would count as a recent loss.
bool HasJustLostIt(const ReplicaState& replica, int64_t nowMs) {
  return replica.lastEnodevMs && nowMs - replica.lastEnodevMs < kEnodevMs;
}

}  // namespace

// ---- The rules

ServerIdx ChooseReplica(const ContainerState& container, bool isUpdate, int64_t nowMs) {
  // Replicas are in order of preference, so the first match wins. For updates and during a master
  // failover the loop doesn't run at all, which leaves the master as the one candidate.
  for (int i = 0; i < container.numReplicas && !isUpdate && !container.onMasterFailover; ++i) {
    const ReplicaState& replica = container.replicas[i];
    if (replica.usable && !HasJustLostIt(replica, nowMs)) return replica.server;
  }
  // For reads this is the last resort, and only `usable` counts: a master that said ENODEV a few
  // seconds ago is still returned.
  return container.master.usable ? container.master.server : 0;
}

// INT64_MAX means that time alone changes nothing. With ENODEVs at 100,000 and 130,000 and nowMs
// 140,000, both still count, and the result is 160,000, when the first of these replicas becomes
// eligible again.
int64_t ChoiceHoldsUntil(const ContainerState& container, int64_t nowMs) {
  int64_t until = INT64_MAX;
  for (int i = 0; i < container.numReplicas; ++i) {
    const ReplicaState& replica = container.replicas[i];
    if (HasJustLostIt(replica, nowMs)) until = std::min(until, replica.lastEnodevMs + kEnodevMs);
  }
  return until;
}

bool ShouldRemoveEntry(const ContainerState& container, bool isUpdate, ServerIdx lost) {
  if (container.numReplicas == 0) return true;
  // `lost` matters only for updates: they have nowhere to go but the master, so other living
  // replicas don't save the entry.
  if (isUpdate && (!container.master.usable || container.master.server == lost)) return true;
  if (!container.receivedEnodev) return false;
  // Stricter than ChooseReplica: a recorded ENODEV rules a replica out here even when it is older
  // than a minute.
  return std::none_of(container.replicas.begin(),
                      container.replicas.begin() + container.numReplicas,
                      [](const ReplicaState& r) { return r.usable && r.lastEnodevMs == 0; });
}

// Needs numBindings > 0, as it is the divisor. With cid 2049, 4 bindings, salt 3 and turn 5, func
// 1 gives 2049 % 4 = 1, func 3 gives 8 % 4 = 0, and other values give 2055 % 4 = 3.
int ChooseBinding(int func, uint32_t cid, int numBindings, uint32_t salt, uint32_t turn) {
  // The sum is unsigned and may wrap around, which still yields an index within range.
  uint32_t key = cid + 2 * salt;
  if (func == 1) key = cid;
  if (func == 3) key = turn + salt;
  return static_cast<int>(key % static_cast<uint32_t>(numBindings));
}

// ---- Applying the rules

const ContainerState& CidCache::Look(CidCacheEntry* entry) {
  // Recomputes the fields that depend on the server table, in the entry itself. Code that reads
  // `usable` has to come through here first, because servers go up and down without touching
  // entries.
  ContainerState& state = entry->state;
  // Taken anew from the replica on the same server; it stays 0 when the master isn't among the
  // replicas.
  state.master.lastEnodevMs = 0;
  for (int i = 0; i < state.numReplicas; ++i) {
    ReplicaState& replica = state.replicas[i];
    replica.usable = servers_[replica.server].IsAlive();
    if (replica.server == state.master.server) state.master.lastEnodevMs = replica.lastEnodevMs;
  }
  state.master.usable = state.master.server && servers_[state.master.server].IsAlive();
  // This can clear the flag but never set it. An ENODEV from the new master ends the phase early,
  // so that reads may go to the other replicas again; hence lastEnodevMs has to be copied above
  // first.
  if (state.onMasterFailover) {
    const int64_t now = clk::MonoMs();
    state.onMasterFailover =
        now - entry->filledMs < kMasterFailoverMs && !HasJustLostIt(state.master, now);
  }
  return state;
}

void CidCache::MarkAlive(ServerIdx server) {
  // Reads and clears the mark in one step. For a server that wasn't marked down nothing changes,
  // and the quick routes survive.
  if (servers_[server].downSinceMs.exchange(0) == 0) return;
  TRACE(Cidcache, INFO, "marking %s alive",
        servers_[server].bindings[0]->GetPeerSockAddr().c_str());
  // Other containers may prefer it to the server that they use now.
  quick_.Clear();
}

// Chooses for reads and updates together and stores both in quick_, so that later requests of
// either kind can be answered by QuickBinding without cidMtx_.
ServerIdx CidCache::Choose(CidCacheEntry* entry, bool isUpdate) {
  const int64_t now = clk::MonoMs();
  const ContainerState& state = Look(entry);
  const QuickRoutes::Route route{ChooseReplica(state, false, now), ChooseReplica(state, true, now)};
  int64_t untilMs = ChoiceHoldsUntil(state, now);
  // The route must not outlive the failover phase or the entry, since QuickBinding checks neither.
  // An entry filled at 1,000,000 ms with a lifetime of 300 s limits it to 1,300,000; a lifetime of
  // 0 sets no limit.
  if (state.onMasterFailover) untilMs = std::min(untilMs, entry->filledMs + kMasterFailoverMs);
  const int64_t lifetimeMs = int64_t{g_clientSettings.expireCidCacheInSecs} * 1000;
  if (lifetimeMs && !entry->noDelete) untilMs = std::min(untilMs, entry->filledMs + lifetimeMs);
  // Stored even if one side is 0; QuickBinding then finds nothing for such requests, and they come
  // back here.
  quick_.Set(entry->cid, route, untilMs);
  // Entries with noDelete are not in the list and must not get into it here, or they could be
  // evicted. Requests that quick_ answers don't count as uses.
  if (entry->lruLink.linked()) {
    lru_.Remove(entry);
    lru_.PushBack(entry);
  }
  const ServerIdx server = isUpdate ? route.forUpdates : route.forReads;
  // For a noDelete entry the result may thus be a server that is marked down, because a lookup
  // could not bring a better one.
  if (server || !entry->noDelete) return server;
  // There will never be another server for it.
  return state.master.server ? state.master.server : state.replicas[0].server;
}

ServerChoice CidCache::BindingAt(ServerIdx row, uint32_t cid) {
  FServer& server = servers_[row];
  const auto numBindings = static_cast<int>(server.bindings.size());
  // The row needs at least one binding, or ChooseBinding would divide by zero.
  if (numBindings == 1) return {.binding = server.bindings[0], .serverId = row};
  // Each server has its own counter, which advances only for function 3. Relaxed order is enough,
  // as no other data depends on the count.
  const uint32_t turn =
      selectFunc_ == 3 ? server.turn.fetch_add(1, std::memory_order_relaxed) + 1 : 0;
  const int i = ChooseBinding(selectFunc_, cid, numBindings, salt_, turn);
  return {.binding = server.bindings[static_cast<size_t>(i)], .serverId = row};
}

// An empty choice with err 0 is not a failure: it sends the caller on to the path that takes
// cidMtx_.
ServerChoice CidCache::QuickBinding(uint32_t cid, bool isUpdate) {
  const QuickRoutes::Route route = quick_.Find(cid, clk::MonoMs());
  const ServerIdx server = isUpdate ? route.forUpdates : route.forReads;
  // The server may have gone down since the route was stored.
  if (server == 0 || !servers_[server].IsAlive()) return {};
  return BindingAt(server, cid);
}

ServerChoice CidCache::GetReplica(uint32_t cid, int position) {
  if (cid == 0) return {.err = EINVAL};
  cid = ServedAs(cid);
  MutexLock lock(cidMtx_);
  int err = 0;
  CidCacheEntry* const entry = GetEntry(cid, false, &err);
  if (!entry) return {.err = err};
  const ContainerState& state = Look(entry);
  const auto end = state.replicas.begin() + state.numReplicas;
  // The array is sorted by preference, so the ZUVE's position can't serve as an index and has to
  // be searched for.
  const auto replica = std::find_if(state.replicas.begin(), end, [position](const ReplicaState& r) {
    return r.position == position;
  });
  if (replica == end) {
    TRACE(Cidcache, ERROR, "ServerIndex %d is invalid Number of servers %d", position,
          state.numReplicas);
    return {.err = EINVAL};
  }
  if (!replica->usable) {
    TRACE(Cidcache, ERROR, "Server with index: %d is not alive", position);
    return {.err = ENODEV};
  }
  return BindingAt(replica->server, cid);
}

ServerChoice CidCache::GetSornGwBinding(uint32_t cid, int64_t gatewayId) {
  if (cid == 0) {
    TRACE(Cidcache, ERROR, "GetSornGwBinding failed, req for invalid cid 0");
    return {.err = EINVAL};
  }
  cid = ServedAs(cid);
  const SoftTries soft;
  // Neither a binding nor an error means that the servers are known but none has this gateway;
  // only then is it worth asking.
  if (const ServerChoice known = GatewayAmongServers(cid, gatewayId); known || known.err) {
    return known;
  }
  // The location may have been stored without the gateways.
  std::vector<GatewayInfo> gateways;
  if (const int err = GetSornGatewayInfo(*client_, cid, &gateways)) return {.err = err};
  // The fetched list itself isn't read. The search goes through the server table once more, and an
  // empty choice is now final.
  return GatewayAmongServers(cid, gatewayId);
}

ServerChoice CidCache::GatewayAmongServers(uint32_t cid, int64_t gatewayId) {
  MutexLock lock(cidMtx_);
  int err = 0;
  CidCacheEntry* const entry = GetEntry(cid, false, &err);
  if (!entry) return {.err = err};
  for (int i = 0; i < entry->state.numReplicas; ++i) {
    const ServerIdx row = entry->state.replicas[static_cast<size_t>(i)].server;
    const FServer& server = servers_[row];
    if (!server.gateway || server.gateway->gatewayid() != gatewayId) continue;
    const auto& bindings = server.gatewayBindings;
    if (bindings.empty()) continue;
    // The turn is fixed at 0, so with function 3 the port depends on the salt alone and doesn't
    // rotate.
    const int turn = ChooseBinding(selectFunc_, cid, static_cast<int>(bindings.size()), salt_, 0);
    return {.binding = bindings[static_cast<size_t>(turn)], .serverId = row};
  }
  return {};
}

// Sleeps, so it must be called without cidMtx_.
static void PauseWithoutServer(uint32_t cid, int tries, bool hard) {
  const int secs = ServerlessBackoffSecs(tries, hard);
  TRACE(Cidcache, INFO, "No server for cid %u, try %d, next one in %d s", cid, tries, secs);
  clk::SleepMs(secs * 1000);
}

// Has no limit of its own: it goes on for as long as the answer is EINPROGRESS.
ServerChoice CidCache::GetBinding(uint32_t cid, bool isUpdate, bool forceSoftMount) {
  for (int tries = 0;; ++tries) {
    const ServerChoice choice = AskForBinding(cid, isUpdate, forceSoftMount);
    if (choice.err != EINPROGRESS) return choice;
    PauseWithoutServer(cid, tries, true);
  }
}

// Each round tries to choose a server under cidMtx_ and then, without the lock, reports the dead
// master or pauses before the next round.
ServerChoice CidCache::AskForBinding(uint32_t cid, bool isUpdate, bool forceSoftMount) {
  if (cid == 0) {
    TRACE(Cidcache, ERROR, "GetBinding failed, req for invalid cid %u", cid);
    return {.err = EINVAL};
  }
  // Mapped before anything else, because quick_ and the entries are searched by the read-write
  // container's id.
  cid = ServedAs(cid);
  if (const ServerChoice known = QuickBinding(cid, isUpdate)) return known;
  const SoftTries soft(forceSoftMount);
  for (int tries = 0;; ++tries) {
    const bool hard = mountMode_->IsHard();
    if (!hard && tries >= kSoftTries) return {.err = ENODEV};
    // Carries the master's binding out of the locked block, since the report and the sleeps below
    // must not hold cidMtx_.
    ServerChoice deadMaster;
    {
      MutexLock lock(cidMtx_);
      int err = 0;
      CidCacheEntry* const entry = GetEntry(cid, isUpdate, &err);
      if (!entry && hard && AwaitsServer(cid, isUpdate)) return {.err = EINPROGRESS};
      if (!entry) {
        TRACE(Cidcache, INFO, "GetBinding failed, could not allocate entry for cid %u, in cidcache",
              cid);
        return {.err = err};
      }
      if (const ServerIdx server = Choose(entry, isUpdate)) return BindingAt(server, cid);
      const ServerIdx master = entry->state.master.server;
      if (forceSoftMount && master && servers_[master].valid) {
        ServerChoice choice = BindingAt(master, cid);
        choice.markedDown = true;
        return choice;
      }
      // Perhaps only this client believes that the server is down, after a broken connection.
      const bool isLastTry = !hard && tries + 1 == kSoftTries;
      // If kSoftTries were 3, the round with tries == 2 would be the last to get here. A real
      // attempt then replaces the ENODEV of the next round.
      if (isLastTry && master && servers_[master].valid) return BindingAt(master, cid);
      if (isUpdate && master) {
        deadMaster = BindingAt(master, cid);
      } else {
        // Without the entry, GetEntry has to look the container up again in the next round.
        Drop(entry);
      }
    }
    if (deadMaster) {
      switch (const int err = ReportNodeFailure(cid, deadMaster)) {
        case 0:
          // A report that succeeded without bringing another living master is treated like a
          // temporary error; going round at once would only repeat it in a tight loop.
          if (HasNewMaster(cid, deadMaster.serverId)) break;
          [[fallthrough]];
        case EAGAIN:
        case ECONNRESET:
        case EROFS:
        case ESRCH:
          clk::SleepMs(kRandomDelay.Draw());
          break;
        default:  // the ZUVE has refused, and will always do so
          return {.err = err};
      }
    } else if (tries > 0) {  // first, the ZUVE may know that servers are back
      PauseWithoutServer(cid, tries, hard);
    }
  }
}

ServerChoice CidCache::TryGetBinding(uint32_t cid, bool isUpdate) {
  if (cid == 0) return {.err = EINVAL};
  cid = ServedAs(cid);
  if (const ServerChoice known = QuickBinding(cid, isUpdate)) return known;
  MutexLock lock(cidMtx_);
  // Find, not GetEntry, which could release the lock and wait for the ZUVE.
  CidCacheEntry* const entry = Find(cid);
  const ServerIdx server = entry ? Choose(entry, isUpdate) : 0;
  // EINPROGRESS stands for both cases: no entry, and an entry without a server to ask.
  return server ? BindingAt(server, cid) : ServerChoice{.err = EINPROGRESS};
}

ServerIdx CidCache::MasterOf(uint32_t cid) {
  cid = ServedAs(cid);
  // forUpdates is the master or 0, as ChooseReplica offers updates nothing else. On 0 the entry
  // may still name a master that is marked down.
  if (const ServerIdx server = quick_.Find(cid, clk::MonoMs()).forUpdates) return server;
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  return entry ? entry->state.master.server : 0;
}

const std::vector<RpcBinding*>* CidCache::GetAllBindings(uint32_t cid, bool isUpdate, int* err) {
  const ServerChoice choice = GetBinding(cid, isUpdate);
  *err = choice.err;
  return choice ? &servers_[choice.serverId].bindings : nullptr;
}

bool CidCache::IsServerAlive(ServerIdx serverId) {
  return serverId && servers_[serverId].IsAlive();
}

// An unknown container gives 0 without a lookup; a known one does too when each replica is down or
// said ENODEV within the last minute.
int CidCache::ValidNumFileServers(uint32_t cid) {
  MutexLock lock(cidMtx_);
  CidCacheEntry* const entry = Find(cid);
  if (!entry) return 0;
  const ContainerState& state = Look(entry);
  const int64_t now = clk::MonoMs();
  return static_cast<int>(
      std::count_if(state.replicas.begin(), state.replicas.begin() + state.numReplicas,
                    [now](const ReplicaState& r) { return r.usable && !HasJustLostIt(r, now); }));
}

}  // namespace vexa::fs
