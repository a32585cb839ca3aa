// Key ranges [start, end) that don't overlap, each with a T. An empty start key is the smallest
// key; an empty end key means that the range has no upper end. The map keeps copies of the keys.
// One thread at a time.
#pragma once

#include <string>

#include "fs/server/db/rbtree.h"

namespace vexa::fs {

template <typename T>
class RangeMap {
  struct Range {
    std::string endKey;
    T value;
  };
  using Tree = RBTree<Range>;

 public:
  size_t Count() const { return tree_.size(); }

  // Returns false, and changes nothing, when the new range overlaps an existing one.
  bool Insert(const StringRef& startKey, const StringRef& endKey, const T& value) {
    if (FindFirstInRange(startKey, endKey)) return false;
    return tree_.Put(startKey, Range{std::string(endKey.view()), value});
  }
  // Removes exactly this range; false when it isn't there.
  bool Remove(const StringRef& startKey, const StringRef& endKey) {
    Range* range = tree_.Get(startKey);
    return range && endKey.equals(range->endKey) && tree_.Remove(startKey);
  }

  // The range that holds the key, or null.
  T* Find(const StringRef& key) {
    const typename Tree::Iterator it = tree_.PSeek(key);
    if (it == tree_.end()) return nullptr;
    Range& range = it->second;
    return range.endKey.empty() || key.lt(range.endKey) ? &range.value : nullptr;
  }
  // The first range that shares a key with [startKey, endKey), or null. Two equal keys stand for
  // that single key, but two empty ones for all keys.
  T* FindFirstInRange(const StringRef& startKey, const StringRef& endKey) {
    if (T* value = Find(startKey)) return value;
    const typename Tree::Iterator it = tree_.NSeek(startKey);
    if (it == tree_.end()) return nullptr;
    return endKey.empty() || it->first.lt(endKey) ? &it->second.value : nullptr;
  }

  // Calls f(T&) for each range in the order of the keys; f must not change the map.
  template <typename F>
  void ForEach(F f) {
    for (auto& [start, range] : tree_) f(range.value);
  }

 private:
  Tree tree_;
};

}  // namespace vexa::fs
