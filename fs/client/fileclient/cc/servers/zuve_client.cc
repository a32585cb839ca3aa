/*
 * Holds the list of nodes, picks the one for a request, and starts blocking and asynchronous
 * requests. Init builds the list from the given addresses and a record of formerly unreachable
 * ones, and Bind turns addresses into slots. Blocking and asynchronous calls then run the same
 * steps of ZuveCallWA. The list and its two indexes, one for ordinary requests and one for the
 * master, are shared by all threads under zuveMtx_.
 */
#include "fs/client/fileclient/cc/servers/zuve_client.h"

#include <algorithm>
#include <cerrno>
#include <random>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/hoststats.h"
#include "fs/client/fileclient/cc/servers/unreachable_zuves.h"
#include "fs/client/fileclient/cc/servers/zuve_op.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

// The parameter has been moved from by the time hostStats_ and unreachable_ are made, so both use
// clusterName_, which is declared before them.
ZuveClient::ZuveClient(VexClient* client, std::string clusterName, MountMode* mountMode)
    : client_(client),
      clusterName_(std::move(clusterName)),
      mountMode_(mountMode),
      hostStats_(std::make_unique<HostStats>(client, clusterName_)),
      unreachable_(std::make_unique<UnreachableZuves>(
          UnreachableZuves::FileOf(HostStats::IsLocal()), clusterName_)) {}

// Defined here because the header only declares HostStats and UnreachableZuves, and unique_ptr
// needs the complete types to delete them.
ZuveClient::~ZuveClient() = default;

// A client of the key-value store uses only the nodes that it was given.
bool ZuveClient::IsKvStoreClient() const { return client_ && client_->options().isKvStoreClient; }

// ---- The list of nodes

int ZuveClient::Init(const std::vector<ZuveAddress>& zuves, ServerKeyType key) {
  key_ = key;
  const UnreachableZuves::Record formerly = unreachable_->Read();
  // There has to be room for every node, whatever the record says about its ports.
  const auto places = static_cast<int>(ZuveTabSz / std::clamp<size_t>(zuves.size(), 1, ZuveTabSz));
  // With 3 nodes there are 50 / 3 = 16 places for each, so at most 15 further ports. With 50 or
  // more nodes this gives 0.
  additionalNumIpPorts_ = std::min(formerly.additionalPorts, places - 1);

  std::vector<ZuveAddress> ports = WithNextPorts(zuves, additionalNumIpPorts_);
  if (ports.empty()) {
    TRACE(Cidcache, ERROR, "Cluster's ZUVE ip/port not provided, error EAGAIN");
    return EAGAIN;
  }
  if (ports.size() > ZuveTabSz) ports.resize(ZuveTabSz);
  if (clientInitParams->shuffleZuveBindings) {
    std::shuffle(ports.begin(), ports.end(), std::minstd_rand(std::random_device{}()));
  }
  // Being stable, this keeps the shuffled or given order within both groups. Nodes on the record
  // stay in the list as a last resort.
  std::stable_partition(ports.begin(), ports.end(),
                        [&](const ZuveAddress& zuve) { return !formerly.Has(zuve); });
  std::vector<Slot> slots = Bind(ports);

  MutexLock lock(zuveMtx_);
  zuves_ = std::move(slots);
  curZuve_ = 0;
  masterZuveIdx_ = -1;
  zuveConfLastCheckedMs_ = zuveConfLastReReadMs_ = clk::MonoMs();
  return 0;
}

// Don't call it under a lock: making a binding may read ticket files.
std::vector<ZuveClient::Slot> ZuveClient::Bind(const std::vector<ZuveAddress>& zuves) {
  std::vector<Slot> slots;
  for (const ZuveAddress& zuve : zuves) {
    RpcBindingRequest request;
    for (const IpAddr& ip : zuve.ips) ip.toIPAddress(request.add_ip());
    request.set_port(zuve.port);
    request.set_clustername(clusterName_);
    request.set_keytype(key_);
    request.set_flags(kRpcInternal | kRpcExternal | kRpcClient | kRpcAnonDontGrow);
    slots.push_back({.binding = RpcBinding::GetBindingTo(request), .node = zuve.node});
  }
  return slots;
}

// The master's index starts at the current node and then moves on its own: from 2 and -1, a move
// to the next master gives 2 and 3. It returns a reference so that MoveToNextZuve can change the
// index in place.
int& ZuveClient::CurrentIdx(bool master) {
  if (!master) return curZuve_;
  if (masterZuveIdx_ < 0) masterZuveIdx_ = curZuve_;
  return masterZuveIdx_;
}

RpcBinding* ZuveClient::GetZuveBinding(bool needsMaster) {
  MutexLock lock(zuveMtx_);
  if (zuves_.empty()) return nullptr;
  return zuves_[static_cast<size_t>(CurrentIdx(needsMaster))].binding;
}

int ZuveClient::numZuveBindings() {
  MutexLock lock(zuveMtx_);
  return static_cast<int>(zuves_.size());
}

std::string ZuveClient::DebugString() {
  std::string text;
  MutexLock lock(zuveMtx_);
  for (size_t i = 0; i < zuves_.size(); ++i) {
    const Slot& zuve = zuves_[i];
    text += zuve.binding->GetPeerSockAddr();
    if (static_cast<int>(i) == curZuve_) text += " current";
    if (static_cast<int>(i) == masterZuveIdx_) text += " master";
    if (zuve.invalidSinceMs) {
      text += " failed " + std::to_string(clk::MonoMs() - zuve.invalidSinceMs) + " ms ago";
    }
    text += '\n';
  }
  return text;
}

// ---- Requests

bool ZuveClient::BeginLogging(const RpcBinding* node, int error) {
  // A new pair starts at 0, which means never logged. After an entry at 10000, a call at 14999
  // returns false and one at 15000 returns true.
  const int64_t now = clk::MonoMs();
  MutexLock lock(zuveMtx_);
  int64_t& loggedMs = loggedMs_[{node, error}];
  if (loggedMs && now - loggedMs < 5'000) return false;
  loggedMs = now;
  return true;
}

// UpdateZuveInfoFile passes false for `patient`, because it is itself part of refreshing the list.
int ZuveClient::Call(const ZuveRequest& request, bool patient) {
  ZuveCallWA call;
  call.zuve_ = this;
  call.request_ = request;
  call.patient_ = patient;
  call.BeginWaiting(client_);
  return call.RunSteps();
}

void ZuveClient::CallAsync(const ZuveRequest& request, DispatchCallback cb, void* arg,
                           ZuveCallWA* wa) {
  wa->zuve_ = this;
  wa->request_ = request;
  wa->Begin(client_, cb, arg);
  wa->Run(0);
}

}  // namespace vexa::fs
