// Moving data between our memory and that of a peer.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/linkedlist.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rdma/queuepair.h"

namespace vexa::fs {

class RdmaEndPoint;
class RpcBinding;

// One read or write. It comes from a pool and belongs to queue 28 until End.
struct RdmaWA : RdmaWrId {
  static constexpr int kMaxPairs = 81;

  // Ends it, and calls back on the caller's own queue.
  void End(int err);

  RdmaWA* next = nullptr;  // in the pool, or among those that wait for a queue pair's end
  ListLink<RdmaWA> link;   // among those that wait for room
  GlobalDispatchWA globalWA;

  bool write = false;
  uint16_t srcCpuQid = 0;
  int iid = 0;
  int err = 0;
  DispatchCallback doneCb = nullptr;
  void* doneCbarg = nullptr;
  RpcBinding* binding = nullptr;
  RdmaEndPoint* ep = nullptr;

  int nvec = 0;
  uint64_t numBytes = 0;
  iovec localAddr[kMaxPairs];
  uint64_t remoteAddr[kMaxPairs];
};

}  // namespace vexa::fs
