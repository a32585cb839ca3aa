// Closing connections and bindings: what happens to the calls that depended on them, and to
// bindings that can't be used any more.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/socketaddr.h"
#include "fs/common/stats.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcprogram.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// How long an unusable binding isn't given to another peer, because work that was posted for it may
// be under way.
constexpr int64_t kRecycleMs = 900000;
// But unknown peers could use up the memory meanwhile. So when there are many, one second is
// enough: by then, what was posted when the last call ended has run.
constexpr size_t kManyUnusable = 4096;
constexpr int64_t kRecycleEarlyMs = 1000;

constexpr int kFramesUntilHandshake = 16;

// A connection is forgotten when the system has sent again so often, and at so many looks in a row:
// some 25 seconds. The number alone is reached within five when routers tell that they can't reach
// the host just now.
constexpr int kTriesInVain = 7;
constexpr int kSilentLooks = 5;

// How often the system has sent again since the peer's host acknowledged anything. That of a frozen
// peer acknowledges, even when its buffers are full. What can't be sent at all, such as from an
// address that this host has lost, counts as probes.
int TriesInVain(int sock) {
  tcp_info info = {};
  socklen_t len = sizeof(info);
  if (getsockopt(sock, IPPROTO_TCP, TCP_INFO, &info, &len) != 0) return 0;
  if (info.tcpi_state != TCP_ESTABLISHED) return 0;
  return std::max(info.tcpi_retransmits, info.tcpi_probes);
}

// Whether the connection can be closed without a loss, because neither side is using it. Calls may
// be answered on any connection of the binding, except those on which nothing was sent: the peer
// doesn't know whose they are. While a binding is being opened, its first call isn't queued yet.
bool IsIdle(const RpcConnection& conn) {
  const RpcBinding& binding = *conn.binding_;
  if (binding.connectState_ == ConnectState::Disconnect) return false;
  if (binding.isConnected() && binding.callsOut_ > 0) {
    return !conn.sentRequest_ && !conn.openedByPeer_;
  }
  return !binding.HasCalls() &&
         std::none_of(binding.peer_, std::end(binding.peer_), [](const RpcConnection& other) {
           return other.openedByPeer_ || other.seenRequests_ > 0 || other.inDoubt_ > 0;
         });
}

}  // namespace

void RpcConnection::CloseConnection(int err) {
  if (!socket_) return;
  RpcBinding& binding = *binding_;
  RpcBindingInstance& rbi = binding.rbi();
  RPCLOG(3, "Closing connection %s, anon %d, ipsConn %d, binding %p, sock %d, err %d\n",
         SocketAddr(ip_, binding.port_).toString().c_str(), binding.anon_.load(),
         binding.ipsConnected_.load(), static_cast<void*>(&binding), socket_->fd, err);
  binding.Mark();
  if (err) {
    ++binding.errors_;
    RpcStats& stats = MyRpcStats();
    stats.err[1].fetch_add(1, std::memory_order_relaxed);
    if (err == ECONNRESET) stats.err[0].fetch_add(1, std::memory_order_relaxed);
  }
  if (g_RdmaHelper->RdmaDisconnectFunc) g_RdmaHelper->RdmaDisconnectFunc(this);

  if (connectState_ == ConnectState::Connected) --binding.ipsConnected_;
  binding.server().RemoveSocket(socket_);
  OpenConnection& closed = *this;
  closed = {};

  if (binding.gaveKeyOn_ == this) {
    binding.gaveKeyOn_ = nullptr;
    for (RpcConnection& other : binding.peer_) {
      if (other.rights_.ticket) binding.gaveKeyOn_ = &other;
    }
  }
  ReturnFrames(err);
  if (RpcWorkArea* const reader = std::exchange(reading_, nullptr)) rbi.CallAllCBs(reader, err);
  rbi.FailPendingCalls(&binding, this, err);
  rbi.ReleaseLent(this);
  binding.ConnectionClosed(err);
}

// The peer never got these frames completely, so they can be sent again.
void RpcConnection::ReturnFrames(int err) {
  RpcBindingInstance& rbi = binding_->rbi();
  RpcWAQueue frames;
  while (RpcWorkArea* const wa = xmitQ_.PopFront()) frames.PushFront(wa);
  while (RpcWorkArea* const wa = frames.PopFront()) {
    if (wa->state != RpcWorkArea::Xmitting) continue;  // its reply is being read, and ends it
    if (wa->responseReceived) {
      rbi.CallAllCBs(wa, wa->err);
    } else if (wa->StaysOnConnection()) {
      rbi.CallAllCBs(wa, err);
    } else {
      if (wa->isReply) {
        wa->frame.Rewind();
      } else {
        rbi.RemoveCallWA(wa);
        wa->frame.Release();
        wa->sentAgain = true;
      }
      wa->conn = nullptr;
      binding_->XmitOnAnyConnection(wa, true);
    }
  }
}

