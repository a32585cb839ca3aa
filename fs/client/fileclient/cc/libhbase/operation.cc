/*
 * Opens tables for row requests and steers each request to the pool's lane for the container that
 * has its row. A request opens its table first, which also gives its columns their family ids, and
 * is then queued by EnqueueForRow. On the pool's thread, MoveToTablet comes before the real work
 * and may send the request to another lane. Afterwards Reopen or ReopenForRead decides whether
 * another attempt makes sense; both use up the same hasRetried_, so that a request opens its table
 * again at most once.
 */
#include "fs/client/fileclient/cc/libhbase/operation.h"

#include <array>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/async/turns.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/table_mapping.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// How many requests for the row have yet to look up its tablet. Few other rows share the number.
std::atomic<int>* NumLookUps(const StringRef& key) {
  // 65536 counters for the whole process, picked by the key alone, whatever the table. Two rows
  // that share a counter can only make MoveToTablet wait more often than needed, never less.
  static std::array<std::atomic<int>, 1 << 16> all;
  return &all[std::hash<std::string_view>()(key.view()) % all.size()];
}

}  // namespace

// Stops at the first family that fails: those before it have their new ids by then, but the
// columns aren't sorted.
int populate_family_ids(Inode* table, VexaCRowConstraint* columns) {
  SchemaCache& schemas = Table::Of(*table).schema();
  for (VexaCColumnFamily& column : columns->columnFamilies) {
    SchemaRef schema;
    const TableSchema::Family* family = nullptr;
    if (const int err = schemas.GetFamily(column.family.view(), &schema, &family)) {
      TRACE(LibHdfsApi, ERROR, "Could not get column family id for %.*s, err = %s(%d), table %s",
            static_cast<int>(column.family.size()), column.family.data(), STRERROR(err), err,
            table->name()->c_str());
      return err;
    }
    column.id = static_cast<int32_t>(family->id);
  }
  columns->Sort();
  return 0;
}

int VexaDBOpHandle::OpenPath(const VexaDBClientHandle& client, const std::string& path) {
  const AsUserOf user(*client.vdbConn);
  if (user.err()) return user.err();
  TableRef table;
  if (const int err = client.vdbConn->tables.getVexaTableInode(path, &table)) return err;
  vdbInode_ = std::move(table);
  // Read before the ids are looked up. If the schema changes in between, ReopenForRead sees
  // another version and doesn't rely on ids that may be old.
  schemaVersion_ = Table::Of(*vdbInode_->inode).schema().version();
  return PrepareColumns();
}

int VexaDBOpHandle::OpenTable(const VexaDBClientHandle& client, const StringRef& name) {
  const std::optional<std::string> path = name.empty() ? std::nullopt : getTablePath(name.view());
  if (!path) {
    TRACE(LibHdfsApi, ERROR, "Table %.*s could not be interpretted as Vexa Table",
          static_cast<int>(name.size()), name.data());
    return EINVAL;
  }
  int err = OpenPath(client, *path);
  if (vdbInode_) Reopen(client, &err);  // if a family is missing, the table is stale
  return err;
}

bool VexaDBOpHandle::Reopen(const VexaDBClientHandle& client, int* err, bool mayRepeat) {
  if (std::abs(*err) != ESTALE) return false;
  // A reference of its own, as OpenPath replaces vdbInode_ while it is still using the path of the
  // old table.
  const TableRef stale = vdbInode_;
  client.vdbConn->tables.expireInode(stale);
  // Without mayRepeat, hasRetried_ isn't touched, so the request keeps its one attempt.
  if (!mayRepeat || std::exchange(hasRetried_, true)) return false;
  *err = OpenPath(client, stale->path);
  return *err == 0;
}

