// Jobs that wait for servers, with a lane for each container and one for each server. While a
// server is away, the jobs for it keep a few threads, however many containers it has; the others
// wait in their lanes without one, and jobs for other servers go on.
#pragma once

#include <atomic>
#include <climits>
#include <cstdint>
#include <functional>
#include <map>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

struct LaneLimits {
  int ofContainer;  // how many of its jobs run at the same time
  int atOnce = 64;  // how many begin at a server, and up to as many after each one that ends
  // How many of its jobs run at the same time. Beyond that, containers without a running job may
  // begin one: another server may have taken them over, and only a request finds out.
  int ofServer = INT_MAX;
};

// The rule for servers: how many more jobs may begin. `begun`: how many have since one ended, and
// those that still waited for a thread then. `quietMs`: for how long none has begun or ended. There
// is no fixed limit for a server that answers, because some of its jobs may hang on something else,
// and mustn't stop the others. `isFirst`: none of the container's jobs runs.
int RoomAtServer(const LaneLimits& limits, int running, int begun, int64_t quietMs, bool isFirst);

// Decides when jobs run. Its owner, which derives from it, has the threads for them. Any thread may
// call it. Lives as long as the process.
class Lanes {
  struct Container;
  struct Server;

 public:
  // What a job takes while it runs. Null if it has to wait.
  struct Place {
    Container* container = nullptr;
    Server* server = nullptr;
    int64_t beganMs = 0;
    bool isSlow = false;  // many run at the server, and some that ended lately took long
    explicit operator bool() const { return container != nullptr; }
  };

 protected:
  explicit Lanes(const LaneLimits& limits) : limits_(limits) {}
  ~Lanes() = default;
  void Limit(int ofContainer, int atOnce);

  // Returns the job's place if it may run now. Otherwise it waits; later it goes to Begin or to
  // FindAgain. The client has to last until the job has run. `cid` is 0 for a job that needs
  // several containers: those of a client share a lane, as if they had a server of their own.
  Place Enter(VexClient* client, uint32_t cid, GlobalDispatchWA* job);
  // To be called when a thread takes the job, once for each place. Until then the job counts as one
  // that has just begun, so only a few can queue for threads when the server falls silent.
  static void Started(const Place& place) { --place.server->called; }
  // The job in this place has ended. Returns the next one for this thread, with its place, or null.
  GlobalDispatchWA* Leave(Place* place);

  // The job has to wait. Called with the lock.
  virtual void HasToWait(GlobalDispatchWA*) {}
  // These two are called without a lock, and mustn't wait.
  virtual void Begin(GlobalDispatchWA* job, const Place& place) = 0;
  // Every second, all waiting jobs leave their lanes and have to enter again, because they may
  // belong to other servers by now.
  virtual void FindAgain(VexClient* client, uint32_t cid, GlobalDispatchWA* job) = 0;

 private:
  using ContainerKey = std::pair<VexClient*, uint32_t>;
  using ServerKey = std::pair<VexClient*, int>;
  using Jobs = std::vector<std::pair<GlobalDispatchWA*, Place>>;
  struct Container {
    ContainerKey key;
    ServerKey server;  // for the next job
    int most = 0;
    int running = 0;
    StepList waiting;
    ListLink<Container> link;  // Server::ready
  };
  struct Server {
    ServerKey key;
    int running = 0;
    std::atomic<int> called{0};  // wait for their threads
    int begun = 0;               // since a job ended, and those that were `called` then
    int64_t changedMs = 0;
    int64_t slowMs = 0;  // when a job last ended that had taken long
    // Those with waiting jobs that aren't full; first `idle`, the ones without a running job.
    LinkedList<Container, &Container::link> idle, ready;
  };

  Place EnterAt(int server, const ContainerKey& key, GlobalDispatchWA* job) VEXA_EXCLUDES(mtx_);
  void LookUp(const ContainerKey& key, GlobalDispatchWA* job) VEXA_EXCLUDES(mtx_);
  bool HasRoom(const Server& server, const Container& container) const VEXA_REQUIRES(mtx_);
  static void AddReady(Container* container, Server* server);
  Place Take(Container* container, Server* server) VEXA_REQUIRES(mtx_);
  void StartWaiting(Server* server, Jobs* next) VEXA_REQUIRES(mtx_);
  // Runs a second after a job has begun to wait.
  void Rearrange() VEXA_EXCLUDES(mtx_);

  Mutex mtx_;  // innermost
  LaneLimits limits_ VEXA_GUARDED_BY(mtx_);
  std::map<ContainerKey, Container> containers_ VEXA_GUARDED_BY(mtx_);  // those with jobs
  std::map<ServerKey, Server> servers_ VEXA_GUARDED_BY(mtx_);           // those with running jobs
  // Containers whose master is being looked up, and the jobs that came meanwhile.
  std::map<ContainerKey, StepList> lookUps_ VEXA_GUARDED_BY(mtx_);
  GlobalDispatchWA rearrange_;
  bool isTimed_ VEXA_GUARDED_BY(mtx_) = false;
};

// Runs jobs on threads that may wait. On a soft mount, each job has to fail in its own time, so
// none waits in a lane there.
//
// A job may wait for anything but other jobs of the same ContainerLanes, which may be behind it.
class ContainerLanes : Lanes {
 public:
  // `most`: how many jobs of a container run at the same time.
  explicit ContainerLanes(int most) : Lanes({.ofContainer = most}) {}

  // Jobs don't inherit the calling thread's user.
  void Run(VexClient* client, uint32_t cid, std::function<void()> job);
  // The same without copying: the step is part of the caller's work area.
  void Run(VexClient* client, uint32_t cid, GlobalDispatchWA* step);

 private:
  void Begin(GlobalDispatchWA* job, const Place& place) override;
  void FindAgain(VexClient* client, uint32_t cid, GlobalDispatchWA* job) override {
    Run(client, cid, job);
  }
};

}  // namespace vexa::fs
