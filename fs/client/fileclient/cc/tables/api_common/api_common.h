// How the table client sees the APIs' objects. The C API and the Java natives have their own puts,
// gets, scans and results; row operations, scanner and put buffers use them only through these
// classes.
//
// Keys, constraints and filters that an object returns still belong to it, and live as long as it
// does. Only one thread at a time uses an object, but not always the same one. Calls that return an
// int return 0 or an error.
#pragma once

#include <atomic>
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
  // For whole rows.
  TYPE_DELETE_ROW = 17,
  TYPE_DELETE_ROW_ASYNC = 18,
  TYPE_DELETE_ROW_BUFFERED = 19,
  // For cells: deletes one version or all, as each cell says; type 24 deletes all, type 28 one.
  TYPE_DELETE_CELLS = 20,
  TYPE_DELETE_COLUMN_ASYNC = 24,
  TYPE_DELETE_CELLS_BUFFERED = 25,
  TYPE_DELETE_EXACT_ASYNC = 28,
  TYPE_DELETE_EXACT_BUFFERED = 29,
};

constexpr bool IsAsyncPut(PutType t) {
  return t == TYPE_PUT_ROW_ASYNC || t == TYPE_DELETE_ROW_ASYNC || t == TYPE_DELETE_COLUMN_ASYNC ||
         t == TYPE_DELETE_EXACT_ASYNC;
}
constexpr bool IsBufferedPut(PutType t) {
  return t == TYPE_PUT_ROW_BUFFERED || t == TYPE_DELETE_ROW_BUFFERED ||
         t == TYPE_DELETE_CELLS_BUFFERED || t == TYPE_DELETE_EXACT_BUFFERED;
}
// Puts that aren't deletes may have no cells, and are then ignored.
constexpr bool IsDelete(PutType t) { return t & 0x10; }
constexpr bool IsRowDelete(PutType t) {
  return t >= TYPE_DELETE_ROW && t <= TYPE_DELETE_ROW_BUFFERED;
}

// A row that the caller has already encoded.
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
  virtual ARow* getARow() { return nullptr; }      // if set, only this is sent
  virtual int64_t getTimeStamp() = 0;              // for deleting a whole row
  virtual size_t getNumCells() = 0;
  // The approximate size of the row in a request, including key and lengths.
  virtual size_t getRowSize() = 0;

  // Writes the families with their cells. Not called for deletions of whole rows, which ParseRow
  // handles.
  virtual int encodeRow(RowWriter* row) = 0;
  // The same for an append, which lists columns and values separately.
  virtual int readKeyValues(RowConstraint* columns, AppendRequest* values) = 0;
  virtual int processResponse(const AppendResponse& response) = 0;

  // Says whether a put with a condition was made.
  virtual void setStatus(bool executed) = 0;
  // Called at the end of an asynchronous or buffered put. May destroy the put.
  virtual void callBack(int status) = 0;
  // If true, the put buffer owns the put, and destroys it after sending it.
  virtual bool shouldBeFreedDuringFlush() = 0;

  // For rows of objects, in tables of the object store. Other rows only have the schema version
  // with which they were put, and maybe a snapshot that the row must be newer than, which
  // AddMSIActionToCompressedRow adds.
  virtual bool IsMSIRequest() { return false; }
  virtual void AddMSIActionToCompressedRow(CompressedRow* row) {}
  virtual bool IsMSIGenerateVersionId() { return false; }
  virtual void ProcessMSIPutResponse(const MSIPutResponse& response) {}
  virtual void setSchemaVn(uint64_t schemaVn) {}

  // Shared by rows that their caller sends again, in their order, if the table has gone; null for
  // others. The put buffers then set it, and rows that they haven't sent yet fail with the same
  // error, ESTALE, or older ones would replace them later. Lasts until the callback.
  std::atomic<bool>* areStale = nullptr;
  // Set by the put buffers, with ESTALE, if only its tablet refuses the row. Then it mustn't be
  // sent again, as newer rows may succeed.
  bool isRefusedByTablet = false;
  bool isPrivilegedOp = false;      // sent as a replication operation
  bool ondrelCompactionOp = false;  // part of a stream's compaction
};

