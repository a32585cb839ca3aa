// Rows of documents in a table: puts, gets, deletes, conditional changes and scans.
//
//   JsonRecord rec("key", &arena, Document::Alloc(&arena, true, false));
//   rec.set("address.city", "Ulm");
//   ...
//   std::vector<JsonRow> rows;
//   int err = jsonGet(&arena, table, keys, fields, false, &rows);
//   ...
//   apiCommonFreeArenas(arena.getNext());
//
// All calls act for the thread's user. Errors are errno values. Results are in the caller's arena.
// Keys and records must stay valid until their results have arrived.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/rowfmt/bytes.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class FilterMsg;
class JsonRecord;
class RowConstraint;
class Scanner;

// ---- Puts and deletes that call back

// Reports the results of some records, by their indexes in the caller's list. Each is reported
// once. The arrays live as long as the arena. Runs on any thread, maybe several at a time, or
// inside the call. Buffered rows aren't flushed for it.
using cbJsonFunc = void (*)(void* ctx, const int* errs, const int* indexes, int count);

struct JsonPutOptions {
  bool isPrivilegedOp = false;
  TimeAndUniq userTs = {};  // the rows' time; none: the server sets it
};

// A record in which fields were set replaces its row. One in which fields were only deleted or
// appended to changes the row. The arena must stay valid until the last callback, and nobody else
// may use it. Returns an error when rows couldn't be accepted.
int jsonPut(Arena* arena, Inode* table, std::span<JsonRecord* const> records, cbJsonFunc cb,
            void* ctx, const JsonPutOptions& options = {});
int jsonDelete(Arena* arena, Inode* table, std::span<const StringRef> keys, cbJsonFunc cb,
               void* ctx);

// ---- Calls that wait

// Returns one error for all of them.
int jsonDelete(Inode* table, std::span<const StringRef> keys);

struct JsonRow {
  int err = 0;
  JsonRecord* record = nullptr;  // also null when the row doesn't exist
};
// With `fields`, which are paths, reads only these. The records also use arenas that are linked
// after the caller's; the caller frees them with apiCommonFreeArenas. If the call fails, each row
// has its error, too. `isChangelog`: for a reader of changes.
int jsonGet(Arena* arena, Inode* table, std::span<const StringRef> keys,
            std::span<const StringRef> fields, bool isChangelog, std::vector<JsonRow>* rows);

// A change that is made only if a condition holds for the present row. If an answer is lost and the
// change is sent again, the first try may have made the condition fail.
struct JsonChange {
  JsonRecord* record = nullptr;
  const FilterMsg* condition = nullptr;  // null: none

  int err = 0;
  bool executed = false;
};
// Changes rows in parallel, but several changes of one row in their order. The first form replaces
// the row by the record, the second one deletes it.
void jsonCheckAndPut(Arena* arena, Inode* table, std::span<JsonChange> changes, bool isChangelog);
void jsonCheckAndDelete(Arena* arena, Inode* table, std::span<JsonChange> changes,
                        bool isChangelog);

// ---- Scans

// What a get or scan must request to read these fields, or everything if there are none.
int getJsonRowConstraint(Inode* table, std::span<const StringRef> fields,
                         RowConstraint* constraint);

// The next row; null at the end. The record may outlive the scanner.
int jsonScanNext(Arena* arena, Inode* table, Scanner* scanner, JsonRecord** record);

}  // namespace vexa::fs
