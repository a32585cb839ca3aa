// The host-statistics services, which run operators' commands on the nodes of a cluster.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

namespace clustermetrics {
class ExecuteCommandRequest;
class ExecuteCommandResponse;
enum CommandId : int;
}  // namespace clustermetrics

struct ZuveAddress;

// Part of the ZuveClient, which gives it the list of nodes. Any thread may use it.
class HostStats {
 public:
  static constexpr uint16_t kPort = 1111;

  HostStats(VexClient* client, std::string clusterName);

  // Whether this host runs the service, as hosts with a file server or an NFS server do.
  static bool IsLocal();

  // Runs a command on this host if it has the service. If not, or if that fails, tries the ZUVE's
  // nodes, beginning with the one that worked last time. The status is -1 when all fail. Waits.
  void ExecuteCommand(clustermetrics::CommandId cmd, const std::string& args,
                      clustermetrics::ExecuteCommandResponse* reply);
  // Runs a command only on this host. Returns the transport's error or the reply's status.
  // `timeoutMs` is that of RpcCall.
  int ExecuteLocally(const clustermetrics::ExecuteCommandRequest& request,
                     clustermetrics::ExecuteCommandResponse* reply, uint64_t timeoutMs = 0);

  // Sets the cluster's present nodes.
  void SetNodes(const std::vector<ZuveAddress>& zuves);

 private:
  int Send(RpcBinding* service, const clustermetrics::ExecuteCommandRequest& request,
           clustermetrics::ExecuteCommandResponse* reply, uint64_t timeoutMs = 0);

  VexClient* const client_;
  const std::string clusterName_;

  Mutex hoststatsMtx_;
  std::vector<std::vector<IpAddr>> nodes_ VEXA_GUARDED_BY(hoststatsMtx_);  // addresses of each
  size_t lastGood_ VEXA_GUARDED_BY(hoststatsMtx_) = 0;
};

}  // namespace vexa::fs
