// Conditions for the present state of a row, under which a change of it is made.
#pragma once

#include <cstdint>

#include "fs/proto/dbfilters.pb.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// The row is there, or isn't.
FilterMsg BuildFilterForDocExistence(bool ifExists);
// What the family has in this field, compared with the value. The field's path begins with "v.".
FilterMsg BuildFilterForLongValueMatch(CompareOpProto op, int32_t familyId, const StringRef& field,
                                       int64_t value);
// Either of them.
FilterMsg BuildFilterUnion(const FilterMsg& a, const FilterMsg& b);

}  // namespace vexa::fs
