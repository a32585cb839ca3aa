/*
 * Collects sorted rows into spills and passes these to worker threads, which write them to files
 * and import them. AppendRow fills the current spill; a finished one goes to flushPendingList_, a
 * worker writes it and moves it to loadPendingList_, and batches from there go to ImportSpills.
 * mtx_ guards both lists, the worker count and the end flag, and the first saved error stops all
 * stages. Init must come before the rows and FinishBulkLoad after them, because it hands over the
 * last spill and waits for the workers.
 */
#include "fs/client/fileclient/cc/tables/puts/bulkloader.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/bulkimport.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/thread.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// With the usual 128 MB, a full load gets 32 pending spills of 2 MB and 2 workers, and an
// incremental one gets 2 spills of 32 MB and 1 worker, so both may have about 64 MB pending. At
// 4096 MB, the 64 workers of a full load are cut to 32. A division that gives 0 is raised to 1.
BulkLoadSizes BulkLoadSizesFor(int queueSizeMB, bool isIncremental) {
  constexpr uint64_t kUsualMB = 128, kMostWorkers = 32;
  const uint64_t mb = queueSizeMB > 0 ? static_cast<uint64_t>(queueSizeMB) : kUsualMB;
  const auto atLeastOne = [](uint64_t n) { return std::max<uint64_t>(n, 1); };
  const auto workers = [&](uint64_t n) {
    return static_cast<uint32_t>(std::min(atLeastOne(n), kMostWorkers));
  };
  if (isIncremental) {
    return {.flushSize = 32 << 20,
            .numSpillsToLoad = 1,
            .maxFlushPending = atLeastOne(mb / 64),
            .numWorkers = workers(mb / 128)};
  }
  return {.flushSize = 2 << 20,
          .numSpillsToLoad = 16,
          .maxFlushPending = atLeastOne(mb / 4),
          .numWorkers = workers(mb / 64)};
}

// ---- Beginning and end

BulkLoader::~BulkLoader() {
  // Makes the workers leave their waits and pauses, and changes nothing if an error is already
  // saved. The destructor then has to wait for them, because they use this object.
  UpdateSavedError(ECANCELED);
  StopWorkers();
}

int BulkLoader::Init(Inode* table, const StringRef& uuid) {
  // The table also marks that Init was called, so a second call is refused even if the first one
  // failed.
  if (load_.table) return EINVAL;
  load_.table = InodeRef::Share(table);
  load_.uuid = uuid.view();
  load_.user = ThreadUser();
  TRACE(BulkLoadClient, DEBUG, "Initializing the bulkloader client");
  if (const int err = ReadSchema()) return err;
  if (const int err = table->client()->AddCredentials(load_.creds.get())) return err;
  // Needs isIncremental from ReadSchema. The workers start last, because they read load_ and the
  // sizes without the lock.
  sizes_ = BulkLoadSizesFor(clientInitParams->blQueueSizeMB, load_.isIncremental);
  return StartWorkers();
}

int BulkLoader::ReadSchema() {
  Table& table = Table::Of(*load_.table);
  const Fid& fid = load_.table->primaryFid();
  GetTableSchemaResponse attrs;
  int err = table.schema().UpdateSchema();
  if (!err) err = GetTableAttr(*load_.table->client(), fid, false, false, &attrs);
  const SchemaRef schema = table.schema().Get();
  if (err || !schema) {
    TRACE(BulkLoadClient, ERROR, "Get Table Attr failed for Bulk Load setup.%u.%u.%u", fid.cid,
          fid.cinum, fid.uniq);
    return EINVAL;
  }
  if (schema->families.size() > Spill::kMaxFamilies) {
    TRACE(BulkLoadClient, ERROR, "Table %s has too many column families for a bulk load: %zu",
          load_.table->name()->c_str(), schema->families.size());
    return EINVAL;
  }
  load_.isJson = schema->json;
  // A JSON table is never loaded incrementally, even if its bulkload attribute isn't set.
  load_.isIncremental = !attrs.attr().bulkload() && !schema->json;
  TRACE(BulkLoadClient, DEBUG, "Incremental BulkLoad is %s",
        load_.isIncremental ? "enabled" : "disabled");
  for (const TableSchema::Family& family : schema->families) {
    SpillFamily& known = load_.families.emplace_back();
    known.id = static_cast<int>(family.id);
    known.inMemory = family.message->inmemory();
    if (family.message->has_compression()) {
      known.compressorType = static_cast<uint8_t>(family.compression);
    }
  }
  return 0;
}

