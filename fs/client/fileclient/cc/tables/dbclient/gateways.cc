#include "fs/client/fileclient/cc/tables/dbclient/gateways.h"

#include <cerrno>

#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

int GetGatewayIps(VexClient& client, const std::string& dstClusterName, std::string_view file,
                  bool skipCache, ClusterGateways* found) {
  *found = {};
  WalkResult walk;
  int err = LookupFid(client, file, {}, &walk);
  if (err) {
    if (err != ErrOtherCluster) {
      TRACE(Client, ERROR, "GetGatewayIps failed for file %.*s, LookupFid error %s(%d)",
            static_cast<int>(file.size()), file.data(), STRERROR(err), err);
    }
    return err;
  }
  GatewayLookupRequest request;
  GatewayLookupResponse reply;
  request.set_clustername(dstClusterName.empty() ? client.clusterName() : dstClusterName);
  request.set_skipcache(skipCache);
  CallRoute route = MasterFirst(GatewayLookupProc, walk.fid, "GatewayLookupProc");
  route.entry = file;
  err = CallTableServer(client, route, &request, &reply);
  found->source = reply.source();
  if (err) {
    TRACE(Client, ERROR, "GetGatewayIps failed to lookup gateway IPs %s(%d) for file %.*s",
          STRERROR(err), err, static_cast<int>(file.size()), file.data());
    return err;
  }
  for (const IPPort& told : reply.ipports()) {
    if (told.port() < 0 || told.port() > UINT16_MAX) return found->gateways.clear(), EPROTO;
    ClusterGateways::Gateway& gateway = found->gateways.emplace_back();
    gateway.port = static_cast<uint16_t>(told.port());
    for (const int32_t host : told.hosts()) {
      gateway.ips.emplace_back(static_cast<uint32_t>(host));
    }
    for (const IpAddrMsg& host : told.hostipaddrs()) {
      IpAddr ip;
      ip.CopyFrom(host);
      if (ip.valid()) gateway.ips.push_back(ip);
    }
  }
  return 0;
}

}  // namespace vexa::fs
