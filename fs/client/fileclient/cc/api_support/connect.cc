/*
 * Turns a cluster name, a host and port, a URI or a path into an entry of the process-wide cluster
 * list, and that entry into a client from ClientRegistry. Connects by name or host run init first
 * and read `ccp` only afterwards. FindOrLearn then searches in steps that cost more and more, and
 * Connect builds the options and takes the client. connectWithOptions and connectKvStores expect a
 * started library and go to the registry themselves, while connectPath takes its argument apart
 * and hands over to connectCluster.
 */
#include "fs/client/fileclient/cc/api_support/connect.h"

#include <strings.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/cluster_groups.h"
#include "fs/common/errors.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {

namespace {

// Case doesn't matter, so "Default" means the default cluster too.
bool IsDefault(const char* name) { return strcasecmp(name, "default") == 0; }

// Reads the cluster list again, then asks the default cluster unless `notAsked` is null, and at
// last asks DNS. `notAsked` gets the error if the default cluster couldn't be asked.
template <typename Lookup>
ClusterConfEntry* FindOrLearn(const char* name, int* notAsked, Lookup lookup) {
  FCClusterConfParser& clusters = *ccp.load(std::memory_order_acquire);
  if (ClusterConfEntry* const found = lookup(clusters)) return found;
  clusters.RefreshClusters();
  if (ClusterConfEntry* const found = lookup(clusters)) return found;
  if (notAsked) {
    // Only EAGAIN and the errors that FatalError accepts reach the caller. Any other error becomes
    // 0, and the search goes on as if the question had been answered.
    const int err = UpdateClustersFromGNS();
    *notAsked = err == EAGAIN || FatalError(err) ? err : 0;
    // What the default cluster told is found only once the list is read again, so the lookup below
    // depends on this.
    if (!*notAsked) clusters.RefreshClusters();
    if (ClusterConfEntry* const found = lookup(clusters)) return found;
  }
  clusters.LookupClusterInDns(name);
  return lookup(clusters);
}

// `err` must not be null here; the public functions put a local in its place. It is first set to
// the answer for a null `cluster`, which is a normal input and gives a null client. For a found
// cluster, Acquire reports through it.
VexClient* Connect(const ClusterConfEntry* cluster, const ConnectArgs& args, int* err) {
  *err = ccp.load()->IsDefaultMissing() ? EAGAIN : ENOENT;
  VexClient* client = nullptr;
  if (cluster) {
    client = ClientRegistry::Get().Acquire(ClientOptions(*cluster), args.newInstance, err);
  } else {
    TRACE(LibHdfsApiSupport, ERROR, "Cluster not found in %s", ClusterConfFileInUse().c_str());
  }
  if (!client) WriteTraces();
  // The mark stays on the client, also for others who share it; a connect without the flag doesn't
  // clear it.
  if (client && args.isSornGateway) client->isSornGateway = true;
  return client;
}

// Doesn't search: either the list has a default entry, or Connect gets null. If the cluster's name
// is known but its entry is missing, the error becomes EAGAIN instead of ENOENT, so that callers
// can tell a passing state from an unknown cluster.
VexClient* ConnectToDefault(const ConnectArgs& args, int* err) {
  FCClusterConfParser& clusters = *ccp.load(std::memory_order_acquire);
  const ClusterConfEntry* const cluster = clusters.GetDefaultClusterEntry();
  VexClient* const client = Connect(cluster, args, err);
  // Another thread may have found its servers meanwhile.
  if (!cluster && clusters.GetDefaultClusterName()) *err = EAGAIN;
  return client;
}

}  // namespace

ConnectArgs ConnectArgs::OfZelk() {
  return {.library = {.coreSitePath = "/conf/zelk-core-site.xml",
                      .numRpcThreads = 4,
                      .numPoolThreads = 64,
                      .numWriterThreads = 64}};
}

VexClient::Options ClientOptions(const VexClientInitParams& params) {
  const char* const token = getenv("VEXA_JWT_TOKEN_LOCATION");
  VexClient::Options options;
  // The environment wins over the setting, even if the variable is set but empty, as only an unset
  // one gives null.
  options.tokenPath = token ? token : params.ssoTokenPath;
  options.disableDirentCache = params.disableDirentCache;
  options.useSingleBrennPort = params.useSingleBrennPort;
  options.setSeperateAuditPath = params.setSeperateAuditPath;
  return options;
}

