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

// Only queue 28 uses it. It is made for an id and is that id's context as long as a connection uses
// it; events of ids without a context are ignored.
//
// A connection that ends gives it up at once. It lives on until all its work has been reported and
// its buffers are free. Then another thread destroys it, because that blocks. So code that needs
// its buffers back doesn't have to wait for the destruction.
struct RdmaQpContext {
  RdmaQpContext(RdmaServer* server, rdma_cm_id* id);

  // Makes the queue pair on that device. Returns an errno.
  int CreateQp(RdmaDevice* device);
  // Breaks the connection.
  void Disconnect();

  // Keeps it alive, for a request whose completion is still to come or a call that is being served.
  void Hold() { ++users; }
  void Release();

  // Whether this many requests can be posted.
  bool HasRoom(int count) const;
  // Posts a request, or a chain of requests whose last one is signaled. After an error, `*started`
  // tells whether some of them are under way all the same.
  int PostSend(ibv_send_wr* first, int count, bool* started);
  // Called at its completion.
  void SendDone(int count);

  RdmaServer* const rdmaServer;
  rdma_cm_id* const id;
  RdmaConn* conn = nullptr;  // null: given up
  RdmaDevice* dev = nullptr;
  int users = 0;
  int sendRoom = 0;  // places in the send queue
  int reserved = 0;  // places in the device's completion queue, until the end
  bool isDisconnected = false;
  RdmaWA* unreported = nullptr;  // transfers that no completion will report

  // Only for ONC clients.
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
