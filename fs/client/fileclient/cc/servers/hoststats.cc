#include "fs/client/fileclient/cc/servers/hoststats.h"

#include <unistd.h>

#include <algorithm>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

using clustermetrics::ExecuteCommandRequest;
using clustermetrics::ExecuteCommandResponse;

static RpcBinding* BindService(const std::vector<IpAddr>& ips, const std::string& clusterName,
                               uint32_t flags) {
  RpcBindingRequest request;
  for (const IpAddr& ip : ips) ip.toIPAddress(request.add_ip());
  request.set_port(HostStats::kPort);
  request.set_clustername(clusterName);
  request.set_flags(flags);
  return RpcBinding::GetBindingTo(request);
}

HostStats::HostStats(VexClient* client, std::string clusterName)
    : client_(client), clusterName_(std::move(clusterName)) {}

bool HostStats::IsLocal() {
  const std::string roles = VexaHome() + "/roles/";
  return access((roles + "fileserver").c_str(), F_OK) == 0 ||
         access((roles + "nfs").c_str(), F_OK) == 0;
}

void HostStats::SetNodes(const std::vector<ZuveAddress>& zuves) {
  // A node with several ports is in the list several times, but has only one such service.
  std::vector<std::vector<IpAddr>> nodes;
  const ZuveAddress* former = nullptr;
  for (const ZuveAddress& zuve : zuves) {
    if (!former || former->node != zuve.node) nodes.push_back(zuve.ips);
    former = &zuve;
  }
  MutexLock lock(hoststatsMtx_);
  nodes_ = std::move(nodes);
}

int HostStats::Send(RpcBinding* service, const ExecuteCommandRequest& request,
                    ExecuteCommandResponse* reply, uint64_t timeoutMs) {
  reply->Clear();
  const int err = RpcThr::SendRequest(service, {.program = HoststatsProgramId,
                                                .procedure = ExecuteCommandProc,
                                                .request = {.msg = &request},
                                                .reply = reply,
                                                .timeoutMs = timeoutMs});
  return err ? err : reply->status();
}

int HostStats::ExecuteLocally(const ExecuteCommandRequest& request, ExecuteCommandResponse* reply,
                              uint64_t timeoutMs) {
  constexpr uint32_t kLoopback = 0x7f000001;
  return Send(BindService({IpAddr(kLoopback)}, clusterName_, 0), request, reply, timeoutMs);
}

void HostStats::ExecuteCommand(clustermetrics::CommandId cmd, const std::string& args,
                               ExecuteCommandResponse* reply) {
  ExecuteCommandRequest request;
  request.set_commandid(cmd);
  request.set_args(args);
  if (const int err = client_->AddCredentials(request.mutable_creds())) {
    TRACE(Hoststats, ERROR, "Command %d is not sent: no credentials, error %d", cmd, err);
    reply->Clear();
    reply->set_status(-1);
    return;
  }
  if (IsLocal() && ExecuteLocally(request, reply) == 0) return;

  std::vector<std::vector<IpAddr>> nodes;
  size_t first = 0;
  {
    MutexLock lock(hoststatsMtx_);
    nodes = nodes_;
    first = lastGood_;
  }
  // The first node is tried again at the end.
  for (size_t i = 0; !nodes.empty() && i <= nodes.size(); ++i) {
    const size_t node = (first + i) % nodes.size();
    RpcBinding* const service = BindService(nodes[node], clusterName_, kRpcClient);
    if (Send(service, request, reply)) continue;
    TRACE(Hoststats, DEBUG, "cmd: %d is scheduled in %s hoststats with args: %s", cmd,
          service->GetPeerSockAddr().c_str(), args.c_str());
    MutexLock lock(hoststatsMtx_);
    lastGood_ = node;
    return;
  }
  reply->set_status(-1);
}

}  // namespace vexa::fs
