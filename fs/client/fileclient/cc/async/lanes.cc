#include "fs/client/fileclient/cc/async/lanes.h"

#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

static bool GivesUp(const VexClient& client) {
  return client.closeInProgress() || !client.mountMode().IsHard();
}

static Workers& LaneWorkers() {
  static Workers& workers = *new Workers({.name = "vexa.lane", .kept = 1});
  return workers;
}

thread_local ContainerLanes::Thread* ContainerLanes::thisThread_ = nullptr;

ContainerLanes::ContainerLanes(const LaneLimits& limits, Kind kind, Workers* workers)
    : kind_(kind),
      workers_(workers ? *workers : LaneWorkers()),
      isOrdered_(limits.ofServer == 1),
      turns_(limits) {}

void ContainerLanes::Limit(const LaneLimits& limits) {
  MutexLock lock(mtx_);
  turns_.Limit(limits);
  isOrdered_ = limits.ofServer == 1;
}

// ---- Into a lane

void ContainerLanes::Run(VexClient* client, uint32_t cid, std::function<void()> job) {
  Run(client, cid, Workers::MakeStep(std::move(job)));
}

void ContainerLanes::Run(VexClient* client, uint32_t cid, GlobalDispatchWA* step) {
  if (client && kind_ == kUsual && GivesUp(*client)) return WorkerPool::Run(step);
  // Jobs that keep their order begin in the same lane, and then go on in that of their container.
  LaneKey key;
  if (AssignLane({client, isOrdered_ ? 0 : cid}, step, &key)) Wait(key, step);
}

bool ContainerLanes::AssignLane(const ContainerKey& key, GlobalDispatchWA* job, LaneKey* lane) {
  // Stands for the servers of jobs that need several containers.
  constexpr int kSeveral = -1;
  VexClient* const client = key.first;
  const uint32_t cid = Turns::ContainerOf(key.second);
  *lane = {client, kind_ == kFindsLane ? Turns::kNoServer : 0, key.second};
  if (!client) return true;
  // Jobs that keep their order do so whatever their servers, unless that would take for ever.
  const bool isInOrder = isOrdered_ && !client->HasSilentMaster(cid);
  lane->server = isInOrder ? Turns::kNoServer : cid == 0 ? kSeveral : client->MasterOf(cid);
  if (lane->server || GivesUp(*client)) return true;
  {
    MutexLock lock(mtx_);
    const auto [found, isFirst] = lookUps_.try_emplace(key);
    if (!isFirst) {
      found->second.Append(job, job);
      return false;
    }
  }
  WorkerPool::Run([this, key, job] { LookUp(key, job); });
  return false;
}

// The container may have no master for a while; then its jobs wait for the ZUVE, not for a server.
void ContainerLanes::LookUp(const ContainerKey& key, GlobalDispatchWA* job) {
  constexpr int kAskAgainMs = 5000;
  int master = 0;
  if (!key.first->FindMasterOf(Turns::ContainerOf(key.second), &master)) {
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
  while (!jobs.Empty()) Wait({key.first, master, key.second}, jobs.PopFront());
}

void ContainerLanes::Wait(const LaneKey& key, GlobalDispatchWA* job) {
  mtx_.Lock();
  turns_.Add(key, job);
  Begin();
}

void ContainerLanes::Tick() {
  mtx_.Lock();
  ticks_ = false;
  turns_.Tick();
  Begin();
}

void ContainerLanes::RequeueWaiting() {
  mtx_.Lock();
  requeues_ = false;
  turns_.Second();
  Begin();
  if (isOrdered_) return;  // new jobs could overtake them
  mtx_.Lock();
  auto waiting = turns_.TakeWaiting();
  mtx_.Unlock();
  // In turns, or a container whose jobs hang could take all room.
  for (; !waiting.empty(); waiting.pop_front()) {
    auto [key, jobs] = waiting.front();
    const bool findsLane = kind_ == kFindsLane;
    Run(findsLane ? nullptr : key.client, findsLane ? 0 : key.cid, jobs.PopFront());
    if (!jobs.Empty()) waiting.emplace_back(key, jobs);
  }
}

// ---- On a thread

GlobalDispatchWA* ContainerLanes::Begin(Place* place, const GlobalDispatchWA* wanted) {
  std::vector<std::pair<GlobalDispatchWA*, Place>> others;
  GlobalDispatchWA* mine = nullptr;
  Place next;
  while (GlobalDispatchWA* const job = turns_.Next(&next)) {
    if (place && !mine && (!wanted || job == wanted)) {
      mine = job;
      *place = next;
    } else {
      others.emplace_back(job, next);
    }
  }
  const bool ticks = turns_.NeedsTick() && !std::exchange(ticks_, true);
  const bool requeues = turns_.HasWaiting() && !std::exchange(requeues_, true);
  mtx_.Unlock();

  for (const auto& [job, at] : others) {
    workers_.Run(Workers::MakeStep([this, job = job, at = at] { Serve(job, at); }));
  }
  const auto later = [this](int64_t ms, void (ContainerLanes::*look)()) {
    workers_.RunAfter(ms, Workers::MakeStep([this, look] { (this->*look)(); }));
  };
  if (ticks) later(Turns::kTickMs, &ContainerLanes::Tick);
  if (requeues) later(1000, &ContainerLanes::RequeueWaiting);
  return mine;
}

void ContainerLanes::Serve(GlobalDispatchWA* job, const Place& place) {
  Thread self = {this, place};
  thisThread_ = &self;
  while (job) {
    job->cb(job->arg, job->err);
    const bool goesOn = workers_.DecideToGoOn();
    mtx_.Lock();
    if (self.place.lane) turns_.End(self.place);
    job = Begin(goesOn ? &self.place : nullptr);
  }
  thisThread_ = nullptr;
}

bool ContainerLanes::GoOn(VexClient* client, uint32_t cid, GlobalDispatchWA* step) {
  if (!thisThread_) return true;
  ContainerLanes* const lanes = thisThread_->lanes;
  Place* const place = &thisThread_->place;
  // Only this thread changes the place, and the lane lasts until then.
  const LaneKey& key = Turns::KeyOf(*place);
  if (key.client == client && key.cid == cid) return true;
  LaneKey next;
  if (!lanes->AssignLane({client, cid}, step, &next)) return false;
  lanes->mtx_.Lock();
  if (lanes->turns_.Move(place, next)) {
    lanes->Begin();  // there may be room in the lane that it has left
    return true;
  }
  lanes->turns_.End(*place);
  *place = {};
  lanes->turns_.Add(next, step);
  return lanes->Begin(place, step) != nullptr;
}

}  // namespace vexa::fs
