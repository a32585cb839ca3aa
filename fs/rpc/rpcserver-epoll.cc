// The event loop. Sockets are registered once, edge-triggered, for everything: an event says that
// something has changed, and then we read or write until the system has or takes no more. So the
// registration never changes while a connection lives.
//
// One round of the loop runs the steps that were posted, writes what they queued, checks the
// sockets and handles what has arrived. Frames of one round share system calls, in both directions.
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/socketaddr.h"
#include "fs/common/stats.h"
#include "fs/common/util.h"
#include "fs/rpc/polling.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// How long the thread goes on polling after it had work, because then answers and further calls are
// likely; an idle process sleeps.
constexpr int64_t kPollNs = 50000;

constexpr int kAcceptsPerTurn = 64;
constexpr int kAcceptPauseMs = 100;
constexpr int kEpollPauseMs = 10;

constexpr uint32_t kEnd = EPOLLRDHUP | EPOLLHUP | EPOLLERR;

// An event's data: generation and number of a descriptor, or one of these.
constexpr uint64_t kWake = UINT64_MAX;
constexpr uint64_t kListener = uint64_t{1} << 63;  // | its index

uint64_t WordOf(const RpcSocket& socket) {
  return uint64_t{socket.generation} << 32 | static_cast<uint32_t>(socket.fd);
}

int Register(int epollFd, int fd, uint32_t events, uint64_t word) {
  epoll_event event = {};
  event.events = events;
  event.data.u64 = word;
  return epoll_ctl(epollFd, EPOLL_CTL_ADD, fd, &event) == 0 ? 0 : errno;
}

}  // namespace

void RpcServer::Poke() {
  MyRpcStats().pokes.fetch_add(1, std::memory_order_relaxed);
  const NoCancel call;
  const uint64_t one = 1;
  // It can only fail when the counter is full, and then the loop has been woken.
  if (write(wakeFd_, &one, sizeof(one)) < 0) return;
}

RpcSocket* RpcServer::LookupSocket(int fd) const {
  if (fd < 0 || static_cast<size_t>(fd) >= sockets_.size()) return nullptr;
  RpcSocket* const socket = sockets_[static_cast<size_t>(fd)].get();
  return socket && socket->open ? socket : nullptr;
}

RpcSocket* RpcServer::AddSocket(int fd, uint16_t port, RpcConnection* conn) {
  const size_t index = static_cast<size_t>(fd);
  if (index >= sockets_.size()) sockets_.resize(index + 1);
  auto& slot = sockets_[index];
  if (!slot) slot = std::make_unique<RpcSocket>(*this, fd);

  const int on = 1;
  setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
  int err = fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | O_NONBLOCK) == 0 ? 0 : errno;
  if (!err) {
    err = Register(epollFd_, fd, EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET, WordOf(*slot));
  }
  if (err) {
    RPCLOG(0, "Socket %d can't be watched, error %d\n", fd, err);
    close(fd);
    return nullptr;
  }
  slot->open = true;
  slot->hungUp = false;
  slot->port = port;
  slot->conn = conn;
  MyRpcStats().numConnects.fetch_add(1, std::memory_order_relaxed);
  return slot.get();
}

void RpcServer::RemoveSocket(RpcSocket* socket) {
  // Events that were fetched already must not reach the next socket with this number.
  socket->generation = (socket->generation + 1) & (UINT32_MAX >> 1);
  socket->open = false;
  socket->conn = nullptr;
  MarkKnown(socket);
  CountPart(socket, 0);
  // This may have been called by the reader itself.
  if (socket->reader) closedReaders_.push_back(std::move(socket->reader));
  // A child process may still hold the descriptor, which would keep it in the set.
  epoll_ctl(epollFd_, EPOLL_CTL_DEL, socket->fd, nullptr);
  close(socket->fd);
  MyRpcStats().numDisconnects.fetch_add(1, std::memory_order_relaxed);
}

