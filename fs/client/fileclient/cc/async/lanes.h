// Jobs that wait for servers, with a lane for each container. While a server is away, the jobs for
// its containers keep a few threads; the others wait in their lanes without one, and jobs for other
// containers go on. On a soft mount, each job has to fail in its own time, so none waits there.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <utility>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

// A job may wait for anything but other jobs of the same ContainerLanes, which may be behind it.
// Lives as long as the process.
class ContainerLanes {
 public:
  // `most`: how many jobs of a container run at the same time.
  explicit ContainerLanes(int most) : most_(most) {}

  // Runs the job on a thread that may wait, after those of the container that came before. Jobs
  // don't inherit the calling thread's user.
  void Run(const VexClient* client, uint32_t cid, std::function<void()> job);
  // The same without copying: the step is part of the caller's work area.
  void Run(const VexClient* client, uint32_t cid, GlobalDispatchWA* step);

 private:
  using Container = std::pair<const VexClient*, uint32_t>;
  struct Lane {
    int running = 0;
    StepList waiting;
  };

  void Start(const Container& container, GlobalDispatchWA* step);
  void Work(const Container& container, GlobalDispatchWA* step) VEXA_EXCLUDES(mtx_);

  const int most_;
  Mutex mtx_;
  std::map<Container, Lane> lanes_ VEXA_GUARDED_BY(mtx_);  // those with jobs
};

}  // namespace vexa::fs
