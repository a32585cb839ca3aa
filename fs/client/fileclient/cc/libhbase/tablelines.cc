/*
 * Keeps rows in order when a name may lead to another table: what the older table still has must
 * be out before the lines of the younger one run. Leave() or HoldUp() starts a single Settle() in
 * the worker pool, which empties the lines and buffers, runs the stale rows and then calls Begin()
 * for each table that was held up. The flags, stale rows and waiting tables change under mtx_, so
 * that nothing added during a round is missed.
 */
#include "fs/client/fileclient/cc/libhbase/tablelines.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/libhbase/tablecache.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/workerpool.h"

namespace vexa::db {

using namespace vexa::fs;

TableLines::TableLines(VexClient* client) {
  for (auto& line : lines_) line = std::make_shared<WorkLine>(client);
}

void TableLines::LeaveLocked(const TableRef& table) {
  areLeft_ = isLeftAgain_ = true;
  if (!std::exchange(isSettling_, true)) {
    // The captured reference keeps the inode and, through its lines, this object alive until
    // Settle() has ended.
    WorkerPool::Run([this, table] { Settle(*table); });
  }
}

void TableLines::Leave(const TableRef& table, const StaleRow* stale) {
  MutexLock lock(mtx_);
  if (stale) {
    stale_.push_back(*stale);
    haveStaleRows_ = true;
  }
  LeaveLocked(table);
}

bool TableLines::MayFollow(const TableLines& older) const {
  MutexLock lock(older.mtx_);
  // Lines that were left and have settled have nothing more to send, so anything may follow them.
  if (older.areLeft_ && !older.isSettling_) return true;
  return std::any_of(older.younger_.begin(), older.younger_.end(),
                     [this](const TableRef& table) { return table->lines.get() == this; });
}

void TableLines::HoldUp(const TableRef& next, const TableRef& table) {
  MutexLock lock(mtx_);
  if (areLeft_ && !isSettling_) return;
  if (!isSettling_) LeaveLocked(table);
  younger_.push_back(next);
  // Counting from 1, two older tables bring it to 3. Begin() runs once in JoinLines() and once
  // after each of the two has settled, and the third call releases the lines.
  if (next->lines->numOlder_++ == 1) {
    for (const auto& line : next->lines->lines_) line->Hold();
  }
}

void TableLines::Begin() {
  if (--numOlder_ > 0) return;
  for (const auto& line : lines_) line->Release();
}

// Waits until what is in the lines has reached the buffers.
void TableLines::AwaitHandOver() {
  struct End final : ClientAsyncHandle {
    explicit End(size_t numLines) : linesLeft(numLines) {}
    void doWork() override {
      if (--linesLeft == 0) SyncWrapper::Signal(&reached, 0);
    }
    std::atomic<size_t> linesLeft;
    SyncWrapper reached;
  } end(lines_.size());
  for (const auto& line : lines_) line->Enqueue(&end, false);
  end.reached.Wait();
}

void TableLines::Settle(const VexaDBTableInode& table) {
  std::vector<TableRef> younger;
  for (bool isSettled = false; !isSettled;) {
    {
      MutexLock lock(mtx_);
      isLeftAgain_ = false;
    }
    AwaitHandOver();
    if (TablePuts* const puts = Table::Of(*table.inode).putsIfAny()) puts->FlushPutBuffers();
    std::vector<StaleRow> rows;
    {
      MutexLock lock(mtx_);
      rows.swap(stale_);
    }
    std::stable_sort(rows.begin(), rows.end(),
                     [](const StaleRow& a, const StaleRow& b) { return a.order < b.order; });
    for (const StaleRow& stale : rows) stale.row->doWork();

    MutexLock lock(mtx_);
    // A Leave() during the round has set the flag again, and another round takes up its rows. The
    // check and the end of settling share one lock, so no row can slip in between.
    isSettled = !isLeftAgain_;
    if (isSettled) {
      isSettling_ = false;
      younger.swap(younger_);
    }
  }
  for (const TableRef& next : younger) {
    // Somebody may wait for the rows that have moved.
    if (TablePuts* const puts = Table::Of(*next->inode).putsIfAny()) puts->StartFlush();
    next->lines->Begin();
  }
}

}  // namespace vexa::db
