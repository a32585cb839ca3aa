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
class TabletBucketReplTimeRequest;
class TabletBucketReplTimeResponse;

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

  // Takes the indexes from a reply, and leaves replicas out. `clears` is what numClears() gave
  // before the request: a list that was asked for before a clear may be older than the schema.
  void UpdateIndexInfoCache(const IndexListKey& key, const TableReplicaListResponse& reply,
                            int clears);
  // False when the list isn't known. It comes without statistics.
  bool GetCachedIndexInfo(const IndexListKey& key, TableReplicaListResponse* reply);
  void ClearCachedIndexInfo();

  int numClears();
  uint32_t cachedBytes();

 private:
  Inode* const inode_;
  Mutex mtx_;                                                                  // innermost
  std::map<IndexListKey, std::vector<uint32_t>> lists_ VEXA_GUARDED_BY(mtx_);  // ids, in order
  std::map<uint32_t, TableReplicaDesc> indexes_ VEXA_GUARDED_BY(mtx_);         // by id, of all
  uint32_t bytes_ VEXA_GUARDED_BY(mtx_) = 0;
  int numClears_ VEXA_GUARDED_BY(mtx_) = 0;
};

// The functions below wait and act for the thread's user. They return 0 or an error.

// All indexes, also those of fields that the user can't read.
int GetTableIndices(Inode* table, TableReplicaListResponse* indexes);

// Whether all indexes have the puts up to a time, in milliseconds; else about how long that takes.
int HaveIndexesSynced(Inode* table, int64_t maxPutTs, bool* synced, int64_t* estWaitMs);
// The same for a range of one tablet. The caller has filled the request, credentials included.
// ESTALE and ERANGE come back at once: the tablet isn't what it was.
int DBCheckTabletSyncStateRPC(Inode* table, const TabletBucketReplTimeRequest& request,
                              TabletBucketReplTimeResponse* reply);

}  // namespace vexa::fs
