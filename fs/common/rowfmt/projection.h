// The fields that a reader of documents wants, given as paths such as a.b, a[2].c or a[].d, and
// kept as a tree with a node for each step.
//
// Several nodes can apply to one value: those of a[1].b and a[].c both apply to the element a[1].
// So a walk through a document goes down the tree with a set of nodes, beginning with {root()}.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>
#include <vector>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

struct FPTreeNodeV2 {
  StringRef name;           // of a field
  bool isLeafNode = false;  // a path ends here: the whole value is wanted
  std::map<StringRef, FPTreeNodeV2*, StringRef::Less> mapChildren;
  std::map<uint32_t, FPTreeNodeV2*> numberedArrayChildren;
  FPTreeNodeV2* entireArrayChild = nullptr;  // []
};

// The nodes that apply to one value. An empty set means that all of it is wanted.
using FPNodes = std::span<const FPTreeNodeV2* const>;

class FPTreeV2 {
 public:
  FPTreeV2() = default;
  FPTreeV2(const FPTreeV2&) = delete;
  FPTreeV2& operator=(const FPTreeV2&) = delete;

  // Refers to the path's bytes. EINVAL for a malformed path.
  uint32_t Insert(const StringRef& path);
  const FPTreeNodeV2* root() const { return &nodes_.front(); }

 private:
  FPTreeNodeV2* ChildOf(FPTreeNodeV2* parent, const StringRef& segment, bool isArrayStep);

  std::deque<FPTreeNodeV2> nodes_ = std::deque<FPTreeNodeV2>(1);  // the first one is the root
};

// A path through a[] also applies when `a` isn't an array: then it goes on in `a` itself.
bool WantsWhole(FPNodes value);
// The wanted fields of a map, sorted by name. Nodes of the same name form a set.
std::vector<const FPTreeNodeV2*> WantedFields(FPNodes map);
// What is wanted of an array's element; empty for nothing.
std::vector<const FPTreeNodeV2*> WantedElement(FPNodes array, uint32_t position);
// The position from which on no elements are wanted.
uint32_t EndOfWantedElements(FPNodes array);

}  // namespace vexa::fs
