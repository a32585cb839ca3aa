// Where the containers of a cluster are: which file servers have a copy, which of them is the
// master, and which binding reaches it.
//
// A file's id names its container. Before each request the engines in fileserver_call.h ask here
// for a server, and report afterwards what went wrong with it.
#pragma once

#include <array>
#include <cerrno>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/async/turns.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/quick_routes.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/server_table.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct ServerChoice {
  RpcBinding* binding = nullptr;
  ServerIdx serverId = 0;  // its row in the server table
  int err = 0;             // why there is no binding
  // It hasn't answered lately, but there is no other server; only for soft tries.
  bool markedDown = false;

  explicit operator bool() const { return binding != nullptr; }
};

// ---- The rules, without I/O ------------------------------------------------------------------

struct ReplicaState {
  ServerIdx server = 0;
  int position = 0;          // in the ZUVE's list
  bool usable = false;       // its row is valid and it isn't marked down
  int64_t lastEnodevMs = 0;  // when it last said that it doesn't have the container; 0: never
};
struct ContainerState {
  int numReplicas = 0;
  std::array<ReplicaState, 7> replicas;  // in order of preference
  ReplicaState master;                   // server 0: unknown
  bool onMasterFailover = false;         // for a while, all requests go to the new master
  // A replica has already said that it doesn't have the container.
  bool receivedEnodev = false;
};

// 0 when no server can be asked. Updates go to the master, and so do reads when no other copy is
// usable.
ServerIdx ChooseReplica(const ContainerState& container, bool isUpdate, int64_t nowMs);

// Until when the choice stays the same if nothing happens: a replica that didn't have the container
// is asked again after a minute.
int64_t ChoiceHoldsUntil(const ContainerState& container, int64_t nowMs);

// Whether the container's entry is useless once server `lost` is gone.
bool ShouldRemoveEntry(const ContainerState& container, bool isUpdate, ServerIdx lost);

// Which of a server's bindings a request for this container uses. `salt` differs between hosts, so
// that they use different ports; `turn` grows with each choice.
int ChooseBinding(int func, uint32_t cid, int numBindings, uint32_t salt, uint32_t turn);

// ----------------------------------------------------------------------------------------------

// One for each client, which owns it. Any thread may call it.
//
// An unknown container is looked up only once, however many threads need it: the others wait.
// "Blocks" below means that the call may ask the ZUVE and sleep, on a hard mount until a ZUVE
// answers.
//
// cidMtx_ and snapCidMapMtx_ are never held together, nor during requests, sleeps or the creation
// of bindings.
class CidCache {
 public:
  static constexpr int NumCacheEntries = 4096;
  static constexpr int MaxReplicas = std::tuple_size_v<decltype(ContainerState::replicas)>;

  CidCache(VexClient* client, std::string clusterName, ZuveClient* zuve, MountMode* mountMode);
  virtual ~CidCache();

  // Call it before other threads use the cache.
  void Init(const BindingOptions& options);
  // For a client that was given its root container together with the server. This entry is never
  // looked up and never dropped.
  void AddEntryForCid(uint32_t cid, const Server& server);

  // ---- Choosing a server

