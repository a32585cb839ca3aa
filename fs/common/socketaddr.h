// An address with a port.
#pragma once

#include "fs/common/ipaddr.h"

namespace vexa::fs {

class IPPort;

constexpr size_t kSocketTextSize = kIpTextSize + 8;

class SocketAddr {
 public:
  SocketAddr() = default;
  SocketAddr(const IpAddr& ip, uint16_t port) : ip_(ip), port_(port) {}

  const IpAddr& ip() const { return ip_; }
  uint16_t port() const { return port_; }  // host byte order

  void CopyFrom(uint32_t ipv4, uint16_t port) { *this = SocketAddr(IpAddr(ipv4), port); }
  void CopyFrom(const IpAddr& ip, uint16_t port) { *this = SocketAddr(ip, port); }
  void CopyFrom(const sockaddr* addr);
  // A port above 65535 becomes 0, which means none.
  void CopyFrom(const IPAddress& msg);
  void CopyFrom(const IPPort& msg);

  void toIPAddress(IPAddress* msg) const;
  // Adds the address to those of the message. An empty one clears the message.
  void toIPPort(IPPort* msg) const;
  // For connect() and bind(); 0 for an empty address.
  socklen_t toSockaddr(sockaddr_storage* addr) const;

  bool Equals(const SocketAddr& other) const { return Equals(other.ip_, other.port_); }
  bool Equals(const IpAddr& ip, uint16_t port) const { return port_ == port && ip_.Equals(ip); }
  bool Equals(const IPAddress& msg) const;
  bool Equals(const IPPort& msg) const;  // compares only with the message's first address

  // "10.0.0.1:7222", "[::1]:7222", "[null]:7222"
  void toString(char* buf, size_t len) const;
  std::string toString() const;
  std::string debugString() const;

  bool parseString(const char* text) { return ip_.parseSocket(text, &port_); }

 private:
  IpAddr ip_;
  uint16_t port_ = 0;
};

}  // namespace vexa::fs
