// The written data of one file that hasn't reached its servers yet. A writer's bytes are gathered
// here; readers, syncs and closes make sure that what they depend on has arrived.
//
// Writes to the same bytes reach the servers in the order in which they were made: a buffer is
// queued only when no older one that overlaps it is on its way.
#pragma once

#include <atomic>
#include <optional>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/wbuffer.h"
#include "fs/client/fileclient/cc/data/writebehind.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct WriteArgs {
  uint64_t startOff = 0;
  const iovec* iov = nullptr;  // cut as the caller likes
  int numIov = 0;
  uint32_t length = 0;
  bool flushInline = false;  // send it now
  IdentityRef user = {};     // null: the thread's
  // A CompressionType for these bytes, instead of the file's. OFF: nobody compresses them, ever.
  std::optional<uint8_t> compressorType = {};
};

// Part of an inode. Any thread may call it; the functions wait for buffers and servers, so not on
// a scheduler queue: who can't wait writes through a stream (stream_async.h).
//
// Lock order: mtx_, then IdleFlusherList::idleListLock_ and Inode::sizeLock_. mtx_ is free while
// data is compressed, copied or sent.
class InodeWrites : public InodeExtension {  // Inode::kWrites
 public:
  explicit InodeWrites(Inode* inode) : InodeExtension(inode), behind_(inode) {}

  // Takes the data; it reaches the server later. Bytes taken, which is all, or a negative errno.
  // Slows the writer down when too much is on its way.
  int64_t WriteBuffered(const WriteArgs& args);
  // Goes on behind the first `done` bytes, which it counts on. 0, an errno, or EINPROGRESS when
  // the next step would have to wait and the caller can't.
  int WriteSome(const WriteArgs& args, bool mayWait, uint32_t* done);

  // Writes that are still to come here. The functions below wait for them.
  WriteBehind& behind() { return behind_; }

  // Sends what lies below the offset, 0 meaning everything, and waits until it has arrived.
  // Returns the file's write error.
  int FlushBuffers(uint64_t flushToPos = 0);
  // Only queues it.
  void FlushBuffersNoWait();

  // Before a read: what was written to this range, last byte included, has arrived afterwards.
  // Returns the inode's data version from before.
  Inode::DataVersion CheckIfReadOverlapsWrite(uint64_t start, uint64_t end);

  // A change of the file's size, or a hole. It begins when all that was written before has arrived,
  // and what is written from there on meanwhile leaves after it: so it's the servers' turn to cut,
  // even if they are asked twice, and we know how long the file is afterwards.
  class Cut {
   public:
    Cut(InodeWrites* writes, uint64_t from);  // waits
    ~Cut();
    Cut(const Cut&) = delete;
    Cut& operator=(const Cut&) = delete;

   private:
    InodeWrites* const writes_;
    VexClntWriteBuffer* const place_;  // in the order of the buffers
  };

  // The first failure of a flush that no writer was told of. It stays until all who have the file
  // open to write have closed it: later writes and flushes get it as well.
  int wbufErr() const { return wbufErr_.load(std::memory_order_acquire); }
  // Data was lost before it came here.
  void LeaveError(int err);
  void WritersLeft();
  uint64_t MaxBufPosition();  // behind the last byte that is buffered; 0 without any

 private:
  friend class IdleFlusherList;
  friend class VexClntWriteBuffer;

  struct Range {
    uint64_t start = 0;
    uint64_t end = 0;  // behind the last byte
    bool Meets(const VexClntWriteBuffer& buffer) const {
      return buffer.start_ < end && start < buffer.end_;
    }
  };

  // The buffer that takes these bytes: the open one, or else `fresh`, which may be null. From now
  // on readers and later writers know of them.
  VexClntWriteBuffer* Begin(const Range& range, const ChunkSlice& slice, const WrittenAs& writtenAs,
                            VexClntWriteBuffer* fresh) VEXA_REQUIRES(mtx_);
  bool CanTake(const VexClntWriteBuffer& open, const Range& range, const ChunkSlice& slice,
               const WrittenAs& writtenAs) VEXA_REQUIRES(mtx_);
  // The writer has put them in.
  void End(VexClntWriteBuffer* buffer, bool lastOfWrite);
  // His own bytes begin at `start`.
  int SendInline(VexClntWriteBuffer* buffer, uint64_t start);

  // No more data: queues it, or holds it until older ones have arrived.
  void Complete(VexClntWriteBuffer* buffer) VEXA_REQUIRES(mtx_);
  // The last of the buffers from now on.
  void Append(VexClntWriteBuffer* buffer) VEXA_REQUIRES(mtx_);
  uint64_t WrittenEnd() VEXA_REQUIRES(mtx_);

  // Whether buffers up to this age, itself not included, meet the range. Makes them leave.
  bool PushOut(const Range& range, uint64_t age) VEXA_REQUIRES(mtx_);
  // Until those that there are now have arrived.
  void Await(const Range& range) VEXA_REQUIRES(mtx_);
  int Flush(uint64_t flushToPos);
  bool HasTooMany() const;
  bool IsThrottled() const;
  void Throttle();

  // A flusher is done with the buffer.
  void MarkBufferClean(VexClntWriteBuffer* buffer, int err);

  WriteBehind behind_;
  std::atomic<int> wbufErr_{0};
  std::atomic<int64_t> openedMs_{0};   // of the open buffer; 0: there is none
  ListLink<InodeWrites> pendingLink_;  // IdleFlusherList

  Mutex mtx_;
  // All that haven't arrived, the oldest first.
  LinkedList<VexClntWriteBuffer, &VexClntWriteBuffer::link_> buffers_ VEXA_GUARDED_BY(mtx_);
  VexClntWriteBuffer* wbuf_ VEXA_GUARDED_BY(mtx_) = nullptr;  // the open one of them
  int numHeld_ VEXA_GUARDED_BY(mtx_) = 0;
  uint64_t nextAge_ VEXA_GUARDED_BY(mtx_) = 0;
  uint64_t maxEnd_ VEXA_GUARDED_BY(mtx_) = 0;  // none of them reaches further
  WaitList arrived_ VEXA_GUARDED_BY(mtx_);     // woken whenever a buffer has
};

// The end of an open file: sends what is written, and waits for it if `flush` is set; sees to the
// times that are due. Returns the write error, if it has waited.
int FinishFile(Inode* inode, bool flush);

// As InodeWrites::FlushBuffers. Nothing to do, and 0, when nobody has written here.
int FlushBuffers(const Inode& inode, uint64_t flushToPos = 0);

// ---- By id, for callers without an open file. Nothing to do, and 0, unless it is open here -----

int FlushBuffers(VexClient& client, const Fid& fid);
// What is cached from this offset on is out of date afterwards, and what was written before it has
// arrived; 0 means all.
int FlushAndInvalidateReadPages(VexClient& client, const Fid& fid, uint64_t size);
bool HasPendingBuffers(VexClient& client, const Fid& fid);

}  // namespace vexa::fs
