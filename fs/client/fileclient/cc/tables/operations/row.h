// Changes of single rows that take effect at once, without the put buffers.
//
// The functions wait, and follow the row when its tablet moves. They return 0 or an errno.
//
// When an answer is lost, the request is sent again, though the server may have applied it. Then an
// increment or append counts twice, and a condition may fail because of the change that it guarded.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class ApiCommonIncrement;
class ApiCommonPut;
class ApiCommonRowConstraint;
class ApiCommonUpdateAndGet;

// `shouldFlush`, in all of them: first flush the caller's own buffered puts of the row.

// The cell to check, and the value that it must have. Parts that aren't set aren't sent.
struct CellCondition {
  StringRef key = {};
  std::optional<int32_t> family = {};
  std::optional<StringRef> column = {};
  std::optional<StringRef> value = {};
};
// If the condition holds, puts cells into the row or deletes the whole row, and tells the put
// (setStatus). Not for buffered puts.
int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* put, Inode* table, bool shouldFlush,
                                    const CellCondition& condition);

// Adds to counters; the object gets their new values.
int apiCommonIncrement(ApiCommonIncrement* increment, Inode* table, bool shouldFlush);

// Appends to cells; with `needResult` the put gets their new values.
int apiCommonAppend(ApiCommonPut* put, Inode* table, bool shouldFlush, bool needResult);

// ---- Several changes of a row, under one condition for its present content (updateandget.cc)

struct RowCondition {
  StringRef key = {};
  bool checkForNonExist = false;              // the checked columns must not exist
  ApiCommonRowConstraint* columns = nullptr;  // the columns to check
  StringRef filter = {};                      // a serialized FilterMsg; empty: none
};
// Tells the first put whether the condition held and the change was made (setStatus), even after an
// error.
int apiCommonUpdateAndGetRPC(const std::vector<ApiCommonPut*>& puts, Inode* table, bool shouldFlush,
                             const RowCondition& condition, bool isChangelog);

// The same for a document.
struct DocumentUpdate {
  struct Part {
    uint32_t family;
    StringRef record;  // encoded; empty: delete the family's part of the document
  };

  StringRef key = {};
  std::vector<Part> parts = {};
  StringRef condition = {};       // a serialized FilterMsg
  StringRef readConstraint = {};  // a serialized RowConstraint; empty: none
  bool isDelete = false;          // delete the document
  bool isMutationRecord = false;  // the parts change the document instead of replacing it
  bool isChangelog = false;
};
int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* object, Inode* table, bool shouldFlush,
                             const DocumentUpdate& update);

}  // namespace vexa::fs
