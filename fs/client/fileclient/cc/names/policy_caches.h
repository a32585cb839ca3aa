// Security policies by name and by id, and the composite ids that the policy server gives to sets
// of them. An entry lasts until its key gets another value; entries are only removed when there are
// too many. Any thread may call any operation.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "fs/common/agingmap.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Policy ids in the order in which they were given; another order is another list.
using PolicyIds = std::vector<uint32_t>;

struct PolicyIdsHash {
  size_t operator()(const PolicyIds& ids) const {
    size_t h = ids.size();
    for (const uint32_t id : ids) h = (h ^ id) * 0x9e3779b97f4a7c15;
    return h;
  }
};

template <typename K, typename V, typename Hash = std::hash<K>>
class PolicyCache {
 public:
  void Insert(const K& key, const V& value) {
    MutexLock lock(mutex_);
    table_.Put(key, value);
  }
  // 0 or empty when absent.
  V Lookup(const K& key) {
    MutexLock lock(mutex_);
    const V* value = table_.Find(key);
    return value ? *value : V();
  }
  size_t size() {
    MutexLock lock(mutex_);
    return table_.size();
  }
  std::vector<std::pair<K, V>> Entries() {
    std::vector<std::pair<K, V>> entries;
    MutexLock lock(mutex_);
    entries.reserve(table_.size());
    table_.ForEach([&](const K& key, const V& value) { entries.emplace_back(key, value); });
    return entries;
  }

 private:
  Mutex mutex_;
  AgingMap<K, V, Hash> table_ VEXA_GUARDED_BY(mutex_){65536};
};

using PolicyNameToIdCache = PolicyCache<std::string, uint32_t>;
using PolicyIdToNameCache = PolicyCache<uint32_t, std::string>;
using CompositeIdToPolicyIdCache = PolicyCache<uint32_t, PolicyIds>;
using PolicyIdToCompositeIdCache = PolicyCache<PolicyIds, uint32_t, PolicyIdsHash>;

}  // namespace vexa::fs