VexClient::Options ClientOptions(const ClusterConfEntry& cluster) {
  VexClient::Options options = ClientOptions(*clientInitParams);
  options.clusterName = cluster.name;
  options.zuves = ZuveAddressesOf(cluster);
  options.dontCache = CoreSite().disableNameCache;
  return options;
}

// The reply is dropped after the call. Callers get just the error, and have to refresh the list
// themselves to see new clusters, as FindOrLearn does.
int UpdateClustersFromGNS() {
  const int err = AskDefaultCluster([](VexClient& client) {
    zuve::ClusterGroupListResponse reply;
    return GetCGInfoAndUpdateGlobalConf(client, &reply);
  });
  if (err) {
    TRACE(LibHdfsFCClusterConf, WARN, "UpdateClustersFromGNS: failed to update clusters, error %d",
          err);
  }
  return err;
}

// A null or empty name gives EINVAL without starting the library. The default cluster isn't asked,
// as FindOrLearn gets a null `notAsked`: after the list comes DNS.
VexClient* connectCluster(const char* cluster, const ConnectArgs& args, int* err) {
  int ignored;
  if (!err) err = &ignored;
  *err = cluster && *cluster ? init(args.library) : EINVAL;
  if (*err) return nullptr;
  const auto lookup = [&](FCClusterConfParser& clusters) {
    return clusters.LookupCluster(cluster);
  };
  return Connect(FindOrLearn(cluster, nullptr, lookup), args, err);
}

VexClient* connectCluster(const char* host, uint16_t port, const ConnectArgs& args, int* err) {
  int ignored;
  if (!err) err = &ignored;
  *err = host ? init(args.library) : EINVAL;
  if (*err) return nullptr;
  // Comes before the search and ignores the port, so "default" can't be the name of a listed host.
  if (IsDefault(host)) return ConnectToDefault(args, err);
  const auto lookup = [&](FCClusterConfParser& c) { return c.LookupCluster(host, port); };
  int notAsked = 0;
  const ClusterConfEntry* cluster = FindOrLearn(host, &notAsked, lookup);
  // With a port, an unknown host is taken for a server and gets an entry of its own. With port 0
  // it is only a name, from which no entry can be made.
  if (!cluster && port != 0) cluster = ccp.load()->AddCluster(host, port, notAsked != 0);
  VexClient* const client = Connect(cluster, args, err);
  // Only its name tells whether it needs a ticket, and which.
  const bool isUnknown = !cluster || (cluster->isUnlisted && *err == ErrNoTicket);
  // Replaces the error that Connect left. If an unlisted server fails with ErrNoTicket after the
  // default cluster answered EAGAIN, the caller gets EAGAIN; if the question went through, ENOENT.
  if (isUnknown) *err = notAsked ? notAsked : ENOENT;
  return client;
}

VexClient* connectWithOptions(VexClient::Options options, int* err) {
  const std::string name = options.clusterName;
  const auto lookup = [&](FCClusterConfParser& c) { return c.LookupCluster(name.c_str()); };
  // Its value isn't used afterwards, but a pointer to it is what makes FindOrLearn ask the default
  // cluster.
  int notAsked = 0;
  const ClusterConfEntry* const cluster = FindOrLearn(name.c_str(), &notAsked, lookup);
  if (cluster) {
    options.clusterName = cluster->name;
    // Servers that the caller gave take precedence over those of the list.
    if (options.zuves.empty()) options.zuves = ZuveAddressesOf(*cluster);
  }
  return ClientRegistry::Get().Acquire(options, !cluster, err);
}

// Unlike most connects here, it writes to `err` without a check, so that must not be null. The
// default cluster isn't asked about an unknown name.
VexClient* connectKvStores(VexClient::Options options, int* err) {
  const std::string name = options.clusterName;
  const auto lookup = [&](FCClusterConfParser& c) { return c.LookupCluster(name.c_str()); };
  const ClusterConfEntry* const cluster = FindOrLearn(name.c_str(), nullptr, lookup);
  *err = ENOENT;
  if (!cluster) return nullptr;
  options.clusterName = cluster->name;
  options.isKvStoreClient = true;
  return ClientRegistry::Get().Acquire(options, false, err);
}

