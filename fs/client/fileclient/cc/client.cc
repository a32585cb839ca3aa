/*
 * Builds one cluster's client, connects it, shuts it down, and answers the basic questions about
 * the cluster's root, container masters and preferred procedures. GetClient runs the constructor,
 * which settles identity, cluster id and key type, and then Init, which creates the parts, reaches
 * the cluster and starts the background threads in that order. The parts hold plain pointers to
 * each other and to the client, so creation and shutdown order both matter. After start-up the
 * root container, its refresh time and the procedure hints are atomics, while the texts that can
 * change are copied in and out under mtx_.
 */
#include "fs/client/fileclient/cc/client.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "baseutils/src/cc/securityhelper.h"
#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/policies.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/node/client_node.h"
#include "fs/client/fileclient/cc/node/mem_guard.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/volcache.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/users/client_ticket.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/client/fileclient/cc/users/user_info.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcheader.h"
#include "fs/rpc/rpcthr.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {

static const VexaClusterDefaults& ClusterDefaults() {
  return VexaClusterDefaults::default_instance();
}

VexClient::VexClient(const Options& options)
    : options_(options),
      uidCache_(std::make_shared<UidCache>()),
      threads_(std::make_unique<ClientThreads>(this)) {
  setSeperateAuditPath = options_.setSeperateAuditPath;
  const std::string& name = options_.clusterName;
  std::shared_ptr<ClientIdentity> self = ProcessIdentity();
  // Without a name the id stays 0, the path stays empty, security counts as off, and the
  // impersonation check is skipped.
  if (!name.empty()) {
    clusterId_ = MurmurHash64A(name.data(), static_cast<int>(name.size()), 0x7fffffff);
    clusterPath_ = "/vexa/" + name;
    securityEnabled_ =
        Security::GetSecurityInstance()->vexaClusterOptions_.IsSecurityEnabled(name.c_str());
    if (!securityEnabled_) CheckImpersonation(self.get());
  }
  // Set even if no check ran above, so the time is counted from construction in every case.
  lastImpersonationCheckMs_ = clk::MonoMs();
  SetIdentity(std::move(self));
  if (securityEnabled_) RememberRightOnDefaultCluster(*this);
  // Both conditions must hold for ZuveKey; an NFS4 client on a cluster without security still gets
  // ServerKey.
  keyForZuve_ = securityEnabled_ && g_clientSettings.isNfs4Client ? ServerKeyType::ZuveKey
                                                                  : ServerKeyType::ServerKey;
}

// Also runs for a client that was never connected or whose Init failed midway, hence the null
// checks. The extensions go while the client's parts still exist, and buffered data is flushed
// before the members are destroyed.
VexClient::~VexClient() {
  TRACE(Client, DEBUG, "Client of cluster %s closes", clusterName().c_str());
  // Must precede StopAll: the threads poll this flag to learn that they should end.
  closeInProgress_.store(true, std::memory_order_release);
  threads_->StopAll();
  extensions_.Clear();
  if (idleFlusher_) idleFlusher_->StopAndFlush();
  // Pending unlinks come back through the callback that Init gave to itab_, which uses this
  // client, so they have to finish before any member goes away.
  if (itab_) itab_->WaitForUnlinks();
}

std::unique_ptr<VexClient> VexClient::GetClient(const Options& options, int* err) {
  // If Init fails, this pointer destroys the half-built client on return.
  std::unique_ptr<VexClient> client(new VexClient(options));
  *err = client->Init();
  if (*err == 0) return client;
  TRACE(Client, ERROR, "Failed to initialize client for cluster %s, error %d",
        options.clusterName.c_str(), *err);
  return nullptr;
}

