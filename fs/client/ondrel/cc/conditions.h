// Conditions on a row's current state, under which a change of it is made.
#pragma once

#include <cstdint>

#include "fs/proto/dbfilters.pb.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// The row exists, or doesn't.
FilterMsg BuildFilterForDocExistence(bool ifExists);
// Compares a field of the family with the value. The field's path begins with "v.".
FilterMsg BuildFilterForLongValueMatch(CompareOpProto op, int32_t familyId, const StringRef& field,
                                       int64_t value);
// One of the two holds.
FilterMsg BuildFilterUnion(const FilterMsg& a, const FilterMsg& b);

}  // namespace vexa::fs
