// An id of the connection manager with its queue pair: the library's side of a connection.
#pragma once

#include <cstdint>

#include "fs/common/workarea.h"
#include "fs/rpc/rdma/verbs.h"

namespace vexa::fs {

class RdmaBufferPool;
class RdmaConn;
class RdmaServer;
class RpcBinding;
struct RdmaDevice;
struct RdmaQpContext;
struct RdmaWA;

// The owner of a posted work request; the request's id is the address of this.
struct RdmaWrId {
  enum RdmaWrIdType : uint8_t { RdmaNone, RdmaBuf, RdmaWa, RdmaSubWa };

  RdmaWrIdType wrIdType = RdmaNone;
  RdmaQpContext* qp = nullptr;
};

// Queue 28's. Made for an id, it is the context of that as long as a connection uses it; events of
// ids without context count no more.
//
// A connection that is over lets go of it at once. It stays until all its work has been reported
// and nobody holds its buffers, and is then destroyed, which blocks, by another thread. So whoever
// has to know that his buffers are free waits for no more than that.
struct RdmaQpContext {
  RdmaQpContext(RdmaServer* server, rdma_cm_id* id);

  // Makes the queue pair on that device. Returns an errno.
  int CreateQp(RdmaDevice* device);
  // Breaks the connection.
  void Disconnect();

  // Somebody depends on it: a request whose completion is to come, a call that is being served.
  void Hold() { ++users; }
  void Release();

  // Whether so many requests can be posted.
  bool HasRoom(int count) const;
  // Posts a request, or a chain whose last one is signaled. After an error `*started` tells whether
  // some of them are under way all the same.
  int PostSend(ibv_send_wr* first, int count, bool* started);
  // Its completion is there.
  void SendDone(int count);

  RdmaServer* const rdmaServer;
  rdma_cm_id* const id;
  RdmaConn* conn = nullptr;  // null: given up
  RdmaDevice* dev = nullptr;
  int users = 0;
  int sendRoom = 0;  // places in the send queue
  int reserved = 0;  // places in the device's completion queue, until the end
  bool isDisconnected = false;
  RdmaWA* unreported = nullptr;  // transfers that no completion will tell of

  // Of ONC clients.
  RpcBinding* binding = nullptr;  // ends with the connection
  RdmaBufferPool* rdmaBufferPool = nullptr;
  ibv_mr* mr = nullptr;  // of the pool
  uint32_t credits = 0;  // receives that are posted

 private:
  ~RdmaQpContext() = default;
  void RdmaDestroyId();
  static void RdmaFreeIdResource(void* qp, int err);
  static void Destroyed(void* qp, int err);

  GlobalDispatchWA globalWA;
};

}  // namespace vexa::fs
