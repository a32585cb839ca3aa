// Sends buffers, and finishes them when they have arrived.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/putflusher.h"
#include "fs/client/fileclient/cc/tables/puts/putsender.h"
#include "fs/client/fileclient/cc/tables/puts/tableputs.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {

// ---- Leaving

void TablePutsImpl::Leave(DbClntPutBuffer* buffer) {
  // When the feed holds this buffer back, older ones may still be filling. They leave first, from
  // the oldest on, so that leaving follows the order of creation. Those that have already left are
  // skipped.
  if (!PutTurns::MayLeave(*buffer)) {
    auto& feed = buffer->feed->buffers;
    for (DbClntPutBuffer* b = feed.Front(); b != buffer; b = feed.Next(b)) {
      if (b->state == DbClntPutBuffer::kFilling) LeaveNow(b);
    }
  }
  LeaveNow(buffer);
}

void TablePutsImpl::LeaveNow(DbClntPutBuffer* buffer) {
  putbufMap_.Remove(*buffer);
  // The list is found from bytesUsed, which must be unchanged since AddRows last filed the buffer.
  SizeBucket(*buffer).Remove(buffer);
  filling_.Remove(buffer);
  if (filling_.Empty()) PutFlusher::Of(*inode_->client()).Remove(this);
  left_.PushBack(buffer);
  buffer->state = DbClntPutBuffer::kLeft;
  // Numbers start at 1 and grow in the order of leaving. StartFlush returns the latest one, and
  // AwaitRange compares against it.
  buffer->leftAs = ++numLeft_;
  // The bytes move from one total to the other, and count as flushed until Done.
  unflushedPutBytes_ -= buffer->bytesUsed;
  flushedPutBytes_ += buffer->bytesUsed;
  // If it isn't this buffer's turn yet, Arrived enqueues it once the buffers before it have
  // finished.
  if (turns_.Leave(buffer)) Enqueue(buffer);
}

void TablePutsImpl::LeaveAll() {
  while (DbClntPutBuffer* const buffer = filling_.Front()) Leave(buffer);
}

void TablePutsImpl::Enqueue(DbClntPutBuffer* buffer) {
  // The queue gets a plain pointer, so this second share keeps the buffer alive even after Done
  // has given up the table's own.
  buffer->inQueue = buffer->self;
  g_WriteQueue.Enq(buffer);
}

void TablePutsImpl::FlushOld(int64_t madeBeforeMs) {
  MutexLock lock(mtx_);
  // The list is sorted by creation time, so the first buffer that is too new ends the search.
  for (DbClntPutBuffer* b = filling_.Front(); b && b->ctimeMs <= madeBeforeMs;) {
    // The next buffer is fetched before LeaveNow unlinks this one. Leave wouldn't do here, because
    // it could also unlink the buffer just fetched. A buffer held back by its feed stays and can
    // take more rows.
    DbClntPutBuffer* const old = std::exchange(b, filling_.Next(b));
    if (PutTurns::MayLeave(*old)) LeaveNow(old);
  }
}

// ---- Arriving

int64_t TablePutsImpl::Send(DbClntPutBuffer* buffer) {
  // The flusher's thread takes on the identity of the user who put the rows, for as long as this
  // method runs.
  const ActAs user(buffer->user);
  const int64_t pauseMs = buffer->sender->Run();
  // With any other result the buffer stays in kLeft, and the caller gets the pause.
  if (pauseMs == PutSender::kDone) Arrived(buffer);
  return pauseMs;
}

void TablePutsImpl::SawUpdate(uint64_t time) {
  uint64_t last = lastUpdateTime();
  // Keeps the maximum when several threads report at once. With 5 stored and 7 to store, a failed
  // exchange reloads `last`; if another thread has stored 9 meanwhile, the loop ends and 9 stays.
  while (last < time && !lastUpdateTime_.compare_exchange_weak(last, time)) {
  }
}

void TablePutsImpl::MarkRefused(const Fid& tablet) {
  MutexLock lock(mtx_);
  refused_.insert(tablet);
}

bool TablePutsImpl::IsRefused(const Fid& tablet) {
  MutexLock lock(mtx_);
  return refused_.contains(tablet);
}

void TablePutsImpl::TookRows(const Fid& tablet) {
  MutexLock lock(mtx_);
  // Does nothing if the tablet isn't marked.
  refused_.erase(tablet);
}

