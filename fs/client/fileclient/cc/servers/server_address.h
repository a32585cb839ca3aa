// Which addresses of a server this client can use, and the bindings made from them. Plain
// functions; only GetServerBindings touches the RPC layer.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

// How the client reaches its cluster, as bits. Servers behind address translation have a second,
// external set of addresses.
enum ClientClass : int { kInternalAddresses = 1, kExternalAddresses = 2 };

// Compares the addresses that a ZUVE lists with those of this host's cluster list; never 0.
int GetClientClass(const std::string& clusterName, const zuve::ContainerRootLookupResponse& reply);

// What the client asks the ZUVE for.
IPType IPTypeOf(int clientClass);

// Addresses of one server that share a port.
struct PortGroup {
  uint16_t port = 0;
  uint16_t rdmaPort = 0;  // 0: none
  int type = 0;           // ClientClass bits
  std::vector<IpAddr> ips;
};

constexpr int kMaxServerPorts = 4;

// At most kMaxServerPorts groups, in the order in which they are preferred.
std::vector<PortGroup> GroupByPort(const Server& server, int clientClass, bool firstPortOnly);

struct BindingOptions {
  std::string clusterName = {};
  int clientClass = kInternalAddresses;
  bool useSingleBrennPort = false;
  int numRpcThreads = 1;  // a server with one port gets a binding for each RPC thread
};

// One for each port; at most kMaxServerPorts, none of them null. The RPC layer owns them. May read
// ticket files: not under a lock.
std::vector<RpcBinding*> GetServerBindings(const Server& server, const BindingOptions& options);

// A service on this host, such as the file server at ports 5660 to 5691. Null with an errno in
// `err`.
RpcBinding* GetLocalBrennBinding(const std::string& clusterName, uint16_t port, int* err);

// A service on this host that asks for the file server's utility ticket, which is made when there
// is none. May read ticket files. Null with an errno in `err`.
RpcBinding* GetLocalServiceBinding(const std::string& clusterName, uint16_t port, int* err);

}  // namespace vexa::fs
