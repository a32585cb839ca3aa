// What two peers tell each other in the headers of ordinary frames to use RDMA.
#include <algorithm>

#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/queuepair.h"

namespace vexa::fs {
namespace {

// Frames that carry the news after the first one: some may get lost with their connection.
constexpr int kRepeats = 16;

}  // namespace

// Called for a connection that we opened, to give the peer the key and address of our memory.
// There is one entry for each device, so a second connection over the same device updates it. If
// sessions 5 and 6 share a device and 6 is completed first, the entry still says 6 after 5 is
// done.
void RdmaEndPoint::Announce(const RdmaConn& conn, const RdmaDevice& device) {
  const ibv_mr& memory = *device.memory();
  MutexLock lock(rdmaAccessLock_);
  auto* const entries = rdmaAccessInfo_.mutable_rsi();
  auto it = std::find_if(entries->begin(), entries->end(),
                         [&](const RdmaSegmentInfo& rsi) { return rsi.devid() == device.devId; });
  RdmaSegmentInfo* const entry = it != entries->end() ? &*it : entries->Add();
  entry->set_devid(device.devId);
  entry->set_rkey(memory.rkey);
  entry->set_baseaddr(reinterpret_cast<uint64_t>(memory.addr));
  // Connections may be completed in another order than they were begun.
  entry->set_sessionid(std::max(entry->sessionid(), conn.myInfo.sessionid()));
  // Storing the number instead of adding to it starts the repeats anew with each change. It
  // happens under the lock, so TakeRdmaAccessInfo gets entries and count that belong together.
  sendAccessInfo_.store(kRepeats, std::memory_order_relaxed);
}

// Completes a connection that the peer opened, once its key is here, and tells the peer so.
// Entries are kept by our own address; a newer connection on the same address replaces the older
// entry.
void RdmaEndPoint::SetRdmaConnectInfo(RdmaConn* conn) {
  {
    MutexLock lock(rdmaAccessLock_);
    auto* const entries = rdmaAccessInfo_.mutable_rci();
    auto it = std::find_if(entries->begin(), entries->end(), [&](const RdmaConnectInfo& rci) {
      return rci.ipaddr() == conn->myInfo.ipaddr();
    });
    *(it != entries->end() ? &*it : entries->Add()) = conn->myInfo;
    sendAccessInfo_.store(kRepeats, std::memory_order_relaxed);
  }
  conn->state = RdmaConnState::Connected;
}

// Moves the collected news out and leaves nothing behind: until there is more, the next call
// yields an empty info and 0 frames. What `info` held before is dropped.
void RdmaEndPoint::TakeRdmaAccessInfo(RdmaAccessInfo* info, int* frames) {
  MutexLock lock(rdmaAccessLock_);
  info->Clear();
  info->Swap(&rdmaAccessInfo_);
  *frames = sendAccessInfo_.exchange(0, std::memory_order_relaxed);
}

// The peer's rsi entries come from its Announce and concern connections that it opened, which are
// inbound here. Its rci entries come from SetRdmaConnectInfo and confirm that it has the key for
// connections that we opened.
void RdmaEndPoint::SetRdmaAccessInfo(const RdmaAccessInfo& info) {
  for (const RdmaSegmentInfo& rsi : info.rsi()) {
    if (!rsi.has_devid()) continue;
    for (const auto& conn : inBoundConn) {
      if (!conn || !conn->peerInfo.has_devid() || conn->peerInfo.devid() != rsi.devid()) continue;
      // News is repeated in several frames, so an older session id may come after a newer one; it
      // must not lower the value.
      conn->peerSessionIdFromRpc = std::max(conn->peerSessionIdFromRpc, rsi.sessionid());
      if (rsi.has_baseaddr()) conn->peerMemInfo.set_baseaddr(rsi.baseaddr());
      if (!rsi.has_rkey()) continue;
      conn->peerMemInfo.set_rkey(rsi.rkey());
      if (conn->state == RdmaConnState::Authenticating) SetRdmaConnectInfo(conn.get());
    }
  }
  for (const RdmaConnectInfo& rci : info.rci()) {
    if (!rci.has_rdmaport() || !rci.has_ipaddr() || !rci.has_hostid()) continue;
    for (const auto& conn : outBoundConn) {
      if (!conn || !conn->myInfo.has_rdmaport() || conn->to.key.ipaddr != rci.ipaddr()) continue;
      // A host id of 0 in our key fits any host at that address; otherwise the ids have to be
      // equal.
      if (conn->to.key.hostid == 0 || conn->to.key.hostid == rci.hostid()) conn->peerHasRkey = true;
    }
  }
  CountConnected();
}

}  // namespace vexa::fs
