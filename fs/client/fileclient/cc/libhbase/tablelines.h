// The puts and deletes of one table on their way to its buffers, and what becomes of them when the
// table is replaced.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/common/mutex.h"

namespace vexa::db {

struct VexaDBTableInode;  // tablecache.h
using TableRef = std::shared_ptr<VexaDBTableInode>;

// All names by which a connection uses the table share them, so that changes of one row keep their
// order.
//
// When one of these names leads to another table, the lines are left: they take no more rows, and a
// job settles them. It waits until the table's buffers have sent everything, and lets the rows that
// came too late for the table go on, one after the other, to where their names lead now. Meanwhile
// newer rows wait in lines of their own. Lines wait only for older ones, so whatever is renamed,
// they never wait for each other.
class TableLines {
 public:
  struct StaleRow {
    uint64_t order;              // from NextOrder, when the buffers got the row or refused it
    fs::ClientAsyncHandle* row;  // its doWork may wait
  };

  explicit TableLines(fs::VexClient* client);

  fs::WorkLine& Of(std::string_view key) const {
    return *lines_[std::hash<std::string_view>()(key) % lines_.size()];
  }

  // Grows from row to row. The buffers may call back for later rows first.
  uint64_t NextOrder() { return numRows_.fetch_add(1, std::memory_order_relaxed); }

  // Who has added a row, here or to the table's buffers, has to ask afterwards. If the lines were
  // left before, they have to be left again, for the job may have missed the row.
  bool AreLeft() const { return areLeft_.load(std::memory_order_acquire); }
  // `table`: one that has these lines, as below. `stale`: a row that it has refused; may be null.
  void Leave(const TableRef& table, const StaleRow* stale = nullptr);
  // Once the table has refused a row, later ones in these lines are stale, too, and aren't tried:
  // most would fail, each with a few requests, and older rows, sent again, would overwrite those
  // that succeeded.
  bool HaveStaleRows() const { return haveStaleRows_.load(std::memory_order_acquire); }
  // The same for rows in the buffers: see ApiCommonPut::areStale.
  std::atomic<bool>* staleFlag() { return &haveStaleRows_; }

  // Whether rows in these lines already wait for those of `older`, or needn't any longer.
  bool MayFollow(const TableLines& older) const;
  // Leaves the lines, and holds those of `next` until they are settled. Does nothing if they are.
  // Nobody else may know `next` yet. Its lines need a Begin afterwards.
  void HoldUp(const TableRef& next, const TableRef& table);
  void Begin();

 private:
  void LeaveLocked(const TableRef& table) VEXA_REQUIRES(mtx_);
  void Settle(const VexaDBTableInode& table);
  void AwaitHandOver();

  // Those of one row use the same line.
  std::array<std::shared_ptr<fs::WorkLine>, 8> lines_;
  std::atomic<int> numOlder_{1};  // how many others hold these lines; Begin counts as one

  mutable fs::Mutex mtx_;
  std::atomic<bool> areLeft_{false};  // changed under the lock
  std::atomic<bool> haveStaleRows_{false};
  bool isSettling_ VEXA_GUARDED_BY(mtx_) = false;
  bool isLeftAgain_ VEXA_GUARDED_BY(mtx_) = false;  // since the job last began to wait
  std::vector<StaleRow> stale_ VEXA_GUARDED_BY(mtx_);
  std::vector<TableRef> younger_ VEXA_GUARDED_BY(mtx_);  // whose lines are held by these

  // Changes with each row, so it has its own cache line.
  alignas(64) std::atomic<uint64_t> numRows_{0};
};

}  // namespace vexa::db
