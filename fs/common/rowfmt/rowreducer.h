// What the mergers of binary rows (binaryreducer.h) and of documents (jsonreducer.h) share.
#pragma once

#include <algorithm>
#include <cstdint>

#include "fs/common/rowfmt/rowcoltime.h"

namespace vexa::fs {

// What a merge tells about its row.
struct RowMeta {
  bool hasCompressedTimes_ = false;
  bool isDelete_ = false;    // only deletes are left
  bool hasDeletes_ = false;  // the row has deletes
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

// The newest write of a row.
struct RowColEntryTime {
  int64_t entryTS = 0;
  uint32_t msUniq = 0;

  void Raise(const RowColTime& t) {
    const RowColEntryTime other =
        t.HasEntryTS() ? RowColEntryTime{t.EntryTS(), t.MsUniq()} : RowColEntryTime{t.CellTS(), 0};
    *this = std::max(*this, other);
  }
  auto operator<=>(const RowColEntryTime&) const = default;
};

}  // namespace vexa::fs
