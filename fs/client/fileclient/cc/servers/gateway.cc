/*
 * Sends requests to the gateway that serves a file's volume, by a road that blocks and one that
 * runs through callbacks, and lists the gateways that the ZUVE knows for a container. Both roads
 * go round the same loop: look up the volume of the container and its gateway, send, judge the
 * reply, then end or look up again after a pause. The look-up is told which gateway was used last,
 * so it can choose anew. The count of tries and the soft limit live in one GatewayTries per call,
 * so both roads give up by the same rules.
 */
#include "fs/client/fileclient/cc/servers/gateway.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/reply_policy.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

// ---- The rules

GatewayVerdict JudgeGatewayReply(int rpcError, int status, GatewayTries* tries) {
  // With the hard limit, transport errors alone lead to 26 tries with 25 pauses of 5 s, so 125 s
  // of waiting beside the calls themselves.
  constexpr int kTries = 26;
  constexpr int64_t kPauseMs = 5000;
  const int err = rpcError ? rpcError : status;
  ++tries->count;
  const bool isNotServed = !rpcError && status == ENODEV;
  // Counted apart from the tries: the first ENODEV is repeated at once even if transport errors
  // came before it.
  if (isNotServed) ++tries->notServed;
  // An answer that can't be right (EPROTO) won't be better the next time.
  const bool mayPass = !FatalError(rpcError) && !IsOutOfRoom(rpcError) && rpcError != EPROTO;
  // ENODEV is the one status worth another try. Success also ends here: both codes are 0, so
  // `helps` is false and the error returned is 0.
  const bool helps = rpcError ? mayPass : isNotServed;
  if (!helps || tries->count >= (tries->soft ? kSoftTries : kTries)) return {.error = err};
  // The ZUVE knows at once where a volume went; after that the gateways need time.
  const bool atOnce = isNotServed && tries->notServed == 1;
  return {.again = true, .error = err, .delayMs = atOnce ? 0 : kPauseMs};
}

// ---- What both roads do

static RpcCall CallOf(const GatewayRequest& request) {
  // A repeated request uses the same reply message, which must not keep fields of the previous
  // answer.
  request.reply->Clear();
  const bool wantsData = request.iovlen > 0 || request.setupIov;
  RpcCall call;
  call.program = SORNGatewayServerProgramId;
  // The flag goes only into the procedure that is sent; traces show the plain procId.
  call.procedure = wantsData ? request.procId | kNeverTimeOut : request.procId;
  call.request = {.msg = request.request};
  call.reply = request.reply;
  call.iov = request.iov;
  call.iovlen = request.iovlen;
  call.setupIov = request.setupIov;
  call.setupIovArg = request.setupIovArg;
  return call;
}

static RequestTrace TraceOf(const GatewayRequest& request) {
  return {.name = "SornGWRPC",
          .service = "gateway",
          .progId = SORNGatewayServerProgramId,
          .procId = request.procId,
          .fid = request.fid};
}

static GatewayVerdict Judge(const VexClient& client, const GatewayRequest& request,
                            RpcBinding* gateway, int rpcError, GatewayTries* tries) {
  // Checked after each reply, so a close that begins during a long series of tries still shortens
  // it. Once set, the limit stays soft for the rest of the call.
  if (client.closeInProgress()) tries->soft = true;  // it waits for this
  // Without an answer the reply holds no status, so it isn't read.
  const int status = rpcError ? 0 : request.status(*request.reply);
  const GatewayVerdict verdict = JudgeGatewayReply(rpcError, status, tries);
  TraceOf(request).Answered(gateway, tries->sentNs, verdict.error);
  if (verdict.error && !verdict.again) {
    TRACE(Client, ERROR, "Got response from gateway %s, procid %u cid %u err %d",
          gateway->GetPeerSockAddr().c_str(), request.procId, request.fid.cid, verdict.error);
  } else if (verdict.error) {
    TRACE(Client, DEBUG, "RPC to SORNGw %s failed with error%s(%d)",
          gateway->GetPeerSockAddr().c_str(), STRERROR(verdict.error), verdict.error);
  }
  return verdict;
}

