/*
 * Maintains the table of clusters and the name of the default one. Lines of the list pass from
 * ReadLines through ParseAndAddCluster to Add, while hosts and URIs from callers become entries
 * without that parser. Lookups go through Find, which holds the table's mutex while it compares. A
 * default may be named before its servers can be resolved; GetDefaultClusterEntry then reads the
 * list again and retries. The path of the list has a lock of its own, which isn't held while lines
 * are parsed.
 */
#include "fs/client/fileclient/cc/config/fcclusterconf.h"

#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>
#include <uriparser/Uri.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/common/cluster_options.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

std::atomic<FCClusterConfParser*> ccp{nullptr};

namespace {

// The elements of "host:port,host,...". Empty, with a trace, when the text is too long.
std::vector<std::string> SplitHosts(const char* hosts) {
  constexpr size_t kMaxLength = 1023;
  std::vector<std::string> list;
  std::string_view rest = hosts ? hosts : "";
  if (rest.size() > kMaxLength) {
    TRACE(LibHdfsFCClusterConf, ERROR, "Length of hosts string too large");
    return list;
  }
  while (!rest.empty()) {
    std::string_view host = rest.substr(0, rest.find(','));
    // The last element has no comma after it, hence the limit: for "a:1,b:2" four characters go
    // first, then three.
    rest.remove_prefix(std::min(host.size() + 1, rest.size()));
    while (host.starts_with(' ')) host.remove_prefix(1);
    while (host.ends_with(' ')) host.remove_suffix(1);
    if (!host.empty()) list.emplace_back(host);
  }
  return list;
}

std::string NameByServer(const std::string& host, int port) {
  return host + ":" + std::to_string(port);
}

// A server as in the list.
std::string ServerText(const std::string& host, int port) {
  // An address such as ::1 needs brackets to set its own colons apart from the port's: with port
  // 5000 it becomes [::1]:5000.
  const bool isIpv6 = host.find(':') != std::string::npos && !host.starts_with('[');
  return NameByServer(isIpv6 ? "[" + host + "]" : host, port);
}

// Whether a line of the list has this server, by the same name. Looks nothing up.
bool HasServer(const std::string& line, const std::string& host, int port) {
  const auto has = [&](const std::string& s) {
    // Blanks on both sides make it match whole words, so node1:5000 isn't found in node1:50001.
    // The first word of a line has no blank before it, as ReadLines cuts that off, so it isn't
    // taken for a server.
    return (line + " ").find(" " + s + " ") != line.npos;
  };
  return has(NameByServer(host, port)) || (port == kZuvePort && has(host));
}

}  // namespace

FCClusterConfParser::FCClusterConfParser(const char* clusterConfPath, bool parseConfOptions,
                                         const char* coreSitePath)
    : firstConfFile_(clusterConfPath ? clusterConfPath : GetClusterConfFile()),
      clusterConfFile_(firstConfFile_) {
  if (parseConfOptions) {
    if (ReadCoreSite(nullptr, coreSitePath) != 0) return;
    defaultUri_ = CoreSite().defaultName;
  }
  std::vector<std::string> lines;
  const int err = ReadLines(&lines);
  for (const std::string& line : lines) ParseAndAddCluster(line);
  // The URI's cluster comes before the first of the list.
  const auto first = std::exchange(defaultNames_, {});
  // With the list's names set aside, the URI's cluster finds no default and becomes it. If the URI
  // yields none, the next line brings back the list's first.
  ParseURI(defaultUri_.c_str());
  if (!first.empty()) SetDefault(first[0]);
  // Comes last, so that the local host is the default only if neither the URI nor the list has
  // named one.
  if (!err) AddCluster("127.0.0.1", kZuvePort);
}

// The match runs under the table's mutex, so it must not call a method that takes it, nor look up
// host names. The entry stays where it is when the vector grows, because the vector holds
// pointers.
ClusterConfEntry* FCClusterConfParser::Find(const Match& match) {
  MutexLock l(clusterTableMutex_);
  for (const auto& entry : clusterTable_) {
    if (match(*entry)) return entry.get();
  }
  return nullptr;
}

const char* FCClusterConfParser::GetDefaultClusterName() {
  MutexLock l(clusterTableMutex_);
  // A deque doesn't move its elements when one is added at the end, so this pointer holds after
  // the lock is gone.
  return defaultNames_.empty() ? nullptr : defaultNames_.back().c_str();
}