// What the binding can do depends on the connections that are left.
void RpcBinding::ConnectionClosed(int err) {
  if (connectState_.load(std::memory_order_relaxed) == ConnectState::Unusable) return;
  if (ipsConnected_ > 0) return;
  const bool brokeOff = authenticating_ && !authenticating_->socket_;
  if (brokeOff) authenticating_ = nullptr;
  // Unless the peer got the session key on a connection that is still open.
  if (!gaveKeyOn_) DeInit();
  if (RpcConnection* const waiting = FindConnection(ConnectState::Authenticating)) {
    connectState_.store(ConnectState::Authenticating, std::memory_order_relaxed);
    if (brokeOff) StartAuthentication(waiting);  // anew
  } else if (FindConnection(ConnectState::Connecting)) {
    connectState_.store(ConnectState::Connecting, std::memory_order_relaxed);
  } else {
    CloseBinding(err);
  }
}

void RpcBinding::DeInit() {
  rights_ = {};
  sessionKey_.reset();
  prevSessionKey_.reset();
  nextSessionKey_.reset();
  unusedSessionKey_.reset();
  keyNum_ = 0;
  usedConnIds_ = {};
}

void RpcBinding::CloseBinding(int err) {
  if (connectState_.load(std::memory_order_relaxed) == ConnectState::Unusable) return;
  Mark();
  handshake_ = false;
  epoch_ = 0;  // belongs to no connection
  if (!Retire()) connectState_.store(ConnectState::Disconnect, std::memory_order_relaxed);

  // Their completions run later, so they can't start other calls meanwhile.
  RpcBindingInstance& rbi = this->rbi();
  while (RpcWorkArea* const wa = xmitQ_.Front()) rbi.CallAllCBs(wa, err);
  rbi.FailPendingCalls(this, nullptr, err);
}

// We can't connect to an anonymous peer, so its binding ends here.
bool RpcBinding::Retire() {
  RpcBindingInstance& rbi = this->rbi();
  {
    // A lookup may just be giving the binding to a caller that wants to connect.
    MutexLock lock(rbi.wkBindingMtx);
    if (!anon_.load(std::memory_order_relaxed)) return false;
    connectState_.store(ConnectState::Unusable, std::memory_order_relaxed);
    for (int i = 0; i < numIps_.load(std::memory_order_relaxed); ++i) {
      rbi.RemoveFromWKConnections(conn(i));
    }
  }
  if (g_RdmaHelper->RemoveRdmaConnectionFunc) {
    for (int i = 0; i < numIps_.load(std::memory_order_relaxed); ++i) {
      g_RdmaHelper->RemoveRdmaConnectionFunc(conn(i));
    }
  }
  peerCapabilities_ = 0;
  unusableSince_ = clk::MonoMs();
  rbi.unusable_.PushBack(this);
  return true;
}

void RpcBindingInstance::RecycleUnusables() {
  const int64_t now = clk::MonoMs();
  RpcBinding* next;
  for (RpcBinding* binding = unusable_.Front(); binding; binding = next) {
    next = BindingList::Next(binding);
    const int64_t age = now - binding->unusableSince_;
    if (age <= (unusable_.Size() > kManyUnusable ? kRecycleEarlyMs : kRecycleMs)) return;
    if (binding->callers_.load(std::memory_order_acquire) > 0) continue;
    unusable_.Remove(binding);
    binding->server().ReturnIPStat(binding->ipStatIdx_);
    Recycle(binding);
  }
}

void RpcBindingInstance::CloseForgotten() {
  std::vector<RpcConnection*> forgotten;
  RpcServer::Get(iid_, serverId_)->ForEachConnection([&forgotten](RpcConnection* conn) {
    const int tries = TriesInVain(conn->socket_->fd);
    conn->silentLooks_ = tries > 0 ? conn->silentLooks_ + 1 : 0;
    if (tries < kTriesInVain || conn->silentLooks_ < kSilentLooks) return;
    if (conn->binding_->callsOut_ > 0) forgotten.push_back(conn);
  });
  for (RpcConnection* const conn : forgotten) {
    if (!conn->socket_) continue;
    RPCLOG(0, "Closing connection to %s, whose host acknowledges nothing, sock %d\n",
           SocketAddr(conn->ip_, conn->binding_->port_).toString().c_str(), conn->socket_->fd);
    // The system would go on sending these requests after the close, and the peer might get them
    // after later ones. This ends the connection at once.
    const sockaddr nobody = {.sa_family = AF_UNSPEC, .sa_data = {}};
    connect(conn->socket_->fd, &nobody, sizeof(nobody));
    conn->wasForgotten_ = true;
    conn->CloseConnection(ETIMEDOUT);
  }
}

bool RpcBindingInstance::CloseIdle(size_t least, size_t most) {
  std::vector<RpcConnection*> idle;
  RpcServer::Get(iid_, serverId_)->ForEachConnection([&idle](RpcConnection* conn) {
    if (IsIdle(*conn)) idle.push_back(conn);
  });
  if (idle.size() < least) return false;
  idle.resize(std::min(idle.size(), most));
  for (RpcConnection* const conn : idle) {
    RpcBinding& binding = *conn->binding_;
    // A peer that loses the connections it knows forgets the session, and refuses the others.
    if (binding.HasCalls()) {
      conn->CloseConnection(ECONNRESET);
    } else {
      binding.CloseAllConnections(ECONNRESET);
    }
  }
  return true;
}

