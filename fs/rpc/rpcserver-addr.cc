/*
 * Works out which IP addresses a server uses on this host and which external addresses and ports
 * it announces, from the network interfaces and three environment variables. FindIps lists the
 * interfaces that are up, and the constructor filters that list through the configured subnets
 * before it reads the external settings, which are compared with the local addresses already
 * accepted. The remaining methods only read the result: they copy addresses into the caller's
 * array up to its capacity, pick source addresses for a target, or check that an address's
 * interface still works.
 */
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string_view>

#include "fs/common/socketaddr.h"
#include "fs/common/util.h"
#include "fs/rpc/rpcaddresses.h"
#include "fs/rpc/rpclog.h"

namespace vexa::fs {
namespace {

// Null, as getenv gives for an unset variable, becomes an empty string.
std::string WithoutSpace(const char* text) {
  std::string result;
  for (; text && *text; ++text) {
    if (!isspace(static_cast<unsigned char>(*text))) result += *text;
  }
  return result;
}

// The pieces between separators, without empty ones.
std::vector<std::string> Split(std::string_view text, char separator) {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    // Without a further separator find gives npos, so the minimum takes the rest of the text.
    // "a,,b" gives "a" and "b".
    const size_t len = std::min(text.find(separator), text.size());
    if (len > 0) pieces.emplace_back(text.substr(0, len));
    text.remove_prefix(std::min(len + 1, text.size()));
  }
  return pieces;
}

bool IsTrue(const char* text) { return text && strcmp(text, "true") == 0; }

bool ParsePort(const std::string& text, uint16_t* port) {
  char* end = nullptr;
  const unsigned long value = strtoul(text.c_str(), &end, 0);
  // Base 0 also takes hex and octal, so "010" is 8. A minus sign has to be refused separately,
  // because strtoul would wrap the number around, possibly into the valid range.
  if (end == text.c_str() || *end || text[0] == '-' || value > UINT16_MAX) return false;
  *port = static_cast<uint16_t>(value);
  return true;
}

// Doesn't use the host program's random numbers.
void Shuffle(std::vector<IpAddr>* ips) {
  // One generator per thread, so shuffling needs no lock.
  thread_local std::minstd_rand random(std::random_device{}());
  std::shuffle(ips->begin(), ips->end(), random);
}

}  // namespace

SubnetList::SubnetList(const char* text) {
  for (const std::string& piece : Split(WithoutSpace(text), ',')) {
    if (count_ == MaxSubnets) {
      RPCLOG(0, "RpcServer: only the first %d subnets of \"%s\" are used\n", MaxSubnets, text);
      return;
    }
    IpAddr ip;
    // Parses straight into the next free slot, which counts only on success; after a failure the
    // next piece overwrites it. A "/0" piece that isn't taken as a subnet sets a flag instead of
    // using a slot.
    if (ip_[count_].parseSubnet(piece.c_str(), &prefix_[count_])) {
      ++count_;
    } else if (piece.ends_with("/0") &&
               ip.parseString(piece.substr(0, piece.size() - 2).c_str(), true)) {
      everybody_ = true;
    }
  }
}

bool SubnetList::Contains(const IpAddr& ip) const {
  for (int i = 0; i < count_; ++i) {
    if (InSubnet(ip, i)) return true;
  }
  return everybody_ || count_ == 0;
}

// Ignores everybody_, since a "/0" would make any two addresses look like neighbours.
bool SubnetList::Share(const IpAddr& a, const IpAddr& b) const {
  for (int i = 0; i < count_; ++i) {
    if (InSubnet(a, i) && InSubnet(b, i)) return true;
  }
  return false;
}

std::vector<RpcAddresses::LocalIp> RpcAddresses::FindIps() {
  std::vector<LocalIp> found;
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) {
    RPCLOG(0, "getifaddrs: error %d\n", errno);
    return found;
  }
  for (const ifaddrs* i = list; i; i = i->ifa_next) {
    // An interface without an address is listed with a null pointer.
    if (!(i->ifa_flags & IFF_UP) || !i->ifa_addr) continue;
    IpAddr ip;
    ip.CopyFrom(i->ifa_addr);
    if (ip.valid()) found.push_back({ip, i->ifa_name});
  }
  freeifaddrs(list);
  return found;
}

RpcAddresses::RpcAddresses(const std::vector<LocalIp>& found, bool populateHostNames)
    : subnets_(getenv("VEXA_SUBNETS")),
      honourSubnets_(IsTrue(getenv("VEXA_SOURCE_HONOUR_SUBNETS"))) {
  int reachable = 0;
  for (const LocalIp& local : found) {
    // GetLocalIpSources relies on this limit for the size of its array.
    if (ip_.size() == kMaxIps) break;
    if (!Usable(local)) continue;
    ip_.push_back(local);
    RPCLOG(3, "RpcServer: Added IP Address: %s, Interface: %s\n", local.ip.toString().c_str(),
           local.device.c_str());
    // Loopback addresses stay in ip_, but they don't count as a network and get no host name.
    if (local.ip.isLoopBack()) continue;
    ++reachable;
    if (populateHostNames) AddHostName(local.ip);
  }
  // A host without a network is fine, unless subnets are configured.
  if (reachable == 0) {
    RPCLOG(subnets_.count() > 0 ? 0 : 3,
           "RpcServer: NO Local IPs. Is VEXA_SUBNETS set correctly?\n");
  }
  ReadExternal();
}