// Selects the cells of a row that a get or scan returns, or that a condition checks.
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

  // Takes the row from a reply. The payload is in the arena; a result that refers to it must become
  // one of the arena's owners. `work` is working memory.
  virtual int setResult(const iovec& payload, const GetResponse_Row& row, bool isJson,
                        uint64_t schemaVn, Arena* arena, ParsedRow* work) = 0;
  // Whether setResult may be called as soon as the row has arrived, on any thread. If the whole
  // call fails later, dropResult is called.
  virtual bool takesRowOnAnyThread() const { return false; }
  virtual void dropResult() {}
  // When all gets have their results, the first get of the call receives the chain of arenas that
  // hold the replies, and must free it with apiCommonFreeArenas. Null: somebody else has taken the
  // chain.
  virtual void setAllocator(Arena* head) = 0;
  virtual Arena* getAllocator() = 0;  // null when the get has already freed it
};

// A range of rows to read. An empty start key means the first row, an empty stop key the last.
class ApiCommonScan {
 public:
  virtual ~ApiCommonScan() = default;

  virtual StringRef getStartKey() = 0;
  virtual StringRef getStopKey() = 0;
  virtual ApiCommonRowConstraint* getRowConstraint() = 0;
  virtual const FilterMsg* getFilterMsg() = 0;
  virtual bool getShouldFlush() { return true; }  // first flush the caller's buffered puts
  virtual bool getShouldDecompress() { return false; }
};

// A row returned by a scan: the key, followed by the families' bytes in order.
struct ScannedRow {
  struct Family {
    int32_t familyId;
    uint32_t familyLength;
    int32_t id() const { return familyId; }
    uint32_t length() const { return familyLength; }
  };

  const char* data = nullptr;
  size_t keyLength = 0;
  size_t rowLength = 0;  // without the key
  std::span<const Family> families;
  int err = 0;  // why this row can't be read; others may be readable
};

class ApiCommonResult {
 public:
  virtual ~ApiCommonResult() = default;
  // Copies what it needs.
  virtual int parseScannedRow(const ScannedRow& row, ParsedRow* work, bool isJson) = 0;
};

// Amounts to add to the counters of one row.
class ApiCommonIncrement {
 public:
  virtual ~ApiCommonIncrement() = default;

  virtual StringRef getKey() = 0;
  virtual void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) = 0;
  virtual void encodeIncDeltas(IncrementRequest* request) = 0;  // in the order of the columns
  virtual int processResponse(const IncrementResponse& response) = 0;
};

// Receives the result of a conditional update of documents.
class ApiCommonUpdateAndGet {
 public:
  virtual ~ApiCommonUpdateAndGet() = default;
  virtual void setStatus(int err) = 0;
  virtual void setConditionSuccess(bool held) = 0;
  virtual void processResponse(const UpdateAndGetResponse& response) = 0;
};

// Waits until the indexes contain its puts.
class ApiCommonIndexSyncStateTracker {
 public:
  virtual ~ApiCommonIndexSyncStateTracker() = default;
  // To be called when the tablet was split or moved: starts waiting for the key range again.
  virtual void reenqueueKeyRange(TabletSyncStateTracker* tracker) = 0;
};

// ---- Shared by several row operations

// Whether the range holds the key. The start is included, the end isn't; empty keys mean no limit.
bool InRange(const StringRef& startKey, const StringRef& endKey, const StringRef& key);

// The schema of an open table. May wait if the cached one has just been dropped.
int GetSchema(Table* table, std::shared_ptr<const TableSchema>* schema);

// Encodes any put except one with an ARow.
int ParseRow(ApiCommonPut* put, RowWriter* row);

// Frees a chain of arenas, except for those that results still use.
void apiCommonFreeArenas(Arena* head);

}  // namespace vexa::fs
