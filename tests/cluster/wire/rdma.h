// The RDMA side of a file server, on simulated devices: clients that have called connect to it, and
// it reads and writes the memory whose key they have told.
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
  // The device's address in host order, at which clients reach file servers; 0: there is none, and
  // the cluster does without RDMA. Set before anything starts.
  static inline uint32_t address = 0;

  // Connects come to the port with that number. Clients know the server by its id. False when
  // there is no such device.
  bool Start(uint16_t port, uint64_t serverId);
  void Stop();

  // A header that came from a client, and one that goes to him.
  void Heard(const fs::RpcHeader& header) VEXA_EXCLUDES(mutex_);
  void Tell(uint64_t client, fs::RpcHeader* header) VEXA_EXCLUDES(mutex_);

  // Puts bytes into the client's pieces, one after the other, or gets them. Returns an errno.
  int Put(uint64_t client, std::string_view bytes, const std::vector<RemotePiece>& to);
  int Get(uint64_t client, const std::vector<RemotePiece>& from, char* bytes);

  // For tests: closes all connections; refuses new ones; forgets the right keys.
  bool Disturb(const std::string& how) VEXA_EXCLUDES(mutex_);

 private:
  struct Link;
  struct Client {
    std::shared_ptr<Link> link;
    uint32_t key = 0;
    int untold = 0;  // frames that will tell him of his connection
  };

  void Serve();
  std::shared_ptr<Link> LinkOf(uint64_t client, uint32_t* key) VEXA_EXCLUDES(mutex_);
  // After an error it never works again.
  void Drop(uint64_t client, const std::shared_ptr<Link>& link) VEXA_EXCLUDES(mutex_);

  struct Library;  // the connection manager's objects
  std::shared_ptr<Library> library_;
  uint16_t port_ = 0;
  uint64_t serverId_ = 0;
  std::atomic<bool> running_{false};
  std::thread thread_;

  fs::Mutex mutex_;
  std::map<uint64_t, Client> clients_ VEXA_GUARDED_BY(mutex_);  // by what they call themselves
  bool refuses_ VEXA_GUARDED_BY(mutex_) = false;
};

}  // namespace vexa::cluster
