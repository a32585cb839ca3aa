#include "fs/client/fileclient/cc/servers/server_address.h"

#include <netinet/in.h>

#include <algorithm>
#include <cerrno>

#include "baseutils/src/cc/securityhelper.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/common/cluster_options.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

// Whether the cluster list of this host names one of these addresses.
template <typename IPPorts>
bool IsListed(const std::string& clusterName, const IPPorts& ipports) {
  FCClusterConfParser* const clusters = ccp.load(std::memory_order_acquire);
  if (!clusters) return false;
  for (const IPPort& server : ipports) {
    for (const int32_t host : server.hosts()) {
      const IpAddr ip(static_cast<uint32_t>(host));
      if (clusters->ClusterContainsIP(clusterName.c_str(), ip, server.port())) return true;
    }
    for (const IpAddrMsg& host : server.hostipaddrs()) {
      IpAddr ip;
      ip.CopyFrom(host);
      if (clusters->ClusterContainsIP(clusterName.c_str(), ip, server.port())) return true;
    }
  }
  return false;
}

class PortGroups {
 public:
  // Finds or adds the group with that port and that type of addresses. Null when there is no room
  // for it, or no port.
  PortGroup* Find(int port, int type) {
    if (port <= 0 || port > UINT16_MAX) return nullptr;
    for (PortGroup& group : groups_) {
      if (group.port == port && group.type == type) return &group;
    }
    if (groups_.size() == kMaxServerPorts) return nullptr;
    PortGroup group;
    group.port = static_cast<uint16_t>(port);
    group.type = type;
    return &groups_.emplace_back(std::move(group));
  }

  static void Add(PortGroup* group, const IPAddress& address) {
    IpAddr ip;
    ip.CopyFrom(address);
    if (ip.valid() && group->ips.size() < RpcBinding::MaxIps) group->ips.push_back(ip);
  }

  std::vector<PortGroup> Take() {
    std::erase_if(groups_, [](const PortGroup& group) { return group.ips.empty(); });
    return std::move(groups_);
  }

 private:
  std::vector<PortGroup> groups_;
};

uint16_t RdmaPort(const Server& server, int position) {
  const uint32_t port = position < server.rdmaports_size() ? server.rdmaports(position) : 0;
  return port <= UINT16_MAX ? static_cast<uint16_t>(port) : 0;
}

}  // namespace

int GetClientClass(const std::string& clusterName, const zuve::ContainerRootLookupResponse& reply) {
  int bits = 0;
  if (IsListed(clusterName, reply.ipports())) bits |= kInternalAddresses;
  if (IsListed(clusterName, reply.externalipports())) bits |= kExternalAddresses;
  return bits ? bits : kInternalAddresses;
}

IPType IPTypeOf(int clientClass) {
  switch (clientClass & (kInternalAddresses | kExternalAddresses)) {
    case kExternalAddresses:
      return EXTERNAL_ONLY;
    case kInternalAddresses | kExternalAddresses:
      return INTERNAL_EXTERNAL_BOTH;
    default:
      return INTERNAL_ONLY;
  }
}

std::vector<PortGroup> GroupByPort(const Server& server, int clientClass, bool firstPortOnly) {
  const bool usesInternal = clientClass & kInternalAddresses;
  const bool usesExternal = clientClass & kExternalAddresses;
  const bool hasExternal = server.externalips_size() > 0;
  PortGroups groups;

  if (usesInternal || !hasExternal) {
    // From outside, a server without external addresses is reached by its internal ones.
    const int type = usesExternal && !usesInternal ? kExternalAddresses : kInternalAddresses;
    for (const IPAddress& address : server.ips()) {
      if (PortGroup* const group = groups.Find(address.port(), type)) {
        group->rdmaPort = RdmaPort(server, 0);
        PortGroups::Add(group, address);
      }
    }
    for (int i = 0; i < server.secondaryports_size() && !firstPortOnly; ++i) {
      PortGroup* const group = groups.Find(server.secondaryports(i), type);
      if (!group) continue;
      group->rdmaPort = RdmaPort(server, i + 1);
      for (const IPAddress& address : server.ips()) PortGroups::Add(group, address);
    }
  }

  if (usesExternal && hasExternal) {
    const int numPorts =
        firstPortOnly ? std::min(server.externalports_size(), 1) : server.externalports_size();
    for (int i = 0; i < numPorts; ++i) {
      PortGroup* group = nullptr;
      if (!usesInternal) {
        group = groups.Find(server.externalports(i), kExternalAddresses);
      } else if (i == 0) {
        // If both kinds are used, an external address also leads to the port at the same position.
        const int port = server.ips_size() ? server.ips(server.ips_size() - 1).port() : 0;
        group = groups.Find(port, kInternalAddresses);
      } else if (i <= server.secondaryports_size()) {
        group = groups.Find(server.secondaryports(i - 1), kInternalAddresses);
      }
      if (!group) continue;
      for (const IPAddress& address : server.externalips()) PortGroups::Add(group, address);
      group->type |= kExternalAddresses;
    }
  }
  return groups.Take();
}

