// Keeps a process that runs for long from taking all memory of its host: at a first limit it gives
// back what it can and raises an alarm, which the ZUVE hears of; at a second one it ends.
#pragma once

#include <cstdint>

#include "fs/common/mutex.h"

namespace vexa::fs {

namespace zuve {
class FileServerHeartbeatStats;
}

struct MemoryLimits {    // KiB; 0: no limits
  uint64_t maxHeap = 0;  // below it the alarm ends
  uint64_t alarm = 0;
  uint64_t die = 0;

  static MemoryLimits OfHeap(uint64_t maxHeapKb);
  // A share of the host's memory, though at least 4 GiB and one and a half times what is in use.
  static MemoryLimits OfHost(uint64_t physicalMb, uint64_t percent, uint64_t usedKb);
};

// Part of a client. Any thread may call it; each reads the same process.
class MemGuard {
 public:
  // From NFS4_HEAPSIZE (MiB) and the option highMemoryThresholdPercentageToDie, which wins.
  // EINVAL for a heap size that is none; also the errno of not knowing how much is in use.
  int Init();

  // May end the process.
  void Check();
  // With each heartbeat: checks at the first call and then at every 60th, when a heap size is set.
  void Heartbeat(zuve::FileServerHeartbeatStats* stats);

 private:
  MemoryLimits limits_;
  bool trackHeartbeats_ = false;

  Mutex mtx_;
  bool highMemUsage_ VEXA_GUARDED_BY(mtx_) = false;  // the alarm
  uint64_t usedKb_ VEXA_GUARDED_BY(mtx_) = 0;
  uint64_t heartbeats_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
