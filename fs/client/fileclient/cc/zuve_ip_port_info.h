// The ZUVE servers of a cluster as a client is made from them.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/common/clusterconf.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

// Plain bytes, since processes of a host also exchange it through a file: one that comes from there
// has to be checked.
struct ZuveIpPortInfo {
  static constexpr int kMaxIps = 100;
  static constexpr int kMaxZuves = 50;

  // Takes servers and addresses as long as there is room. Returns the number of addresses.
  int Fill(const std::vector<ZUVEHost>& hosts);
  // numIpsPerZuve[zuve] addresses.
  const IpAddr* IpsOf(int zuve) const;

  IpAddr zuveIps[kMaxIps];  // of all servers, one after the other
  uint64_t unused[kMaxZuves] = {};
  int32_t numIpsPerZuve[kMaxZuves] = {};
  uint32_t zuvePort[kMaxZuves] = {};
  int32_t numZuves = 0;
  int32_t numAdditionalIpPorts = 0;  // each server also listens on so many ports after its own
};
static_assert(sizeof(ZuveIpPortInfo) == 3208);

}  // namespace vexa::fs
