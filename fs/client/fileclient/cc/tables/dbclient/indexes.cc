#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

IndexInfoCache::IndexInfoCache(Inode* inode) : inode_(inode) {}
IndexInfoCache::~IndexInfoCache() = default;

void IndexInfoCache::UpdateIndexInfoCache(const IndexListKey& key,
                                          const TableReplicaListResponse& reply, int clears) {
  if (inode_->client()->itab().TableCacheCheckMax()) {
    const Fid& fid = inode_->primaryFid();
    TRACE(Client, ERROR,
          "Unable to cache index information - error %d for user %u and fid %u.%u.%u", ENOMEM,
          key.uid, fid.cid, fid.cinum, fid.uniq);
    MutexLock lock(mtx_);
    lists_.erase(key);
    return;
  }
  {
    constexpr uint32_t kOverhead = 64;
    const auto sizeOf = [](const TableReplicaDesc& index) {
      return static_cast<uint32_t>(index.ByteSizeLong()) + kOverhead;
    };
    MutexLock lock(mtx_);
    if (clears != numClears_) return;
    std::vector<uint32_t>& list = lists_[key];
    list.clear();
    for (const TableReplicaDesc& index : reply.replicas()) {
      if (!index.has_siinfo()) continue;
      list.push_back(index.idx());
      const auto [known, isNew] = indexes_.try_emplace(index.idx());
      if (!isNew) bytes_ -= sizeOf(known->second);
      known->second = index;
      bytes_ += sizeOf(index);
    }
  }
  Table::Of(*inode_).CachesChanged();
}

bool IndexInfoCache::GetCachedIndexInfo(const IndexListKey& key, TableReplicaListResponse* reply) {
  reply->Clear();
  reply->set_status(0);
  MutexLock lock(mtx_);
  const auto list = lists_.find(key);
  if (list == lists_.end()) return false;
  for (const uint32_t id : list->second) *reply->add_replicas() = indexes_.at(id);
  return true;
}

void IndexInfoCache::ClearCachedIndexInfo() {
  {
    MutexLock lock(mtx_);
    ++numClears_;
    if (lists_.empty()) return;
    lists_.clear();
    indexes_.clear();
    bytes_ = 0;
  }
  Table::Of(*inode_).CachesChanged();
}

int IndexInfoCache::numClears() {
  MutexLock lock(mtx_);
  return numClears_;
}

uint32_t IndexInfoCache::cachedBytes() {
  MutexLock lock(mtx_);
  return bytes_;
}

// ---- Requests

int GetTableIndices(Inode* table, TableReplicaListResponse* indexes) {
  VexClient& client = *table->client();
  Table& cached = Table::Of(*table);
  const Fid& fid = table->primaryFid();
  IndexListKey user = {.skipFieldsReadPermCheck = true};
  if (const int err = client.GetCallerUid(&user.uid)) return err;
  for (bool isSecond = false;; isSecond = true) {
    if (cached.indexes().GetCachedIndexInfo(user, indexes)) return 0;
    TableReplicaListRequest request;
    fid.CopyTo(request.mutable_tablefid());
    request.set_getsindexes(true);
    request.set_skipfieldsreadpermcheck(true);
    request.set_siversion(SIndexInfo::v6dot1);
    request.set_schemavn(cached.schema().version());
    int err = CallTableServer(
        client, MasterFirst(TableReplicaListProc, fid, "TableReplicaListProc"), &request, indexes);
    if (err == 0 || isSecond) return err;
    err = cached.schema().UpdateSchema();  // the server may require a newer version
    if (err) return err;
  }
}

int HaveIndexesSynced(Inode* table, int64_t maxPutTs, bool* synced, int64_t* estWaitMs) {
  TableReplicaListResponse indexes;
  const ReplicaListOptions options = {.getSindexes = true,
                                      .wantStats = true,
                                      .schemaVersion = Table::Of(*table).schema().version()};
  const int err = ListTableReplicas(*table->client(), table->primaryFid(), options, &indexes);
  if (err) return err;
  int64_t oldest = maxPutTs;
  for (const TableReplicaStatus& status : indexes.replicastatus()) {
    oldest = std::min(oldest, status.lastreplicatedputts());
  }
  *synced = oldest == maxPutTs;
  *estWaitMs = maxPutTs - oldest;
  return 0;
}

int TabletSyncStateOp::Prepare(VexClient& client) {
  route = MasterFirst(TabletBucketReplTimeRequestProc, tablet_, "TabletBucketReplTimeRequestProc");
  route.staleIsAnswer = true;
  route.file = table_;
  auto& request = Messages<TabletBucketReplTimeRequest, TabletBucketReplTimeResponse>();
  tablet_.CopyTo(request.mutable_tabletfid());
  request.set_startkey(startKey_);
  request.set_endkey(endKey_);
  return client.AddCredentials(request.mutable_creds());
}

int TabletSyncStateOp::Finish(VexClient&, int err) {
  if (err && err != ESTALE && err != ERANGE) {
    TRACE(Client, ERROR,
          "DBCheckTabletSyncStateRPC failed for table %s, error = %s(%d), pfid %u.%u.%u",
          table_->name()->c_str(), STRERROR(err), err, tablet_.cid, tablet_.cinum, tablet_.uniq);
  }
  if (err) return err;
  const auto& reply = Reply<TabletBucketReplTimeResponse>();
  syncedTs = std::max<int64_t>(reply.timestamp(), 0);
  hasAll = reply.replicacaughtup();
  return 0;
}

}  // namespace vexa::fs
