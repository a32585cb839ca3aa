#include "fs/client/fileclient/cc/async/lanes.h"

#include <memory>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

static bool GivesUp(const VexClient* client) {
  return client && (client->closeInProgress() || !client->mountMode().IsHard());
}

void ContainerLanes::Run(const VexClient* client, uint32_t cid, std::function<void()> job) {
  struct Step {
    std::function<void()> job;
    GlobalDispatchWA link = {};
  };
  auto* const step = new Step{std::move(job)};
  step->link.arg = step;
  step->link.cb = [](void* arg, int) {
    const std::unique_ptr<Step> self(static_cast<Step*>(arg));
    self->job();
  };
  Run(client, cid, &step->link);
}

void ContainerLanes::Run(const VexClient* client, uint32_t cid, GlobalDispatchWA* step) {
  const Container container(client, cid);
  MutexLock lock(mtx_);
  Lane& lane = lanes_[container];
  if (lane.running >= most_ && !GivesUp(client)) {
    lane.waiting.Append(step, step);
    return;
  }
  ++lane.running;
  lock.Unlock();
  Start(container, step);
}

void ContainerLanes::Start(const Container& container, GlobalDispatchWA* step) {
  WorkerPool::Run([this, container, step] { Work(container, step); });
}

void ContainerLanes::Work(const Container& container, GlobalDispatchWA* step) {
  for (;;) {
    step->cb(step->arg, step->err);
    MutexLock lock(mtx_);
    const auto lane = lanes_.find(container);
    if (lane->second.waiting.Empty()) {
      if (--lane->second.running == 0) lanes_.erase(lane);
      return;
    }
    step = lane->second.waiting.PopFront();
    StepList others;
    while (!lane->second.waiting.Empty() && GivesUp(container.first)) {  // they keep the client
      GlobalDispatchWA* const other = lane->second.waiting.PopFront();
      others.Append(other, other);
      ++lane->second.running;
    }
    lock.Unlock();
    while (!others.Empty()) Start(container, others.PopFront());
  }
}

}  // namespace vexa::fs
