/*
 * Turns replies, scanned rows and change data into families and cells, which are views of memory
 * that the result holds or, for change data, of the caller's bytes. Encoded rows pass through
 * TakeRow(), which decodes them, copies them if asked and points the cells into the bytes. Replies
 * to increments and appends pass through TakeValues(), which pairs values with the request's
 * columns by position. Each extraction first calls Clear(), so views handed out earlier end there.
 * Rows have only family ids until populateFamilyNames() adds the names.
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"

#include <cerrno>
#include <cstring>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// A row that takes at least 1/4 of a reply's memory keeps that memory; smaller rows are copied.
constexpr size_t kKeepArenaShare = 4;

// Adds up the bytes of all families. EPROTO when fewer are available, or offsets would overflow.
template <typename Families>
int FamiliesSize(const Families& families, size_t available, size_t* size) {
  *size = 0;
  for (const auto& family : families) *size += family.length();
  return *size <= available && *size <= UINT32_MAX ? 0 : EPROTO;
}

}  // namespace

// The key is copied into `ownKey_`, and Clear() makes `rowKey_` a view of that copy.
VexaCResult::VexaCResult(const StringRef& rowKey, uint64_t schemaVersion)
    : schemaVn(schemaVersion), ownKey_(rowKey.view()) {
  Clear();
}

VexaCResult::~VexaCResult() { Clear(); }

void VexaCResult::Clear() {
  families_ = {};
  cells_ = {};
  // After a scan, `rowKey_` points into `memory_`, which is freed below, so it has to return to
  // the result's own copy.
  rowKey_ = ownKey_;
  rowBuffer_ = {};
  memory_.reset();
  schema_.reset();
  if (arena_) arena_->Release();
  // Each Release() answers one AddOwner(). Without the reset, the next Clear(), at the latest in
  // the destructor, would release the arena twice.
  arena_ = nullptr;
}

char* VexaCResult::NewMemory(size_t numFamilies, size_t numCells, size_t size) {
  static_assert(alignof(Family) <= 8 && alignof(Cell) <= 8 && sizeof(Family) % 8 == 0);
  // The block holds the families, then the cells, then the bytes. As the size of a Family is a
  // multiple of 8, the cells start aligned for any number of families; the bytes come last because
  // they need no alignment.
  const size_t cells = numFamilies * sizeof(Family), bytes = cells + numCells * sizeof(Cell);
  memory_ = std::make_unique_for_overwrite<char[]>(bytes + size);
  families_ = {reinterpret_cast<Family*>(memory_.get()), numFamilies};
  cells_ = {reinterpret_cast<Cell*>(memory_.get() + cells), numCells};
  return memory_.get() + bytes;
}

template <typename Families>
int VexaCResult::TakeRow(const StringRef& row, const Families& families, const StringRef& bytes,
                         Wanted wanted, ParsedRow* work) {
  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow, false);
  work->Clear();
  // Offsets in `work` have to count from the start of the row, not of a family, because the cells
  // below add them to `data`.
  work->baseAddr = row.data();
  std::vector<size_t> columnsEnd;  // by family
  columnsEnd.reserve(families.size());
  size_t offset = 0;
  for (const auto& family : families) {
    if (wanted != kNoCells && family.length() &&
        decoder.Decode(row.data() + offset, family.length(), work) != 0) {
      TRACE(Client, ERROR, "Decoder failed");
      // This also gives back an arena that extractResult() has taken for this row.
      Clear();
      return EBADMSG;
    }
    columnsEnd.push_back(work->vcolinfo.size());
    offset += family.length();
  }

  // The decoding has to come first, since the number of values decides the size. Room is reserved
  // for all of them, though some may be skipped below; `cells_` is shortened at the end.
  char* const copy = NewMemory(columnsEnd.size(), work->vvalinfo.size(), bytes.size());
  const char* data = row.data();
  if (!bytes.empty()) {
    memcpy(copy, bytes.data(), bytes.size());
    // The row may start later than `bytes`. In a scan with a key of 5 bytes, the row begins 5
    // bytes into the copy.
    data = copy + (row.data() - bytes.data());
  }
  rowBuffer_ = {data, row.size()};

  size_t numCells = 0, numValues = 0, column = 0, f = 0;
  offset = 0;
  for (const auto& family : families) {
    const size_t firstCell = numCells;
    // If `columnsEnd` is {2, 2, 3}, the first family takes columns 0 and 1, the second none and
    // the third column 2.
    for (; column < columnsEnd[f]; ++column) {
      const ParsedRow::Colinfo& name = work->vcolinfo[column];
      for (int v = 0; v < name.versions; ++v) {
        const ParsedRow::Valinfo& value = work->vvalinfo[numValues++];
        // Leaves out deletions of the whole family, which have no column name. The value has
        // already been counted, so that `numValues` stays in step with the columns.
        if (wanted == kCells && value.isDelete && name.clen == 0) continue;
        cells_[numCells++] = {{data + name.coff, name.clen},
                              {data + value.valoff, value.vallen},
                              value.ts,
                              value.isDelete != 0,
                              value.isDeleteExact != 0};
      }
    }
    families_[f++] = {family.id(),
                      {},
                      static_cast<uint32_t>(firstCell),
                      static_cast<uint32_t>(numCells - firstCell),
                      static_cast<uint32_t>(offset)};
    offset += family.length();
  }
  cells_ = cells_.first(numCells);
  if (numValues == work->vvalinfo.size()) return 0;
  Clear();  // some values have no column
  return EBADMSG;
}

int VexaCResult::extractResult(const iovec& payload, const GetResponse_Row& row, bool isJson,
                               Arena* arena, ParsedRow* work) {
  Clear();
  size_t size;
  // The offset is checked first, as the subtraction in the second condition would otherwise wrap
  // around to a huge size.
  if (row.offset() > payload.iov_len ||
      FamiliesSize(row.values(), payload.iov_len - row.offset(), &size)) {
    return EPROTO;
  }
  const StringRef bytes(static_cast<const char*>(payload.iov_base) + row.offset(), size);
  // If the arena's blocks take 4096 bytes, a row of 1024 bytes keeps them, and one of 1023 is
  // copied.
  const bool keepsArena = arena && size >= arena->blocksMemSz() / kKeepArenaShare;
  if (keepsArena) {
    // Ownership is taken before TakeRow(), so that its Clear() on a bad row finds the arena and
    // releases it.
    arena->AddOwner();
    arena_ = arena;
  }
  return TakeRow(bytes, row.values(), keepsArena ? StringRef() : bytes, isJson ? kNoCells : kCells,
                 work);
}

int VexaCResult::parseScannedRow(const ScannedRow& row, ParsedRow* work, bool) {
  Clear();
  size_t size;
  if (FamiliesSize(row.families, row.rowLength, &size)) return EPROTO;
  const int err = TakeRow({row.data + row.keyLength, size}, row.families,
                          {row.data, row.keyLength + size}, kCellsAndFamilyDeletes, work);
  // Key and row were copied as one piece, so the key lies right before `rowBuffer_`. After an
  // error, the constructor's key stays.
  if (!err) rowKey_ = {rowBuffer_.data() - row.keyLength, row.keyLength};
  return err;
}

int VexaCResult::extractResult(const StringRef& bytes, const CompressedRow& row, ParsedRow* work) {
  Clear();
  const size_t keyLength = row.compressedkeylength();
  size_t size;
  if (keyLength > bytes.size() || FamiliesSize(row.families(), bytes.size() - keyLength, &size)) {
    return EPROTO;
  }
  // The key in front of the families is skipped, not taken over: rowKey() remains the
  // constructor's.
  return TakeRow({bytes.data() + keyLength, size}, row.families(), {}, kCellsAndFamilyDeletes,
                 work);
}

// Copies names and values into the result's own memory.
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
  // Two families with 2 and 1 columns need exactly 3 values. With any other number, values
  // couldn't be matched to columns by position.
  if (numCells != static_cast<size_t>(numValues)) return EPROTO;
  // `getValue` is called twice for each value, here for the size and below for the bytes, and must
  // give the same length both times.
  for (int i = 0; i < numValues; ++i) size += getValue(i).size();

  char* pos = NewMemory(columns.columnFamilies.size(), numCells, size);
  const auto copy = [&pos](const StringRef& bytes) {
    // An empty text may have a null pointer, which memcpy must not get even for a length of 0.
    if (!bytes.empty()) memcpy(pos, bytes.data(), bytes.size());
    pos += bytes.size();
    return StringRef(pos - bytes.size(), bytes.size());
  };
  Family* nextFamily = families_.data();
  uint32_t i = 0;
  for (const VexaCColumnFamily& family : columns.columnFamilies) {
    *nextFamily++ = {family.id, copy(family.family), i, static_cast<uint32_t>(family.kvs.size()),
                     0};
    for (const VexaCKeyValue& kv : family.kvs) {
      const StringRef qualifier = copy(kv.qualifier);
      const StringRef value = copy(getValue(static_cast<int>(i)));
      cells_[i++] = {qualifier, value, ts, false, false};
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
    // `values` is complete by now and doesn't move any more, so these pointers hold until
    // TakeValues() has copied the bytes.
    return StringRef(reinterpret_cast<const char*>(&values[i]), sizeof values[i]);
  });
  // A wrong number of cells takes precedence over the error of a single cell, as there are no
  // values then.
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
  // The names are views of the schema's memory, so the result has to share its ownership. The move
  // comes last because the loop still reads `schema`.
  schema_ = std::move(schema);
  return err;
}

// The cell gets views, not copies, so it is good only until the result is refilled or destroyed.
void VexaCResult::FillCell(const Family& family, const Cell& cell, VexaCCell* out) const {
  *out = {rowKey_, family.name, cell.qualifier, cell.value, family.id, cell.ts};
}

int VexaCResult::getCellAt(uint32_t index, VexaCCell* cell) const {
  for (const Family& family : families_) {
    // The unsigned subtraction checks both bounds at once: index 1 with `firstCell` 3 wraps to
    // 4294967294, which is beyond `numCells`.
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
    // Only the first family with this id is searched; without a match there, the answer is ENOENT.
    break;
  }
  return ENOENT;
}

}  // namespace vexa::fs
