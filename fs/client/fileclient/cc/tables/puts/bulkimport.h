// Hands the files of a bulk load over to the servers of their tablets.
#pragma once

#include <cstdint>
#include <functional>

#include "fs/client/fileclient/cc/tables/puts/bulkloadspill.h"

namespace vexa::fs {

// ---- The rules, without I/O

enum class SpillStep : uint8_t {
  kDone,     // the server has the rows
  kFail,     // the whole load fails
  kSend,     // send it again
  kRefresh,  // ... to another tablet
  kRewrite,  // ... in a new file, or in two if the server says where to split it
};
struct SpillVerdict {
  SpillStep step = SpillStep::kDone;
  int64_t delayMs = 0;        // before the step
  TabletVerdict tablet = {};  // why the tablet has to be looked up again
};

// `status` is the server's answer for the spill, which counts its tries. `hard` is the mount mode:
// with a soft mount, the load fails when the tablet has moved for a minute.
SpillVerdict JudgeSpillStatus(int status, bool hard, int64_t nowMs, BulkLoadSpill* spill);

// ----

// Waits. Returns 0 when the servers have taken over all spills, or the error with which the load
// fails. `pause` returns false if the load has failed meanwhile.
int ImportSpills(BulkLoad* load, SpillList spills, const std::function<bool(int64_t ms)>& pause);

}  // namespace vexa::fs
