#include "fs/client/fileclient/cc/async/lanes.h"

#include <algorithm>
#include <deque>
#include <memory>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/clock.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

// Stands for the servers of jobs that need several containers.
constexpr int kSeveral = -1;

static bool GivesUp(const VexClient& client) {
  return client.closeInProgress() || !client.mountMode().IsHard();
}

int RoomAtServer(const LaneLimits& limits, int running, int begun, int64_t quietMs, bool isFirst) {
  constexpr int kMany = 256;
  // A little less than the second after which waiting jobs look again.
  constexpr int64_t kQuietMs = 900, kLongQuietMs = 9900;
  int room = limits.atOnce - begun;
  if (room <= 0) room = quietMs >= (running < kMany ? kQuietMs : kLongQuietMs) ? 1 : 0;
  return isFirst ? room : std::min(room, limits.ofServer - running);
}

// ---- Lanes

void Lanes::Limit(int ofContainer, int atOnce) {
  MutexLock lock(mtx_);
  limits_.ofContainer = ofContainer;
  limits_.atOnce = atOnce;
}

Lanes::Place Lanes::Enter(VexClient* client, uint32_t cid, GlobalDispatchWA* job) {
  const ContainerKey key(client, cid);
  if (!client) return EnterAt(0, key, job);
  if (cid == 0) return EnterAt(kSeveral, key, job);
  const int master = client->MasterOf(cid);
  if (master || GivesUp(*client)) return EnterAt(master, key, job);
  {
    MutexLock lock(mtx_);
    HasToWait(job);
    const auto [found, isFirst] = lookUps_.try_emplace(key);
    if (!isFirst) {
      found->second.Append(job, job);
      return {};
    }
  }
  WorkerPool::Run([this, key, job] { LookUp(key, job); });
  return {};
}

// The container may have no master for a while; then its jobs wait for the ZUVE, not for a server.
void Lanes::LookUp(const ContainerKey& key, GlobalDispatchWA* job) {
  constexpr int kAskAgainMs = 5000;
  int master = 0;
  if (!key.first->FindMasterOf(key.second, &master)) {
    return WorkerPool::RunAfter(kAskAgainMs, [this, key, job] { LookUp(key, job); });
  }
  StepList jobs;
  jobs.Append(job, job);
  {
    MutexLock lock(mtx_);
    const auto found = lookUps_.find(key);
    jobs.Append(&found->second);
    lookUps_.erase(found);
  }
  while (!jobs.Empty()) {
    GlobalDispatchWA* const next = jobs.PopFront();
    if (const Place place = EnterAt(master, key, next)) Begin(next, place);
  }
}

Lanes::Place Lanes::EnterAt(int server, const ContainerKey& key, GlobalDispatchWA* job) {
  MutexLock lock(mtx_);
  Container& container = containers_[key];
  container.key = key;
  container.most = key.first && key.second == 0 ? INT_MAX : limits_.ofContainer;
  container.server = {key.first, server};
  if (container.waiting.Empty() && container.running < container.most) {
    Server& at = servers_[container.server];
    at.key = container.server;
    const bool isNext = at.idle.Empty() && (container.running == 0 || at.ready.Empty());
    if (isNext && HasRoom(at, container)) return Take(&container, &at);
    AddReady(&container, &at);
  }
  HasToWait(job);
  container.waiting.Append(job, job);
  if (std::exchange(isTimed_, true)) return {};
  lock.Unlock();
  rearrange_.cb = [](void* lanes, int) { static_cast<Lanes*>(lanes)->Rearrange(); };
  rearrange_.arg = this;
  WorkerPool::RunAfter(1000, &rearrange_);
  return {};
}

bool Lanes::HasRoom(const Server& server, const Container& container) const {
  const int64_t quietMs = clk::MonoMs() - server.changedMs;
  LaneLimits limits = limits_;
  // A table whose put buffers are full keeps eight places, and others mustn't wait for it.
  if (server.key.second == kSeveral) limits.atOnce = std::max(limits.atOnce, 64);
  return RoomAtServer(limits, server.running, server.begun, quietMs, container.running == 0) > 0;
}

