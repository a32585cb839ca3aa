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
// All calls act for the thread's user. Errors are errno values. What the calls make lives in the
// caller's arena; keys and records have to last until their results are there.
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

// Tells what became of some records, by their places in the caller's list: each is told once. The
// arrays last as long as the arena. Runs on any thread, several at a time perhaps, or from within
// the call; the rows' buffers aren't flushed for it.
using cbJsonFunc = void (*)(void* ctx, const int* errs, const int* indexes, int count);

struct JsonPutOptions {
  bool isPrivilegedOp = false;
  TimeAndUniq userTs = {};  // of the rows; none: the server's
};

// A record with fields that were set takes the place of what its row held; one that has only
// deleted or appended some changes it. Until the last callback the arena has to last, and nobody
// else may use it. Returns an error when rows couldn't be handed over.
int jsonPut(Arena* arena, Inode* table, std::span<JsonRecord* const> records, cbJsonFunc cb,
            void* ctx, const JsonPutOptions& options = {});
int jsonDelete(Arena* arena, Inode* table, std::span<const StringRef> keys, cbJsonFunc cb,
               void* ctx);

// ---- Calls that wait

// One error for all of them.
int jsonDelete(Inode* table, std::span<const StringRef> keys);

struct JsonRow {
  int err = 0;
  JsonRecord* record = nullptr;  // also null when there is no such row
};
// With `fields`, which are paths, only these come. The records also need the arenas that are hung
// behind the caller's, who gives them back with apiCommonFreeArenas. An error of the call is that
// of each row, too. `isChangelog`: for a reader of changes.
int jsonGet(Arena* arena, Inode* table, std::span<const StringRef> keys,
            std::span<const StringRef> fields, bool isChangelog, std::vector<JsonRow>* rows);

// A change that is made if a condition holds for the row as it is. When an answer is lost and the
// change is sent again, the first try may have made the condition fail.
struct JsonChange {
  JsonRecord* record = nullptr;
  const FilterMsg* condition = nullptr;  // null: none

  int err = 0;
  bool executed = false;
};
// Rows are changed side by side, several changes of one row in their order. The first form replaces
// the row by the record, the second deletes it.
void jsonCheckAndPut(Arena* arena, Inode* table, std::span<JsonChange> changes, bool isChangelog);
void jsonCheckAndDelete(Arena* arena, Inode* table, std::span<JsonChange> changes,
                        bool isChangelog);

// ---- Scans

// What a get or scan asks servers for to have these fields; without any, everything.
int getJsonRowConstraint(Inode* table, std::span<const StringRef> fields,
                         RowConstraint* constraint);

// The next row; null at the end. The record outlasts the scanner.
int jsonScanNext(Arena* arena, Inode* table, Scanner* scanner, JsonRecord** record);

}  // namespace vexa::fs
