// Puts rows into the buffers.
#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <utility>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/iovbuffer.h"
#include "fs/client/fileclient/cc/tables/puts/putflusher.h"
#include "fs/client/fileclient/cc/tables/puts/tableputs.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

// Puts rows into the filling buffer of their user and tablet, creating that buffer when there is
// none that fits. PutRow and PutRowMut go through Admit, which waits when too much is on its way;
// TryPutRow takes similar steps but returns false where Admit would wait. Both search under mtx_,
// release it to create a buffer, and search again before Enter links the new one into the map, the
// feed and the lists. AddRows then adds the rows and counts their bytes. The memory limits are
// checked only when a new buffer is needed.
TablePuts* Table::putsIfAny() const { return static_cast<TablePuts*>(extensions_.Get(kPuts)); }

TablePuts& Table::puts() {
  if (TablePuts* const puts = putsIfAny()) return *puts;
  // Created on first use. Callers that only flush ask putsIfAny instead, so that a flush creates
  // nothing.
  return static_cast<TablePuts&>(*extensions_.Set(kPuts, std::make_unique<TablePutsImpl>(inode_)));
}

size_t TablePutsImpl::MemoryThreshold() {
  constexpr size_t PUT_BUFFER_MEMORY_THRESHOLD = 32;
  const int wanted = clientInitParams->dbPutThresholdMB;
  // Shifting by 20 turns MiB into bytes, so the default of 32 gives 33554432. Filling bytes and
  // flushed bytes are each compared with this limit separately, so a table can hold about twice as
  // much.
  return (wanted > 0 ? static_cast<size_t>(wanted) : PUT_BUFFER_MEMORY_THRESHOLD) << 20;
}

int TablePutsImpl::PutRow(ApiCommonPut* row, size_t size, PutBatch* batch, bool canWaitForFlush) {
  uint32_t uid = 0;
  if (const int err = inode_->client()->GetCallerUid(&uid)) return err;
  const BufferedRow one(row, uid);
  return Admit({&one, 1}, uid, size, batch, canWaitForFlush);
}

int TablePutsImpl::PutRowMut(const std::vector<ApiCommonPut*>& rows, size_t size, PutBatch* batch) {
  // Admit reads rows.front(), so it must not get an empty list.
  if (rows.empty()) return 0;
  uint32_t uid = 0;
  if (const int err = inode_->client()->GetCallerUid(&uid)) return err;
  std::vector<BufferedRow> all;
  all.reserve(rows.size());
  for (ApiCommonPut* row : rows) {
    all.emplace_back(row, uid);
    // Marks all rows but the first: three rows get false, true, true. Admit picks the buffer by
    // the first key alone, so the rows must all belong to one tablet.
    all.back().joinsFormer = all.size() > 1;
  }
  return Admit(all, uid, size, batch, true);
}

int TablePutsImpl::Admit(std::span<const BufferedRow> rows, uint32_t uid, size_t size,
                         PutBatch* batch, bool canWaitForFlush) {
  const StringRef& key = rows.front().key;
  if (size > IovBuffer::kMaxBytes) {
    char text[128];
    TRACE(Client, ERROR, "Skipping a large row for table %s, key = %s, size = %zu, limit = %zu",
          inode_->name()->c_str(), DumpPrintableString(key.view(), text, sizeof(text)), size,
          IovBuffer::kMaxBytes + 1);
    return E2BIG;
  }
  Table& table = Table::Of(*inode_);
  // A failure of an earlier background flush is reported here, to the next put of the same uid.
  // Take consumes it, and the new row isn't buffered.
  if (table.flushErrors().any() && table.flushErrors().Take(uid)) {
    TRACE(Client, ERROR, "A background flush/put failed for table %s, aborting operation",
          inode_->name()->c_str());
    return EIO;
  }

  std::shared_ptr<DbClntPutBuffer> fresh;  // if it isn't needed, it is freed without the lock
  MutexLock lock(mtx_);
  DbClntPutBuffer* buffer = SearchPutBuffer(rows, uid, size);
  if (!buffer) {
    // The order matters: a buffer that leaves here moves its bytes to flushedPutBytes_, which
    // AwaitMemory then checks. Without canWaitForFlush only the wait for the queue is skipped.
    LimitUnflushedBytes();
    AwaitMemory();
    lock.Unlock();
    if (canWaitForFlush) AwaitQueue();
    // Runs without the lock, because looking up credentials, tablet and schema may wait.
    if (const int err = CreatePutBuffer(key, uid, &fresh)) return err;
    lock.Lock();
    buffer = SearchPutBuffer(rows, uid, size);  // another thread may have created one
    if (!buffer) buffer = Enter(std::move(fresh), key);
  }
  AddRows(buffer, rows, size, batch);
  return 0;
}

