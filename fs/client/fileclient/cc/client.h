// The client of one cluster. Everything that the library does with the cluster starts from this
// object.
//
// It owns the parts below and what they share; operations on files are functions that take it, in
// the headers named after their task (open.h, create.h, readrpc.h).
//
// Locks of the client layer. Each class says how its own are ordered. While one is held, no lock of
// another class is taken, except those marked as innermost and those of fs/common. Two kinds come
// before all of these:
//   InodePlus::streamMtx_, held for a whole read or write, also while that waits for servers
//   locks of layers above, such as a consumer's
// No other lock of this layer is held during a remote call, a sleep, a callback, or the release of
// an object of another owner.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/fid.h"
#include "fs/common/lazyparts.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct PolicyCaches;  // policies.h
class ClientNode;     // client_node.h
class ClientThreads;  // client_threads.h
class MemGuard;       // mem_guard.h
class ClientTicket;   // client_ticket.h
class VolCache;       // volcache.h
class PathCache;      // lru_caches.h
class VolumeCache;

// The user in the credentials of a request.
struct CredsFor {
  IdentityRef user = {};                 // null: the thread's user
  const char* username = nullptr;        // instead of `user`
  SetattrMsg* owner = nullptr;           // receives uid and gid, for the owner of a new file
  const uint64_t* clusterOps = nullptr;  // rights to claim besides the user's own
};

// An object that a higher layer keeps with a client, such as the flusher of buffered rows. The
// client owns it and knows nothing else about it.
//
// The destructor ends everything that still runs for it, and waits for that. The client's own parts
// and the extensions of lower layers still exist then, but its periodic threads have ended.
class ClientExtension {
 public:
  ClientExtension() = default;
  virtual ~ClientExtension() = default;
  ClientExtension(const ClientExtension&) = delete;
  ClientExtension& operator=(const ClientExtension&) = delete;
};

// Created and kept by the registry (api_support/connect.h), and shared by all connections to the
// cluster. Any thread may use it. It must not be destroyed before its users are done; its own
// background work ends with it.
class VexClient {
 public:
  struct Options {
    std::string clusterName = {};
    std::vector<ZuveAddress> zuves = {};
    std::string tokenPath = {};  // the file with a single-sign-on token; may be empty
    bool dontCache = false;
    bool disableDirentCache = false;
    bool useSingleBrennPort = false;
    bool setSeperateAuditPath = false;
    // A client of the key-value store gives its root container and the server that has it.
    bool isKvStoreClient = false;
    uint32_t rootCid = 0;
    const Server* rootCidServer = nullptr;
  };

  // Connects to the cluster and finds its root. After a failure, returns null, with an errno in
  // `err`.
  static std::unique_ptr<VexClient> GetClient(const Options& options, int* err);
  // A client that isn't connected. It knows its user and can fill in credentials; its only parts
  // are uidCache and threads. GetClient starts from it.
  explicit VexClient(const Options& options);
  ~VexClient();

  // ---- Its parts

  ZuveClient& zuve() { return *zuve_; }
  CidCache& cidCache() { return *cidCache_; }
  VolumeLookup& volumes() { return *volumes_; }
  InodeTab& itab() { return *itab_; }
  NameCaches& names() { return *names_; }
  PathCache& pathCache() { return *pathCache_; }
  VolumeCache& volumeCache() { return *volumeCache_; }
  VolCache& tiers() { return *tiers_; }
  UidCache& uidCache() { return *uidCache_; }
  std::shared_ptr<UidCache> uidCacheRef() { return uidCache_; }
  PolicyCaches& policies() { return *policies_; }
  Fidmap& fidmap() { return *fidmap_; }
  IdleFlusherList& idleFlusher() { return *idleFlusher_; }
  ClientThreads& threads() { return *threads_; }
  MemGuard& memGuard() { return *memGuard_; }
  ClientNode& node() { return *node_; }
  ClientTicket* ticket() { return ticket_.get(); }  // null on clusters without security
  MountMode& mountMode() { return mountMode_; }
  const MountMode& mountMode() const { return mountMode_; }

