/*
 * Collects written data in buffers and sends them so that overlapping bytes arrive in the order of
 * the writes. WriteSome cuts a write into slices; Begin finds a buffer for each, the data is added
 * without the lock, and End leaves the buffer open or completes it. Complete holds back a buffer
 * that meets an older one and queues the others. MarkBufferClean takes out what has arrived,
 * queues held buffers that are free now and wakes waiters. Ages give the order, and mtx_ guards
 * the list and the states. Errors of data sent later stay with the file for the next calls.
 */
#include "fs/client/fileclient/cc/data/inodewrite.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {
namespace {

constexpr uint64_t kToEnd = std::numeric_limits<uint64_t>::max();

// The buffers of all files may fill the shared segment, but not take much more memory than that:
// data that waits for long has left the processor's caches before it is sent.
int MaxBuffers() {
  constexpr int kMost = 500;
  constexpr int kPagesEach = WriteBlocks::kMaxWireLen / kPageSize + 2;
  // Pages for 120 buffers give a limit of 120, and pages for 900 give 500. A segment too small for
  // one buffer gives 0 and doesn't count.
  const int fit = shmem.TotalPages() / kPagesEach;
  return fit == 0 ? kMost : std::min(fit, kMost);
}
// Every file may have this many buffers. They keep its server busy, and however many other files
// there are, a write waits only for buffers of its own file.
constexpr uint32_t kBuffersOfFile = 8;
// Thousands of files may wait for their servers. From so many buffers in all, each file has two.
constexpr int kManyBuffers = 1500;

// Whether both users have the same rights on servers.
bool IsSameUser(const IdentityRef& a, const IdentityRef& b) {
  // Two missing users are the same; a missing and a present one are not.
  if (a == b) return true;
  return a && b && a->uid == b->uid && HasSameGroups(*a, *b) &&
         a->encryptedImpersonationMsg == b->encryptedImpersonationMsg;
}

constexpr uint32_t kSetIdBits = 06000;

// A program mustn't run as its owner any more once somebody else has written to it. The write goes
// on even if this fails.
void DropSetIdBits(Inode* inode, uint32_t mode) {
  VexClntFileAttr attr;
  attr.mask = ModeBit | ServerMtimeBit | ServerCtimeBit;
  // Clears set-user-ID and set-group-ID: 04755 becomes 0755.
  attr.mode = mode & ~kSetIdBits;
  SetAttr(*inode->client(), inode->primaryFid(), attr, true, false, nullptr);
}

}  // namespace

InodeWrites* Inode::writesIfAny() const { return static_cast<InodeWrites*>(extension(kWrites)); }

InodeWrites& Inode::writes() {
  if (InodeWrites* const writes = writesIfAny()) return *writes;
  return static_cast<InodeWrites&>(*SetExtension(kWrites, std::make_unique<InodeWrites>(this)));
}

// ---- Writing

int64_t InodeWrites::WriteBuffered(const WriteArgs& args) {
  uint32_t done = 0;
  const int err = WriteSome(args, true, &done);
  return err ? -int64_t{err} : int64_t{done};
}

