/*
 * Decides when a buffer of written data must go out, recycles buffers through a process-wide pool
 * and sends each one's blocks to the chunk's server. Allocate settles the chunk's id and the
 * credentials before it hands out a buffer to fill. When a WriteTurn comes up, it takes the file's
 * oldest buffer for its container, lets FlushWrite send it and report the result to InodeWrites,
 * and then returns it with Free. That order matters: the buffer holds the reference that keeps the
 * file, and through it the client, alive until Free.
 */
#include "fs/client/fileclient/cc/data/wbuffer.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/common/compressor.h"
#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

// A request carries one fid, one offset and one byte count, so a buffer can hold just one unbroken
// run of bytes in one chunk.
bool FlushRequired(const BufferFill& fill, const ChunkSlice& slice, bool endsAtBlocks) {
  if (fill.chunkIdx != slice.chunkIdx || fill.inPrimaryFid != slice.inPrimaryFid) return true;
  if (fill.endOffset != slice.offset) return true;
  // With 8 KiB blocks, a buffer that ends at 12288 has half a block at its end. If that can't be
  // completed later, the buffer goes out as it is.
  if (endsAtBlocks && fill.endOffset % kPageSize != 0) return true;
  // Compression may not make the data smaller.
  return fill.wireLen + slice.length > WriteBlocks::kMaxWireLen ||
         fill.fileBytes + slice.length > kMaxBufferedBytes;
}

// Data that compresses well stops at 512 KiB of file bytes while its wire length is still small;
// plain data may meet the wire limit first, once another whole page wouldn't fit.
bool IsFull(const BufferFill& fill) {
  return fill.wireLen + kPageSize > WriteBlocks::kMaxWireLen || fill.fileBytes >= kMaxBufferedBytes;
}

// ---- The pool

namespace {

struct BufferPool {
  // A limit for idle buffers only: Free deletes a buffer that finds this many in the pool.
  static constexpr size_t kKept = 1024;

  Mutex availMtx;  // innermost
  std::vector<VexClntWriteBuffer*> avail VEXA_GUARDED_BY(availMtx);
  std::atomic<int> numUsed{0};
};
BufferPool& pool = *new BufferPool;  // flushers use it while the process exits

VexClntWriteBuffer* TakeFree() {
  MutexLock lock(pool.availMtx);
  if (pool.avail.empty()) return nullptr;
  VexClntWriteBuffer* const buffer = pool.avail.back();
  pool.avail.pop_back();
  return buffer;
}

// False when the pool has enough.
bool Keep(VexClntWriteBuffer* buffer) {
  MutexLock lock(pool.availMtx);
  if (pool.avail.size() >= BufferPool::kKept) return false;
  pool.avail.push_back(buffer);
  return true;
}

// The algorithm for the file's data, if it is compressed at all.
uint8_t CompressorFor(VexClient& client, uint8_t type) {
  // Types above LZF need the newer write procedure, as WriteChunkOp::PrepareTry refuses them for
  // the old one. Whether blocks get compressed at all is decided by the caller of
  // WriteBlocks::Add.
  const bool isNewer = type > CompressionType::LZF && type <= CompressionType::MaxVal;
  return isNewer && client.UseMCProc() ? type : uint8_t{CompressionType::LZF};
}

}  // namespace

VexClntWriteBuffer::VexClntWriteBuffer() : creds_(std::make_unique<CredentialsMsg>()) {}
VexClntWriteBuffer::~VexClntWriteBuffer() = default;

int VexClntWriteBuffer::NumUsed() { return pool.numUsed.load(std::memory_order_relaxed); }

// Resets only the file and two flags. A pooled buffer may carry other values from its last use, so
// the caller must set what it relies on.
VexClntWriteBuffer* VexClntWriteBuffer::Take(Inode* inode) {
  VexClntWriteBuffer* buffer = TakeFree();
  if (!buffer) buffer = new VexClntWriteBuffer;
  pool.numUsed.fetch_add(1, std::memory_order_relaxed);
  inode->client()->idleFlusher().BufferTaken();
  buffer->inode_ = InodeRef::Share(inode);
  buffer->wanted_ = buffer->isUrgent_ = false;
  return buffer;
}

VexClntWriteBuffer* VexClntWriteBuffer::Allocate(Inode* inode, uint64_t pos,
                                                 const ChunkSlice& slice,
                                                 const WrittenAs& writtenAs, bool mayWait,
                                                 int* err) {
  VexClient& client = *inode->client();
  ChunkFid chunk;
  if (mayWait) {
    *err = client.fidmap().GetFidForOffset(inode, pos, true, &chunk, nullptr);
  } else {
    // Both checks do without waiting. EINPROGRESS then tells the caller to come again with
    // `mayWait`.
    const bool isReady = !client.MustAskForUser(writtenAs.user.get()) &&
                         client.fidmap().TryGetFidForOffset(inode, pos, true, &chunk, nullptr);
    *err = isReady ? 0 : EINPROGRESS;
  }
  if (*err) return nullptr;
  VexClntWriteBuffer* const buffer = Take(inode);
  *err = client.AddCredentials(buffer->creds_.get(), {.user = writtenAs.user});
  if (*err) {
    // Free needs `inode_`, which Take has set, and also undoes the count of used buffers.
    buffer->Free();
    return nullptr;
  }
  buffer->writtenAs_ = writtenAs;
  buffer->fid_ = chunk.fid;
  buffer->chunkIdx_ = slice.chunkIdx;
  buffer->inPrimaryFid_ = slice.inPrimaryFid;
  const uint8_t type = writtenAs.compressorType.value_or(inode->fattr().compressorType);
  // Blocks are marked as staying plain only if this write itself asked for OFF; the file's own
  // setting doesn't count here.
  buffer->blocks_.Start(CompressorFor(client, type), slice.offset,
                        writtenAs.compressorType == CompressionType::OFF);
  buffer->state_ = kFilling;
  buffer->start_ = buffer->end_ = pos;
  return buffer;
}

