#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"

#include <algorithm>

#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

VexaCColumnFamily& VexaCRowConstraint::GetFamily(const StringRef& name) {
  for (VexaCColumnFamily& family : columnFamilies) {
    if (family.family.equals(name)) return family;
  }
  VexaCColumnFamily& family = columnFamilies.emplace_back();
  family.family = name;
  return family;
}

void VexaCRowConstraint::addColumn(const StringRef& family, const StringRef& qualifier) {
  VexaCKeyValues& kvs = GetFamily(family).kvs;
  if (qualifier.empty()) return;
  for (const VexaCKeyValue& kv : kvs) {
    if (kv.qualifier.equals(qualifier)) return;
  }
  kvs.emplace_back().qualifier = qualifier;
}

// Most rows come sorted, and sorting allocates memory.
template <typename List, typename Before>
static void SortIfNeeded(List* list, Before before) {
  if (std::is_sorted(list->begin(), list->end(), before)) return;
  std::stable_sort(list->begin(), list->end(), before);
}

void VexaCRowConstraint::Sort() {
  SortIfNeeded(&columnFamilies,
               [](const VexaCColumnFamily& a, const VexaCColumnFamily& b) { return a.id < b.id; });
  for (VexaCColumnFamily& family : columnFamilies) {
    SortIfNeeded(&family.kvs, [](const VexaCKeyValue& a, const VexaCKeyValue& b) {
      const int order = a.qualifier.cmp(b.qualifier);
      return order ? order < 0 : a.ts > b.ts;
    });
  }
}

void VexaCRowConstraint::encodeRowConstraintMsg(RowConstraint* message, bool, bool) {
  if (setMaxVersions) message->set_maxversions(numVersions);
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
