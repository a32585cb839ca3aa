// Clusters that were joined into a group, so that clients of one reach the others by name. The ZUVE
// describes the group. From that, the client writes the global cluster list, which replaces this
// host's own, and collects the clusters' root certificates.
#pragma once

#include <google/protobuf/repeated_field.h>

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class ZUVENodeIpPorts;
namespace zuve {
class ClusterGroupConf;
class ClusterGroupListResponse;
}  // namespace zuve

using ClusterGroup = google::protobuf::RepeatedPtrField<zuve::ClusterGroupConf>;

extern bool g_ignoreClusterGroup;  // for hosts that want only their own list

// ---- The text of the list

// The servers as in the cluster list: "10.0.0.1:7222;10.0.0.2:7222 10.0.0.3:7222". At most `maxLen`
// characters; what doesn't fit is left out.
std::string ZuveIpsString(const google::protobuf::RepeatedPtrField<ZUVENodeIpPorts>& nodes,
                          size_t maxLen);
// The group, beginning with the default cluster, and then the other clusters of the host's own
// list.
std::string GlobalClusterList(const ClusterGroup& group, const std::string& defaultCluster,
                              const std::string& localList);

// ---- Files. Any thread may call these; the later of two rewrites wins

// With `isNfs4Server`, stores the clusters' server tickets instead of their certificates.
void UpdateGlobalNsClusters(const ClusterGroup& group, bool isNfs4Server);
void RemoveGlobalNsClusters();
// Asks the ZUVE for the group first. 0 or an errno, which is in the reply, too.
int GetCGInfoAndUpdateGlobalConf(VexClient& client, zuve::ClusterGroupListResponse* reply);

}  // namespace vexa::fs
