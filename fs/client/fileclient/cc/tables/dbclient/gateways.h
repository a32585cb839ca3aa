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
  GatewayLookupSource source{};  // where the server found them; also after a failure
};

// Those that lead from the file's container to the cluster; an empty name: this one. `skipCache`:
// the server looks them up afresh. Waits. 0 or an error.
int GetGatewayIps(VexClient& client, const std::string& dstClusterName, std::string_view file,
                  bool skipCache, ClusterGateways* found);

}  // namespace vexa::fs