ClusterConfEntry* FCClusterConfParser::GetDefaultClusterEntry() {
  if (ClusterConfEntry* entry = LookupCluster(GetDefaultClusterName())) return entry;
  std::vector<std::string> lines;
  ReadLines(&lines);
  // Only this cluster's hosts: while DNS is away, each look-up can take many seconds.
  for (const std::string& line : lines) {
    // Asked anew in each turn, since a line just parsed may have set the first default.
    const char* const name = GetDefaultClusterName();
    if (LookupCluster(name)) break;
    if (!name || SameCluster(ClusterNameOf(line), name)) ParseAndAddCluster(line);
  }
  ParseURI(defaultUri_.c_str());
  return LookupCluster(GetDefaultClusterName());
}

bool FCClusterConfParser::IsDefaultMissing() {
  const char* name = GetDefaultClusterName();
  return name && !LookupCluster(name);
}

void FCClusterConfParser::SetDefault(const std::string& name, const std::string& insteadOf) {
  MutexLock l(clusterTableMutex_);
  // Without insteadOf, a name counts only if there is none yet. With it, a guess is replaced: if
  // "h:5000" is the default and the list calls that cluster "c1", then "c1" is added at the end
  // and the old text stays for those who hold it.
  if (defaultNames_.empty() || (defaultNames_.back() == insteadOf && name != insteadOf)) {
    defaultNames_.push_back(name);
  }
}

ClusterConfEntry* FCClusterConfParser::LookupCluster(const char* cluster) {
  if (!cluster || !*cluster) return nullptr;
  return Find([&](const ClusterConfEntry& e) { return SameCluster(e.name, cluster); });
}

ClusterConfEntry* FCClusterConfParser::LookupCluster(const char* host, uint16_t port) {
  if (!host || !*host || port == 0) return LookupCluster(host);
  IpAddr ip;
  ip.parseString(host, true);
  return Find([&](const ClusterConfEntry& e) {
    return !e.isProvisional && std::any_of(e.hosts.begin(), e.hosts.end(), [&](const ZUVEHost& h) {
      return (h.port == port && strcasecmp(h.host.c_str(), host) == 0) || h.Has(ip, port);
    });
  });
}

bool FCClusterConfParser::ClusterContainsIP(const char* clusterName, const IpAddr& ip, int port) {
  // Beyond this range the cast below would wrap: 65616 would pass for port 80.
  if (port <= 0 || port > 65535) return false;
  return Find([&](const ClusterConfEntry& e) {
    return e.name == clusterName &&
           std::any_of(e.hosts.begin(), e.hosts.end(),
                       [&](const ZUVEHost& h) { return h.Has(ip, static_cast<uint16_t>(port)); });
  });
}

ClusterConfEntry* FCClusterConfParser::Add(ClusterConfEntry&& entry) {
  // Before the move, which may empty the name, and before the lock, which SetDefault takes itself.
  SetDefault(entry.name);
  auto added = std::make_unique<ClusterConfEntry>(std::move(entry));
  MutexLock l(clusterTableMutex_);
  clusterTable_.push_back(std::move(added));
  return clusterTable_.back().get();
}

ClusterConfEntry* FCClusterConfParser::ParseAndAddCluster(std::string_view line) {
  ClusterConfEntry entry;
  const bool isUsable = ParseClusterLine(line, kMaxHosts, true, &entry);
  // A tab becomes part of a name.
  if (!(isUsable || entry.tryLater) || entry.name.find('\t') != std::string::npos) {
    MutexLock l(clusterTableMutex_);
    // Elements of a set stay in place and none is removed, so the text can be used after the lock
    // is released. The second binding is false for a line that was logged before.
    const auto [text, isNew] = uselessLines_.emplace(line);
    l.Unlock();
    if (isNew) {
      TRACE(LibHdfsFCClusterConf, ERROR,
            "No usable cluster in this line of the list (only blanks separate words, and hosts "
            "need addresses): %s",
            text->c_str());
    }
  }
  if (isUsable) return Add(std::move(entry));
  // The cluster isn't in the table yet, but it keeps its place as the first, so that a later line
  // can't become the default while DNS is away.
  if (entry.tryLater) SetDefault(entry.name);
  return nullptr;
}

// Text from callers is never parsed as a line of the list, because it might contain options.

