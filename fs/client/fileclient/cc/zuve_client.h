// Requests to the ZUVE, the service that knows where the data of a cluster lies, and to the
// services behind the same nodes (security policies, object-store accounts).
//
// An operation fills its request and reads its reply. Choosing the node, moving to the next one
// or to the master, waiting, and keeping the list of nodes right is done here, for blocking and
// for asynchronous callers by the same rules.
#pragma once

#include <array>
#include <atomic>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/backoff.h"
#include "fs/client/fileclient/cc/fwd.h"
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
  bool retryServerBusy = false;  // ErrServerRetry: ask the next node
};

struct ZuveTries {
  int count = 0;
  bool toMaster = false;
  bool allZuvesChecked = false;  // the last move found no node that wasn't tried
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
  Delay delay;
};

ZuveVerdict JudgeZuveReply(int rpcError, int status, const ZuveRules& rules, bool hard,
                           ZuveTries* tries);
// `before` is the verdict that led to the move. Gives kDone or kSameZuve, with "same" meaning the
// node that was moved to.
ZuveVerdict AfterMove(const ZuveVerdict& before, bool allZuvesChecked, bool hard, ZuveTries* tries);

// ---- Requests --------------------------------------------------------------------------------

struct ZuveRequest {
  uint16_t progId = ZuveProgramId;
  uint16_t procId = 0;
  const MessageLite* request = nullptr;  // credentials included
  MessageLite* reply = nullptr;
  int (*status)(const MessageLite& reply) = nullptr;
  ZuveRules rules = {};
};

// A ZUVE server as it is reached. One that listens on several ports is there once for each.
struct ZuveAddress {
  std::vector<IpAddr> ips = {};
  uint16_t port = 0;
  uint32_t node = 0;      // the same for all ports of a machine: they fail together
  bool reachable = true;  // for the ZUVE that gave the list
};
// The servers of a cluster as the cluster list names them.
std::vector<ZuveAddress> ZuveAddressesOf(const ClusterConfEntry& cluster);

struct ZuveCallWA;  // an asynchronous request; defined in async/zuvecomms.h

// One for each client, which owns it. Any thread may call it.
//
// Locks: zuveMtx_ covers the list of nodes. It is never held during a request, a sleep or a read
// of a file, and no other lock of the client is taken inside it.
class ZuveClient {
 public:
  static constexpr int ZuveTabSz = 50;  // further addresses are ignored

  ZuveClient(VexClient* client, std::string clusterName, MountMode* mountMode);
  ~ZuveClient();

  // Once, before other threads come. Takes the nodes that were unreachable last time, in this or
  // another process, to the end of the list. EAGAIN without any address.
  int Init(const std::vector<ZuveAddress>& zuves, ServerKeyType key);

  // Sends the request and waits. Returns the transport's error, else the reply's status. On a hard
  // mount it waits until a ZUVE answers; ticket errors end it at once.
  // Not on a scheduler queue or an executor's thread.
  int Call(const ZuveRequest& request);

  // The same for typed messages, which need a `status` in the reply:
  //   zuve.Call(zuve::ContainerLookupProc, request, &reply, {.needsMaster = true})
  template <typename Request, typename Reply>
  int Call(uint16_t procId, const Request& request, Reply* reply, const ZuveRules& rules = {}) {
    return Call({ZuveProgramId, procId, &request, reply, &StatusOf<Reply>, rules});
  }

  // Starts the request. The completion runs exactly once, with what Call would return, and not
  // before CallAsync has returned. Everything that the request points to, and `wa`, stays valid
  // until then.
  void CallAsync(const ZuveRequest& request, DispatchCallback cb, void* arg, ZuveCallWA* wa);

  // The node for the next request, or null without any. Reading the cluster list again when it
  // has changed is left to a worker thread.
  RpcBinding* GetZuveBinding(bool needsMaster);

  // `failed` is what the request was sent to: when another thread has moved on meanwhile, only the
  // try is counted. Never blocks. True when all nodes were tried: then call RefreshZuves before
  // the next try, on a thread that may wait.
  bool MoveToNextZuve(RpcBinding* failed, const ZuveVerdict& why, ZuveTries* tries);
  // Reads the cluster list again, asks a ZUVE for the current nodes, and pauses. One thread does
  // it at a time, the others wait for its result.
  void RefreshZuves();

  // For the host-statistics service: the record of unreachable nodes that clients of this machine
  // share, when it was written (0: never), and its renewal.
  int64_t ZuveInfoFileModTime();
  int UpdateZuveInfoFile();

  // Takes the nodes that an answer lists; `clientClass` as of ClientClass in server_address.h.
  int ProcessZUVEIPs(const zuve::ContainerRootLookupResponse& reply, int clientClass);

  int numZuveBindings();
  std::string DebugString();

 private:
  template <typename Reply>
  static int StatusOf(const MessageLite& reply) {
    return static_cast<const Reply&>(reply).status();
  }

  struct Slot {
    RpcBinding* binding = nullptr;  // belongs to the RPC layer, which never frees it
    uint32_t node = ~0u;
    int64_t invalidSinceMs = 0;  // skipped for two minutes
  };

  VexClient* const client_;
  const std::string clusterName_;
  MountMode* const mountMode_;
  ServerKeyType key_{};

  Mutex zuveMtx_;
  std::array<Slot, ZuveTabSz> zuves_ VEXA_GUARDED_BY(zuveMtx_);  // in order of preference
  int numZuveBindings_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int curZuve_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int masterZuveIdx_ VEXA_GUARDED_BY(zuveMtx_) = -1;  // -1: not chosen yet
  int additionalNumIpPorts_ VEXA_GUARDED_BY(zuveMtx_) = 0;

  // Who renews the list.
  bool rereadingZuveInfo_ VEXA_GUARDED_BY(zuveMtx_) = false;
  bool zuveInfoUpdateInProgress_ VEXA_GUARDED_BY(zuveMtx_) = false;
  int64_t zuveInfoUpdatedMs_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int64_t zuveConfLastCheckedMs_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int64_t zuveConfLastReReadMs_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  int64_t zuveConfFileLastMtime_ VEXA_GUARDED_BY(zuveMtx_) = 0;
  CondVar zuveInfoUpdateCond_;
};

}  // namespace vexa::fs
