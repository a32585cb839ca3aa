/*
 * Collects rows until a size limit is reached and then goes through the write queue as one entry.
 * FlushWrite leaves in pauseMs what Free needs next: a pause, after which the buffer is queued
 * again, or the sign that it is done and the queue's reference can go. The sender is created once
 * and kept over these rounds, so each continues where the last one stopped.
 */
#include "fs/client/fileclient/cc/tables/puts/putbuffer.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/puts/iovbuffer.h"
#include "fs/client/fileclient/cc/tables/puts/putflusher.h"
#include "fs/client/fileclient/cc/tables/puts/putsender.h"
#include "fs/client/fileclient/cc/tables/puts/tableputs.h"
#include "fs/proto/security.pb.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {

// Members are initialized in the order of their declaration: `key` must stay before `keyHash`, and
// `encoded` before `hasCallback`.
BufferedRow::BufferedRow(ApiCommonPut* row, uint32_t uid)
    : put(row),
      key(row->getKey()),
      keyHash(MurmurHash64A(key.data(), static_cast<int>(key.size()), uid)),
      encoded(row->getARow()),
      hasCallback(encoded || IsAsyncPut(row->getType()) || IsBufferedPut(row->getType())),
      isRegular(!row->ondrelCompactionOp),
      isObject(row->IsMSIRequest()),
      makesVersionId(row->IsMSIGenerateVersionId()) {}

DbClntPutBuffer::DbClntPutBuffer(uint32_t owner, PutFlusher* flusher)
    : uid(owner), flusher_(flusher) {
  if (flusher_) flusher_->BufferTaken();
}

DbClntPutBuffer::~DbClntPutBuffer() {
  // As a member, the inode would otherwise be released after this body, when the client may
  // already be gone.
  inode.reset();
  if (flusher_) flusher_->BufferGone();  // the client may be destroyed now
}

static size_t TargetSize() {
  constexpr size_t TARGET_PUTBUFFER_SIZE = 128 * 1024;
  const int wanted = clientInitParams->dbPutBufSize;
  return wanted > 0 ? static_cast<size_t>(wanted) : TARGET_PUTBUFFER_SIZE;
}

bool DbClntPutBuffer::shouldFlush(size_t needed) const {
  if (bytesUsed + needed > IovBuffer::kMaxBytes) return true;
  // A large row may join the present rows: a buffer of its own would only cost another request.
  if (needed > TargetSize()) return hasLargeRow;
  // With the default of 131072 bytes, a buffer that has 100000 takes 31072 more, but not 31073.
  return bytesUsed + needed > TargetSize();
}

uint32_t DbClntPutBuffer::NewPart() {
  // Part 0 exists from the start, so the first call returns 1.
  isWatched.push_back(false);
  return static_cast<uint32_t>(isWatched.size() - 1);
}

void DbClntPutBuffer::AddRows(std::span<const BufferedRow> added, size_t size, uint32_t part) {
  bytesUsed += size;
  hasLargeRow |= size > TargetSize();
  for (const BufferedRow& row : added) {
    rows.push_back(row);
    rows.back().part = part;
    hasRegularPuts |= row.isRegular;
    if (row.encoded && !HasStream(row.encoded->streamId)) streams.push_back(row.encoded->streamId);
  }
}

bool DbClntPutBuffer::InRange(const StringRef& key) const {
  return vexa::fs::InRange(startKey, endKey, key);
}

bool DbClntPutBuffer::Overlaps(const StringRef& start, const StringRef& end) const {
  // The end isn't part of a range: c to f and f to k don't overlap.
  return (end.empty() || end.gt(startKey)) && (endKey.empty() || start.lt(endKey));
}

bool DbClntPutBuffer::HasStream(uint64_t streamId) const {
  return std::find(streams.begin(), streams.end(), streamId) != streams.end();
}

WriteBuffer::Target DbClntPutBuffer::ChooseTarget() {
  if (!sender) sender = std::make_unique<PutSender>(this);
  return {inode->client(), sender->ChooseContainer()};
}

int DbClntPutBuffer::FlushWrite(JniEnvSlot) {
  pauseMs = puts->Send(this);
  return 0;
}

void DbClntPutBuffer::Free(JniEnvSlot) {
  // inQueue keeps its reference, so the buffer stays alive during the pause.
  if (pauseMs != PutSender::kDone) return g_WriteQueue.EnqAfter(pauseMs, this);
  // This may be the last reference.
  const std::shared_ptr<DbClntPutBuffer> last = std::move(inQueue);
}

}  // namespace vexa::fs
