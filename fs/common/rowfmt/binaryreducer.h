// Merges the versions of a binary row, of one column family, into one row in the same format.
// Versions of cells are kept as the family's settings say, and deletes remove what is older.
//
// In each row that is merged, columns are sorted by name. Those of a column come as they do from
// here: first its deletes, then its values, the newest versions first.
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
  // The columns that are wanted, sorted; their bytes have to last as long as the reducer. None:
  // all.
  std::vector<StringRef> columns;

  // Of each column stay the newest maxNumValues versions: those from minCellTS on, and at least
  // minNumValues.
  int64_t minCellTS = 0;
  int minNumValues = 0;
  int maxNumValues = INT32_MAX;
  int64_t maxCellTS = INT64_MAX;     // versions from there on don't count; INT64_MAX: all do
  int64_t reqMinCellTS = INT64_MIN;  // older versions count, but stay out

  // The result will be merged again, so it has to tell what was deleted since minDelEntryTS.
  bool keepDeletes = false;
  int64_t minDelEntryTS = 0;
  bool compressTime = false;  // store the times of writes, too

  std::function<bool(const StringRef& column, int64_t version, const StringRef& value)> drop;
  DBTimeRange* cellTSRange = nullptr;     // is widened by the versions in the result
  RowColEntryTime* maxEntryTm = nullptr;  // is raised to the newest write that was seen
};

// Belongs to one thread and serves row after row.
class BinaryRowColReducerV2 {
 public:
  explicit BinaryRowColReducerV2(BinaryReduceOptions options) : options_(std::move(options)) {}

  // Of writes whose time isn't known, those of an earlier row are newer. defTS, which may be null,
  // tells the time of each row. `meta` may be null. -1 when a row is damaged: then forget what was
  // printed.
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
  RowColDeleteList keptRowDeletes_, keptColumnDeletes_;  // those that the result has to tell
};

}  // namespace vexa::fs
