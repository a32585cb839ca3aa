// To which servers requests for a container go. Many threads ask that again and again, so the
// decisions of the location cache can be read here without a lock.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "fs/client/fileclient/cc/servers/server_table.h"

namespace vexa::fs {

// A small table without chains: a container replaces another one in the same place, and then the
// cache decides again for that one. Changes need the cache's lock. While an answer is being
// replaced, a reader may still get the former one.
class QuickRoutes {
 public:
  struct Route {
    ServerIdx forReads = 0;
    ServerIdx forUpdates = 0;
  };

  // Any thread. Zeros when the answer isn't here or is too old.
  Route Find(uint32_t cid, int64_t nowMs) {
    Place& place = PlaceOf(cid);
    const uint64_t entry = place.entry.load(std::memory_order_acquire);
    if (CidOf(entry) != cid || nowMs >= place.untilMs.load(std::memory_order_relaxed)) return {};
    if (!place.used.load(std::memory_order_relaxed)) {
      place.used.store(true, std::memory_order_relaxed);
    }
    return {static_cast<ServerIdx>(entry >> 16), static_cast<ServerIdx>(entry)};
  }

  void Set(uint32_t cid, Route route, int64_t untilMs) {
    Place& place = PlaceOf(cid);
    place.untilMs.store(untilMs, std::memory_order_relaxed);
    place.entry.store(uint64_t{cid} << 32 | uint32_t{route.forReads} << 16 | route.forUpdates,
                      std::memory_order_release);
  }
  void Drop(uint32_t cid) {
    Place& place = PlaceOf(cid);
    if (CidOf(place.entry.load(std::memory_order_relaxed)) == cid) place.entry = 0;
  }
  void Clear() {
    for (Place& place : places_) place.entry = 0;
  }

  // Whether Find has found the container since the last call.
  bool TakeUsed(uint32_t cid) {
    Place& place = PlaceOf(cid);
    return CidOf(place.entry.load(std::memory_order_relaxed)) == cid && place.used.exchange(false);
  }

 private:
  struct Place {
    std::atomic<uint64_t> entry{0};  // container, server for reads, server for updates
    std::atomic<int64_t> untilMs{0};
    std::atomic<bool> used{false};
  };

  static uint32_t CidOf(uint64_t entry) { return static_cast<uint32_t>(entry >> 32); }
  Place& PlaceOf(uint32_t cid) { return places_[cid % places_.size()]; }

  std::array<Place, 1021> places_;
};

}  // namespace vexa::fs
