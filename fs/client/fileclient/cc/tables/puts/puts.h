// Rows that programs put wait a little, so that they leave for the servers together.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class ApiCommonPut;
class DbClntPutBuffer;

// The buffers that took the rows of one call. Whoever wants them flushed, or wants to know what
// became of them, hands one to the calls below.
class PutBatch {
 public:
  PutBatch();
  ~PutBatch();
  PutBatch(const PutBatch&) = delete;
  PutBatch& operator=(const PutBatch&) = delete;

 private:
  friend class TablePutsImpl;
  struct Share {
    std::shared_ptr<DbClntPutBuffer> buffer;
    uint32_t part = 0;       // the call's rows in there; 0: all rows
    bool isWatched = false;  // some of them have no callbacks
  };
  std::vector<Share> shares_;
  bool hasCallbacks_ = false;
};

// The buffered rows of one table, of all users: a buffer for each user and tablet. Part of a Table
// (Table::puts). Any thread may call it; the calls act for the thread's user.
//
// Buffers leave when they are full, when memory is short, after some seconds, and when asked to.
// A row never overtakes an older one of its key and user.
class TablePuts : public TableExtension {
 public:
  // Takes the row over; after an error it stays with the caller. `size`: an estimate of its bytes.
  // May wait for the tablet's look-up and for memory, and while the write queue is full unless
  // `canWaitForFlush` is false. `batch` may be null.
  virtual int PutRow(ApiCommonPut* row, size_t size, PutBatch* batch,
                     bool canWaitForFlush = true) = 0;
  // The same, but never waits. False when PutRow would have to, or would refuse the row.
  virtual bool TryPutRow(ApiCommonPut* row, size_t size, PutBatch* batch) = 0;
  // Rows of one key that have to travel together. Takes all or none. `size`: of all of them.
  virtual int PutRowMut(const std::vector<ApiCommonPut*>& rows, size_t size, PutBatch* batch) = 0;

  // ---- Flushes. They cover what was put before the call, by whomever.

  // Waits for all buffers of the table, and for their rows' callbacks unless one of these calls it.
  // Returns the recorded failure of a background flush, but leaves it recorded: a call that hands
  // the result to the program takes it with Table::TakeFlushError.
  virtual int FlushPutBuffers() = 0;
  // Waits for those that hold rows near this key. Failures are told to those who put the rows.
  virtual void FlushRange(const StringRef& key) = 0;
  // Waits for those with rows of this stream.
  virtual int FlushPutBuffers(uint64_t streamId) = 0;
  // Doesn't wait.
  virtual void StartFlush() = 0;
  // Those of one call. With `shouldBlock` it waits for them and returns their first error.
  virtual int FlushSpecificPutBuffers(PutBatch* batch, bool shouldBlock) = 0;

  // The time of the latest put, by the servers' clocks; 0 before any.
  uint64_t lastUpdateTime() const { return lastUpdateTime_.load(std::memory_order_relaxed); }

 protected:
  std::atomic<uint64_t> lastUpdateTime_{0};
};

// Sends all buffered rows and waits for them. EIO after a failed flush in the background, once.
int apiCommonFlushPuts(Inode* table);

}  // namespace vexa::fs
