/*
 * Packs the addresses of a list of servers into one flat array with a count for each server, so
 * that a server's addresses are found by adding up the counts before it.
 */
#include "fs/client/fileclient/cc/zuve_ip_port_info.h"

#include <algorithm>

namespace vexa::fs {

int ZuveIpPortInfo::Fill(const std::vector<ZUVEHost>& hosts) {
  *this = {};
  int numIps = 0;
  for (const ZUVEHost& host : hosts) {
    // With 98 addresses stored, a server that has 5 gives only its first 2.
    const int n = std::min(static_cast<int>(host.ips.size()), kMaxIps - numIps);
    if (n == 0 || numZuves == kMaxZuves) break;
    std::copy_n(host.ips.begin(), n, zuveIps + numIps);
    numIps += n;
    numIpsPerZuve[numZuves] = n;
    zuvePort[numZuves] = host.port;
    ++numZuves;
  }
  return numIps;
}

const IpAddr* ZuveIpPortInfo::IpsOf(int zuve) const {
  const IpAddr* ips = zuveIps;
  for (int i = 0; i < zuve; ++i) ips += numIpsPerZuve[i];
  return ips;
}

}  // namespace vexa::fs
