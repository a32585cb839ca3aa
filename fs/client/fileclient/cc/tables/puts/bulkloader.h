// Loads many rows into a table without its put buffers: they are written to files, which the
// table's servers take over. This takes far fewer requests, but the rows must come in the order of
// their keys, and are only stored for certain when the load has ended.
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
  uint64_t flushSize;      // a spill of this size takes no more rows
  size_t numSpillsToLoad;  // how many are handed over at once
  size_t maxFlushPending;  // how many closed spills may wait for a worker
  uint32_t numWorkers;
};
// `queueSizeMB`: roughly how much may wait; 0 or less: the default.
BulkLoadSizes BulkLoadSizesFor(int queueSizeMB, bool isIncremental);

// One thread appends the rows. Workers write and import them, for the user of the thread that
// called Init. The first error ends the load: later rows are dropped, and FinishBulkLoad returns
// the error. Rows that servers have taken over before that stay in the table.
class BulkLoader {
 public:
  BulkLoader() = default;
  ~BulkLoader();  // ends a load that wasn't finished
  BulkLoader(const BulkLoader&) = delete;
  BulkLoader& operator=(const BulkLoader&) = delete;

  // Call it once. `uuid` is that of the table for which the puts were made; may be empty. Waits for
  // servers. EINVAL for a table that can't be loaded.
  int Init(Inode* table, const StringRef& uuid);
  // Copies the row. Waits while too many rows are waiting. EINVAL unless its key is greater than
  // the one before; 0 after the load has failed.
  int AppendRow(const BulkLoadRow& row);
  // Waits until all rows are in the table.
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
  // Spills are imported together. But when no import is running, a single one is enough.
  bool MayImport() const VEXA_REQUIRES(mtx_);
  // Lets a worker sleep. False if the load has failed meanwhile.
  bool Pause(int64_t ms);

  void UpdateSavedError(int err);
  void PrintPerfStats() VEXA_REQUIRES(mtx_);

  BulkLoad load_;
  BulkLoadSizes sizes_ = {};

  // Only for the thread that appends the rows.
  std::unique_ptr<BulkLoadSpill> currentSpill_;
  bool gotFirstSpill_ = false;
  std::optional<std::string> prevRowKey_;

  std::atomic<int> savedErr_{0};  // set with mtx_ held

  Mutex mtx_;
  CondVar work_;                                      // signals work for workers
  CondVar room_;                                      // signals room in flushPendingList_
  CondVar failed_;                                    // signals a failure or the end of a worker
  SpillList flushPendingList_ VEXA_GUARDED_BY(mtx_);  // to be written
  SpillList loadPendingList_ VEXA_GUARDED_BY(mtx_);   // to be imported
  bool isEndCalled_ VEXA_GUARDED_BY(mtx_) = false;
  uint32_t numActiveRpcs_ VEXA_GUARDED_BY(mtx_) = 0;  // workers that are importing
  uint32_t numWorkers_ VEXA_GUARDED_BY(mtx_) = 0;
  int64_t lastPrintMs_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
