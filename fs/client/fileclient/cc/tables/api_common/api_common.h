// What the table client knows of its faces. The C API and the Java natives have puts, gets, scans
// and results of their own; row operations, scanner and put buffers see them only through these
// classes.
//
// What an object lends (keys, constraints, filters) stays its own and lives as long as it does. One
// thread at a time uses an object, though not always the same one.
// Calls that return an int return 0 or an error.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/server/db/stringref.h"

struct ParsedRow;  // fs/common/rowfmt/rowcol.h

namespace vexa::fs {

class AppendRequest;
class AppendResponse;
class Arena;
class CompressedRow;
class FilterMsg;
class GetResponse_Row;
class IncrementRequest;
class IncrementResponse;
class MSIPutResponse;
class RowConstraint;
class RowWriter;
class Table;
class TabletSyncStateTracker;
class UpdateAndGetResponse;
struct TableSchema;

// What a put does, and whether its caller waits. Every delete has bit 0x10.
enum PutType : uint8_t {
  TYPE_PUT_ROW = 0,
  TYPE_PUT_ROW_ASYNC = 1,
  TYPE_PUT_ROW_BUFFERED = 2,
  // Whole rows.
  TYPE_DELETE_ROW = 17,
  TYPE_DELETE_ROW_ASYNC = 18,
  TYPE_DELETE_ROW_BUFFERED = 19,
  // Cells: one version or all, as each cell says; with 24 all, with 28 one.
  TYPE_DELETE_CELLS = 20,
  TYPE_DELETE_COLUMN_ASYNC = 24,
  TYPE_DELETE_CELLS_BUFFERED = 25,
  TYPE_DELETE_EXACT_ASYNC = 28,
  TYPE_DELETE_EXACT_BUFFERED = 29,
};

constexpr bool IsAsyncPut(PutType t) { return t == 1 || t == 18 || t == 24 || t == 28; }
constexpr bool IsBufferedPut(PutType t) { return t == 2 || t == 19 || t == 25 || t == 29; }
// The others may come without cells, and are then left out.
constexpr bool IsDelete(PutType t) { return t & 0x10; }
constexpr bool IsRowDelete(PutType t) { return t >= 17 && t <= 19; }

// A row that its maker has encoded already.
struct ARow {
  const CompressedRow* crow;
  const iovec* putVec;  // the first vector begins with the key
  int numPutVec;
  uint64_t streamId;
  void (*cb)(void* cbarg, int status);
  void* cbarg;
};

// A put, a delete or an append, of one row.
class ApiCommonPut {
 public:
  virtual ~ApiCommonPut() = default;

  virtual StringRef getKey() = 0;
  virtual PutType getType() = 0;
  virtual StringRef getTableUuid() { return {}; }  // empty: not known
  virtual ARow* getARow() { return nullptr; }      // when set, it is all that is sent
  virtual int64_t getTimeStamp() = 0;              // of the deletion of a whole row
  virtual size_t getNumCells() = 0;
  // About as many bytes as the row takes in a request, key and lengths included.
  virtual size_t getRowSize() = 0;

  // Writes the families with their cells. Not called for rows to delete; ParseRow knows them.
  virtual int encodeRow(RowWriter* row) = 0;
  // The same for an append, which names columns and values one by one.
  virtual int readKeyValues(RowConstraint* columns, AppendRequest* values) = 0;
  virtual int processResponse(const AppendResponse& response) = 0;

  // Whether the row was put, after a put with a condition.
  virtual void setStatus(bool executed) = 0;
  // The end of an asynchronous or buffered put. It may destroy the put.
  virtual void callBack(int status) = 0;
  // The put buffer owns the put, and destroys it when it has been sent.
  virtual bool shouldBeFreedDuringFlush() = 0;

  // Rows of objects, in tables of the object store. Others have only the version of the schema they
  // were put with, and perhaps a snapshot that the row has to be newer than; the second one adds
  // it.
  virtual bool IsMSIRequest() { return false; }
  virtual void AddMSIActionToCompressedRow(CompressedRow* row) {}
  virtual bool IsMSIGenerateVersionId() { return false; }
  virtual void ProcessMSIPutResponse(const MSIPutResponse& response) {}
  virtual void setSchemaVn(uint64_t schemaVn) {}

