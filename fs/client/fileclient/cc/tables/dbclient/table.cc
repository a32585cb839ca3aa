#include "fs/client/fileclient/cc/tables/dbclient/table.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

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
      indexes_(std::make_unique<IndexInfoCache>(inode)) {}

Table::~Table() = default;

// ---- Flush errors

bool Table::IsRefusal(int err) {
  return err == EACCES || err == EPERM || err == EINVAL || err == E2BIG;
}

void Table::SetFlushError(uint32_t uid, int err, bool isLoss) {
  const bool isRefused = !isLoss && IsRefusal(err);
  MutexLock lock(flushErrorMtx_);
  hasFlushErrors_ = true;
  FlushError& error = flushErrors_[uid];
  error.number = ++numFlushErrors_;
  error.isTaken = false;
  error.isNew = true;
  if (isRefused && error.isNewToOthers) return;  // they have yet to learn of the former one
  error.err = err;
  error.isNewToOthers = !isRefused;
}

bool Table::MayHaveFlushError(uint32_t* uid) {
  return hasFlushErrors() && (*uid != Identity::kNoId || client().GetCallerUid(uid) == 0);
}

int Table::TakeFlushError(uint32_t uid) {
  uint32_t all = std::numeric_limits<uint32_t>::max();
  return MayHaveFlushError(&uid) ? TakeFlushError(uid, &all) : 0;
}

int Table::TakeFlushError(uint32_t uid, uint32_t* told) {
  MutexLock lock(flushErrorMtx_);
  const auto found = flushErrors_.find(uid);
  if (found == flushErrors_.end()) return 0;
  FlushError& error = found->second;
  const bool isToTell = !error.isTaken || error.number > *told;
  *told = error.number;
  error.isTaken = true;
  error.isNew = error.isNewToOthers = false;
  hasFlushErrors_ = std::any_of(flushErrors_.begin(), flushErrors_.end(),
                                [](const auto& e) { return !e.second.isTaken; });
  return isToTell ? error.err : 0;
}

int Table::flushError(uint32_t uid) {
  if (!MayHaveFlushError(&uid)) return 0;
  MutexLock lock(flushErrorMtx_);
  const auto error = flushErrors_.find(uid);
  return error == flushErrors_.end() || error->second.isTaken ? 0 : error->second.err;
}

bool Table::HasNewFlushError() {
  uint32_t uid = Identity::kNoId;
  if (!MayHaveFlushError(&uid)) return false;
  MutexLock lock(flushErrorMtx_);
  const auto error = flushErrors_.find(uid);
  return error != flushErrors_.end() && std::exchange(error->second.isNew, false);
}

int Table::TakeAnyFlushError() {
  if (!hasFlushErrors()) return 0;
  int err = 0;
  MutexLock lock(flushErrorMtx_);
  for (auto& [uid, error] : flushErrors_) {
    if (std::exchange(error.isNewToOthers, false)) err = error.err;
  }
  return err;
}

// ---- Caches

void Table::CachesChanged() {
  bool hasGrown;
  {
    MutexLock lock(sizeMtx_);
    const uint32_t bytes = tabletMap_->cachedBytes() + indexes_->cachedBytes();
    hasGrown = bytes > cachedBytes();
    SetCachedBytes(bytes);
  }
  if (hasGrown) client().itab().CheckAndReleaseCacheMemory();
}

void Table::DropCaches() {
  tabletMap_->ClearTabletMap();
  indexes_->ClearCachedIndexInfo();
}

void Table::ResetTable() {
  tablets_.ClearTabletCache();
  schema_.Forget();
  DropCaches();
}

}  // namespace vexa::fs
