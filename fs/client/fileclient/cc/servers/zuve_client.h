// Requests to the ZUVE, the service that knows where the data of a cluster lies, and to the
// services behind the same nodes (security policies, object-store accounts).
//
// An operation fills its request and reads its reply. This chooses the node, moves to the next one
// or to the master, waits, and keeps the list of nodes up to date, by the same rules for blocking
// and asynchronous callers.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/clusterconf.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// ---- The rules, without I/O (zuve_rules.cc) --------------------------------------------------

// Which answers end a request. By default, all statuses except ESRCH and EROFS do; those two mean
// "try again" and "I am not the master".
struct ZuveRules {
  bool needsMaster = false;      // beyond what zuve::NeedsMaster says
  bool retryNotFound = false;    // ENOENT and EAGAIN: ask the same node again
  bool retryAgain = false;       // EAGAIN only
  bool retryServerBusy = false;  // ErrServerRetry: ask the next node
  bool oldZuveIsAnswer = false;  // ENOSYS: the other nodes won't know the procedure either
  bool pausesBriefly = false;    // always pause for a second between tries
  // When no node can be used, return the last one's error instead of EAGAIN.
  bool tellWhy = false;
  // Give up after this long, whatever the mount mode. 0: no limit. A node that is slower isn't out
  // of order, but the next request goes to another one.
  uint32_t limitMs = 0;
};

struct ZuveTries {
  int count = 0;
  int moves = 0;  // since the last time that all nodes were tried
  bool toMaster = false;
  bool allZuvesChecked = false;  // at the last move, all nodes had been tried
  int64_t beganMs = 0;
  int64_t sentNs = 0;  // the last one: see RequestTrace
};

enum class ZuveStep : uint8_t {
  kDone,        // the request ends with `error`, 0 for success
  kSameZuve,    // once more after `delay`
  kNextZuve,    // this node is out of order: MoveToNextZuve, then ask AfterMove
  kNextMaster,  // this node isn't the master: the same, but the node is fine
};
struct ZuveVerdict {
  ZuveStep step = ZuveStep::kDone;
  int error = 0;
  bool noAnswer = false;  // `error` is from the transport
  Delay delay = {};
};

ZuveVerdict JudgeZuveReply(int rpcError, int status, const ZuveRules& rules, bool hard,
                           ZuveTries* tries);
// `before` is the verdict that led to the move. Returns kDone or kSameZuve; the latter means the
// new node.
ZuveVerdict AfterMove(const ZuveVerdict& before, bool allZuvesChecked, const ZuveRules& rules,
                      bool hard, ZuveTries* tries);

// An address of a ZUVE server. A server that listens on several ports has one for each.
struct ZuveAddress {
  std::vector<IpAddr> ips = {};
  uint16_t port = 0;
  uint32_t node = 0;      // the same for all ports of a machine: they fail together
  bool reachable = true;  // according to the ZUVE that sent the list
};
// The servers of a cluster according to the cluster list.
std::vector<ZuveAddress> ZuveAddressesOf(const ClusterConfEntry& cluster);
// The same servers, each also with this many ports after its own. Servers without addresses are
// left out.
std::vector<ZuveAddress> WithNextPorts(const std::vector<ZuveAddress>& zuves, int additionalPorts);
// The servers that a ZUVE lists, the reachable ones first. `clientClass` has bits of ClientClass
// (server_address.h).
std::vector<ZuveAddress> ZuveAddressesOf(const zuve::ContainerRootLookupResponse& reply,
                                         int clientClass);

// ---- Requests --------------------------------------------------------------------------------

struct ZuveRequest {
  uint16_t progId = ZuveProgramId;
  uint16_t procId = 0;
  const MessageLite* request = nullptr;  // credentials included
  MessageLite* reply = nullptr;
  int (*status)(const MessageLite& reply) = nullptr;
  ZuveRules rules = {};
};

class HostStats;         // hoststats.h
class UnreachableZuves;  // unreachable_zuves.h
struct ZuveCallWA;       // an asynchronous request; see zuve_op.h

// One for each client, which owns it. Any thread may call it.
//
// zuveMtx_ guards the list of nodes. It is never held during a request, a sleep or a read of a
// file, and no other lock of the client is taken while it is held.
class ZuveClient {
 public:
  static constexpr size_t ZuveTabSz = 50;  // further addresses are ignored

  // Without a client (in tests), this class's own requests have no credentials.
  ZuveClient(VexClient* client, std::string clusterName, MountMode* mountMode);
  ~ZuveClient();

  // Call it once, before other threads use the object. Moves nodes that were recently unreachable,
  // for this or another process, to the end of the list. EAGAIN when there is no address.
  int Init(const std::vector<ZuveAddress>& zuves, ServerKeyType key);

  // Sends the request and waits. Returns 0, the reply's status, or EAGAIN when no ZUVE could be
  // reached. On a hard mount it waits until one answers; ticket errors end it at once.
  // Not on a scheduler queue or an executor's thread.
  int Call(const ZuveRequest& request) { return Call(request, true); }

