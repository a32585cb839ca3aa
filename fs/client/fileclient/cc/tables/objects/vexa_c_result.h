// A row that was read from a table, or the new values after an increment or append.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"

namespace vexa::fs {

class VexaCRowConstraint;
struct TableSchema;

// One cell, for callers of the API. Its texts belong to the result.
struct VexaCCell {
  StringRef row;
  StringRef family;
  StringRef qualifier;
  StringRef value;
  int32_t familyId = 0;
  int64_t ts = 0;
};

// Stays valid as long as somebody keeps it, even after the get, the scan or the client is gone. So
// it copies the bytes of its row, or keeps the whole reply's arena if the row is a large part of
// that. Only for rows of change data, the bytes belong to the caller. Only one thread at a time may
// use a result.
class VexaCResult final : public ApiCommonResult {
 public:
  struct Cell {
    StringRef qualifier;
    StringRef value;
    int64_t ts;
    bool isDelete;       // deletes this version and all older ones
    bool isDeleteExact;  // deletes only this version
  };
  struct Family {
    int32_t id;
    StringRef name;                // empty until populateFamilyNames
    uint32_t firstCell, numCells;  // in cells()
    uint32_t offset;               // in rowBuffer()
  };

  VexaCResult(const StringRef& rowKey, uint64_t schemaVn);
  ~VexaCResult() override;
  VexaCResult(const VexaCResult&) = delete;
  VexaCResult& operator=(const VexaCResult&) = delete;

  // Each of these replaces the contents. They return 0 or an error, and then there are no cells:
  // EPROTO when lengths don't fit the bytes, EBADMSG when the bytes aren't a row.

  // A row from a get's reply. A row of a JSON table isn't decoded: it has no cells, and its
  // families are parts of rowBuffer().
  int extractResult(const iovec& payload, const GetResponse_Row& row, bool isJson, Arena* arena,
                    ParsedRow* work);
  int parseScannedRow(const ScannedRow& row, ParsedRow* work, bool isJson) override;
  // Change data: the key, then the families. Also keeps deletions of whole families.
  int extractResult(const StringRef& bytes, const CompressedRow& row, ParsedRow* work);
  // The new values of the columns in `columns`, in their order. If single columns have failed, the
  // first form returns the last of their errors, and still takes the values.
  int extractResult(const VexaCRowConstraint& columns, const IncrementResponse& response);
  int extractResult(const VexaCRowConstraint& columns, const AppendResponse& response);

  // ENOMEM when some families aren't in the schema; the others still get their names.
  int populateFamilyNames(std::shared_ptr<const TableSchema> schema);

  const StringRef& rowKey() const { return rowKey_; }
  std::span<const Family> families() const { return families_; }
  std::span<const Cell> cells() const { return cells_; }  // family by family
  const StringRef& rowBuffer() const { return rowBuffer_; }

  // `index` is that in cells(). ERANGE when there are fewer cells.
  int getCellAt(uint32_t index, VexaCCell* cell) const;
  // The newest version of a column, or ENOENT.
  int getCell(int32_t familyId, const StringRef& qualifier, VexaCCell* cell) const;

  uint64_t schemaVn;         // the table's, when the row was read or written
  std::string msiVersionId;  // given by the server to the row of an object

 private:
  void Clear();
  // Allocates memory for the families and cells, which the caller fills, and `size` bytes, which it
  // returns.
  char* NewMemory(size_t numFamilies, size_t numCells, size_t size);
  enum Wanted : uint8_t { kNoCells, kCells, kCellsAndFamilyDeletes };
  // Copies `bytes`, which contain the row. If they are empty, the row isn't copied.
  template <typename Families>
  int TakeRow(const StringRef& row, const Families& families, const StringRef& bytes, Wanted wanted,
              ParsedRow* work);
  template <typename GetValue>
  int TakeValues(const VexaCRowConstraint& columns, int numValues, int64_t ts, GetValue getValue);
  void FillCell(const Family& family, const Cell& cell, VexaCCell* out) const;

  StringRef rowKey_;
  StringRef rowBuffer_;
  std::span<Family> families_;
  std::span<Cell> cells_;
  // The memory to which the members above refer. Families, cells and bytes share one allocation,
  // because lists of gets have many small results.
  std::string ownKey_;
  std::unique_ptr<char[]> memory_;
  Arena* arena_ = nullptr;
  std::shared_ptr<const TableSchema> schema_;
};

}  // namespace vexa::fs
