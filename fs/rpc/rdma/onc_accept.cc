// Connections of ONC clients, which are unknown before: each gets a binding of its own, which ends
// with it.
#include <netinet/in.h>

#include <cerrno>

#include "fs/common/stats.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/onc.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// What the connection needs before the client may send. Returns an errno.
int Prepare(RdmaQpContext* qp, RdmaDevice* device) {
  // The order matters: receives need the queue pair, the pool and its registration, and the client
  // may send as soon as it is accepted. A failure just returns, and the caller's Disconnect()
  // leads to the freeing of what has been set in `qp` so far.
  if (const int err = qp->CreateQp(device)) {
    RDMATRACE(ERROR, "QP creation failed :%d errorno:%d ", -1, err);
    return err;
  }
  // All clients may disconnect at the same time, and then each receive is reported.
  if (!device->Reserve(kOncCredits)) return ENOMEM;
  // Set only after Reserve() has succeeded, because Destroyed() adds this number to the room of
  // the completion queue again.
  qp->reserved = kOncCredits;
  qp->rdmaBufferPool = qp->rdmaServer->GetRdmaBufferPool();
  if (!qp->rdmaBufferPool) {
    RDMATRACE(ERROR, "Failed to allocate rdmaBufferPool, ONC to recieve requests");
    return ENOMEM;
  }
  void* const memory = qp->rdmaBufferPool->poolData();
  qp->mr = (*_ibv_reg_mr)(device->pd, memory, RdmaBufferPool::poolSize, IBV_ACCESS_LOCAL_WRITE);
  if (!qp->mr) {
    RDMATRACE(ERROR, "Failed to register mr for rdmaBufferPool addr:%llx", Hex(memory));
    return ENOMEM;
  }
  return OncRdmaPublishCreditsN(qp, kOncCredits) ? 0 : ENOBUFS;
}

}  // namespace

void RdmaServer::OncRdmaHandleConnectRequest(RdmaQpContext* qp) {
  const rdma_cm_id& id = *qp->id;
  const uint32_t local = ntohl(id.route.addr.src_sin.sin_addr.s_addr);
  const uint32_t peer = ntohl(id.route.addr.dst_sin.sin_addr.s_addr);
  const uint16_t peerPort = ntohs(_rdma_get_dst_port(qp->id));
  RDMATRACE(INFO,
            "OncRdmaHandleConnectRequest source:%u.%u.%u.%u:%u, peer:%u.%u.%u.%u:%u, cm_id: %llx",
            VEXA_OCTETS(local), rdmaPort.load(), VEXA_OCTETS(peer), peerPort, Hex(&id));
  // Disconnect() also covers a half-prepared `qp`: each receive already posted holds it, so its
  // destruction starts when the last of them has completed, or at once if there are none.
  const auto refuse = [qp] {
    _rdma_reject(qp->id, nullptr, 0);
    qp->Disconnect();
  };
  if (!subnets.Contains(IpAddr(local))) {
    RDMATRACE(ERROR,
              "OncRdmaHandleConnectRequest rejects request on ip [%s]:%u not in VEXA_SUBNETS",
              IpAddr(local).toString().c_str(), rdmaPort.load());
    return refuse();
  }
  // The list of hosts for ONC calls also applies to RDMA.
  RpcServer* const rpcServer = RpcServer::Get(iid, serverId);
  if (!rpcServer || !rpcServer->AcceptsONCFrom(IpAddr(peer))) {
    RDMATRACE(ERROR, "Not in white-list, rejecting %s", IpAddr(peer).toString().c_str());
    return refuse();
  }
  // A client may have several connections, told apart by its port. The same address and port a
  // second time is refused.
  const RdmaConnKey key = {peer, peerPort, 0};
  if (rdmaConnHashTable.Lookup(key)) {
    RDMATRACE(ERROR,
              "OncRdmaHandleConnectRequest rejects request on ip %u.%u.%u.%u:%u connection already "
              "in hash",
              VEXA_OCTETS(local), rdmaPort.load());
    return refuse();
  }
  RdmaDevice* const device = FindDevice(id);
  if (!device) {
    RDMATRACE(ERROR, "Listener device not found");
    return refuse();
  }
  if (Prepare(qp, device) != 0) return refuse();
  rdma_conn_param param = {};
  param.responder_resources = 1;
  // One RDMA read at a time in each direction. The server's reads of a client's chunks need an
  // initiator_depth above 0.
  param.initiator_depth = 1;
  if (_rdma_accept(qp->id, &param) != 0) {
    RDMATRACE(ERROR, "rdma_accept statechange failed\n");
    qp->Disconnect();
    return;
  }
  RDMATRACE(INFO, "Creating anon rdma iid:%d, serverId:%d", iid, serverId);
  // The binding is created after the accept, so a refused client leaves none behind.
  RpcConnection* const rpcConn =
      RpcBinding::CreateAnonRdmaOnc(IpAddr(peer), rdmaPort, peerPort, serverId, iid);
  RdmaEndPoint* const ep = RdmaEndPoint::Of(rpcConn->binding_);
  const RdmaDestination to = {rpcConn, rpcConn->slotNumber_.load(std::memory_order_relaxed), key};
  ep->inBoundConn[0] = std::make_unique<RdmaConn>(ep, this, to, false);
  RdmaConn& conn = *ep->inBoundConn[0];
  conn.SetMyInfo(*device);
  conn.state = RdmaConnState::Connected;
  conn.qp = qp;
  // Until `conn` is set, OncRdmaDataArrived() drops what arrives. Once `binding` is set,
  // Destroyed() has it closed on its server queue before `qp` is deleted; without one, `qp` is
  // deleted directly.
  qp->conn = &conn;
  qp->binding = rpcConn->binding_;
  ++counters.numConnects;
  MyRpcStats().rdma.numConnects.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace vexa::fs
