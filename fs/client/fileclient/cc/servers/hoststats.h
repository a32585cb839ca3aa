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

// Part of the ZuveClient, which tells it the nodes. Any thread may use it.
class HostStats {
 public:
  static constexpr uint16_t kPort = 1111;

  HostStats(VexClient* client, std::string clusterName);

  // This host runs a file server or an NFS server, and with it the service.
  static bool IsLocal();

  // Runs a command on this host when that has the service, else, or if it fails there, on one of
  // the ZUVE's nodes: on the first that can, beginning with the one that could last time. Status
  // -1 when none can. Waits.
  void ExecuteCommand(clustermetrics::CommandId cmd, const std::string& args,
                      clustermetrics::ExecuteCommandResponse* reply);
  // On this host and nowhere else. The transport's error or the reply's status. `timeoutMs` as of
  // RpcCall.
  int ExecuteLocally(const clustermetrics::ExecuteCommandRequest& request,
                     clustermetrics::ExecuteCommandResponse* reply, uint64_t timeoutMs = 0);

  // The cluster has these nodes now.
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
