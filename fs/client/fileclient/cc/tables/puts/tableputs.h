// How the buffered rows of a table are kept, and when they leave.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/puts/putbuffer.h"
#include "fs/client/fileclient/cc/tables/puts/putbuffermap.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/fileclient/cc/tables/puts/putturns.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"
#include "fs/common/throttle.h"

namespace vexa::fs {

// A row goes to the buffer of its user and tablet. That one leaves when it is full, when the table
// has too many bytes waiting and it is the largest, when it is old, or when somebody wants to see
// its rows; then it waits for its turn, and the write queue's flushers send it. Callbacks run on
// threads of their own, which may put and flush again.
//
// mtx_ is free during requests, callbacks, and the release of rows and buffers. Under it only the
// locks of PutFlusher, Table and the write queue are taken.
class TablePutsImpl final : public TablePuts {
 public:
  explicit TablePutsImpl(Inode* inode) : inode_(inode) {}

  int PutRow(ApiCommonPut* row, size_t size, PutBatch* batch, bool canWaitForFlush) override;
  bool TryPutRow(ApiCommonPut* row, size_t size, PutBatch* batch) override;
  int PutRowMut(const std::vector<ApiCommonPut*>& rows, size_t size, PutBatch* batch) override;

  int FlushPutBuffers() override;
  void FlushRange(const StringRef& key) override;
  int FlushPutBuffers(uint64_t streamId) override;
  void StartFlush() override;
  int FlushSpecificPutBuffers(PutBatch* batch, bool shouldBlock) override;

  // Those made before that time.
  void FlushOld(int64_t madeBeforeMs);
  // On a flusher, or on a worker after a pause.
  void Send(DbClntPutBuffer* buffer);
  void SawUpdate(uint64_t time);

  // For lines about failures, of which each may have another cause.
  Throttle unreadyRows{100}, refusedRows{100}, failedRequests{100};

  Inode* inode() const { return inode_; }
  ListLink<TablePutsImpl> clientLink;  // PutFlusher's

 private:
  friend class PutBatch;

  // ---- putadmission.cc

  int Admit(std::span<const BufferedRow> rows, uint32_t uid, size_t size, PutBatch* batch,
            bool canWaitForFlush);
  // The buffer that takes the rows, or null. One that can't leaves.
  DbClntPutBuffer* SearchPutBuffer(std::span<const BufferedRow> rows, uint32_t uid, size_t size)
      VEXA_REQUIRES(mtx_);
  void AddRows(DbClntPutBuffer* buffer, std::span<const BufferedRow> rows, size_t size,
               PutBatch* batch) VEXA_REQUIRES(mtx_);
  int CreatePutBuffer(const StringRef& key, uint32_t uid, std::shared_ptr<DbClntPutBuffer>* buffer);
  // Whether CreatePutBuffer has all that it needs.
  bool CanCreatePutBufferNow(const StringRef& key);
  DbClntPutBuffer* Enter(std::shared_ptr<DbClntPutBuffer> buffer, const StringRef& key)
      VEXA_REQUIRES(mtx_);
  static size_t MemoryThreshold();
  // Makes the largest buffer leave when too many bytes wait.
  void LimitUnflushedBytes() VEXA_REQUIRES(mtx_);
  // While too many bytes are on their way.
  void AwaitMemory() VEXA_REQUIRES(mtx_);
  // While the process has too many flushes under way.
  void AwaitQueue();
  void TraceWait(const char* what, int64_t beganMs) const;
  // The batch's part of the buffer, which the rows join.
  uint32_t AddToBatch(DbClntPutBuffer* buffer, std::span<const BufferedRow> rows, PutBatch* batch)
      VEXA_REQUIRES(mtx_);

  // ---- putflush.cc

  // It takes no more rows, and goes when its turn comes. Older ones of its feed leave before it.
  void Leave(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);
  void LeaveAlone(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);
  void LeaveAll() VEXA_REQUIRES(mtx_);
  void Enqueue(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);

  void Arrived(DbClntPutBuffer* buffer);
  void RunCallbacks(DbClntPutBuffer* buffer);
  // Wakes those for whom it has got far enough.
  void StateChanged(DbClntPutBuffer* buffer) VEXA_REQUIRES(mtx_);

  static void Await(DbClntPutBuffer* buffer, DbClntPutBufferWaiter* waiter);
  void WaitBehind(DbClntPutBufferWaiter* waiter) VEXA_REQUIRES(mtx_);
  // Empties it: nobody will ask any more what became of its rows.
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
  // Those that are filling, by size: 8 KiB each, and the last one for all that are larger.
  std::array<SizeList, 17> pbufBucketBySize_ VEXA_GUARDED_BY(mtx_);

  size_t unflushedPutBytes_ VEXA_GUARDED_BY(mtx_) = 0;  // of those that are filling
  size_t flushedPutBytes_ VEXA_GUARDED_BY(mtx_) = 0;    // of those that have left
  uint32_t memFullWaiters_ VEXA_GUARDED_BY(mtx_) = 0;
  CondVar memFullCv_;
};

}  // namespace vexa::fs