void TablePutsImpl::Arrived(DbClntPutBuffer* buffer) {
  Table& table = Table::Of(*inode_);
  if (buffer->sender->schemaVersionOld()) table.schema().StartUpdate(buffer->inQueue);
  bool hasCallbacks = false;
  int firstError = 0;
  for (BufferedRow& row : buffer->rows) {
    hasCallbacks |= row.hasCallback;
    // Keeps the first error in row order; later ones don't replace it.
    if (firstError == 0) firstError = row.err;
    if (row.err == ESTALE && row.put->areStale && !row.put->isRefusedByTablet) {
      *row.put->areStale = true;
    }
    // Callers of rows without callbacks may wake soon, and free them.
    if (!row.hasCallback) {
      ApiCommonPut* const put = std::exchange(row.put, nullptr);
      if (put->shouldBeFreedDuringFlush()) delete put;
    }
  }

  std::vector<DbClntPutBuffer*> next;
  // Declared outside the locked block, so that the buffer, if this is its last share, is freed
  // after mtx_ is released.
  std::shared_ptr<DbClntPutBuffer> last;
  {
    MutexLock lock(mtx_);
    buffer->flushError = firstError;
    // Looks for an error that nobody else will learn of: the row has no callback, and no batch is
    // watching its part. It goes to the table's flushErrors under the same lock that changes the
    // state, so a thread woken from AwaitFlush finds it there.
    const int unwatched = buffer->FirstError([buffer](const BufferedRow& row) {
      return !row.hasCallback && !buffer->isWatched[row.part];
    });
    if (unwatched) table.flushErrors().Record(buffer->uid, unwatched, buffer->hasLostRows);
    // Must come before Done, which may give up the table's share. Buffers that were waiting for
    // this one are enqueued at once, without waiting for its callbacks.
    turns_.Arrived(buffer, &next);
    for (DbClntPutBuffer* b : next) Enqueue(b);
    left_.Remove(buffer);
    if (hasCallbacks) {
      // The rows are stored or have failed, but the buffer and its bytes are kept until
      // RunCallbacks has finished.
      buffer->state = DbClntPutBuffer::kArrived;
      arrived_.PushBack(buffer);
    } else {
      last = Done(buffer);
    }
    StateChanged(buffer);
  }
  if (hasCallbacks) {
    // The plain pointer stays valid, because buffer->self is held until RunCallbacks calls Done.
    AsyncTaskExecutor::Run([this, buffer] { RunCallbacks(buffer); });
  }
}

void TablePutsImpl::RunCallbacks(DbClntPutBuffer* buffer) {
  // Marks this thread for its whole run. AwaitMemory then doesn't block it, and flushes made by
  // callbacks don't wait for other callbacks.
  const RunsCallbacks here;
  const uint64_t schemaVersion = Table::Of(*inode_).schema().version();
  for (size_t i = 0; i < buffer->rows.size(); ++i) {
    const BufferedRow& row = buffer->rows[i];
    if (!row.hasCallback) continue;
    const bool isOurs = row.put->shouldBeFreedDuringFlush();  // callBack may destroy other puts
    if (row.encoded) {
      row.encoded->cb(row.encoded->cbarg, row.err);
    } else {
      row.put->setSchemaVn(schemaVersion);
      if (const MSIPutResponse* response = buffer->sender->response(i)) {
        row.put->ProcessMSIPutResponse(*response);
      }
      row.put->callBack(row.err);
    }
    if (isOurs) delete row.put;
  }

  // Declared before the lock, so it is destroyed after it, and the buffer is freed without mtx_.
  std::shared_ptr<DbClntPutBuffer> last;
  MutexLock lock(mtx_);
  arrived_.Remove(buffer);
  last = Done(buffer);
  StateChanged(buffer);
}

std::shared_ptr<DbClntPutBuffer> TablePutsImpl::Done(DbClntPutBuffer* buffer) {
  buffer->state = DbClntPutBuffer::kDone;
  flushedPutBytes_ -= buffer->bytesUsed;
  // Waiters in AwaitMemory need the total at or below the threshold, so they aren't woken earlier.
  if (memFullWaiters_ > 0 && flushedPutBytes_ <= MemoryThreshold()) memFullCv_.NotifyAll();
  return std::move(buffer->self);
}

// ---- Waiting

// A callback doesn't wait for callbacks, because it could be waiting for itself.
static bool HasToWait(const DbClntPutBuffer& buffer, const DbClntPutBufferWaiter& waiter) {
  // Relies on the order of the states: kFilling, kLeft, kArrived, kDone. A waiter that ignores
  // callbacks is content with kArrived.
  return buffer.state < (waiter.forCallbacks ? DbClntPutBuffer::kDone : DbClntPutBuffer::kArrived);
}

void TablePutsImpl::StateChanged(DbClntPutBuffer* buffer) {
  std::erase_if(buffer->waiters, [buffer](DbClntPutBufferWaiter* waiter) {
    if (HasToWait(*buffer, *waiter)) return false;
    // The waiter counts the buffers it still waits for, and the last one wakes it. It isn't
    // touched afterwards, because the waking may delete it, as in the AwaitFlush that takes a
    // callback.
    if (--waiter->count == 0) waiter->wakeup.WakeAll();
    return true;
  });
}

