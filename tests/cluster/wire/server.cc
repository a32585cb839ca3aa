/*
 * Runs a TCP server that can stop and start again at the same port. The bound socket keeper_ holds
 * the port, while Start binds a second socket to it, listens there and starts the accepting
 * thread. That thread adds a Peer with its own thread for each connection; mutex_ guards the list,
 * which Stop empties.
 */
#include "tests/cluster/wire/server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <random>
#include <utility>

#include "tests/cluster/wire/connection.h"

namespace vexa::cluster {

Program* Server::Find(int number) const {
  const auto program = programs_.find(number);
  return program == programs_.end() ? nullptr : program->second;
}

Server::~Server() {
  Stop();
  if (keeper_ >= 0) close(keeper_);
}

static void Share(int socket) {
  const int on = 1;
  setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
}

int Server::Bind(bool mayShare) const {
  const int bound = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // The option only helps if it is set before bind.
  if (mayShare) Share(bound);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(Rdma::address ? INADDR_ANY : INADDR_LOOPBACK);
  address.sin_port = htons(port_);
  if (bind(bound, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    close(bound);
    return -1;
  }
  return bound;
}

// Chooses a port below those that the system assigns (from 32768 on), where clients left over from
// other tests may still look for their servers.
bool Server::KeepPort() {
  constexpr int kFirst = 10'000, kEnd = 32'768, kTries = 1000;
  if (port_ != 0) return (keeper_ = Bind(true)) >= 0;
  std::random_device random;
  for (int i = 0; i < kTries && keeper_ < 0; ++i) {
    port_ = static_cast<uint16_t>(kFirst + random() % (kEnd - kFirst));
    // Without sharing, bind fails if another socket has the port, and the loop tries another
    // number from 10000 to 32767.
    keeper_ = Bind(false);
  }
  Share(keeper_);  // so that listener_ can use the port, too
  return keeper_ >= 0;
}

bool Server::Start() {
  if (running_) return true;
  if (keeper_ < 0 && !KeepPort()) return false;
  listener_ = Bind(true);
  if (listener_ < 0) return false;
  if (listen(listener_, 1024) != 0) {
    close(listener_);
    return false;
  }
  running_ = true;
  accepts_ = std::thread([this] { Accept(); });
  return true;
}

void Server::Stop() {
  if (!running_) return;
  running_ = false;
  // This wakes accept4, and running_ is already false, so the loop ends. The descriptor is closed
  // only after the join, as its number could otherwise be reused while the thread still uses it.
  shutdown(listener_, SHUT_RDWR);
  accepts_.join();
  close(listener_);
  std::list<Peer> peers;
  {
    fs::MutexLock lock(mutex_);
    // The accepting thread has ended, so no peer can be added any more. Swapping the list out lets
    // the joins below run without the lock.
    peers.swap(peers_);
  }
  // All connections are shut before the first join, so that they wind down at the same time.
  for (Peer& peer : peers) peer.connection->Shut();
  for (Peer& peer : peers) peer.thread.join();
}

void Server::Move(Server* other) {
  if (other) {
    // Each socket moves along with its port number, so both ports stay reserved throughout.
    std::swap(port_, other->port_);
    std::swap(keeper_, other->keeper_);
    return;
  }
  const int former = std::exchange(keeper_, -1);
  port_ = 0;
  KeepPort();
  close(former);  // only then, so that it isn't the same one
}

void Server::Accept() {
  while (running_) {
    const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0) {
      if (errno == EINTR || errno == ECONNABORTED) continue;
      if (running_) usleep(1000);  // out of descriptors
      continue;
    }
    const int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    auto connection = std::make_shared<Connection>(this, socket);
    fs::MutexLock lock(mutex_);
    // Threads of ended connections are joined when the next client arrives. Erasing a peer whose
    // thread is still joinable would terminate the process.
    for (auto peer = peers_.begin(); peer != peers_.end();) {
      if (peer->connection->ended()) {
        peer->thread.join();
        peer = peers_.erase(peer);
      } else {
        ++peer;
      }
    }
    // The lambda's own pointer keeps the connection alive while it serves, even when the list no
    // longer holds it.
    peers_.push_back({connection, std::thread([connection] { connection->Serve(); })});
  }
}

}  // namespace vexa::cluster
