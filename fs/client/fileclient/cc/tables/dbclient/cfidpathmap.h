// Maps the ids of column families to the paths of their parts in documents, or to their names.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace vexa::fs {

// Has no lock: threads share a map that doesn't change any more, and get a new one when the
// families change.
class CfIdPathMap {
 public:
  // Null for an unknown family.
  const std::string* Lookup(uint32_t id) const {
    const auto it = paths_.find(id);
    return it == paths_.end() ? nullptr : &it->second;
  }
  void InsertOrReplace(uint32_t id, std::string path) {
    paths_.insert_or_assign(id, std::move(path));
  }
  size_t size() const { return paths_.size(); }

  // Sorted by id.
  auto begin() const { return paths_.begin(); }
  auto end() const { return paths_.end(); }

 private:
  std::map<uint32_t, std::string> paths_;
};

}  // namespace vexa::fs