bool VexaDBOpHandle::ReopenForRead(const VexaDBClientHandle& client, int* err) {
  if (Reopen(client, err)) return true;
  // For example, the ids were looked up at version 7 and the cache has version 8 by now: the table
  // is opened again even if the read returned 0.
  const bool isCurrent = Table::Of(*vdbInode_->inode).schema().version() == schemaVersion_;
  if (isCurrent || std::exchange(hasRetried_, true)) return false;
  *err = OpenPath(client, vdbInode_->path);
  return *err == 0;
}

uint32_t VexaDBOpHandle::ContainerOf(const StringRef& key, TabletRef* last) const {
  if (!*last || !(*last)->Holds(key)) *last = Table::Of(*vdbInode_->inode).tablets().Find(key);
  return *last ? (*last)->fid_.cid : 0;
}

bool VexaDBOpHandle::EnqueueForRow(const VexaDBClientHandle& client, const StringRef& key,
                                   bool failIfQueueFull) {
  TabletRef tablet;
  uint32_t cid = ContainerOf(key, &tablet);
  mustFindTablet_ = cid == 0;
  hasGivenUp_ = false;
  if (mustFindTablet_) {
    cid = Turns::Urgent(vdbInode_->inode->primaryFid().cid);
    // Counted once, even if the request is queued again after a retry. If the pool refuses it, the
    // count stays until GiveBack.
    if (!lookUps_) ++*(lookUps_ = NumLookUps(key));
  }
  return VexaThreadPool::EnqueueHandle(this, failIfQueueFull,
                                       {client.vdbConn->vexClient.get(), cid});
}

bool VexaDBOpHandle::MoveToTablet(const VexaDBClientHandle& client, const StringRef& key) {
  VexClient* const vexClient = client.vdbConn->vexClient.get();
  const uint32_t tableCid = vdbInode_->inode->primaryFid().cid;
  // The flag is cleared on each pass. A request with an unknown tablet looks it up on the first
  // pass and moves; on the second it gets here, ends its count and runs. One that had to go behind
  // others takes three passes: it joins them, moves to its tablet's lane, then runs. Without the
  // test of lookUps_ it would wait for its own count.
  if (!std::exchange(mustFindTablet_, false)) {
    // With a single thread, requests keep their order: this one goes behind those of its row that
    // wait for a look-up, although it knows the tablet.
    if (clientInitParams->numThreadPoolThreads <= 1 && !lookUps_ && *NumLookUps(key) > 0 &&
        !vexClient->HasSilentMaster(tableCid)) {
      mustFindTablet_ = true;
      ++*(lookUps_ = NumLookUps(key));
      VexaThreadPool::MoveHandle(this, {vexClient, Turns::Urgent(tableCid)});
      return true;
    }
    EndLookUp();
    return false;
  }
  TabletRef tablet;
  {
    const AsUserOf user(*client.vdbConn);
    int err = user.err();
    if (!err && !ContainerOf(key, &tablet)) {
      CidCache& places = vexClient->cidCache();
      const auto lookUp = [&] {
        return Table::Of(*vdbInode_->inode).tablets().GetTabletEntry(key, &tablet);
      };
      const bool isTooLate = IsLate(client) && places.HoldsUpLookUps(tableCid);
      err = isTooLate ? EAGAIN : places.WatchLookUp(tableCid, lookUp);
    }
    // After other errors, the request itself fails in the same way.
    hasGivenUp_ = err == EAGAIN && !vexClient->mountMode().IsHard();
    if (err) return false;
  }
  VexaThreadPool::MoveHandle(this, {vexClient, tablet->fid_.cid});
  return true;
}

bool VexaDBOpHandle::IsLate(const VexaDBClientHandle& client) const {
  return !client.vdbConn->vexClient->mountMode().IsHard() && clk::MonoMs() - sentMs_ >= SoftRowMs();
}

// The list is emptied before anything is destroyed. Null entries are skipped because
// vdb_result_destroy treats them as an error.
void DestroyResults(std::vector<hb_result_t>* results) {
  for (const hb_result_t result : std::exchange(*results, {})) {
    if (result) vdb_result_destroy(result);
  }
}

}  // namespace vexa::db
