/*
 * Compares the resident memory of the process with limits taken from a heap size or from the
 * host's memory. Init chooses the limits and must run before the checks, since limits of zero turn
 * them off. EnforceLimits trims the heap, raises or ends the alarm, or ends the process; Heartbeat
 * calls it now and then and copies a standing alarm into the statistics.
 */
#include "fs/client/fileclient/cc/node/mem_guard.h"

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {

// A heap of 1000000 KiB gives an alarm at 1100000 and the end at 1300000.
MemoryLimits MemoryLimits::OfHeap(uint64_t maxHeapKb) {
  return {maxHeapKb, maxHeapKb * 110 / 100, maxHeapKb * 130 / 100};
}

MemoryLimits MemoryLimits::OfHost(uint64_t physicalMb, uint64_t percent, uint64_t usedKb) {
  constexpr uint64_t kLeastKb = 4 << 20;
  // With 65536 MiB, 10 percent and 2000000 KiB in use, the candidates are 6710272, 3000000 and
  // 4194304. The first wins, and the alarm is then at 5368217 KiB.
  const uint64_t die = std::max({physicalMb * percent / 100 * 1024, usedKb * 3 / 2, kLeastKb});
  return {die * 6 / 10, die * 8 / 10, die};
}

static uint64_t PhysicalMb() {
  const long pages = sysconf(_SC_PHYS_PAGES), size = sysconf(_SC_PAGE_SIZE);
  return pages > 0 && size > 0 ? static_cast<uint64_t>(pages) * static_cast<uint64_t>(size) >> 20
                               : 0;
}

int MemGuard::Init() {
  if (const char* heapSize = getenv("NFS4_HEAPSIZE")) {
    const long mb = strtol(heapSize, nullptr, 10);
    if (mb <= 0 || mb > UINT32_MAX) return EINVAL;
    limits_ = MemoryLimits::OfHeap(static_cast<uint64_t>(mb) * 1024);
    trackHeartbeats_ = true;
  }
  const uint64_t percent = clientInitParams->highMemoryThresholdPercentageToDie;
  const uint64_t physicalMb = percent ? PhysicalMb() : 0;
  // Limits from the heap size, if set, stay in force.
  if (physicalMb == 0) return 0;
  VMInfo used;
  const int err = GetVMInfo(&used);
  // If the use can't be read, the limits are still set, without its share, and the error is
  // returned.
  limits_ = MemoryLimits::OfHost(physicalMb, percent, err ? 0 : used.vmRSS);
  TRACE(Cidcache, INFO, "highMemThresholdKBToDie_ is set to %lu", limits_.die);
  return err;
}

static bool GetUsed(uint64_t* kb) {
  VMInfo info;
  if (const int err = GetVMInfo(&info)) {
    TRACE(Cidcache, ERROR, "unable to get current memory usage, err: %d", err);
    return false;
  }
  *kb = info.vmRSS;
  return true;
}

void MemGuard::EnforceLimits() {
  uint64_t used = 0;
  if (limits_.die == 0 || !GetUsed(&used)) return;
  MutexLock lock(mtx_);
  if (used <= limits_.alarm) {
    // Between maxHeap and alarm the flag stays as it is, so that the alarm doesn't flicker around
    // one limit.
    if (used < limits_.maxHeap) highMemUsage_ = false;
    usedKb_ = used;
    return;
  }
  TRACE(Cidcache, INFO,
        "High memory usage detected, performing trim vmRSS: %luKB, threshAlarm: %luKB, threshDie: "
        "%luKB",
        used, limits_.alarm, limits_.die);
  malloc_trim(0);
  // Only what remains after the trim counts for the alarm and for ending the process.
  if (!GetUsed(&used) || used <= limits_.alarm) return;
  if (used > limits_.die) {
    TRACE(Cidcache, ERROR,
          "shutdown due to extremely high memory usage, vmRSS: %luKB, threshDie: %luKB", used,
          limits_.die);
    fflush(stdout);
    exit(0);
  }
  TRACE(Cidcache, ERROR,
        "Raising high memory usage alarm, vmRSS: %luKB, threshAlarm: %luKB, threshDie: %luKB", used,
        limits_.alarm, limits_.die);
  highMemUsage_ = true;
  usedKb_ = used;
}

void MemGuard::Heartbeat(zuve::FileServerHeartbeatStats* stats) {
  constexpr uint64_t kCheckEvery = 60;
  if (!trackHeartbeats_) return;
  bool isDue = false;
  {
    MutexLock lock(mtx_);
    // The block ends before the check because EnforceLimits locks the same mutex.
    isDue = heartbeats_++ % kCheckEvery == 0;
  }
  if (isDue) EnforceLimits();
  MutexLock lock(mtx_);
  if (!highMemUsage_) return;
  stats->set_brennmemoryusagehigh(true);
  stats->set_brennmemoryusagemb(usedKb_ / 1024);
  stats->set_brennmemoryhighthresholdmb(limits_.alarm / 1024);
}

}  // namespace vexa::fs