// The checks run in order and stop at the first failure: null hosts, then the database client's
// configuration, then the start of the library.
VexClient* connectVexaDBCluster(const char* hosts, int* err) {
  int ignored;
  if (!err) err = &ignored;
  *err = !hosts ? EINVAL : getDbClientConf() != 0 ? ENOENT : init({});
  if (*err) return nullptr;
  if (IsDefault(hosts)) return ConnectToDefault({}, err);
  FCClusterConfParser& clusters = *ccp.load(std::memory_order_acquire);
  const ClusterConfEntry* cluster = clusters.LookupVexaDBCluster(hosts);
  // An unknown host list gets an entry at once; neither the default cluster nor DNS is asked
  // through FindOrLearn.
  if (!cluster) cluster = clusters.AddVexaDBCluster(hosts);
  return Connect(cluster, {}, err);
}

VexClient* connectVexaDBClusterDefault(const char* hosts, int* err) {
  // Null goes round connectVexaDBCluster and so round getDbClientConf, whereas the text "default"
  // still needs it.
  return hosts ? connectVexaDBCluster(hosts, err) : connectCluster("default", 0, {}, err);
}

VexClient* connectPath(std::string_view uri, int* err, const ConnectArgs& args) {
  int ignored;
  if (!err) err = &ignored;
  *err = EINVAL;
  if (uri.empty()) {
    TRACE(LibHdfsApiSupport, ERROR, "NULL uri");
    return nullptr;
  }
  if (!uri.starts_with('/')) {
    std::string host;
    uint16_t port;
    // A URI that can't be parsed leaves the EINVAL from above. One without a host goes on below
    // like a plain path.
    if (ServerOfUri(std::string(uri).c_str(), &host, &port) != 0) return nullptr;
    if (!host.empty()) return connectCluster(host.c_str(), port, args, err);
  }
  // Only known after the library has started.
  *err = init(args.library);
  if (*err) return nullptr;
  bool isNamed = true;  // stays so for "/vexa/", whose name is empty
  const std::string cluster = parseClusterName(parsePath(uri), &isNamed);
  // "/vexa/NAME/file" connects by name, and a path that names no cluster goes to the default one.
  // For "/vexa/" the name is empty, which connectCluster refuses with EINVAL.
  return isNamed ? connectCluster(cluster.c_str(), args, err)
                 : connectCluster("default", 0, args, err);
}

// The errno is dropped, so the caller learns of a failure only by the null client.
VexClient* connectZelkToCluster(const char* cluster, const char* zelkCoreSitePath) {
  const InitArgs library = {.coreSitePath = zelkCoreSitePath, .numAsyncWorkThreads = 64};
  return connectCluster(cluster, {.library = library}, nullptr);
}

void TellNoConnection(const char* cluster, int err) {
  std::string why = STRERROR(err);
  FCClusterConfParser* const clusters = ccp.load(std::memory_order_acquire);
  // The default cluster's hosts explain EAGAIN only if the list doesn't have the wanted cluster.
  // Before the library has started, `clusters` can be null.
  if (err == EAGAIN && clusters && clusters->IsDefaultMissing() &&
      !clusters->LookupCluster(cluster)) {
    why = std::string("the host names of the default cluster, ") +
          clusters->GetDefaultClusterName() + ", can't be looked up";
  } else if (err == ENOENT) {
    const std::string home = VexaHome(), list = ClusterConfFileInUse();
    // Goes from the broadest cause to the narrowest, since a missing list says little when the
    // whole platform is absent. X_OK on a directory asks whether it may be entered.
    if (access(home.c_str(), X_OK) != 0) {
      why = "there is no platform at " + home + "; VEXA_HOME says where to look";
    } else if (access(list.c_str(), R_OK) != 0) {
      why = "its list of clusters, " + list + ", can't be read";
    } else {
      why = "a configuration file is missing in " + home + ", or " + list + " lacks the cluster";
    }
  }
  fprintf(stderr, "Cannot connect to cluster %s: %s (%d)\n", cluster ? cluster : "default",
          why.c_str(), err);
}

void ReleaseClient(VexClient* client, WhenUnused what) {
  ClientRegistry::Get().Release(client, what);
}

void RetainClient(VexClient* client) { ClientRegistry::Get().Retain(client); }

uint64_t NumberOfClient(const VexClient* client) { return ClientRegistry::Get().NumberOf(client); }

VexClient* RetainClient(uint64_t number) { return ClientRegistry::Get().Retain(number); }

}  // namespace vexa::fs
