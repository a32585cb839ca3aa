// Column families that a topic doesn't name yet.
//
// Changes of a table are told with the names of their families, which the topic's record has. When
// the table gets a new family, the first changes that have it may come before its name, mostly by a
// second; but the name may also never come. So the reader stops before such a change, and looks
// again after ever longer pauses. Polls say nothing of that at first, then EIO. Once readers have
// waited for a family in vain, its later changes are reported at once.
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <map>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Why a change can't be told: it has such a family, whose name ...
constexpr int kFamilyIsLate = ENODATA;    // ... may come soon
constexpr int kFamilyIsUnknown = ENOKEY;  // ... hasn't come in time
constexpr bool LacksFamily(int err) { return err == kFamilyIsLate || err == kFamilyIsUnknown; }

// Those of one topic that changes have had. Any thread may call it.
class LateFamilies {
 public:
  // Returns which of the two errors a change with this family gets.
  int Miss(int32_t familyId, int64_t nowMs) {
    constexpr int64_t kPatienceMs = 7000;
    constexpr size_t kMost = 1000;  // far more than tables have
    MutexLock lock(mtx_);
    if (missedSince_.size() >= kMost) missedSince_.clear();
    const auto [family, isNew] = missedSince_.try_emplace(familyId, nowMs);
    return nowMs - family->second < kPatienceMs ? kFamilyIsLate : kFamilyIsUnknown;
  }
  void Forget() {
    MutexLock lock(mtx_);
    missedSince_.clear();
  }

 private:
  Mutex mtx_;  // innermost
  std::map<int32_t, int64_t> missedSince_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
