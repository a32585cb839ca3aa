// An ordered dictionary from byte strings to V. It copies its keys; nodes and copies are on the
// heap or in an arena, which keeps them until it is freed; destroy the tree before that. Addresses
// of values stay valid until the key is removed. One thread at a time.
#pragma once

#include <map>

#include "fs/common/arena.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

template <typename V>
class RBTree {
  using Map =
      std::map<StringRef, V, StringRef::Less, ArenaAllocator<std::pair<const StringRef, V>>>;

 public:
  using Iterator = typename Map::iterator;  // first: the key, second: the value

  explicit RBTree(Arena* arena = nullptr) : arena_(arena), map_(Allocator(arena)) {}
  ~RBTree() {
    if (arena_) return;
    for (Iterator it = begin(); it != end();) it = Remove(it);
  }
  RBTree(const RBTree&) = delete;
  RBTree& operator=(const RBTree&) = delete;

  // The value of the key, or null.
  V* Get(const StringRef& key) {
    const Iterator it = map_.find(key);
    return it == end() ? nullptr : &it->second;
  }
  // The value of the smallest key not below `*key`, which becomes that key; null when there is
  // none.
  V* NGet(StringRef* key) { return Found(NSeek(*key), key); }
  // The same with the greatest key not above it.
  V* PGet(StringRef* key) { return Found(PSeek(*key), key); }

  V& GetOrInsert(const StringRef& key) {
    Iterator it = map_.lower_bound(key);
    if (it == end() || key.lt(it->first)) {
      StringRef copy;
      copy.CopyMem(key, arena_);
      it = map_.try_emplace(it, copy);
    }
    return it->second;
  }
  // False when the key already exists; then its value stays the same.
  bool Put(const StringRef& key, const V& value) {
    const size_t before = map_.size();
    V& slot = GetOrInsert(key);
    if (map_.size() == before) return false;
    slot = value;
    return true;
  }
  bool Remove(const StringRef& key) {
    const Iterator it = map_.find(key);
    if (it == end()) return false;
    Remove(it);
    return true;
  }
  // Returns the next one.
  Iterator Remove(Iterator it) {
    StringRef key = it->first;
    it = map_.erase(it);
    if (!arena_) key.ReleaseMem();
    return it;
  }

  size_t size() const { return map_.size(); }
  Iterator begin() { return map_.begin(); }
  Iterator end() { return map_.end(); }
  // The positions of the entries that NGet and PGet find; end() when there is none.
  Iterator NSeek(const StringRef& key) { return map_.lower_bound(key); }
  Iterator PSeek(const StringRef& key) {
    const Iterator above = map_.upper_bound(key);
    return above == begin() ? end() : std::prev(above);
  }

 private:
  using Allocator = typename Map::allocator_type;

  V* Found(Iterator it, StringRef* key) {
    if (it == end()) return nullptr;
    *key = it->first;
    return &it->second;
  }

  Arena* const arena_;
  Map map_;
};

}  // namespace vexa::fs