// `failed` may be null.
static int FindGateway(VexClient& client, const Fid& fid, const RpcBinding* failed,
                       RpcBinding** gateway) {
  // Callers pass the same variable as `failed` and as the result. That works because `failed` is a
  // copy of the pointer, and the result is written only after Replace has used it.
  int err = 0;
  VolumeTier tier;
  const uint64_t volId = client.cidCache().GetVolIdForCid(fid.cid, &err);
  if (!err) err = client.tiers().Replace(static_cast<uint32_t>(volId), failed, &tier);
  if (err) {
    TRACE(Client, ERROR, "No gateway for %u.%u.%u err:%d", fid.cid, fid.cinum, fid.uniq, err);
  }
  *gateway = tier.gateway;
  return err;
}

// ---- The blocking road

int SendReqToSORNGw(VexClient& client, const GatewayRequest& request) {
  GatewayTries tries = {.soft = SoftTries::AreOn()};
  RpcBinding* gateway = nullptr;
  for (;;) {
    // A failed look-up ends the call at once, whatever tries are left. In the first round
    // `gateway` is null, as none has been used yet.
    if (const int err = FindGateway(client, request.fid, gateway, &gateway)) return err;
    tries.sentNs = TraceOf(request).Sent(gateway);
    const int rpcError = RpcThr::SendRequest(gateway, CallOf(request));
    const GatewayVerdict verdict = Judge(client, request, gateway, rpcError, &tries);
    if (!verdict.again) return verdict.error;
    if (verdict.delayMs) clk::SleepMs(verdict.delayMs);
  }
}

// ---- The asynchronous road

void SendReqToSORNGwWA::Start(VexClient& client, DispatchCallback cb, void* arg) {
  dbgInfo_.Stamp();
  client_ = &client;
  tries_ = {.soft = SoftTries::AreOn()};
  // The look-up may run on a worker, so the user and the queue of the starting thread are kept for
  // it.
  user_ = ThreadUser();
  qid_ = MyCpuQid();
  cb_ = cb;
  cbarg_ = arg;
  VolumeTier tier;
  if (TryGetVolumeTier(client, request.fid, &tier)) {
    gateway_ = tier.gateway;
    Send(this, 0);
  } else {
    // The object may still hold the gateway of an earlier call, which the look-up would take for
    // one that failed.
    gateway_ = nullptr;
    WorkerPool::Run(&FindGateway, this, 0, &globWA_);
  }
}

// Runs on a worker because the look-up may wait. The result goes back to the starting queue: to
// Send if a gateway was found, else straight to the caller's callback with the error.
void SendReqToSORNGwWA::FindGateway(void* arg, int) {
  auto* const wa = static_cast<SendReqToSORNGwWA*>(arg);
  const ActAs user(wa->user_);
  const int err = fs::FindGateway(*wa->client_, wa->request.fid, wa->gateway_, &wa->gateway_);
  GlobalDispatch::ExecuteAt(wa->qid_, err ? wa->cb_ : &Send, err ? wa->cbarg_ : wa, err,
                            &wa->globWA_);
}

void SendReqToSORNGwWA::Send(void* arg, int) {
  auto* const wa = static_cast<SendReqToSORNGwWA*>(arg);
  wa->dbgInfo_.Stamp();
  wa->tries_.sentNs = TraceOf(wa->request).Sent(wa->gateway_);
  wa->gateway_->SendRequest(CallOf(wa->request), &Replied, wa, &wa->rpcWA_);
}

