/*
 * Converts IPv4 and IPv6 addresses between text, bare bytes, socket structures and one fixed-size
 * value, and compares and classifies that value. Parsing goes from the outside in: parseSocket and
 * parseSubnet cut the text, parseString tries both numeric forms, and parseHostName asks the
 * resolver last. Whatever they find is stored by a CopyFrom, which clears the object before it
 * sets the family. The family decides which member of the union the other methods read.
 */
#include "fs/common/ipaddr.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>

#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/common/errors.h"
#include "fs/common/hashtable.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {

namespace {

constexpr size_t kMaxHostName = 265;

// Decimal, 0x hexadecimal or octal with a leading 0, like a constant in C. False when the text
// doesn't begin with a digit.
bool ParseNumber(const char* text, unsigned long* value) {
  // strtoul alone would skip spaces and accept a sign, so "-1" would wrap to a huge number. The
  // cast keeps bytes above 127 from reaching isdigit as negative values.
  if (!isdigit(static_cast<unsigned char>(*text))) return false;
  *value = strtoul(text, nullptr, 0);
  return true;
}

// `count` groups of four hex digits, from `bytes` on.
void AppendGroups(const uint8_t* bytes, int count, std::string* out) {
  char group[8];
  for (int i = 0; i < count; ++i) {
    snprintf(group, sizeof group, "%s%02x%02x", i ? ":" : "", bytes[2 * i], bytes[2 * i + 1]);
    *out += group;
  }
}

std::string Ipv6Text(const uint8_t* bytes) {
  static constexpr uint8_t kZeros[16] = {};
  std::string text;
  int skip = 0;  // leading zero bytes left out, in steps of four
  while (skip < 12 && memcmp(bytes + skip, kZeros, 4) == 0) skip += 4;
  if (skip > 0) text = "::";
  // Only the last byte is set here, if any, so ::1 reads "::1" and sixteen zero bytes read "::0".
  // Other addresses get whole groups.
  if (skip == 12 && memcmp(bytes + 12, kZeros, 3) == 0) {
    char last[4];
    snprintf(last, sizeof last, "%x", bytes[15]);
    return text + last;
  }
  AppendGroups(bytes + skip, (16 - skip) / 2, &text);
  return text;
}

}  // namespace

void IpAddr::CopyFrom(uint32_t ipv4) {
  // Clear also zeroes the twelve bytes that an IPv4 address doesn't use, so nothing of an earlier
  // IPv6 address stays in the fixed layout.
  Clear();
  _ipv4 = ipv4;
  _ipfamily = IPV4;
}

void IpAddr::CopyFrom(uint64_t first, uint64_t second) {
  Clear();
  // Shifts take the bytes out, so the result doesn't depend on the host's byte order. A `second`
  // of 1 << 56 puts 1 into byte 15; with a `first` of 0 that is ::1.
  for (int i = 0; i < 8; ++i) {
    _ipv6[i] = static_cast<uint8_t>(first >> (8 * i));
    _ipv6[8 + i] = static_cast<uint8_t>(second >> (8 * i));
  }
  _ipfamily = IPV6;
}

void IpAddr::CopyFrom(const sockaddr* addr) {
  if (addr->sa_family == AF_INET) {
    CopyFrom(ntohl(reinterpret_cast<const sockaddr_in*>(addr)->sin_addr.s_addr));
  } else if (addr->sa_family == AF_INET6) {
    const in6_addr& in6 = reinterpret_cast<const sockaddr_in6*>(addr)->sin6_addr;
    // A mapped address has its IPv4 part in the last four bytes. parseString has no such step: a
    // mapped address given as text stays IPv6.
    if (IN6_IS_ADDR_V4MAPPED(&in6)) {
      BytesToIpAddr(in6.s6_addr + 12, 4, this);
    } else {
      BytesToIpAddr(in6.s6_addr, 16, this);
    }
  }
}

bool BytesToIpAddr(const uint8_t* bytes, size_t len, IpAddr* addr) {
  if (len == 4) {
    uint32_t ipv4;
    memcpy(&ipv4, bytes, 4);
    addr->CopyFrom(ntohl(ipv4));
    return true;
  }
  if (len == 16) {
    uint64_t half[2] = {};
    for (int i = 0; i < 16; ++i) half[i / 8] |= uint64_t{bytes[i]} << (8 * (i % 8));
    addr->CopyFrom(half[0], half[1]);
    return true;
  }
  return false;
}

