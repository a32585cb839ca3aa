// An IPv4 or IPv6 address with a few marks, or no address at all.
#pragma once

#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <string>

namespace vexa::fs {

class IPAddress;
class IpAddrMsg;
namespace zuve {
class AssignForTabletRequest;
}

// The operating system's address families.
enum IpFamily : int32_t { IPUNSPEC = 0, IPV4 = 2, IPV6 = 10 };

enum IpFlag : uint8_t {
  IPDEFAULT = 0,
  IPVIRTUAL = 1,
  IPLOOPBACK = 2,
  IPLINKLOCAL = 4,
  IPNAT = 8,
  IPPROXY = 16,
  IPSLAVE = 32,  // the interface belongs to a bond
};

constexpr size_t kIpTextSize = 48;  // room for any address as text

// Plain bytes: processes of a node exchange these through files and shared memory, so the layout is
// fixed. An address from there may have any family: test it with valid().
//
// The parsers return false when the text has no address, and leave the IpAddr empty. To resolve a
// name, they wait for the name service.
class IpAddr {
 public:
  IpAddr() = default;
  explicit IpAddr(uint32_t ipv4) { CopyFrom(ipv4); }

  void Clear() { *this = IpAddr(); }

  IpFamily family() const { return _ipfamily; }
  bool valid() const { return _ipfamily == IPV4 || _ipfamily == IPV6; }
  uint32_t ipv4() const { return _ipv4; }        // host byte order: 10.1.2.3 is 0x0A010203
  const uint8_t* ipv6() const { return _ipv6; }  // 16 bytes in network order
  uint8_t flags() const { return _ipflags; }
  void setFlags(uint8_t flags) { _ipflags = flags; }

  // The functions from here to the parsers clear the flags when they store an address. When they
  // find none, they leave the IpAddr as it was.
  void CopyFrom(uint32_t ipv4);
  // Two halves as address messages carry them: the first byte is the least significant one.
  void CopyFrom(uint64_t first, uint64_t second);
  // An IPv6 address that stands for an IPv4 one becomes that.
  void CopyFrom(const sockaddr* addr);
  void CopyFrom(const IpAddrMsg& msg);
  // Prefers the plain address to a virtual one, which gets its flag.
  void CopyFrom(const IPAddress& msg);

  // If there is no address, the IpAddr becomes empty, unlike with the others.
  void CopyFromAssignForTabletRequest(const zuve::AssignForTabletRequest& msg);

  void toIpAddrMsg(IpAddrMsg* msg) const;
  void toAssignForTabletRequest(zuve::AssignForTabletRequest* msg) const;
  void toIPAddress(IPAddress* msg) const;

  // Equal addresses, whatever their flags. An empty one equals nothing, not even another.
  bool Equals(const IpAddr& other) const;
  bool Equals(const IpAddrMsg& msg) const;
  bool Equals(const IPAddress& msg) const;

  bool isLoopBack() const;  // 127.0.0.0/16, not all of 127, and ::1
  bool isLinkLocal() const;
  bool isVirtual() const { return _ipflags & IPVIRTUAL; }
  bool isNAT() const { return _ipflags & IPNAT; }
  bool isSlave() const { return _ipflags & IPSLAVE; }
  bool inSubnetRange(const IpAddr& subnet, unsigned prefix) const;

  uint64_t hash() const;

  // IPv6 groups keep their leading zeros, and zeros are shortened only at the front. An empty
  // address reads "Invalid IP".
  void toString(char* buf, size_t len) const;
  std::string toString() const;
  // Several lines for a person to read.
  std::string debugString() const;

  // `tryLater` becomes true when the name service can't answer at the moment.
  bool parseString(const char* text, bool skipParseHostName = false, bool* tryLater = nullptr);
  // Takes the first address that other hosts can reach, else the last one. Refuses names that have
  // only digits, which the resolver would read as a number. Doesn't ask the name service about
  // texts with a colon.
  bool parseHostName(const char* name, IpFamily family, bool* tryLater = nullptr);
  // "address/prefix"
  bool parseSubnet(const char* text, unsigned* prefix);
  // "host:port" or "[host]:port". False also when the port is missing, 0 or above 65535; the
  // port is 0 then.
  bool parseSocket(const char* text, uint16_t* port, bool* tryLater = nullptr);
  // The length of a subnet prefix that suits this address. What follows the number is ignored.
  bool parsePrefix(const char* text, unsigned* prefix) const;

  static bool isNumericHost(const char* text);

 private:
  union {
    uint32_t _ipv4;
    uint8_t _ipv6[16] = {};
  };
  IpFamily _ipfamily = IPUNSPEC;
  uint8_t _ipflags = IPDEFAULT;
  uint8_t _unused[3] = {};  // as padding, they would copy old memory into files
};
static_assert(sizeof(IpAddr) == 24);

// Addresses as bare bytes in network order, 4 or 16 of them. False for any other length.
bool BytesToIpAddr(const uint8_t* bytes, size_t len, IpAddr* addr);
// False when `len` bytes have no room for the address.
bool IpAddrToBytes(const IpAddr& addr, uint8_t* bytes, size_t len);

// False when either is null.
bool IsEqualIpAddrMsgProto(const IpAddrMsg* a, const IpAddrMsg* b);

// Copies only the address of a server, not its port, name or state. A source without one clears
// the destination. False when either is null.
bool CopyHostIPAddress(const IPAddress* src, IPAddress* dst);

}  // namespace vexa::fs
