// Opens connections, and authenticates both sides.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/security.h"
#include "fs/common/socketaddr.h"
#include "fs/common/util.h"
#include "fs/proto/programs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// If subnets choose the source address, a dead path has to be noticed soon, because there may be
// another one.
constexpr int kUserTimeoutMs = 10000;
// Without a descriptor, a call waits for 10 ms, then 20 and so on: others may close some meanwhile.
constexpr int kMaxPauseMs = 100;

void SetOption(int sock, int level, int option, int value, const char* name) {
  if (setsockopt(sock, level, option, &value, sizeof(value)) != 0) {
    RPCLOG(0, "%s: error %d\n", name, errno);
  }
}

// `source` may be empty: then the system chooses.
int ConnectFrom(const SocketAddr& source, const SocketAddr& target, bool userTimeout, int* sock) {
  sockaddr_storage storage;
  const sockaddr* const addr = reinterpret_cast<const sockaddr*>(&storage);
  const int family = target.ip().family();
  const int fd =
      KeepOffStandardStreams(socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (fd < 0) {
    const int err = errno;
    RPCLOG_RARELY("ConnectTo: socket error %d", err);
    return err;
  }
  if (userTimeout) {
    SetOption(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, kUserTimeoutMs, "user timeout");
  }

  const char* step = "bind to";
  const SocketAddr* at = &source;
  int err = 0;
  if (source.ip().valid() || source.port() != 0) {
    SetOption(fd, SOL_SOCKET, SO_REUSEADDR, 1, "reuse address");
    socklen_t len = source.toSockaddr(&storage);
    if (!source.ip().valid()) {
      // Any address. The port is at the same place for both families.
      storage = {};
      storage.ss_family = static_cast<sa_family_t>(family);
      reinterpret_cast<sockaddr_in*>(&storage)->sin_port = htons(source.port());
      len = family == IPV6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
    }
    if (bind(fd, addr, len) != 0) err = errno;
  }
  if (!err) {
    StartKeepalive(fd);
    step = "connect to";
    at = &target;
    const socklen_t len = target.toSockaddr(&storage);
    if (connect(fd, addr, len) != 0 && errno != EINPROGRESS) err = errno;
  }
  if (err) {
    const bool tryAnyPort = err == EADDRNOTAVAIL && source.port() != 0;
    RPCLOG(tryAnyPort ? 3 : 0, "Failed to %s %s %s error: %d sock: %d\n", step,
           family == IPV6 ? "IPv6" : "IPv4", at->toString().c_str(), err, fd);
    close(fd);
    return err;
  }
  *sock = fd;
  return 0;
}

}  // namespace

void StartKeepalive(int sock) {
  // Needed even with short time-outs: some calls have none, and would wait for a dead host for
  // ever.
  const int idle = std::max(1, RpcBinding::timeoutSeconds_.load(std::memory_order_relaxed) / 2);
  SetOption(sock, SOL_SOCKET, SO_KEEPALIVE, 1, "keepalive");
  SetOption(sock, IPPROTO_TCP, TCP_KEEPIDLE, idle, "keep IDLE");
  SetOption(sock, IPPROTO_TCP, TCP_KEEPCNT, 1, "keep CNT");
}

int ConnectTo(const RpcServer& server, const IpAddr& ip, uint16_t port, int* sock,
              bool fromOwnPort) {
  const SocketAddr target(ip, port);
  const auto connectFrom = [&](const IpAddr& source, bool userTimeout) {
    const uint16_t ownPort = fromOwnPort ? server.clientBindPort() : 0;
    const int err = ConnectFrom(SocketAddr(source, ownPort), target, userTimeout, sock);
    // The port may already have a connection to this peer, or one that isn't completely closed.
    if (err != EADDRNOTAVAIL || ownPort == 0) return err;
    return ConnectFrom(SocketAddr(source, 0), target, userTimeout, sock);
  };
  if (!server.addresses().honourSubnets()) return connectFrom(IpAddr(), false);

  IpAddr sources[RpcAddresses::kMaxIps];
  const int count = server.addresses().GetLocalIpSources(sources, RpcAddresses::kMaxIps, ip);
  for (int i = 0; i < count; ++i) {
    if (!server.addresses().IsIpOperational(sources[i])) continue;
    const int err = connectFrom(sources[i], true);
    // When this process has no room for a connection, neither path nor peer is to blame.
    if (err == 0 || IsOutOfRoom(err)) return err;
  }
  RPCLOG(0, "ConnectTo: Failed to connect to server %s with clients: %d%s\n",
         target.toString().c_str(), count,
         count == 0 ? ".\nVerify IPv4(s) supported by VEXA_SUBNETS." : "");
  return EHOSTUNREACH;
}

