// The cluster list: which clusters this host may reach, one per line. The first one is the default.
//
//   # comment
//   prod secure=true 10.0.0.1:7222 zuve2,10.0.0.2;[fd00::2]:7222
//
// After the name come options of the cluster, with "=", and its ZUVE servers. A server has one or
// several addresses, separated by ";". Each may have a host name and "," before it and a port after
// it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/ipaddr.h"

namespace vexa::fs {

constexpr uint16_t kZuvePort = 7222;

// A server that knows where the data of its cluster lies.
struct ZUVEHost {
  static constexpr size_t kMaxIps = 16;

  // Parses a server's entry in the list. Resolves names, so it can take long. A host without
  // addresses can't be used.
  explicit ZUVEHost(std::string_view text);

  bool Has(const IpAddr& ip, uint16_t port) const;
  // Adds the first IPv4 address of a host's name, if it has one.
  void ResolveName(const char* name);

  std::string host;  // its name, when one is given
  std::vector<IpAddr> ips;
  uint16_t port = kZuvePort;  // of all its addresses: the last one given
  bool tryLater = false;      // it has names that can't be looked up at the moment
};

struct ClusterConfEntry {
  std::string name;
  std::vector<ZUVEHost> hosts;
  bool tryLater = false;       // it has no hosts only because of that
  bool isUnlisted = false;     // a caller named one of its servers, and that is its name here, too
  bool isProvisional = false;  // the same, until somebody knows its name
};

// False for a line without a usable server or with a bad option. Options are stored for the calling
// instance (cluster_options.h); if `takeOptions` is false, they are skipped.
bool ParseClusterLine(std::string_view line, size_t maxHosts, bool takeOptions,
                      ClusterConfEntry* entry);

std::string_view ClusterNameOf(std::string_view line);

// Compares the names of clusters, ignoring case.
bool SameCluster(std::string_view a, std::string_view b);

// "10.1.2.3" as 0x0A010203. False, and 0, for anything but four numbers below 256.
bool ConvertIP(const char* text, uint32_t* ip);
// Finds the IPv4 addresses of a host: 4 bytes each in network order, as many as fit. -1 when the
// name service knows none.
int GetIpv4AddrByName(const char* name, void* buffer, size_t length, int* count);

// Reads a list from its start to its end; for one thread. Results are valid until the next call.
// A list that can't be read is empty.
class ClusterConfParser {
 public:
  // A null `path` stands for this installation's list. For `takeOptions` see above.
  explicit ClusterConfParser(const char* path, bool takeOptions = true);
  ClusterConfParser(const char* text, size_t size) : text_(text, size) {}

  // The next valid line, or null at the end. With a name, others are skipped, and the names of
  // their hosts aren't looked up.
  const ClusterConfEntry* GetNextEntry(const char* name = nullptr);
  // These search from the start of the list. GetNextEntry then continues after the entry that they
  // found.
  const char* GetDefaultClusterName();
  const ClusterConfEntry* FindEntry(const char* name);

 private:
  static constexpr size_t kMaxHosts = 128;  // further ones are ignored

  std::string text_;
  const bool takeOptions_ = true;
  size_t pos_ = 0;
  ClusterConfEntry entry_;
};

}  // namespace vexa::fs