void RpcServer::MarkTicketShown(RpcSocket* socket) {
  if (!silent_.Contains(socket)) return;
  silent_.Remove(socket);
  unproven_.PushBack(socket);
}

void RpcServer::MarkKnown(RpcSocket* socket) { SilentSockets::Unlink(socket); }

void RpcServer::Run() {
  if (!GlobalDispatch::SetMyCpuQid(GlobalDispatch::ServerQid(moduleIdx_), iid_)) return;
  // Block SIGPIPE, so that writing to a closed connection is just an error.
  sigset_t pipe;
  sigemptyset(&pipe);
  sigaddset(&pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &pipe, nullptr);

  Register(epollFd_, wakeFd_, EPOLLIN | EPOLLET, kWake);
  for (size_t i = 0; i < listeners_.size(); ++i) {
    Register(epollFd_, listeners_[i].fd, EPOLLIN, kListener | i);
  }
  rbi_.StartCallTimer();

  epoll_event events[kMaxEvents];
  int64_t lastWorkNs = 0;
  for (;;) {
    const bool more = GlobalDispatch::Dispatch(true);
    const bool busy = rbi_.SendQueued() || more;

    const bool sleep = !busy && !PollOn(lastWorkNs + kPollNs) && GlobalDispatch::MarkIdle();
    const int timeoutMs = sleep ? clk::WaitSliceMs(GlobalDispatch::TimeTillFirstEvent()) : 0;
    const int count = epoll_wait(epollFd_, events, kMaxEvents, timeoutMs);
    if (count < 0 && errno != EINTR) {
      const int err = errno;
      RPCLOG_RARELY("*** epoll failed %d, error %d %s", count, err, strerror(err));
      clk::SleepMs(kEpollPauseMs);
    }
    if (sleep) GlobalDispatch::MarkInDispatch();

    for (int i = 0; i < count; ++i) HandleEvent(events[i].data.u64, events[i].events);
    closedReaders_.clear();
    if (busy || count > 0) lastWorkNs = clk::MonoNs();
  }
}

void RpcServer::HandleEvent(uint64_t word, uint32_t events) {
  if (word == kWake) return;
  if (word & kListener) {
    const size_t index = word & ~kListener;
    return events & kEnd ? ListenAgain(index) : AcceptConnections(listeners_[index]);
  }
  RpcSocket* const socket = LookupSocket(static_cast<int>(word & UINT32_MAX));
  const auto current = [socket, word] { return socket && socket->open && WordOf(*socket) == word; };
  if (!current()) return;

  if (RpcConnection* const conn = socket->conn) {
    if (conn->connectState_ == ConnectState::Connecting) {
      conn->NotifyConnected();
    } else if (conn->writeBlocked_ && (events & EPOLLOUT)) {
      conn->NotifyReadyToWrite();
    }
  }
  // The end of a connection is noticed when reading, after the replies that the peer sent before.
  if (!current() || !(events & (EPOLLIN | kEnd))) return;
  if (events & kEnd) socket->hungUp = true;
  DataArrived(socket);
}

// Peers know the port, so it stays the same. The port for ONC calls isn't opened again.
void RpcServer::ListenAgain(size_t index) {
  Listener& listener = listeners_[index];
  if (listener.fd >= 0) {
    RPCLOG(0, "The socket that listened on port %d hung up\n", listener.port);
    // A child process may still hold it.
    epoll_ctl(epollFd_, EPOLL_CTL_DEL, listener.fd, nullptr);
    close(std::exchange(listener.fd, -1));
  }
  if (listener.type == PT_ONC) return;
  if (const int err = Open(&listener)) return PauseAccepting(err);
  Register(epollFd_, listener.fd, acceptPaused_ ? 0u : uint32_t{EPOLLIN}, kListener | index);
}

