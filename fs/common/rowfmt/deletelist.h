// The deletes of a binary row, or of one of its columns, while its versions are merged. A delete
// removes what was written before it: all versions up to its own, or just that one.
#pragma once

#include <vector>

#include "fs/common/rowfmt/rowcoltime.h"

namespace vexa::fs {

class RowColDeleteList {
 public:
  enum DeleteType { DeleteTypeAll, DeleteTypeExact, DeleteTypeMax };

  void Add(const RowColTime& time, DeleteType type);
  void Clear();
  // By version, newest first.
  const std::vector<RowColTime>& DelList(DeleteType type) const { return delLists_[type]; }

  // Is a value of that time deleted?
  bool Matches(const RowColTime& value) const;
  // Do these already remove everything that this delete would?
  bool SubsumesDelete(const RowColTime& time, DeleteType type) const;

  // Gives the deletes that a merged row has to keep: those of versions above minCellTS, written
  // after minEntryTS (0: at any time), unless `exclude` or another delete covers them. Without
  // supportsMultiDelAll, only one delete of all versions is kept.
  void Fold(const RowColDeleteList* exclude, int64_t minCellTS, int64_t minEntryTS,
            bool supportsMultiDelAll, RowColDeleteList* folded) const;

 private:
  std::vector<RowColTime> delLists_[DeleteTypeMax];
};

}  // namespace vexa::fs
