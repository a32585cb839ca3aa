#include "fs/client/fileclient/cc/servers/zuve_client.h"

#include <algorithm>
#include <cerrno>
#include <random>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/hoststats.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/servers/unreachable_zuves.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

ZuveClient::ZuveClient(VexClient* client, std::string clusterName, MountMode* mountMode)
    : client_(client),
      clusterName_(std::move(clusterName)),
      mountMode_(mountMode),
      hostStats_(std::make_unique<HostStats>(client, clusterName_)),
      unreachable_(std::make_unique<UnreachableZuves>(
          UnreachableZuves::FileOf(HostStats::IsLocal()), clusterName_)) {}

ZuveClient::~ZuveClient() = default;

// A client of the key-value store keeps to the nodes that it was given.
bool ZuveClient::IsKvStoreClient() const { return client_ && client_->options().isKvStoreClient; }

// ---- The list of nodes

int ZuveClient::Init(const std::vector<ZuveAddress>& zuves, ServerKeyType key) {
  key_ = key;
  const UnreachableZuves::Record formerly = unreachable_->Read();
  // Every node keeps a place, whatever the record says of its ports.
  const auto places = static_cast<int>(ZuveTabSz / std::clamp<size_t>(zuves.size(), 1, ZuveTabSz));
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

// Making a binding may read ticket files.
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

ZuveTries ZuveClient::FirstTry(const ZuveRequest& request) {
  return {.toMaster = request.rules.needsMaster ||
                      (request.progId == ZuveProgramId && zuve::NeedsMaster(request.procId)),
          .beganMs = clk::MonoMs()};
}

RequestTrace ZuveClient::TraceOf(const ZuveRequest& request) {
  return {.name = "RPC", .service = "ZUVE", .progId = request.progId, .procId = request.procId};
}

int ZuveClient::Call(const ZuveRequest& request, bool patient) {
  ZuveTries tries = FirstTry(request);
  for (;;) {
    if (patient && ClusterListIsDue()) RereadZuveInfo(false);
    RpcBinding* const zuve = GetZuveBinding(tries.toMaster);
    request.reply->Clear();
    if (zuve) tries.sentNs = TraceOf(request).Sent(zuve);
    const int rpcError = zuve ? RpcThr::SendRequest(zuve, {.program = request.progId,
                                                           .procedure = request.procId,
                                                           .request = {.msg = request.request},
                                                           .reply = request.reply})
                              : EPIPE;
    ZuveVerdict verdict = Judge(request, zuve, rpcError, patient, &tries);
    if (verdict.step == ZuveStep::kNextZuve || verdict.step == ZuveStep::kNextMaster) {
      bool allChecked = MoveToNextZuve(zuve, verdict, &tries);
      if (allChecked && patient) allChecked = !RefreshZuves();
      verdict =
          AfterMove(verdict, allChecked, request.rules, patient && mountMode_->IsHard(), &tries);
    }
    if (verdict.step == ZuveStep::kDone) return verdict.error;
    if (!verdict.delay.IsZero()) clk::SleepMs(verdict.delay.Draw());
  }
}

ZuveVerdict ZuveClient::Judge(const ZuveRequest& request, RpcBinding* zuve, int rpcError,
                              bool patient, ZuveTries* tries) {
  const int status = rpcError ? 0 : request.status(*request.reply);
  if (zuve) TraceOf(request).Answered(zuve, tries->sentNs, rpcError ? rpcError : status);
  if (status == ESRCH) mountMode_->MakeHard();
  const ZuveVerdict verdict =
      JudgeZuveReply(rpcError, status, request.rules, patient && mountMode_->IsHard(), tries);

  if (!rpcError && !status) return verdict;
  const std::string peer = zuve ? zuve->GetPeerSockAddr() : "(none)";
  if (rpcError == ErrTicketExpired || rpcError == ErrNoTicket || rpcError == ErrInvalidTicket) {
    TRACE(
        Cidcache, ERROR,
        "RPC to ZUVE failed since there is %s to reach ZUVE. Use vexalogin to obtain a ticket and "
        "retry. Procedure %d, zuve %s",
        rpcError == ErrTicketExpired ? "expired ticket"
        : rpcError == ErrNoTicket    ? "no ticket"
                                     : "invalid ticket",
        request.procId, peer.c_str());
  } else if (verdict.step == ZuveStep::kDone && !rpcError) {
    // An answer, which its asker may have expected.
    TRACE(Cidcache, DEBUG, "RPC proc %d to ZUVE %s: status %d", request.procId, peer.c_str(),
          status);
  } else {
    TRACE(Cidcache, ERROR, "RPC proc %d to ZUVE failed with error %d(%s), zuve %s, numTries %d",
          request.procId, verdict.error, STRERROR(verdict.error), peer.c_str(), tries->count);
  }
  return verdict;
}

}  // namespace vexa::fs
