/*
 * Picks the waiting job that begins next. Add puts a job into its lane, and Line queues the lane
 * at its server and the server in line_. Next takes servers from the front of line_, drops those
 * that the limits hold back, and counts the job it returns at its lane, at its server and in all.
 * End takes that back, while Tick and Second loosen the limits as time passes. Next looks nowhere
 * but in line_, so whatever may make room has to call Line.
 */
#include "fs/client/fileclient/cc/async/turns.h"

#include <algorithm>
#include <utility>

namespace vexa::fs {
namespace {

constexpr int kFew = 64;  // that many at a server may hang, and begin after each one that ends
constexpr int kMany = 256;
constexpr int kMostThatHang = 1024;          // of all servers; beyond that, each may have its share
constexpr int kShared = 32, kMostNew = 512;  // see rule 3
constexpr uint32_t kSharedTicks = 4;
constexpr uint32_t kSingleTicks = 10;  // for so long, a single job at a time keeps the order

}  // namespace

// ---- Lanes

Turns::Lane* Turns::LaneOf(const LaneKey& key) {
  // Elements of a std::map stay where they are, so Lane and Server pointers last until their own
  // entry is erased.
  const auto [found, isNew] = lanes_.try_emplace(key);
  Lane& lane = found->second;
  if (isNew) {  // otherwise its jobs may be reading the key
    lane.key = key;
    lane.turn = ++turn_;
    lane.server = &servers_[{key.client, key.server}];
    lane.server->isNone = key.server == kNoServer;
  }
  return &lane;
}

bool Turns::IsLimited(const LaneKey& key) {
  return key.cid != 0 || (!key.client && key.server != kNoServer);
}

void Turns::Line(Lane* lane) {
  decltype(Server::idle)::Unlink(lane);
  const bool isLimited = IsLimited(lane->key);
  // With ofContainer 2, a lane with two running jobs is in neither list. When one ends, Leave
  // brings it back, at the end of busy.
  if (lane->waiting.Empty() || (isLimited && lane->running >= limits_.ofContainer)) return;
  Server* const server = lane->server;
  // Lanes without a limit count as idle even while their jobs run, so a crowded server still
  // serves them.
  auto& lanes = isLimited && lane->running > 0 ? server->busy : server->idle;
  // Jobs that keep their order may have to go behind look-ups, so these come first.
  if (limits_.ofServer == 1 && IsUrgent(lane->key.cid)) {
    lanes.PushFront(lane);
  } else {
    lanes.PushBack(lane);
  }
  Line(server);
}

void Turns::Line(Server* server) {
  if (server->HasWaiting() && !server->link.linked()) line_.PushBack(server);
}

void Turns::Add(const LaneKey& key, GlobalDispatchWA* job) {
  Lane* const lane = LaneOf(key);
  lane->waiting.Append(job, job);
  ++numWaiting_;
  // A lane that is already queued keeps its place; Line would send it to the back.
  if (!lane->link.linked()) Line(lane);
}

void Turns::Leave(Lane* lane) {
  --lane->running;
  Line(lane);
  if (lane->running == 0 && lane->waiting.Empty()) lanes_.erase(lanes_.find(lane->key));
}

void Turns::End(const Place& place) {
  // Copied, because Leave may erase the lane.
  const LaneKey key = place.lane->key;
  Server* const server = place.lane->server;
  --server->running;
  --numRunning_;
  // If a job of tick 5 ends after another has begun in tick 7, the count is the later one's and
  // stays.
  if (place.tick == server->tick && server->counting > 0) --server->counting;
  // Tick has cleared numNew_ at each multiple of 4: a job of tick 6 is taken off in tick 7, but no
  // longer in tick 8.
  if (place.tick / kSharedTicks == tick_ / kSharedTicks) --numNew_;
  server->allowed = server->running < kMostThatHang ? kFew : 1;
  Leave(place.lane);
  Line(server);
  // HasWaiting doesn't see full lanes, but these have running jobs.
  if (server->running > 0 || server->HasWaiting()) return;
  decltype(line_)::Unlink(server);
  servers_.erase({key.client, key.server});
}

bool Turns::Move(Place* place, const LaneKey& key) {
  Lane* const from = place->lane;
  if (from->key.client != key.client || from->key.server != key.server) return false;
  Lane* const to = LaneOf(key);
  // Jobs that already wait there go first.
  if (!to->waiting.Empty() || (IsLimited(key) && to->running >= limits_.ofContainer)) return false;
  ++to->running;
  Line(to);
  place->lane = to;
  Leave(from);
  return true;
}

// ---- Turns

int Turns::ShareOf(int jobs, int most) const {
  // For 256 jobs and at most 32, ten servers get 25 each, and 300 servers get 1.
  return std::clamp(jobs / static_cast<int>(servers_.size()), 1, most);
}

bool Turns::IsCrowded(const Server& server) const {
  if (server.isNone) return server.running >= kMany;
  return server.running >= (numRunning_ < kMostThatHang ? kFew : ShareOf(kMostThatHang, kFew));
}

GlobalDispatchWA* Turns::Next(Place* place) {
  while (numNew_ < kMostNew) {
    Server* const server = line_.PopFront();
    if (!server) break;
    const bool isCrowded = IsCrowded(*server);
    // Dropped from line_, not put back, or this loop wouldn't end. End, Tick and Second bring the
    // server back.
    if (isCrowded && server->allowed <= 0) continue;
    const int ofServer = limits_.ofServer;
    const bool isShort = numNew_ >= kShared && server->running >= ShareOf(kMany, ofServer);
    if (server->counting >= (isShort ? 1 : ofServer)) continue;
    server->takesLast = server->running >= kFew / 2 && !server->takesLast;
    Lane* lane = server->idle.Front();
    Lane* const busy = isCrowded ? nullptr : server->busy.Front();
    // At turn 100, if the idle lane dates from turn 90, the busy one goes first from turn 59 or
    // before: 41 is more than 4 * 10.
    if (busy && (!lane || turn_ - busy->turn > 4 * (turn_ - lane->turn))) {
      lane = busy;  // one long job mustn't stop its container, nor may slow ones stop the others
    } else if (server->takesLast) {
      // Jobs of all that wait in front may hang, and those of the last one may just have ended.
      lane = server->idle.Back();
    }
    if (!lane) continue;

    GlobalDispatchWA* const job = lane->waiting.PopFront();
    --numWaiting_;
    ++lane->running;
    lane->turn = ++turn_;
    ++server->running;
    ++numRunning_;
    ++server->counting;
    server->tick = tick_;
    ++numNew_;
    --server->allowed;
    // After the counters, since they decide whether the lane is now busy or full. The server then
    // goes behind the others.
    Line(lane);
    Line(server);
    *place = {lane, tick_};
    return job;
  }
  return nullptr;
}

void Turns::Tick() {
  if (++tick_ % kSharedTicks == 0) numNew_ = 0;
  for (auto& [key, server] : servers_) {
    if (limits_.ofServer > 1 || tick_ - server.tick >= kSingleTicks) server.counting = 0;
    Line(&server);
  }
}

void Turns::Second() {
  const bool isTenth = ++second_ % 10 == 0;
  for (auto& [key, server] : servers_) {
    const bool isOften = server.running < kMany && numRunning_ < kMostThatHang;
    // allowed also falls while the server isn't crowded, and may be far below 0. This lifts it to
    // 1 at once.
    if (isOften || isTenth) server.allowed = std::max(server.allowed, 1);
    Line(&server);
  }
}

std::deque<std::pair<Turns::LaneKey, StepList>> Turns::TakeWaiting() {
  std::deque<std::pair<LaneKey, StepList>> all;
  const auto take = [&](Lane* lane) {
    if (!lane->waiting.Empty()) all.emplace_back(lane->key, std::exchange(lane->waiting, {}));
  };
  for (auto& [key, server] : servers_) {
    while (Lane* const lane = server.idle.PopFront()) take(lane);
    while (Lane* const lane = server.busy.PopFront()) take(lane);
  }
  // Lanes from the lists are empty by now, so no job is taken twice.
  for (auto& [key, lane] : lanes_) take(&lane);  // full ones
  while (line_.PopFront()) {
  }
  // Lanes with running jobs stay, as their Place points to them.
  std::erase_if(lanes_, [](const auto& entry) { return entry.second.running == 0; });
  std::erase_if(servers_, [](const auto& entry) { return entry.second.running == 0; });
  numWaiting_ = 0;
  return all;
}

}  // namespace vexa::fs