int VexClient::Init() {
  const ActAs self(nullptr);  // not the user whom the thread has served last
  if (securityEnabled_) {
    // Clients that serve other users have tickets of their own.
    const bool honoursToken = !options_.isKvStoreClient && !g_clientSettings.isNfs4Client &&
                              access(options_.tokenPath.c_str(), R_OK) == 0;
    // Started before the ZUVE client and the caches exist, so Start can't rely on those parts.
    ticket_ = std::make_unique<ClientTicket>(this, honoursToken ? options_.tokenPath : "");
    if (const int err = ticket_->Start()) return err;
  }
  // Services get their ticket's user only later, and keep shared memory.
  if (identity()->user->uid != getuid()) g_clientSettings.configuredLocalIO = false;
  uidCache_->init(
      [this](uint32_t uid, uint32_t limitMs, UserInfo* user) {
        // The uid that comes back is dropped; the cache receives only the user's data and the
        // return code.
        uint32_t foundUid = 0;
        return GetUserInfoFromZUVE(*this, nullptr, uid, &foundUid, user, limitMs);
      },
      [this] { return resolveUserAtZUVE(); });  // a new ticket can change it

  const std::string& name = options_.clusterName;
  const bool dontCache = options_.dontCache;
  // From here each part gets raw pointers to earlier ones, so moving a line up could hand over
  // null. The ZUVE client and cidCache_ share mountMode_ by address, which is how a later change
  // in ReachCluster gets to both.
  zuve_ = std::make_unique<ZuveClient>(this, name, &mountMode_);
  cidCache_ = std::make_unique<CidCache>(this, name, zuve_.get(), &mountMode_);
  volumes_ = std::make_unique<VolumeLookup>(this, zuve_.get(), cidCache_.get(), dontCache);
  policies_ = std::make_unique<PolicyCaches>();
  pathCache_ = std::make_unique<PathCache>();
  volumeCache_ = std::make_unique<VolumeCache>();
  tiers_ = std::make_unique<VolCache>(this);
  itab_ = std::make_unique<InodeTab>(this,
                                     [this](const HiddenFile& file) { UnlinkHidden(*this, file); });
  // Turning off all caching also turns off the dirent cache: dontCache gives (true, true),
  // disableDirentCache alone gives (false, true).
  names_ = std::make_unique<NameCaches>(itab_.get(), dontCache,
                                        dontCache || options_.disableDirentCache);
  fidmap_ = std::make_unique<Fidmap>(this);

  memGuard_ = std::make_unique<MemGuard>();
  node_ = std::make_unique<ClientNode>(this);

  // The idle flusher and the monitor thread are started only after this succeeds, so a failed
  // connection has neither to stop.
  if (const int err = ReachCluster()) return err;
  // With a given root server the guard object exists but is left uninitialized.
  if (!options_.rootCidServer) {
    if (const int err = memGuard_->Init()) return err;
  }
  idleFlusher_ = std::make_unique<IdleFlusherList>(this);
  idleFlusher_->StartIdleFlusherThread();
  threads_->StartMonitorThread();
  return 0;
}

// Services start with nothing else, and get their other tickets from the ZUVE.
static bool HasServerTicket(const std::string& cluster) {
  TicketAndKey ticket;
  return Security::GetSecurityInstance()->GetTicketAndKeyForCluster(
             ServerKeyType::ZuveKey, cluster.c_str(), &ticket) == 0 &&
         Security::IsTicketAndKeyUsable(ticket);
}

// Finds the root container in one of two ways: from the server given in the options, or by asking
// the ZUVE for the volume with the default root name. rootCid_ is stored at the very end, so it
// stays 0 after an error.
int VexClient::ReachCluster() {
  const BindingOptions bindings = {.clusterName = options_.clusterName,
                                   .useSingleBrennPort = options_.useSingleBrennPort,
                                   .numRpcThreads = RpcThr::numRpcThrServers()};
  cidCache_->Init(bindings);
  const bool rootIsGiven = options_.rootCidServer != nullptr;
  ServerKeyType zuveKey = keyForZuve_;
  // Connections keep the cluster's name and the type of key. If the name is only an address, for
  // which there is no ticket, they would fail clients that know the right name later.
  if (securityEnabled_ && !rootIsGiven && !options_.zuves.empty() &&
      SecurityHelper::CheckTicketPresence(clusterName().c_str(), keyForZuve_) != 0) {
    if (!HasServerTicket(clusterName())) {
      TRACE(Client, ERROR,
            "RPC to ZUVE failed since there is no ticket to reach ZUVE. Use vexalogin to obtain a "
            "ticket and retry. Cluster %s",
            clusterName().c_str());
      return ErrNoTicket;
    }
    // Changes the key for this connection only. keyForZuve_ keeps its value, and
    // PopulateServerTicketAndKey still uses that one.
    zuveKey = ServerKeyType::ZuveKey;
  }
  // Skipped only when the root server is given and no ZUVE is listed.
  if (!rootIsGiven || !options_.zuves.empty()) {
    if (const int err = zuve_->Init(options_.zuves, zuveKey)) return err;
  }
  uint32_t rootCid = options_.rootCid;
  if (rootIsGiven) {
    if (rootCid == 0 || options_.rootCidServer->ips().empty()) return EINVAL;
    // There may be no ZUVE to ask for locations again, and no other server to use.
    if (!options_.isKvStoreClient) g_clientSettings.expireCidCacheInSecs = 0;
    mountMode_.Set(true);
    cidCache_->AddEntryForCid(rootCid, *options_.rootCidServer);
    // The given container has served its purpose as a cache entry; the root used from now on is
    // one above rwcontainermin, whatever id was passed.
    if (options_.isKvStoreClient) rootCid = ClusterDefaults().rwcontainermin() + 1;
  } else {
    VolumeRoot root;
    if (const int err = volumes_->LearnClusterRoot(ClusterDefaults().clusterrootname(), &root)) {
      return err;
    }
    // Switched only once the root is found, so the look-up above still runs in the earlier mode.
    mountMode_.MakeHard();
    rootCid = root.fid.cid;
    if (const int err = PopulateServerTicketAndKey()) {
      TRACE(Client, ERROR, "Error %d returned during population of server ticket and key.", err);
      return err;
    }
    // A service has its own ticket only now, and may have got it through another client.
    if (securityEnabled_) {
      if (const int err = UpdateCredentials()) return err;
    }
  }
  rootCid_ = rootCid;
  rootCidRefreshedMs_ = clk::MonoMs();
  return 0;
}