void RpcBindingInstance::KeepDescriptorsFree(int newSocket) {
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlim_t eighth = limit.rlim_cur / 8;
  if (static_cast<rlim_t>(newSocket) >= limit.rlim_cur - eighth) CloseIdle(eighth);
}

bool RpcBinding::HasCalls() const {
  return callsOut_ > 0 || callers_ > 0 || !xmitQ_.Empty() ||
         std::any_of(peer_, std::end(peer_), [](const RpcConnection& conn) {
           return conn.reading_ || !conn.xmitQ_.Empty();
         });
}

void RpcBinding::CloseAllConnections(int err) {
  RPCLOG(1, "Closing all connections of %s with err %d\n", GetPeerSockAddr().c_str(), err);
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) conn(i)->CloseConnection(err);
}

void RpcBinding::RemoveIP(RpcConnection* conn) {
  RpcBindingInstance& rbi = this->rbi();
  {
    MutexLock lock(rbi.wkBindingMtx);
    rbi.RemoveFromWKConnections(conn);
    conn->connectState_ = ConnectState::Unusable;
    const int last = numIps_.load(std::memory_order_relaxed) - 1;
    int i = 0;
    while (this->conn(i) != conn) ++i;
    for (; i < last; ++i) std::swap(peerIndex_[i], peerIndex_[i + 1]);
    numIps_.store(static_cast<uint8_t>(last), std::memory_order_release);
    // Before the slot gets its next address.
    if (g_RdmaHelper->RemoveRdmaConnectionFunc) g_RdmaHelper->RemoveRdmaConnectionFunc(conn);
  }
}

void RpcConnection::updateCounters(uint32_t capabilities, bool isRequest) {
  int& seen = isRequest ? seenRequests_ : seenReplies_;
  if (seen <= kFramesUntilHandshake) ++seen;
  if (handshake_) return;
  peerCapabilities_ = capabilities;
  handshake_ = seen > kFramesUntilHandshake;
}

// ================ Any thread

void RpcBinding::CloseBinding(DispatchCallback cb, void* arg, RpcWorkArea* wa) {
  wa->Begin(this, cb, arg);
  const auto run = [](void* arg, int) {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    wa->callBinding->CloseAllConnections(ECONNRESET);
    wa->callBinding->rbi().CallAllCBs(wa, 0);
  };
  GlobalDispatch::SaveCpuQidAndExecuteAt(serverQid(), &wa->srcCpuQid, run, wa, 0, &wa->globalWA);
}

void RpcBinding::CloseIncomingConnection(RpcCallContext* context, DispatchCallback cb, void* arg,
                                         RpcWorkArea* wa) {
  wa->Begin(this, cb, arg);
  wa->context = context;
  const auto run = [](void* arg, int) {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    const RpcCallContext& context = *wa->context;
    // The peer may have closed it itself, and opened another one.
    if (context.conn && wa->callBinding->epoch_ == context.bindingEpoch &&
        context.conn->myConnId_ == context.myConnId) {
      context.conn->CloseConnection(ECONNABORTED);
    }
    wa->callBinding->rbi().CallAllCBs(wa, 0);
  };
  GlobalDispatch::SaveCpuQidAndExecuteAt(serverQid(), &wa->srcCpuQid, run, wa, 0, &wa->globalWA);
}

void RpcBinding::RemoveConnFromBinding(const IpAddr& host, int serverIndex, DispatchCallback cb,
                                       void* arg, RpcWorkArea* wa) {
  struct Removal {
    IpAddr host;
    RpcBindingInstance* rbi;
    RpcWorkArea* wa;
  };
  wa->Begin(nullptr, cb, arg);
  const auto run = [](void* arg, int) {
    const std::unique_ptr<Removal> removal(static_cast<Removal*>(arg));
    const bool found = removal->rbi->BlackListHost(removal->host);
    removal->rbi->CallAllCBs(removal->wa, found ? 0 : ENOENT);
  };
  auto* const removal = new Removal{host, RpcBindingInstance::Get(MyInstance(), serverIndex), wa};
  GlobalDispatch::SaveCpuQidAndExecuteAt(GlobalDispatch::ServerQid(serverIndex), &wa->srcCpuQid,
                                         run, removal, 0, &wa->globalWA);
}

bool RpcBindingInstance::BlackListHost(const IpAddr& host) {
  std::vector<RpcConnection*> found = WellKnownConnections();
  std::erase_if(found, [&host](const RpcConnection* conn) { return !conn->ip_.Equals(host); });
  RpcServer::Get(iid_, serverId_)->ForEachConnection([&](RpcConnection* conn) {
    if (!conn->wellKnown_ && conn->ip_.Equals(host)) found.push_back(conn);
  });
  for (RpcConnection* const conn : found) {
    conn->CloseConnection(ECONNREFUSED);
    conn->connectState_ = ConnectState::BlackList;
  }
  return !found.empty();
}

}  // namespace vexa::fs
