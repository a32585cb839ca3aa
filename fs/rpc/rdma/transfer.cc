/*
 * Moves data directly between local buffers and a peer's memory by RDMA reads and writes. A
 * request is checked and copied into a work area on the caller's thread, then handed to queue 28,
 * where it is posted on one of the endpoint's connections or waits for room in the queues.
 * RunWaiters retries the waiting ones in order. End sends the result back to the caller's queue,
 * where the work area is freed before the callback runs. PrepareRdmaIovecs can first cut
 * differently divided buffer lists into pairs of equal length, which satisfies the check.
 */
#include "fs/rpc/rdma/transfer.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/mutex.h"
#include "fs/common/stats.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/server/common/slab.h"

namespace vexa::fs {
namespace {

// Any thread may take and return work areas.
Mutex rdmaWAMtx;
Slab<RdmaWA>& WorkAreas() VEXA_REQUIRES(rdmaWAMtx) {
  // Made on first use; the mutex that callers must hold also protects the slab's own state.
  static Slab<RdmaWA>& pool = *new Slab<RdmaWA>("RdmaWA");  // in use until the process ends
  return pool;
}

RdmaWA* Allocate() {
  MutexLock lock(rdmaWAMtx);
  return WorkAreas().Allocate();
}

void Free(RdmaWA* wa) {
  MutexLock lock(rdmaWAMtx);
  WorkAreas().Free(wa);
}

// On the caller's queue.
void FreeRdmaWA(void* arg, int err) {
  auto* const wa = static_cast<RdmaWA*>(arg);
  // Both are copied out because another thread may get the work area as soon as it is freed.
  // Freeing first also lets a callback that starts a new transfer reuse it.
  const DispatchCallback cb = wa->doneCb;
  void* const cbarg = wa->doneCbarg;
  Free(wa);
  cb(cbarg, err);
}

// The next buffer with something in it.
int SkipEmpty(const iovec* iov, int count, int i) {
  while (i < count && iov[i].iov_len == 0) ++i;
  return i;
}

// Takes both lists over without their empty buffers. EINVAL when they don't match.
int CopyPairs(RdmaWA* wa, int count, const iovec* local, const iovec* remote) {
  // Empty buffers are skipped in each list separately. Local lengths {0, 4096} and remote lengths
  // {4096, 0} thus give one pair, local[1] with remote[0], and numBytes 4096.
  wa->nvec = 0;
  wa->numBytes = 0;
  int l = SkipEmpty(local, count, 0);
  int r = SkipEmpty(remote, count, 0);
  while (l < count && r < count) {
    // A longer buffer would reach memory after the peer's buffer.
    if (wa->nvec == RdmaWA::kMaxPairs || local[l].iov_len > remote[r].iov_len ||
        local[l].iov_len > UINT32_MAX) {
      // More pairs than the work area holds are refused too, and so is a length that doesn't fit
      // the 32 bits of a scatter entry. Nothing has been posted by then.
      return EINVAL;
    }
    wa->localAddr[wa->nvec] = local[l];
    // An address in the peer's memory: it is carried as a number and must not be dereferenced
    // here.
    wa->remoteAddr[wa->nvec++] = reinterpret_cast<uint64_t>(remote[r].iov_base);
    wa->numBytes += local[l].iov_len;
    l = SkipEmpty(local, count, l + 1);
    r = SkipEmpty(remote, count, r + 1);
  }
  // Both lists must end together. With two filled local buffers against one filled and one empty
  // remote buffer, l stops at 1 and r at 2, which is EINVAL.
  return l == r || (l >= count && r >= count) ? 0 : EINVAL;
}

// The buffer lists are copied before this returns, but the buffers themselves must stay until `cb`
// runs. They must lie in the registered memory, whose key is used for them. Errors found here call
// `cb` at once, on the caller's stack.
void StartTransfer(bool write, RpcBinding* binding, int count, const iovec* local,
                   const iovec* remote, DispatchCallback cb, void* arg) {
  RdmaServer* const server = RdmaServer::Get(binding->iid_, binding->moduleIdx_);
  if (!server || binding->rdmaPort_.load(std::memory_order_relaxed) == 0) return cb(arg, EPERM);
  RdmaWA* const wa = Allocate();
  const int err = CopyPairs(wa, count, local, remote);
  // A request with nothing but empty buffers succeeds without any posting: err is 0 then.
  if (err || wa->nvec == 0) {
    Free(wa);
    return cb(arg, err);
  }
  wa->wrIdType = RdmaWrId::RdmaWa;
  wa->write = write;
  // End needs this queue and instance to bring the result back to where the call came from.
  wa->srcCpuQid = MyCpuQid();
  wa->iid = MyInstance();
  wa->doneCb = cb;
  wa->doneCbarg = arg;
  wa->binding = binding;
  const auto start = [](void* arg, int) {
    auto* const wa = static_cast<RdmaWA*>(arg);
    // Can't be null: the same lookup succeeded above, and a published server stays in its table.
    RdmaServer::Get(wa->binding->iid_, wa->binding->moduleIdx_)->Transfer(wa);
  };
  GlobalDispatch::ExecuteAtInstance(server->iid, GlobalDispatch::CpuQ_Rdma, start, wa, 0,
                                    &wa->globalWA);
}

}  // namespace

void RdmaServerHelper::RdmaRead(RpcConnection* conn, int iovlen, const iovec* local,
                                const iovec* remote, DispatchCallback cb, void* arg) {
  StartTransfer(false, conn->binding_, iovlen, local, remote, cb, arg);
}

void RdmaServerHelper::RdmaWrite(RpcBinding* binding, int iovlen, const iovec* local,
                                 const iovec* remote, DispatchCallback cb, void* arg) {
  StartTransfer(true, binding, iovlen, local, remote, cb, arg);
}

// Each step takes the shorter of the two remainders. Local 8192 + 4096 and remote 4096 + 8192 give
// three pairs of 4096. A step uses up at least one buffer, so the output arrays need room for at
// most numLocal + numRemote - 1 pairs. What the longer list has left over is not put out.
int RdmaServerHelper::PrepareRdmaIovecs(const iovec* local, int numLocal, const iovec* remote,
                                        int numRemote, iovec* localOut, iovec* remoteOut,
                                        int* numOut) {
  const auto at = [](const iovec& iov, size_t offset, size_t len) {
    return iovec{static_cast<char*>(iov.iov_base) + offset, len};
  };
  int count = 0;
  size_t usedLocal = 0, usedRemote = 0;
  for (int l = 0, r = 0; l < numLocal && r < numRemote;) {
    const size_t len = std::min(local[l].iov_len - usedLocal, remote[r].iov_len - usedRemote);
    // Length 0 comes from an empty buffer; it makes no pair, but the checks below still step past
    // it.
    if (len > 0) {
      localOut[count] = at(local[l], usedLocal, len);
      remoteOut[count++] = at(remote[r], usedRemote, len);
    }
    usedLocal += len;
    usedRemote += len;
    // Two separate checks, since both buffers can end in the same step.
    if (usedLocal == local[l].iov_len) ++l, usedLocal = 0;
    if (usedRemote == remote[r].iov_len) ++r, usedRemote = 0;
  }
  *numOut = count;
  return 0;
}

void RdmaWA::End(int result) {
  // Reuses the globalWA that brought the request to queue 28, which is free once that dispatch has
  // run. The work area must not be touched after this call, as it may already be freed.
  GlobalDispatch::ExecuteAtInstance(iid, srcCpuQid, &FreeRdmaWA, this, result, &globalWA);
}

// ================ Queue 28

void RdmaServer::Transfer(RdmaWA* wa) {
  MyRpcStats().rdma.callsMade.fetch_add(1, std::memory_order_relaxed);
  wa->ep = wa->binding->rdmaEndPoint_.load(std::memory_order_relaxed);
  // The binding has no endpoint, so there is no connection to wait for.
  if (!wa->ep) return wa->End(ESTALE);
  // The check for waiters comes first, so that a new transfer can't overtake older ones of its
  // endpoint even if there is room for it now.
  if (wa->ep->waiters == 0 && wa->ep->Transfer(wa)) return;
  waiters_.PushBack(wa);
  ++wa->ep->waiters;
}

// Transfers of one endpoint keep their order, but don't hold up those of others.
void RdmaServer::RunWaiters() {
  if (waiters_.Empty()) return;
  // A new number unblocks all endpoints at once, without a visit to each. Take waiters A1, A2, B1
  // with no room at A: A1 fails and marks A with this pass, A2 is put back untried, B1 is posted,
  // and A1, A2 remain in that order.
  ++pass_;
  LinkedList<RdmaWA, &RdmaWA::link> left;
  while (RdmaWA* const wa = waiters_.PopFront()) {
    // Saved first, because a transfer that has ended in failure may be freed before its endpoint's
    // count is lowered.
    RdmaEndPoint* const ep = wa->ep;
    if (ep->blockedPass != pass_ && ep->Transfer(wa)) {
      --ep->waiters;
    } else {
      ep->blockedPass = pass_;
      left.PushBack(wa);
    }
  }
  while (RdmaWA* const wa = left.PopFront()) waiters_.PushBack(wa);
}

// Picks the usable connection with the fewest submits, which spreads the load; on a tie the
// earlier slot wins. `*full` is set when a suitable connection merely lacks room at present. It
// can be set along with a result, so callers must look at the result first.
RdmaConn* RdmaEndPoint::ConnForOp(const RdmaWA& wa, bool* full) {
  const char* const op = wa.write ? "RdmaWrite" : "RdmaRead";
  RdmaConn* best = nullptr;
  for (const auto& slot : inBoundConn) {
    RdmaConn* const conn = slot.get();
    if (!conn || conn->state != RdmaConnState::Connected) continue;
    RdmaQpContext& qp = *conn->qp;
    if (!qp.dev->memory()) {
      RDMATRACE(DEBUG, "%s on %llx failed without registered memory", op, Hex(conn));
      continue;
    }
    // With session 3 known from RPC and 4 from the connection, the address and key at hand may
    // belong to the former session, so the connection is passed over.
    if (conn->enableSessionIdCheck && conn->peerInfo.has_sessionid() &&
        conn->peerSessionIdFromRpc < conn->peerInfo.sessionid()) {
      // What we know about the peer's memory is older than this connection.
      RDMATRACE(DEBUG, "%s failed due to rdma session %u > %u from rpc", op,
                conn->peerInfo.sessionid(), conn->peerSessionIdFromRpc);
      continue;
    }
    // Such a transfer would not fit even into an empty send queue. It isn't counted as full, or it
    // would wait forever.
    if (static_cast<int>(qp.dev->qp_init_attr.cap.max_send_wr) < wa.nvec) continue;
    if (!qp.HasRoom(wa.nvec)) {
      *full = true;
      continue;
    }
    if (!best || conn->totalSubmits < best->totalSubmits) best = conn;
  }
  if (!best && !*full) RDMATRACE(ERROR, "%s failed with Rdma Conn not found", op);
  return best;
}

// False means that nothing has been done and the caller should try again later. True means that
// the transfer is taken care of: posted, ended with an error, or kept with the queue pair. The
// caller must not use `wa` after that.
bool RdmaEndPoint::Transfer(RdmaWA* wa) {
  bool full = false;
  RdmaConn* const conn = ConnForOp(*wa, &full);
  if (!conn && full) return false;
  int err = ESTALE;
  if (conn) {
    RdmaQpContext* const qp = conn->qp;
    const uint32_t lkey = qp->dev->memory()->lkey;
    // Arrays on the stack suffice, as ibv_post_send doesn't need the requests and entries after it
    // returns. The data buffers are needed until completion.
    ibv_sge entries[RdmaWA::kMaxPairs];
    ibv_send_wr requests[RdmaWA::kMaxPairs];
    for (int i = 0; i < wa->nvec; ++i) {
      const iovec& local = wa->localAddr[i];
      entries[i] = {reinterpret_cast<uint64_t>(local.iov_base),
                    static_cast<uint32_t>(local.iov_len), lkey};
      ibv_send_wr& request = requests[i];
      // Clears send_flags as well, so the requests before the last one are unsignaled.
      request = {};
      request.sg_list = &entries[i];
      request.num_sge = 1;
      request.opcode = wa->write ? IBV_WR_RDMA_WRITE : IBV_WR_RDMA_READ;
      request.wr.rdma.remote_addr = wa->remoteAddr[i];
      request.wr.rdma.rkey = conn->peerMemInfo.rkey();
      // For the last request this points past the used ones; the chain is ended below, after the
      // loop.
      request.next = &requests[i + 1];
    }
    // Its completion stands for all.
    ibv_send_wr& last = requests[wa->nvec - 1];
    last.next = nullptr;
    last.send_flags = IBV_SEND_SIGNALED;
    // Cast to the base first: a completion returns just this number, which is read as an RdmaWrId,
    // and the base needn't lie at the start of the work area.
    last.wr_id = reinterpret_cast<uint64_t>(static_cast<RdmaWrId*>(wa));
    wa->qp = qp;
    bool started = false;
    err = qp->PostSend(requests, wa->nvec, &started);
    if (!err) {
      // ConnForOp compares this count, so just successful posts add to it.
      ++conn->totalSubmits;
      return true;
    }
    if (started) {
      // Some requests use the caller's buffers, and none tells when it is done.
      wa->err = err;
      wa->next = qp->unreported;
      // Must come before the disconnect, which gives the queue pair up. End isn't called here,
      // since it would tell the caller that the buffers are free while the device may still use
      // them.
      qp->unreported = wa;
    }
    conn->RdmaDisconnect();
    if (started) return true;
  }
  RDMATRACE(ERROR, "%s failed", wa->write ? "RdmaWrite" : "RdmaRead");
  // Either no connection was suitable, which gives ESTALE, or the post failed with none of the
  // requests under way, which gives its error.
  wa->End(err);
  return true;
}

}  // namespace vexa::fs