// Returns 0 or a positive errno. The count in done is both input and output. With mayWait false,
// EINPROGRESS means that the rest would have to wait: call again with the same arguments and the
// same count.
int InodeWrites::WriteSome(const WriteArgs& args, bool mayWait, uint32_t* done) {
  size_t given = 0;
  for (int i = 0; i < args.numIov; ++i) given += args.iov[i].iov_len;
  if (given < args.length || args.startOff > INT64_MAX) return EINVAL;
  if (args.length == 0) return 0;
  const bool isInline = args.flushInline || clientInitParams->flushInline;
  if (isInline && !mayWait) return EINPROGRESS;
  // An inline buffer is sent before the call returns, so it may refer to the caller's memory.
  // Other buffers outlive the call.
  const bool byReference = isInline && !g_clientSettings.fastLocalDirectIO;

  const WrittenAs writtenAs = {args.user ? args.user : ThreadUser(), args.compressorType};
  // CheckRight asks for the thread's user, so the write's user has to be set first. On a worker
  // thread that matters.
  const ActAs as(writtenAs.user);
  const VexClntFileAttr attr = inode_->fattr();
  if (const int err = CheckRight(attr, mayWait)) return err;
  // Subtracting avoids an overflow: with a length of 11, a start of INT64_MAX - 10 is refused,
  // while a length of 10 just fits.
  if (args.startOff > uint64_t{INT64_MAX} - args.length) return EFBIG;
  if (attr.mode & kSetIdBits) {
    if (!mayWait) return EINPROGRESS;
    DropSetIdBits(inode_, attr.mode);
  }
  const bool compress =
      args.compressorType ? *args.compressorType != CompressionType::OFF : attr.canCompress;
  const FileLayout layout = LayoutOf(attr);
  IovReader data(args.iov);
  // After an earlier attempt, moves past the bytes already taken. One call of Next may yield less
  // than asked, hence the loop.
  for (uint32_t skip = *done; skip > 0;) skip -= static_cast<uint32_t>(data.Next(skip).iov_len);

  while (*done < args.length) {
    if (const int err = wbufErr()) return err;
    const uint64_t pos = args.startOff + *done;
    ChunkSlice slice = SliceAt(layout, pos, args.length - *done);
    // This much plain data fits into a buffer of its own; otherwise go cluster by cluster.
    const uint64_t most = isInline ? WriteBlocks::kMaxWireLen : WriteBlocks::kClusterSize;
    // Ends the slice at a cluster's border at the latest. If clusters had 64 KB, a buffered slice
    // at 100 KB in the chunk would get at most 28 KB.
    slice.length = std::min(slice.length, most - slice.offset % WriteBlocks::kClusterSize);
    const Range range = {pos, pos + slice.length};

    VexClntWriteBuffer* buffer = nullptr;
    if (!isInline) {
      MutexLock lock(mtx_);
      // Tries the open buffer before allocating, since Allocate may wait and so can't run under
      // the lock.
      buffer = Begin(range, slice, writtenAs, nullptr);
    }
    if (!buffer) {
      if (IsThrottled()) {
        if (!mayWait) return EINPROGRESS;
        // Much may have changed during the wait, so the slice starts over with a look at the
        // file's error.
        Throttle();
        continue;
      }
      int err;
      VexClntWriteBuffer* const fresh =
          VexClntWriteBuffer::Allocate(inode_, pos, slice, writtenAs, mayWait, &err);
      if (!fresh) {
        if (!mayWait) return EINPROGRESS;
        // What the file already has is sent before the failure is reported. Unlike FlushBuffers,
        // this doesn't wait for behind_.
        Flush(0);
        return err;
      }
      MutexLock lock(mtx_);
      // The lock was free during the allocation, so another writer may have left an open buffer
      // that takes this slice. Then the fresh one goes back unused.
      buffer = Begin(range, slice, writtenAs, fresh);
      lock.Unlock();
      if (buffer != fresh) fresh->Free();
    }
    const auto length = static_cast<uint32_t>(slice.length);
    // Runs without the lock. Begin has taken the buffer out of wbuf_, so no other writer can add
    // to it meanwhile.
    buffer->blocks_.Add(&data, length, compress, byReference);
    *done += length;
    if (!isInline) {
      End(buffer, *done == args.length);
    } else if (const int err = SendInline(buffer, pos)) {
      return err;
    }
  }
  return 0;
}

bool InodeWrites::CanTake(const VexClntWriteBuffer& open, const Range& range,
                          const ChunkSlice& slice, const WrittenAs& writtenAs) {
  const bool endsAtBlocks = !clientInitParams->aggregateWrites || clientInitParams->flushUnaligned;
  // A buffer has one user and one compressor, so a slice with others needs its own.
  if (FlushRequired(open.fill(), slice, endsAtBlocks) ||
      !IsSameUser(open.writtenAs_.user, writtenAs.user) ||
      open.writtenAs_.compressorType != writtenAs.compressorType) {
    return false;
  }
  // No buffer reaches beyond maxEnd_, so plain appends are spared the search.
  if (range.start >= maxEnd_) return true;
  // A younger buffer with the same bytes would overwrite them.
  for (const VexClntWriteBuffer* b = buffers_.Front(); b; b = buffers_.Next(b)) {
    // Say the open buffer has age 3 and one of age 5 has the same bytes: added to the older one,
    // the new data would be replaced when 5 arrives. Overlaps with older buffers are refused as
    // well, so a buffer begun without mayOverlap_ stays free of them.
    if (b != &open && range.Meets(*b)) return false;
  }
  return true;
}