void TablePutsImpl::Await(DbClntPutBuffer* buffer, DbClntPutBufferWaiter* waiter) {
  // A buffer that has already got far enough isn't counted, so a count of zero means there is
  // nothing to wait for.
  if (!HasToWait(*buffer, *waiter)) return;
  buffer->waiters.push_back(waiter);
  ++waiter->count;
}

void TablePutsImpl::WaitBehind(DbClntPutBufferWaiter* waiter) {
  while (waiter->count > 0) waiter->wakeup.Wait(mtx_);
}

void TablePutsImpl::AwaitRange(uint64_t* flush, const StringRef& startKey, const StringRef& endKey,
                               DbClntPutBufferWaiter* waiter) {
  bool isDone = true;
  for (const BufferList* list : {&left_, &arrived_}) {
    for (DbClntPutBuffer* b = list->Front(); b; b = list->Next(b)) {
      // Buffers that left after the flush began are ignored: with *flush at 5, the buffer that
      // left as number 6 is passed over.
      if (b->leftAs > *flush || !HasToWait(*b, *waiter)) continue;
      // Set even for buffers outside the range, since another call with the same flush may ask for
      // their range.
      isDone = false;
      if (b->Overlaps(startKey, endKey)) Await(b, waiter);
    }
  }
  // Nothing of this flush is pending in any range. As numbers start at 1, later calls with 0 find
  // nothing to wait for.
  if (isDone) *flush = 0;
}

int TablePutsImpl::FlushPutBuffers() {
  uint64_t flush = StartFlush();
  AwaitFlush(&flush, {}, {});
  // Get leaves the errors recorded; apiCommonFlushPuts takes them afterwards.
  return Table::Of(*inode_).flushErrors().Get();
}

void TablePutsImpl::FlushRange(std::vector<StringRef> keys) {
  DbClntPutBufferWaiter waiter{.forCallbacks = false};
  MutexLock lock(mtx_);
  // Buffers in arrived_ don't matter here, because this waiter ignores callbacks.
  if (filling_.Empty() && left_.Empty()) return;
  lock.Unlock();
  std::sort(keys.begin(), keys.end(), StringRef::Less());  // there may be thousands
  lock.Lock();
  // Several users may have a buffer for the same key. Leaving takes a buffer out of the map, so
  // the inner loop ends.
  for (const StringRef& key : keys) {
    while (DbClntPutBuffer* const b = putbufMap_.FindOfAnyUser(key)) Leave(b);
  }
  for (DbClntPutBuffer* b = left_.Front(); b; b = left_.Next(b)) {
    // Finds the smallest key that isn't before the buffer's start. If that one is outside the
    // range, so are the others: with keys b and f, a buffer from c to e finds f and is skipped.
    const auto key = std::lower_bound(keys.begin(), keys.end(), b->startKey, StringRef::Less());
    if (key == keys.end() || !b->InRange(*key)) continue;
    Await(b, &waiter);
    inode_->client()->cidCache().NoteWaitingGet(b->tablet->fid_.cid);
  }
  WaitBehind(&waiter);
}

int TablePutsImpl::FlushPutBuffers(uint64_t streamId) {
  PutBatch batch;
  // Makes the flush wait for callbacks too, which is why arrived_ is searched as well.
  batch.hasCallbacks_ = true;
  {
    MutexLock lock(mtx_);
    for (const BufferList* list : {&arrived_, &left_, &filling_}) {
      for (DbClntPutBuffer* b = list->Front(); b; b = list->Next(b)) {
        if (b->HasStream(streamId)) batch.shares_.push_back({b->self});
      }
    }
  }
  return FlushSpecificPutBuffers(&batch, true);
}

uint64_t TablePutsImpl::StartFlush() {
  MutexLock lock(mtx_);
  LeaveAll();
  // Covers the buffers that have left up to now, including those of earlier flushes.
  return numLeft_;
}

bool TablePutsImpl::AwaitFlush(uint64_t* flush, const StringRef& startKey,
                               const StringRef& endKey) {
  DbClntPutBufferWaiter waiter{.forCallbacks = !RunsCallbacks::Here()};
  MutexLock lock(mtx_);
  AwaitRange(flush, startKey, endKey, &waiter);
  // Read before waiting, because the count is zero afterwards.
  const bool waits = waiter.count > 0;
  WaitBehind(&waiter);
  return waits;
}

