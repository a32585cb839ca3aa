/*
 * Posts the receives of ONC clients and hands what arrives to the RPC server. Each posted receive
 * takes a buffer from the connection's pool and holds the queue pair until it completes.
 * OncRdmaDataArrived() makes an OncRdmaCall of that buffer, parses its header, and then passes the
 * call on, refuses it, or drops it and posts a new receive at once. For calls that are passed on
 * or refused, the new receive is posted just before the reply.
 */
#include <cerrno>

#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/onc.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

bool OncRdmaPublishOneCredit(RdmaQpContext* qp) {
  RdmaBuffer* const buffer = qp->rdmaBufferPool->Take();
  if (!buffer) {
    RDMATRACE(ERROR, "RdmaServer iid:%d cm_id:%llx failed to get buffer from pool",
              qp->rdmaServer->iid, Hex(qp->id));
    return false;
  }
  buffer->qp = qp;
  ibv_sge entry = {reinterpret_cast<uint64_t>(buffer->data), RdmaBuffer::size, qp->mr->lkey};
  ibv_recv_wr request = {};
  // Converted to the base class before it becomes a number, so that wr_id is the address of the
  // RdmaWrId part.
  request.wr_id = reinterpret_cast<uint64_t>(static_cast<RdmaWrId*>(buffer));
  request.sg_list = &entry;
  request.num_sge = 1;
  ibv_recv_wr* bad = nullptr;
  if (ibv_post_recv(qp->id->qp, &request, &bad) != 0) {
    RDMATRACE(DEBUG, "RdmaServer iid:%d cm_id:%llx Fail to post rdmaBuf:%llx", qp->rdmaServer->iid,
              Hex(qp->id), Hex(buffer));
    qp->rdmaBufferPool->Return(buffer);
    return false;
  }
  qp->Hold();
  ++qp->credits;
  ++qp->rdmaServer->ouRecvs;
  ++qp->rdmaServer->counters.totalSubmits;
  return true;
}

}  // namespace

bool OncRdmaPublishCreditsN(RdmaQpContext* qp, int n) {
  bool good = !qp->isDisconnected;
  while (good && n-- > 0) good = OncRdmaPublishOneCredit(qp);
  qp->rdmaServer->SchedulePollDataEventCb();
  return good;
}

void OncRdmaDataArrived(RdmaBuffer* buffer, const ibv_wc& completion) {
  RdmaQpContext* const qp = buffer->qp;
  --qp->credits;
  RdmaConn* const conn = qp->conn;
  if (completion.status != IBV_WC_SUCCESS || !conn) {
    qp->rdmaBufferPool->Return(buffer);
    qp->Release();
    return;
  }
  buffer->dataLen = completion.byte_len;
  qp->rdmaServer->CountBytes(conn->ep, true, buffer->dataLen);

  OncRdmaCall* const call = OncRdmaCall::New(qp, buffer);
  if (call) {
    call->ep = conn->ep;
    const int err = OncParseRdmaHeader(buffer->data, buffer->dataLen, &call->header);
    const OncRdmaHeader& header = call->header;
    RDMATRACE(DEBUG, "rdma_xid:%u rdma_vers:%u rdma_type:%u, chunks: read %d, write %d, reply %d",
              header.xid, header.vers, header.type, header.reads.count, header.write.count,
              header.reply.count);
    // Neither errors nor notices get an answer.
    if (err && header.type != RDMA_ERROR && header.type != RDMA_DONE && buffer->dataLen >= 16) {
      // With less than 16 bytes `type` could still be 0, which is RDMA_MSG, so the length is
      // checked too. The call owns the buffer now and has its own hold on `qp`; that of the
      // receive ends here.
      call->Refuse(err);
      qp->Release();
      return;
    }
    if (!err && RpcServer::HandleDataArrivedOnRdmaOnc(
                    conn->to.conn, buffer->data + header.size, buffer->dataLen - header.size,
                    call->replyRdmaBuf->data, RdmaBuffer::size, header.size, call)) {
      qp->Release();
      return;
    }
    call->Free();
  } else {
    qp->rdmaBufferPool->Return(buffer);
  }
  // No program takes the call. The client may send another one.
  OncRdmaPublishCreditsN(qp, 1);
  // Comes last, as it may start the destruction of `qp`.
  qp->Release();
}

}  // namespace vexa::fs
