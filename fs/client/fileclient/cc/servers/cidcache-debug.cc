// What operators' tools can see and change in the location cache.
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/clock.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

// Needs a row with at least one binding, as it reads the first one. Its callers hold cidMtx_.
static void Describe(const ServerTable& servers, ServerIdx row,
                     clientdebug::ServerEntryInfo* info) {
  const FServer& server = servers[row];
  info->set_index(row);
  info->set_valid(server.valid);
  info->set_numbindings(static_cast<int>(server.bindings.size()));
  info->set_port(server.bindings[0]->port());
  server.bindings[0]->firstIp_.toIpAddrMsg(info->mutable_hostipaddr());
}

// Searches entries_ directly rather than with Find, which would drop an expired entry just because
// someone looked at it.
bool CidCache::FillCidInfo(uint32_t cid, clientdebug::GetCidInfoResponse* info) {
  MutexLock lock(cidMtx_);
  const auto found = entries_.find(cid);
  if (found == entries_.end()) return false;
  const CidCacheEntry& entry = *found->second;
  info->set_cid(cid);
  info->set_valid(1);
  const int64_t ageMs = clk::MonoMs() - entry.filledMs;
  // filledMs is monotonic time, so the age is taken off the wall clock: an entry filled 5000 ms
  // ago gets the present time less 5 seconds.
  info->set_addedtime(static_cast<uint32_t>((clk::WallMs() - ageMs) / 1000));
  if (entry.state.master.server) {
    Describe(servers_, entry.state.master.server, info->mutable_masterinfo());
  }
  for (int i = 0; i < entry.state.numReplicas; ++i) {
    Describe(servers_, entry.state.replicas[static_cast<size_t>(i)].server, info->add_serverinfo());
  }
  return true;
}

bool CidCache::ResetCidCacheEntry(uint32_t cid) {
  MutexLock lock(cidMtx_);
  const auto found = entries_.find(cid);
  if (found == entries_.end()) return false;
  // An entry marked noDelete stays, yet the result is true because the container is known.
  if (!found->second->noDelete) Drop(found->second.get());
  return true;
}

bool CidCache::InvalidateServerEntry(uint32_t row) {
  MutexLock lock(cidMtx_);
  if (row == 0 || row >= static_cast<uint32_t>(servers_.count())) return false;
  // Row 0 stands for no server. The exchange lets one caller alone succeed for a row; a second
  // gets false.
  if (!servers_[static_cast<ServerIdx>(row)].valid.exchange(false)) return false;
  // Any container's quick entry may lead to this row, so all of them go.
  quick_.Clear();
  return true;
}

}  // namespace vexa::fs
