// Requests to the ZUVE, the service that knows where the data of a cluster lies, and to the
// services behind the same nodes (security policies, object-store accounts).
//
// An operation fills its request and reads its reply. Choosing the node, moving to the next one
// or to the master, waiting, and keeping the list of nodes right is done here, for blocking and
// for asynchronous callers by the same rules.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/clusterconf.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// ---- The rules, without I/O ------------------------------------------------------------------

// Which answers an operation wants to see itself. By default all statuses but ESRCH and EROFS are
// answers; those two mean "try again" and "I am not the master".
struct ZuveRules {
  bool needsMaster = false;      // beyond what zuve::NeedsMaster says
  bool retryNotFound = false;    // ENOENT and EAGAIN: ask the same node again
  bool retryAgain = false;       // EAGAIN only
  bool retryServerBusy = false;  // ErrServerRetry: ask the next node
  bool oldZuveIsAnswer = false;  // ENOSYS: the other nodes won't know the procedure either
  bool pausesBriefly = false;    // a second between tries, however many there were
  bool tellWhy = false;          // when no node is of use: the last one's error, not EAGAIN
};

struct ZuveTries {
  int count = 0;
  int moves = 0;  // since all nodes were last found tried
  bool toMaster = false;
  bool allZuvesChecked = false;  // the last move found no node that wasn't tried
  int64_t beganMs = 0;
  int64_t sentNs = 0;  // the last one: see RequestTrace
};

enum class ZuveStep : uint8_t {
  kDone,        // the request ends with `error`, 0 for success
  kSameZuve,    // once more after `delay`
  kNextZuve,    // this node is out of order: MoveToNextZuve, then ask AfterMove
  kNextMaster,  // this node isn't the master: the same, without blaming it
};
struct ZuveVerdict {
  ZuveStep step = ZuveStep::kDone;
  int error = 0;
  bool noAnswer = false;  // `error` is the transport's
  Delay delay = {};
};

ZuveVerdict JudgeZuveReply(int rpcError, int status, const ZuveRules& rules, bool hard,
                           ZuveTries* tries);
// `before` is the verdict that led to the move. Gives kDone or kSameZuve, with "same" meaning the
// node that was moved to.
ZuveVerdict AfterMove(const ZuveVerdict& before, bool allZuvesChecked, const ZuveRules& rules,
                      bool hard, ZuveTries* tries);

// A ZUVE server as it is reached. One that listens on several ports is there once for each.
struct ZuveAddress {
  std::vector<IpAddr> ips = {};
  uint16_t port = 0;
  uint32_t node = 0;      // the same for all ports of a machine: they fail together
  bool reachable = true;  // for the ZUVE that gave the list
};
// The servers of a cluster as the cluster list names them.
std::vector<ZuveAddress> ZuveAddressesOf(const ClusterConfEntry& cluster);
// The same servers, each also with so many ports after its own. Those without addresses are left
// out.
std::vector<ZuveAddress> WithNextPorts(const std::vector<ZuveAddress>& zuves, int additionalPorts);
// The servers that a ZUVE lists, the reachable ones first. `clientClass` as of ClientClass in
// server_address.h.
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
// Locks: zuveMtx_ covers the list of nodes. It is never held during a request, a sleep or a read
// of a file, and no other lock of the client is taken inside it.
class ZuveClient {
 public:
  static constexpr size_t ZuveTabSz = 50;  // further addresses are ignored

  // Without a client (in tests) the requests that this class makes itself carry no credentials.
  ZuveClient(VexClient* client, std::string clusterName, MountMode* mountMode);
  ~ZuveClient();

  // Once, before other threads come. Takes the nodes that were unreachable last time, in this or
  // another process, to the end of the list. EAGAIN without any address.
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
  // queue of the calling thread (on a worker when that serves none), and not before CallAsync has
  // returned. Everything that the request points to, and `wa`, stays valid until then.
  void CallAsync(const ZuveRequest& request, DispatchCallback cb, void* arg, ZuveCallWA* wa);

  // The node for the next request, or null without any.
  RpcBinding* GetZuveBinding(bool needsMaster);

  // `failed` is what the request was sent to: when another thread has moved on meanwhile, only the
  // try is counted. Never blocks. True when all nodes were tried: then call RefreshZuves before
  // the next try, on a thread that may wait.
  bool MoveToNextZuve(RpcBinding* failed, const ZuveVerdict& why, ZuveTries* tries);
  // Reads the cluster list again. True when that names nodes that weren't known. Otherwise asks a
  // ZUVE for the current ones, and pauses.
  bool RefreshZuves();

  // For the host-statistics service: the record of unreachable nodes that clients of this machine
  // share, when it was written (seconds; 0: never), and its renewal.
  int64_t ZuveInfoFileModTime();
  int UpdateZuveInfoFile();

  // Takes the nodes that an answer lists, and records the unreachable ones. 0, or -1 when that
  // record can't be written.
  int ProcessZUVEIPs(const zuve::ContainerRootLookupResponse& reply, int clientClass);

  HostStats& hostStats() { return *hostStats_; }

  int numZuveBindings();
  std::string DebugString();
  // For operators: one place in the list, or with 0 the whole. False when there is none such.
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
    int64_t invalidSinceMs = 0;  // skipped for two minutes; 0: in order
  };

  int Call(const ZuveRequest& request, bool patient);

  int& CurrentIdx(bool master) VEXA_REQUIRES(zuveMtx_);
  std::vector<Slot> Bind(const std::vector<ZuveAddress>& zuves);
  void Install(std::vector<ZuveAddress>* zuves);
  bool ClusterListIsDue();
  bool RereadZuveInfo(bool force);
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

  // Who renews the list.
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
