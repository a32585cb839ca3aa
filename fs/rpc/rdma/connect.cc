// Opening a connection to a peer's RDMA port. Each step sends a request to the connection manager,
// and the event that answers it starts the next step.
#include <netinet/in.h>

#include <cerrno>

#include "fs/common/stats.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/queuepair.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {
namespace {

// The first attempt counts, too: failures 1 and 2 start another one, failure 3 gives up.
constexpr int kAttempts = 3;
constexpr int kResolveMs = 5000;

}  // namespace

// Does nothing unless the state is Disconnect. So calls during an attempt, or after ConnectFailed
// has set Unusable, are harmless to repeat.
void RdmaConn::Connect() {
  if (state != RdmaConnState::Disconnect) return;
  state = RdmaConnState::Connecting;
  nfailed_ = 0;
  RdmaCMConnectOne();
}

// Begins one attempt with an id and a queue pair context of its own. Errors of the calls made here
// end the whole try through ConnectFailed; only AttemptFailed uses up one attempt and starts the
// next.
void RdmaConn::RdmaCMConnectOne() {
  rdma_cm_id* id = nullptr;
  if (_rdma_create_id(rdmaServer->ech, &id, nullptr, RDMA_PS_TCP) != 0) return ConnectFailed(errno);
  qp = new RdmaQpContext(rdmaServer, id);
  qp->conn = this;
  sockaddr_in peer = {};
  peer.sin_family = AF_INET;
  peer.sin_addr.s_addr = htonl(to.key.ipaddr);
  peer.sin_port = htons(static_cast<uint16_t>(to.key.rdmaport));
  if (_rdma_resolve_addr(id, nullptr, reinterpret_cast<sockaddr*>(&peer), kResolveMs) != 0) {
    const int err = errno;
    RDMATRACE(DEBUG, "_rdma_resolve_addr failed with err:%d : dest %u.%u.%u.%u:%u", err,
              VEXA_OCTETS(to.key.ipaddr), to.key.rdmaport);
    ConnectFailed(err);
  }
}

// Needs the id's address to be resolved. A return value of 0 only means that the request was
// taken; the outcome arrives as an event.
void RdmaConn::ResolveRoute() {
  if (_rdma_resolve_route(qp->id, kResolveMs) != 0) ConnectFailed(errno);
}

// Both sides of a connection use this, the one that opens it and the one that accepts it. The
// server's counter goes up with each call, so a later connection has a higher session id, which is
// what lets the receiver keep the highest one as the newest.
void RdmaConn::SetMyInfo(const RdmaDevice& device) {
  myInfo.set_devid(device.devId);
  myInfo.set_ipaddr(device.ip);
  myInfo.set_rdmaport(rdmaServer->rdmaPort);
  myInfo.set_hostid(rdmaServer->hostId);
  myInfo.set_sessionid(static_cast<uint32_t>(++rdmaServer->rdmaSessionId));
}

// The device is known only after the address has been resolved, so the queue pair can't be created
// any earlier than here. It has to exist before rdma_connect.
void RdmaConn::RdmaEstablishConnection() {
  RdmaDevice* const device = rdmaServer->FindDevice(*qp->id);
  if (!device) return ConnectFailed(ENODEV);
  if (const int err = qp->CreateQp(device)) {
    RDMATRACE(ERROR,
              "rdma_create_qp(id=0x%llx) qp pd %llx pd %llxfailed with errno %d ip %x conn %llx "
              "rdmaConn %llx wa %llx",
              Hex(qp->id), Hex(device->pd), Hex(qp->id->pd), err, device->ip, Hex(this),
              Hex(to.conn), Hex(qp));
    return ConnectFailed(err);
  }
  SetMyInfo(*device);
  const std::string data = myInfo.SerializeAsString();
  rdma_conn_param param = {};
  param.private_data = data.data();
  param.private_data_len = static_cast<uint8_t>(data.size());
  param.responder_resources = 1;
  param.initiator_depth = 1;
  // The field has three bits, so this is the most retransmissions that can be asked for.
  param.retry_count = 7;
  if (_rdma_connect(qp->id, &param) != 0) {
    const int err = errno;
    RDMATRACE(ERROR, "rdma_connect to %u.%u.%u.%u:%u hostid 0x%llx failed with %d",
              VEXA_OCTETS(to.key.ipaddr), to.key.rdmaport,
              static_cast<unsigned long long>(to.key.hostid), err);
    ConnectFailed(err);
  }
}

// Connected means that our end is ready. The peer accepts the connection fully only when the key
// from Announce has reached it in a frame over TCP; its answer then sets peerHasRkey.
void RdmaConn::RdmaPostProcessEstablishedConnection() {
  // Without registered memory, the connection would be of no use to the peer.
  if (!qp->dev->memory()) return AttemptFailed();
  state = RdmaConnState::Connected;
  ep->CountConnected();
  ep->Announce(*this, *qp->dev);
  ++rdmaServer->counters.numConnects;
  MyRpcStats().rdma.numConnects.fetch_add(1, std::memory_order_relaxed);
  RDMATRACE(DEBUG, "connection established id %llx conn %llx peerHasRkey %d ep %llx binding %llx",
            Hex(qp->id), Hex(this), peerHasRkey, Hex(ep), Hex(ep->binding));
}

// The old queue pair has to be given up first, because RdmaCMConnectOne overwrites `qp` with a new
// one.
void RdmaConn::AttemptFailed() {
  qp->Disconnect();
  qp = nullptr;
  if (++nfailed_ < kAttempts) return RdmaCMConnectOne();
  RDMATRACE(DEBUG, "Max retries %d Done. Return err %d", kAttempts, ECONNRESET);
  ConnectFailed(ECONNRESET);
}

// `qp` is null here when AttemptFailed has already given it up, or when no id could be created for
// a further attempt.
void RdmaConn::ConnectFailed(int err) {
  RDMATRACE(ERROR, "RdmaConnect failed with %d", err);
  if (qp) qp->Disconnect();
  qp = nullptr;
  // Not tried again before the RPC connection is closed.
  state = RdmaConnState::Unusable;
}

}  // namespace vexa::fs