// Call it with mtx_ held. Returns null if the open buffer can't take the slice and there is no
// fresh one; the open buffer has been completed by then.
VexClntWriteBuffer* InodeWrites::Begin(const Range& range, const ChunkSlice& slice,
                                       const WrittenAs& writtenAs, VexClntWriteBuffer* fresh) {
  VexClntWriteBuffer* buffer = wbuf_;
  if (buffer && CanTake(*buffer, range, slice, writtenAs)) {
    wbuf_ = nullptr;
  } else {
    if (buffer) Complete(buffer);
    if (!fresh) return nullptr;
    buffer = fresh;
    buffer->mayOverlap_ = range.start < maxEnd_;
    buffer->openedMs_ = clk::MonoMs();
    Append(buffer);
  }
  buffer->state_ = VexClntWriteBuffer::kFilling;
  buffer->end_ = range.end;
  maxEnd_ = std::max(maxEnd_, range.end);
  // Version and size change before the data is in the buffer. Whoever looks for older buffers in
  // this range finds this one as kFilling and waits for it.
  inode_->incrVersion(range.start);
  inode_->set_filesize(range.end);
  return buffer;
}

void InodeWrites::Append(VexClntWriteBuffer* buffer) {
  // Ages grow along the list, which lets PushOut stop at the first buffer that isn't older.
  buffer->age_ = nextAge_++;
  if (buffers_.Empty()) {
    inode_->client()->idleFlusher().Append(this);
  }
  buffers_.PushBack(buffer);
  inode_->wbufCount.fetch_add(1, std::memory_order_release);
}

void InodeWrites::End(VexClntWriteBuffer* buffer, bool lastOfWrite) {
  const bool isFull = IsFull(buffer->fill()) || (lastOfWrite && !clientInitParams->aggregateWrites);
  MutexLock lock(mtx_);
  // Completes a buffer that is full, that somebody asked for while it was being filled, or that
  // finds another writer's buffer open, as there is room for just one.
  if (isFull || buffer->wanted_ || wbuf_) {
    Complete(buffer);
  } else {
    buffer->state_ = VexClntWriteBuffer::kOpen;
    wbuf_ = buffer;
    // This is the time of the first slice, so small additions don't put off the idle flush.
    openedMs_.store(buffer->openedMs_, std::memory_order_relaxed);
  }
}

// Sends the buffer on this thread instead of queueing it, once older buffers that meet it have
// arrived.
int InodeWrites::SendInline(VexClntWriteBuffer* buffer, uint64_t start) {
  {
    MutexLock lock(mtx_);
    while (PushOut({buffer->start_, buffer->end_}, buffer->age_)) arrived_.Wait(mtx_);
    // If the buffer begins with bytes of other writes, their writers learn of a failure from the
    // file.
    const bool isOurs = buffer->start_ == start;
    // The state decides who learns of a failure: with kInline the error goes back to the caller
    // and isn't recorded, with kSent it is kept for the file.
    buffer->state_ = isOurs ? VexClntWriteBuffer::kInline : VexClntWriteBuffer::kSent;
  }
  const int err = buffer->FlushWrite();
  buffer->Free();
  return err;
}

// ---- The order of buffers

void InodeWrites::Complete(VexClntWriteBuffer* buffer) {
  if (buffer == wbuf_) wbuf_ = nullptr;
  if (!wbuf_) openedMs_.store(0, std::memory_order_relaxed);
  // PushOut also completes older open buffers. That can lead back here, but with a smaller age at
  // each step, so it ends.
  if (buffer->mayOverlap_ && PushOut({buffer->start_, buffer->end_}, buffer->age_)) {
    buffer->state_ = VexClntWriteBuffer::kHeld;
    ++numHeld_;
    return;
  }
  Queue(buffer);
}

