// Keeps the list of nodes up to date: moves on when one fails, reads the cluster list again when it
// has changed, and asks a ZUVE for the current nodes when none seems to work.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <random>
#include <sstream>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/hoststats.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/unreachable_zuves.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

namespace {

constexpr int64_t kInvalidMs = 120'000;
constexpr int64_t kZuveRereadPeriodMs = 600'000;
// While no node works: the list may name new ones that don't answer yet.
constexpr int64_t kNewZuvesPeriodMs = 10'000;
// For them. Those who wait here would notice late that a known node works again.
constexpr uint64_t kNewZuveTimeoutMs = 10'000;
constexpr int64_t kZuveInfoFreshMs = 30'000;
constexpr int64_t kNoZuvePauseMs = 5'000;
// Short, because it is only a hint for later processes.
constexpr uint64_t kRecordTimeoutMs = 5'000;

int64_t MtimeNs(const std::string& path) {
  struct stat st;
  if (stat(path.c_str(), &st)) return -1;
  return st.st_mtim.tv_sec * 1'000'000'000 + st.st_mtim.tv_nsec;
}

zuve::ContainerRootLookupRequest AskForZuves(const std::string& clusterName) {
  zuve::ContainerRootLookupRequest request;
  request.set_srcclustername(clusterName);
  request.set_wantzuveips(true);
  request.set_ipv6support(true);
  request.add_supportedfeatures(VexaClusterDefaults().featureset62());
  return request;
}

}  // namespace

bool ZuveClient::MoveToNextZuve(RpcBinding* failed, const ZuveVerdict& why, ZuveTries* tries) {
  ++tries->count;
  if (IsKvStoreClient()) return true;
  const int64_t now = clk::MonoMs();
  MutexLock lock(zuveMtx_);
  const auto n = static_cast<int>(zuves_.size());
  if (n == 0) return true;
  int& current = CurrentIdx(tries->toMaster);
  const auto slot = [zuves = zuves_.data(), n](int i) -> Slot& { return zuves[i % n]; };
  bool found = true;
  if (slot(current).binding == failed) {
    if (why.step == ZuveStep::kNextZuve) {
      const uint32_t node = slot(current).node;
      for (Slot& s : zuves_) {
        if (s.node == node) s.invalidSinceMs = now;
      }
    }
    // Takes the next usable node, or else the one that failed longest ago. If none of the usable
    // nodes is the master, one that has failed lately is the master, or will be.
    const bool anyMayBeMaster = why.step == ZuveStep::kNextMaster && tries->moves >= n - 1;
    int next = current + 1;
    for (int i = current + 1; i <= current + std::max(n - 1, 1); ++i) {
      const auto inOrder = [&](const Slot& s) {
        return anyMayBeMaster || s.invalidSinceMs == 0 || now - s.invalidSinceMs >= kInvalidMs;
      };
      found = inOrder(slot(i));
      if (found || slot(i).invalidSinceMs < slot(next).invalidSinceMs) next = i;
      if (found) break;
    }
    current = next % n;
  }
  // A node that has failed lately may work again, unless this very request has seen it fail, or may
  // even be the master by now.
  const bool worthwhile =
      found || why.step == ZuveStep::kNextMaster || slot(current).invalidSinceMs < tries->beganMs;
  if (worthwhile && ++tries->moves <= 2 * n) return false;
  tries->moves = 0;
  return true;
}

bool ZuveClient::RefreshZuves() {
  if (IsKvStoreClient()) return false;
  if (RereadClusterList(true)) return true;
  if (BeginLogging(nullptr, 0)) {
    TRACE(Cidcache, ERROR, "MoveToNextZuve: No valid ZUVE entries, sleep 5 seconds");
    std::istringstream nodes(DebugString());
    for (std::string node; std::getline(nodes, node);)
      TRACE(Cidcache, ERROR, "ZUVE %s", node.c_str());
  }
  UpdateZuveInfo();
  clk::SleepMs(kNoZuvePauseMs);
  return false;
}

// ---- From the cluster list of this host

bool ZuveClient::BeginClusterListCheck() {
  if (IsKvStoreClient()) return false;
  const int64_t now = clk::MonoMs();
  MutexLock lock(zuveMtx_);
  if (!zuves_.empty() && now - zuveConfLastCheckedMs_ <= kZuveRereadPeriodMs) return false;
  zuveConfLastCheckedMs_ = now;
  return !rereadingZuveInfo_;
}

// Adds new nodes from the cluster list if that has changed; with `force`, also if it wasn't read
// for ten seconds. True when there were new ones.
bool ZuveClient::RereadClusterList(bool force) {
  const std::string clusterList = ClusterConfFileInUse();
  const int64_t mtime = MtimeNs(clusterList);
  const int64_t now = clk::MonoMs();
  {
    MutexLock lock(zuveMtx_);
    if (rereadingZuveInfo_) return false;
    zuveConfLastCheckedMs_ = now;
    const bool changed = mtime != zuveConfFileLastMtimeNs_;
    zuveConfFileLastMtimeNs_ = mtime;
    const bool isDue = force && mtime >= 0 && now - zuveConfLastReReadMs_ > kNewZuvesPeriodMs;
    if (!changed && !isDue) return false;
    rereadingZuveInfo_ = true;
  }
  const bool added = TakeNewZuves(clusterList);
  MutexLock lock(zuveMtx_);
  rereadingZuveInfo_ = false;
  zuveConfLastReReadMs_ = clk::MonoMs();
  return added;
}