ClusterConfEntry* FCClusterConfParser::AddCluster(const char* host, int port, bool isProvisional) {
  if (!host || !*host) return nullptr;
  const std::string name = NameByServer(host, port);
  // A provisional call takes an entry of that name if there is one, so repeated calls add nothing
  // more.
  ClusterConfEntry* const known = isProvisional ? LookupCluster(name.c_str()) : nullptr;
  if (known) return known;
  ZUVEHost server(ServerText(host, port));
  if (server.ips.empty()) return nullptr;
  SetClusterConfParsingDone();
  return Add({.name = name,
              .hosts = {std::move(server)},
              .isUnlisted = true,
              .isProvisional = isProvisional});
}

ClusterConfEntry* FCClusterConfParser::LookupVexaDBCluster(const char* hosts) {
  for (const std::string& element : SplitHosts(hosts)) {
    std::string host = element;
    uint16_t port = kZuvePort;
    // In "[::1]:5000" the last colon follows a bracket, so 5000 is the port; "::1" has several
    // colons and no bracket and is a host as a whole. A colon at the very start is also the first
    // one, so the character before it isn't read.
    const size_t colon = element.rfind(':');
    // An address with colons has its port after brackets.
    if (colon != std::string::npos && (element.find(':') == colon || element[colon - 1] == ']')) {
      host = element.substr(0, colon);
      const long given = strtol(element.c_str() + colon + 1, nullptr, 10);
      if (given <= 0 || given > UINT16_MAX) continue;
      port = static_cast<uint16_t>(given);
    }
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    TRACE(LibHdfsFCClusterConf, DEBUG, "host: %s, port: %d", host.c_str(), port);
    if (ClusterConfEntry* entry = LookupCluster(host.c_str(), port)) return entry;
  }
  return nullptr;
}

ClusterConfEntry* FCClusterConfParser::AddVexaDBCluster(const char* hosts) {
  const std::vector<std::string> elements = SplitHosts(hosts);
  if (elements.empty()) return nullptr;
  // The first element names the cluster, even if that server turns out to have no address.
  ClusterConfEntry entry{elements[0], {}};
  for (const std::string& element : elements) {
    ZUVEHost server(element);
    if (!server.ips.empty() && entry.hosts.size() < kMaxHosts) entry.hosts.push_back(server);
  }
  if (entry.hosts.empty()) return nullptr;
  SetClusterConfParsingDone();
  return Add(std::move(entry));
}

int ServerOfUri(const char* uri, std::string* host, uint16_t* port) {
  UriUriA parsed;
  const char* errorAt = nullptr;
  if (!uri || uriParseSingleUriA(&parsed, uri, &errorAt) != URI_SUCCESS) return EINVAL;
  const auto text = [](const UriTextRangeA& range) {
    return range.first ? std::string(range.first, range.afterLast) : std::string();
  };
  const std::string scheme = text(parsed.scheme);
  *host = text(parsed.hostText);
  // A URI without a port gives 0 here, which becomes kZuvePort below.
  const long given = strtol(text(parsed.portText).c_str(), nullptr, 10);
  uriFreeUriMembersA(&parsed);
  if (strncasecmp(scheme.c_str(), "vexafs", 6) != 0 || given > UINT16_MAX) return EINVAL;
  *port = given > 0 ? static_cast<uint16_t>(given) : kZuvePort;
  return 0;
}

int FCClusterConfParser::ParseURI(const char* uri) {
  std::string host;
  uint16_t port;
  if (const int err = ServerOfUri(uri, &host, &port)) return err;
  if (host.empty()) return 0;
  // Only its name in the list tells whether a cluster needs a ticket, and which.
  const std::string name = NameByServer(host, port);
  // Tried in turn: the name host:port, then a server with that host and port, then the first
  // address that the host resolves to. The last can find a cluster whose list has another name for
  // the same server.
  const ClusterConfEntry* known = LookupCluster(name.c_str());
  if (!known) known = LookupCluster(host.c_str(), port);
  ZUVEHost server(known ? "" : ServerText(host, port));
  if (!server.ips.empty()) known = LookupCluster(server.ips[0].toString().c_str(), port);
  if (known) {
    SetDefault(known->name, name);  // that was a guess if DNS was away before
  } else if (!server.ips.empty()) {
    SetClusterConfParsingDone();
    Add({.name = name, .hosts = {std::move(server)}});
  } else if (server.tryLater) {
    // The host has no address for now. The text of the list may still tell its cluster; otherwise
    // host:port serves as the default until a later call can replace it.
    std::vector<std::string> lines;
    ReadLines(&lines);
    const auto line = std::find_if(lines.begin(), lines.end(),
                                   [&](const std::string& l) { return HasServer(l, host, port); });
    SetDefault(line == lines.end() ? name : std::string(ClusterNameOf(*line)));
  }
  return 0;
}