  // Extensions of higher layers, in the order of the layers. Each is null until it is first needed:
  //   Tiers& Tiers::Of(VexClient& client) {
  //     ClientExtension* e = client.extension(VexClient::kTiers);
  //     if (!e) e = client.SetExtension(VexClient::kTiers, std::make_unique<Tiers>(client));
  //     return static_cast<Tiers&>(*e);
  //   }
  enum ExtensionKind { kTables, kIndexSync, kVcdMaps, kTiers, kNumExtensions };
  ClientExtension* extension(ExtensionKind kind) const { return extensions_.Get(kind); }
  // Returns the extension that is in place afterwards: another one if another thread was first.
  ClientExtension* SetExtension(ExtensionKind kind, std::unique_ptr<ClientExtension> extension) {
    return extensions_.Set(kind, std::move(extension));
  }

  // ---- The cluster

  const std::string& clusterName() const { return options_.clusterName; }
  uint64_t clusterId() const { return clusterId_; }  // hash of the cluster's name
  // "/vexa/NAME": the cluster's root among all clusters.
  const std::string& clusterPath() const { return clusterPath_; }
  bool securityEnabled() const { return securityEnabled_; }
  const Options& options() const { return options_; }

  // Directory 16.2 of the root container. Asks the ZUVE again when the answer is old.
  Fid GetRootFid();
  // False when GetRootFid would have to ask. For threads that mustn't wait.
  bool TryGetRootFid(Fid* root);
  static Fid VolumeRootFid(uint32_t rootCid) { return {rootCid, 16, 2}; }

  // The server that has the master of this container, as a row of cidCache; 0: unknown. For lower
  // layers. FindMasterOf may wait for the ZUVE, and is false if the ZUVE has to be asked again
  // later because it knows no server yet.
  int MasterOf(uint32_t cid);
  bool FindMasterOf(uint32_t cid, int* master);
  bool HasSilentMaster(uint32_t cid);

  int clientClass() const { return class_.load(std::memory_order_relaxed); }  // server_address.h
  void SetClientClass(int bits) { class_.store(bits, std::memory_order_relaxed); }
  // The address of the coordination service, and when (clk::MonoMs) the cluster told it. Empty
  // until then.
  std::string zkConnectString(int64_t* toldMs = nullptr);
  void SetZkConnectString(std::string text);

  // ---- For whom it acts

  // Fills in `creds`. Returns 0; EINVAL for a user who can't be resolved; ENOENT when the ticket
  // doesn't cover the user. After an error, the request must not be sent. May wait for a look-up of
  // the user.
  int AddCredentials(CredentialsMsg* creds, const CredsFor& who = {});
  // Whether AddCredentials would wait for such a look-up, if the user isn't given by name. For
  // threads that must not wait.
  bool MustAskForUser(const Identity* user);
  // The uid that these credentials will have; it is the key of some caches.
  int GetCallerUid(uint32_t* uid, const CredsFor& who = {});

  ClientIdentityRef identity();
  // Takes user and rights from the cluster's ticket. 0 or an errno; after an error, the old ones
  // stay.
  int UpdateCredentials();
  // The type of key that seals requests to the ZUVE.
  ServerKeyType keyForZuve() const { return keyForZuve_; }
  // On clusters without security, the machine's administrator decides which users may act for
  // others.
  bool UserValidForOperation(uint32_t uid, const std::string& userName);
  bool resolveUserAtZUVE();
  int GetUserCreds(const char* username, const char* groupname, uint32_t* uid, uint32_t* gid);

  // ---- What the cluster's servers support. The engines clear these flags when a server doesn't
  // know a procedure. They are only hints, so a lost update is harmless.

