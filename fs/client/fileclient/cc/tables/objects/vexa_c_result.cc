#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"

#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// A row that takes at least this part of a reply's memory keeps it; smaller ones are copied.
constexpr size_t kKeepArenaShare = 4;

// The bytes of all families; EPROTO when there are fewer than that, or more than offsets reach.
template <typename Families>
int FamiliesSize(const Families& families, size_t available, size_t* size) {
  *size = 0;
  for (const auto& family : families) *size += family.length();
  return *size <= available && *size <= UINT32_MAX ? 0 : EPROTO;
}

}  // namespace

VexaCResult::VexaCResult(const StringRef& rowKey, uint64_t schemaVersion)
    : schemaVn(schemaVersion), ownKey_(rowKey.view()) {
  Clear();
}

VexaCResult::~VexaCResult() { Clear(); }

void VexaCResult::Clear() {
  families_.clear();
  cells_.clear();
  rowKey_ = ownKey_;
  rowBuffer_ = {};
  buffer_.reset();
  schema_.reset();
  if (arena_) arena_->Release();
  arena_ = nullptr;
}

char* VexaCResult::NewBuffer(size_t size) {
  buffer_ = std::make_unique_for_overwrite<char[]>(size);
  return buffer_.get();
}

template <typename Families>
int VexaCResult::Decode(const StringRef& row, const Families& families, bool keepFamilyDeletes,
                        ParsedRow* work) {
  const char* const data = row.data();
  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow, false);
  work->Clear();
  work->baseAddr = data;
  families_.reserve(families.size());
  uint32_t offset = 0;
  for (const auto& family : families) {
    const size_t column = work->vcolinfo.size();
    if (family.length() && decoder.Decode(data + offset, family.length(), work) != 0) {
      TRACE(Client, ERROR, "Decoder failed");
      Clear();
      return -EINVAL;
    }
    // Columns until the cells are there, below.
    families_.push_back({family.id(),
                         {},
                         static_cast<uint32_t>(column),
                         static_cast<uint32_t>(work->vcolinfo.size() - column),
                         offset});
    offset += static_cast<uint32_t>(family.length());
  }

  cells_.reserve(work->vvalinfo.size());
  auto value = work->vvalinfo.cbegin();
  auto column = work->vcolinfo.cbegin();
  for (Family& family : families_) {
    family.firstCell = static_cast<uint32_t>(cells_.size());
    for (uint32_t c = 0; c < family.numCells; ++c, ++column) {
      for (int v = 0; v < column->versions; ++v, ++value) {
        if (!keepFamilyDeletes && value->isDelete && column->clen == 0) continue;
        cells_.push_back({{data + column->coff, column->clen},
                          {data + value->valoff, value->vallen},
                          value->ts,
                          value->isDelete != 0,
                          value->isDeleteExact != 0});
      }
    }
    family.numCells = static_cast<uint32_t>(cells_.size()) - family.firstCell;
  }
  if (value == work->vvalinfo.cend()) return 0;
  Clear();  // values that belong to no column
  return -EINVAL;
}

int VexaCResult::extractResult(const iovec& payload, const GetResponse_Row& row, bool isJson,
                               Arena* arena, ParsedRow* work) {
  Clear();
  size_t size;
  if (row.offset() > payload.iov_len ||
      FamiliesSize(row.values(), payload.iov_len - row.offset(), &size)) {
    return EPROTO;
  }
  const char* data = static_cast<const char*>(payload.iov_base) + row.offset();
  if (arena && size >= arena->blocksMemSz() / kKeepArenaShare) {
    arena->AddOwner();
    arena_ = arena;
  } else if (size) {
    data = static_cast<const char*>(memcpy(NewBuffer(size), data, size));
  }
  rowBuffer_ = {data, size};
  if (!isJson) return Decode(rowBuffer_, row.values(), false, work);
  uint32_t offset = 0;
  for (const FamilyValueIndex& family : row.values()) {
    families_.push_back({family.id(), {}, 0, 0, offset});
    offset += family.length();
  }
  return 0;
}

int VexaCResult::parseScannedRow(const ScannedRow& row, ParsedRow* work, bool) {
  Clear();
  size_t size;
  if (FamiliesSize(row.families, row.rowLength, &size)) return EPROTO;
  char* const copy = NewBuffer(row.keyLength + size);
  if (row.keyLength + size) memcpy(copy, row.data, row.keyLength + size);
  rowKey_ = {copy, row.keyLength};
  rowBuffer_ = {copy + row.keyLength, size};
  return Decode(rowBuffer_, row.families, true, work);
}

