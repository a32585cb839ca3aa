// A row that the table client has read, or what an increment or append has made of one.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"

namespace vexa::fs {

class VexaCRowConstraint;
struct TableSchema;

// One cell, for the API's callers. Refers to the result.
struct VexaCCell {
  StringRef row;
  StringRef family;
  StringRef qualifier;
  StringRef value;
  int32_t familyId = 0;
  int64_t ts = 0;
};

// Lives as long as somebody wants to read it, whatever becomes of the get, the scan or the client.
// For that it copies its row's bytes; where the row is most of a reply, it keeps the reply's arena
// instead. Only rows of change data stay the caller's. One thread at a time uses a result.
class VexaCResult final : public ApiCommonResult {
 public:
  struct Cell {
    StringRef qualifier;
    StringRef value;
    int64_t ts;
    bool isDelete;       // of this version and all older ones
    bool isDeleteExact;  // of this one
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

  // Each of these fills the result anew. They return 0 or an error: EPROTO when lengths don't fit
  // the bytes, EBADMSG for bytes that aren't a row. The result has no cells then.

  // A row of a get's reply. That of a JSON table isn't decoded: its families are parts of
  // rowBuffer(), and there are no cells.
  int extractResult(const iovec& payload, const GetResponse_Row& row, bool isJson, Arena* arena,
                    ParsedRow* work);
  int parseScannedRow(const ScannedRow& row, ParsedRow* work, bool isJson) override;
  // Change data: the key, then the families. Keeps the deletion of whole families, too.
  int extractResult(const StringRef& bytes, const CompressedRow& row, ParsedRow* work);
  // New values of the columns that were asked for, in order. The first form returns the last error
  // of a single column, and has the values all the same.
  int extractResult(const VexaCRowConstraint& columns, const IncrementResponse& response);
  int extractResult(const VexaCRowConstraint& columns, const AppendResponse& response);

  // ENOMEM when the schema lacks one of the families; the others have their names.
  int populateFamilyNames(std::shared_ptr<const TableSchema> schema);

  const StringRef& rowKey() const { return rowKey_; }
  std::span<const Family> families() const { return families_; }
  std::span<const Cell> cells() const { return cells_; }  // those of each family in turn
  const StringRef& rowBuffer() const { return rowBuffer_; }

  // By its place in cells(); ERANGE behind the last one.
  int getCellAt(uint32_t index, VexaCCell* cell) const;
  // The newest version of a column; ENOENT.
  int getCell(int32_t familyId, const StringRef& qualifier, VexaCCell* cell) const;

  uint64_t schemaVn;         // of the table, when the row was read or written
  std::string msiVersionId;  // that the server gave to an object's row

 private:
  void Clear();
  // Room for so many families and cells, which the caller sets, and returns that for `size` bytes.
  char* NewMemory(size_t numFamilies, size_t numCells, size_t size);
  enum Wanted : uint8_t { kNoCells, kCells, kCellsAndFamilyDeletes };
  // Copies `bytes`, of which the row is a part; without any the row stays where it is.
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
  // What the members above refer to. A list of gets has many small results, so the memory of each
  // is one piece: families, cells, bytes.
  std::string ownKey_;
  std::unique_ptr<char[]> memory_;
  Arena* arena_ = nullptr;
  std::shared_ptr<const TableSchema> schema_;
};

}  // namespace vexa::fs