  std::atomic<bool> useSUProc{true};  // 124, 125 rather than 12, 2
  std::atomic<bool> supportRdmaTransport{true};
  // Newer features of streams. The attributes of each table tell whether they are supported.
  std::atomic<bool> dbStreamsV6SupportEnabled{false};
  std::atomic<bool> dbStreamsV6dot1SupportEnabled{false};
  bool UseMCProc();  // 122, 123 rather than 22, 23; tried again after 8192 calls without
  void ClearUseMCProc();

  // ---- Settings by the programs that use it

  // Each open from Java sets these two again.
  std::atomic<bool> setSeperateAuditPath{false};  // see Options
  std::atomic<bool> asyncSubscriptionCallbackEnabled{false};
  // The server part of the URIs that Java makes for its files. Only the first text that was set is
  // kept.
  std::string authority();
  void SetAuthority(std::string text);

  std::atomic<bool> isFuseClient{false};
  std::atomic<bool> isSornGateway{false};
  // The process is this machine's host-statistics service.
  std::atomic<bool> isHostStats{false};
  std::atomic<bool> forceLocalResolution{false};  // of users

  // Set by the destructor; the client's threads check it and stop.
  bool closeInProgress() const { return closeInProgress_.load(std::memory_order_acquire); }

 private:
  int Init();
  int ReachCluster();
  int PopulateServerTicketAndKey();

  void SetIdentity(ClientIdentityRef self);
  // AddCredentials for different kinds of users.
  int AddNamedUser(CredentialsMsg* creds, const char* name, SetattrMsg* owner);
  int AddOtherUser(CredentialsMsg* creds, const Identity& user, bool scoped, SetattrMsg* owner);
  int FindUser(const char* name, Identity* user);
  bool ActsForItself(const ClientIdentity& self, const Identity* user) const;

  Options options_;
  std::string clusterPath_;
  uint64_t clusterId_ = 0;
  bool securityEnabled_ = false;
  ServerKeyType keyForZuve_{};
  MountMode mountMode_;
  std::atomic<bool> closeInProgress_{false};
  std::atomic<int> class_{1};
  std::atomic<bool> useMCProc_{true};
  std::atomic<int> numOldRWProc_{0};

  // All threads read these for every path.
  std::atomic<uint32_t> ownUid_{0};  // of identity_
  std::atomic<uint32_t> rootCid_{0};
  std::atomic<int64_t> rootCidRefreshedMs_{0};

  Mutex mtx_;  // innermost: nothing is called under it
  ClientIdentityRef identity_ VEXA_GUARDED_BY(mtx_);
  int64_t lastImpersonationCheckMs_ VEXA_GUARDED_BY(mtx_) = 0;
  std::string zkConnectString_ VEXA_GUARDED_BY(mtx_);
  int64_t zkToldMs_ VEXA_GUARDED_BY(mtx_) = 0;
  std::string authority_ VEXA_GUARDED_BY(mtx_);

  // Each part uses those above it, so they are destroyed in reverse order. The threads are joined
  // first.
  std::unique_ptr<ZuveClient> zuve_;
  std::unique_ptr<CidCache> cidCache_;
  std::unique_ptr<VolumeLookup> volumes_;
  std::shared_ptr<UidCache> uidCache_;
  std::unique_ptr<PolicyCaches> policies_;
  std::unique_ptr<PathCache> pathCache_;
  std::unique_ptr<VolumeCache> volumeCache_;
  std::unique_ptr<VolCache> tiers_;
  std::unique_ptr<InodeTab> itab_;
  std::unique_ptr<NameCaches> names_;
  std::unique_ptr<Fidmap> fidmap_;
  std::unique_ptr<IdleFlusherList> idleFlusher_;
  std::unique_ptr<MemGuard> memGuard_;
  std::unique_ptr<ClientNode> node_;
  std::unique_ptr<ClientTicket> ticket_;
  std::unique_ptr<ClientThreads> threads_;
  LazyParts<ClientExtension, kNumExtensions> extensions_;
};

}  // namespace vexa::fs
