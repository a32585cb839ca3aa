/*
 * Converts between the system's socket addresses and an IP address with a port, and turns the
 * latter into text. Port and IPv4 number are kept in host byte order and swapped only here.
 */
#include "fs/common/socketaddr.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <cstdio>

namespace vexa::fs {

// Resets the object first, so no port of an earlier address survives when the family is neither
// IPv4 nor IPv6.
void SocketAddr::CopyFrom(const sockaddr* addr) {
  *this = SocketAddr();
  ip_.CopyFrom(addr);
  if (addr->sa_family == AF_INET) {
    port_ = ntohs(reinterpret_cast<const sockaddr_in*>(addr)->sin_port);
  } else if (addr->sa_family == AF_INET6) {
    port_ = ntohs(reinterpret_cast<const sockaddr_in6*>(addr)->sin6_port);
  }
}

socklen_t SocketAddr::toSockaddr(sockaddr_storage* addr) const {
  *addr = {};
  if (ip_.family() == IPV4) {
    auto* in = reinterpret_cast<sockaddr_in*>(addr);
    in->sin_family = AF_INET;
    in->sin_port = htons(port_);
    in->sin_addr.s_addr = htonl(ip_.ipv4());
    return sizeof *in;
  }
  if (ip_.family() == IPV6) {
    auto* in6 = reinterpret_cast<sockaddr_in6*>(addr);
    in6->sin6_family = AF_INET6;
    in6->sin6_port = htons(port_);
    IpAddrToBytes(ip_, in6->sin6_addr.s6_addr, 16);
    return sizeof *in6;
  }
  // No usable family: the storage is all zero, and the length 0 tells the caller so.
  return 0;
}

std::string SocketAddr::toString() const {
  const std::string port = ":" + std::to_string(port_);
  if (ip_.family() == IPV4) return ip_.toString() + port;
  // The brackets keep the colons of an IPv6 address apart from the port's, as in [::1]:80.
  return "[" + (ip_.valid() ? ip_.toString() : "null") + "]" + port;
}

void SocketAddr::toString(char* buf, size_t len) const {
  snprintf(buf, len, "%s", toString().c_str());
}

std::string SocketAddr::debugString() const {
  return "Socket Address:\nIP = " + ip_.toString() + "\nPort = " + std::to_string(port_) + "\n";
}

}  // namespace vexa::fs
