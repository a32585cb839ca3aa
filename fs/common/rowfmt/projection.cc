/*
 * Keeps the wanted paths as a tree and answers what they ask of a value. Insert lets paths with a
 * common beginning share nodes; the other functions take the set of nodes for one value and derive
 * what applies to its fields or elements, so a walk through a document never goes back to the path
 * text.
 */
#include "fs/common/rowfmt/projection.h"

#include <algorithm>

#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {

uint32_t FPTreeV2::Insert(const StringRef& path) {
  FPTreeNodeV2* node = &nodes_.front();
  JsonFieldNameParser parser(path);
  bool isArrayStep = false;
  while (parser.HasMoreFields()) {
    StringRef segment;
    JsonFieldNameParserFieldType next;
    if (const uint32_t err = parser.GetNextField(&segment, &next)) return err;
    // The delimiter after a segment tells what the next one is, so isArrayStep lags by one: in
    // a[2], the '[' found with a makes 2 an index.
    node = ChildOf(node, segment, isArrayStep);
    isArrayStep = next == JsonFieldTypeArray;
  }
  node->isLeafNode = true;
  return 0;
}

FPTreeNodeV2* FPTreeV2::ChildOf(FPTreeNodeV2* parent, const StringRef& segment, bool isArrayStep) {
  FPTreeNodeV2*& child = !isArrayStep      ? parent->mapChildren[segment]
                         : segment.empty() ? parent->entireArrayChild
                                           : parent->numberedArrayChildren[ArrayIndexOf(segment)];
  if (!child) {
    // A deque keeps its elements in place as it grows at the end, so pointers to earlier nodes
    // stay valid.
    child = &nodes_.emplace_back();
    if (!isArrayStep) child->name = segment;
  }
  return child;
}

bool WantsWhole(FPNodes value) {
  const auto endsHere = [](const FPTreeNodeV2* node) {
    while (node && !node->isLeafNode) node = node->entireArrayChild;
    return node != nullptr;
  };
  return value.empty() || std::any_of(value.begin(), value.end(), endsHere);
}

// For a[1].b and a[].b, element 1 gets two nodes named b, and sorting puts them side by side.
std::vector<const FPTreeNodeV2*> WantedFields(FPNodes map) {
  std::vector<const FPTreeNodeV2*> fields;
  for (const FPTreeNodeV2* node : map) {
    for (; node; node = node->entireArrayChild) {
      for (const auto& [name, child] : node->mapChildren) fields.push_back(child);
    }
  }
  std::sort(fields.begin(), fields.end(),
            [](const auto* a, const auto* b) { return a->name.lt(b->name); });
  return fields;
}

std::vector<const FPTreeNodeV2*> WantedElement(FPNodes array, uint32_t position) {
  std::vector<const FPTreeNodeV2*> element;
  for (const FPTreeNodeV2* const node : array) {
    const auto numbered = node->numberedArrayChildren.find(position);
    if (numbered != node->numberedArrayChildren.end()) element.push_back(numbered->second);
    if (node->entireArrayChild) element.push_back(node->entireArrayChild);
  }
  return element;
}

uint32_t EndOfWantedElements(FPNodes array) {
  uint32_t end = 0;
  for (const FPTreeNodeV2* const node : array) {
    if (node->entireArrayChild) return UINT32_MAX;
    const auto& numbered = node->numberedArrayChildren;
    // Paths a[0] and a[4] give 5; nodes without array steps give 0.
    if (!numbered.empty() && numbered.rbegin()->first >= end) end = numbered.rbegin()->first + 1;
  }
  return end;
}

}  // namespace vexa::fs