  // The same for typed messages, which need a `status` in the reply:
  //   zuve.Call(zuve::ContainerLookupProc, request, &reply, {.needsMaster = true})
  template <typename Request, typename Reply>
  int Call(uint16_t procId, const Request& request, Reply* reply, const ZuveRules& rules = {}) {
    return Call({ZuveProgramId, procId, &request, reply, &StatusOf<Reply>, rules});
  }

  // Starts the request. The completion runs exactly once, with what Call would return, on the
  // queue of the calling thread (on a worker if that serves none), and not before CallAsync has
  // returned. Everything that the request points to, and `wa`, has to stay valid until then.
  void CallAsync(const ZuveRequest& request, DispatchCallback cb, void* arg, ZuveCallWA* wa);

  // The node for the next request, or null when there is none.
  RpcBinding* GetZuveBinding(bool needsMaster);

  // `failed` is the node to which the request was sent. If another thread has already moved on,
  // this only counts the try. Never blocks. Returns true when all nodes were tried: then call
  // RefreshZuves before the next try, on a thread that may wait.
  bool MoveToNextZuve(RpcBinding* failed, const ZuveVerdict& why, ZuveTries* tries);
  // Reads the cluster list again, and returns true when it has new nodes. Otherwise asks a ZUVE for
  // the current ones, and pauses.
  bool RefreshZuves();

  // For the host-statistics service: when the shared record of unreachable nodes was written (in
  // seconds; 0: never), and a function that renews it.
  int64_t ZuveInfoFileModTime();
  int UpdateZuveInfoFile();

  // Takes over the nodes from a reply, and records the unreachable ones. 0, or -1 when that record
  // can't be written.
  int ProcessZUVEIPs(const zuve::ContainerRootLookupResponse& reply, int clientClass);

  HostStats& hostStats() { return *hostStats_; }

  int numZuveBindings();
  std::string DebugString();
  // For operators: describes one entry of the list, or with 0 all of them. False when there is no
  // such entry.
  bool FillZuveInfo(int index, clientdebug::GetZuveInfoResponse* info);

  template <typename Reply>
  static int StatusOf(const MessageLite& reply) {
    return static_cast<const Reply&>(reply).status();
  }

 private:
  friend struct ZuveCallWA;

  struct Slot {
    RpcBinding* binding = nullptr;  // belongs to the RPC layer, which never frees it
    uint32_t node = 0;
    int64_t invalidSinceMs = 0;  // skipped for two minutes since then; 0: usable
  };

  int Call(const ZuveRequest& request, bool patient);

  // For a caller that then logs the error. Thousands of requests may fail alike: false if the same
  // was logged in the last five seconds.
  bool BeginLogging(const RpcBinding* node, int error);

  int& CurrentIdx(bool master) VEXA_REQUIRES(zuveMtx_);
  std::vector<Slot> Bind(const std::vector<ZuveAddress>& zuves);
  void Install(std::vector<ZuveAddress>* zuves);
  // True every ten minutes, or if no ZUVE is known; then call RereadClusterList.
  bool BeginClusterListCheck();
  bool RereadClusterList(bool force);
  bool TakeNewZuves(const std::string& clusterList);
  void UpdateZuveInfo();
  int PersistUnreachableZuves(std::vector<ZuveAddress> zuves, int additionalPorts);
  bool IsKvStoreClient() const;

  VexClient* const client_;
  const std::string clusterName_;
  MountMode* const mountMode_;
  ServerKeyType key_{};
  const std::unique_ptr<HostStats> hostStats_;
  const std::unique_ptr<UnreachableZuves> unreachable_;
  int additionalNumIpPorts_ = 0;  // of each node; set by Init

  Mutex zuveMtx_;
  std::vector<Slot> zuves_ VEXA_GUARDED_BY(zuveMtx_);  // in order of preference
  int curZuve_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int masterZuveIdx_ VEXA_GUARDED_BY(zuveMtx_) = -1;  // -1: not chosen yet
  std::map<std::pair<const RpcBinding*, int>, int64_t> loggedMs_ VEXA_GUARDED_BY(zuveMtx_);

  // A thread is rereading the cluster list.
  bool rereadingZuveInfo_ VEXA_GUARDED_BY(zuveMtx_) = false;
  int64_t zuveConfLastCheckedMs_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int64_t zuveConfLastReReadMs_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int64_t zuveConfFileLastMtimeNs_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  bool zuveInfoUpdateInProgress_ VEXA_GUARDED_BY(zuveMtx_) = false;
  std::thread::id zuveInfoUpdater_ VEXA_GUARDED_BY(zuveMtx_);
  int64_t zuveInfoUpdatedMs_ VEXA_GUARDED_BY(zuveMtx_) = 0;  // 0: never
  CondVar zuveInfoUpdateCond_;
};

}  // namespace vexa::fs
