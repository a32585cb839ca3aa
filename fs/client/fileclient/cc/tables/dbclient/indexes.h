// Secondary indexes of a table.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class TableReplicaDesc;
class TableReplicaListResponse;

// The user of a list of indexes: a server may leave out indexes of fields that the user can't read.
struct IndexListKey {
  uint32_t uid = 0;
  bool skipFieldsReadPermCheck = false;
  auto operator<=>(const IndexListKey&) const = default;
};

// Remembers the lists of a table's indexes by user, until the schema changes or memory is short.
// Part of a Table. Any thread may call it.
class IndexInfoCache {
 public:
  explicit IndexInfoCache(Inode* inode);
  ~IndexInfoCache();

  // Stores the indexes from a reply, without the replicas. `clears` is the result of numClears()
  // before the request: if the cache has been cleared since, the reply may be older than the
  // schema, and isn't stored.
  void UpdateIndexInfoCache(const IndexListKey& key, const TableReplicaListResponse& reply,
                            int clears);
  // False when the list isn't cached. Cached lists have no statistics.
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

// All indexes, including those of fields that the user can't read.
int GetTableIndices(Inode* table, TableReplicaListResponse* indexes);

// Whether all indexes have the puts up to a time, in milliseconds. If not, `estWaitMs` says about
// how long that takes.
int HaveIndexesSynced(Inode* table, int64_t maxPutTs, bool* synced, int64_t* estWaitMs);

// Up to which time all indexes have the puts into a range of one tablet. ESTALE and ERANGE are
// returned at once: the tablet has moved or changed its range.
class TabletSyncStateOp : public FileServerOp {
 public:
  // The table and the keys must outlive the calls.
  TabletSyncStateOp(Inode* table, const Fid& tablet, const std::string& startKey,
                    const std::string& endKey)
      : table_(table), tablet_(tablet), startKey_(startKey), endKey_(endKey) {}

  int64_t syncedTs = 0;  // in milliseconds
  bool hasAll = false;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;

 private:
  Inode* const table_;
  const Fid tablet_;
  const std::string &startKey_, &endKey_;
};

}  // namespace vexa::fs