bool RpcAddresses::Usable(const LocalIp& found) const {
  if (found.device.find(":~m") != std::string::npos) return false;  // it moves between hosts
  if (!found.ip.isLoopBack() && !subnets_.Contains(found.ip)) return false;
  // ip_ holds what was accepted so far, so an address found on two interfaces is kept only for the
  // first.
  return !found.ip.isLinkLocal() && !IsLocalIP(found.ip);
}

void RpcAddresses::AddHostName(const IpAddr& ip) {
  sockaddr_storage addr;
  const socklen_t len = SocketAddr(ip, 0).toSockaddr(&addr);
  char name[NI_MAXHOST];
  // NI_NAMEREQD makes the lookup fail when there is no name, instead of returning the address as
  // text.
  if (getnameinfo(reinterpret_cast<sockaddr*>(&addr), len, name, sizeof(name), nullptr, 0,
                  NI_NAMEREQD) != 0) {
    return;
  }
  if (std::find(hostnames_.begin(), hostnames_.end(), name) == hostnames_.end()) {
    hostnames_.emplace_back(name);
  }
}

void RpcAddresses::ReadExternal() {
  const char* const text = getenv("VEXA_EXTERNAL");
  if (!text) return;
  std::vector<IpAddr> ips;
  ExternalPorts ports;
  // Parsing fills local variables, so one bad address or port leaves both members as they were.
  if (!ExtractExternalIPs(text, &ips, &ports)) return;
  for (const IpAddr& ip : ips) {
    if (!IsLocalIP(ip)) eIp_.push_back(ip);
  }
  ePort_ = ports;
}

// Addresses come before the semicolon, ports after it: colons separate instances and commas the
// servers of one. "a,b;7001,7002:7003" sets ports[0][0] to 7001, ports[0][1] to 7002 and
// ports[1][0] to 7003.
bool RpcAddresses::ExtractExternalIPs(const char* text, std::vector<IpAddr>* ips,
                                      ExternalPorts* ports) {
  const std::vector<std::string> parts = Split(WithoutSpace(text), ';');
  if (parts.empty()) return true;
  for (const std::string& piece : Split(parts[0], ',')) {
    IpAddr ip;
    if (!ip.parseString(piece.c_str(), true)) {
      RPCLOG(0, "VEXA_EXTERNAL: Invalid IP Address %s\n", piece.c_str());
      return false;
    }
    // Addresses beyond the limit are dropped, but still have to be valid.
    if (ips->size() < kMaxIps) ips->push_back(ip);
  }
  if (parts.size() == 1) return true;

  const std::vector<std::string> groups = Split(parts[1], ':');
  for (size_t instance = 0; instance < groups.size(); ++instance) {
    const std::vector<std::string> pieces = Split(groups[instance], ',');
    for (size_t server = 0; server < pieces.size(); ++server) {
      uint16_t port;
      if (!ParsePort(pieces[server], &port)) {
        RPCLOG(0, "VEXA_EXTERNAL: Invalid Port Number %s\n", pieces[server].c_str());
        return false;
      }
      if (instance >= std::size(ports->ports) || server >= std::size(ports->ports[0])) {
        RPCLOG(0, "VEXA_EXTERNAL: no server for port %s\n", pieces[server].c_str());
        return false;
      }
      ports->ports[instance][server] = port;
    }
  }
  return true;
}

bool RpcAddresses::IsLocalIP(const IpAddr& ip) const {
  return std::any_of(ip_.begin(), ip_.end(), [&](const LocalIp& l) { return l.ip.Equals(ip); });
}

// Leaves out loopback addresses; IPUNSPEC matches both families.
int RpcAddresses::GetLocalIpAddresses(IpAddr* out, int capacity, IpFamily family) const {
  int count = 0;
  for (const LocalIp& local : ip_) {
    if (count >= capacity) break;
    if (local.ip.isLoopBack() || (family != IPUNSPEC && local.ip.family() != family)) continue;
    out[count++] = local.ip;
  }
  return count;
}

int RpcAddresses::GetExternalIPAddresses(IpAddr* out, int capacity) const {
  const int count = std::min(capacity, numExternal());
  std::copy_n(eIp_.begin(), std::max(count, 0), out);
  return count;
}

int RpcAddresses::GetLocalIpSources(IpAddr* out, int capacity, const IpAddr& target) const {
  IpAddr all[kMaxIps];
  const int count = target.valid() ? GetLocalIpAddresses(all, kMaxIps, target.family()) : 0;
  if (count == 0) {
    RPCLOG(0, "GetLocalIpSources: No valid local sources found for %s\n",
           target.toString().c_str());
    return 0;
  }
  // Addresses in a subnet with the target come first. Each group is shuffled by itself, which
  // spreads the load without mixing them: with one near address, three far ones and a capacity of
  // 2, the caller gets the near one and a random far one.
  std::vector<IpAddr> near, far;
  for (int i = 0; i < count; ++i) (subnets_.Share(all[i], target) ? near : far).push_back(all[i]);
  Shuffle(&near);
  Shuffle(&far);
  near.insert(near.end(), far.begin(), far.end());
  const int given = std::min(capacity, count);
  std::copy_n(near.begin(), given, out);
  return given;
}

bool RpcAddresses::IsIpOperational(const IpAddr& ip) const {
  if (!ip.valid()) return false;
  const auto local =
      std::find_if(ip_.begin(), ip_.end(), [&](const LocalIp& l) { return l.ip.Equals(ip); });
  // An address that isn't ours has no interface to ask about, so it counts as operational.
  return local == ip_.end() || IsOperational(local->device.c_str());
}

}  // namespace vexa::fs