int BulkLoader::StartWorkers() {
  // Held during all the starts, so that a new worker can't lower the count before it has been
  // raised. If a start fails, the count covers just the workers that run, and StopWorkers waits
  // for those.
  MutexLock lock(mtx_);
  lastPrintMs_ = clk::MonoMs();
  while (numWorkers_ < sizes_.numWorkers) {
    if (const int err = StartThread("BulkLoader", [this] { WorkerThread(); })) {
      TRACE(BulkLoadClient, ERROR, "Failed to create bulkloader importsegment thread with error %d",
            err);
      return err;
    }
    ++numWorkers_;
  }
  return 0;
}

void BulkLoader::StopWorkers() {
  MutexLock lock(mtx_);
  // Lets MayImport accept a batch that isn't full, so that without an error the workers empty both
  // lists before they leave.
  isEndCalled_ = true;
  work_.NotifyAll();
  while (numWorkers_ > 0) failed_.Wait(mtx_);
}

int BulkLoader::FinishBulkLoad() {
  if (currentSpill_) AppendToFlushPendingList(std::move(currentSpill_));
  StopWorkers();
  // Read only now, because the workers can save an error until they have stopped.
  const int err = savedErr_;
  const std::string name = load_.table ? *load_.table->name() : "";
  if (err == EOPNOTSUPP) {
    TRACE(BulkLoadClient, ERROR,
          "Bulkload operation for table %s failed with error %d. This is most likely because table "
          "is not put in the bulkload mode or does not support bulkload mode. Retry the operation "
          "after putting the table in bulkload mode",
          name.c_str(), err);
  }
  if (err) {
    TRACE(BulkLoadClient, ERROR, "finish bulk load for table_ %s failed with error %d",
          name.c_str(), err);
  } else {
    TRACE(BulkLoadClient, DEBUG, "Successfully completed the bulk load for table %s", name.c_str());
  }
  if (GTrace* const trace = GT.load(std::memory_order_acquire)) trace->GetMyGT().Dump();
  return err;
}

// Only the first error is kept.
void BulkLoader::UpdateSavedError(int err) {
  if (!err) return;
  MutexLock lock(mtx_);
  if (savedErr_) return;
  savedErr_ = err;
  // Wakes everyone who may be waiting: the workers, the thread that waits for room, and the pauses
  // between imports. As this function takes mtx_, its callers don't hold it.
  work_.NotifyAll();
  room_.NotifyAll();
  failed_.NotifyAll();
}

// ---- Rows

int BulkLoader::AppendRow(const BulkLoadRow& row) {
  // After an error, further rows are dropped with 0, and FinishBulkLoad reports the error. A stale
  // value here only lets some more rows in, since AppendToFlushPendingList looks again under the
  // lock.
  if (savedErr_.load(std::memory_order_relaxed)) return 0;
  const int err = Append(row);
  UpdateSavedError(err);
  return err;
}

int BulkLoader::Append(const BulkLoadRow& row) {
  // Keys must strictly increase, so a repeated key is refused too. The previous key and the
  // current spill are used without the lock, so rows must come from one thread at a time.
  if (prevRowKey_ && !row.key.gt(*prevRowKey_)) {
    TRACE(BulkLoadClient, ERROR, "received out-of-order rows for table %s",
          load_.table->name()->c_str());
    return EINVAL;
  }
  prevRowKey_ = row.key.view();
  const auto& families = row.famInfos;
  // Also true if there are no families at all. Such a row adds nothing, but its key still counts
  // for the order.
  if (std::all_of(families.begin(), families.end(), [](auto& f) { return f.data.empty(); })) {
    return 0;
  }
  // The size is checked before the row is added, so the last row may take a spill beyond
  // flushSize: one of exactly 2 MB still accepts another row.
  if (currentSpill_ &&
      (currentSpill_->Size() > sizes_.flushSize || !currentSpill_->IsKeyInSpill(row.key))) {
    AppendToFlushPendingList(std::move(currentSpill_));
  }
  if (!currentSpill_) {
    if (const int err = BulkLoadSpill::Create(&load_, row.key, &currentSpill_)) return err;
    // The exchange returns the old value, so just the first spill is marked.
    currentSpill_->isFirstSpill = !std::exchange(gotFirstSpill_, true);
  }
  return currentSpill_->AppendRow(row);
}

// Blocks the caller while the list is full, so rows can't pile up faster than the workers write
// them. After an error the spill is dropped.
void BulkLoader::AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> spill) {
  MutexLock lock(mtx_);
  while (!savedErr_ && flushPendingList_.size() >= sizes_.maxFlushPending) room_.Wait(mtx_);
  if (savedErr_) return;
  flushPendingList_.push_back(std::move(spill));
  work_.NotifyOne();
}