// Ends the call or plans the next round. Nothing touches the work area after the callback, which
// may reuse it.
void SendReqToSORNGwWA::Replied(void* arg, int rpcError) {
  auto* const wa = static_cast<SendReqToSORNGwWA*>(arg);
  wa->dbgInfo_.Stamp();
  const GatewayVerdict verdict =
      Judge(*wa->client_, wa->request, wa->gateway_, rpcError, &wa->tries_);
  if (!verdict.again) {
    wa->cb_(wa->cbarg_, verdict.error);
    return;
  }
  // The next round starts with the look-up, even when the delay is 0. `globWA_` is free again by
  // now, since the dispatch that last used it led to this reply.
  wa->globWA_.cb = &FindGateway;
  wa->globWA_.arg = wa;
  wa->globWA_.err = 0;
  WorkerPool::RunAfter(verdict.delayMs, &wa->globWA_);
}

// ---- Which gateways there are

std::vector<RpcBinding*> GetBindingToSornGw(const VexClient& client, const GatewayInfo& gateway) {
  // GroupByPort takes a Server, so the gateway's addresses and ports are copied into one.
  Server server;
  *server.mutable_ips() = gateway.serveraddresses();
  *server.mutable_secondaryports() = gateway.secondaryports();
  *server.mutable_externalips() = gateway.externalips();
  *server.mutable_externalports() = gateway.externalports();
  std::vector<RpcBinding*> bindings;
  // Gives one binding for each port group, in the order of the groups; all carry the same gateway
  // id as peer.
  for (const PortGroup& group : GroupByPort(server, client.clientClass(), false)) {
    RpcBindingRequest request;
    for (const IpAddr& ip : group.ips) ip.toIPAddress(request.add_ip());
    request.set_port(group.port);
    request.set_clustername(client.clusterName());
    request.set_flags(static_cast<uint32_t>(group.type) | kRpcClient | kRpcGateway);
    request.set_peerid(static_cast<uint64_t>(gateway.gatewayid()));
    bindings.push_back(RpcBinding::GetBindingTo(request));
  }
  return bindings;
}

int GetVolumeTier(VexClient& client, const Fid& fid, VolumeTier* tier) {
  int err = 0;
  const uint64_t volId = client.cidCache().GetVolIdForCid(fid.cid, &err);
  return err ? err : client.tiers().Get(static_cast<uint32_t>(volId), tier);
}

// False means only that the answer isn't known without waiting, not that there is no gateway; a
// volume id of 0 stands for an unknown one.
bool TryGetVolumeTier(VexClient& client, const Fid& fid, VolumeTier* tier) {
  const uint64_t volId = client.cidCache().TryGetVolIdForCid(fid.cid);
  return volId && client.tiers().TryGet(static_cast<uint32_t>(volId), tier);
}

int GetSornGatewayInfo(VexClient& client, uint32_t cid, std::vector<GatewayInfo>* gateways) {
  if (cid == 0) return EINVAL;
  // The look-up is made for the read-write container if one is known; on 0 the given cid is kept.
  if (const uint32_t rwCid = client.cidCache().GetRWCid(cid)) cid = rwCid;
  zuve::ContainerLookupRequest request;
  zuve::ContainerLookupResponse reply;
  request.add_containerid(static_cast<int32_t>(cid));
  request.set_needsorngwinfo(true);
  request.set_iptype(IPTypeOf(client.clientClass()));
  request.set_ipv6support(true);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  if (const int err = client.zuve().Call(zuve::ContainerLookupProc, request, &reply,
                                         {.needsMaster = true, .tellWhy = true})) {
    return err;
  }
  for (const zuve::ContainerInfo& container : reply.containers()) {
    for (const Server& server : container.aservers()) {
      // Results are appended to what the caller's vector holds, duplicates included. Servers
      // without a positive gateway id are passed over, so a return of 0 can come with nothing
      // added.
      if (server.sorngwinfo().gatewayid() > 0) gateways->push_back(server.sorngwinfo());
    }
  }
  return 0;
}

}  // namespace vexa::fs
