// The clusters that this process knows: from the cluster list file and the core-site file, later
// also from DNS and from the hosts that callers name.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <cstdint>
#include <ctime>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/clusterconf.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Gives the ZUVE server in the URI of a file system; an empty host when there is none. EINVAL for
// other URIs.
int ServerOfUri(const char* uri, std::string* host, uint16_t* port);

// One object for the process, used by any thread. Clusters are never removed, so entries and names
// that it returns stay valid for ever. Adding resolves host names, which can take long. Two threads
// may both add the same cluster; then lookups find the first entry.
//
// The first cluster stays the default, even while the host names of its servers can't be looked up.
// Otherwise, programs would create their files in another cluster.
class FCClusterConfParser {
 public:
  // The list at `clusterConfPath`, or of this installation when that is null. With
  // `parseConfOptions` the core-site file is read first (ReadCoreSite), and the cluster of its
  // default file system becomes the first; without such a file the table stays empty.
  FCClusterConfParser(const char* clusterConfPath, bool parseConfOptions, const char* coreSitePath);

  const char* GetDefaultClusterName();  // null without clusters
  // Null when it isn't known, or its servers aren't. Looks for them again first.
  ClusterConfEntry* GetDefaultClusterEntry();
  // Whether the default cluster's servers aren't known yet.
  bool IsDefaultMissing();
  ClusterConfEntry* LookupCluster(const char* cluster);
  // Finds a cluster by one of its ZUVE servers; with port 0, `host` is the cluster's name.
  // Provisional clusters are only found by name.
  ClusterConfEntry* LookupCluster(const char* host, uint16_t port);
  bool ClusterContainsIP(const char* clusterName, const IpAddr& ip, int port);

  // Add a cluster that callers name by its servers. Null when no server has an address. For tables,
  // `hosts` is a list "host:port,host,...".
  ClusterConfEntry* AddCluster(const char* host, int port, bool isProvisional = false);
  ClusterConfEntry* LookupVexaDBCluster(const char* hosts);
  ClusterConfEntry* AddVexaDBCluster(const char* hosts);
  // Adds the cluster of a file system's URI, if that names a host that no known cluster has. EINVAL
  // for other URIs.
  int ParseURI(const char* uri);

  // Adds the clusters in the DNS text records of that name, which look like lines of the list. -1
  // when DNS doesn't answer. `nameServer` is asked instead of the host's own.
  int LookupClusterInDns(const char* cluster, const sockaddr_in* nameServer = nullptr);

  // Adds the core-site file's cluster and those of the list, if they aren't known yet. -1 when the
  // list can't be read.
  int RefreshClusters();
  // The same, with the names of up to `max` usable clusters in the order of the file.
  int GetClusters(size_t max, std::vector<std::string>* names);

  // 1 when the file has changed since the last call, 0 when not, -1 when it can't be found.
  int isFileModified();
  // Uses another file from now on, with the constructor's one after it. Returns false, without a
  // change, when it can't be opened.
  bool SetNewClusterConfFile(const char* confFile);
  // Replaces a file that may be read meanwhile.
  int RenameGlobalClusterConfFile(const char* srcConf, const char* dstGConf);

 private:
  using Match = std::function<bool(const ClusterConfEntry&)>;

  ClusterConfEntry* Find(const Match& match);
  ClusterConfEntry* Add(ClusterConfEntry&& entry);
  // If there is none yet, or only that one.
  void SetDefault(const std::string& name, const std::string& insteadOf = {});
  ClusterConfEntry* ParseAndAddCluster(std::string_view line);
  // The lines of the files that name clusters, without comments.
  int ReadLines(std::vector<std::string>* lines);

  static constexpr size_t kMaxHosts = 12;  // of a cluster; further ones are ignored

  std::string defaultUri_;   // from the core-site file
  Mutex clusterTableMutex_;  // held briefly, with no other lock
  std::vector<std::unique_ptr<ClusterConfEntry>> clusterTable_ VEXA_GUARDED_BY(clusterTableMutex_);
  // The last one holds. Callers may still use the others.
  std::deque<std::string> defaultNames_ VEXA_GUARDED_BY(clusterTableMutex_);
  // Named in the log already: the list is read again and again.
  std::set<std::string> uselessLines_ VEXA_GUARDED_BY(clusterTableMutex_);

  // Held for reading while the file is read, for writing while it is replaced.
  SharedMutex clusterConfRWLock_;
  const std::string firstConfFile_;
  std::string clusterConfFile_ VEXA_GUARDED_BY(clusterConfRWLock_);
  std::atomic<time_t> lastModified_{0};
};

// The process's clusters; null until the library has started. Never destroyed.
extern std::atomic<FCClusterConfParser*> ccp;

}  // namespace vexa::fs