bool ZuveClient::TakeNewZuves(const std::string& clusterList) {
  ClusterConfParser parser(clusterList.c_str());
  const ClusterConfEntry* cluster = parser.FindEntry(clusterName_.c_str());
  if (!cluster) {
    TRACE(Cidcache, ERROR, "ZUVE conf file doesn't have entry for the cluster %s",
          clusterName_.c_str());
    return false;
  }
  std::vector<Slot> found = Bind(WithNextPorts(ZuveAddressesOf(*cluster), additionalNumIpPorts_));
  uint32_t firstNode = 0;
  {
    MutexLock lock(zuveMtx_);
    for (const Slot& known : zuves_) {
      firstNode = std::max(firstNode, known.node + 1);
      std::erase_if(found, [&](const Slot& s) { return s.binding == known.binding; });
    }
  }

  const zuve::ContainerRootLookupRequest request = AskForZuves(clusterName_);
  bool added = false;
  const Slot* dead = nullptr;
  for (Slot& zuve : found) {
    if (dead && dead->node == zuve.node) continue;  // another port of the same machine
    zuve::ContainerRootLookupResponse reply;
    const int err = RpcThr::SendRequest(zuve.binding, {.program = ZuveProgramId,
                                                       .procedure = zuve::ContainerRootLookupProc,
                                                       .request = {.msg = &request},
                                                       .reply = &reply,
                                                       .timeoutMs = kNewZuveTimeoutMs});
    if (err) {
      TRACE(Cidcache, ERROR, "Failed to reach new ZUVE %s, error %s(%d)",
            zuve.binding->GetPeerSockAddr().c_str(), STRERROR(err), err);
      dead = &zuve;
      continue;
    }
    if (reply.status() == 0 && reply.ipports_size() > 0) {
      ProcessZUVEIPs(reply, client_ ? client_->clientClass() : kInternalAddresses);
      return true;
    }
    if (reply.status()) {
      TRACE(Cidcache, ERROR, "ContainerLookup failed to ZUVE: %s, error %s(%d)",
            zuve.binding->GetPeerSockAddr().c_str(), STRERROR(reply.status()), reply.status());
    }
    // It is alive, though it can't list the others.
    MutexLock lock(zuveMtx_);
    if (zuves_.size() == ZuveTabSz) break;
    if (zuves_.empty() || zuves_[static_cast<size_t>(curZuve_)].invalidSinceMs) {
      curZuve_ = static_cast<int>(zuves_.size());
      masterZuveIdx_ = -1;
    }
    zuves_.push_back({.binding = zuve.binding, .node = firstNode + zuve.node});
    added = true;
  }
  return added;
}

// ---- From a ZUVE

// Only one thread asks at a time; the others wait for the result.
void ZuveClient::UpdateZuveInfo() {
  {
    MutexLock lock(zuveMtx_);
    if (zuveInfoUpdateInProgress_) {
      // The credentials for this request may need a request themselves.
      if (zuveInfoUpdater_ == std::this_thread::get_id()) return;
      while (zuveInfoUpdateInProgress_) zuveInfoUpdateCond_.Wait(zuveMtx_);
      return;
    }
    if (zuveInfoUpdatedMs_ && clk::MonoMs() - zuveInfoUpdatedMs_ <= kZuveInfoFreshMs) return;
    zuveInfoUpdateInProgress_ = true;
    zuveInfoUpdater_ = std::this_thread::get_id();
  }
  const SoftTries soft;  // for that request, because threads wait here that may be on a soft mount
  const int err = UpdateZuveInfoFile();
  MutexLock lock(zuveMtx_);
  zuveInfoUpdateInProgress_ = false;
  if (!err) zuveInfoUpdatedMs_ = clk::MonoMs();
  zuveInfoUpdateCond_.NotifyAll();
}

int ZuveClient::UpdateZuveInfoFile() {
  zuve::ContainerRootLookupRequest request = AskForZuves(clusterName_);
  request.set_rootpath(VexaClusterDefaults().clusterrootname());
  if (client_) {
    if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  }
  zuve::ContainerRootLookupResponse reply;
  const int err = Call({.procId = zuve::ContainerRootLookupProc,
                        .request = &request,
                        .reply = &reply,
                        .status = &StatusOf<zuve::ContainerRootLookupResponse>},
                       false);
  if (err || reply.ipports_size() == 0) return err;
  return ProcessZUVEIPs(reply, GetClientClass(clusterName_, reply));
}

