// Addresses in messages.
#include <algorithm>
#include <cstring>

#include "fs/common/ipaddr.h"
#include "fs/common/socketaddr.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {

namespace {

// A port is a signed number in messages.
uint16_t CheckedPort(int32_t port) {
  // Numbers outside the range, such as -1 or 70000, become port 0.
  return port >= 0 && port <= 65535 ? static_cast<uint16_t>(port) : uint16_t{0};
}

}  // namespace

// A message with neither kind of address leaves this one as it was.
void IpAddr::CopyFrom(const IpAddrMsg& msg) {
  if (msg.has_ipv4()) {
    CopyFrom(msg.ipv4().addr());
  } else if (msg.has_ipv6()) {
    const std::string& addr = msg.ipv6().addr();
    uint8_t bytes[16] = {};
    // A short string is filled up with zeros and a long one is cut at 16 bytes, so a wrong length
    // can't read or write out of bounds.
    memcpy(bytes, addr.data(), std::min(addr.size(), sizeof bytes));
    BytesToIpAddr(bytes, sizeof bytes, this);
  }
}

void IpAddr::CopyFrom(const IPAddress& msg) {
  // The first field that is set wins, and the others are ignored.
  if (msg.has_host()) {
    CopyFrom(static_cast<uint32_t>(msg.host()));
  } else if (msg.has_hostipaddr()) {
    CopyFrom(msg.hostipaddr());
  } else if (msg.has_virtualipaddr()) {
    CopyFrom(msg.virtualipaddr());
    setFlags(IPVIRTUAL);
  }
}

void IpAddr::CopyFromAssignForTabletRequest(const zuve::AssignForTabletRequest& msg) {
  // Unlike with CopyFrom, a request without an address leaves an empty one here and not the old
  // one.
  Clear();
  if (msg.has_clientip()) {
    CopyFrom(msg.clientip());
  } else if (msg.has_clientipaddr()) {
    CopyFrom(msg.clientipaddr());
  }
}

// Without an address family, no field is set.
void IpAddr::toAssignForTabletRequest(zuve::AssignForTabletRequest* msg) const {
  if (_ipfamily == IPV4) {
    msg->set_clientip(_ipv4);
  } else if (_ipfamily == IPV6) {
    toIpAddrMsg(msg->mutable_clientipaddr());
  }
}

void IpAddr::toIpAddrMsg(IpAddrMsg* msg) const {
  if (_ipfamily == IPV4) {
    msg->mutable_ipv4()->set_addr(_ipv4);
  } else if (_ipfamily == IPV6) {
    msg->mutable_ipv6()->set_addr(_ipv6, sizeof _ipv6);
  }
}

void IpAddr::toIPAddress(IPAddress* msg) const {
  if (_ipfamily == IPV4) {
    // The field is signed, but the 32 bits stay the same: 0xC0A80001 travels as -1062731775, and
    // the cast in CopyFrom turns it back.
    msg->set_host(static_cast<int32_t>(_ipv4));
  } else if (_ipfamily == IPV6) {
    toIpAddrMsg(msg->mutable_hostipaddr());
    // A virtual address goes into both fields, so readers that know only hostipaddr get it, too.
    if (isVirtual()) toIpAddrMsg(msg->mutable_virtualipaddr());
  }
}

bool IpAddr::Equals(const IpAddrMsg& msg) const {
  IpAddr other;
  other.CopyFrom(msg);
  return Equals(other);
}

bool IpAddr::Equals(const IPAddress& msg) const {
  // An IPv4 address is compared with `host` alone, even if the message has it in hostipaddr.
  if (_ipfamily == IPV4) return msg.has_host() && static_cast<uint32_t>(msg.host()) == _ipv4;
  // If hostipaddr is set it decides, and the virtual address isn't tried.
  if (msg.has_hostipaddr()) return Equals(msg.hostipaddr());
  return msg.has_virtualipaddr() && Equals(msg.virtualipaddr());
}

bool IsEqualIpAddrMsgProto(const IpAddrMsg* a, const IpAddrMsg* b) {
  // Null equals nothing, not even another null.
  if (!a || !b) return false;
  IpAddr addr;
  addr.CopyFrom(*a);
  return addr.Equals(*b);
}

bool CopyHostIPAddress(const IPAddress* src, IPAddress* dst) {
  if (!src || !dst) return false;
  // Copies the address alone; the port of `dst` stays.
  if (src->has_host()) {
    dst->set_host(src->host());
  } else if (src->has_hostipaddr()) {
    *dst->mutable_hostipaddr() = src->hostipaddr();
  } else {
    // Without a host address everything in `dst` is cleared, the port included, and the result is
    // still true. A virtual address alone counts as none.
    dst->Clear();
  }
  return true;
}

void SocketAddr::CopyFrom(const IPAddress& msg) {
  ip_.CopyFrom(msg);
  port_ = CheckedPort(msg.port());
}

void SocketAddr::toIPAddress(IPAddress* msg) const {
  ip_.toIPAddress(msg);
  msg->set_port(port_);
}

bool SocketAddr::Equals(const IPAddress& msg) const {
  // Compares the unchecked number, so a port out of range equals none.
  return msg.port() == port_ && ip_.Equals(msg);
}

void SocketAddr::CopyFrom(const IPPort& msg) {
  // Takes the first address only, IPv4 before the other list. With both lists empty the old
  // address stays, but the port is still replaced.
  if (msg.hosts_size() > 0) {
    ip_.CopyFrom(static_cast<uint32_t>(msg.hosts(0)));
  } else if (msg.hostipaddrs_size() > 0) {
    ip_.CopyFrom(msg.hostipaddrs(0));
  }
  port_ = CheckedPort(msg.port());
}

void SocketAddr::toIPPort(IPPort* msg) const {
  if (ip_.family() == IPV4) {
    // Appends, while CopyFrom and Equals read element 0: the message must come without addresses.
    msg->add_hosts(static_cast<int32_t>(ip_.ipv4()));
  } else if (ip_.family() == IPV6) {
    ip_.toIpAddrMsg(msg->add_hostipaddrs());
  } else {
    // No address means no port either: the message ends up empty.
    msg->Clear();
    return;
  }
  msg->set_port(port_);
}

bool SocketAddr::Equals(const IPPort& msg) const {
  if (msg.port() != port_) return false;
  if (ip_.family() == IPV4) {
    return msg.hosts_size() > 0 && static_cast<uint32_t>(msg.hosts(0)) == ip_.ipv4();
  }
  return msg.hostipaddrs_size() > 0 && ip_.Equals(msg.hostipaddrs(0));
}

bool GetHostIpStringFromProto(const IPAddress& msg, char* text, size_t len, int* port) {
  IpAddr addr;
  addr.CopyFrom(msg);
  addr.toString(text, len);
  // Set only if the message has a port, so the caller should give it a default. It may be set even
  // when the result is false.
  if (port && msg.has_port()) *port = msg.port();
  return addr.valid();
}

bool GetHostIpStringFromServerProto(const Server& server, char* text, size_t len, int* port) {
  // The IPv6 list is used only if `ips` is empty. If both are, the result is false, and text and
  // port aren't touched.
  const auto& ips = server.ips_size() > 0 ? server.ips() : server.ipv6addrs();
  return !ips.empty() && GetHostIpStringFromProto(ips[0], text, len, port);
}

}  // namespace vexa::fs
