// What all requests of the C table API for rows have in common.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/common/calltrace.h"

namespace vexa::fs {
class VexaCResult;
class VexaCRowConstraint;
}  // namespace vexa::fs

namespace vexa::db {

// Looks up the ids of the families by their names. May wait for servers.
int populate_family_ids(fs::Inode* table, fs::VexaCRowConstraint* columns);

// For the program; 0 or an error, when the table doesn't know a family of the row any more.
int MakeResult(const TableRef& table, const fs::StringRef& tableName, const fs::StringRef& nsName,
               std::unique_ptr<fs::VexaCResult> row, hb_result_t* result);

// Some may be null. The list is empty then.
void DestroyResults(std::vector<hb_result_t>* results);

// Belongs to the program, but for the time between a send and its callback. What differs is done by
// doWork, on the pool's threads.
class VexaDBOpHandle : public fs::ClientAsyncHandle {
 public:
  virtual ~VexaDBOpHandle() = default;

 protected:
  // False while a request is under way. `call`: the program's, for traces.
  bool Take(const char* call, const fs::StringRef& table) {
    if (isSent_.exchange(true)) return false;
    hasRetried_ = false;
    trace_.Enter(fs::TraceModule::LibHdfsApi, table.view(), call);
    return true;
  }
  // Before the callback, which gets this result.
  void GiveBack(int err) {
    trace_.Leave(err);
    vdbInode_.reset();
    isSent_ = false;
  }

  // Opens the table; as the connection's user, like all that follows. 0 or an error.
  int OpenTable(const VexaDBClientHandle& client, const fs::StringRef& name);
  // Once for each request: true when the table proved to be stale and has been opened anew. After
  // that, and unless `mayRepeat`, it is only forgotten, for the next request.
  bool Reopen(const VexaDBClientHandle& client, int* err, bool mayRepeat = true);
  // The same for reads, also for those that succeeded: what they named may have been a column
  // family that others have replaced, and then they have found nothing.
  bool MustReadAgain(const VexaDBClientHandle& client, int* err);
  // The columns by which this request names families, with the ids of the open table.
  virtual int PrepareColumns() = 0;

  TableRef vdbInode_;         // while a request is under way
  fs::AsyncCallTrace trace_;  // ... and somebody follows it

 private:
  int OpenPath(const VexaDBClientHandle& client, const std::string& path);

  std::atomic<bool> isSent_{false};
  bool hasRetried_ = false;
  uint64_t schemaVersion_ = 0;  // by which the columns got their ids
};

}  // namespace vexa::db
