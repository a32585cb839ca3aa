// The RDMA side of an RPC server: its devices, the port that peers connect to, and its connections.
//
// An RPC server has one for its regular ports, whose peers also talk to it over TCP, and one for
// its ONC port, whose clients know nothing of this system. All their work runs on queue 28 of the
// instance. Two more threads wait for the libraries: one for events, and one while things are
// destroyed. Once created, a server lives until the process ends.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <unordered_set>

#include "fs/common/hashtable.h"
#include "fs/common/linkedlist.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rdma/device.h"
#include "fs/rpc/rdma/transfer.h"
#include "fs/rpc/rdma/verbs.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcaddresses.h"

namespace vexa::fs {

class RdmaBufferPool;
class RdmaConn;
class RdmaConnectInfo;
class RdmaEndPoint;
struct RdmaQpContext;

// Identifies a connection on both sides.
struct RdmaConnKey {
  uint32_t ipaddr;
  uint32_t rdmaport;
  uint64_t hostid;

  bool operator==(const RdmaConnKey&) const = default;
};
struct RdmaConnKeyHash {
  uint64_t operator()(const RdmaConnKey& key) const {
    return (key.hostid ^ uint64_t{key.ipaddr} << 16 ^ key.rdmaport) * 0x9E3779B97F4A7C15 >> 32;
  }
};

struct RdmaCounters {
  uint64_t totalSubmits = 0, totalCompletions = 0;
  uint64_t inBytes = 0, outBytes = 0;
  uint64_t numConnects = 0, numDisconnects = 0;
  uint64_t numAddrResolved = 0, numRouteResolved = 0;
  uint64_t numConnectRequest = 0, numConnectEstablished = 0;
};

class RdmaServer {
 public:
  static constexpr int MaxDevices = 16;

  // Null when there is none. Any thread.
  static RdmaServer* Get(int iid, int serverId, bool onc = false);
  // Starts one, unless it runs; a failure only leaves a trace. Any thread.
  static void Start(int iid, int serverId, uint64_t hostId, const uint32_t* ips, int numIps,
                    const rpc_rdma_attrs& attrs);
  // Sets the one memory region of an instance that devices may read and write. Only the first call
  // has an effect.
  static void RegisterMemory(int iid, void* start, uint64_t len);
  static void GetMemory(int iid, void** start, uint64_t* len);

  const int iid;
  const int serverId;
  const uint64_t hostId;
  const rpc_rdma_attrs rdmaAttrs;
  const bool onc;
  rdma_event_channel* ech = nullptr;
  rdma_cm_id* listenId = nullptr;
  // The port to which peers connect, or that identifies a client.
  std::atomic<uint16_t> rdmaPort{0};
  std::atomic<bool> isServer{false};  // it listens
  RdmaDevice dev[MaxDevices];
  int numIps = 0;  // slots in use, even if their device couldn't be opened
  const SubnetList subnets;

  // ================ Queue 28

  // The slot with this address, or null.
  RdmaDevice* FindDevice(uint32_t ip);
  // The same for the id's address; if there is none, finds a slot of the id's device whose
  // interface is the parent of the address's interface.
  RdmaDevice* FindDevice(const rdma_cm_id& id);

  // ---- events.cc

  void RdmaEventHandler(const rdma_cm_event& event);

  // ---- completions.cc

  // Call it after each post: it makes sure that completions are polled until all sends are done.
  void SchedulePollDataEventCb();
  void CountBytes(RdmaEndPoint* ep, bool in, uint64_t bytes);

  // ---- transfer.cc

  // Starts a transfer, once there is room in the queues.
  void Transfer(RdmaWA* wa);

  // ---- accept.cc, onc_accept.cc

  void RdmaHandleConnectRequest(const RdmaConnectInfo& connInfo, RdmaQpContext* qp);
  void OncRdmaHandleConnectRequest(RdmaQpContext* qp);

  // ---- bufferpool.cc

  // Null when there is no memory.
  RdmaBufferPool* GetRdmaBufferPool();
  void PutRdmaBufferPool(RdmaBufferPool* pool);

  RdmaCounters counters;
  uint64_t rdmaSessionId = 0;

  // Connections that peers open to us; those with the same key share it: only one is used.
  HashTableBase<RdmaConnKey, RdmaConn*, RdmaConnKeyHash, std::equal_to<RdmaConnKey>>
      rdmaConnHashTable{1031};
  std::unordered_set<RdmaConn*> conns;  // all connections, in both directions

  // Work that has been posted and isn't done.
  int64_t ouSends = 0;
  int64_t ouRecvs = 0;

 private:
  RdmaServer(int iid, int serverId, uint64_t hostId, const rpc_rdma_attrs& attrs);

  bool OpenDevices(const uint32_t* ips, int numIps);
  bool Listen(uint16_t port);
  void RegisterMemory(void* start, uint64_t len);
  static bool StartThreads(int iid);
  bool Watch();

  static void PollDataEventCb(void* server, int err);
  int PollDevices();
  void DispatchRdmaEvent(const ibv_wc& completion);
  void RunWaiters();

  bool canSchedulePollDataEventCb = true;
  GlobalDispatchWA rdmaEventThrWA;
  LinkedList<RdmaWA, &RdmaWA::link> waiters_;
  uint64_t pass_ = 0;  // the present pass through that list
  RdmaBufferPool* freeRdmaBufferPoolHead = nullptr;
  int numPools = 0;
};

}  // namespace vexa::fs