int VexClient::PopulateServerTicketAndKey() {
  if (!securityEnabled_) return 0;
  std::vector<RpcBinding*> bindings;
  for (const ZuveAddress& zuve : options_.zuves) {
    RpcBindingRequest request;
    for (const IpAddr& ip : zuve.ips) ip.toIPAddress(request.add_ip());
    // An address without any IP gives no binding to ask, so it is left out.
    if (request.ip().empty()) continue;
    request.set_port(zuve.port);
    request.set_clustername(options_.clusterName);
    request.set_flags(kRpcInternal | kRpcExternal | kRpcClient | kRpcAnonDontGrow);
    request.set_keytype(keyForZuve_);
    bindings.push_back(RpcBinding::GetBindingTo(request));
  }
  return SecurityHelper::PopulateVexaServerKeyAwait(ZuvesBehind(std::move(bindings)),
                                                    options_.clusterName);
}

// Fills in `root` even when it returns false, so the caller then holds the last known value, which
// may be out of date.
bool VexClient::TryGetRootFid(Fid* root) {
  *root = VolumeRootFid(rootCid_);
  if (options_.rootCidServer) return true;
  // Widened before multiplying: 30 days are 2,592,000 s, and the 2,592,000,000 ms would overflow a
  // 32-bit int.
  const int64_t lifetimeMs = int64_t{1000} * g_clientSettings.expireCidCacheInSecs;
  // A lifetime of 0 means that the root never gets old. With 300 s, an age of 300,000 ms is still
  // fresh and 300,001 ms is old.
  const bool isOld = lifetimeMs != 0 && clk::MonoMs() - rootCidRefreshedMs_ > lifetimeMs;
  return !isOld && !options_.dontCache;
}

Fid VexClient::GetRootFid() {
  Fid known;
  if (TryGetRootFid(&known)) return known;
  rootCidRefreshedMs_ = clk::MonoMs();  // meanwhile other threads use the old value
  VolumeRoot root;
  // Failure isn't reported: the old root is returned, and because the time was renewed before
  // asking, it normally counts as fresh for another whole lifetime. With dontCache, the next call
  // asks again anyway.
  const int err = volumes_->GetCidForVolume({.name = ClusterDefaults().clusterrootname(),
                                             .type = VolLinkAttributeType::VolLinkAttrTypeMirror},
                                            &root);
  if (!err) rootCid_ = root.fid.cid;
  return VolumeRootFid(rootCid_);
}

int VexClient::MasterOf(uint32_t cid) {
  const int master = cidCache_->MasterOf(cid);
  // An unknown master stays 0 unless the cache knows the container to be a mirror.
  if (master || !cidCache_->TryIsMirror(cid)) return master;
  return cidCache_->TryGetBinding(cid, false).serverId;  // a mirror has no master
}

bool VexClient::HasSilentMaster(uint32_t cid) { return cidCache_->HasSilentMaster(cid); }

bool VexClient::FindMasterOf(uint32_t cid, int* master) {
  // Only EINPROGRESS gives false, and then `master` is untouched. Other errors fall through and
  // return true, possibly with 0 in `master`.
  if (cidCache_->AskForBinding(cid, false).err == EINPROGRESS) return false;
  *master = MasterOf(cid);
  return true;
}

std::string VexClient::zkConnectString(int64_t* toldMs) {
  MutexLock lock(mtx_);
  // Read under the same lock as the text, so the time belongs to the string returned.
  if (toldMs) *toldMs = zkToldMs_;
  return zkConnectString_;
}

void VexClient::SetZkConnectString(std::string text) {
  MutexLock lock(mtx_);
  zkConnectString_ = std::move(text);
  zkToldMs_ = clk::MonoMs();
}

std::string VexClient::authority() {
  MutexLock lock(mtx_);
  return authority_;
}

void VexClient::SetAuthority(std::string text) {
  MutexLock lock(mtx_);
  // An empty text doesn't count as the first one; a later non-empty text can still be set.
  if (authority_.empty()) authority_ = std::move(text);
}

bool VexClient::UseMCProc() {
  constexpr int kOldCalls = 8192;
  if (useMCProc_.load(std::memory_order_relaxed)) return true;
  // fetch_add returns the count before this call. After ClearUseMCProc, calls that see 0 to 8191
  // get false; the next one sees 8192, sets the flag again and gets true.
  if (numOldRWProc_.fetch_add(1, std::memory_order_relaxed) < kOldCalls) return false;
  useMCProc_.store(true, std::memory_order_relaxed);
  return true;
}

void VexClient::ClearUseMCProc() {
  // Reset before the flag: with the flag off and the count still at 8192, the next UseMCProc would
  // switch straight back.
  numOldRWProc_.store(0, std::memory_order_relaxed);
  useMCProc_.store(false, std::memory_order_relaxed);
}

}  // namespace vexa::fs
