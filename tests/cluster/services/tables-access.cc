/*
 * Decides whether a user may change a table, or read or write the families that a request touches.
 * Root passes before any expression is looked at. For others, the table's own expressions govern
 * changes to it, while reads and writes go by those of the families. One forbidden family refuses
 * the whole request; nothing is filtered out.
 */
#include "tests/cluster/services/tables-access.h"

#include <algorithm>

namespace vexa::cluster {

using Ace = fs::AccessControlExpression;

// Only entries of the asked type count, and the user has to fit all of them. An entry for writing
// therefore never hinders a reader.
static bool Allows(const User& user, const google::protobuf::RepeatedPtrField<Ace>& aces,
                   Ace::DBAccessType type) {
  return std::none_of(aces.begin(), aces.end(), [&](const Ace& ace) {
    return ace.accesstype() == type && !user.Fits(ace.booleanexpression());
  });
}

// All families that `isMeant` selects.
template <typename Pick>
static bool AllowsFamilies(const User& user, const Schema& schema, Ace::DBAccessType type,
                           Pick isMeant) {
  return user.IsRoot() || std::all_of(schema.families.begin(), schema.families.end(),
                                      [&](const fs::ColumnFamilyAttr& family) {
                                        // A family that the request doesn't touch passes without a
                                        // look at its expressions.
                                        return !isMeant(family.schfamily().id()) ||
                                               Allows(user, family.aces(), type);
                                      });
}

bool MayChange(const User& user, const Schema& schema, Ace::DBAccessType type) {
  return user.IsRoot() || Allows(user, schema.aces.aces(), type);
}

bool MayRead(const User& user, const Schema& schema, const fs::RowConstraint& wanted) {
  const auto& named = wanted.qualifiers();
  return AllowsFamilies(user, schema, Ace::FamilyReadData, [&](int32_t id) {
    return named.empty() || std::any_of(named.begin(), named.end(),
                                        [=](const fs::Qualifier& q) { return q.family() == id; });
  });
}

bool MayWrite(const User& user, const Schema& schema, const fs::CompressedRow& row) {
  const auto& written = row.families();
  return AllowsFamilies(user, schema, Ace::FamilyWriteData, [&](int32_t id) {
    return written.empty() ||  // the whole row is deleted
           std::any_of(written.begin(), written.end(),
                       [=](const fs::FamilyValueIndex& f) { return f.id() == id; });
  });
}

}  // namespace vexa::cluster