bool TablePutsImpl::AwaitFlush(uint64_t* flush, const StringRef& startKey, const StringRef& endKey,
                               DispatchCallback cb, void* arg) {
  struct FlushWA {
    const DispatchCallback cb;
    void* const arg;
    DbClntPutBufferWaiter waiter{.forCallbacks = false};
    WaiterWA link = {};
  };
  std::unique_ptr<FlushWA> wa(new FlushWA{cb, arg});
  MutexLock lock(mtx_);
  AwaitRange(flush, startKey, endKey, &wa->waiter);
  // With false, the callback is never called, and the caller goes on by itself.
  if (wa->waiter.count == 0) return false;
  const auto arrived = [](void* flush, int) {
    const std::unique_ptr<FlushWA> done(static_cast<FlushWA*>(flush));
    done->cb(done->arg, 0);
  };
  // Added under the lock, so no buffer can finish between the search and this line. From here on
  // `arrived` owns the object and deletes it after the callback.
  wa->waiter.wakeup.Add(&wa->link, arrived, wa.get());
  wa.release();
  return true;
}

// ---- Batches

PutBatch::PutBatch() = default;
PutBatch::~PutBatch() { TablePutsImpl::GiveUp(this); }

void TablePutsImpl::GiveUp(PutBatch* batch) {
  // The batch is emptied first, while the shares keep their buffers alive during the loop.
  for (const PutBatch::Share& share : std::exchange(batch->shares_, {})) {
    if (!share.isWatched) continue;
    DbClntPutBuffer* const buffer = share.buffer.get();
    MutexLock lock(buffer->puts->mtx_);
    // Before arrival, it is enough to stop watching: Arrived then records an error of these rows
    // for the table. After arrival it has already left them out, so the error is recorded here.
    if (buffer->state < DbClntPutBuffer::kArrived) {
      buffer->isWatched[share.part] = false;
    } else if (const int err = buffer->FirstError([&share](const BufferedRow& row) {
                 return !row.hasCallback && row.part == share.part;
               })) {
      Table::Of(*buffer->inode).flushErrors().Record(buffer->uid, err, buffer->hasLostRows);
    }
  }
}

uint32_t TablePutsImpl::AddToBatch(DbClntPutBuffer* buffer, std::span<const BufferedRow> rows,
                                   PutBatch* batch) {
  if (!batch) return 0;
  auto& shares = batch->shares_;
  // Searches from the end, where the share added last is.
  auto share = std::find_if(shares.rbegin(), shares.rend(),
                            [&](const auto& s) { return s.buffer.get() == buffer; });
  if (share == shares.rend()) {
    shares.push_back({buffer->self, buffer->NewPart()});
    share = shares.rbegin();
  }
  for (const BufferedRow& row : rows) {
    (row.hasCallback ? batch->hasCallbacks_ : share->isWatched) = true;
  }
  // Rows with callbacks report their own errors, so a share with no other rows stays unwatched.
  buffer->isWatched[share->part] = share->isWatched;
  return share->part;
}

int TablePutsImpl::FlushSpecificPutBuffers(PutBatch* batch, bool shouldBlock) {
  int err = 0;
  {
    DbClntPutBufferWaiter waiter{.forCallbacks = batch->hasCallbacks_ && !RunsCallbacks::Here()};
    MutexLock lock(mtx_);
    for (const PutBatch::Share& share : batch->shares_) {
      // Buffers leave even without shouldBlock; the caller just doesn't wait for them.
      if (share.buffer->state == DbClntPutBuffer::kFilling) Leave(share.buffer.get());
      if (shouldBlock) Await(share.buffer.get(), &waiter);
    }
    WaitBehind(&waiter);
    for (PutBatch::Share& share : batch->shares_) {
      if (!shouldBlock) break;
      // These errors are returned to the caller, so GiveUp must not record them for the table too.
      // Without shouldBlock the shares stay watched, and GiveUp passes their errors on.
      share.isWatched = false;
      if (err == 0) {
        // Part 0 stands for all rows of the buffer. The share keeps the buffer alive, so its rows
        // can be read after Done.
        err = share.buffer->FirstError(
            [&share](const BufferedRow& row) { return share.part == 0 || row.part == share.part; });
      }
    }
  }
  // Called after the lock is released, because GiveUp takes it again and may free buffers.
  GiveUp(batch);
  return err;
}

int apiCommonFlushPuts(Inode* inode) {
  Table& table = Table::Of(*inode);
  // Failures of earlier flushes are reported first, and in that case nothing is flushed.
  if (table.flushErrors().Take()) {
    TRACE(Client, ERROR, "A background flush/put failed for table %s, aborting operation",
          inode->name()->c_str());
    return EIO;
  }
  TablePuts* const puts = table.putsIfAny();
  const int err = puts ? puts->FlushPutBuffers() : 0;
  // The error is returned now, so it is removed lest the next call report it again.
  if (err) table.flushErrors().Take();
  return err;
}

}  // namespace vexa::fs
