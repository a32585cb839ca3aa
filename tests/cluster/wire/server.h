// One server of the cluster: a port of the loopback interface, and the programs that can be called
// there. Each connection has a thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <thread>

#include "fs/common/mutex.h"
#include "tests/cluster/control/faults.h"
#include "tests/cluster/control/later.h"
#include "tests/cluster/control/requestlog.h"
#include "tests/cluster/wire/program.h"
#include "tests/cluster/wire/rdma.h"

namespace vexa::cluster {

class Connection;
class Secrets;

// What all servers share.
struct Backstage {
  Faults faults;
  RequestLog log;
  Later later;
  Secrets* secrets = nullptr;  // only set when the cluster asks for sealing
};

class Server {
 public:
  // With port 0, the first start chooses a free one.
  Server(std::string name, Backstage* backstage, uint16_t port = 0)
      : name_(std::move(name)), backstage_(backstage), port_(port) {}
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  const std::string& name() const { return name_; }
  // Doesn't change when the server is stopped and started again, unless it moves meanwhile.
  uint16_t port() const { return port_; }
  // By which clients recognise it.
  uint64_t id() const { return id_; }
  void SetId(uint64_t id) { id_ = id; }
  bool running() const { return running_; }
  Backstage& backstage() const { return *backstage_; }
  Rdma& rdma() { return rdma_; }

  // Call it before the first start. The program has to outlive the server.
  void Export(int number, Program* program) { programs_[number] = program; }
  Program* Find(int number) const;

  // Call Start and Stop from one thread at a time.
  bool Start();
  // Returns after all requests have been answered.
  void Stop();
  // A stopped server will start on another port: that of `other`, which gets this one's, or a new
  // one.
  void Move(Server* other);

 private:
  struct Peer {
    std::shared_ptr<Connection> connection;
    std::thread thread;
  };

  // Makes a socket at port_; -1 when the port is taken.
  int Bind(bool mayShare) const;
  // Makes keeper_, and chooses port_ if need be.
  bool KeepPort();
  void Accept();

  const std::string name_;
  Backstage* const backstage_;
  std::map<int, Program*> programs_;
  uint16_t port_;
  std::atomic<uint64_t> id_{0};
  int keeper_ = -1;  // never listens, but reserves the port while the server is stopped
  int listener_ = -1;
  std::atomic<bool> running_{false};
  std::thread accepts_;
  Rdma rdma_;

  fs::Mutex mutex_;
  std::list<Peer> peers_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
