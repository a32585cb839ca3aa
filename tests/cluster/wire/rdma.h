// The RDMA side of a file server, on simulated devices. Clients that have called the server connect
// to it, and it reads and writes their memory with the keys that they have sent.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::fs {
class RpcHeader;
}

namespace vexa::cluster {

// A piece of a client's memory.
struct RemotePiece {
  uint64_t address;
  uint32_t length;
};

class Rdma {
 public:
  // The device's address in host order, at which clients reach file servers; 0: no device, and no
  // RDMA. Set it before anything starts.
  static inline uint32_t address = 0;

  // Accepts connections at this port. Clients identify the server by its id. False when there is no
  // such device.
  bool Start(uint16_t port, uint64_t serverId);
  void Stop();

  // Handles a header from a client, and adds to one for the client.
  void Heard(const fs::RpcHeader& header) VEXA_EXCLUDES(mutex_);
  void Tell(uint64_t client, fs::RpcHeader* header) VEXA_EXCLUDES(mutex_);

  // Write bytes to the client's pieces, one after the other, or read them. Return an errno.
  int Put(uint64_t client, std::string_view bytes, const std::vector<RemotePiece>& to);
  int Get(uint64_t client, const std::vector<RemotePiece>& from, char* bytes);

  // For tests: closes all connections, refuses new ones, or forgets the right keys.
  bool Disturb(const std::string& how) VEXA_EXCLUDES(mutex_);

 private:
  struct Link;
  struct Client {
    std::shared_ptr<Link> link;
    uint32_t key = 0;
    int untold = 0;  // how many frames will still tell the client about its connection
  };

  void Serve();
  std::shared_ptr<Link> LinkOf(uint64_t client, uint32_t* key) VEXA_EXCLUDES(mutex_);
  // Removes a connection after an error, as it never works again.
  void Drop(uint64_t client, const std::shared_ptr<Link>& link) VEXA_EXCLUDES(mutex_);

  struct Library;  // the connection manager's objects
  std::shared_ptr<Library> library_;
  uint16_t port_ = 0;
  uint64_t serverId_ = 0;
  std::atomic<bool> running_{false};
  std::thread thread_;

  fs::Mutex mutex_;
  std::map<uint64_t, Client> clients_ VEXA_GUARDED_BY(mutex_);  // by the clients' own numbers
  bool refuses_ VEXA_GUARDED_BY(mutex_) = false;
};

}  // namespace vexa::cluster
