// The tables that a connection of the C table API has open.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/common/mutex.h"

namespace vexa::db {

// Shared by requests and results: each of them can use the table, whatever happens to the
// connection.
struct VexaDBTableInode {
  std::shared_ptr<fs::VexClient> client;  // must be released last
  std::string path;
  fs::InodeRef inode;  // null until it is open
  int64_t openedMs = 0;
  int64_t usedMs = 0;
  // Puts and deletes on their way to the buffers. Those of one row use the same line, which keeps
  // their order. When the table is opened again, it keeps these lines.
  std::array<std::shared_ptr<fs::WorkLine>, 8> lines;

  VexaDBTableInode() {
    for (auto& line : lines) line = std::make_shared<fs::WorkLine>();
  }
  fs::WorkLine& LineOf(std::string_view key) const {
    return *lines[std::hash<std::string_view>()(key) % lines.size()];
  }
};
using TableRef = std::shared_ptr<VexaDBTableInode>;

// A table stays open for an hour, even if it is in use, and is then opened again. It is closed
// earlier when there are too many. Any thread may call it.
class VexaDBTableCache {
 public:
  explicit VexaDBTableCache(std::shared_ptr<fs::VexClient> client) : client_(std::move(client)) {}

  // Waits for servers, and acts for the thread's user. Callers that need the same table wait for
  // this one: ETIMEDOUT when that takes long.
  int getVexaTableInode(const std::string& path, TableRef* table);
  // Its next user opens the table again.
  void expireTable(const std::string& path);
  void expireInode(const TableRef& table);

  // Sends the buffered rows of all tables that are in use. Doesn't wait.
  void flushInodes();
  // Sends them and waits. Afterwards the cache is empty.
  void shutdown();

 private:
  using Tables = std::map<std::string, TableRef, std::less<>>;

  void Expire(Tables::iterator it) VEXA_REQUIRES(mtx_);
  void DropUnused() VEXA_REQUIRES(mtx_);
  std::vector<TableRef> AllInUse() VEXA_EXCLUDES(mtx_);

  const std::shared_ptr<fs::VexClient> client_;
  fs::Mutex mtx_;
  fs::CondVar opened_;  // signalled when a table is open, or an attempt has ended
  Tables tables_ VEXA_GUARDED_BY(mtx_);
  // Replaced tables. Requests may still use them, and have rows in their buffers.
  std::vector<std::weak_ptr<VexaDBTableInode>> expired_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::db