void Lanes::AddReady(Container* container, Server* server) {
  const bool isIdle = container->running == 0;
  auto& list = isIdle ? server->idle : server->ready;
  // The jobs of those that wait in front may hang, and this one's have just ended. But while threads
  // are short, all take turns.
  if (isIdle && server->called == 0) {
    list.PushFront(container);
  } else {
    list.PushBack(container);
  }
}

Lanes::Place Lanes::Take(Container* container, Server* server) {
  ++container->running;
  ++server->running;
  ++server->begun;
  ++server->called;
  server->changedMs = clk::MonoMs();
  // Jobs that hang never end, so they don't make a server slow whose others are quick.
  const bool isSlow =
      server->running > limits_.ofContainer && server->changedMs - server->slowMs < 1000;
  return {container, server, server->changedMs, isSlow};
}

GlobalDispatchWA* Lanes::Leave(Place* place) {
  Container* const container = place->container;
  Server* const server = place->server;
  Jobs next;
  {
    MutexLock lock(mtx_);
    --container->running;
    --server->running;
    server->begun = server->called;
    server->changedMs = clk::MonoMs();
    if (server->changedMs - place->beganMs >= 100) server->slowMs = server->changedMs;
    // It may begin again, or sooner than its place in `ready` says.
    const bool wasFull = !container->link.linked();
    if (!container->waiting.Empty() && (wasFull || container->running == 0)) {
      decltype(server->ready)::Unlink(container);
      Server& other = servers_[container->server];
      other.key = container->server;
      AddReady(container, &other);
      StartWaiting(&other, &next);
    }
    StartWaiting(server, &next);
    if (container->running == 0 && container->waiting.Empty()) {
      containers_.erase(containers_.find(container->key));
    }
    if (server->running == 0) servers_.erase(servers_.find(server->key));
  }
  if (next.empty()) return nullptr;
  for (size_t i = 1; i < next.size(); ++i) Begin(next[i].first, next[i].second);
  *place = next[0].second;
  return next[0].first;
}

// Containers take turns.
void Lanes::StartWaiting(Server* server, Jobs* next) {
  for (auto* const list : {&server->idle, &server->ready}) {
    while (!list->Empty() && HasRoom(*server, *list->Front())) {
      Container* const container = list->PopFront();
      GlobalDispatchWA* const job = container->waiting.PopFront();
      next->emplace_back(job, Take(container, server));
      const bool isReady = !container->waiting.Empty() && container->running < container->most;
      if (isReady) AddReady(container, server);
    }
  }
}

void Lanes::Rearrange() {
  std::deque<std::pair<ContainerKey, StepList>> waiting;
  {
    MutexLock lock(mtx_);
    isTimed_ = false;
    const auto take = [&](Container* container) {
      waiting.emplace_back(container->key, std::exchange(container->waiting, {}));
    };
    for (auto& [key, server] : servers_) {
      while (!server.idle.Empty()) take(server.idle.PopFront());
      while (!server.ready.Empty()) take(server.ready.PopFront());
    }
    for (auto& [key, container] : containers_) {
      if (!container.waiting.Empty()) take(&container);
    }
    std::erase_if(containers_, [](const auto& entry) { return entry.second.running == 0; });
  }
  // In turns, and first those whose turn it is, or a container whose jobs hang could take all room.
  for (; !waiting.empty(); waiting.pop_front()) {
    auto [key, jobs] = waiting.front();
    FindAgain(key.first, key.second, jobs.PopFront());
    if (!jobs.Empty()) waiting.emplace_back(key, jobs);
  }
}

// ---- ContainerLanes

void ContainerLanes::Run(VexClient* client, uint32_t cid, std::function<void()> job) {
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

void ContainerLanes::Run(VexClient* client, uint32_t cid, GlobalDispatchWA* step) {
  if (client && GivesUp(*client)) return WorkerPool::Run(step);
  if (const Place place = Enter(client, cid, step)) Begin(step, place);
}

void ContainerLanes::Begin(GlobalDispatchWA* job, const Place& place) {
  WorkerPool::Run([this, job, place] {
    Place at = place;
    for (GlobalDispatchWA* next = job; next; next = Leave(&at)) {
      Started(at);
      next->cb(next->arg, next->err);
    }
  });
}

}  // namespace vexa::fs