// ================ The binding

void RpcBinding::ConnectToPeer(RpcWorkArea* wa, int pauseMs) {
  const uint32_t era = static_cast<uint32_t>(rbi().era());
  const uint32_t threshold = inactiveThreshold100Millis_.load(std::memory_order_relaxed);
  // Something between us and the peer may have forgotten connections that were idle for long. To an
  // anonymous peer, we couldn't open another one.
  if (threshold != 0 && era - lastSendRequestEra_ > threshold && !anon_ && !HasCalls()) {
    CloseAllConnections(ECONNRESET);
  }
  lastSendRequestEra_ = era;

  int err = 0;
  switch (connectState_.load(std::memory_order_relaxed)) {
    case ConnectState::Disconnect: {
      // Of many calls that wait for a descriptor, one tries for all.
      const int64_t now = clk::MonoMs();
      err = noRoomMs_ == now ? EMFILE : OpenConnections();
      if (IsOutOfRoom(err)) noRoomMs_ = now;
      break;
    }
    case ConnectState::Authenticating:
      // The peer may have connected to us, and may not have authenticated itself.
      if (!authenticating_ && EnsureTicket() == 0) {
        StartAuthentication(FindConnection(ConnectState::Authenticating));
      }
      break;
    case ConnectState::Unusable:
      err = EADDRNOTAVAIL;
      break;
    case ConnectState::Local:
    case ConnectState::Program:
      server().LocalRequest(wa);
      return;
    default:
      break;
  }
  if (IsOutOfRoom(err) && pauseMs < kMaxPauseMs) {
    const auto again = [](void* arg, int pauseMs) {
      auto* const wa = static_cast<RpcWorkArea*>(arg);
      // If its time is up, the wheel has dropped it.
      if (!wa->wheelLink.linked()) wa->callBinding->rbi().RememberWA(wa, 0);
      wa->callBinding->ConnectToPeer(wa, pauseMs);
    };
    GlobalDispatch::AddTimed(static_cast<uint64_t>(pauseMs) + 10, again, wa, pauseMs + 10,
                             &wa->globalWA);
  } else if (err) {
    rbi().CallAllCBs(wa, err);
  } else {
    XmitOnAnyConnection(wa);
  }
}

// Connects to all addresses at the same time.
int RpcBinding::OpenConnections() {
  Mark();
  int err = 0;
  if (anon_.load(std::memory_order_relaxed)) {
    err = EADDRNOTAVAIL;  // it was the peer who connected to us
  } else if (secure_) {
    err = EnsureTicket();
    if (err) {
      RPCLOG(1, "Unable to connect to the peer %s as ticket is not present or has expired\n",
             GetPeerSockAddr().c_str());
    }
  }
  if (err) {
    CloseBinding(err);
    return err;
  }

  ForgiveBlackListed();
  handshake_ = false;
  peerCapabilities_ = 0;
  bool tried = false, connecting = false;
  err = ECONNRESET;
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    RpcConnection& c = *conn(i);
    if (!c.wellKnown_ || c.connectState_ == ConnectState::BlackList) continue;
    if (g_RdmaHelper->AddRdmaConnectionFunc) g_RdmaHelper->AddRdmaConnectionFunc(&c);
    tried = true;
    int sock = -1;
    const auto connect = [&] { return ConnectTo(server(), c.ip_, port_, &sock, !c.wasForgotten_); };
    err = connect();
    if (IsOutOfRoom(err) && rbi().CloseIdle(1)) err = connect();
    if (!err) rbi().KeepDescriptorsFree(sock);
    RpcSocket* const socket = err ? nullptr : server().AddSocket(sock, listenPort_, &c);
    if (!err && !socket) err = ENFILE;
    RPCLOG(3, "Connect to peer %s, binding %p sock %d, err %d\n",
           SocketAddr(c.ip_, port_).toString().c_str(), static_cast<void*>(this), sock, err);
    if (err) {
      c.connectState_ = ConnectState::Failed;
      continue;
    }
    c.Attach(socket);
    c.connectState_ = ConnectState::Connecting;
    connecting = true;
  }
  if (!tried) {
    RPCLOG_RARELY(
        "Unable to connect to the peer %s as no well known connection is present in its binding, "
        "err %d",
        GetPeerSockAddr().c_str(), err);
  }
  if (connecting) {
    connectState_.store(ConnectState::Connecting, std::memory_order_relaxed);
    return 0;
  }
  CloseBinding(err);
  return err;
}

