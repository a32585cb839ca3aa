#include "fs/client/fileclient/cc/libhbase/tablecache.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

constexpr int64_t kMostOpenWaitMs = 30'000;

static int64_t LifetimeMs() { return int64_t{clientInitParams->tableOpenThresholdSec} * 1000; }

int VexaDBTableCache::getVexaTableInode(const std::string& path, TableRef* table) {
  const int64_t beganMs = clk::MonoMs();
  MutexLock lock(mtx_);
  for (;;) {
    const auto it = tables_.find(path);
    if (it == tables_.end()) break;
    if (it->second->inode) {
      if (beganMs - it->second->openedMs > LifetimeMs()) {
        Expire(it);
        break;
      }
      it->second->usedMs = beganMs;
      *table = it->second;
      return 0;
    }
    if (!opened_.WaitUntil(mtx_, beganMs + std::min(LifetimeMs(), kMostOpenWaitMs))) {
      TRACE(LibHdfsApi, ERROR, "timed out waiting for OpenTable RPC for table %s", path.c_str());
      return ETIMEDOUT;
    }
  }
  // Keeps other callers waiting until the table is open. An administrator may expire it in the
  // meantime.
  const TableRef placeholder = std::make_shared<VexaDBTableInode>();
  tables_.emplace(path, placeholder);
  lock.Unlock();

  int err = 0;
  auto opened = std::make_shared<VexaDBTableInode>();
  opened->client = client_;
  opened->path = path;
  opened->inode = OpenTable(*client_, path, nullptr, &err);
  opened->openedMs = opened->usedMs = clk::MonoMs();
  if (!err && !opened->inode) err = EIO;

  lock.Lock();
  const auto it = tables_.find(path);
  const bool isOurs = it != tables_.end() && it->second == placeholder;
  if (err) {
    if (isOurs) tables_.erase(it);
    TRACE(LibHdfsApi, ERROR, "Could not open table %s. err = %s(%d)", path.c_str(), STRERROR(err),
          err);
  } else {
    for (const auto& expired : expired_) {
      const TableRef former = expired.lock();
      if (former && former->inode.get() == opened->inode.get()) opened->lines = former->lines;
    }
    if (isOurs) {
      it->second = opened;
    } else {
      expired_.push_back(opened);
    }
    DropUnused();
    *table = std::move(opened);
  }
  opened_.NotifyAll();
  return err;
}

void VexaDBTableCache::Expire(Tables::iterator it) {
  std::erase_if(expired_, [](const auto& table) { return table.expired(); });
  if (it->second->inode) expired_.push_back(it->second);
  tables_.erase(it);
  opened_.NotifyAll();
}

// Rows in their buffers still get sent, as they keep the inode alive.
void VexaDBTableCache::DropUnused() {
  const int most = clientInitParams->maxThreadPoolQueueSize;
  while (most > 0 && tables_.size() > static_cast<size_t>(most)) {
    auto oldest = tables_.end();
    for (auto it = tables_.begin(); it != tables_.end(); ++it) {
      if (!it->second->inode || it->second.use_count() > 1) continue;
      if (oldest == tables_.end() || it->second->usedMs < oldest->second->usedMs) oldest = it;
    }
    if (oldest == tables_.end()) return;
    tables_.erase(oldest);
  }
}

void VexaDBTableCache::expireTable(const std::string& path) {
  MutexLock lock(mtx_);
  const auto it = tables_.find(path);
  if (it != tables_.end()) Expire(it);
}

void VexaDBTableCache::expireInode(const TableRef& table) {
  MutexLock lock(mtx_);
  const auto it = tables_.find(table->path);
  if (it != tables_.end() && it->second == table) Expire(it);
}

std::vector<TableRef> VexaDBTableCache::AllInUse() {
  std::vector<TableRef> all;
  MutexLock lock(mtx_);
  for (const auto& [path, table] : tables_) {
    if (table->inode) all.push_back(table);
  }
  for (const auto& expired : expired_) {
    if (TableRef table = expired.lock()) all.push_back(std::move(table));
  }
  return all;
}

void VexaDBTableCache::flushInodes() {
  for (const TableRef& table : AllInUse()) {
    if (TablePuts* const puts = Table::Of(*table->inode).putsIfAny()) puts->StartFlush();
  }
}

void VexaDBTableCache::shutdown() {
  for (const TableRef& table : AllInUse()) {
    TablePuts* const puts = Table::Of(*table->inode).putsIfAny();
    const int err = puts ? puts->FlushPutBuffers() : 0;
    if (err) {
      TRACE(LibHdfsApi, ERROR, "Error while closing inode for table %s: %s(%d)",
            table->path.c_str(), STRERROR(err), err);
    }
  }
  MutexLock lock(mtx_);
  while (!tables_.empty()) Expire(tables_.begin());
}

}  // namespace vexa::db