void InodeWrites::Queue(VexClntWriteBuffer* buffer) {
  // Whoever waits for this one also waits for older ones.
  const VexClntWriteBuffer* const older = buffer->link_.prev;
  buffer->isUrgent_ = buffer->wanted_ && (!older || older->isUrgent_);
  buffer->state_ = VexClntWriteBuffer::kQueued;
  // The turn names the file and the container, not the buffer. BeginOldest picks one when the turn
  // comes.
  g_WriteQueue.Enq(new WriteTurn(inode_, buffer->fid_.cid, buffer->isUrgent_));
}

// Needs a queued buffer for this container, as the search doesn't check for the end of the list.
// Queue adds one turn for each buffer it marks. An urgent turn may thus send an older buffer that
// wasn't urgent.
VexClntWriteBuffer* InodeWrites::BeginOldest(uint32_t cid) {
  MutexLock lock(mtx_);
  VexClntWriteBuffer* b = buffers_.Front();
  while (b->state_ != VexClntWriteBuffer::kQueued || b->fid_.cid != cid) b = buffers_.Next(b);
  b->state_ = VexClntWriteBuffer::kSent;
  return b;
}

// Tells whether buffers older than age meet the range, and hurries them: open ones are completed,
// and those being filled are marked for End to complete. Call it with mtx_ held, and again after
// each wait.
bool InodeWrites::PushOut(const Range& range, uint64_t age) {
  bool found = false;
  for (VexClntWriteBuffer* b = buffers_.Front(); b && b->age_ < age; b = buffers_.Next(b)) {
    if (!range.Meets(*b)) continue;
    found = true;
    const bool isOpen = b->state_ == VexClntWriteBuffer::kOpen;
    // Set before Complete, as Queue derives the urgency from it.
    if (isOpen || b->state_ == VexClntWriteBuffer::kFilling) b->wanted_ = true;
    if (isOpen) Complete(b);
  }
  return found;
}

void InodeWrites::Await(const Range& range) {
  // Taken once, so that a steady writer can't keep the caller waiting with new buffers.
  const uint64_t age = nextAge_;
  while (PushOut(range, age)) arrived_.Wait(mtx_);
}

void InodeWrites::MarkBufferClean(VexClntWriteBuffer* buffer, int err) {
  MutexLock lock(mtx_);
  // Recorded before the buffer leaves the list, so whoever finds it gone also finds its error.
  if (err) RecordError(err, buffer->state_ == VexClntWriteBuffer::kInline);
  buffers_.Remove(buffer);
  if (buffer->state_ == VexClntWriteBuffer::kCut) {
    // The new size doesn't include the data that still waits here.
    inode_->set_filesize(WrittenEnd());
    // The cut had raised this to the largest value. It has to fall back to the end of the
    // remaining buffers, or later appends would look like overlaps.
    maxEnd_ = 0;
    for (VexClntWriteBuffer* b = buffers_.Front(); b; b = buffers_.Next(b)) {
      maxEnd_ = std::max(maxEnd_, b->end_);
    }
  }
  inode_->BufferArrived();
  if (buffers_.Empty()) {
    maxEnd_ = 0;
    inode_->client()->idleFlusher().Remove(this);
  }
  for (VexClntWriteBuffer* b = buffers_.Front(); b && numHeld_ > 0; b = buffers_.Next(b)) {
    if (b->state_ != VexClntWriteBuffer::kHeld) continue;
    // Take buffer 1 with bytes 0 to 4096, 2 with 0 to 8192 and 3 with 4096 to 8192. When 1
    // arrives, 2 is queued, but 3 still meets 2 and stays held.
    if (PushOut({b->start_, b->end_}, b->age_)) continue;
    --numHeld_;
    Queue(b);
  }
  arrived_.WakeAll();
}

// ---- Users without the right to write

static auto RightsOf(const VexClntFileAttr& attr) {
  // What the right to write depends on. If one of these changes, a remembered answer no longer
  // matches.
  return std::tuple(attr.uid, attr.gid, attr.mode, attr.compositePolicyId, attr.hasAce);
}