bool TablePutsImpl::TryPutRow(ApiCommonPut* row, size_t size, PutBatch* batch) {
  uint32_t uid = 0;
  // Get leaves a recorded error in place, so a later PutRow can still report it. When this method
  // returns false, the row wasn't added, but another buffer may have left.
  if (size > IovBuffer::kMaxBytes || inode_->client()->GetCallerUid(&uid) ||
      Table::Of(*inode_).flushErrors().Get(uid)) {
    return false;
  }
  const BufferedRow one(row, uid);
  std::shared_ptr<DbClntPutBuffer> fresh;
  MutexLock lock(mtx_);
  DbClntPutBuffer* buffer = SearchPutBuffer({&one, 1}, uid, size);
  if (!buffer) {
    LimitUnflushedBytes();
    if (flushedPutBytes_ > MemoryThreshold()) return false;
    lock.Unlock();
    // CreatePutBuffer comes last, so it runs only if the checks before it found that it needn't
    // wait.
    if (g_WriteQueue.IsFull() || !CanCreatePutBufferNow(one.key) ||
        CreatePutBuffer(one.key, uid, &fresh)) {
      return false;
    }
    lock.Lock();
    buffer = SearchPutBuffer({&one, 1}, uid, size);
    if (!buffer) buffer = Enter(std::move(fresh), one.key);
  }
  AddRows(buffer, {&one, 1}, size, batch);
  return true;
}

void TablePutsImpl::AddRows(DbClntPutBuffer* buffer, std::span<const BufferedRow> rows, size_t size,
                            PutBatch* batch) {
  // Must be looked up before the rows are added, because the list follows from bytesUsed. A buffer
  // that grows from 8000 to 8500 bytes moves from list 0 to list 1.
  SizeList& formerBucket = SizeBucket(*buffer);
  buffer->AddRows(rows, size, AddToBatch(buffer, rows, batch));
  // LeaveNow subtracts bytesUsed from this total, so buffer->AddRows has to raise bytesUsed by
  // exactly this size.
  unflushedPutBytes_ += size;
  if (SizeList& bucket = SizeBucket(*buffer); &bucket != &formerBucket) {
    formerBucket.Remove(buffer);
    bucket.PushFront(buffer);
  }
}

// Whether the calling thread acts with the groups of this buffer, which has the same uid. Null is
// the client's own user.
static bool HasSameGroups(const DbClntPutBuffer& buffer) {
  if (!buffer.user) return true;
  const IdentityRef user = ThreadUser();
  return !user || user == buffer.user || HasSameGroups(*user, *buffer.user);
}

DbClntPutBuffer* TablePutsImpl::SearchPutBuffer(std::span<const BufferedRow> rows, uint32_t uid,
                                                size_t size) {
  DbClntPutBuffer* const buffer = putbufMap_.Lookup(rows.front().key, uid);
  if (!buffer) return nullptr;
  // A row that is an object never joins an existing buffer, and a buffer for an object takes no
  // further rows.
  if (!rows.front().isObject && !buffer->isForObject() && !buffer->shouldFlush(size) &&
      HasSameGroups(*buffer)) {
    return buffer;
  }
  // The unsuitable buffer leaves first, so its older rows are ahead of those that go to its
  // successor.
  Leave(buffer);
  return nullptr;
}

bool TablePutsImpl::CanCreatePutBufferNow(const StringRef& key) {
  Table& table = Table::Of(*inode_);
  // Checks the three things for which CreatePutBuffer might have to wait: the user, the schema and
  // the tablet.
  return !inode_->client()->MustAskForUser(ThreadUser().get()) && table.schema().Get() &&
         table.tablets().Find(key);
}

int TablePutsImpl::CreatePutBuffer(const StringRef& key, uint32_t uid,
                                   std::shared_ptr<DbClntPutBuffer>* result) {
  VexClient& client = *inode_->client();
  Table& table = Table::Of(*inode_);
  auto buffer = std::make_shared<DbClntPutBuffer>(uid, &PutFlusher::Of(client));
  // Remembered because a flusher's thread sends the buffer later, and Send then acts as this user.
  buffer->user = ThreadUser();
  buffer->creds = std::make_unique<CredentialsMsg>();
  if (const int err = client.AddCredentials(buffer->creds.get())) {
    TRACE(Client, ERROR, " CreatePutBuffer: table: %s, failed to add credentials, rc %d",
          inode_->name()->c_str(), err);
    return err;
  }
  if (const int err = table.tablets().GetTabletEntry(key, &buffer->tablet)) {
    TRACE(Client, ERROR, " CreatePutBuffer: table: %s, failed to get tablet entry rc %d",
          inode_->name()->c_str(), err);
    return err;
  }
  SchemaRef schema;
  if (const int err = GetSchema(&table, &schema)) {
    char text[64];
    TRACE(Client, ERROR, "Failed to create put buffer -- table: %s, key %s, schema: rc %d",
          inode_->name()->c_str(), DumpPrintableString(key.view(), text, sizeof(text)), err);
    return err;
  }
  buffer->isJson = schema->json;
  // In such a table, a key like "t1:0005" has a feed size of 2, and its buffer covers only the
  // part of the tablet with that feed. A key without ':' gives 0 and gets an ordinary buffer for
  // the whole tablet.
  buffer->isOndrel = schema->ondrel && GetOndrelTopicFeedSize(key) > 0;
  if (buffer->isOndrel) {
    GetOndrelStartAndEndKeyForPutBuffer(buffer->tablet->startKey_, buffer->tablet->endKey_, key,
                                        &buffer->startKey, &buffer->endKey);
  } else {
    buffer->startKey = buffer->tablet->startKey_;
    buffer->endKey = buffer->tablet->endKey_;
  }
  buffer->puts = this;
  // The buffer keeps a reference to the inode, since `puts` is a plain pointer.
  buffer->inode = InodeRef::Share(inode_);
  *result = std::move(buffer);
  return 0;
}

