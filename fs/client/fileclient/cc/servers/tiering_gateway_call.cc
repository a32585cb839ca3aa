/*
 * Sends a request to the gateway that serves a file's volume, and repeats it while the failure may
 * pass. The engine starts with a gateway that is already known, or else looks one up; each answer
 * is judged, and another try goes through the look-up again, since the volume may have moved.
 * Apart from the engine, the code turns a gateway's addresses into bindings, lists the gateways of
 * a container's servers, and passes requests to the ZUVE.
 */
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/reply_policy.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

// ---- The rules

GatewayVerdict JudgeGatewayReply(int rpcError, int status, GatewayTries* tries) {
  constexpr int kTries = 26;
  constexpr int64_t kPauseMs = 5000;
  const int err = rpcError ? rpcError : status;
  // The try just judged is included, so a request that isn't soft is sent at most 26 times, with
  // at most 25 pauses of 5 seconds, or 125 seconds, in between.
  ++tries->count;
  const bool isNotServed = !rpcError && status == ENODEV;
  if (isNotServed) ++tries->notServed;
  // After an invalid answer (EPROTO), another try won't help.
  const bool mayPass = !FatalError(rpcError) && !IsOutOfRoom(rpcError) && rpcError != EPROTO;
  // Of the statuses in a reply, only ENODEV leads to another try. Any other one, also 0, ends the
  // request and becomes its result.
  const bool helps = rpcError ? mayPass : isNotServed;
  if (!helps || tries->count >= (tries->soft ? kSoftTries : kTries)) return {.error = err};
  // The ZUVE knows at once to which gateway a volume has moved, but the gateways may need some
  // time.
  const bool atOnce = isNotServed && tries->notServed == 1;
  // A first ENODEV is repeated without delay, a second one after 5000 ms. Errors of the transport
  // always wait, and don't use up the one immediate try.
  return {.again = true, .error = err, .delayMs = atOnce ? 0 : kPauseMs};
}

// ---- One request

void SendReqToSORNGwWA::Run(int) {
  SetSoft(false);
  // The object can be used for several requests in turn, so nothing may remain of the last one's
  // counts and gateway.
  tries_ = {.soft = soft()};
  gateway_ = nullptr;
  VolumeTier tier;
  if (TryGetVolumeTier(client(), request.fid, &tier)) gateway_ = tier.gateway;
  if (!gateway_) return FindGateway(0);
  Send(0);
}

void SendReqToSORNGwWA::FindGateway(int) {
  tier_.cid = request.fid.cid;
  tier_.what = GetTierWA::kReplace;
  // Null if no gateway was known at the start; after a failed try, the gateway that was just used.
  tier_.failed = gateway_;
  tier_.soft = soft();
  Do<&SendReqToSORNGwWA::GatewayFound>(&tier_);
}

void SendReqToSORNGwWA::GatewayFound(int err) {
  if (err) {
    const Fid& fid = request.fid;
    TRACE(Client, ERROR, "SendReqToSORNGw: Error in GetSornGWBinding %u.%u.%u err:%d", fid.cid,
          fid.cinum, fid.uniq, err);
  }
  // After a failed look-up this value isn't used, because Send checks the error first.
  gateway_ = tier_.tier.gateway;
  Send(err);
}

void SendReqToSORNGwWA::Send(int err) {
  if (err) return Complete(err);
  const bool wantsData = request.iovlen > 0 || request.setupIov;
  // An earlier try may have left fields in the reply, and Judge reads the status from it.
  request.reply->Clear();
  RpcCall call;
  call.program = SORNGatewayServerProgramId;
  call.procedure = wantsData ? request.procId | kNeverTimeOut : request.procId;
  call.request = {.msg = request.request};
  call.reply = request.reply;
  call.iov = request.iov;
  call.iovlen = request.iovlen;
  call.setupIov = request.setupIov;
  call.setupIovArg = request.setupIovArg;
  // Taken anew for each try, so that Judge reports the time of this try and not of the whole
  // request.
  tries_.sentNs = Trace().Sent(gateway_);
  DoSend<&SendReqToSORNGwWA::Answered>(gateway_, call);
}

void SendReqToSORNGwWA::Answered(int rpcError) {
  const GatewayVerdict verdict = Judge(rpcError);
  if (!verdict.again) return Complete(verdict.error);
  DoPause<&SendReqToSORNGwWA::FindGateway>(verdict.delayMs);
}

RequestTrace SendReqToSORNGwWA::Trace() const {
  return {.name = "SornGWRPC",
          .service = "gateway",
          .progId = SORNGatewayServerProgramId,
          .procId = request.procId,
          .fid = request.fid};
}

GatewayVerdict SendReqToSORNGwWA::Judge(int rpcError) {
  // Checked at each answer, so closing also shortens requests that began as hard ones. If they
  // have already had kSoftTries tries, this was the last.
  if (client().closeInProgress()) tries_.soft = true;  // its destructor waits for this request
  // The reply is only read if the transport succeeded; otherwise it holds no status.
  const int status = rpcError ? 0 : request.status(*request.reply);
  const GatewayVerdict verdict = JudgeGatewayReply(rpcError, status, &tries_);
  Trace().Answered(gateway_, tries_.sentNs, verdict.error);
  if (verdict.error && !verdict.again) {
    TRACE(Client, ERROR, "Got response from gateway %s, procid %u cid %u err %d",
          gateway_->GetPeerSockAddr().c_str(), request.procId, request.fid.cid, verdict.error);
  } else if (verdict.error) {
    TRACE(Client, DEBUG, "RPC to SORNGw %s failed with error%s(%d)",
          gateway_->GetPeerSockAddr().c_str(), STRERROR(verdict.error), verdict.error);
  }
  return verdict;
}

int SendReqToSORNGw(VexClient& client, const GatewayRequest& request) {
  // The engine can live on the stack because Wait returns only when the call has ended.
  SendReqToSORNGwWA call;
  call.request = request;
  return call.Wait(client);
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

bool TryGetVolumeTier(VexClient& client, const Fid& fid, VolumeTier* tier) {
  const uint64_t volId = client.cidCache().TryGetVolIdForCid(fid.cid);
  // A volume ID of 0 means that the container's volume isn't known, and then the tiers aren't
  // asked.
  return volId && client.tiers().TryGet(static_cast<uint32_t>(volId), tier);
}

int GetSornGatewayInfo(VexClient& client, uint32_t cid, std::vector<GatewayInfo>* gateways) {
  if (cid == 0) return EINVAL;
  // If GetRWCid returns 0, the caller's container is kept.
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
    client.cidCache().AddContainerInfo(cid, container,
                                       {.isMirror = true, .from = "GetSornGatewayInfo"});
    for (const Server& server : container.aservers()) {
      // Appends, so what the vector held before stays, and a gateway that several servers name
      // appears several times.
      if (server.sorngwinfo().gatewayid() > 0) gateways->push_back(server.sorngwinfo());
    }
  }
  return 0;
}

int SORNGwSendReqToZUVE(VexClient& client, ZuveRequest request) {
  // Replaces whatever the caller had set; the procedure alone decides.
  request.rules.pausesBriefly = request.procId == zuve::FileServerHeartbeatProc;
  return client.zuve().Call(request);
}

}  // namespace vexa::fs