void VexClntWriteBuffer::Free() {
  blocks_.Clear();
  writtenAs_ = {};
  // Fetched first, because the way to the client leads through `inode_`. Once Keep has succeeded,
  // another thread may already be using this buffer, so only locals are touched after it.
  IdleFlusherList& idleFlusher = inode_->client()->idleFlusher();
  inode_.reset();
  pool.numUsed.fetch_sub(1, std::memory_order_relaxed);
  if (!Keep(this)) delete this;
  idleFlusher.BufferGone();  // from here on the client may be released
}

BufferFill VexClntWriteBuffer::fill() const {
  return {.chunkIdx = chunkIdx_,
          .inPrimaryFid = inPrimaryFid_,
          .endOffset = blocks_.end(),
          .fileBytes = blocks_.fileBytes(),
          .wireLen = blocks_.wireLen()};
}

// ---- Sending

int VexClntWriteBuffer::Send() {
  VexClient& client = *inode_->client();
  WriteChunkOp op;
  op.inode = inode_.get();
  op.user = writtenAs_.user;
  op.fid = fid_;
  op.offsetInPrimary = start_;
  op.blocks = &blocks_;
  op.creds = creds_.get();
  op.isBuffered = state_ != kInline;
  for (Fid gone;;) {
    int err = op.Wait(client);
    // Ends when the id looked up is the one just refused. If A is stale and the map now gives B, B
    // is tried; if it gives A again, the second ESTALE is returned.
    if (err != ESTALE || op.fid == gone) return err;
    // The chunk may have been cut off or replaced.
    gone = op.fid;
    ChunkFid chunk;
    // Without this the map could answer with the same stale id from memory.
    client.fidmap().ClearEntryForOffset(inode_.get(), start_);
    err = client.fidmap().GetFidForOffset(inode_.get(), start_, true, &chunk, nullptr);
    if (err) return err;
    op.fid = chunk.fid;
  }
}

// For older servers. The data may need more room than before, and so more requests.
int VexClntWriteBuffer::SendAsLzf() {
  // Must come before unpacking: the new blocks get new checksums, which would hide damage done to
  // the old ones.
  if (!blocks_.VerifyCRCWriteReq(*inode_, fid_)) return EIO;
  const bool compress = blocks_.IsCompressed();
  std::vector<uint8_t> bytes = blocks_.Unpack();
  const iovec iov = {bytes.data(), bytes.size()};
  IovReader data(&iov);
  const uint64_t end = blocks_.end();
  int err = 0;
  for (uint64_t at = blocks_.offset(); err == 0 && at < end; at = blocks_.end()) {
    // Counts plain bytes, so the part fits even if nothing can be compressed. A start inside a
    // cluster shortens it by the bytes that precede it there.
    const uint64_t most = WriteBlocks::kMaxWireLen - at % WriteBlocks::kClusterSize;
    // Start drops the old blocks, which is why their bytes, end and compression were saved above.
    // The bytes are copied in, not referenced.
    blocks_.Start(CompressionType::LZF, at, writtenAs_.compressorType == CompressionType::OFF);
    blocks_.Add(&data, static_cast<uint32_t>(std::min(most, end - at)), compress, false);
    err = Send();
  }
  return err;
}

int VexClntWriteBuffer::FlushWrite() {
  const ActAs as(writtenAs_.user);
  InodeWrites& writes = inode_->writes();
  // After a failure, further data would only leave a gap.
  int err = writes.wbufErr();
  if (err == 0) {
    err = Send();
    // ENOSYS for LZF data is final, since there is no simpler form to fall back to.
    if (err == ENOSYS && !blocks_.IsLzf()) err = SendAsLzf();
    if (err) {
      TRACE_FAILURE(Client, err, "FlushWrite failed: File %s, error: %s(%d), off %lu, fid %u.%u.%u",
                    inode_->name()->c_str(), strerror(err), err, start_, fid_.cid, fid_.cinum,
                    fid_.uniq);
    }
  }
  // Reached after success, failure and a skipped send alike, so InodeWrites learns the outcome of
  // each buffer.
  writes.MarkBufferClean(this, err);
  return err;
}

int WriteTurn::FlushWrite(JniEnvSlot) {
  // This may be another buffer than the one this turn was queued for; that one is left to another
  // turn.
  VexClntWriteBuffer* const buffer = inode_->writes().BeginOldest(cid_);
  inode_.reset();  // the client may be released once the last buffer is free
  const int err = buffer->FlushWrite();
  buffer->Free();
  return err;
}

}  // namespace vexa::fs