  bool isPrivilegedOp = false;      // sent as an operation of replication
  bool ondrelCompactionOp = false;  // part of a stream's compaction
};

// Which cells of a row a get or scan returns, or a condition sees.
class ApiCommonRowConstraint {
 public:
  virtual ~ApiCommonRowConstraint() = default;
  virtual void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) = 0;
};

// One row to read.
class ApiCommonGet {
 public:
  virtual ~ApiCommonGet() = default;

  virtual StringRef getKey() = 0;
  virtual ApiCommonRowConstraint* getRowConstraint() = 0;  // null: everything
  virtual const FilterMsg* getFilterMsg() = 0;             // null: none

  // Takes the row from a reply. The payload lies in the arena: a result that refers to it becomes
  // one of the arena's owners. The parsed row is working memory.
  virtual int setResult(const iovec& payload, const GetResponse_Row& row, bool isJson,
                        uint64_t schemaVn, Arena* arena, ParsedRow* work) = 0;
  // Whether it takes the row as soon as that has come, on whatever thread. If the call fails in the
  // end, dropResult takes it away again.
  virtual bool takesRowOnAnyThread() const { return false; }
  virtual void dropResult() {}
  // When all have their results, the first get of a call takes the chain of arenas that hold the
  // replies, to give it back with apiCommonFreeArenas. Null: somebody else has taken it.
  virtual void setAllocator(Arena* head) = 0;
  virtual Arena* getAllocator() = 0;  // null when the get has given it back already
};

// A range of rows to read. Empty keys: from the first row, to the last.
class ApiCommonScan {
 public:
  virtual ~ApiCommonScan() = default;

  virtual StringRef getStartKey() = 0;
  virtual StringRef getStopKey() = 0;
  virtual ApiCommonRowConstraint* getRowConstraint() = 0;
  virtual const FilterMsg* getFilterMsg() = 0;
  virtual bool getShouldFlush() { return true; }  // the caller's buffered puts first
  virtual bool getShouldDecompress() { return false; }
};

// A row that a scan returns: the key, then the families' bytes in order.
struct ScannedRow {
  struct Family {
    int32_t familyId;
    uint32_t familyLength;
    int32_t id() const { return familyId; }
    uint32_t length() const { return familyLength; }
  };

  const char* data = nullptr;
  size_t keyLength = 0;
  size_t rowLength = 0;  // of the families
  std::span<const Family> families;
  int err = 0;  // why the row can't be read; the others can
};

class ApiCommonResult {
 public:
  virtual ~ApiCommonResult() = default;
  // Copies what it needs.
  virtual int parseScannedRow(const ScannedRow& row, ParsedRow* work, bool isJson) = 0;
};

// Amounts to add to counters of one row.
class ApiCommonIncrement {
 public:
  virtual ~ApiCommonIncrement() = default;

  virtual StringRef getKey() = 0;
  virtual void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) = 0;
  virtual void encodeIncDeltas(IncrementRequest* request) = 0;  // in the order of the columns
  virtual int processResponse(const IncrementResponse& response) = 0;
};

// How a conditional update of documents ended.
class ApiCommonUpdateAndGet {
 public:
  virtual ~ApiCommonUpdateAndGet() = default;
  virtual void setStatus(int err) = 0;
  virtual void setConditionSuccess(bool held) = 0;
  virtual void processResponse(const UpdateAndGetResponse& response) = 0;
};

// Waits until the indexes have its puts.
class ApiCommonIndexSyncStateTracker {
 public:
  virtual ~ApiCommonIndexSyncStateTracker() = default;
  // The tablet was split or moved: waits for the key range anew.
  virtual void reenqueueKeyRange(TabletSyncStateTracker* tracker) = 0;
};

// ---- What several row operations share

// Whether a range holds the key. The start counts, the end doesn't; empty ones are open.
bool InRange(const StringRef& startKey, const StringRef& endKey, const StringRef& key);

// The schema of an open table. May wait, when what was known of the table has just been dropped.
int GetSchema(Table* table, std::shared_ptr<const TableSchema>* schema);

// Encodes any put but one with an ARow.
int ParseRow(ApiCommonPut* put, RowWriter* row);

// Gives a chain of arenas back; what results still refer to stays.
void apiCommonFreeArenas(Arena* head);

}  // namespace vexa::fs
