/*
 * Turns the text of a cluster list into entries, one line at a time. ClusterConfParser loads the
 * text once and moves pos_ over it; GetNextEntry chooses a line and passes it to ParseClusterLine,
 * which splits it at spaces, gives options to ParseClusterOptions and builds a ZUVEHost from each
 * server token. Host names are looked up while a line is parsed, so these calls can block on the
 * name service.
 */
#include "fs/common/clusterconf.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "fs/common/cluster_options.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

// Cuts the text up to the first `separator` off `rest`.
std::string_view NextPart(std::string_view* rest, char separator) {
  const size_t end = std::min(rest->find(separator), rest->size());
  const std::string_view part = rest->substr(0, end);
  // Without a separator, `end` is the size and the rest becomes empty. The min keeps remove_prefix
  // inside the view, as going past its end is undefined: for "ab", 2 characters go, not 3.
  rest->remove_prefix(std::min(end + 1, rest->size()));
  return part;
}

}  // namespace

ZUVEHost::ZUVEHost(std::string_view text) {
  while (!text.empty() && ips.size() < kMaxIps) {
    std::string_view spec = NextPart(&text, ';');
    std::string name;
    if (spec.find(',') != std::string_view::npos) name = NextPart(&spec, ',');

    std::string address(spec);
    IpAddr ip;
    uint16_t givenPort = 0;
    const bool inBrackets = address.starts_with('[') && address.ends_with(']');
    if (inBrackets) address = address.substr(1, address.size() - 2);
    // An address wholly in brackets has no port, so parseSocket is skipped for it.
    // "[fd00::2]:7222" ends in a digit and comes here; the port is then cut off, which leaves
    // "[fd00::2]".
    if (!inBrackets && ip.parseSocket(address.c_str(), &givenPort, &tryLater)) {
      address.resize(address.rfind(':'));
    } else if (!ip.parseString(address.c_str(), false, &tryLater)) {
      // Drops only this address, along with its name; the server keeps its others. tryLater tells
      // the caller if a later attempt may do better.
      continue;
    }
    ips.push_back(ip);
    if (givenPort) port = givenPort;
    IpAddr literal;
    // Without a "name," prefix, the address itself becomes the host name, unless it is bracketed
    // or a numeric literal.
    if (name.empty() && !address.starts_with('[') && !literal.parseString(address.c_str(), true)) {
      name = address;
    }
    if (!name.empty()) host = name;
  }
}

void ZUVEHost::ResolveName(const char* name) {
  uint8_t bytes[4];
  int count = 0;
  IpAddr ip;
  // The buffer has room for one address only. The count must be checked too, because a null name
  // also gives 0.
  if (ips.size() < kMaxIps && GetIpv4AddrByName(name, bytes, sizeof bytes, &count) == 0 &&
      count > 0 && BytesToIpAddr(bytes, sizeof bytes, &ip)) {
    ips.push_back(ip);
  }
}

bool ConvertIP(const char* text, uint32_t* ip) {
  *ip = 0;
  in_addr addr;
  if (inet_pton(AF_INET, text, &addr) != 1) return false;
  *ip = ntohl(addr.s_addr);
  return true;
}

int GetIpv4AddrByName(const char* name, void* buffer, size_t length, int* count) {
  if (count) *count = 0;
  if (!name || !buffer || length == 0) return 0;
  addrinfo hints = {}, *found = nullptr;
  hints.ai_family = AF_INET;
  // Without a protocol, getaddrinfo may list each address once per socket type, and the copies
  // would use up the buffer.
  hints.ai_protocol = IPPROTO_TCP;
  if (getaddrinfo(name, nullptr, &hints, &found) != 0) return -1;
  auto* out = static_cast<uint8_t*>(buffer);
  for (const addrinfo* a = found; a && length >= 4; a = a->ai_next, length -= 4, out += 4) {
    memcpy(out, &reinterpret_cast<const sockaddr_in*>(a->ai_addr)->sin_addr, 4);
    if (count) ++*count;
  }
  freeaddrinfo(found);
  return 0;
}

bool ZUVEHost::Has(const IpAddr& ip, uint16_t p) const {
  return p == port && std::any_of(ips.begin(), ips.end(), [&](auto& i) { return i.Equals(ip); });
}

// The first token is the name, whatever it contains. A bad option ends the line at once; options
// before it stay stored, and `entry->tryLater` stays false.
bool ParseClusterLine(std::string_view line, size_t maxHosts, bool takeOptions,
                      ClusterConfEntry* entry) {
  *entry = {};
  bool tryLater = false;
  while (!line.empty()) {
    const std::string_view token = NextPart(&line, ' ');
    if (token.empty()) continue;
    if (entry->name.empty()) {
      entry->name = token;
    } else if (token.find('=') != std::string_view::npos) {
      if (takeOptions && ParseClusterOptions(entry->name.c_str(), std::string(token).c_str())) {
        return false;
      }
    } else if (entry->hosts.size() < maxHosts) {
      ZUVEHost host(token);
      tryLater |= host.tryLater;
      if (!host.ips.empty()) entry->hosts.push_back(std::move(host));
    }
  }
  if (entry->hosts.empty()) {
    entry->tryLater = tryLater;
    return false;
  }
  // Needed for a line without options: nothing else has set the flag then, and queries should give
  // the defaults.
  if (takeOptions) SetClusterConfParsingDone();
  return true;
}

std::string_view ClusterNameOf(std::string_view line) {
  // For a line of blanks, find_first_not_of gives npos; the min turns that into the size, and the
  // name is empty.
  line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
  return NextPart(&line, ' ');
}

bool SameCluster(std::string_view a, std::string_view b) {
  // The sizes are compared first because views have no closing zero that would stop strncasecmp.
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

ClusterConfParser::ClusterConfParser(const char* path, bool takeOptions)
    : takeOptions_(takeOptions) {
  constexpr size_t kMaxSize = 64 << 20;
  const std::string file = path ? path : VexaHome() + "/conf/vexa-clusters.conf";
  if (const int err = ReadFileHead(file, kMaxSize, &text_)) {
    printf("error opening %s, err=%s\n", file.c_str(), strerror(err));
  }
}

const ClusterConfEntry* ClusterConfParser::GetNextEntry(const char* name) {
  // A last line without a line end may not be completely written yet.
  size_t end;
  while ((end = text_.find('\n', pos_)) != std::string::npos) {
    const std::string_view line(text_.data() + pos_, end - pos_);
    // Moved on before parsing, so that a refused line isn't read again by the next call.
    pos_ = end + 1;
    // The name is compared before ParseClusterLine runs, which is what saves the lookups for other
    // clusters.
    if (line.starts_with('#') || (name && !SameCluster(ClusterNameOf(line), name))) continue;
    if (ParseClusterLine(line, kMaxHosts, takeOptions_, &entry_)) return &entry_;
  }
  return nullptr;
}

const char* ClusterConfParser::GetDefaultClusterName() {
  pos_ = 0;
  const ClusterConfEntry* first = GetNextEntry();
  return first ? first->name.c_str() : nullptr;
}

const ClusterConfEntry* ClusterConfParser::FindEntry(const char* name) {
  pos_ = 0;
  return GetNextEntry(name);
}

}  // namespace vexa::fs
