#pragma once

#include <cstdint>
#include <unordered_map>

namespace vexa::fs {

// Users or groups whose tickets are refused if they were made before a certain time. The owner
// chooses the unit. For one thread at a time.
class AeHashTable {
 public:
  // An earlier time than the one known is ignored.
  void AddOrModify(uint32_t id, uint64_t blacklistTime) {
    uint64_t& time = table_[id];
    if (blacklistTime > time) time = blacklistTime;
  }
  // 0 when the id isn't listed.
  uint64_t GetBlacklistTime(uint32_t id) const {
    const auto it = table_.find(id);
    return it == table_.end() ? 0 : it->second;
  }
  void Remove(uint32_t id) { table_.erase(id); }
  void Clear() { table_.clear(); }

 private:
  std::unordered_map<uint32_t, uint64_t> table_;
};

}  // namespace vexa::fs
