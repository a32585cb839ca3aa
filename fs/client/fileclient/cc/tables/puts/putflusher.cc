/*
 * Flushes buffers that have become too old from a periodic task, and all of them when the client
 * ends. Tables are listed while they have filling buffers; Flush copies the list and then works
 * through the copy. The destructor repeats this until the count of buffers is zero.
 */
#include "fs/client/fileclient/cc/tables/puts/putflusher.h"

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/client_threads.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"

namespace vexa::fs {

static int64_t FlushIntervalMs() {
  constexpr int PUT_BUFFER_PERIODIC_FLUSH_INTERVAL = 3;
  const int seconds = clientInitParams->dbPutThresholdSec;
  // A setting of 0 or less gives 3000 ms.
  return int64_t{1000} * (seconds > 0 ? seconds : PUT_BUFFER_PERIODIC_FLUSH_INTERVAL);
}

PutFlusher& PutFlusher::Of(VexClient& client) {
  ClientExtension* present = client.extension(VexClient::kTables);
  if (!present) {
    present = client.SetExtension(VexClient::kTables, std::make_unique<PutFlusher>());
    auto* const flusher = static_cast<PutFlusher*>(present);
    client.threads().StartPeriodic(
        "PutFlusher", 1, [flusher] { flusher->Flush(clk::MonoMs() - FlushIntervalMs()); });
  }
  return static_cast<PutFlusher&>(*present);
}

PutFlusher::~PutFlusher() {
  // The callbacks of the last rows may put new ones.
  while (numBuffers_.load(std::memory_order_acquire) > 0) {
    // With the largest time, every buffer counts as old.
    Flush(INT64_MAX);
    clk::SleepMs(1);
  }
}

void PutFlusher::Append(TablePutsImpl* table) {
  MutexLock lock(mtx_);
  tables_.PushBack(table);
}

void PutFlusher::Remove(TablePutsImpl* table) {
  MutexLock lock(mtx_);
  tables_.Remove(table);
}

void PutFlusher::Flush(int64_t madeBeforeMs) {
  std::vector<InodeRef> tables;
  {
    // Held only for the copy. Append and Remove are called with a table's lock held, so taking
    // such a lock under mtx_ could deadlock.
    MutexLock lock(mtx_);
    for (TablePutsImpl* t = tables_.Front(); t; t = tables_.Next(t)) {
      tables.push_back(InodeRef::Share(t->inode()));  // its buffers keep it alive
    }
  }
  for (const InodeRef& table : tables) {
    static_cast<TablePutsImpl&>(Table::Of(*table).puts()).FlushOld(madeBeforeMs);
  }
}

}  // namespace vexa::fs