// ---- Workers

void BulkLoader::WorkerThread() {
  {
    // This scope ends before the count is lowered, because the loader, and load_.user with it, may
    // be destroyed once StopWorkers sees 0.
    const ActAs user(load_.user);
    while (AwaitWork()) {
      UpdateSavedError(WriteSpills());
      UpdateSavedError(ImportWritten());
    }
  }
  MutexLock lock(mtx_);
  --numWorkers_;
  failed_.NotifyAll();
}

bool BulkLoader::MayImport() const {
  if (loadPendingList_.empty()) return false;
  // Needs mtx_. If 16 spills make a batch, 3 have to wait while an import is active, but go at
  // once if none is. The worker that ends the import comes back to AwaitWork and finds them, so no
  // notification is needed.
  return loadPendingList_.size() >= sizes_.numSpillsToLoad || isEndCalled_ || numActiveRpcs_ == 0;
}

bool BulkLoader::AwaitWork() {
  MutexLock lock(mtx_);
  while (!savedErr_) {
    if (!flushPendingList_.empty() || MayImport()) return true;
    // Another worker may still be writing spills, but it goes on to import them itself.
    if (isEndCalled_) return false;
    work_.Wait(mtx_);
  }
  return false;
}

int BulkLoader::WriteSpills() {
  for (size_t i = 0; i < sizes_.numSpillsToLoad; ++i) {
    std::unique_ptr<BulkLoadSpill> spill;
    {
      MutexLock lock(mtx_);
      if (savedErr_ || flushPendingList_.empty()) return 0;
      spill = std::move(flushPendingList_.front());
      flushPendingList_.pop_front();
      // Room is made before the write, so the spills being written come on top of maxFlushPending.
      room_.NotifyOne();
    }
    if (const int err = spill->WriteToFile()) return err;
    // Workers may finish their writes in a different order, so this list isn't necessarily sorted
    // by key.
    MutexLock lock(mtx_);
    loadPendingList_.push_back(std::move(spill));
  }
  return 0;
}

int BulkLoader::ImportWritten() {
  SpillList spills;
  {
    MutexLock lock(mtx_);
    // Checked again, because another worker may have taken the spills since AwaitWork.
    if (savedErr_ || !MayImport()) return 0;
    while (!loadPendingList_.empty() && spills.size() < sizes_.numSpillsToLoad) {
      spills.push_back(std::move(loadPendingList_.front()));
      loadPendingList_.pop_front();
    }
    ++numActiveRpcs_;
  }
  // Called without the lock, because Pause takes it and the import may last long.
  const int err = ImportSpills(&load_, std::move(spills), [this](int64_t ms) { return Pause(ms); });
  MutexLock lock(mtx_);
  --numActiveRpcs_;
  PrintPerfStats();
  return err;
}

bool BulkLoader::Pause(int64_t ms) {
  const int64_t untilMs = clk::MonoMs() + ms;
  MutexLock lock(mtx_);
  // failed_ is also notified when a worker leaves, so the loop goes on waiting until the fixed
  // deadline.
  while (!savedErr_ && failed_.WaitUntil(mtx_, untilMs)) {
  }
  return !savedErr_;
}

// Needs mtx_, which guards lastPrintMs_. Prints at most about once a second.
void BulkLoader::PrintPerfStats() {
  constexpr int kPrints = 1;  // in blFlags
  const int64_t nowMs = clk::MonoMs();
  if (!(clientInitParams->blFlags & kPrints) || nowMs - lastPrintMs_ <= 1000) return;
  lastPrintMs_ = nowMs;
  BulkLoad::Counts& counts = load_.counts;
  // Each counter is read and cleared in one step, so what is added meanwhile goes into the next
  // print. The figures cover the time since the last one: 4 requests that took 200 ms give an
  // average of 50.
  const uint64_t creates = counts.creates.exchange(0), createMs = counts.createMs.exchange(0);
  const uint64_t rpcs = counts.importRpcs.exchange(0), rpcMs = counts.importRpcMs.exchange(0);
  TRACE(BulkLoadClient, INFO,
        "numreates %lu, avgctime %lu(ms), numimportrpc %lu, avgimporttime %lu(ms), numspills %lu, "
        "numretriess %lu, totaldatasize %lu",
        creates, creates ? createMs / creates : 0, rpcs, rpcs ? rpcMs / rpcs : 0,
        counts.importSpills.exchange(0), counts.retries.exchange(0),
        counts.importBytes.exchange(0));
}

}  // namespace vexa::fs