  // The binding for one request. For a snapshot's container, it is that of the read-write
  // container. Blocks.
  ServerChoice GetBinding(uint32_t cid, bool isUpdate, bool forceSoftMount = false);
  // The same, but err is EINPROGRESS when the ZUVE knows no server yet, and a hard mount has to ask
  // again later. For callers that can wait without a thread: hundreds of containers may be so.
  ServerChoice AskForBinding(uint32_t cid, bool isUpdate, bool forceSoftMount = false);
  // Without waiting: err is EINPROGRESS when GetBinding would have to ask the ZUVE or
  // report a server. For scheduler queues, which then call GetBinding on a worker.
  ServerChoice TryGetBinding(uint32_t cid, bool isUpdate);
  // The container's master as far as it is known, even if it is marked down; 0: unknown. Never
  // waits.
  ServerIdx MasterOf(uint32_t cid);
  // A certain replica, by its position in the ZUVE's list. Blocks.
  ServerChoice GetReplica(uint32_t cid, int position);
  // The tiering gateway with that id among those of the container's servers. When there is none,
  // both the binding and the error are missing. Blocks.
  ServerChoice GetSornGwBinding(uint32_t cid, int64_t gatewayId);
  // All bindings of the chosen server, for callers that spread their requests themselves. The array
  // is valid as long as the cache. Null with an errno in `err`. Blocks.
  const std::vector<RpcBinding*>* GetAllBindings(uint32_t cid, bool isUpdate, int* err);
  // The same for a server that was chosen before.
  const std::vector<RpcBinding*>* GetAllBindings(ServerIdx serverId) const {
    return &servers_[serverId].bindings;
  }
  bool IsServerAlive(ServerIdx serverId);
  // The engine tells of each request, and of each answer, whatever its status.
  void ServerAsked(ServerIdx serverId) { servers_[serverId].silence.Asked(); }
  void ServerAnswered(ServerIdx serverId) { servers_[serverId].silence.Answered(); }
  // False while the master is unknown.
  bool HasSilentMaster(uint32_t cid) {
    const ServerIdx master = MasterOf(cid);
    return master && servers_[master].silence.IsLongerThan(1000);
  }
  // Gets may hang although the server answers other requests, or while the container has no server.
  // `get` waits for rows there, or for a table's tablets; returns its error.
  template <typename F>
  int WatchGet(uint32_t cid, F get) {
    NoteWaitingGet(cid);
    const int err = get();
    if (err != EAGAIN) getSilences_[cid % getSilences_.size()].Answered();  // or it has given up
    return err;
  }
  // For a get that has to wait there before it is sent.
  void NoteWaitingGet(uint32_t cid) { getSilences_[cid % getSilences_.size()].Asked(); }
  // Whether a get for the container would probably have to wait for long.
  bool HoldsUpGets(uint32_t cid) {
    return HasSilentMaster(cid) || getSilences_[cid % getSilences_.size()].IsLongerThan(3000);
  }
  // Likewise for look-ups of tablets there, which may hang although the server answers gets.
  template <typename F>
  int WatchLookUp(uint32_t cid, F lookUp) {
    return WatchGet(Turns::Urgent(cid), lookUp);
  }
  bool HoldsUpLookUps(uint32_t cid) {
    return getSilences_[Turns::Urgent(cid) % getSilences_.size()].IsLongerThan(3000);
  }

  // ---- What was learned about a server or container

  void RemoveServer(uint32_t cid, ServerIdx serverId, bool isUpdate);
  // Tells the ZUVE that a container's master is gone, and stores the new one. 0, or an errno for
  // JudgeReport in reply_policy.h. Blocks.
  int ReportNodeFailure(uint32_t cid, const ServerChoice& failed);
  // Whether a living server other than the failed one is known as the container's master.
  bool HasNewMaster(uint32_t cid, ServerIdx failed);
  void HandleEnodevForCid(uint32_t cid, ServerIdx serverId, bool isUpdate);
  // A server says that it isn't the container's master. The next request asks the ZUVE, unless that
  // has named this server just now, or another one.
  void HandleEsrchForCid(uint32_t cid, ServerIdx serverId);
  // A server doesn't answer. The next request for each container of which it is the master asks the
  // ZUVE, which may have chosen another one.
  void ForgetContainersOf(ServerIdx master);
  // Also forgets the names of volumes whose root is there.
  void RemoveEntryForCid(uint32_t cid);

  // Takes a location from the reply to another request. False when it names no usable server.
  struct InfoOptions {
    bool isUpdate = false;  // the info has to name a master
    bool isMirror = false;
    const char* srcClusterName = nullptr;
    bool onMasterFailover = false;
    bool allowImpersonation = false;
    bool updateGwInfo = false;  // don't change known locations
    const char* from = "";      // for traces
  };
  bool AddContainerInfo(uint32_t cid, const zuve::ContainerInfo& info, const InfoOptions& options);
  // Takes servers that the caller knows, one address for each.
  bool AddEntriesForCid(uint32_t cid, const std::vector<IpAddr>& ips,
                        const std::vector<uint16_t>& ports, const char* from);
  void setNoDelete(uint32_t cid, bool noDelete);

