// Buffers the rows that programs put for a short time, so that they can be sent together. The code
// is in tableputs-admission.cc and tableputs-flush.cc.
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

// The buffers that took the rows of one call. Callers that want to flush the rows, or to know their
// results, pass a batch to the calls below.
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
    uint32_t part = 0;       // the call's rows in the buffer; 0: all rows
    bool isWatched = false;  // some of them have no callbacks
  };
  std::vector<Share> shares_;
  bool hasCallbacks_ = false;
};

// The buffered rows of one table, with one buffer for each user and tablet. Part of a Table
// (Table::puts). Any thread may call it; the calls act for the thread's user. When a user's groups
// have changed, his next row goes to a new buffer.
//
// Buffers are sent when they are full, when memory is short, after some seconds, and on request. A
// row never overtakes an older one of the same key and user.
class TablePuts : public TableExtension {
 public:
  // Takes over the row; after an error, it still belongs to the caller. `size` is an estimate of
  // its bytes. May wait for the tablet's look-up and for memory, and, if `canWaitForFlush`, while
  // the write queue is full. `batch` may be null.
  virtual int PutRow(ApiCommonPut* row, size_t size, PutBatch* batch,
                     bool canWaitForFlush = true) = 0;
  // The same, but never waits. False if PutRow would have to wait, or would refuse the row.
  virtual bool TryPutRow(ApiCommonPut* row, size_t size, PutBatch* batch) = 0;
  // Rows with the same key that must be sent together. Takes either all or none. `size` is that of
  // all rows.
  virtual int PutRowMut(const std::vector<ApiCommonPut*>& rows, size_t size, PutBatch* batch) = 0;

  // ---- Flushes. They include everything that anybody has put before the call.

  // Waits for all buffers of the table, and also for their rows' callbacks, unless it is called by
  // a callback. Returns the recorded error of a background flush, if rows of this user were lost,
  // but doesn't clear it: a call that returns it to the program clears it with
  // FlushErrors::Take.
  virtual int FlushPutBuffers() = 0;
  // Waits for the buffers with rows near these keys. Errors are reported only to the callers that
  // put the rows.
  virtual void FlushRange(std::vector<StringRef> keys) = 0;
  // Waits for the buffers with rows of this stream.
  virtual int FlushPutBuffers(uint64_t streamId) = 0;
  // Starts to flush all buffers without waiting. Returns a number for AwaitFlush.
  virtual uint64_t StartFlush() = 0;
  // Waits for those buffers of the flush that may have rows from `startKey` up to before `endKey`,
  // and for callbacks as above; empty keys are no limits. False if it needn't wait. `*flush`
  // becomes 0 when there is nothing left to wait for, whatever the keys.
  virtual bool AwaitFlush(uint64_t* flush, const StringRef& startKey, const StringRef& endKey) = 0;
  // The same without waiting: `cb` gets 0, on the calling thread's queue, when these rows have
  // arrived; their own callbacks may come later. False, and no callback, when they already have.
  virtual bool AwaitFlush(uint64_t* flush, const StringRef& startKey, const StringRef& endKey,
                          DispatchCallback cb, void* arg) = 0;
  // Flushes the buffers of one call. With `shouldBlock`, waits for them and returns the first error
  // of the call's rows.
  virtual int FlushSpecificPutBuffers(PutBatch* batch, bool shouldBlock) = 0;

  // The time of the latest put, according to the servers' clocks; 0 before the first.
  uint64_t lastUpdateTime() const { return lastUpdateTime_.load(std::memory_order_relaxed); }

 protected:
  std::atomic<uint64_t> lastUpdateTime_{0};
};

// Sends all buffered rows and waits for them. After a failed flush in the background, returns EIO
// once.
int apiCommonFlushPuts(Inode* table);

}  // namespace vexa::fs
