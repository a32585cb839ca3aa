/*
 * Flattens a decoded row into ParsedRow. The decoder's callbacks append each column to vcolinfo
 * and each value to vvalinfo, and a column's count of versions tells how many consecutive values
 * belong to it. currentVersions and parseColumnCalled carry the state between calls. baseAddr has
 * to be set after Clear and before decoding, since names and values are stored as offsets from it.
 */
#include "fs/common/rowfmt/rowcol.h"

void ParsedRow::Clear() {
  baseAddr = nullptr;
  vcolinfo.clear();
  vvalinfo.clear();
  currentVersions = 0;
  parseColumnCalled = false;
}

namespace vexa::fs {
namespace {

ParsedRow& Row(void* cbarg) { return *static_cast<ParsedRow*>(cbarg); }

void RowColToParsedColumn(void* cbarg, const char* name, size_t len) {
  ParsedRow& row = Row(cbarg);
  row.vcolinfo.push_back(
      {static_cast<uint32_t>(name - row.baseAddr), static_cast<uint32_t>(len), 0});
  row.currentVersions = 0;
  row.parseColumnCalled = true;
}

// The value is appended without bytes; the callbacks for its bytes or delete fill in the last
// entry, so they have to follow this one.
void RowColToParsedVal(void* cbarg, const RowColTime* ts, bool isLast) {
  ParsedRow& row = Row(cbarg);
  row.vvalinfo.push_back({0, 0, 0, 0, ts->CellTS()});
  ++row.currentVersions;
  if (!row.parseColumnCalled) {  // a delete before the columns is for the whole row
    row.vcolinfo.push_back({0, 0, row.currentVersions});
  } else if (isLast) {
    // After two values the column gets versions = 2, and a new column has to begin before its next
    // value.
    row.vcolinfo.back().versions = row.currentVersions;
    row.parseColumnCalled = false;
  } else {
    return;
  }
  row.currentVersions = 0;
}

void RowColToParsedBin(void* cbarg, const char* buf, size_t len) {
  ParsedRow& row = Row(cbarg);
  row.vvalinfo.back().valoff = static_cast<uint32_t>(buf - row.baseAddr);
  row.vvalinfo.back().vallen = static_cast<uint32_t>(len);
}

void RowColToParsedDel(void* cbarg) { Row(cbarg).vvalinfo.back().isDelete = 1; }
void RowColToParsedDelExact(void* cbarg) { Row(cbarg).vvalinfo.back().isDeleteExact = 1; }

}  // namespace

const RowColDecoder::TokenCallbacks RowColToParsedRow = {RowColToParsedColumn,
                                                         RowColToParsedVal,
                                                         RowColToParsedDel,
                                                         nullptr,
                                                         RowColToParsedBin,
                                                         RowColToParsedDelExact,
                                                         nullptr};

}  // namespace vexa::fs
