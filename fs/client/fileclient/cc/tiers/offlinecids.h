// Containers whose files in the tier were out of reach a short while ago, so that reads take
// another way at once.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Remembers the last eight. All of them are forgotten together, five minutes after the first one
// came, so that each gets another chance however often it fails. Any thread may call it.
class OfflineCidCache {
 public:
  void MarkContainerOffline(uint32_t cid);
  bool IsContainerOffline(uint32_t cid);

 private:
  bool IsContainerOfflineLocked(uint32_t cid) VEXA_REQUIRES(mtx_);

  Mutex mtx_;
  std::array<uint32_t, 8> cids_ VEXA_GUARDED_BY(mtx_) = {};
  size_t count_ VEXA_GUARDED_BY(mtx_) = 0;  // added in all; the newest one replaces the oldest
  int64_t firstMs_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
