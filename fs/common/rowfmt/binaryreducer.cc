#include "fs/common/rowfmt/binaryreducer.h"

#include "fs/common/clock.h"

namespace vexa::fs {
namespace {

bool IsAtValue(const RowColParseCtx& row) { return row.state == RowColParseCtx::kFoundValue; }
bool IsAtColumn(const RowColParseCtx& row) { return row.state == RowColParseCtx::kFoundField; }

bool IsAtDelete(const RowColParseCtx& row) {
  return IsAtValue(row) &&
         (row.value.type == kRowColDeleteAll || row.value.type == kRowColDeleteExact);
}

StringRef ColumnOf(const RowColParseCtx& row) { return {row.field.name, row.field.nameLen}; }

// What the value holds, without its length.
StringRef BytesOf(const RowColParseCtx& row) {
  const auto& v = row.value;
  if (v.type == kRowColExternalFile) return {v.data, v.dataLen};
  return {v.data + v.binOffset, v.dataLen - v.binOffset};
}

int Advance(RowColParseCtx* row) {
  int err;
  do {
    err = RowColParseNext(row);
  } while (err == 0 && row->state == RowColParseCtx::kFoundBaseTS);
  return err;
}

// On to the next column, or the end.
int SkipValues(RowColParseCtx* row) {
  while (IsAtValue(*row)) {
    if (const int err = Advance(row)) return err;
  }
  return 0;
}

bool IsNewer(const RowColParseCtx& a, const RowColParseCtx& b) {
  if (const int d = a.rctime.CmpCellTS(b.rctime)) return d > 0;
  if (const int d = a.rctime.CmpEntryTS(b.rctime)) return d > 0;
  return BytesOf(a).gt(BytesOf(b));
}

}  // namespace

// Writes the merged row. The last value of a column is marked, so each value is kept until the next
// one or the column's end.
class BinaryRowColReducerV2::Emitter {
 public:
  // baseTS is 0 for plain times.
  Emitter(int64_t baseTS, const std::vector<RowColTime>& rowDeletes, DBTimeRange* cellTSRange,
          RowMeta* meta, PrinterCB cb, void* cbarg)
      : baseTS_(baseTS),
        rowDeletes_(rowDeletes),
        cellTSRange_(cellTSRange),
        meta_(meta),
        w_(cb, cbarg) {}

  void StartColumn(const StringRef& name) {
    column_ = name;
    columnIsWritten_ = false;
  }
  const StringRef& column() const { return column_; }
  void AddValue(RowColValType type, const RowColTime& time, const StringRef& data) {
    if (hasValue_) WriteValue(false);
    value_ = {type, time, data};
    hasValue_ = true;
  }
  void EndColumn() {
    if (hasValue_) WriteValue(true);
  }
  void Finish() {
    if (!rowIsBegun_) BeginRow(false);
  }

 private:
  void BeginRow(bool hasColumns) {
    rowIsBegun_ = true;
    if (baseTS_ > 0 && (hasColumns || !rowDeletes_.empty())) {
      w_.WriteByte(kRowColBaseTS);
      w_.WriteUint(static_cast<uint64_t>(baseTS_), sizeof baseTS_);
    }
    for (const RowColTime& t : rowDeletes_) {
      WriteToken(kRowColDeleteAll, t, !hasColumns && &t == &rowDeletes_.back());
    }
    if (hasColumns) w_.WriteByte(kRowColMap | kRowColLastValue);
  }

  void WriteValue(bool isLast) {
    if (!rowIsBegun_) BeginRow(true);
    if (!columnIsWritten_) {
      w_.WriteUint(column_.size(), sizeof(uint16_t));
      w_.WriteBytes(column_.data(), column_.size());
      columnIsWritten_ = true;
    }
    WriteToken(value_.type, value_.time, isLast);
    w_.WriteBytes(value_.data.data(), value_.data.size());
    hasValue_ = false;
  }

