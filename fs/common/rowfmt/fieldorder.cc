/*
 * Renumbers the fields of a merged map and detects duplicate places in a document. The merge sorts
 * the fields into one run per version, then repeatedly gives the next number to the best of the
 * runs' first fields, so no run is reordered. The check recurses into nested documents and stops
 * at the first clash.
 */
#include "fs/common/rowfmt/fieldorder.h"

#include <algorithm>
#include <tuple>

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {

void UpdateAndMergeOrderOfField(std::vector<PerElemInfo> fields) {
  std::sort(fields.begin(), fields.end(), [](const PerElemInfo& a, const PerElemInfo& b) {
    return std::tie(a.version, a.orderOfField) < std::tie(b.version, b.orderOfField);
  });
  // The rest of each version's fields.
  std::vector<std::pair<const PerElemInfo*, const PerElemInfo*>> rests;
  const PerElemInfo* const end = fields.data() + fields.size();
  for (const PerElemInfo* first = fields.data(); first != end;) {
    const PerElemInfo* const last =
        std::find_if(first, end, [&](const PerElemInfo& f) { return f.version != first->version; });
    rests.emplace_back(first, last);
    first = last;
  }
  const auto comesFirst = [](const auto& a, const auto& b) {
    const int64_t d = a.first->createTime.Cmp(&b.first->createTime);
    return d ? d < 0 : a.first->orderOfField < b.first->orderOfField;
  };
  for (uint32_t order = 0; !rests.empty(); ++order) {
    const auto next = std::min_element(rests.begin(), rests.end(), comesFirst);
    next->first->field->setOrderOfField(order);
    // A field waits behind its predecessors: with x created at 5 and then y at 1 in one version,
    // and z at 3 in another, the result is z, x, y.
    if (++next->first == next->second) rests.erase(next);
  }
}

bool ValidateOrderOfField(const Document* doc) {
  if (!doc) return false;
  std::vector<uint32_t> orders;
  for (const DocKeyValue* const element : *doc) {
    if (!element) continue;
    if (ValidateOrderOfField(element->GetDocument())) return true;
    if (!doc->IsArray()) orders.push_back(element->getOrderOfField());
  }
  std::sort(orders.begin(), orders.end());
  return std::adjacent_find(orders.begin(), orders.end()) != orders.end();
}

}  // namespace vexa::fs
