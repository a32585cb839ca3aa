// The RDMA connections of a binding.
//
// Each address of the binding has two. Over the outgoing one, which we open, the peer reads and
// writes our memory: once it is there, our frames tell him the key to that. Over the incoming one
// we read and write his. So file data moves over the outgoing connections of a client, which are
// the incoming ones of his server.
//
// All of this is queue 28's, but for the members that say otherwise.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "fs/common/mutex.h"
#include "fs/proto/rdma.pb.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

class RdmaEndPoint;
struct RdmaQpContext;

// The numbers appear in reports.
enum class RdmaConnState : uint8_t {
  Disconnect = 0,
  Connecting = 2,
  Authenticating = 3,  // accepted; the peer hasn't told us the key to his memory yet
  Connected = 4,
  Unusable = 5,  // not tried again before the RPC connection is closed
};

// An address of a binding as it was when somebody asked for something: by now the slot may have
// another one, and another number.
struct RdmaDestination {
  RpcConnection* conn;
  uint32_t slotNumber;
  RdmaConnKey key;
};

class RdmaConn {
 public:
  // The connection that a peer will open (`sender` is false) can be found by its key.
  RdmaConn(RdmaEndPoint* ep, RdmaServer* server, const RdmaDestination& to, bool sender);
  ~RdmaConn();
  RdmaConn(const RdmaConn&) = delete;
  RdmaConn& operator=(const RdmaConn&) = delete;

  bool Is(const RdmaDestination& other) const {
    return to.conn == other.conn && to.slotNumber == other.slotNumber;
  }

  // Closes the connection, or ends the attempt to open it.
  void RdmaDisconnect();
  // The peer is gone. Of an ONC client this is the end of the object.
  void Lost();

  // ---- connect.cc: opening it, in up to three attempts of several steps

  void Connect();
  void ResolveRoute();
  void RdmaEstablishConnection();
  void RdmaPostProcessEstablishedConnection();
  void AttemptFailed();

  // ---- accept.cc

  // Describes our side of the connection on that device.
  void SetMyInfo(const RdmaDevice& device);

  RdmaEndPoint* const ep;
  RdmaServer* const rdmaServer;
  const RdmaDestination to;
  const bool sender;
  RdmaConnState state = RdmaConnState::Disconnect;
  RdmaQpContext* qp = nullptr;  // null in Disconnect and Unusable

  RdmaConnectInfo myInfo;
  RdmaConnectInfo peerInfo;
  RdmaSegmentInfo peerMemInfo;        // incoming: his memory
  uint32_t peerSessionIdFromRpc = 0;  // incoming: the newest that he has told for the device
  bool enableSessionIdCheck = false;  // incoming: what he told may be about an earlier connection
  bool peerHasRkey = false;           // outgoing: he has accepted it
  uint64_t totalSubmits = 0;

 private:
  void RdmaCMConnectOne();
  void ConnectFailed(int err);

  int nfailed_ = 0;
};

// Belongs to its binding and stays when that is used for another peer.
class RdmaEndPoint {
 public:
  explicit RdmaEndPoint(RpcBinding* binding) : binding(binding) {}
  // The binding's; made if need be.
  static RdmaEndPoint* Of(RpcBinding* binding);

  void AddDestination(RdmaServer* server, const RdmaDestination& to);
  void RemoveDestination(RdmaServer* server, const RdmaDestination& to);
  void Connect(RdmaServer* server, const RdmaDestination& to);
  // Closes the connections of all destinations.
  void RdmaDisconnect(RdmaServer* server, const RdmaDestination& to);

  // ---- accessinfo.cc

  // What the peer has told.
  void SetRdmaAccessInfo(const RdmaAccessInfo& info);
  // The peer may learn that we have accepted his connection. It is in use from now on.
  void SetRdmaConnectInfo(RdmaConn* conn);
  // Over this connection the peer can use our memory.
  void Announce(const RdmaConn& conn, const RdmaDevice& device);
  // Any thread. For the next frame to the peer; empty when there is nothing to tell.
  void TakeRdmaAccessInfo(RdmaAccessInfo* info, int* frames);
  bool HasNews() const { return sendAccessInfo_.load(std::memory_order_relaxed) > 0; }

  // After each change of a connection.
  void CountConnected();

  // ---- transfer.cc

  // Posts the transfer or ends it with an error. False when it has to wait for room.
  bool Transfer(RdmaWA* wa);

  RpcBinding* const binding;
  std::unique_ptr<RdmaConn> outBoundConn[RpcBinding::MaxIps];
  std::unique_ptr<RdmaConn> inBoundConn[RpcBinding::MaxIps];
  int waiters = 0;           // transfers in the server's list
  uint64_t blockedPass = 0;  // of that, in which there was no room

  // Any thread reads these.
  std::atomic<int> connected{0};  // outgoing connections that the peer uses
  std::atomic<uint64_t> inBytes{0};
  std::atomic<uint64_t> outBytes{0};

 private:
  RdmaConn* ConnForOp(const RdmaWA& wa, bool* full);

  Mutex rdmaAccessLock_;
  RdmaAccessInfo rdmaAccessInfo_ VEXA_GUARDED_BY(rdmaAccessLock_);  // not told yet
  std::atomic<int> sendAccessInfo_{0};  // so many more frames will carry it
};

}  // namespace vexa::fs
