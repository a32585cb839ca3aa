// The C API's changes of rows. Keys, names, qualifiers and values stay the caller's, until the put
// has called back.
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
  std::unique_ptr<VexaCResult> result;  // null until there is one; whoever wants it takes it
};

using putOrDeleteCB = void (*)(int status, void* cbParam);

// A put, a delete or (TYPE_PUT_ROW) an append; a document, or a row that is encoded already.
//
// How the cells of a delete are meant depends on its type: TYPE_DELETE_COLUMN_ASYNC deletes the
// versions of a column up to the cell's; so does TYPE_DELETE_EXACT_ASYNC, but where `deleteColumn`
// is set only the one version. Cells without a qualifier stand for their family.
class VexaCPut : public VexaCMutation, public ApiCommonPut {
 public:
  VexaCPut(const StringRef& key, PutType type);
  ~VexaCPut() override;

  // 0, or EINVAL from puts that refuse some cells.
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
  int64_t timestamp = kRowColDefaultVersion;  // of the deletion of a whole row
  bool needResult = false;                    // of an append
  bool putExecuted = false;                   // of a put with a condition
  uint64_t schemaVn = 0;
  uint64_t minSnapId = 0;  // 0: none

  // Of a document; its families have `jsonData` in place of cells.
  bool isJson = false;
  TimeAndUniq userTimestamp;  // 0: the server's

  std::unique_ptr<ARow> arow;
  std::unique_ptr<MSIRowInfo> msiRowInfo;  // of an object's row

  putOrDeleteCB vdbCb = nullptr;
  void* cbParam = nullptr;
};

}  // namespace vexa::fs
