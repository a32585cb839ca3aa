// Connections that peers open to us. We know them from their calls over TCP.
#include <netinet/in.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/stats.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/queuepair.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {
namespace {

// A request names its sender, and anyone could name one of our peers. So it has to come from one of
// the addresses that we know for that peer.
bool ComesFrom(const RdmaEndPoint& ep, const rdma_cm_id& id) {
  // Addresses in the connection keys are in host byte order, so the sender's address is converted
  // before the comparison. Slots of inBoundConn may be null. It is enough that one of the peer's
  // addresses matches; it needn't be the one that the request names, so a peer may connect from
  // another of its interfaces.
  const uint32_t ip = ntohl(id.route.addr.dst_sin.sin_addr.s_addr);
  return std::any_of(std::begin(ep.inBoundConn), std::end(ep.inBoundConn),
                     [ip](const auto& conn) { return conn && conn->to.key.ipaddr == ip; });
}

}  // namespace

// Takes a request only for a connection that is already in the hash table, and builds the queue
// pair for it. Each refusal ends with qp->Disconnect(), and qp and conn are tied together only
// after the accept went out. The connection then stays in Authenticating until the peer's memory
// key is known.
void RdmaServer::RdmaHandleConnectRequest(const RdmaConnectInfo& connInfo, RdmaQpContext* qp) {
  const rdma_cm_id& id = *qp->id;
  const uint32_t local = ntohl(id.route.addr.src_sin.sin_addr.s_addr);
  const auto reject = [&](const char* what) {
    const int ret = _rdma_reject(qp->id, nullptr, 0);
    RDMATRACE(ERROR, "%s %s from %u.%u.%u.%u:%u hostid 0x%llx ret = %d",
              ret == 0 ? "Rejected" : "Ignored(couldn't reject)", what,
              VEXA_OCTETS(connInfo.ipaddr()), connInfo.rdmaport(),
              static_cast<unsigned long long>(connInfo.hostid()), ret);
    MyRpcStats().rdma.numRejects.fetch_add(1, std::memory_order_relaxed);
    qp->Disconnect();
  };
  if (!subnets.Contains(IpAddr(local))) {
    RDMATRACE(ERROR, "RdmaHandleConnectRequest rejects request on ip [%s]:%u not in VEXA_SUBNETS",
              IpAddr(local).toString().c_str(), rdmaPort.load());
    _rdma_reject(qp->id, nullptr, 0);
    qp->Disconnect();
    return;
  }
  // The key consists of what the request claims: address, port and host id. ComesFrom then checks
  // the claim against the address that the request really came from.
  RdmaConn* const conn =
      rdmaConnHashTable.Lookup({connInfo.ipaddr(), connInfo.rdmaport(), connInfo.hostid()});
  if (!conn || !ComesFrom(*conn->ep, id)) return reject("connection request");
  // Only a completed connection counts as a duplicate. One that is still in Authenticating gets
  // past this line and is replaced by the new request.
  if (conn->state == RdmaConnState::Connected) return reject("duplicate connection request");
  RdmaDevice* const device = FindDevice(local);
  if (!device) return reject("connection request without device");

  conn->RdmaDisconnect();  // an earlier connection that the peer didn't complete
  if (const int err = qp->CreateQp(device)) {
    RDMATRACE(ERROR,
              "qp creation failed in RDMA_CM_EVENT_CONNECT_REQUEST for %u.%u.%u.%u:%u hostid "
              "0x%llx id 0x%llx, errno %d",
              VEXA_OCTETS(connInfo.ipaddr()), connInfo.rdmaport(),
              static_cast<unsigned long long>(connInfo.hostid()), Hex(&id), err);
    conn->state = RdmaConnState::Unusable;
    return reject("connection request");
  }
  // SetRdmaAccessInfo finds the connection for a key by peerInfo.devid(), so without this no key
  // would ever reach it.
  conn->peerInfo = connInfo;
  // This draws a new session id, so it has to come before the info is serialized for the peer.
  conn->SetMyInfo(*device);
  const std::string data = conn->myInfo.SerializeAsString();
  rdma_conn_param param = {};
  param.private_data = data.data();
  // The length field has eight bits, so the serialized info has to stay below 256 bytes.
  param.private_data_len = static_cast<uint8_t>(data.size());
  // One RDMA read at a time may be under way in each direction.
  param.responder_resources = 1;
  param.initiator_depth = 1;
  if (_rdma_accept(qp->id, &param) != 0) {
    RDMATRACE(ERROR, "rdma_accept statechange failed");
    conn->state = RdmaConnState::Unusable;
    qp->Disconnect();
    return;
  }
  qp->conn = conn;
  conn->qp = qp;
  conn->state = RdmaConnState::Authenticating;
  ++counters.numConnects;
  MyRpcStats().rdma.numConnects.fetch_add(1, std::memory_order_relaxed);
  RDMATRACE(DEBUG, "connection established id %llx conn %llx hasPeerRkey %d ep %llx binding %llx",
            Hex(qp->id), Hex(conn), conn->peerMemInfo.has_rkey(), Hex(conn->ep),
            Hex(conn->ep->binding));
  // The key may have come in a frame before this request. SetRdmaAccessInfo completes only
  // connections in Authenticating, so it just stored the key then, and the connection is completed
  // here.
  if (conn->peerMemInfo.has_rkey()) conn->ep->SetRdmaConnectInfo(conn);
}

}  // namespace vexa::fs
