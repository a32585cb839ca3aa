/*
 * Keeps the records of a binding's RDMA connections, from their creation to their removal. A
 * destination gets an outgoing and an incoming record in the same slot, and a record enters itself
 * into the server's tables when it is made and leaves them when it is destroyed.
 * RdmaConn::RdmaDisconnect resets a record for another attempt and has the number of connected
 * ones counted anew, which other threads read without a lock.
 */
#include "fs/rpc/rdma/endpoint.h"

#include "fs/common/stats.h"
#include "fs/rpc/rdma/queuepair.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {

RdmaConn::RdmaConn(RdmaEndPoint* endPoint, RdmaServer* server, const RdmaDestination& destination,
                   bool isSender)
    : ep(endPoint), rdmaServer(server), to(destination), sender(isSender) {
  peerInfo.set_ipaddr(to.key.ipaddr);
  peerInfo.set_rdmaport(to.key.rdmaport);
  peerInfo.set_hostid(to.key.hostid);
  rdmaServer->conns.insert(this);
  if (!sender) rdmaServer->rdmaConnHashTable.Insert(to.key, this);
  RDMATRACE(DEBUG, "Init rpcconn %llx rdmaconn %llx %u.%u.%u.%u:%u hostid 0x%llx", Hex(to.conn),
            Hex(this), VEXA_OCTETS(to.key.ipaddr), to.key.rdmaport,
            static_cast<unsigned long long>(to.key.hostid));
}

RdmaConn::~RdmaConn() {
  RdmaDisconnect();
  rdmaServer->conns.erase(this);
  if (!sender) rdmaServer->rdmaConnHashTable.Remove(to.key);
}

void RdmaConn::RdmaDisconnect() {
  // A record in Unusable gets past this and ends in Disconnect too, which makes a new attempt
  // possible.
  if (state == RdmaConnState::Disconnect) return;
  // Taken before the state is overwritten. An attempt given up in Connecting isn't counted as a
  // disconnect.
  const bool wasUp = state == RdmaConnState::Connected || state == RdmaConnState::Authenticating;
  if (qp) {
    qp->Disconnect();
    qp = nullptr;
  }
  state = RdmaConnState::Disconnect;
  peerHasRkey = false;
  enableSessionIdCheck = true;
  ep->CountConnected();
  // The RPC layer may ask for a new one.
  to.conn->rdmaConnectTried_.store(false, std::memory_order_relaxed);
  if (!wasUp) return;
  ++rdmaServer->counters.numDisconnects;
  MyRpcStats().rdma.numDisconnects.fetch_add(1, std::memory_order_relaxed);
}

void RdmaConn::Lost() {
  if (rdmaServer->onc) {
    // This destroys the object whose method is running, so nothing may touch a member afterwards.
    ep->inBoundConn[0].reset();  // a new connection of the client gets a new binding
  } else {
    RdmaDisconnect();
  }
}

// ================ The endpoint

RdmaEndPoint* RdmaEndPoint::Of(RpcBinding* binding) {
  RdmaEndPoint* ep = binding->rdmaEndPoint_.load(std::memory_order_relaxed);
  if (!ep) {
    ep = new RdmaEndPoint(binding);
    // Pairs with the acquire loads in helper.cc: a thread that sees the pointer also sees the
    // finished object.
    binding->rdmaEndPoint_.store(ep, std::memory_order_release);
  }
  return ep;
}

void RdmaEndPoint::AddDestination(RdmaServer* server, const RdmaDestination& to) {
  int free = -1;
  // Going down leaves the lowest slot without any record: with 0 and 2 taken, `free` ends as 1. A
  // free slot doesn't end the loop, as a lower one may hold the destination already.
  for (int i = RpcBinding::MaxIps - 1; i >= 0; --i) {
    const RdmaConn* const conn = outBoundConn[i].get();
    if (conn && conn->Is(to)) return;
    if (!conn && !inBoundConn[i]) free = i;
  }
  // Another binding to the same peer may already have one; then this one has none.
  if (free < 0 || server->rdmaConnHashTable.Lookup(to.key)) return;
  outBoundConn[free] = std::make_unique<RdmaConn>(this, server, to, true);
  inBoundConn[free] = std::make_unique<RdmaConn>(this, server, to, false);
}

void RdmaEndPoint::RemoveDestination(RdmaServer*, const RdmaDestination& to) {
  bool any = false;
  for (int i = 0; i < RpcBinding::MaxIps; ++i) {
    for (auto* const conn : {&outBoundConn[i], &inBoundConn[i]}) {
      if (*conn && (*conn)->Is(to)) conn->reset();
      // Looked at after the reset, so that only records that remain count.
      any = any || *conn;
    }
  }
  if (any) return;
  // The binding's next peer mustn't learn the key to our memory that was meant for this one.
  MutexLock lock(rdmaAccessLock_);
  rdmaAccessInfo_.Clear();
  sendAccessInfo_.store(0, std::memory_order_relaxed);
}

// Opens only the outgoing connection. When AddDestination could make no record, the loop finds
// none and nothing is attempted.
void RdmaEndPoint::Connect(RdmaServer* server, const RdmaDestination& to) {
  AddDestination(server, to);
  for (const auto& conn : outBoundConn) {
    if (conn && conn->Is(to)) return conn->Connect();
  }
}

void RdmaEndPoint::RdmaDisconnect(RdmaServer*, const RdmaDestination&) {
  for (int i = 0; i < RpcBinding::MaxIps; ++i) {
    if (outBoundConn[i]) outBoundConn[i]->RdmaDisconnect();
    if (inBoundConn[i]) inBoundConn[i]->RdmaDisconnect();
  }
}

void RdmaEndPoint::CountConnected() {
  int count = 0;
  for (const auto& conn : outBoundConn) {
    if (conn && conn->state == RdmaConnState::Connected && conn->peerHasRkey) ++count;
  }
  connected.store(count, std::memory_order_relaxed);
}

}  // namespace vexa::fs