// An operator who removed hosts didn't mean to cut us off from the last one for ever.
void RpcBinding::ForgiveBlackListed() {
  const int count = numIps_.load(std::memory_order_acquire);
  for (int i = 0; i < count; ++i) {
    if (conn(i)->wellKnown_ && conn(i)->connectState_ != ConnectState::BlackList) return;
  }
  for (int i = 0; i < count; ++i) {
    if (conn(i)->wellKnown_) conn(i)->connectState_ = ConnectState::Disconnect;
  }
}

RpcConnection* RpcBinding::FindConnection(ConnectState state) {
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    if (conn(i)->connectState_ == state) return conn(i);
  }
  return nullptr;
}

int RpcBinding::EnsureTicket() {
  const auto usable = [this] { return Security::IsTicketAndKeyUsable(*ticketAndKeyToUse_); };
  if (ticketAndKeyToUse_ && usable()) return 0;
  RenewTicket();
  if (!ticketAndKeyToUse_) return ErrNoTicket;
  return usable() ? 0 : ErrTicketExpired;
}

void RpcBinding::SetConnected(RpcConnection* conn) {
  conn->connectState_ = ConnectState::Connected;
  ++ipsConnected_;
  if (connectState_.load(std::memory_order_relaxed) != ConnectState::Connected) {
    Mark();
    newIpsDropped_ = false;
    connectState_.store(ConnectState::Connected, std::memory_order_relaxed);
  }
  SendLater();
}

void RpcBinding::SetRdmaPort(uint16_t port) {
  uint16_t none = 0;
  if (port == 0 || !rdmaPort_.compare_exchange_strong(none, port)) return;
  if (!g_RdmaHelper->AddRdmaConnectionFunc) return;
  MutexLock lock(rbi().wkBindingMtx);
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    g_RdmaHelper->AddRdmaConnectionFunc(conn(i));
  }
}

void RpcBinding::RefreshRdmaConnections() {
  if (!g_RdmaHelper->RdmaDisconnectFunc || !g_RdmaHelper->RdmaConnectFunc) return;
  MutexLock lock(rbi().wkBindingMtx);
  const int count = numIps_.load(std::memory_order_relaxed);
  for (int i = 0; i < count; ++i) g_RdmaHelper->RdmaDisconnectFunc(conn(i));
  for (int i = 0; i < count; ++i) g_RdmaHelper->RdmaConnectFunc(conn(i));
}

// ================ A connection

void RpcConnection::Attach(RpcSocket* socket) {
  socket_ = socket;
  socket->conn = this;
  myConnId_ = binding_->rbi().NextConnId();
}

void RpcConnection::NotifyConnected() {
  int err = 0;
  socklen_t len = sizeof(err);
  if (getsockopt(socket_->fd, SOL_SOCKET, SO_ERROR, &err, &len) != 0) err = errno;
  if (err) {
    RPCLOG(1, "connect failed, ip %s, port %d, sock %d, err %d\n", ip_.toString().c_str(),
           binding_->port_, socket_->fd, err);
    CloseConnection(err);
    return;
  }

  RpcBinding& binding = *binding_;
  const ConnectState state = binding.connectState_.load(std::memory_order_relaxed);
  // Replies to calls from before this connection are ignored.
  if (state == ConnectState::Connecting) binding.epoch_ = binding.rbi().NextEpoch();
  if (binding.isProven()) {
    binding.SetConnected(this);
    return;
  }
  // One connection authenticates, and the others wait for it.
  connectState_ = ConnectState::Authenticating;
  if (!binding.authenticating_) binding.StartAuthentication(this);
}

void RpcConnection::MarkAuthenticated() {
  const bool wasKnown = std::exchange(peerHasKey_, true);
  // Anyone can repeat an authentication, but only the peer goes on with the key in our answer.
  if (!wasKnown && rights_.ticket) binding_->rights_ = rights_;
  if (connectState_ == ConnectState::Authenticating || binding_->authenticating_) {
    binding_->MarkAuthenticated();
  }
  if (!wasKnown) binding_->CloseDuplicates(*this);
}

// ================ Authentication
//
// We send our ticket with a number. A peer that can open the ticket finds the user key in it, and
// seals its answer with that key: the number plus a secret addend, and a key for the rest of the
// session.

