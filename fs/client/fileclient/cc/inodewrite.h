// The written data of one file that hasn't reached its servers yet. A writer's bytes are gathered
// here; readers, syncs and closes make sure that what they depend on has arrived.
//
// Writes to the same bytes reach the servers in the order in which they were made: a buffer is
// queued only when no older one that overlaps it is on its way.
#pragma once

#include <atomic>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/waitlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class VexClntWriteBuffer;

struct WriteArgs {
  uint64_t startOff = 0;
  // Cut at pages of the file: see fillIov.
  const iovec* iov = nullptr;
  int numIov = 0;
  uint32_t length = 0;
  bool flushInline = false;  // send it now, from the caller's memory
  IdentityRef user = {};     // null: the thread's
};

// Part of an inode. Any thread may call it; the functions wait for buffers and servers, so not on
// a scheduler queue. Asynchronous callers use the forms below them, or a worker.
//
// Lock order: mtx_, then IdleFlusherList::idleListLock_ and Inode::sizeLock_. mtx_ is free while
// data is compressed, copied or sent.
class InodeWrites : public InodeExtension {  // Inode::kWrites
 public:
  explicit InodeWrites(Inode* inode);
  ~InodeWrites() override;

  // Takes the data; it reaches the server later. Bytes taken, which is all, or a negative errno.
  // Slows the writer down when too much is on its way.
  int64_t WriteBuffered(VexClient& client, const WriteArgs& args);

  // Sends what lies below the offset, 0 meaning everything, and waits until it has arrived.
  // Returns the file's write error.
  int FlushBuffers(uint64_t flushToPos = 0);
  // Only queues it.
  void FlushBuffersNoWait();

  // Before a read: what was written to this range has arrived afterwards. Returns the inode's data
  // version from before.
  Inode::DataVersion CheckIfReadOverlapsWrite(uint64_t start, uint64_t end);
  // False when that would have to wait. Cheap without buffers. Any thread, scheduler queues too.
  bool TryCheckIfReadOverlapsWrite(uint64_t start, uint64_t end, Inode::DataVersion* version);

  // The first failure of a flush. It stays: later writes and flushes get it as well.
  int wbufErr() const { return wbufErr_.load(std::memory_order_acquire); }
  bool HasPendingBuffers();
  uint64_t MaxBufPosition();  // behind the last byte that is buffered; 0 without any

 private:
  friend class IdleFlusherList;
  friend class VexClntWriteBuffer;

  // A flusher is done with the buffer.
  void MarkBufferClean(VexClntWriteBuffer* buffer, int err);
  // Open for too long: queues it unless a writer has done so meanwhile.
  void FlushIdle(VexClntWriteBuffer* buffer);

  std::atomic<int> wbufErr_{0};

  Mutex mtx_;
  VexClntWriteBuffer* wbuf_ VEXA_GUARDED_BY(mtx_) = nullptr;  // the open one
  VexClntWriteBuffer* wMin_ VEXA_GUARDED_BY(mtx_) = nullptr;  // queued ones, lowest first
  VexClntWriteBuffer* wMax_ VEXA_GUARDED_BY(mtx_) = nullptr;
  WaitList clean_ VEXA_GUARDED_BY(mtx_);  // woken whenever a buffer has arrived
};

// ---- Asynchronous forms ----------------------------------------------------------------------
// The completion runs exactly once, on the caller's queue, with the result of the blocking form.

struct BufferedWriteWA;  // async/filewrite.h
void WriteBufferedAsync(VexClient& client, Inode* inode, const WriteArgs& args, DispatchCallback cb,
                        void* arg, BufferedWriteWA* wa);

struct FlushBuffersWA;  // async/filewrite.h
void FlushBuffersAsync(Inode* inode, uint64_t flushToPos, DispatchCallback cb, void* arg,
                       FlushBuffersWA* wa);

}  // namespace vexa::fs
