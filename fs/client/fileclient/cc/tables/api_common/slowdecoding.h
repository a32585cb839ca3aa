// Traces when it takes long to turn the rows of a reply into the caller's results.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Measures the time for which it lives. Does nothing unless slow operations are to be traced.
class SlowDecoding {
 public:
  SlowDecoding(const char* operation, Inode* table, size_t numRows)
      : operation_(operation),
        table_(table),
        numRows_(numRows),
        slowMs_(slowOpsTraceThreshold.load(std::memory_order_relaxed)),
        beganMs_(slowMs_ > 0 ? clk::MonoMs() : 0) {}
  ~SlowDecoding() {
    if (slowMs_ <= 0) return;
    const int64_t tookMs = clk::MonoMs() - beganMs_;
    if (tookMs < slowMs_) return;
    const Fid& fid = table_->primaryFid();
    TRACE_SLOW(Client, "%s() decoding for table %s with fid %u.%u.%u, numRows %zu, took %ld ms",
               operation_, table_->name()->c_str(), fid.cid, fid.cinum, fid.uniq, numRows_, tookMs);
  }
  SlowDecoding(const SlowDecoding&) = delete;
  SlowDecoding& operator=(const SlowDecoding&) = delete;

 private:
  const char* const operation_;
  Inode* const table_;
  const size_t numRows_;
  const int slowMs_;
  const int64_t beganMs_;
};

}  // namespace vexa::fs
