#include "fs/client/fileclient/cc/async/turns.h"

#include <utility>

namespace vexa::fs {
namespace {

constexpr int kFew = 64;  // that many at a server may hang, and begin after each one that ends
constexpr int kMany = 256;
constexpr int kShared = 128;  // jobs of all servers that began in the last two windows
constexpr int kSharedWindowMs = 10;
constexpr int kMostThatHang = 1024;  // of all servers; beyond that, each may have one
// A little less than the second after which waiting jobs look for their servers again.
constexpr int64_t kPauseMs = 900, kLongPauseMs = 9900;

}  // namespace

int Turns::Recent::Count(int64_t nowMs, int64_t windowMs) {
  if (const int64_t ageMs = nowMs - nowFromMs_; ageMs >= windowMs) {
    const bool isNext = ageMs < 2 * windowMs;
    before_ = isNext ? now_ : 0;
    beforeFromMs_ = isNext ? nowFromMs_ : nowMs;
    now_ = 0;
    nowFromMs_ = nowMs;
  }
  return now_ + before_;
}

void Turns::Recent::Ended(int64_t beganMs) {
  int* const count = beganMs >= nowFromMs_ ? &now_ : beganMs >= beforeFromMs_ ? &before_ : nullptr;
  if (count && *count > 0) --*count;
}

// ---- Lanes

Turns::Lane* Turns::LaneOf(const LaneKey& key) {
  const auto [found, isNew] = lanes_.try_emplace(key);
  Lane& lane = found->second;
  if (isNew) {  // otherwise its jobs may be reading the key
    lane.key = key;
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
  if (lane->waiting.Empty() || (isLimited && lane->running >= limits_.ofContainer)) return;
  Server* const server = lane->server;
  (isLimited && lane->running > 0 ? server->busy : server->idle).PushBack(lane);
  Line(server);
}

void Turns::Line(Server* server) {
  if (server->HasWaiting() && !server->link.linked()) line_.PushBack(server);
}

void Turns::Add(const LaneKey& key, GlobalDispatchWA* job) {
  Lane* const lane = LaneOf(key);
  lane->waiting.Append(job, job);
  ++numWaiting_;
  if (!lane->link.linked()) Line(lane);
}

void Turns::Leave(Lane* lane) {
  --lane->running;
  Line(lane);
  if (lane->running == 0 && lane->waiting.Empty()) lanes_.erase(lanes_.find(lane->key));
}

void Turns::End(const Place& place, int64_t nowMs) {
  const LaneKey key = place.lane->key;
  Server* const server = place.lane->server;
  --server->running;
  --numRunning_;
  server->recent.Ended(place.beganMs);
  recent_.Ended(place.beganMs);
  server->allowed = kFew;
  Leave(place.lane);
  Line(server);
  if (server->running > 0 || server->HasWaiting()) return;
  decltype(line_)::Unlink(server);
  servers_.erase({key.client, key.server});
}

bool Turns::Move(Place* place, const LaneKey& key) {
  Lane* const from = place->lane;
  if (from->key.client != key.client || from->key.server != key.server) return false;
  Lane* const to = LaneOf(key);
  if (IsLimited(key) && to->running >= limits_.ofContainer) return false;
  ++to->running;
  Line(to);
  place->lane = to;
  Leave(from);
  return true;
}

// ---- Turns

bool Turns::IsCrowded(const Server& server) const {
  const int few = server.isNone ? kMany : numRunning_ < kMostThatHang ? kFew : 1;
  return server.running >= few;
}

bool Turns::MayHang(const Server& server) const {
  return IsCrowded(server) && server.allowed <= 0;
}

bool Turns::HasRoom(Server* server, int64_t nowMs) {
  if (MayHang(*server)) {
    const bool isOften = server->running < kMany && numRunning_ < kMostThatHang;
    return nowMs - server->beganMs >= (isOften ? kPauseMs : kLongPauseMs);
  }
  // With 1, jobs keep their order, so the windows are longer.
  const int64_t windowMs = limits_.ofServer == 1 ? 100 : kWindowMs * (1 + server->running / kMany);
  const int most = recent_.Count(nowMs, kSharedWindowMs) < kShared ? limits_.ofServer : 1;
  const bool hasRoom = server->recent.Count(nowMs, windowMs) < most;
  isShort_ |= !hasRoom;
  return hasRoom;
}

GlobalDispatchWA* Turns::Next(int64_t nowMs, Place* place) {
  while (Server* const server = line_.Front()) {
    if (recent_.Count(nowMs, kSharedWindowMs) >= 2 * kShared) {
      isShort_ = true;
      return nullptr;
    }
    line_.Remove(server);
    const bool isCrowded = IsCrowded(*server);
    // Jobs of all that wait in front may hang, and those of the last one may just have ended.
    server->takesLast = server->running >= kFew / 2 && !server->takesLast;
    Lane* lane = server->takesLast ? server->idle.Back() : server->idle.Front();
    if (!lane && !isCrowded) lane = server->busy.Front();
    if (!lane || !HasRoom(server, nowMs)) continue;

    GlobalDispatchWA* const job = lane->waiting.PopFront();
    --numWaiting_;
    ++lane->running;
    ++server->running;
    ++numRunning_;
    server->recent.Began();
    recent_.Began();
    --server->allowed;
    server->beganMs = nowMs;
    Line(lane);
    Line(server);
    *place = {lane, nowMs};
    return job;
  }
  return nullptr;
}

void Turns::LookAgain() {
  isShort_ = false;
  for (auto& [key, server] : servers_) Line(&server);
}

std::deque<std::pair<Turns::LaneKey, StepList>> Turns::TakeWaiting() {
  std::deque<std::pair<LaneKey, StepList>> all;
  const auto take = [&](Lane* lane) {
    if (!lane->waiting.Empty()) all.emplace_back(lane->key, std::exchange(lane->waiting, {}));
  };
  takesLast_ = !takesLast_;
  for (auto& [key, server] : servers_) {
    // While all jobs may hang, the last ones come first every other time.
    const bool isReversed = takesLast_ && MayHang(server);
    while (Lane* const lane = isReversed ? server.idle.Back() : server.idle.Front()) {
      server.idle.Remove(lane);
      take(lane);
    }
    while (Lane* const lane = server.busy.PopFront()) take(lane);
  }
  for (auto& [key, lane] : lanes_) take(&lane);  // full ones
  while (line_.PopFront()) {
  }
  std::erase_if(lanes_, [](const auto& entry) { return entry.second.running == 0; });
  std::erase_if(servers_, [](const auto& entry) { return entry.second.running == 0; });
  numWaiting_ = 0;
  return all;
}

}  // namespace vexa::fs
