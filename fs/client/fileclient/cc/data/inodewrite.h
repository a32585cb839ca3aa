// The written data of one file that hasn't reached its servers yet. Writes are gathered here;
// reads, syncs and closes make sure that the data they depend on has arrived.
//
// Writes to the same bytes reach the servers in the order in which they were made: a buffer is
// queued only when no older one that overlaps it is on its way.
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <tuple>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/wbuffer.h"
#include "fs/client/fileclient/cc/data/writebehind.h"
#include "fs/client/fileclient/cc/data/writeerrors.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct WriteArgs {
  uint64_t startOff = 0;
  const iovec* iov = nullptr;  // pieces of any size
  int numIov = 0;
  uint32_t length = 0;
  bool flushInline = false;  // send it now
  IdentityRef user = {};     // null: the thread's
  // A CompressionType for these bytes, instead of the file's. OFF: never compress them.
  std::optional<uint8_t> compressorType = {};
};

// Part of an inode. Any thread may call it; the functions wait for buffers and servers, so never
// call them on a scheduler queue. Callers that can't wait write through a stream (stream_async.h),
// and wait for buffers with flush.h.
//
// Lock order: mtx_, then IdleFlusherList::idleListLock_, Inode::sizeLock_ and writersMtx_. mtx_ is
// free while data is compressed, copied or sent.
class InodeWrites : public InodeExtension {  // Inode::kWrites
 public:
  explicit InodeWrites(Inode* inode) : InodeExtension(inode), behind_(inode) {}

  // Takes the data, which reaches the server later. Returns the number of bytes, which is all, or a
  // negative errno. Slows the writer down when too much is on its way.
  int64_t WriteBuffered(const WriteArgs& args);
  // Continues after the first `done` bytes, and adds to `done` what it takes. 0, an errno, or
  // EINPROGRESS when the next step would have to wait and `mayWait` is false.
  int WriteSome(const WriteArgs& args, bool mayWait, uint32_t* done);

  // Writes that haven't got here yet. The functions below wait for them.
  WriteBehind& behind() { return behind_; }

  // Sends everything below the offset, or all with 0, and waits until it has arrived. Returns the
  // file's write error.
  int FlushBuffers(uint64_t flushToPos = 0);
  // The same without waiting.
  void FlushBuffersNoWait();

  // A place in the order of writes for a change of the file's size, or for a hole. The constructor
  // waits until everything written before has arrived, and later writes from this offset on are
  // held back until the end. So the servers can cut the file, even if they are asked twice, and its
  // length is known afterwards.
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

  // Whether the thread's user may write: 0, an errno, or EINPROGRESS. Asks the file's own server.
  int CheckRight(const VexClntFileAttr& attr, bool mayWait);

  const WriteErrors& errors() const { return errors_; }
  int wbufErr() const;  // what concerns the thread's user
  // `isTold`: the writer already knows, so only a refusal is remembered.
  void RecordError(int err, bool isTold = false);
  // A server has said that the thread's user may write. `asked`: the file's attributes before that.
  void RememberRight(const VexClntFileAttr& asked);
  void LastWriterClosed();
  uint64_t MaxBufPosition();  // after the last buffered byte; 0: no buffers

 private:
  friend class AwaitWritesWA;  // flush.h
  friend class IdleFlusherList;
  friend class VexClntWriteBuffer;
  friend class WriteTurn;

  struct Range {
    uint64_t start = 0;
    uint64_t end = 0;  // after the last byte
    bool Meets(const VexClntWriteBuffer& buffer) const {
      return buffer.start_ < end && start < buffer.end_;
    }
  };

