/*
 * Groups columns or cells by family in the order in which they are added, and can sort and encode
 * them. Only addColumn() keeps out duplicates; code that writes cells appends to the family from
 * FindOrAddFamily() and may add several versions of a column. Families are found by name but
 * sorted and encoded by id, so the ids must be set before Sort() and encodeRowConstraintMsg().
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"

#include <algorithm>

#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

VexaCColumnFamily& VexaCRowConstraint::FindOrAddFamily(const StringRef& name) {
  for (VexaCColumnFamily& family : columnFamilies) {
    if (family.family.equals(name)) return family;
  }
  // The reference holds only until the next family is added, which may move the elements.
  VexaCColumnFamily& family = columnFamilies.emplace_back();
  family.family = name;
  return family;
}

// False if the family has the column already.
static bool RememberColumn(VexaCColumnFamily* family, const StringRef& qualifier) {
  constexpr size_t kFew = 32;
  const VexaCKeyValues& kvs = family->kvs;
  const auto isSame = [&](const VexaCKeyValue& kv) { return kv.qualifier.equals(qualifier); };
  // Up to the 32nd column, the list itself is searched. The 33rd builds the set from the 32 names
  // present, and from then on each new name must go into both.
  if (kvs.size() < kFew) return std::none_of(kvs.begin(), kvs.end(), isSame);
  if (!family->names) {
    family->names = std::make_unique<std::unordered_set<std::string_view>>();
    for (const VexaCKeyValue& kv : kvs) family->names->insert(kv.qualifier.view());
  }
  return family->names->insert(qualifier.view()).second;
}

void VexaCRowConstraint::addColumn(const StringRef& family, const StringRef& qualifier) {
  VexaCColumnFamily& columns = FindOrAddFamily(family);
  if (qualifier.empty() || !RememberColumn(&columns, qualifier)) return;
  columns.kvs.emplace_back().qualifier = qualifier;
}

// Most rows come sorted, and sorting allocates memory.
template <typename List, typename Before>
static void SortIfNeeded(List* list, Before before) {
  if (std::is_sorted(list->begin(), list->end(), before)) return;
  // Stable, so that cells with the same qualifier and timestamp stay in the order in which they
  // were added.
  std::stable_sort(list->begin(), list->end(), before);
}

void VexaCRowConstraint::Sort() {
  SortIfNeeded(&columnFamilies,
               [](const VexaCColumnFamily& a, const VexaCColumnFamily& b) { return a.id < b.id; });
  for (VexaCColumnFamily& family : columnFamilies) {
    SortIfNeeded(&family.kvs, [](const VexaCKeyValue& a, const VexaCKeyValue& b) {
      const int order = a.qualifier.cmp(b.qualifier);
      // For example, a@5, b@7, a@9 become a@9, a@5, b@7.
      return order ? order < 0 : a.ts > b.ts;
    });
  }
}

void VexaCRowConstraint::encodeRowConstraintMsg(RowConstraint* message, bool, bool) {
  if (setMaxVersions) message->set_maxversions(numVersions);
  // The bounds are sent only if they differ from the defaults, so these constants must match the
  // initial values of the members.
  if (minStamp != INT64_MIN + 1) message->set_mintimestamp(minStamp);
  if (maxStamp != INT64_MAX) message->set_maxtimestamp(maxStamp);
  for (const VexaCColumnFamily& family : columnFamilies) {
    Qualifier* qualifier = message->add_qualifiers();
    qualifier->set_family(family.id);
    for (const VexaCKeyValue& kv : family.kvs) {
      qualifier->add_qualifiers(kv.qualifier.data(), kv.qualifier.size());
    }
  }
}

}  // namespace vexa::fs