void RpcServer::AcceptConnections(const Listener& listener) {
  for (int i = 0; i < kAcceptsPerTurn; ++i) {
    sockaddr_storage storage;
    sockaddr* const addr = reinterpret_cast<sockaddr*>(&storage);
    socklen_t len = sizeof(storage);
    const int fd =
        KeepOffStandardStreams(accept4(listener.fd, addr, &len, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (fd < 0) {
      const int err = errno;
      if (err == EAGAIN) return;
      if (err == ECONNABORTED || err == EINTR) continue;
      if (err == EMFILE && KeepDescriptorsFree(INT64_MAX)) continue;
      PauseAccepting(err);
      return;
    }
    IpAddr peer;
    peer.CopyFrom(addr);
    if (!MayConnect(listener, peer)) {
      RPCLOG(1, "Not in white-list, rejecting %s\n", peer.toString().c_str());
      close(fd);
      continue;
    }
    // The system gives the lowest free number.
    if (!KeepDescriptorsFree(int64_t{fd} + 1)) {
      RPCLOG_RARELY("No descriptor to spare for %s, rejecting it", peer.toString().c_str());
      close(fd);
      continue;
    }
    StartKeepalive(fd);
    if (RpcSocket* const socket = AddSocket(fd, listener.port, nullptr)) silent_.PushBack(socket);
  }
}

// Leaves a quarter of the descriptors to the host program, however many peers connect. While there
// are few strangers, connections of our own that nobody uses make room for them. Peers open
// connections in advance; when there are too many, this closes those of strangers, who may be about
// to show a ticket or have shown one and be authenticating: the oldest of the larger group, so that
// neither group takes all of the room. False when that isn't enough.
bool RpcServer::KeepDescriptorsFree(int64_t used) {
  rlimit limit = {};
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return true;
  const auto all = static_cast<int64_t>(limit.rlim_cur);
  int64_t excess = std::min(used, all) - (all - all / 4);
  if (excess > 0 && silent_.Size() + unproven_.Size() < limit.rlim_cur / 8 &&
      noneIdleEra_ != rbi_.era()) {
    const auto count = static_cast<size_t>(excess);
    if (rbi_.CloseIdle(count, count)) return true;
    noneIdleEra_ = rbi_.era();
  }
  while (excess > 0 && !(silent_.Empty() && unproven_.Empty())) {
    RpcSocket* const oldest = (silent_.Size() < unproven_.Size() ? unproven_ : silent_).Front();
    if (oldest->conn) {
      oldest->conn->CloseConnection(ECONNRESET);
    } else {
      RemoveSocket(oldest);
    }
    --excess;
  }
  return excess <= 0;
}

bool RpcServer::MayConnect(const Listener& listener, const IpAddr& peer) {
  if (listener.type == PT_ONC) return AcceptsONCFrom(peer);
  return !whitelist_ || whitelist_->Contains(peer) || SubnetList(kThisHost).Contains(peer);
}

void RpcServer::PauseAccepting(int err) {
  if (acceptPaused_) return;
  RPCLOG_RARELY("Accept error %d", err);
  acceptPaused_ = true;
  WatchListeners(0);
  GlobalDispatch::AddTimed(kAcceptPauseMs, &AcceptAgain, this, 0, &acceptWA_);
}

void RpcServer::AcceptAgain(void* server, int) {
  auto* const self = static_cast<RpcServer*>(server);
  self->acceptPaused_ = false;
  self->WatchListeners(EPOLLIN);
  for (size_t i = 0; i < self->listeners_.size(); ++i) {
    if (self->listeners_[i].fd < 0) self->ListenAgain(i);
  }
}

void RpcServer::WatchListeners(uint32_t events) {
  for (size_t i = 0; i < listeners_.size(); ++i) {
    epoll_event event = {};
    event.events = events;
    event.data.u64 = kListener | i;
    epoll_ctl(epollFd_, EPOLL_CTL_MOD, listeners_[i].fd, &event);
  }
}

}  // namespace vexa::fs
