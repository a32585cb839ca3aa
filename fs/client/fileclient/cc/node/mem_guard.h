// Keeps a long-running process from taking all memory of its host. At a first limit it frees what
// it can and raises an alarm, which is reported to the ZUVE. At a second limit it ends the process.
#pragma once

#include <cstdint>

#include "fs/common/mutex.h"

namespace vexa::fs {

namespace zuve {
class FileServerHeartbeatStats;
}

struct MemoryLimits {    // KiB; 0: no limits
  uint64_t maxHeap = 0;  // the alarm ends below it
  uint64_t alarm = 0;
  uint64_t die = 0;

  static MemoryLimits OfHeap(uint64_t maxHeapKb);
  // A share of the host's memory, but at least 4 GiB, and one and a half times what is in use.
  static MemoryLimits OfHost(uint64_t physicalMb, uint64_t percent, uint64_t usedKb);
};

// Part of a client. Any thread may call it; all clients watch the same process.
class MemGuard {
 public:
  // Sets the limits from NFS4_HEAPSIZE (MiB), or from the option
  // highMemoryThresholdPercentageToDie, which takes precedence. EINVAL for an invalid heap size;
  // also fails when the memory in use can't be read.
  int Init();

  // May end the process.
  void EnforceLimits();
  // To be called with each heartbeat. If a heap size is set, it checks at the first call and then
  // at every 60th.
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