// Servers check the right, too, but only when the data gets there. Until then the file would look
// longer to others, who might append behind that.
int InodeWrites::CheckRight(const VexClntFileAttr& attr, bool mayWait) {
  constexpr int64_t kTrustedMs = 60'000;
  const IdentityRef user = ThreadUser();
  if (!user || user->uid == attr.uid) return 0;
  if (g_isZelk && attr.isS3Object()) return 0;  // the gateway decides who may write objects
  bool couldWrite = false;
  {
    // Held for the lookup alone, since the question below may wait for a server.
    MutexLock lock(writersMtx_);
    const auto known = writers_.find(user->uid);
    couldWrite = known != writers_.end() && IsSameUser(known->second.user, user) &&
                 known->second.rights == RightsOf(attr);
    // An entry made at 5,000 spares the server a question until 64,999.
    if (couldWrite && clk::MonoMs() - known->second.askedMs < kTrustedMs) return 0;
  }
  VexClient& client = *inode_->client();
  uint32_t uid;
  if (const int err = client.GetCallerUid(&uid)) return err;
  if (uid == client.identity()->user->uid) return 0;  // the program acts for itself
  if (!mayWait) return EINPROGRESS;
  int err = hasAccess(client, inode_->primaryFid(), AccessModify);
  // While the container moves, that may be answered as often as a write, which is tried again, too.
  if (err == ESTALE) err = hasAccess(client, inode_->primaryFid(), AccessModify);
  if (err == 0) return 0;
  // After other failures, it is left to the servers of the data.
  const bool isFinal =
      couldWrite ? err == EACCES || err == EPERM : err != EOPNOTSUPP && err != ENOSYS;
  if (isFinal) return err;
  RememberRight(attr);
  return 0;
}

void InodeWrites::RememberRight(const VexClntFileAttr& asked) {
  const IdentityRef user = ThreadUser();
  if (!user) return;
  MutexLock lock(writersMtx_);
  // Stores the attributes that were asked about. If the file has changed since, the entry won't
  // match.
  writers_[user->uid] = {user, RightsOf(asked), clk::MonoMs()};
}

// ---- The file's write error

int InodeWrites::wbufErr() const {
  const int err = errors_.ofAll();
  uint32_t uid, told = 0;
  // Without errors of single users there is no need to find out who calls.
  if (err || errors_.count() == 0 || inode_->client()->GetCallerUid(&uid) != 0) return err;
  return errors_.Tell(uid, &told);
}

void InodeWrites::RecordError(int err, bool isTold) {
  uint32_t uid;
  // A refusal concerns one user, so others can go on writing. The remembered right is dropped even
  // if the caller has been told, so the next write asks again.
  if ((err == EACCES || err == EPERM) && inode_->client()->GetCallerUid(&uid) == 0) {
    {
      MutexLock lock(writersMtx_);
      writers_.erase(uid);
    }
    if (!isTold) errors_.Record(uid, err);
  } else if (!isTold) {
    errors_.RecordForAll(err);
  }
}

void InodeWrites::LastWriterClosed() {
  MutexLock lock(mtx_);
  // The file may have been opened for writing again before the lock was taken; then the errors
  // stay.
  if (inode_->hasWriters()) return;
  errors_.Clear();
  MutexLock writers(writersMtx_);
  writers_.clear();
}

void Inode::Closed(bool toWrite) {
  if (toWrite && --writers_ == 0) {
    if (InodeWrites* const writes = writesIfAny()) writes->LastWriterClosed();
  }
  --opens_;
}

int FinishFile(Inode* inode, bool flush) {
  int err = 0;
  if (InodeWrites* const writes = inode->writesIfAny()) {
    if (flush) {
      // This also sends a waiting update of the modification time, so just the access time is left
      // for below.
      err = writes->FlushBuffers();
    } else {
      writes->FlushBuffersNoWait();  // buffers keep the file alive
    }
  }
  inode->client()->idleFlusher().RunInodeDeferredOp(inode, SETATIME);
  return err;
}

// ---- Waiting

bool InodeWrites::HasTooMany() const {
  const uint32_t count = inode_->wbufCount.load(std::memory_order_relaxed);
  const int ofAll = VexClntWriteBuffer::NumUsed();
  // With a limit of 500 and 501 buffers in use, a file with 9 has too many and one with 8 doesn't.
  // Beyond 1500, two are too many. A file with a single buffer can go on in any case.
  return (count > kBuffersOfFile && ofAll > MaxBuffers()) || (count > 1 && ofAll > kManyBuffers);
}

