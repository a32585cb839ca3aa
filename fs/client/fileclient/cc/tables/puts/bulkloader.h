// Loads many rows into a table without going through its puts: they are written to files, which the
// table's servers take over. Far fewer requests, but the rows have to come in the order of their
// keys, and are there for good only when the load has ended.
//
//   BulkLoader loader;
//   int err = loader.Init(table, uuid);
//   if (!err) {
//     for (...) loader.AppendRow(row);
//     err = loader.FinishBulkLoad();
//   }
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/puts/bulkloadspill.h"
#include "fs/common/mutex.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// How a load divides its rows, and how many may wait.
struct BulkLoadSizes {
  uint64_t flushSize;      // bytes from which a spill takes no more rows
  size_t numSpillsToLoad;  // that are handed over at once
  size_t maxFlushPending;  // closed ones that wait for a worker
  uint32_t numWorkers;
};
// `queueSizeMB`: what may wait, roughly; 0 or less: as usual.
BulkLoadSizes BulkLoadSizesFor(int queueSizeMB, bool isIncremental);

// One thread brings the rows. Workers write and import them, all for the user of that thread at
// Init. The first error ends the load: later rows are dropped, and FinishBulkLoad returns it. What
// servers have taken over by then stays in the table.
class BulkLoader {
 public:
  BulkLoader() = default;
  ~BulkLoader();  // ends a load that wasn't finished
  BulkLoader(const BulkLoader&) = delete;
  BulkLoader& operator=(const BulkLoader&) = delete;

  // Once. `uuid` is that of the table for which the puts were made, and may be empty. Waits for
  // servers. EINVAL for a table that can't be loaded.
  int Init(Inode* table, const StringRef& uuid);
  // Copies the row. Waits while too many others do. EINVAL unless its key is greater than that of
  // the row before; 0 once the load has failed.
  int AppendRow(const BulkLoadRow& row);
  // Until all rows have arrived.
  int FinishBulkLoad();

 private:
  int ReadSchema();
  int StartWorkers();
  void StopWorkers();
  int Append(const BulkLoadRow& row);
  void AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> spill);

  void WorkerThread();
  // False when the worker is no longer needed.
  bool AwaitWork();
  int WriteSpills();
  int ImportWritten();
  // Others come with the next request, unless there is none on its way.
  bool MayImport() const VEXA_REQUIRES(mtx_);
  // For a worker. False when the load has failed meanwhile.
  bool Pause(int64_t ms);

  void UpdateSavedError(int err);
  void PrintPerfStats() VEXA_REQUIRES(mtx_);

  BulkLoad load_;
  BulkLoadSizes sizes_ = {};

  // Of the thread that brings the rows.
  std::unique_ptr<BulkLoadSpill> currentSpill_;
  bool gotFirstSpill_ = false;
  std::optional<std::string> prevRowKey_;

  std::atomic<int> savedErr_{0};  // set under the lock

  Mutex mtx_;
  CondVar work_;                                      // for workers
  CondVar room_;                                      // in flushPendingList_
  CondVar failed_;                                    // or a worker has ended
  SpillList flushPendingList_ VEXA_GUARDED_BY(mtx_);  // to be written
  SpillList loadPendingList_ VEXA_GUARDED_BY(mtx_);   // to be imported
  bool isEndCalled_ VEXA_GUARDED_BY(mtx_) = false;
  uint32_t numActiveRpcs_ VEXA_GUARDED_BY(mtx_) = 0;  // workers that import
  uint32_t numWorkers_ VEXA_GUARDED_BY(mtx_) = 0;
  int64_t lastPrintMs_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