int ZuveClient::ProcessZUVEIPs(const zuve::ContainerRootLookupResponse& reply, int clientClass) {
  std::vector<ZuveAddress> zuves = ZuveAddressesOf(reply, clientClass);
  if (zuves.empty()) return 0;
  if (zuves.size() > ZuveTabSz) zuves.resize(ZuveTabSz);
  hostStats_->SetNodes(zuves);
  Install(&zuves);

  int additionalPorts = 0;
  for (const IPPort& server : reply.ipports()) {
    additionalPorts = server.additionalports_size();
    if (additionalPorts) break;
  }
  std::erase_if(zuves, [](const ZuveAddress& zuve) { return zuve.reachable; });
  return PersistUnreachableZuves(std::move(zuves), additionalPorts);
}

// Nodes that have failed for this client come after the others, and are recorded as unreachable.
void ZuveClient::Install(std::vector<ZuveAddress>* zuves) {
  std::vector<Slot> slots = Bind(*zuves);
  std::vector<size_t> order(slots.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = i;
  if (clientInitParams->shuffleZuveBindings) {
    std::shuffle(order.begin(), order.end(), std::minstd_rand(std::random_device{}()));
  }

  MutexLock lock(zuveMtx_);
  std::vector<const RpcBinding*> leftBehind;
  const RpcBinding* mine = nullptr;
  for (size_t i = 0; i < zuves_.size() && !mine; ++i) {
    if (static_cast<int>(i) == curZuve_) {
      mine = zuves_[i].binding;
    } else {
      leftBehind.push_back(zuves_[i].binding);
    }
  }
  const auto rank = [&](size_t i) {
    const RpcBinding* const zuve = slots[i].binding;
    if (!(*zuves)[i].reachable) return 3;
    if (std::find(leftBehind.begin(), leftBehind.end(), zuve) != leftBehind.end()) return 2;
    // The client keeps its present ZUVE unless there is a reason to change.
    return zuve == mine && clientInitParams->shuffleZuveBindings ? 0 : 1;
  };
  std::stable_sort(order.begin(), order.end(),
                   [&](size_t a, size_t b) { return rank(a) < rank(b); });
  std::vector<Slot> sorted;
  for (const size_t i : order) {
    sorted.push_back(slots[i]);
    if (rank(i) > 1) (*zuves)[i].reachable = false;
  }
  zuves_ = std::move(sorted);
  curZuve_ = 0;
  masterZuveIdx_ = -1;
}

// Don't call it under zuveMtx_: the service on this host may take long, and credentials may need
// the ZUVE.
int ZuveClient::PersistUnreachableZuves(std::vector<ZuveAddress> zuves, int additionalPorts) {
  const UnreachableZuves::Record record{std::move(zuves), additionalPorts};
  if (!unreachable_->Differs(record)) return 0;
  if (!HostStats::IsLocal() || (client_ && client_->isHostStats)) {
    return unreachable_->Write(record) ? -1 : 0;
  }
  clustermetrics::ExecuteCommandRequest request;
  clustermetrics::ExecuteCommandResponse reply;
  request.set_commandid(clustermetrics::WRITE_ZUVE_INFO_TO_FILE);
  request.set_reqtime(static_cast<uint64_t>(unreachable_->ModTime()));
  int err = client_ ? client_->AddCredentials(request.mutable_creds()) : 0;
  if (!err) err = hostStats_->ExecuteLocally(request, &reply, kRecordTimeoutMs);
  if (err) TRACE(Cidcache, WARN, "ZuveInfoUpdate failed scheduled in hoststats, err %d", err);
  return err ? -1 : 0;
}

bool ZuveClient::FillZuveInfo(int index, clientdebug::GetZuveInfoResponse* info) {
  const int64_t now = clk::MonoMs(), wallNow = clk::WallMs();
  MutexLock lock(zuveMtx_);
  const auto describe = [&, zuves = zuves_.data()](int i, clientdebug::ZuveEntryInfo* zuve) {
    const Slot& slot = zuves[i];
    const int64_t ageMs = now - slot.invalidSinceMs;
    zuve->set_index(i);
    if (slot.invalidSinceMs == 0 || ageMs >= kInvalidMs) zuve->set_valid(1);
    zuve->set_invalidtime(slot.invalidSinceMs ? static_cast<uint64_t>(wallNow - ageMs) : 0);
    zuve->set_port(slot.binding->port());
    slot.binding->firstIp_.toIpAddrMsg(zuve->mutable_hostipaddr());
  };
  const int count = static_cast<int>(zuves_.size());
  if (index < 0 || index >= count) return index == 0;
  if (index > 0) {
    describe(index, info->add_zuveinfo());
    return true;
  }
  if (masterZuveIdx_ >= 0) describe(masterZuveIdx_, info->mutable_masterzuveinfo());
  if (curZuve_ != 0) describe(curZuve_, info->mutable_curzuveinfo());
  for (int i = 0; i < count; ++i) describe(i, info->add_zuveinfo());
  return true;
}

int64_t ZuveClient::ZuveInfoFileModTime() { return unreachable_->ModTime(); }

}  // namespace vexa::fs
