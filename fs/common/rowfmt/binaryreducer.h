// Merges the versions of a binary row, of one column family, into one row in the same format.
// How many versions of a cell are kept depends on the family's settings. Deletes remove what is
// older.
//
// In each row that is merged, and in the result, columns are sorted by name. A column has first its
// deletes, then its values, the newest versions first.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "fs/common/rowfmt/deletelist.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/rowfmt/rowreducer.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

struct BinaryReduceOptions {
  // The wanted columns, sorted; their bytes have to last as long as the reducer. None stands for
  // all.
  std::vector<StringRef> columns;

  // Of each column, the newest maxNumValues versions are kept, if they are from minCellTS on; but
  // at least minNumValues.
  int64_t minCellTS = 0;
  int minNumValues = 0;
  int maxNumValues = INT32_MAX;
  int64_t maxCellTS = INT64_MAX;     // versions from there on are ignored; INT64_MAX: none
  int64_t reqMinCellTS = INT64_MIN;  // older versions are counted, but left out of the result

  // The result will be merged again, so it has to keep the deletes since minDelEntryTS.
  bool keepDeletes = false;
  int64_t minDelEntryTS = 0;
  bool compressTime = false;  // store the times of writes, too

  std::function<bool(const StringRef& column, int64_t version, const StringRef& value)> drop;
  DBTimeRange* cellTSRange = nullptr;     // is widened by the versions in the result
  RowColEntryTime* maxEntryTm = nullptr;  // is raised to the newest write that was seen
};

// For one thread; can merge any number of rows.
class BinaryRowColReducerV2 {
 public:
  explicit BinaryRowColReducerV2(BinaryReduceOptions options) : options_(std::move(options)) {}

  // Among writes whose time isn't known, those of an earlier row are newer. defTS, which may be
  // null, tells the time of each row. `meta` may be null. -1 when a row is damaged; then discard
  // what was printed.
  int Reduce(std::span<const StringRef> rows, const RowColTime* defTS, RowMeta* meta, PrinterCB cb,
             void* cbarg);

 private:
  class Emitter;

  int Start(std::span<const StringRef> rows, const RowColTime* defTS);
  int64_t ChooseBaseTS(const RowColTime* defTS) const;
  int ReduceColumns(Emitter* out);
  int FindColumn(const StringRef& name);
  void FindNextColumn();
  int MergeColumn(Emitter* out);
  int MergeValues(Emitter* out);
  int CollectDeletes(RowColParseCtx* row, RowColDeleteList* deletes);
  int SkipDeleted(RowColParseCtx* row);
  void Saw(const RowColTime& time) {
    if (options_.maxEntryTm) options_.maxEntryTm->Raise(time);
  }

  const BinaryReduceOptions options_;
  // Of the row that is merged; kept for their memory.
  std::vector<RowColParseCtx> rows_;
  std::vector<RowColParseCtx*> matched_;  // those that have the column that is merged
  RowColDeleteList rowDeletes_, columnDeletes_;
  RowColDeleteList keptRowDeletes_, keptColumnDeletes_;  // those that the result has to keep
};

}  // namespace vexa::fs
