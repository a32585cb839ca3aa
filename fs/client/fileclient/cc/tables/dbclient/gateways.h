// Gateways to other clusters.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

enum GatewayLookupSource : int;

struct ClusterGateways {
  struct Gateway {
    std::vector<IpAddr> ips;
    uint16_t port = 0;
  };
  std::vector<Gateway> gateways;
  GatewayLookupSource source{};  // where the server found them; set even after a failure
};

// Finds the gateways from the file's container to the cluster; an empty name means this cluster.
// `skipCache`: the server must look them up again. Waits. 0 or an error.
int GetGatewayIps(VexClient& client, const std::string& dstClusterName, std::string_view file,
                  bool skipCache, ClusterGateways* found);

}  // namespace vexa::fs