  // ---- Snapshots: their containers are on the servers of the read-write ones

  static bool isSnapShot(uint32_t cid);
  void AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid);
  void RemoveSnapMapEntry(uint32_t snapCid);
  uint32_t GetRWCid(uint32_t snapCid);  // 0: not a snapshot, or unknown

  // ---- Facts about a container

  uint64_t GetVolIdForCid(uint32_t cid, int* err);  // 0 with an errno. Blocks
  uint64_t TryGetVolIdForCid(uint32_t cid);         // 0 unless it is known
  void SetVolIdForCid(uint32_t cid, uint64_t volId);
  bool IsMirror(uint32_t cid, int* err);    // Blocks
  bool TryIsMirror(uint32_t cid);           // false unless it is known already
  bool IsSnapOrMirror(uint32_t cid);        // for a mirror, false unless that is known
  std::string SourceCluster(uint32_t cid);  // of a mirror; empty unless it is known
  int ValidNumFileServers(uint32_t cid);

  struct HostPort {
    std::string host;  // empty when the ZUVE gave no name
    IpAddr ip;
    uint16_t port = 0;
  };
  // 0 or an errno. Blocks.
  int GetHostsPortsForCid(uint32_t cid, std::vector<HostPort>* replicas, HostPort* master);
  // Asks the ZUVE for these containers, even if they are known. Blocks.
  virtual int getContainerInfo(const std::vector<uint32_t>& cids,
                               zuve::ContainerLookupResponse* reply);

  // This host's place in the cluster, by which replicas are sorted.
  void SetTopology(std::string topology);
  std::string MyTopology();
  bool WantsTopology();  // it isn't set, or is old

  // Writes an entry to the trace, after a failed request.
  void DumpCidInfo(uint32_t cid);

  // ---- For operators (fs/client/util/client_debug.h): false when there is no such entry

  bool FillCidInfo(uint32_t cid, clientdebug::GetCidInfoResponse* info);
  bool ResetCidCacheEntry(uint32_t cid);     // the next request asks the ZUVE
  bool InvalidateServerEntry(uint32_t row);  // it isn't used any more

 protected:
  // With getContainerInfo, the calls to other classes, which tests replace.
  virtual int ReportToZuve(zuve::ContainerOnFileServerFailRequest* request,
                           zuve::ContainerOnFileServerFailResponse* reply);
  virtual std::vector<RpcBinding*> BindingsOf(const Server& server);
  virtual void ForgetVolumes(uint32_t cid);

 private:
  // A request to the ZUVE that is under way. Threads that need the same container wait for it.
  struct Lookup {
    CondVar changed;
    bool hasEnded = false;
    int err = 0;
    bool patient = false;  // asked on a hard mount: if it fails, waiting threads needn't try again
  };

  struct CidCacheEntry {
    uint32_t cid = 0;
    ContainerState state;  // `usable` is right only after Look()
    uint64_t volId = 0;
    int64_t filledMs = 0;
    bool noDelete = false;  // never expires and is never removed
    bool isSnap = false;
    bool isMirror = false;
    std::string srcCluster;
    ListLink<CidCacheEntry> lruLink;
  };

  // A location from the ZUVE, with bindings.
  struct Location {
    enum Nearness : uint8_t { kLocal, kRemote, kUnreachable };  // kUnreachable: for the ZUVE
    struct Replica {
      std::vector<RpcBinding*> bindings;
      std::string hostname;
      int position = 0;  // in the ZUVE's list
      Nearness nearness = kRemote;
      bool isMaster = false;
      std::shared_ptr<const GatewayInfo> gateway;
      std::vector<RpcBinding*> gatewayBindings;
    };
    std::vector<Replica> replicas;  // in order of preference
    std::vector<RpcBinding*> master;
    uint64_t volId = 0;
    bool isSnap = false;
    bool isMirror = false;
  };

  int LookUp(const std::vector<uint32_t>& cids, bool needsMaster,
             zuve::ContainerLookupResponse* reply);

  // ---- cidcache-lookup.cc: entries and how they are filled

  Location Locate(uint32_t cid, const zuve::ContainerInfo& info);
  // For a snapshot, the volume that it was taken of.
  static uint32_t VolumeOf(const zuve::ContainerInfo& info);
  // Stores this location for the container. Returns null, without a change, when it has no server.
  CidCacheEntry* Enter(uint32_t cid, const Location& location, bool exactly) VEXA_REQUIRES(cidMtx_);
  CidCacheEntry* FindOrMake(uint32_t cid) VEXA_REQUIRES(cidMtx_);
  CidCacheEntry* Find(uint32_t cid) VEXA_REQUIRES(cidMtx_);
  void Drop(CidCacheEntry* entry) VEXA_REQUIRES(cidMtx_);
  void MakeRoom() VEXA_REQUIRES(cidMtx_);
  bool LeadsSomewhere(const CidCacheEntry& entry, bool toMaster) const VEXA_REQUIRES(cidMtx_);
  // Whether the container exists, but the ZUVE knows no server for such requests yet: its master
  // was lost, or the whole cluster has restarted. Snapshots and mirrors never get a master.
  bool AwaitsServer(uint32_t cid, bool isUpdate) VEXA_REQUIRES(cidMtx_);
  // The container's entry, which is looked up if necessary; null with an errno. Releases the lock
  // while it asks the ZUVE or waits for another thread that does.
  CidCacheEntry* GetEntry(uint32_t cid, bool needsMaster, int* err) VEXA_REQUIRES(cidMtx_);
  int AskZuve(uint32_t cid) VEXA_REQUIRES(cidMtx_);
  int WaitForLookup(uint32_t cid, std::shared_ptr<Lookup> lookup) VEXA_REQUIRES(cidMtx_);
  bool AddLocation(uint32_t cid, const Location& location, const InfoOptions& options,
                   bool exactly);
  uint32_t ServedAs(uint32_t cid);  // the read-write container of a snapshot's

  // ---- cidcache-select.cc

  // The entry's present state.
  const ContainerState& Look(CidCacheEntry* entry) VEXA_REQUIRES(cidMtx_);
  ServerIdx Choose(CidCacheEntry* entry, bool isUpdate) VEXA_REQUIRES(cidMtx_);
  ServerChoice BindingAt(ServerIdx server, uint32_t cid);
  ServerChoice GatewayAmongServers(uint32_t cid, int64_t gatewayId);
  ServerChoice QuickBinding(uint32_t cid, bool isUpdate);
  void MarkAlive(ServerIdx server) VEXA_REQUIRES(cidMtx_);

  VexClient* const client_;
  const std::string clusterName_;
  ZuveClient* const zuve_;
  MountMode* const mountMode_;
  BindingOptions bindingOptions_;
  int selectFunc_ = 0;
  uint32_t salt_ = 0;

  QuickRoutes quick_;
  ServerTable servers_;                    // changed under cidMtx_
  std::array<Silence, 4096> getSilences_;  // by container; a few may share one

  Mutex cidMtx_;  // innermost
  std::unordered_map<uint32_t, std::unique_ptr<CidCacheEntry>> entries_ VEXA_GUARDED_BY(cidMtx_);
  std::unordered_map<uint32_t, std::shared_ptr<Lookup>> lookups_ VEXA_GUARDED_BY(cidMtx_);
  // Entries that can be removed, the least recently used first.
  LinkedList<CidCacheEntry, &CidCacheEntry::lruLink> lru_ VEXA_GUARDED_BY(cidMtx_);
  std::string myTopology_ VEXA_GUARDED_BY(cidMtx_);
  int64_t myTopologyLastRefreshedMs_ VEXA_GUARDED_BY(cidMtx_) = 0;

  Mutex snapCidMapMtx_;  // innermost
  std::unordered_map<uint32_t, uint32_t> snapCidMap_ VEXA_GUARDED_BY(snapCidMapMtx_);
};

}  // namespace vexa::fs
