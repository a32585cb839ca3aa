// The changes of a table, as programs read them from its change log: each is a text in JSON.
//
//   {"_id":"k1","$opType":"$RECORD_UPDATE","$opTime":1700000000000,"$mutations":[
//     {"$fieldPath":"a.b","$fieldOp":"$SET","$fieldValue":{"$numberLong":7}}]}
//
// It contains no blanks. A document that was written as a whole appears as "$$document" in place of
// the mutations; a deleted row has neither. Mutations of binary tables name family and qualifier,
// and the version.
#pragma once

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class CfIdPathMap;
class CompressedRow;
class FamilyValueIndex;
class RawChangeData;

// `row` is what the message carries after `change`: the row's key and its families. `families` has
// the paths or names of families, from the change log's topic. The text lies in the arena and ends
// with a NUL that its length doesn't count.
//
// Null when there is no text; then `err`, which may be null, gets the reason. EIO: the row is
// damaged. kFamilyIsLate: it has a family that `families` lacks. E2BIG: the text would be far
// longer than the unpacked row, as when the fields of a map repeat its long name, or the row takes
// far more memory than it was stored in.
StringRef recAsJsonString(Arena* arena, const CfIdPathMap& families, const RawChangeData& change,
                          const StringRef& row, int* err = nullptr);

// The first family of the change that `families` lacks, or null.
const FamilyValueIndex* FindLateFamily(const CompressedRow& change, const CfIdPathMap& families);

}  // namespace vexa::fs
