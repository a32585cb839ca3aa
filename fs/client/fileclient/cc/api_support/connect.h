// From the name of a cluster, a host, a URI or a path to the cluster's client. All who connect to a
// cluster share its client; each connect is given back with ReleaseClient.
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
  InitArgs library = {};     // when it starts with this connect
  bool newInstance = false;  // a client of one's own
  bool isSornGateway = false;

  // Those of the object-store gateway.
  static ConnectArgs OfZelk();
};

// They start the library first. Null with an errno in `err`, which may be null: ENOENT for an
// unknown cluster. They reach the cluster, so they can take long.
VexClient* connectCluster(const char* cluster, const ConnectArgs& args, int* err);
// By one of its ZUVE servers, which needn't be known yet. With port 0 the host is the cluster's
// name, and "default" the first cluster of the list.
VexClient* connectCluster(const char* host, uint16_t port, const ConnectArgs& args, int* err);

// For hosts that have started the library with options of their own, and know servers of the
// cluster. One that no list knows gets a client of the caller's own: see kKeepShared.
VexClient* connectWithOptions(VexClient::Options options, int* err);
// A client of the cluster's key-value stores, whose options bring their root container and its
// server: ENOENT for a cluster that no list knows. It is apart from the others, and those who want
// it share the root of the first one.
VexClient* connectKvStores(VexClient::Options options, int* err);

// Has the default cluster tell the clusters of its group: they are found once the cluster list is
// read again. 0, -1 without a default cluster that can be asked, or an errno. The library has to
// have started.
int UpdateClustersFromGNS();
VexClient* connectPath(std::string_view uri, int* err, const ConnectArgs& args = {});
// For gateways that bring their own core-site file.
VexClient* connectZelkToCluster(const char* cluster, const char* zelkCoreSitePath);
// For tables: "host:port,host,...", or "default".
VexClient* connectVexaDBCluster(const char* hosts, int* err);
// The same, but for null, which is the default cluster: that needs no conf/dbclient.conf.
VexClient* connectVexaDBClusterDefault(const char* hosts, int* err);

// For the C APIs, when one of these has failed: one line on standard error that says why. Most
// programs end then.
void TellNoConnection(const char* cluster, int err);

// One user less. When he was the last, the client is destroyed, or kept for the next connect until
// it has been idle for an hour.
enum class WhenUnused {
  kKeep,
  kKeepShared,  // but destroyed when it was somebody's own
  kPurge
};
void ReleaseClient(VexClient* client, WhenUnused what = WhenUnused::kKeep);
// One user more of a client that is there: ReleaseClient gives it back.
void RetainClient(VexClient* client);
// For programs that may come with a client that they have given back: its number, which no other
// client of the process gets. Null when it has gone.
uint64_t NumberOfClient(const VexClient* client);
VexClient* RetainClient(uint64_t number);

// For a cluster of the list, with the settings of this process.
VexClient::Options ClientOptions(const ClusterConfEntry& cluster);
// Only what the settings say.
VexClient::Options ClientOptions(const VexClientInitParams& params);

// All clients of the process. Any thread may call it.
class ClientRegistry {
 public:
  static ClientRegistry& Get();

  // The cluster's client, made if need be. Others who want it meanwhile wait; other clusters don't
  // matter. A client of one's own may have served somebody before.
  VexClient* Acquire(const VexClient::Options& options, bool newInstance, int* err);
  void Retain(VexClient* client);
  uint64_t NumberOf(const VexClient* client);  // 0 for none
  VexClient* Retain(uint64_t number);
  void Release(VexClient* client, WhenUnused what);

  // Clients that nobody has used for half an hour stop waiting for dead servers; after an hour they
  // go.
  void DestroyUnused();
  void StartCleaner(int periodSec);  // of a thread that does it

  // Calls `f` on some live client, which stays for the time of the call; false without any.
  bool WithAnyClient(void (*f)(VexClient& client, void* arg), void* arg);

  size_t NumClients();

 private:
  struct Entry;
  using Entries = std::vector<std::unique_ptr<Entry>>;

  Entry* Find(const VexClient* client) VEXA_REQUIRES(mtx_);
  std::unique_ptr<Entry> Remove(const Entry* entry) VEXA_REQUIRES(mtx_);

  // Innermost. Clients are made and destroyed without it.
  Mutex mtx_;
  CondVar changed_;
  Entries entries_ VEXA_GUARDED_BY(mtx_);
  uint64_t lastNumber_ VEXA_GUARDED_BY(mtx_) = 0;
  bool cleanerStarted_ VEXA_GUARDED_BY(mtx_) = false;
};

// ---- Paths and URIs, as text -----------------------------------------------------------------

// The path in a "vexafs://host:port/path" or a plain path. Empty when there is none.
std::string_view parsePath(std::string_view uri);
// One slash for many, none at the end. EINVAL for an empty path.
int normalize(std::string* path);
// The cluster that a path names with "/vexa/NAME", or the default one.
std::string parseClusterName(std::string_view uri, bool* uriHasCluster = nullptr);

// Where relative paths begin; one for the process. "$USERNAME" stands for the process's user.
int setWorkingDirectory(std::string_view path);
std::string getWorkingDirectory();

}  // namespace vexa::fs
