// Secondary indexes of a table.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class TableReplicaDesc;
class TableReplicaListResponse;

// Whose list of indexes it is: a server may leave out those of fields that the user can't read.
struct IndexListKey {
  uint32_t uid = 0;
  bool skipFieldsReadPermCheck = false;
  auto operator<=>(const IndexListKey&) const = default;
};

// The lists that users got of a table's indexes. Part of a Table. Any thread may call it. They are
// kept until the schema changes or memory is short.
class IndexInfoCache {
 public:
  explicit IndexInfoCache(Inode* inode);
  ~IndexInfoCache();

  // Takes the indexes from a reply, and leaves replicas out.
  void UpdateIndexInfoCache(const IndexListKey& key, const TableReplicaListResponse& reply);
  // False when the list isn't known. It comes without statistics.
  bool GetCachedIndexInfo(const IndexListKey& key, TableReplicaListResponse* reply);
  void ClearCachedIndexInfo();

  uint32_t cachedBytes();

 private:
  Inode* const inode_;
  Mutex mtx_;                                                                  // innermost
  std::map<IndexListKey, std::vector<uint32_t>> lists_ VEXA_GUARDED_BY(mtx_);  // ids, in order
  std::map<uint32_t, TableReplicaDesc> indexes_ VEXA_GUARDED_BY(mtx_);         // by id, of all
  uint32_t bytes_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
