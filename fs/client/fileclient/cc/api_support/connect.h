// Finds the client of a cluster by the cluster's name, a host, a URI or a path. All connections to
// a cluster share its client. Each connect has to be followed by a ReleaseClient. The code is in
// connect.cc, client_registry.cc and uri.cc.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

struct VexClientInitParams;  // options.h

struct ConnectArgs {
  InitArgs library = {};     // used if this connect starts the library
  bool newInstance = false;  // a client that isn't shared
  bool isSornGateway = false;

  // For the object-store gateway.
  static ConnectArgs OfZelk();
};

// These start the library first. Null with an errno in `err`, which may be null: ENOENT for an
// unknown cluster, or EAGAIN while the default cluster can't be asked about it or has host names
// that can't be looked up. Without a ticket for that question, its error. They contact the cluster,
// so they can take long.
VexClient* connectCluster(const char* cluster, const ConnectArgs& args, int* err);
// Finds the cluster by one of its ZUVE servers, which needn't be known yet. With port 0, `host` is
// the cluster's name, or "default" for the first cluster of the list.
VexClient* connectCluster(const char* host, uint16_t port, const ConnectArgs& args, int* err);

// For hosts that have started the library with options of their own, and know servers of the
// cluster. For a cluster that isn't in the list, the caller gets a client of its own: see
// kKeepShared.
VexClient* connectWithOptions(VexClient::Options options, int* err);
// Gets a client for the cluster's key-value stores. The options name their root container and its
// server: ENOENT for a cluster that isn't in the list. This client is separate from others of the
// cluster, and all who connect to it share the root of the first one.
VexClient* connectKvStores(VexClient::Options options, int* err);

// Asks the default cluster for the clusters of its group, which are found once the cluster list is
// read again. 0 or an errno, as from AskDefaultCluster.
int UpdateClustersFromGNS();
VexClient* connectPath(std::string_view uri, int* err, const ConnectArgs& args = {});
// For gateways that bring their own core-site file.
VexClient* connectZelkToCluster(const char* cluster, const char* zelkCoreSitePath);
// For tables: "host:port,host,...", or "default".
VexClient* connectVexaDBCluster(const char* hosts, int* err);
// The same, except that null means the default cluster, for which no conf/dbclient.conf is needed.
VexClient* connectVexaDBClusterDefault(const char* hosts, int* err);

// For the C APIs: when one of these has failed, prints the reason in one line on standard error.
// Most programs end then.
void TellNoConnection(const char* cluster, int err);

// Gives back one use of the client. After the last one, the client is destroyed, or kept for the
// next connect until it has been idle for an hour.
enum class WhenUnused {
  kKeep,
  kKeepShared,  // but destroy it if it wasn't shared
  kPurge
};
void ReleaseClient(VexClient* client, WhenUnused what = WhenUnused::kKeep);
// Adds a use of an existing client; ReleaseClient gives it back.
void RetainClient(VexClient* client);
// For programs that may come back with a released client. The number is never used for another
// client of the process. Null when the client is gone.
uint64_t NumberOfClient(const VexClient* client);
VexClient* RetainClient(uint64_t number);

// Options for a cluster of the list, with the settings of this process.
VexClient::Options ClientOptions(const ClusterConfEntry& cluster);
// Options from the settings only.
VexClient::Options ClientOptions(const VexClientInitParams& params);

// All clients of the process. Any thread may call it.
class ClientRegistry {
 public:
  static ClientRegistry& Get();

  // Finds the cluster's client, or makes it. Other callers that need the same client wait for that,
  // and fail with the same error; those for other clusters don't. With `newInstance`, the client
  // isn't shared, but an earlier user may have released it.
  VexClient* Acquire(const VexClient::Options& options, bool newInstance, int* err);
  void Retain(VexClient* client);
  uint64_t NumberOf(const VexClient* client);  // 0 for none
  VexClient* Retain(uint64_t number);
  void Release(VexClient* client, WhenUnused what);

  // Clients that have been unused for half an hour stop waiting for dead servers; after an hour
  // they are destroyed.
  void DestroyUnused();
  void StartCleaner(int periodSec);  // starts a thread that does this regularly

  // Calls `f` with some existing client, which isn't destroyed during the call. False when there is
  // none.
  bool WithAnyClient(void (*f)(VexClient& client, void* arg), void* arg);

  size_t NumClients();

 private:
  struct Entry;
  using Entries = std::vector<std::unique_ptr<Entry>>;

  Entry* Find(const VexClient* client) VEXA_REQUIRES(mtx_);
  std::unique_ptr<Entry> Remove(const Entry* entry) VEXA_REQUIRES(mtx_);

  // Innermost. Not held while clients are made or destroyed.
  Mutex mtx_;
  CondVar changed_;
  Entries entries_ VEXA_GUARDED_BY(mtx_);
  uint64_t lastNumber_ VEXA_GUARDED_BY(mtx_) = 0;
  bool cleanerStarted_ VEXA_GUARDED_BY(mtx_) = false;
};

// ---- Paths and URIs, as text -----------------------------------------------------------------

// The path in "vexafs://host:port/path", or a plain path. Empty when there is none.
std::string_view parsePath(std::string_view uri);
// Reduces repeated slashes to one, and removes those at the end. EINVAL for an empty path.
int normalize(std::string* path);
// The cluster that a path names by "/vexa/NAME", or the default one.
std::string parseClusterName(std::string_view uri, bool* uriHasCluster = nullptr);

// Where relative paths begin; one for the process. "$USERNAME" stands for the process's user.
int setWorkingDirectory(std::string_view path);
std::string getWorkingDirectory();

}  // namespace vexa::fs
