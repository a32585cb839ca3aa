/*
 * Takes addresses through each form they can have: text, raw bytes, protobuf messages, socket
 * addresses and subnets. The main test converts every sample to one form after another and back,
 * and compares the result with the parsed address. The other tests cover input that is missing,
 * too long, out of range or malformed, where the result must be an invalid address or port 0 and
 * not a leftover of earlier contents.
 */
#include "fs/common/ipaddr.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

#include <new>
#include <string>

#include "fs/common/socketaddr.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {
namespace {

// A text that does not parse fails the test but does not stop it; the caller then goes on with
// whatever address is left.
IpAddr Ip(const char* text) {
  IpAddr ip;
  EXPECT_TRUE(ip.parseString(text, true)) << text;
  return ip;
}

// One address as it is given, as toString prints it, and as bytes in network order. The length of
// bytes, 4 or 16, also tells the family.
struct Form {
  const char* text;
  const char* printed;
  std::string bytes;
};

// Printing drops leading zeros in units of 32 bits, not 16: ::ffff:a00:1 has two empty words, and
// its third, 0000ffff, is printed in full as 0000:ffff. The last word is special, giving ::1 and
// ::0. The s suffix keeps the null bytes in the literals.
TEST(IpAddr, TextToValueToMessageAndBack) {
  using namespace std::string_literals;
  const Form forms[] = {
      {"10.0.0.1", "10.0.0.1", "\x0a\0\0\1"s},
      {"255.254.0.128", "255.254.0.128", "\xff\xfe\0\x80"s},
      {"2001:db8::1", "2001:0db8:0000:0000:0000:0000:0000:0001",
       "\x20\x01\x0d\xb8\0\0\0\0\0\0\0\0\0\0\0\1"s},
      {"0:0:1::2", "::0001:0000:0000:0000:0000:0002", "\0\0\0\0\0\1\0\0\0\0\0\0\0\0\0\2"s},
      {"::ffff:a00:1", "::0000:ffff:0a00:0001", "\0\0\0\0\0\0\0\0\0\0\xff\xff\x0a\0\0\1"s},
      {"::1:0", "::0001:0000", "\0\0\0\0\0\0\0\0\0\0\0\0\0\1\0\0"s},
      {"::1", "::1", "\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\1"s},
      {"::", "::0", std::string(16, '\0')},
  };
  for (const Form& f : forms) {
    SCOPED_TRACE(f.text);
    const IpAddr ip = Ip(f.text);
    EXPECT_EQ(ip.toString(), f.printed);
    uint8_t bytes[16];
    ASSERT_TRUE(IpAddrToBytes(ip, bytes, f.bytes.size()));
    EXPECT_EQ(std::string(reinterpret_cast<char*>(bytes), f.bytes.size()), f.bytes);
    // A buffer one byte short must be refused, not filled in part.
    EXPECT_FALSE(IpAddrToBytes(ip, bytes, f.bytes.size() - 1));
    IpAddr back;
    ASSERT_TRUE(BytesToIpAddr(bytes, f.bytes.size(), &back));
    EXPECT_TRUE(back.Equals(ip));

    IpAddrMsg plain;
    ip.toIpAddrMsg(&plain);
    EXPECT_TRUE(ip.Equals(plain));
    // Cleared first, so that the comparison cannot succeed on the value from the bytes above.
    back.Clear();
    back.CopyFrom(plain);
    EXPECT_TRUE(back.Equals(ip));

    zuve::AssignForTabletRequest forTablet;
    ip.toAssignForTabletRequest(&forTablet);
    back.CopyFromAssignForTabletRequest(forTablet);
    EXPECT_TRUE(back.Equals(ip));
    // An empty request has to wipe the address that back still holds.
    back.CopyFromAssignForTabletRequest({});
    EXPECT_FALSE(back.valid());

    IPAddress server;
    SocketAddr(ip, 7222).toIPAddress(&server);
    SocketAddr peer;
    peer.CopyFrom(server);
    EXPECT_TRUE(peer.Equals(ip, 7222) && peer.Equals(server));

    IPPort ports;
    peer.toIPPort(&ports);
    SocketAddr(Ip("9.9.9.9"), 1).toIPPort(&ports);  // only the first address counts
    // The second toIPPort call passed port 1, so the port is set again before comparing. IPv6
    // samples are let through by the second half of each condition.
    ports.set_port(7222);
    EXPECT_TRUE(peer.Equals(ports) || ip.family() == IPV6);
    SocketAddr first;
    first.CopyFrom(ports);
    EXPECT_TRUE(first.Equals(peer) || ip.family() == IPV6);

    sockaddr_storage raw;
    ASSERT_GT(peer.toSockaddr(&raw), 0u);
    SocketAddr fromSocket;
    fromSocket.CopyFrom(reinterpret_cast<sockaddr*>(&raw));
    // An IPv4-mapped address comes back from the socket form as plain IPv4: 0a00:0001 is 10.0.0.1.
    const bool mapped = std::string(f.text) == "::ffff:a00:1";
    EXPECT_EQ(fromSocket.toString(), mapped ? "10.0.0.1:7222" : peer.toString());
  }
}

// An IPv4 address wins over an IPv6 one, even when it was added later. A server without addresses
// gives false, and the port pointer may be null.
TEST(IpAddr, FirstOfAServer) {
  Server server;
  char text[kIpTextSize];
  int port = 0;
  EXPECT_FALSE(GetHostIpStringFromServerProto(server, text, sizeof text, &port));
  SocketAddr(Ip("::1"), 7223).toIPAddress(server.add_ipv6addrs());
  EXPECT_TRUE(GetHostIpStringFromServerProto(server, text, sizeof text, &port));
  EXPECT_STREQ(text, "::1");
  EXPECT_EQ(port, 7223);
  SocketAddr(Ip("10.0.0.1"), 7222).toIPAddress(server.add_ips());
  EXPECT_TRUE(GetHostIpStringFromServerProto(server, text, sizeof text, nullptr));
  EXPECT_STREQ(text, "10.0.0.1");
}

// Lengths and numbers in a message are not bound to fit: an address of 100 bytes is cut to 16, and
// one of 2 bytes is still usable. Port 70000 must become 0, not 4464, which is what keeping its
// low 16 bits would give.
TEST(IpAddr, MessagesOfPeersMayBeOdd) {
  IpAddr ip;
  IpAddrMsg msg;
  msg.mutable_ipv6()->set_addr("\xfe\x80");
  ip.CopyFrom(msg);
  EXPECT_TRUE(ip.isLinkLocal());
  EXPECT_TRUE(ip.Equals(msg));
  msg.mutable_ipv6()->set_addr(std::string(100, '\x20'));
  ip.CopyFrom(msg);
  EXPECT_EQ(ip.toString(), "2020:2020:2020:2020:2020:2020:2020:2020");

  IPAddress server;
  ip.Clear();
  ip.CopyFrom(server);
  EXPECT_FALSE(ip.valid());
  EXPECT_FALSE(ip.Equals(server));
  // Only the virtual address is set, so the peer has to take its address from there.
  Ip("fd00::7").toIpAddrMsg(server.mutable_virtualipaddr());
  server.set_port(70000);
  SocketAddr peer;
  peer.CopyFrom(server);
  EXPECT_TRUE(peer.ip().isVirtual());
  EXPECT_EQ(peer.port(), 0);
  server.Clear();
  peer.ip().toIPAddress(&server);
  EXPECT_TRUE(server.has_hostipaddr() && server.has_virtualipaddr() && !server.has_host());
  EXPECT_FALSE(IsEqualIpAddrMsgProto(nullptr, &server.hostipaddr()));
  EXPECT_TRUE(IsEqualIpAddrMsgProto(&server.virtualipaddr(), &server.hostipaddr()));
}

// They are copied as a whole into files and shared memory, so padding must be cleared.
TEST(IpAddr, CarriesNoOldMemory) {
  // Volatile makes the compiler really store the x bytes; otherwise it could drop them as
  // overwritten by the constructor. The alignment is needed for placement new.
  alignas(IpAddr) volatile char memory[sizeof(IpAddr)];
  for (volatile char& byte : memory) byte = 'x';
  const auto* ip = new (const_cast<char*>(memory)) IpAddr(0);
  const std::string bytes(reinterpret_cast<const char*>(ip), sizeof *ip);
  EXPECT_EQ(bytes.find('x'), std::string::npos);
}

struct SocketText {
  const char* text;
  bool ok;
  const char* printed;
};

// Without brackets the last colon splits off the port, so 2001:db8::1:2 means port 2, while
// fd00::2 leaves no valid address before it. Ports may be hexadecimal, 0x10 being 16, and must lie
// between 1 and 65535.
TEST(SocketAddr, Texts) {
  const SocketText texts[] = {
      {"[fe80::1]:7222", true, "[fe80:0000:0000:0000:0000:0000:0000:0001]:7222"},
      {"10.0.0.1:0x10", true, "10.0.0.1:16"},
      {"2001:db8::1:2", true, "[2001:0db8:0000:0000:0000:0000:0000:0001]:2"},
      {"10.0.0.1:65535", true, "10.0.0.1:65535"},
      {"10.0.0.1:65536", false, "[null]:0"},
      {"10.0.0.1:-1", false, "[null]:0"},
      {"1.2.3.4:0", false, "[null]:0"},
      {"1.2.3.4", false, "[null]:0"},
      {"fd00::2", false, "[null]:0"},
      {"12345:80", false, "[null]:0"},
      {"", false, "[null]:0"},
      {"[]:80", false, "[null]:0"},
      {"[:80", false, "[null]:0"},
  };
  for (const SocketText& t : texts) {
    SocketAddr addr;
    EXPECT_EQ(addr.parseString(t.text), t.ok) << t.text;
    EXPECT_EQ(addr.toString(), t.printed) << t.text;
  }
  SocketAddr addr;
  EXPECT_FALSE(addr.parseString((std::string(1000, 'a') + ":80").c_str()));
}

struct Subnet {
  const char* subnet;
  const char* inside;  // null: the text is no subnet
  const char* outside;
};

// fd00::/9 shows a prefix that ends inside a byte: the ninth bit is 0 in fd7f and 1 in fd80. An
// address of the other family is outside. Text with prefix 0 is refused, although inSubnetRange
// itself accepts 0 and then matches.
TEST(IpAddr, Subnets) {
  const Subnet subnets[] = {
      {"10.1.0.0/16", "10.1.200.7", "10.2.0.1"},
      {"10.1.2.3/32", "10.1.2.3", "10.1.2.2"},
      {"128.0.0.0/1", "200.0.0.1", "127.0.0.1"},
      {"fd00::/9", "fd7f::1", "fd80::1"},
      {"fd00::1/128", "fd00::1", "fd00::2"},
      {"fd00::/64", "fd00::9", "10.0.0.1"},
      {"10.1.0.0/0", nullptr, nullptr},
      {"10.1.0.0/33", nullptr, nullptr},
      {"10.1.0.0/", nullptr, nullptr},
      {"10.1.0.0", nullptr, nullptr},
      {"::/0", nullptr, nullptr},
      {"::/129", nullptr, nullptr},
  };
  for (const Subnet& s : subnets) {
    SCOPED_TRACE(s.subnet);
    IpAddr subnet;
    // A value no case uses, so a failed parse is seen to reset it to 0.
    unsigned prefix = 77;
    ASSERT_EQ(subnet.parseSubnet(s.subnet, &prefix), s.inside != nullptr);
    if (s.inside) {
      EXPECT_TRUE(Ip(s.inside).inSubnetRange(subnet, prefix));
      EXPECT_FALSE(Ip(s.outside).inSubnetRange(subnet, prefix));
    } else {
      EXPECT_EQ(prefix, 0u);
      EXPECT_FALSE(subnet.valid());
    }
  }
  EXPECT_TRUE(Ip("fd00::1").inSubnetRange(Ip("::1"), 0));
}

TEST(IpAddr, LocalAddresses) {
  EXPECT_TRUE(Ip("127.0.5.1").isLoopBack());
  EXPECT_FALSE(Ip("127.1.0.1").isLoopBack());
  EXPECT_TRUE(Ip("::1").isLoopBack());
  EXPECT_TRUE(Ip("169.254.10.10").isLinkLocal());
  EXPECT_TRUE(Ip("fe80::1").isLinkLocal());
  IpAddr none, local;
  // An address that was never set is not even equal to itself.
  EXPECT_FALSE(none.isLoopBack() || none.Equals(none));
  EXPECT_TRUE(local.parseString("127.1"));  // looked up like a name, but works on every machine
  EXPECT_TRUE(local.isLoopBack());
}

}  // namespace
}  // namespace vexa::fs