DbClntPutBuffer* TablePutsImpl::Enter(std::shared_ptr<DbClntPutBuffer> fresh,
                                      const StringRef& key) {
  DbClntPutBuffer* const buffer = fresh.get();
  // Overlaps exist after a tablet was split or merged.
  while (DbClntPutBuffer* const old = putbufMap_.FindOverlap(*buffer)) Leave(old);
  putbufMap_.Insert(buffer);
  if (buffer->isOndrel) turns_.JoinFeed(buffer, key);
  // Set under the lock rather than at construction, so filling_ stays sorted by time. FlushOld
  // relies on this to stop early.
  buffer->ctimeMs = clk::MonoMs();
  buffer->self = std::move(fresh);
  // The flusher knows only tables with filling buffers. This test has to precede PushBack;
  // LeaveNow undoes the registration when the list becomes empty.
  if (filling_.Empty()) PutFlusher::Of(*inode_->client()).Append(this);
  filling_.PushBack(buffer);
  SizeBucket(*buffer).PushFront(buffer);
  return buffer;
}

void TablePutsImpl::LimitUnflushedBytes() {
  if (unflushedPutBytes_ <= MemoryThreshold()) return;
  DbClntPutBuffer* largest = nullptr;
  // Goes from the list of the largest buffers down. Sizes within a list aren't compared, so the
  // choice is exact only to 8 KiB, or less exact in the last list. Buffers whose feed would hold
  // them back are passed over, as leaving wouldn't get them sent yet; if no other is found, none
  // leaves.
  for (size_t i = pbufBucketBySize_.size(); i-- > 0 && !largest;) {
    largest = pbufBucketBySize_[i].Front();
    while (largest && !PutTurns::MayLeave(*largest)) largest = SizeList::Next(largest);
  }
  if (largest) Leave(largest);
}

void TablePutsImpl::AwaitMemory() {
  const size_t threshold = MemoryThreshold();
  // Only flushers and callbacks make room.
  if (flushedPutBytes_ <= threshold || WriteQueue::OnFlusher() || RunsCallbacks::Here()) return;
  const int64_t beganMs = clk::MonoMs();
  // Done notifies only if this count is above zero, so it is raised before Wait releases the lock.
  ++memFullWaiters_;
  while (flushedPutBytes_ > threshold) memFullCv_.Wait(mtx_);
  --memFullWaiters_;
  TraceWait("flushedPutBytes to go below PUT_BUFFER_MEMORY_THRESHOLD", beganMs);
}

void TablePutsImpl::AwaitQueue() {
  if (!g_WriteQueue.IsFull()) return;
  const int64_t beganMs = clk::MonoMs();
  g_WriteQueue.Wait();
  TraceWait("background threads", beganMs);
}

void TablePutsImpl::TraceWait(const char* what, int64_t beganMs) const {
  const int slowMs = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  const int64_t ms = clk::MonoMs() - beganMs;
  // A threshold of zero or less turns these traces off.
  if (slowMs <= 0 || ms < slowMs) return;
  const Fid& fid = inode_->primaryFid();
  TRACE_SLOW(Client, "Waiting for %s for table %s with fid %u.%u.%u took %" PRId64 " ms", what,
             inode_->name()->c_str(), fid.cid, fid.cinum, fid.uniq, ms);
}

TablePutsImpl::SizeList& TablePutsImpl::SizeBucket(const DbClntPutBuffer& buffer) {
  // 20000 bytes give list 2. 200000 bytes would give 24, which is capped to 16, the last list.
  return pbufBucketBySize_[std::min(buffer.bytesUsed / 8192, pbufBucketBySize_.size() - 1)];
}

}  // namespace vexa::fs
