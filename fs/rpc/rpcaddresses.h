// Which addresses this host has, which of them we may use, and how the world outside sees them.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/ipaddr.h"

namespace vexa::fs {

// "10.0.0.0/8, fd00::/16". An empty list has room for every address.
class SubnetList {
 public:
  static constexpr int MaxSubnets = 4;

  SubnetList() = default;
  // What is no subnet is skipped; those after the fourth too.
  explicit SubnetList(const char* text);

  bool Contains(const IpAddr& ip) const;
  int count() const { return count_; }
  const IpAddr& ip(int i) const { return ip_[i]; }
  unsigned prefix(int i) const { return prefix_[i]; }

 private:
  IpAddr ip_[MaxSubnets];
  uint8_t prefix_[MaxSubnets] = {};
  int count_ = 0;
};

// Addresses and ports under which external peers reach this host, for all instances and servers.
struct ExternalPorts {
  uint16_t ports[32][4] = {};  // 0: none
};

// Read once, when an RPC server is set up, from the interfaces and the environment (VEXA_SUBNETS,
// VEXA_SOURCE_HONOUR_SUBNETS, VEXA_EXTERNAL); afterwards any thread may ask.
class RpcAddresses {
 public:
  static constexpr int kMaxIps = 16;

  struct Interface {
    std::string name;
    std::string address;
  };
  struct LocalIp {
    IpAddr ip;
    std::string device;
  };

  explicit RpcAddresses(bool populateHostNames);

  bool IsLocalIP(const IpAddr& ip) const;
  // Those that other hosts can reach: neither loopback nor link-local. Returns how many.
  int GetLocalIpAddresses(IpAddr* out, int capacity, IpFamily family = IPUNSPEC) const;
  int GetExternalIPAddresses(IpAddr* out, int capacity) const;
  const ExternalPorts& GetExternalPorts() const { return ePort_; }
  const std::vector<std::string>& GetLocalHostnames() const { return hostnames_; }
  int numExternal() const { return static_cast<int>(eIp_.size()); }

  // Whether connections have to leave from an address that the subnets choose.
  bool honourSubnets() const { return honourSubnets_ && subnets_.count() > 0; }
  // Addresses to reach `target` from: first those in a subnet with it. Within both groups the order
  // is random, which spreads connections over the interfaces.
  int GetLocalIpSources(IpAddr* out, int capacity, const IpAddr& target) const;
  // False when the address is on an interface that is down.
  bool IsIpOperational(const IpAddr& ip) const;

  // "addresses;ports": "10.1.1.5,10.1.1.6;15660,15661:25660", where a colon starts the ports of
  // the next instance. False, after a line in the log, when a part of it can't be read.
  static bool ExtractExternalIPs(const char* text, std::vector<IpAddr>* ips, ExternalPorts* ports);

 private:
  void FindLocalIps(bool populateHostNames);
  void AddHostName(const IpAddr& ip);

  const SubnetList subnets_;
  bool honourSubnets_ = false;
  std::vector<LocalIp> ip_;
  std::vector<std::string> hostnames_;
  std::vector<IpAddr> eIp_;
  ExternalPorts ePort_;
};

}  // namespace vexa::fs
