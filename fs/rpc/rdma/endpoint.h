// The RDMA connections of a binding.
//
// Each address of the binding has two. Over the outgoing one, which we open, the peer reads and
// writes our memory; once it is open, our frames tell the peer the key to that memory. Over the
// incoming one we read and write the peer's. So file data moves over a client's outgoing
// connections, which are its server's incoming ones.
//
// Only queue 28 uses all this, except for the members that say otherwise.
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
  Authenticating = 3,  // accepted; the peer hasn't told us the key to its memory yet
  Connected = 4,
  Unusable = 5,  // not tried again before the RPC connection is closed
};

// An address of a binding at the time of a request. By now the slot may have another address and
// another number.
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
  // Called when the peer is gone. For an ONC client, this destroys the object.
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
  RdmaSegmentInfo peerMemInfo;        // incoming: the peer's memory
  uint32_t peerSessionIdFromRpc = 0;  // incoming: the newest that the peer has told for the device
  // Incoming: what the peer told may be about an earlier connection.
  bool enableSessionIdCheck = false;
  bool peerHasRkey = false;  // outgoing: the peer has accepted it
  uint64_t totalSubmits = 0;

 private:
  void RdmaCMConnectOne();
  void ConnectFailed(int err);

  int nfailed_ = 0;
};

// Belongs to its binding, and stays when the binding is used for another peer.
class RdmaEndPoint {
 public:
  explicit RdmaEndPoint(RpcBinding* binding) : binding(binding) {}
  // The binding's object, which is created if necessary.
  static RdmaEndPoint* Of(RpcBinding* binding);

  void AddDestination(RdmaServer* server, const RdmaDestination& to);
  void RemoveDestination(RdmaServer* server, const RdmaDestination& to);
  void Connect(RdmaServer* server, const RdmaDestination& to);
  // Closes the connections of all destinations.
  void RdmaDisconnect(RdmaServer* server, const RdmaDestination& to);

  // ---- accessinfo.cc

  // Takes over what the peer has told.
  void SetRdmaAccessInfo(const RdmaAccessInfo& info);
  // Tells the peer with the next frames that we have accepted its connection, which is used from
  // now on.
  void SetRdmaConnectInfo(RdmaConn* conn);
  // Tells the peer that it can use our memory over this connection.
  void Announce(const RdmaConn& conn, const RdmaDevice& device);
  // Any thread. Gives what the next frame to the peer has to tell; empty when there is nothing.
  void TakeRdmaAccessInfo(RdmaAccessInfo* info, int* frames);
  bool HasNews() const { return sendAccessInfo_.load(std::memory_order_relaxed) > 0; }

  // Call it after each change of a connection.
  void CountConnected();

  // ---- transfer.cc

  // Posts the transfer or ends it with an error. False when it has to wait for room.
  bool Transfer(RdmaWA* wa);

  RpcBinding* const binding;
  std::unique_ptr<RdmaConn> outBoundConn[RpcBinding::MaxIps];
  std::unique_ptr<RdmaConn> inBoundConn[RpcBinding::MaxIps];
  int waiters = 0;           // transfers in the server's list
  uint64_t blockedPass = 0;  // the pass through that list in which there was no room

  // Any thread reads these.
  std::atomic<int> connected{0};  // outgoing connections that the peer uses
  std::atomic<uint64_t> inBytes{0};
  std::atomic<uint64_t> outBytes{0};

 private:
  RdmaConn* ConnForOp(const RdmaWA& wa, bool* full);

  Mutex rdmaAccessLock_;
  RdmaAccessInfo rdmaAccessInfo_ VEXA_GUARDED_BY(rdmaAccessLock_);  // not told yet
  std::atomic<int> sendAccessInfo_{0};  // this many more frames will carry it
};

}  // namespace vexa::fs