  void WriteToken(RowColValType type, const RowColTime& time, bool isLast) {
    w_.WriteByte(static_cast<uint8_t>(type | (isLast ? kRowColLastValue : 0)));
    if (baseTS_ > 0) {
      char buf[RowColTime::kMaxBufSz];
      w_.WriteBytes(buf, static_cast<size_t>(time.Encode(baseTS_, buf)));
    } else {
      w_.WriteUint(static_cast<uint64_t>(time.CellTS()), sizeof(int64_t));
    }
    if (cellTSRange_) cellTSRange_->Add(time.CellTS());
    if (meta_ && (type == kRowColDeleteAll || type == kRowColDeleteExact)) meta_->isDelete_ = true;
  }

  const int64_t baseTS_;
  const std::vector<RowColTime>& rowDeletes_;
  DBTimeRange* const cellTSRange_;
  RowMeta* const meta_;
  ByteWriter w_;
  bool rowIsBegun_ = false;
  StringRef column_;
  bool columnIsWritten_ = false;
  bool hasValue_ = false;
  struct {
    RowColValType type;
    RowColTime time;
    StringRef data;  // with its length
  } value_ = {};
};

int BinaryRowColReducerV2::Reduce(std::span<const StringRef> rows, const RowColTime* defTS,
                                  RowMeta* meta, PrinterCB cb, void* cbarg) {
  if (meta) meta->hasCompressedTimes_ = options_.compressTime;
  if (const int err = Start(rows, defTS)) return err;
  keptRowDeletes_.Clear();
  if (options_.keepDeletes) {
    rowDeletes_.Fold(nullptr, options_.minCellTS, options_.minDelEntryTS, options_.compressTime,
                     &keptRowDeletes_);
  }
  Emitter out(options_.compressTime ? ChooseBaseTS(defTS) : 0,
              keptRowDeletes_.DelList(RowColDeleteList::DeleteTypeAll), options_.cellTSRange, meta,
              cb, cbarg);
  const int err = ReduceColumns(&out);
  if (!err) out.Finish();
  return err;
}

// Reads what stands before the columns.
int BinaryRowColReducerV2::Start(std::span<const StringRef> rows, const RowColTime* defTS) {
  rowDeletes_.Clear();
  rows_.resize(rows.size());
  for (size_t i = 0; i < rows.size(); ++i) {
    RowColTime time;
    time.InitWithCellTS(kRowColDefaultVersion);
    if (defTS && defTS[i].IsInitialized()) time = defTS[i];
    time.Init(time.EntryTS(), time.CellTS(), time.MsUniq(), -static_cast<int32_t>(i));
    RowColParseCtx& row = rows_[i];
    row.Init(rows[i].data(), rows[i].size(), time);
    if (const int err = Advance(&row)) return err;
    if (const int err = CollectDeletes(&row, &rowDeletes_)) return err;
    if (const int err = SkipValues(&row)) return err;
  }
  return 0;
}

// The first time that one of the rows knows.
int64_t BinaryRowColReducerV2::ChooseBaseTS(const RowColTime* defTS) const {
  for (size_t i = 0; i < rows_.size(); ++i) {
    if (defTS && defTS[i].IsInitialized() && defTS[i].EntryTS() > 0) return defTS[i].EntryTS();
    if (rows_[i].baseTS > 0) return rows_[i].baseTS;
  }
  return clk::WallSec() * 1000;
}

// Starts at the row's present position.
int BinaryRowColReducerV2::CollectDeletes(RowColParseCtx* row, RowColDeleteList* deletes) {
  while (IsAtDelete(*row)) {
    Saw(row->rctime);
    if (row->value.type == kRowColDeleteAll) {
      deletes->Add(row->rctime, RowColDeleteList::DeleteTypeAll);
    } else if (row->rctime.CellTS() < options_.maxCellTS) {
      deletes->Add(row->rctime, RowColDeleteList::DeleteTypeExact);
    }
    if (const int err = Advance(row)) return err;
  }
  return 0;
}

int BinaryRowColReducerV2::ReduceColumns(Emitter* out) {
  if (!options_.columns.empty()) {
    for (const StringRef& name : options_.columns) {
      if (const int err = FindColumn(name)) return err;
      if (const int err = MergeColumn(out)) return err;
    }
    return 0;
  }
  for (;;) {
    FindNextColumn();
    if (matched_.empty()) return 0;
    if (const int err = MergeColumn(out)) return err;
  }
}

int BinaryRowColReducerV2::FindColumn(const StringRef& name) {
  matched_.clear();
  for (RowColParseCtx& row : rows_) {
    while (IsAtColumn(row) && ColumnOf(row).lt(name)) {
      if (const int err = Advance(&row)) return err;
      if (const int err = SkipValues(&row)) return err;
    }
    if (IsAtColumn(row) && ColumnOf(row).equals(name)) matched_.push_back(&row);
  }
  return 0;
}

void BinaryRowColReducerV2::FindNextColumn() {
  matched_.clear();
  for (RowColParseCtx& row : rows_) {
    if (!IsAtColumn(row)) continue;
    const int order = matched_.empty() ? 0 : ColumnOf(row).cmp(ColumnOf(*matched_[0]));
    if (order > 0) continue;
    if (order < 0) matched_.clear();
    matched_.push_back(&row);
  }
}

int BinaryRowColReducerV2::MergeColumn(Emitter* out) {
  if (matched_.empty()) return 0;
  out->StartColumn(ColumnOf(*matched_[0]));
  columnDeletes_.Clear();
  for (RowColParseCtx* const row : matched_) {
    if (const int err = Advance(row)) return err;
    if (const int err = CollectDeletes(row, &columnDeletes_)) return err;
  }
  if (options_.keepDeletes) {
    columnDeletes_.Fold(&rowDeletes_, options_.minCellTS, options_.minDelEntryTS,
                        options_.compressTime, &keptColumnDeletes_);
    for (const RowColTime& t : keptColumnDeletes_.DelList(RowColDeleteList::DeleteTypeAll)) {
      out->AddValue(kRowColDeleteAll, t, {});
    }
    for (const RowColTime& t : keptColumnDeletes_.DelList(RowColDeleteList::DeleteTypeExact)) {
      out->AddValue(kRowColDeleteExact, t, {});
    }
  }
  const int err = MergeValues(out);
  if (!err) out->EndColumn();
  return err;
}

// Goes through the versions of the column from the newest on.
int BinaryRowColReducerV2::MergeValues(Emitter* out) {
  for (RowColParseCtx* const row : matched_) {
    if (const int err = SkipDeleted(row)) return err;
  }
  for (int numValues = 0;;) {
    const RowColParseCtx* newest = nullptr;
    for (const RowColParseCtx* const row : matched_) {
      if (IsAtValue(*row) && (!newest || IsNewer(*row, *newest))) newest = row;
    }
    if (!newest) return 0;
    const RowColTime time = newest->rctime;
    const int64_t version = time.CellTS();
    const bool isWanted =
        (version < options_.maxCellTS || options_.maxCellTS == INT64_MAX) &&
        numValues < options_.maxNumValues &&
        (version >= options_.minCellTS || numValues < options_.minNumValues) &&
        !(options_.drop && options_.drop(out->column(), version, BytesOf(*newest)));
    if (isWanted) {
      ++numValues;
      if (version >= options_.reqMinCellTS) {
        out->AddValue(newest->value.type, time, {newest->value.data, newest->value.dataLen});
      }
    }
    // Skip older writes of the same version.
    for (RowColParseCtx* const row : matched_) {
      while (IsAtValue(*row) && row->rctime.CellTS() == version) {
        if (const int err = Advance(row)) return err;
        if (const int err = SkipDeleted(row)) return err;
      }
    }
  }
}

int BinaryRowColReducerV2::SkipDeleted(RowColParseCtx* row) {
  while (IsAtValue(*row)) {
    const bool isValue = !IsAtDelete(*row) && row->value.type != kRowColMap;
    if (isValue) Saw(row->rctime);
    if (isValue && !rowDeletes_.Matches(row->rctime) && !columnDeletes_.Matches(row->rctime)) {
      return 0;
    }
    if (const int err = Advance(row)) return err;
  }
  return 0;
}

}  // namespace vexa::fs
