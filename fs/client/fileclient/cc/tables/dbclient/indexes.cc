#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

IndexInfoCache::IndexInfoCache(Inode* inode) : inode_(inode) {}
IndexInfoCache::~IndexInfoCache() = default;

void IndexInfoCache::UpdateIndexInfoCache(const IndexListKey& key,
                                          const TableReplicaListResponse& reply) {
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
    if (lists_.empty()) return;
    lists_.clear();
    indexes_.clear();
    bytes_ = 0;
  }
  Table::Of(*inode_).CachesChanged();
}

uint32_t IndexInfoCache::cachedBytes() {
  MutexLock lock(mtx_);
  return bytes_;
}

}  // namespace vexa::fs
