// Counters of the calls that a host program serves through RpcThr, by procedure. The host program
// provides the memory, and a monitoring tool reads it; so the layout is fixed.
#pragma once

#include <cstddef>

#include "fs/common/stats.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

struct ZUVERpcStats {
  static constexpr size_t kOffset = 264;  // in the host's segment
  static constexpr int kProcedures = 428;

  struct Procedure {
    StatCounter numRpcs, numRejects;
    StatCounter timeTaken;  // until the replies, in milliseconds
  };
  struct SlabStat {
    StatCounter activeCount, availCount;
    StatCounter unitSize;  // in bytes
  };

  Procedure stats[kServersPerInstance][kProcedures];  // entry 0 has the totals
  SlabStat slabs[4][kServersPerInstance];  // 0: contexts of calls, 1: exchanges of outside threads
  SlabStat jniReplyWASlab;
};
static_assert(sizeof(ZUVERpcStats::Procedure) == 24);
static_assert(offsetof(ZUVERpcStats, slabs) == 41088 &&
              offsetof(ZUVERpcStats, jniReplyWASlab) == 41472);

}  // namespace vexa::fs
