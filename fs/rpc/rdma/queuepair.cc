/*
 * Manages the life of a connection's queue pair and the room for its requests. A successful post
 * takes room in the send queue and in the device's completion queue, and a hold on the object;
 * SendDone() gives all of it back. Once the connection is disconnected and no hold is left,
 * destruction starts. It runs on the freeing queue, then on the RDMA queue, and ends on the
 * server's queue if there is a binding.
 */
#include "fs/rpc/rdma/queuepair.h"

#include <cerrno>

#include "fs/common/stats.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/bufferpool.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/rpc/rdma/transfer.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

RdmaQpContext::RdmaQpContext(RdmaServer* server, rdma_cm_id* cmId) : rdmaServer(server), id(cmId) {
  id->context = this;
}

int RdmaQpContext::CreateQp(RdmaDevice* device) {
  ibv_qp_init_attr attr = device->qp_init_attr;  // the call changes it
  if (_rdma_create_qp(id, device->pd, &attr) != 0) return errno;
  dev = device;
  sendRoom = static_cast<int>(device->qp_init_attr.cap.max_send_wr);
  RDMATRACE(DEBUG, "QP created qp_num %u", id->qp->qp_num);
  return 0;
}

void RdmaQpContext::Disconnect() {
  if (isDisconnected) return;
  isDisconnected = true;
  // Receives that complete from now on find no `conn`, and their data is dropped.
  conn = nullptr;
  id->context = nullptr;
  // Everything that is posted completes now.
  if (id->qp) _rdma_disconnect(id);
  if (users == 0) RdmaDestroyId();
}

void RdmaQpContext::Release() {
  if (--users == 0 && isDisconnected) RdmaDestroyId();
}

bool RdmaQpContext::HasRoom(int count) const { return sendRoom >= count && dev->cqRoom >= count; }

int RdmaQpContext::PostSend(ibv_send_wr* first, int count, bool* started) {
  ibv_send_wr* bad = nullptr;
  const int err = ibv_post_send(id->qp, first, &bad);
  *started = !err || (bad && bad != first);
  if (err) {
    // Those that are under way complete with an error each.
    if (*started) {
      // No hold is taken for them. Their entries in the completion queue stay taken until
      // Destroyed() gives back `reserved`.
      reserved += count;
      dev->cqRoom -= count;
    }
    return err;
  }
  // One hold for the whole list, matched by the one Release() in SendDone(), which needs the same
  // `count`.
  Hold();
  sendRoom -= count;
  dev->cqRoom -= count;
  ++rdmaServer->ouSends;
  ++rdmaServer->counters.totalSubmits;
  rdmaServer->SchedulePollDataEventCb();
  return 0;
}

void RdmaQpContext::SendDone(int count) {
  sendRoom += count;
  dev->cqRoom += count;
  Release();
}

// ================ Destruction

void RdmaQpContext::RdmaDestroyId() {
  GlobalDispatch::ExecuteAtInstance(rdmaServer->iid, GlobalDispatch::CpuQ_RdmaFreen,
                                    &RdmaFreeIdResource, this, 0, &globalWA);
}

void RdmaQpContext::RdmaFreeIdResource(void* arg, int) {
  auto* const qp = static_cast<RdmaQpContext*>(arg);
  RDMATRACE(DEBUG, "RdmaFreeIdResource: is %llx", Hex(qp->id));
  // The queue pair goes first: while it exists, the device may still use the registered memory.
  if (qp->id->qp) _rdma_destroy_qp(qp->id);
  if (qp->mr) _ibv_dereg_mr(qp->mr);
  _rdma_destroy_id(qp->id);  // waits until its events are acknowledged
  GlobalDispatch::ExecuteAtInstance(qp->rdmaServer->iid, GlobalDispatch::CpuQ_Rdma, &Destroyed, qp,
                                    0, &qp->globalWA);
}

void RdmaQpContext::Destroyed(void* arg, int) {
  auto* const qp = static_cast<RdmaQpContext*>(arg);
  // The queue pair is gone, so the device no longer uses their buffers, and they can end with the
  // errors they kept.
  while (RdmaWA* const wa = qp->unreported) {
    qp->unreported = wa->next;
    wa->End(wa->err);
  }
  if (qp->dev) qp->dev->cqRoom += qp->reserved;
  if (qp->rdmaBufferPool) qp->rdmaServer->PutRdmaBufferPool(qp->rdmaBufferPool);
  if (RpcBinding* const binding = qp->binding) {
    // The client can't be reached any more. The server thread cleans up the rest.
    const auto close = [](void* arg, int) {
      auto* const qp = static_cast<RdmaQpContext*>(arg);
      qp->binding->CloseBinding(ECONNRESET);
      delete qp;
    };
    GlobalDispatch::ExecuteAtInstance(qp->rdmaServer->iid, binding->serverQid(), close, qp, 0,
                                      &qp->globalWA);
    return;
  }
  delete qp;
}

}  // namespace vexa::fs
