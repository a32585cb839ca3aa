/*
 * Keeps one current table for each path, and lets one caller open it while others wait.
 * getVexaTableInode() puts a placeholder without an inode into tables_, opens the table without
 * the lock, then puts the result in its place and wakes the waiters. Before that, JoinLines()
 * decides whether the new table shares the lines of an older one or is held up behind it. Expired
 * tables stay in expired_ as weak references, so that JoinLines(), flushInodes() and shutdown()
 * still find those in use. mtx_ guards both collections, and is released while tables are opened
 * or flushed.
 */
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

// Gives a table that was just opened its lines. `others`: all that are in use.
static void JoinLines(const TableRef& opened, const std::vector<TableRef>& others) {
  TableRef same;                // has lines that the table could share
  std::vector<TableRef> older;  // may still have rows that come before those of `opened`
  for (const TableRef& table : others) {
    const bool isSame = table->inode.get() == opened->inode.get();
    if (isSame && !table->lines->AreLeft()) {
      same = table;
    } else if (isSame || table->path == opened->path || table->place == opened->place) {
      older.push_back(table);
    }
  }
  if (same && std::all_of(older.begin(), older.end(), [&](const TableRef& table) {
        return same->lines->MayFollow(*table->lines);
      })) {
    opened->lines = same->lines;
    return;
  }
  opened->lines = std::make_shared<TableLines>(opened->client.get());
  // The lines of `same` can't be shared here because they don't follow all the older ones, so its
  // rows have to go first too. Begin() must come after the last HoldUp(), or the new lines could
  // start before every older table is counted.
  if (same) older.push_back(same);
  for (const TableRef& table : older) table->lines->HoldUp(opened, table);
  opened->lines->Begin();
}

static int64_t LifetimeMs() { return int64_t{clientInitParams->tableOpenThresholdSec} * 1000; }

int VexaDBTableCache::getVexaTableInode(const std::string& path, TableRef* table) {
  const int64_t beganMs = clk::MonoMs();
  std::vector<TableRef> inUse;  // released without the lock
  MutexLock lock(mtx_);
  for (;;) {
    const auto it = tables_.find(path);
    if (it == tables_.end()) break;
    if (it->second->inode) {
      // A table that was opened while this call waited has a later openedMs. The difference is
      // then negative, so the table isn't taken for an old one.
      if (it->second->lines->AreLeft() || beganMs - it->second->openedMs > LifetimeMs()) {
        Expire(it);
        break;
      }
      it->second->usedMs = beganMs;
      *table = it->second;
      return 0;
    }
    // The deadline counts from the start of the call, so wake-ups don't extend it. A lifetime of
    // 3600 s gives a wait of 30,000 ms, and one of 10 s gives 10,000 ms.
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
  opened->inode = OpenTable(*client_, path, nullptr, &err, &opened->place);
  opened->openedMs = opened->usedMs = clk::MonoMs();
  // A null inode marks a placeholder in the map, and others would wait for it, so success without
  // an inode has to become an error.
  if (!err && !opened->inode) err = EIO;

  lock.Lock();
  const auto it = tables_.find(path);
  // While the lock was released, the entry may have been expired and even replaced by another
  // caller's. The opened table then goes to this caller only, and expired_ lets flushes find it.
  const bool isOurs = it != tables_.end() && it->second == placeholder;
  if (err) {
    if (isOurs) tables_.erase(it);
    TRACE(LibHdfsApi, ERROR, "Could not open table %s. err = %s(%d)", path.c_str(), STRERROR(err),
          err);
  } else {
    // Must come before AllInUse(), whose references raise the use counts and would make every
    // table look used.
    DropUnused();
    inUse = AllInUse();
    JoinLines(opened, inUse);
    if (isOurs) {
      it->second = opened;
    } else {
      expired_.push_back(opened);
    }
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
      // A count of 1 is the map's own reference. With a limit of 2, a placeholder and two unused
      // tables last used at 10 and 20, the one of 10 goes.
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

void VexaDBTableCache::Leave(const TableRef& table, const TableLines::StaleRow* stale) {
  // A stale row needs this lock to go on, so the connection lasts until it is released.
  MutexLock lock(mtx_);
  table->lines->Leave(table, stale);
  const auto it = tables_.find(table->path);
  if (it == tables_.end() || !it->second->inode || it->second->lines == table->lines) return;
  // The name was looked up again before this row came.
  if (!it->second->lines->MayFollow(*table->lines)) it->second->lines->Leave(it->second);
}

std::vector<TableRef> VexaDBTableCache::AllInUse() {
  std::vector<TableRef> all;
  for (const auto& [path, table] : tables_) {
    if (table->inode) all.push_back(table);
  }
  for (const auto& expired : expired_) {
    if (TableRef table = expired.lock()) all.push_back(std::move(table));
  }
  return all;
}

void VexaDBTableCache::flushInodes() {
  MutexLock lock(mtx_);
  const std::vector<TableRef> tables = AllInUse();
  lock.Unlock();
  for (const TableRef& table : tables) {
    if (TablePuts* const puts = Table::Of(*table->inode).putsIfAny()) puts->StartFlush();
  }
}

void VexaDBTableCache::shutdown() {
  MutexLock lock(mtx_);
  const std::vector<TableRef> tables = AllInUse();
  lock.Unlock();
  for (const TableRef& table : tables) {
    TablePuts* const puts = Table::Of(*table->inode).putsIfAny();
    const int err = puts ? puts->FlushPutBuffers() : 0;
    if (err) {
      TRACE(LibHdfsApi, ERROR, "Error while closing inode for table %s: %s(%d)",
            table->path.c_str(), STRERROR(err), err);
    }
  }
  // Placeholders are removed too. A caller that is still opening such a table finds its entry gone
  // and doesn't put the table into the map.
  lock.Lock();
  while (!tables_.empty()) Expire(tables_.begin());
}

}  // namespace vexa::db