int VexaCResult::extractResult(const StringRef& bytes, const CompressedRow& row, ParsedRow* work) {
  Clear();
  const size_t keyLength = row.compressedkeylength();
  size_t size;
  if (keyLength > bytes.size() || FamiliesSize(row.families(), bytes.size() - keyLength, &size)) {
    return EPROTO;
  }
  rowBuffer_ = {bytes.data() + keyLength, size};
  return Decode(rowBuffer_, row.families(), true, work);
}

// Names and values go into one buffer of the result's own.
template <typename GetValue>
int VexaCResult::TakeValues(const VexaCRowConstraint& columns, int numValues, int64_t ts,
                            GetValue getValue) {
  Clear();
  size_t size = 0, numCells = 0;
  for (const VexaCColumnFamily& family : columns.columnFamilies) {
    size += family.family.size();
    numCells += family.kvs.size();
    for (const VexaCKeyValue& kv : family.kvs) size += kv.qualifier.size();
  }
  if (numCells != static_cast<size_t>(numValues)) return EPROTO;
  for (int i = 0; i < numValues; ++i) size += getValue(i).size();

  char* pos = NewBuffer(size);
  const auto copy = [&pos](const StringRef& bytes) {
    if (!bytes.empty()) memcpy(pos, bytes.data(), bytes.size());
    pos += bytes.size();
    return StringRef(pos - bytes.size(), bytes.size());
  };
  cells_.reserve(numCells);
  for (const VexaCColumnFamily& family : columns.columnFamilies) {
    families_.push_back({family.id, copy(family.family), static_cast<uint32_t>(cells_.size()),
                         static_cast<uint32_t>(family.kvs.size()), 0});
    for (const VexaCKeyValue& kv : family.kvs) {
      const StringRef qualifier = copy(kv.qualifier);
      const StringRef value = copy(getValue(static_cast<int>(cells_.size())));
      cells_.push_back({qualifier, value, ts, false, false});
    }
  }
  return 0;
}

int VexaCResult::extractResult(const VexaCRowConstraint& columns,
                               const IncrementResponse& response) {
  std::vector<int64_t> values;
  int status = 0;
  for (const IncrementResponse::Cell& cell : response.cells()) {
    if (cell.status()) {
      TRACE(Client, ERROR, "Error in increment operation for cell %d",
            static_cast<int>(values.size()));
      status = cell.status();
    }
    values.push_back(cell.newvalue());
  }
  const int err = TakeValues(columns, response.cells_size(), response.timestamp(), [&](int i) {
    return StringRef(reinterpret_cast<const char*>(&values[i]), sizeof values[i]);
  });
  return err ? err : status;
}

int VexaCResult::extractResult(const VexaCRowConstraint& columns, const AppendResponse& response) {
  return TakeValues(columns, response.newvalues_size(), response.timestamp(),
                    [&](int i) { return StringRef(response.newvalues(i)); });
}

int VexaCResult::populateFamilyNames(std::shared_ptr<const TableSchema> schema) {
  int err = 0;
  for (Family& family : families_) {
    const TableSchema::Family* found = nullptr;
    for (const TableSchema::Family& known : schema->families) {
      if (known.id == static_cast<uint32_t>(family.id)) found = &known;
    }
    if (found) {
      family.name = found->name;
    } else {
      err = ENOMEM;
    }
  }
  schema_ = std::move(schema);
  return err;
}

void VexaCResult::FillCell(const Family& family, const Cell& cell, VexaCCell* out) const {
  *out = {rowKey_, family.name, cell.qualifier, cell.value, family.id, cell.ts};
}

int VexaCResult::getCellAt(uint32_t index, VexaCCell* cell) const {
  for (const Family& family : families_) {
    if (index - family.firstCell >= family.numCells) continue;
    FillCell(family, cells_[index], cell);
    return 0;
  }
  TRACE(Client, ERROR, "Invalid index %u, only %u cells present", index,
        static_cast<uint32_t>(cells_.size()));
  return ERANGE;
}

int VexaCResult::getCell(int32_t familyId, const StringRef& qualifier, VexaCCell* cell) const {
  for (const Family& family : families_) {
    if (family.id != familyId) continue;
    for (uint32_t i = 0; i < family.numCells; ++i) {
      const Cell& candidate = cells_[family.firstCell + i];
      if (!candidate.qualifier.equals(qualifier)) continue;
      FillCell(family, candidate, cell);
      return 0;
    }
    break;
  }
  return ENOENT;
}

}  // namespace vexa::fs
