// The tables that a connection of the C table API has open.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/libhbase/tablelines.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/common/mutex.h"

namespace vexa::db {

// Shared by requests and results: each of them can use the table, whatever happens to the
// connection.
struct VexaDBTableInode {
  std::shared_ptr<fs::VexClient> client;  // must be released last
  std::string path;
  fs::NamePlace place;  // where the path led
  fs::InodeRef inode;   // null until it is open
  int64_t openedMs = 0;
  int64_t usedMs = 0;
  std::shared_ptr<TableLines> lines;
};

// A table stays open for an hour, even if it is in use, and is then opened again. It is closed
// earlier when there are too many. Any thread may call it.
class VexaDBTableCache {
 public:
  explicit VexaDBTableCache(std::shared_ptr<fs::VexClient> client) : client_(std::move(client)) {}

  // Opens the table, unless it is open. Waits for servers, and acts for the thread's user. Callers
  // that need the same table wait for this one: ETIMEDOUT when that takes long.
  int getVexaTableInode(const std::string& path, TableRef* table);
  // Its next user opens the table again.
  void expireTable(const std::string& path);
  void expireInode(const TableRef& table);

  // Rows of the table may have to follow its name to another one. What is put by this name from now
  // on waits for them. `stale`: see TableLines.
  void Leave(const TableRef& table, const TableLines::StaleRow* stale = nullptr);

  // Sends the buffered rows of all tables that are in use. Doesn't wait.
  void flushInodes();
  // Sends them and waits. Afterwards the cache is empty.
  void shutdown();

 private:
  using Tables = std::map<std::string, TableRef, std::less<>>;

  void Expire(Tables::iterator it) VEXA_REQUIRES(mtx_);
  void DropUnused() VEXA_REQUIRES(mtx_);
  std::vector<TableRef> AllInUse() VEXA_REQUIRES(mtx_);

  const std::shared_ptr<fs::VexClient> client_;
  fs::Mutex mtx_;
  fs::CondVar opened_;  // signalled when a table is open, or an attempt has ended
  Tables tables_ VEXA_GUARDED_BY(mtx_);
  // Replaced tables. Requests may still use them, and have rows in their buffers.
  std::vector<std::weak_ptr<VexaDBTableInode>> expired_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::db