bool IpAddrToBytes(const IpAddr& addr, uint8_t* bytes, size_t len) {
  if (addr.family() == IPV4 && len >= 4) {
    const uint32_t ipv4 = htonl(addr.ipv4());
    memcpy(bytes, &ipv4, 4);
    return true;
  }
  if (addr.family() == IPV6 && len >= 16) {
    memcpy(bytes, addr.ipv6(), 16);
    return true;
  }
  return false;
}

bool IpAddr::Equals(const IpAddr& other) const {
  if (_ipfamily != other._ipfamily) return false;
  if (_ipfamily == IPV4) return _ipv4 == other._ipv4;
  return _ipfamily == IPV6 && memcmp(_ipv6, other._ipv6, 16) == 0;
}

bool IpAddr::isLoopBack() const {
  if (_ipfamily == IPV4) return _ipv4 >> 16 == 0x7F00;
  static constexpr uint8_t kLoopBack[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
  return _ipfamily == IPV6 && memcmp(_ipv6, kLoopBack, 16) == 0;
}

bool IpAddr::isLinkLocal() const {
  if (_ipfamily == IPV4) return _ipv4 >> 16 == 0xA9FE;
  return _ipfamily == IPV6 && _ipv6[0] == 0xFE && _ipv6[1] == 0x80;
}

bool IpAddr::inSubnetRange(const IpAddr& subnet, unsigned prefix) const {
  if (_ipfamily != subnet._ipfamily) return false;
  if (_ipfamily == IPV4) {
    // A prefix of 0 would shift a 32-bit value by 32, which is undefined. With 24, the shift by 8
    // drops the last byte and the other three must be equal.
    if (prefix < 1 || prefix > 32) return false;
    return (_ipv4 ^ subnet._ipv4) >> (32 - prefix) == 0;
  }
  if (_ipfamily != IPV6 || prefix > 128) return false;
  const unsigned whole = prefix / 8;
  const unsigned rest = prefix % 8;
  if (memcmp(_ipv6, subnet._ipv6, whole) != 0) return false;
  // For a prefix of 10, `whole` is 1 and `rest` is 2: byte 0 must be equal, and byte 1 in its
  // upper two bits. `rest` is tested first because a prefix of 128 would otherwise read byte 16.
  return rest == 0 || (_ipv6[whole] ^ subnet._ipv6[whole]) >> (8 - rest) == 0;
}

uint64_t IpAddr::hash() const {
  if (_ipfamily == IPV4) return _ipv4;
  if (_ipfamily != IPV6) return 0;
  // IPv6 is hashed as text, so a change to the spelling in Ipv6Text changes the hash values too.
  const std::string text = toString();
  return MurmurHash64A(text.data(), static_cast<int>(text.size()), kHashSeed);
}

std::string IpAddr::toString() const {
  if (_ipfamily == IPV6) return Ipv6Text(_ipv6);
  if (_ipfamily != IPV4) return "Invalid IP";
  char text[kIpTextSize];
  snprintf(text, sizeof text, "%u.%u.%u.%u", _ipv4 >> 24, _ipv4 >> 16 & 255, _ipv4 >> 8 & 255,
           _ipv4 & 255);
  return text;
}

void IpAddr::toString(char* buf, size_t len) const { snprintf(buf, len, "%s", toString().c_str()); }

std::string IpAddr::debugString() const {
  if (!valid()) return "IP Type: Invalid\n";
  char line[80];
  std::string out;
  if (_ipfamily == IPV4) {
    out = "IPv4 Address: " + toString() + "\nIPv4 Value: " + std::to_string(_ipv4) + "\n";
  } else {
    out = "IPv6 Address: " + toString() + "\nIPv6 Bytes:\n";
    for (int i = 0; i < 16; ++i) {
      snprintf(line, sizeof line, "  S6ADDR[%d] = %02x\n", i, _ipv6[i]);
      out += line;
    }
  }
  snprintf(line, sizeof line, "Hash Value: %lu\n", hash());
  out += line;
  out += isLoopBack() ? "Is LoopBack: True\n" : "Is LoopBack: False\n";
  out += isLinkLocal() ? "Is LinkLocal: True\n" : "Is LinkLocal: False\n";
  return out;
}

bool IpAddr::parseString(const char* text, bool skipParseHostName, bool* tryLater) {
  Clear();
  in6_addr bytes;
  // inet_pton writes an IPv4 address to the first four bytes of the buffer. The numeric forms come
  // first, so that they don't wait for the resolver.
  if (inet_pton(AF_INET, text, &bytes) == 1) return BytesToIpAddr(bytes.s6_addr, 4, this);
  if (inet_pton(AF_INET6, text, &bytes) == 1) return BytesToIpAddr(bytes.s6_addr, 16, this);
  return !skipParseHostName && parseHostName(text, IPUNSPEC, tryLater);
}

bool IpAddr::parseHostName(const char* name, IpFamily family, bool* tryLater) {
  Clear();
  if (*name == '\0' || isNumericHost(name) || strchr(name, ':')) return false;
  addrinfo hints = {};
  hints.ai_family = family;
  hints.ai_protocol = IPPROTO_TCP;
  addrinfo* results = nullptr;
  // getaddrinfo doesn't always set errno, and an old value could be taken for the cause of a
  // failure.
  errno = 0;
  if (const int err = getaddrinfo(name, nullptr, &hints, &results)) {
    // Without a free descriptor, the name is said to be unknown.
    const bool isUnknown = (err == EAI_NONAME || err == EAI_NODATA) && !IsOutOfRoom(errno);
    // This flag is raised but never lowered, so the caller has to set it to false beforehand.
    if (tryLater && !isUnknown) *tryLater = true;
    return false;
  }
  for (const addrinfo* r = results; r; r = r->ai_next) {
    // A fresh object for each result: CopyFrom leaves its target alone for other families, and an
    // earlier address would then pass for this one.
    IpAddr found;
    found.CopyFrom(r->ai_addr);
    if (!found.valid()) continue;
    *this = found;
    if (!isLoopBack() && !isLinkLocal()) break;
  }
  freeaddrinfo(results);
  return valid();
}

bool IpAddr::isNumericHost(const char* text) {
  return *text != '\0' && text[strspn(text, "0123456789")] == '\0';
}

bool IpAddr::parsePrefix(const char* text, unsigned* prefix) const {
  *prefix = 0;
  const unsigned long max = _ipfamily == IPV4 ? 32 : _ipfamily == IPV6 ? 128 : UINT32_MAX;
  unsigned long value;
  if (!ParseNumber(text, &value) || value > max || (valid() && value == 0)) return false;
  *prefix = static_cast<unsigned>(value);
  return true;
}

bool IpAddr::parseSubnet(const char* text, unsigned* prefix) {
  Clear();
  *prefix = 0;
  const char* slash = strchr(text, '/');
  if (!slash || static_cast<size_t>(slash - text) >= kIpTextSize) return false;
  // The address is read before the prefix because its family sets the limit: 64 suits IPv6 but not
  // IPv4.
  if (!parseString(std::string(text, slash).c_str())) return false;
  if (parsePrefix(slash + 1, prefix)) return true;
  // parseString has already stored the address, and a bad prefix has to take it back.
  Clear();
  return false;
}

bool IpAddr::parseSocket(const char* text, uint16_t* port, bool* tryLater) {
  Clear();
  *port = 0;
  const char* colon = strrchr(text, ':');
  unsigned long number;
  if (!colon || !ParseNumber(colon + 1, &number) || number == 0 || number > 65535) return false;
  const char* begin = text;
  const char* end = colon;
  if (*begin == '[') {  // else the last colon is part of the address
    // For "[::1]" without a port, the last colon is inside the brackets and 1 was read as the
    // port. The character before that colon isn't "]", so the text is refused.
    if (end[-1] != ']') return false;
    ++begin;
    --end;
  }
  if (static_cast<size_t>(end - begin) > kMaxHostName) return false;
  if (!parseString(std::string(begin, end).c_str(), false, tryLater)) return false;
  *port = static_cast<uint16_t>(number);
  return true;
}

}  // namespace vexa::fs
