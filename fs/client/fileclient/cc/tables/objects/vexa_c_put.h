// The C API's changes of rows. They don't copy keys, names, qualifiers and values: these belong to
// the caller and have to stay until the put has called back.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"
#include "fs/common/rowfmt/bytes.h"

namespace vexa::fs {

class MSIRowInfo;

// What puts, deletes, appends and increments have in common.
struct VexaCMutation {
  explicit VexaCMutation(const StringRef& key) : rowKey(key) {}
  virtual ~VexaCMutation() = default;

  StringRef tableName;
  StringRef nsName;
  StringRef rowKey;
  VexaCRowConstraint rc;                // the families with their cells
  std::unique_ptr<VexaCResult> result;  // null until there is one; whoever needs it takes it
};

using putOrDeleteCB = void (*)(int status, void* cbParam);

// A put, a delete or (TYPE_PUT_ROW) an append. It can also bring a document, or a row that is
// already encoded.
//
// The type says what the cells of a delete mean. TYPE_DELETE_COLUMN_ASYNC deletes the cell's
// version of a column and all older ones. So does TYPE_DELETE_EXACT_ASYNC, except that with
// `deleteColumn` it deletes only that version. A cell without a qualifier means its whole family.
class VexaCPut : public VexaCMutation, public ApiCommonPut {
 public:
  VexaCPut(const StringRef& key, PutType type);
  ~VexaCPut() override;

  // 0, or EINVAL from puts that don't accept every cell.
  virtual int addCell(const StringRef& family, const StringRef& qualifier, const StringRef& value,
                      int64_t ts, bool deleteColumn);

  StringRef getKey() override { return rowKey; }
  PutType getType() override { return arow ? TYPE_PUT_ROW : type; }
  ARow* getARow() override { return arow.get(); }
  int64_t getTimeStamp() override { return timestamp; }
  size_t getNumCells() override;
  size_t getRowSize() override;
  int encodeRow(RowWriter* row) override;
  int readKeyValues(RowConstraint* columns, AppendRequest* values) override;
  int processResponse(const AppendResponse& response) override;
  void setStatus(bool executed) override { putExecuted = executed; }
  void callBack(int status) override;
  bool shouldBeFreedDuringFlush() override { return arow != nullptr; }

  bool IsMSIRequest() override { return msiRowInfo != nullptr; }
  void AddMSIActionToCompressedRow(CompressedRow* row) override;
  bool IsMSIGenerateVersionId() override;
  void ProcessMSIPutResponse(const MSIPutResponse& response) override;
  void setSchemaVn(uint64_t version) override { schemaVn = version; }

  PutType type;
  int64_t timestamp = kRowColDefaultVersion;  // for deleting a whole row
  bool needResult = false;                    // for an append
  bool putExecuted = false;                   // for a put with a condition
  uint64_t schemaVn = 0;
  uint64_t minSnapId = 0;  // 0: none

  // For a document. Its families have `jsonData` instead of cells.
  bool isJson = false;
  TimeAndUniq userTimestamp;  // 0: the server's time

  std::unique_ptr<ARow> arow;
  std::unique_ptr<MSIRowInfo> msiRowInfo;  // for the row of an object

  putOrDeleteCB vdbCb = nullptr;
  void* cbParam = nullptr;
};

}  // namespace vexa::fs