  // Returns the buffer that takes these bytes: the open one, or else `fresh`, which may be null.
  // From now on reads and later writes take them into account.
  VexClntWriteBuffer* Begin(const Range& range, const ChunkSlice& slice, const WrittenAs& writtenAs,
                            VexClntWriteBuffer* fresh) VEXA_REQUIRES(mtx_);
  bool CanTake(const VexClntWriteBuffer& open, const Range& range, const ChunkSlice& slice,
               const WrittenAs& writtenAs) VEXA_REQUIRES(mtx_);
  // The writer has filled in its bytes.
  void End(VexClntWriteBuffer* buffer, bool lastOfWrite);
  // The caller's own bytes begin at `start`.
  int SendInline(VexClntWriteBuffer* buffer, uint64_t start);

  // The buffer gets no more data: queues it, or holds it until older ones have arrived.
  void Complete(VexClntWriteBuffer* buffer) VEXA_REQUIRES(mtx_);
  void Queue(VexClntWriteBuffer* buffer) VEXA_REQUIRES(mtx_);
  // Adds it as the file's latest buffer.
  void Append(VexClntWriteBuffer* buffer) VEXA_REQUIRES(mtx_);
  uint64_t WrittenEnd() VEXA_REQUIRES(mtx_);

  // Sends the buffers in the range that are older than `age`. Returns whether there are any.
  bool PushOut(const Range& range, uint64_t age) VEXA_REQUIRES(mtx_);
  // Waits until the present buffers in the range have arrived.
  void Await(const Range& range) VEXA_REQUIRES(mtx_);
  int Flush(uint64_t flushToPos);
  bool HasTooMany() const;
  bool IsThrottled() const;
  void Throttle();

  // For a WriteTurn: the oldest queued buffer for the container. There is one for each turn.
  VexClntWriteBuffer* BeginOldest(uint32_t cid);
  // Called when a flusher is done with the buffer.
  void MarkBufferClean(VexClntWriteBuffer* buffer, int err);

  // Owner, group, mode, policy, and whether there are access expressions.
  using FileRights = std::tuple<uint32_t, uint32_t, uint32_t, uint32_t, bool>;
  // A user who may write, as a server has said.
  struct Writer {
    IdentityRef user;     // with these groups,
    FileRights rights;    // as long as the file has these rights,
    int64_t askedMs = 0;  // and only for some time, as expressions may change
  };

  WriteBehind behind_;
  WriteErrors errors_;
  Mutex writersMtx_;                                                 // innermost
  std::map<uint32_t, Writer> writers_ VEXA_GUARDED_BY(writersMtx_);  // by uid
  std::atomic<int64_t> openedMs_{0};   // when the open buffer was started; 0: there is none
  ListLink<InodeWrites> pendingLink_;  // IdleFlusherList

  Mutex mtx_;
  // All buffers that haven't arrived, oldest first.
  LinkedList<VexClntWriteBuffer, &VexClntWriteBuffer::link_> buffers_ VEXA_GUARDED_BY(mtx_);
  VexClntWriteBuffer* wbuf_ VEXA_GUARDED_BY(mtx_) = nullptr;  // the open one among them
  int numHeld_ VEXA_GUARDED_BY(mtx_) = 0;
  uint64_t nextAge_ VEXA_GUARDED_BY(mtx_) = 0;
  uint64_t maxEnd_ VEXA_GUARDED_BY(mtx_) = 0;  // no buffer reaches further
  WaitList arrived_ VEXA_GUARDED_BY(mtx_);     // woken whenever a buffer has arrived
};

// For the close of an open file: sends what is written, and waits for it if `flush` is set; also
// updates the access time if it is due. Returns the write error, if it has waited.
int FinishFile(Inode* inode, bool flush);

// Like InodeWrites::FlushBuffers. Returns 0 at once when nothing was written here.
int FlushBuffers(const Inode& inode, uint64_t flushToPos = 0);

// ---- By id, for callers without an open file. They return 0 at once unless it is open here -----

int FlushBuffers(VexClient& client, const Fid& fid);
// Makes cached data from this offset on outdated, and waits until what was written before it has
// arrived; 0 means all.
int FlushAndInvalidateReadPages(VexClient& client, const Fid& fid, uint64_t size);
bool HasPendingBuffers(VexClient& client, const Fid& fid);

}  // namespace vexa::fs
