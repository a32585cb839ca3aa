// Which addresses of a server this client can use, and the bindings for them.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

struct ZuveServers;  // securityhelper.h

// Which addresses the client uses to reach its cluster, as bits. Servers behind address translation
// have a second, external set.
enum ClientClass : int { kInternalAddresses = 1, kExternalAddresses = 2 };

// Compares the addresses that a ZUVE lists with those of this host's cluster list; never 0.
int GetClientClass(const std::string& clusterName, const zuve::ContainerRootLookupResponse& reply);

// The type of addresses for which the client asks the ZUVE.
IPType IPTypeOf(int clientClass);

// Addresses of a server that share a port.
struct PortGroup {
  uint16_t port = 0;
  uint16_t rdmaPort = 0;  // 0: none
  int type = 0;           // ClientClass bits
  std::vector<IpAddr> ips;
};

constexpr int kMaxServerPorts = 4;

// At most kMaxServerPorts groups, in order of preference.
std::vector<PortGroup> GroupByPort(const Server& server, int clientClass, bool firstPortOnly);

struct BindingOptions {
  std::string clusterName = {};
  int clientClass = kInternalAddresses;
  bool useSingleBrennPort = false;
  int numRpcThreads = 1;  // a server with one port gets a binding for each RPC thread
};

// A binding for each port; at most kMaxServerPorts, none of them null. The RPC layer owns them. May
// read ticket files, so don't call it under a lock.
std::vector<RpcBinding*> GetServerBindings(const Server& server, const BindingOptions& options);

// A service on this host, such as the file server at ports 5660 to 5691. Null with an errno in
// `err`.
RpcBinding* GetLocalBrennBinding(const std::string& clusterName, uint16_t port, int* err);

// The same for a service that needs the file server's utility ticket, which is created if there is
// none. May read ticket files. Null with an errno in `err`.
RpcBinding* GetLocalServiceBinding(const std::string& clusterName, uint16_t port, int* err);

// Lets SecurityHelper ask ZUVEs over these bindings.
ZuveServers ZuvesBehind(std::vector<RpcBinding*> bindings);

}  // namespace vexa::fs
