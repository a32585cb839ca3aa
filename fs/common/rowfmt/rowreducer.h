// What the mergers of binary rows (binaryreducer.h) and of documents (jsonreducer.h) share.
#pragma once

#include <algorithm>
#include <cstdint>

namespace vexa::fs {

// What a merge found out about its row.
struct RowMeta {
  bool hasCompressedTimes_ = false;
  bool isDelete_ = false;    // nothing is left but that it was deleted
  bool hasDeletes_ = false;  // something in it tells that other things were deleted
  bool isReplicatedPutFlagValid_ = false;
  bool isReplicatedPut_ = false;
};

// The times of some cells.
struct DBTimeRange {
  int64_t mints_ = INT64_MAX;
  int64_t maxts_ = INT64_MIN;

  void Add(int64_t ts) {
    mints_ = std::min(mints_, ts);
    maxts_ = std::max(maxts_, ts);
  }
};

}  // namespace vexa::fs