std::vector<RpcBinding*> GetServerBindings(const Server& server, const BindingOptions& options) {
  const std::vector<PortGroup> groups =
      GroupByPort(server, options.clientClass, options.useSingleBrennPort);
  std::vector<RpcBinding*> bindings;
  if (groups.empty()) return bindings;
  const size_t threads = static_cast<size_t>(std::max(options.numRpcThreads, 1));
  const size_t count = std::min<size_t>(std::max(groups.size(), threads), kMaxServerPorts);
  for (size_t i = 0; i < count; ++i) {
    const PortGroup& group = groups[i % groups.size()];
    RpcBindingRequest request;
    for (const IpAddr& ip : group.ips) ip.toIPAddress(request.add_ip());
    request.set_port(group.port);
    request.set_clustername(options.clusterName);
    request.set_serverid(static_cast<int32_t>(i % threads));
    request.set_flags(static_cast<uint32_t>(group.type) | kRpcClient);
    if (server.has_serverid()) request.set_peerid(server.serverid());
    RpcBinding* const binding = RpcBinding::GetBindingTo(request);
    if (group.rdmaPort && !clientInitParams->disableRdmaTransport) {
      binding->SetRdmaPort(group.rdmaPort);
    }
    bindings.push_back(binding);
  }
  return bindings;
}

static RpcBindingRequest OnThisHost(const std::string& clusterName, uint16_t port) {
  RpcBindingRequest request;
  IpAddr(INADDR_LOOPBACK).toIPAddress(request.add_ip());
  request.set_port(port);
  request.set_clustername(clusterName);
  request.set_flags(kRpcClient);
  return request;
}

RpcBinding* GetLocalBrennBinding(const std::string& clusterName, uint16_t port, int* err) {
  constexpr uint16_t kFirstPort = 5660, kLastPort = 5691;
  *err = port < kFirstPort || port > kLastPort ? EINVAL : 0;
  return *err ? nullptr : RpcBinding::GetBindingTo(OnThisHost(clusterName, port));
}

RpcBinding* GetLocalServiceBinding(const std::string& clusterName, uint16_t port, int* err) {
  const bool hasTicket =
      !MyClusterOptions().IsSecurityEnabled(clusterName.c_str()) ||
      SecurityHelper::CheckTicketPresence(clusterName.c_str(), BrennUtilKey) == 0 ||
      SecurityHelper::PopulateBrennUtilsTicket() == 0;
  *err = hasTicket ? 0 : ErrNoTicket;
  if (*err) {
    TRACE(Client, ERROR, "Could not generate the ticket to communicate to port %u, err %d", port,
          *err);
    return nullptr;
  }
  RpcBindingRequest request = OnThisHost(clusterName, port);
  request.set_keytype(BrennUtilKey);
  return RpcBinding::GetBindingTo(request);
}

ZuveServers ZuvesBehind(std::vector<RpcBinding*> bindings) {
  ZuveServers zuves;
  zuves.count = static_cast<int>(bindings.size());
  zuves.addressOf = [bindings](int zuve) {
    return bindings[static_cast<size_t>(zuve)]->GetPeerSockAddr();
  };
  zuves.call = [bindings = std::move(bindings)](int zuve, uint16_t procId,
                                                const MessageLite& request, MessageLite* reply) {
    RpcCall call;
    call.program = ZuveProgramId;
    call.procedure = procId;
    call.request.msg = &request;
    call.reply = reply;
    return RpcThr::SendRequest(bindings[static_cast<size_t>(zuve)], call);
  };
  zuves.blacklist = [](const std::vector<uint32_t>& uids, const std::vector<uint64_t>& times) {
    RpcBinding::BlacklistUsersAndCloseConnections(uids.data(), times.data(),
                                                  static_cast<int>(uids.size()), false, 0);
  };
  return zuves;
}

}  // namespace vexa::fs
