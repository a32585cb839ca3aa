// The table of a small cache. Entries expire some time after they were last renewed, and the one
// that was renewed longest ago makes room for a new one. Expired entries are removed when an
// operation finds them and whenever something is put in, so nothing has to sweep the table. The
// owner locks it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "fs/common/clock.h"

namespace vexa::fs {

// Hash and Equal may be transparent, to look up keys by other types.
template <typename K, typename V, typename Hash = std::hash<K>, typename Equal = std::equal_to<>>
class AgingMap {
 public:
  static constexpr int64_t kForever = std::numeric_limits<int64_t>::max();

  explicit AgingMap(size_t maxEntries, int64_t lifetimeMs = kForever)
      : maxEntries_(maxEntries), lifetimeMs_(lifetimeMs) {}
  AgingMap(const AgingMap&) = delete;
  AgingMap& operator=(const AgingMap&) = delete;

  // The value, valid until the next change, or null.
  template <typename Key>
  V* Find(const Key& key) {
    Node* node = FindNode(key);
    return node ? &node->value : nullptr;
  }
  template <typename Key>
  V* FindAndRenew(const Key& key) {
    Node* node = FindNode(key);
    if (!node) return nullptr;
    Renew(node);
    return &node->value;
  }

  // Inserts or replaces; the entry counts as renewed.
  template <typename Key>
  void Put(const Key& key, V value) {
    auto it = map_.find(key);
    if (it == map_.end()) {
      DropOld();
      if (map_.size() >= maxEntries_) Erase(oldest_);
      it = map_.try_emplace(K(key)).first;
      it->second.key = &it->first;
      Link(&it->second);
    }
    it->second.value = std::move(value);
    Renew(&it->second);
  }

  template <typename Key>
  bool Remove(const Key& key) {
    Node* node = FindNode(key);
    if (node) Erase(node);
    return node;
  }
  // Removes the entries for which drop(key, value) is true.
  template <typename Drop>
  void RemoveIf(Drop drop) {
    for (Node *node = newest_, *next; node; node = next) {
      next = node->older;
      if (drop(*node->key, node->value)) Erase(node);
    }
  }
  // f(key, value) for each, the one renewed last first.
  template <typename F>
  void ForEach(F f) const {
    for (const Node* node = newest_; node; node = node->older) f(*node->key, node->value);
  }
  void DropOld() {
    if (lifetimeMs_ == kForever) return;
    const int64_t now = clk::MonoMs();
    while (oldest_ && IsOld(oldest_, now)) Erase(oldest_);
  }

  size_t size() const { return map_.size(); }

 private:
  struct Node {
    V value{};
    int64_t renewedMs = 0;
    Node* newer = nullptr;
    Node* older = nullptr;
    const K* key = nullptr;
  };

  bool IsOld(const Node* node, int64_t now) const { return now - node->renewedMs >= lifetimeMs_; }

  template <typename Key>
  Node* FindNode(const Key& key) {
    const auto it = map_.find(key);
    if (it == map_.end()) return nullptr;
    if (lifetimeMs_ != kForever && IsOld(&it->second, clk::MonoMs())) {
      Erase(&it->second);
      return nullptr;
    }
    return &it->second;
  }
  void Renew(Node* node) {
    if (lifetimeMs_ != kForever) node->renewedMs = clk::MonoMs();
    if (node == newest_) return;
    Unlink(node);
    Link(node);
  }
  void Link(Node* node) {
    node->newer = nullptr;
    node->older = newest_;
    (newest_ ? newest_->newer : oldest_) = node;
    newest_ = node;
  }
  void Unlink(Node* node) {
    (node->newer ? node->newer->older : newest_) = node->older;
    (node->older ? node->older->newer : oldest_) = node->newer;
  }
  void Erase(Node* node) {
    Unlink(node);
    map_.erase(map_.find(*node->key));
  }

  const size_t maxEntries_;
  const int64_t lifetimeMs_;
  std::unordered_map<K, Node, Hash, Equal> map_;
  Node* newest_ = nullptr;
  Node* oldest_ = nullptr;
};

// For string keys that are looked up by string_view.
struct StringHash {
  using is_transparent = void;
  size_t operator()(std::string_view s) const { return std::hash<std::string_view>()(s); }
};

}  // namespace vexa::fs
