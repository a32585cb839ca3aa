/*
 * Ties a table's caches to its inode, and reports their total size so that the client can release
 * memory.
 */
#include "fs/client/fileclient/cc/tables/dbclient/table.h"

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"

namespace vexa::fs {

Table& Table::Of(Inode& inode) {
  InodeExtension* table = inode.extension(Inode::kTable);
  if (!table) {
    table = inode.SetExtension(Inode::kTable, std::unique_ptr<Table>(new Table(&inode)));
  }
  return static_cast<Table&>(*table);
}

Table::Table(Inode* inode)
    : InodeExtension(inode),
      tablets_(inode),
      schema_(inode),
      tabletMap_(std::make_unique<TabletMap>(inode)),
      indexes_(std::make_unique<IndexInfoCache>(inode)),
      flushErrors_(inode) {}

Table::~Table() = default;

void Table::CachesChanged() {
  bool hasGrown;
  {
    // Summing and storing under one lock keeps a slow thread from overwriting a newer total with
    // an older one.
    MutexLock lock(sizeMtx_);
    const uint32_t bytes = tabletMap_->cachedBytes() + indexes_->cachedBytes();
    hasGrown = bytes > cachedBytes();
    SetCachedBytes(bytes);
  }
  // Runs after unlocking, and only on growth: DropCaches itself comes back to CachesChanged, which
  // takes `sizeMtx_`.
  if (hasGrown) client().itab().CheckAndReleaseCacheMemory();
}

void Table::DropCaches() {
  tabletMap_->ClearTabletMap();
  indexes_->ClearCachedIndexInfo();
}

void Table::ResetTable() {
  // DropCaches leaves these two alone, since they aren't part of the counted bytes.
  tablets_.ClearTabletCache();
  schema_.Forget();
  DropCaches();
}

}  // namespace vexa::fs
