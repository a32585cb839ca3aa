// Jobs that wait for servers. Each has a lane, that of its container, and a thread of its own as
// soon as its turn has come, whatever other jobs wait for. So no server can take another one's
// threads. A server that is slow gets more of them, and one that is silent keeps a few, however
// many jobs wait for it: turns.h has the rules.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <utility>

#include "fs/client/fileclient/cc/async/turns.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

class Workers;

// Any thread may call it. Lives as long as the process.
//
// A job may wait for anything but other jobs of the same ContainerLanes, which may be behind it.
// Its client has to last until it has run. Jobs don't inherit the calling thread's user.
class ContainerLanes {
 public:
  enum Kind {
    kUsual,      // on a soft mount, each job has to fail in its own time, so none waits there
    kWaits,      // jobs wait on soft mounts, too
    kFindsLane,  // the same; jobs find their lane with GoOn, and again each second while they wait
  };
  // `most`: how many jobs of a container run at the same time.
  explicit ContainerLanes(int most) : ContainerLanes({.ofContainer = most}, kUsual) {}
  // `workers`: null for the threads that most lanes share.
  ContainerLanes(const LaneLimits& limits, Kind kind, Workers* workers = nullptr);

  void Limit(const LaneLimits& limits);

  // `cid` is 0 for a job that needs several containers, and Turns::Urgent(cid) for an urgent one: a
  // look-up in that container, or data that somebody waits for. Those have a lane of their own, so
  // that they needn't wait for slower ones.
  void Run(VexClient* client, uint32_t cid, std::function<void()> job);
  // The same without copying: the step is part of the caller's work area.
  void Run(VexClient* client, uint32_t cid, GlobalDispatchWA* step);
  // For a running job that has found out for which container it will wait. False: it has to wait
  // for its turn there, and starts anew then, perhaps before this returns.
  static bool GoOn(VexClient* client, uint32_t cid, GlobalDispatchWA* step);

 private:
  using ContainerKey = std::pair<VexClient*, uint32_t>;
  using LaneKey = Turns::LaneKey;
  using Place = Turns::Place;
  struct Thread {  // what it runs
    ContainerLanes* lanes;
    Place place;
  };

  // False if the container's server isn't known. Then the job enters its lane once it is.
  bool AssignLane(const ContainerKey& key, GlobalDispatchWA* job, LaneKey* lane);
  void LookUp(const ContainerKey& key, GlobalDispatchWA* job);
  void Wait(const LaneKey& key, GlobalDispatchWA* job);
  // Starts all jobs whose turn has come, but returns `wanted`, or the first one if that is null,
  // for the calling thread, if that has a place for it.
  GlobalDispatchWA* Begin(Place* place = nullptr, const GlobalDispatchWA* wanted = nullptr)
      VEXA_RELEASE(mtx_);
  void Serve(GlobalDispatchWA* job, const Place& place);
  void Tick();  // see Turns
  // Runs a second after a job has begun to wait: it may belong to another server by now.
  void RequeueWaiting();

  static thread_local Thread* thisThread_;

  const Kind kind_;
  Workers& workers_;
  std::atomic<bool> isOrdered_;  // LaneLimits::ofServer is 1
  Mutex mtx_;                    // innermost
  Turns turns_ VEXA_GUARDED_BY(mtx_);
  // Containers whose master is being looked up, and the jobs that came meanwhile.
  std::map<ContainerKey, StepList> lookUps_ VEXA_GUARDED_BY(mtx_);
  bool ticks_ VEXA_GUARDED_BY(mtx_) = false;
  bool requeues_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace vexa::fs