namespace {

struct AuthenticationWA {
  RpcConnection* conn;
  uint32_t epoch;
  uint32_t connId;
  AuthenticationReq request;
  AuthenticationResp response;
  RpcWorkArea rpcWA;
};

int GetAuthenticationMessageError(const AuthenticationWA& awa) {
  const AuthenticationResp& response = awa.response;
  if (!response.has_status()) return EINVAL;
  if (response.status() != 0) return response.status();
  if (!response.has_challengeresponse()) return EINVAL;
  if (response.sessionkey().key().size() != Security::kKeyLen) return EINVAL;
  const uint64_t addend = response.challengeresponse() - awa.request.challenge();
  if (addend == Security::HandshakeAddend()) return 0;
  RPCLOG(0,
         "%s answers an authentication with the number in it plus %llu, and not plus %llu: the "
         "setting VEXA_HANDSHAKE_ADDEND has to be what its deployment uses\n",
         awa.conn->binding_->GetPeerSockAddr().c_str(), static_cast<unsigned long long>(addend),
         static_cast<unsigned long long>(Security::HandshakeAddend()));
  return EACCES;
}

}  // namespace

void RpcBinding::StartAuthentication(RpcConnection* conn) {
  connectState_.store(ConnectState::Authenticating, std::memory_order_relaxed);
  authenticating_ = conn;
  auto* const awa = new AuthenticationWA;
  awa->conn = conn;
  awa->epoch = epoch_;
  awa->connId = conn->myConnId_;
  awa->request.set_challenge(Security::GenerateRandomNumber());
  awa->request.set_exchangeid(server().exchangeId());

  const auto done = [](void* arg, int err) {
    const std::unique_ptr<AuthenticationWA> awa(static_cast<AuthenticationWA*>(arg));
    RpcBinding& binding = *awa->conn->binding_;
    // The connection may be closed by now, or the peer was faster and proved itself by a call.
    if (binding.epoch_ != awa->epoch || awa->conn->myConnId_ != awa->connId ||
        awa->conn->connectState_ == ConnectState::Connected) {
      return;
    }
    if (!err) err = GetAuthenticationMessageError(*awa);
    binding.ConnectionAuthenticated(awa->response, err);
  };
  awa->rpcWA.Begin(this, done, awa);
  awa->rpcWA.call = {.program = SecureServerProgramId,
                     .procedure = ChallengeResponseProc,
                     .request = {.msg = &awa->request},
                     .reply = &awa->response};
  awa->rpcWA.isAuthRequest = true;
  awa->rpcWA.conn = conn;
  awa->rpcWA.srcCpuQid = static_cast<uint16_t>(serverQid());
  NewCall(&awa->rpcWA);
}

void RpcBinding::ConnectionAuthenticated(const AuthenticationResp& response, int err) {
  authenticating_ = nullptr;
  if (err) {
    RPCLOG(1, "Authentication to %s failed with %d\n", GetPeerSockAddr().c_str(), err);
    for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
      if (conn(i)->connectState_ == ConnectState::Authenticating) conn(i)->CloseConnection(err);
    }
    return;
  }
  isServer_ = true;
  const Key& key = response.sessionkey();
  sessionKeyServer_ = !response.has_exchangeresponse() || response.exchangeresponse();
  if (!sessionKey_) {
    sessionKey_ = std::make_unique<Key>(key);
    renewalEra_ = rbi().era() + SessionKeyRenewalTimeSecs * 10;
    // Another of our bindings to this peer may know the next key already.
    server().ForEachConnection([&](const RpcConnection* known) {
      const RpcBinding& other = *known->binding_;
      const auto has = [&key](const auto& k) { return k && k->key() == key.key(); };
      const Key* const next = has(other.sessionKey_)       ? other.nextSessionKey_.get()
                              : has(other.prevSessionKey_) ? other.sessionKey_.get()
                                                           : nullptr;
      if (next) nextSessionKey_ = std::make_unique<Key>(*next);
    });
  } else if (sessionKey_->key() > key.key()) {
    // Of two keys made at the same time both sides take the smaller one.
    unusedSessionKey_ = std::move(sessionKey_);
    sessionKey_ = std::make_unique<Key>(key);
  } else if (sessionKey_->key() != key.key() && gaveKeyOn_) {
    // Our key stays valid, but the peer may not have read it yet: it certainly knows the key only
    // after our answer, and uses its own until then. The other connections wait for that.
    unusedSessionKey_ = std::make_unique<Key>(key);
    authenticating_ = gaveKeyOn_;
    SetConnected(gaveKeyOn_);
    return;
  }
  MarkAuthenticated();
}

void RpcBinding::MarkAuthenticated() {
  RPCLOG(5, "Authentication complete for %s\n", GetPeerSockAddr().c_str());
  authenticating_ = nullptr;
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    if (conn(i)->connectState_ == ConnectState::Authenticating) SetConnected(conn(i));
  }
}

}  // namespace vexa::fs