bool InodeWrites::IsThrottled() const {
  // A flusher must not wait here, as it would wait for buffers that flushers have to send.
  return (HasTooMany() || g_WriteQueue.IsFull()) && !WriteQueue::OnFlusher();
}

void InodeWrites::Throttle() {
  // Waits for the queue before taking the lock, which arriving buffers need.
  g_WriteQueue.Wait();
  MutexLock lock(mtx_);
  while (wbufErr() == 0 && HasTooMany()) arrived_.Wait(mtx_);
}

int InodeWrites::FlushBuffers(uint64_t flushToPos) {
  // Writes behind come first, as Flush sees just what is already in buffers.
  behind_.Await();
  return Flush(flushToPos);
}

int InodeWrites::Flush(uint64_t flushToPos) {
  {
    MutexLock lock(mtx_);
    // A position of 0 means the whole file; 4096 waits for buffers with bytes before 4096.
    Await({0, flushToPos ? flushToPos : kToEnd});
  }
  inode_->client()->idleFlusher().RunInodeDeferredOp(inode_, SETMTIME);
  return wbufErr();
}

void InodeWrites::FlushBuffersNoWait() {
  MutexLock lock(mtx_);
  // Completed before PushOut could mark it as wanted, which would make it a candidate for an
  // urgent turn.
  if (wbuf_) Complete(wbuf_);  // not urgent
  PushOut({0, kToEnd}, nextAge_);
}

uint64_t InodeWrites::WrittenEnd() {
  uint64_t end = 0;
  for (const VexClntWriteBuffer* b = buffers_.Front(); b; b = buffers_.Next(b)) {
    // A cut reaches to the largest offset but has no data. Call this with mtx_ held.
    if (b->state_ != VexClntWriteBuffer::kCut) end = std::max(end, b->end_);
  }
  return end;
}

uint64_t InodeWrites::MaxBufPosition() {
  MutexLock lock(mtx_);
  return WrittenEnd();
}

// ---- Changing the size

InodeWrites::Cut::Cut(InodeWrites* writes, uint64_t from)
    : writes_(writes), place_(VexClntWriteBuffer::Take(writes->inode_)) {
  // The cut is a buffer without data that covers everything from the new size on. Younger buffers
  // that meet it are held until it is gone.
  place_->state_ = VexClntWriteBuffer::kCut;
  place_->start_ = from;
  place_->end_ = kToEnd;
  // These writes began before the cut, so their buffers have to be older than it.
  writes_->behind_.Await();
  MutexLock lock(writes_->mtx_);
  writes_->Append(place_);
  // Makes new buffers count as possible overlaps, so that Complete looks for the cut.
  writes_->maxEnd_ = kToEnd;
  while (writes_->PushOut({0, kToEnd}, place_->age_)) writes_->arrived_.Wait(writes_->mtx_);
}

InodeWrites::Cut::~Cut() {
  // Queues the buffers held behind the cut, so it comes once the new size is settled and before
  // the buffer is freed.
  writes_->MarkBufferClean(place_, 0);
  place_->Free();
}

int FlushBuffers(const Inode& inode, uint64_t flushToPos) {
  InodeWrites* const writes = inode.writesIfAny();
  return writes ? writes->FlushBuffers(flushToPos) : 0;
}

// ---- By id

int FlushBuffers(VexClient& client, const Fid& fid) {
  const InodeRef inode = client.itab().Lookup(fid);
  return inode ? FlushBuffers(*inode) : 0;
}

int FlushAndInvalidateReadPages(VexClient& client, const Fid& fid, uint64_t size) {
  const InodeRef inode = client.itab().Lookup(fid);
  if (!inode) return 0;
  // A size of 0 flushes the whole file, as in Flush. The version changes even if the flush fails.
  const int err = FlushBuffers(*inode, size);
  inode->incrVersion(size);
  return err;
}

bool HasPendingBuffers(VexClient& client, const Fid& fid) {
  const InodeRef inode = client.itab().Lookup(fid);
  return inode && inode->wbufCount.load() != 0;
}

}  // namespace vexa::fs
