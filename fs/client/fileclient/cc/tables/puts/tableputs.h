// Keeps the buffered rows of a table, and decides when to send them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/puts/putbuffer.h"
#include "fs/client/fileclient/cc/tables/puts/putbuffermap.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/fileclient/cc/tables/puts/putturns.h"
#include "fs/common/fid.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"
#include "fs/common/throttle.h"

namespace vexa::fs {

// A row goes to the buffer of its user and tablet. The buffer leaves when it is full, when it is
// old, when somebody wants to see its rows, or when it is the largest one and too many bytes of the
// table are waiting. Then it waits for its turn, and the write queue's flushers send it. Callbacks
// run on separate threads, which may put and flush again.
//
// mtx_ isn't held during requests or callbacks, nor while rows and buffers are freed. While it is
// held, only the locks of PutFlusher, Table and the write queue may be taken.
class TablePutsImpl final : public TablePuts {
 public:
  explicit TablePutsImpl(Inode* inode) : inode_(inode) {}

  int PutRow(ApiCommonPut* row, size_t size, PutBatch* batch, bool canWaitForFlush) override;
  bool TryPutRow(ApiCommonPut* row, size_t size, PutBatch* batch) override;
  int PutRowMut(const std::vector<ApiCommonPut*>& rows, size_t size, PutBatch* batch) override;

  int FlushPutBuffers() override;
  void FlushRange(std::vector<StringRef> keys) override;
  int FlushPutBuffers(uint64_t streamId) override;
  uint64_t StartFlush() override;
  bool AwaitFlush(uint64_t* flush, const StringRef& startKey, const StringRef& endKey) override;
  bool AwaitFlush(uint64_t* flush, const StringRef& startKey, const StringRef& endKey,
                  DispatchCallback cb, void* arg) override;
  int FlushSpecificPutBuffers(PutBatch* batch, bool shouldBlock) override;

  // Flushes the buffers created before that time.
  void FlushOld(int64_t madeBeforeMs);
  // Runs on a flusher. See PutSender::Run.
  int64_t Send(DbClntPutBuffer* buffer);
  void SawUpdate(uint64_t time);
  // Once a tablet has refused some rows for too long, others fail at their next refusal, until it
  // takes rows again.
  void MarkRefused(const Fid& tablet);
  bool IsRefused(const Fid& tablet);
  void TookRows(const Fid& tablet);

  // Limit traces about failures. They are separate because each kind may have another cause.
  Throttle unreadyRows{100}, refusedRows{100}, failedRequests{100};

  Inode* inode() const { return inode_; }
  ListLink<TablePutsImpl> clientLink;  // for PutFlusher

 private:
  friend class PutBatch;

  // ---- tableputs-admission.cc

  int Admit(std::span<const BufferedRow> rows, uint32_t uid, size_t size, PutBatch* batch,
            bool canWaitForFlush);
  // The buffer that can take the rows, or null. If there is one that can't, it leaves.
  DbClntPutBuffer* SearchPutBuffer(std::span<const BufferedRow> rows, uint32_t uid, size_t size)
      VEXA_REQUIRES(mtx_);
  void AddRows(DbClntPutBuffer* buffer, std::span<const BufferedRow> rows, size_t size,
               PutBatch* batch) VEXA_REQUIRES(mtx_);
  int CreatePutBuffer(const StringRef& key, uint32_t uid, std::shared_ptr<DbClntPutBuffer>* buffer);
  // Whether CreatePutBuffer can run without waiting.
  bool CanCreatePutBufferNow(const StringRef& key);
  DbClntPutBuffer* Enter(std::shared_ptr<DbClntPutBuffer> buffer, const StringRef& key)
      VEXA_REQUIRES(mtx_);
  static size_t MemoryThreshold();
  // If too many bytes are waiting, makes the largest buffer leave.
  void LimitUnflushedBytes() VEXA_REQUIRES(mtx_);
  // Waits while too many bytes are being sent, or are kept for callbacks.
  void AwaitMemory() VEXA_REQUIRES(mtx_);
  // Waits while the process has too many flushes running.
  void AwaitQueue();
  void TraceWait(const char* what, int64_t beganMs) const;
  // Returns the batch's part of the buffer, to which the rows are added.
  uint32_t AddToBatch(DbClntPutBuffer* buffer, std::span<const BufferedRow> rows, PutBatch* batch)
      VEXA_REQUIRES(mtx_);

  // ---- tableputs-flush.cc

  // The buffer takes no more rows, and is sent when its turn comes. Older ones of its feed leave
  // before it.
  void Leave(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);
  // The same when those have left.
  void LeaveNow(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);
  void LeaveAll() VEXA_REQUIRES(mtx_);
  void Enqueue(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);

  void Arrived(DbClntPutBuffer* buffer);
  void RunCallbacks(DbClntPutBuffer* buffer);
  // Returns the table's share of it, to be released without the lock.
  std::shared_ptr<DbClntPutBuffer> Done(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);
  // Wakes the waiters that needn't wait any longer for this buffer.
  void StateChanged(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);

  static void Await(DbClntPutBuffer* buffer, DbClntPutBufferWaiter* waiter);
  // Finds the buffers for AwaitFlush.
  void AwaitRange(uint64_t* flush, const StringRef& startKey, const StringRef& endKey,
                  DbClntPutBufferWaiter* waiter) VEXA_REQUIRES(mtx_);
  void WaitBehind(DbClntPutBufferWaiter* waiter) VEXA_REQUIRES(mtx_);
  // Empties the batch. Nobody will ask for the results of its rows any more.
  static void GiveUp(PutBatch* batch);

  using BufferList = LinkedList<DbClntPutBuffer, &DbClntPutBuffer::link>;
  using SizeList = LinkedList<DbClntPutBuffer, &DbClntPutBuffer::sizeLink>;
  SizeList& SizeBucket(const DbClntPutBuffer& buffer) VEXA_REQUIRES(mtx_);

  Inode* const inode_;

  Mutex mtx_;
  PutBufferMap putbufMap_ VEXA_GUARDED_BY(mtx_);
  PutTurns turns_ VEXA_GUARDED_BY(mtx_);
  // By state, in the order in which they reached it.
  BufferList filling_ VEXA_GUARDED_BY(mtx_);
  BufferList left_ VEXA_GUARDED_BY(mtx_);
  BufferList arrived_ VEXA_GUARDED_BY(mtx_);
  // Filling buffers by size, in steps of 8 KiB; the last list has all larger ones.
  std::array<SizeList, 17> pbufBucketBySize_ VEXA_GUARDED_BY(mtx_);

  std::set<Fid> refused_ VEXA_GUARDED_BY(mtx_);         // tablets: see MarkRefused
  uint64_t numLeft_ VEXA_GUARDED_BY(mtx_) = 0;          // how many buffers have ever left
  size_t unflushedPutBytes_ VEXA_GUARDED_BY(mtx_) = 0;  // in filling buffers
  size_t flushedPutBytes_ VEXA_GUARDED_BY(mtx_) = 0;    // in buffers that have left, until kDone
  uint32_t memFullWaiters_ VEXA_GUARDED_BY(mtx_) = 0;
  CondVar memFullCv_;
};

}  // namespace vexa::fs
