// Which addresses this host has, which of them we may use, and under which ones external peers see
// it. The code is in rpcserver-addr.cc.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/cpuq.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

// Up to four subnets, from a text such as "10.0.0.0/8, fd00::/16". Without any subnet, or with one
// of all addresses ("0.0.0.0/0"), it contains every address.
class SubnetList {
 public:
  static constexpr int MaxSubnets = 4;

  SubnetList() = default;
  // Skips what isn't a subnet, and everything after the fourth subnet, with a line in the log.
  explicit SubnetList(const char* text);

  bool Contains(const IpAddr& ip) const;
  int count() const { return count_; }
  bool valid() const { return everybody_ || count_ > 0; }  // the text had at least one subnet
  // Whether both are in the same subnet of the list.
  bool Share(const IpAddr& a, const IpAddr& b) const;

 private:
  bool InSubnet(const IpAddr& ip, int i) const { return ip.inSubnetRange(ip_[i], prefix_[i]); }

  IpAddr ip_[MaxSubnets];
  unsigned prefix_[MaxSubnets] = {};
  int count_ = 0;
  bool everybody_ = false;
};

// The ports under which external peers reach the RPC servers of each instance; 0: none.
struct ExternalPorts {
  uint16_t ports[kMaxInstances][4] = {};
};

// Read once, when an RPC server is set up, from the interfaces and the environment (VEXA_SUBNETS,
// VEXA_SOURCE_HONOUR_SUBNETS, VEXA_EXTERNAL). Afterwards any thread may ask.
class RpcAddresses {
 public:
  static constexpr int kMaxIps = 16;

  struct LocalIp {
    IpAddr ip;
    std::string device;
  };

  // Looking up host names may take long.
  explicit RpcAddresses(bool populateHostNames) : RpcAddresses(FindIps(), populateHostNames) {}
  // Uses these addresses instead of this host's.
  RpcAddresses(const std::vector<LocalIp>& found, bool populateHostNames);

  bool IsLocalIP(const IpAddr& ip) const;
  // Gives the addresses that other hosts can reach, so neither loopback nor link-local ones.
  // Returns their number.
  int GetLocalIpAddresses(IpAddr* out, int capacity, IpFamily family = IPUNSPEC) const;
  // Translated addresses, from the environment.
  int GetExternalIPAddresses(IpAddr* out, int capacity) const;
  int numExternal() const { return static_cast<int>(eIp_.size()); }
  const ExternalPorts& externalPorts() const { return ePort_; }
  const std::vector<std::string>& hostnames() const { return hostnames_; }

  // Whether connections have to leave from an address that the subnets choose.
  bool honourSubnets() const { return honourSubnets_ && subnets_.count() > 0; }
  // The addresses from which a connection to `target` can be made. Addresses in one subnet with it
  // come first; otherwise the order is random, which spreads connections over the interfaces.
  int GetLocalIpSources(IpAddr* out, int capacity, const IpAddr& target) const;
  // False when it is known that the interface of this address is down.
  bool IsIpOperational(const IpAddr& ip) const;

  // "addresses;ports", as in "10.1.1.5,10.1.1.6;15660,15661:25660": a port for each server, and
  // after a colon those of the next instance. False, after a line in the log, for a bad text.
  static bool ExtractExternalIPs(const char* text, std::vector<IpAddr>* ips, ExternalPorts* ports);

 private:
  // Addresses of all interfaces that are up.
  static std::vector<LocalIp> FindIps();
  bool Usable(const LocalIp& found) const;
  void AddHostName(const IpAddr& ip);
  void ReadExternal();

  const SubnetList subnets_;
  const bool honourSubnets_;
  std::vector<LocalIp> ip_;
  std::vector<std::string> hostnames_;
  std::vector<IpAddr> eIp_;
  ExternalPorts ePort_;
};

}  // namespace vexa::fs