int FCClusterConfParser::ReadLines(std::vector<std::string>* lines) {
  constexpr size_t kMaxSize = 64 << 20;
  std::string text;
  {
    ReadLock l(clusterConfRWLock_);
    const char* file = clusterConfFile_.c_str();
    const int err = ReadFileHead(file, kMaxSize, &text);
    if (err == ENOENT) {
      TRACE(LibHdfsFCClusterConf, WARN, "File %s not found", file);
    } else if (err) {
      TRACE(LibHdfsFCClusterConf, ERROR, "error opening %s, err: %s", file, STRERROR(err));
    }
    // Of the host's own clusters, some may be newer than a group's list. That may also be gone.
    std::string first;
    // These lines come after those of the current list, so for a name in both, the current list's
    // entry is added first and lookups find that one. With the current list gone, the result is
    // still 0 if this file can be read.
    if (clusterConfFile_ != firstConfFile_ && ReadFileHead(firstConfFile_, kMaxSize, &first) == 0) {
      text += "\n" + first;
    } else if (err) {
      return -1;
    }
  }
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    line.remove_prefix(std::min(line.find_first_not_of(" "), line.size()));
    if (line.find_first_not_of(" \t\r") == line.npos || line.starts_with('#')) continue;
    lines->emplace_back(line);
  }
  return 0;
}

int FCClusterConfParser::RefreshClusters() {
  std::vector<std::string> names;
  const int err = GetClusters(SIZE_MAX, &names);
  ParseURI(defaultUri_.c_str());
  return err;
}

int FCClusterConfParser::GetClusters(size_t max, std::vector<std::string>* names) {
  std::vector<std::string> lines;
  if (ReadLines(&lines) != 0) return -1;
  for (const std::string& line : lines) {
    if (names->size() >= max) break;
    const std::string name(ClusterNameOf(line));
    if (std::find(names->begin(), names->end(), name) != names->end()) continue;
    // A known cluster isn't parsed again, which would resolve its hosts once more and add a second
    // entry.
    if (LookupCluster(name.c_str()) || ParseAndAddCluster(line)) names->push_back(name);
  }
  return 0;
}

int FCClusterConfParser::isFileModified() {
  struct stat st;
  ReadLock l(clusterConfRWLock_);
  if (stat(clusterConfFile_.c_str(), &st) != 0) return -1;
  // The stored time starts from 0, so the first call that finds the file reports a change. The
  // exchange lets just one of several threads see it, and an older time counts as a change too.
  if (lastModified_.exchange(st.st_mtime) == st.st_mtime) return 0;
  TRACE(LibHdfsFCClusterConf, DEBUG, "File at %s has been modified ", clusterConfFile_.c_str());
  return 1;
}

bool FCClusterConfParser::SetNewClusterConfFile(const char* confFile) {
  if (!confFile) {
    TRACE(LibHdfsFCClusterConf, ERROR, "confFile file is empty");
    return false;
  }
  if (access(confFile, R_OK) != 0) {
    TRACE(LibHdfsFCClusterConf, ERROR, "Error opening %s, err=%s\n", confFile, STRERROR(errno));
    return false;
  }
  {
    WriteLock l(clusterConfRWLock_);
    clusterConfFile_ = confFile;
  }
  TRACE(LibHdfsFCClusterConf, INFO, "Cluster conf file: %s updated\n", confFile);
  return true;
}

int FCClusterConfParser::RenameGlobalClusterConfFile(const char* srcConf, const char* dstGConf) {
  WriteLock l(clusterConfRWLock_);
  if (rename(srcConf, dstGConf) != 0) {
    TRACE(LibHdfsFCClusterConf, ERROR, "Failed to rename: %s to: %s err: %d ", srcConf, dstGConf,
          errno);
    return -1;
  }
  // If this fails, -1 comes back although the new file is already in place.
  if (chmod(dstGConf, 0644) != 0) {
    TRACE(LibHdfsFCClusterConf, ERROR, "Failed to chmod: %s err: %d", dstGConf, errno);
    return -1;
  }
  return 0;
}

}  // namespace vexa::fs
