// What all requests for rows have in common in the C table API.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/common/calltrace.h"

namespace vexa::fs {
class VexaCResult;
class VexaCRowConstraint;
}  // namespace vexa::fs

namespace vexa::db {

// Looks up the ids of the families by their names. May wait for servers.
int populate_family_ids(fs::Inode* table, fs::VexaCRowConstraint* columns);

// Makes a result for the program. 0, or an error when the table has lost one of the row's families.
// The code is in result.cc.
int MakeResult(const TableRef& table, const fs::StringRef& tableName, const fs::StringRef& nsName,
               std::unique_ptr<fs::VexaCResult> row, hb_result_t* result);

// Destroys the results, some of which may be null, and empties the list.
void DestroyResults(std::vector<hb_result_t>* results);

// Belongs to the program, except from a send to its callback. Each kind of request has its own
// doWork, which runs on the pool's threads.
class VexaDBOpHandle : public fs::ClientAsyncHandle {
 public:
  virtual ~VexaDBOpHandle() = default;

 protected:
  // False while a request is under way. `call`: name of the program's call, for traces.
  bool Take(const char* call, const fs::StringRef& table) {
    if (isSent_.exchange(true)) return false;
    hasRetried_ = false;
    trace_.Enter(fs::TraceModule::LibHdfsApi, table.view(), call);
    return true;
  }
  // To be called before the callback, which gets the same error.
  void GiveBack(int err) {
    trace_.Leave(err);
    EndLookUp();
    vdbInode_.reset();
    isSent_ = false;
  }

  // Opens the table. Like everything after it, this acts for the connection's user. 0 or an error.
  int OpenTable(const VexaDBClientHandle& client, const fs::StringRef& name);
  // Opens a stale table again, once for each request, and returns true. Otherwise, or without
  // `mayRepeat`, it only forgets the table, so that the next request opens it again.
  bool Reopen(const VexaDBClientHandle& client, int* err, bool mayRepeat = true);
  // The same for reads, even for those that succeeded: if a column family was replaced by another
  // one of its name, they have found nothing.
  bool ReopenForRead(const VexaDBClientHandle& client, int* err);
  // The container that has the row, as far as its tablet is known; 0: it isn't. `last` is the last
  // row's tablet, which may have this row, too.
  uint32_t ContainerOf(const fs::StringRef& key, fs::TabletRef* last) const;
  // Queues the request for the pool, after those for the same container. False: too many wait.
  bool EnqueueForRow(const VexaDBClientHandle& client, const fs::StringRef& key,
                     bool failIfQueueFull);
  // For doWork, which has to call it first after EnqueueForRow. True: the request has to wait
  // again. It had waited for the table's container, to look up the row's tablet, and now waits for
  // the tablet's; or it goes behind others that do so.
  bool MoveToTablet(const VexaDBClientHandle& client, const fs::StringRef& key);
  // Whether the request has waited for as long as one of a soft mount may take. Then it is only
  // sent if its server answers.
  bool IsLate(const VexaDBClientHandle& client) const;
  // Gives the request's columns the family ids of the open table.
  virtual int PrepareColumns() = 0;

  TableRef vdbInode_;         // only while a request is under way
  fs::AsyncCallTrace trace_;  // only while the request is traced
  int64_t sentMs_ = 0;        // by the program
  bool hasGivenUp_ = false;   // no server tells where its row is; then it fails with EAGAIN

 private:
  int OpenPath(const VexaDBClientHandle& client, const std::string& path);
  void EndLookUp() {
    if (lookUps_) --*std::exchange(lookUps_, nullptr);
  }

  std::atomic<bool> isSent_{false};
  bool hasRetried_ = false;
  bool mustFindTablet_ = false;
  std::atomic<int>* lookUps_ = nullptr;  // counts it until it begins in its tablet's lane, or ends
  uint64_t schemaVersion_ = 0;           // for which the columns got their ids
};

}  // namespace vexa::db
