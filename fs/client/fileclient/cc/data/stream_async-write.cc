// Writes and closes of streams for callers who can't wait.

#include <cerrno>
#include <climits>

#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/data/filewrite.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

// The stream is in use until the completion.
class StreamWrite : public SlabWA {
 public:
  // Drops the reference to the identity, which args_ would otherwise hold until the next Start
  // overwrites it.
  void Reset() { args_.user.reset(); }

  void Start(InodePlus* stream, const WriteArgs& args, bool atPosition, DispatchCallback cb,
             void* arg) {
    dbgInfo.Stamp();
    stream_ = stream;
    args_ = args;
    cb_ = cb;
    cbarg = arg;
    qid_ = MyCpuQid();
    instance_ = MyInstance();
    isOpen_ = stream->Enter();
    // The result is an int that is negative for errors, so a length above INT_MAX couldn't be
    // returned as a byte count. Such a write has already entered the stream, and Written still
    // leaves it.
    if (!isOpen_ || args.length > INT_MAX) {
      Post(isOpen_ ? -EINVAL : -EBADF);
      return;
    }
    args_.flushInline = stream->flushInline;
    if (!args_.user) args_.user = stream->user_;
    if (atPosition) {
      // In turn with the others at the position.
      task_.Init(&WriteHere, this);
      // WriteHere may wait for its turn, so it runs as a task of the executor and not on the
      // caller's thread.
      AsyncTaskExecutor::SubmitTask(&task_);
    } else {
      WriteBufferedAsync(stream->inode_.get(), args_, &Written, this, &write_);
    }
  }

 private:
  static void WriteHere(void* arg, int) {
    auto* const wa = static_cast<StreamWrite*>(arg);
    wa->Post(static_cast<int>(wa->stream_->WriteHere(wa->args_)));
  }
  void Post(int result) {
    // Goes back to the queue and instance noted in Start, so a refusal doesn't call back from
    // within Start.
    GlobalDispatch::ExecuteAtInstance(instance_, qid_, &Written, this, result, &globWA_);
  }
  static void Written(void* arg, int result);

  InodePlus* stream_ = nullptr;
  WriteArgs args_;
  bool isOpen_ = false;
  DispatchCallback cb_ = nullptr;
  int qid_ = 0;
  int instance_ = 0;
  BufferedWriteWA write_;
  AsyncTask task_;
  GlobalDispatchWA globWA_;
};

static CWASlab<StreamWrite>& WriteSlab() {
  static auto& slab = *new CWASlab<StreamWrite>("write");
  return slab;
}

void StreamWrite::Written(void* arg, int result) {
  auto* const wa = static_cast<StreamWrite*>(arg);
  InodePlus* const stream = wa->stream_;
  // All that is needed later is copied out first, because wa mustn't be touched once the slab has
  // it back.
  const bool isOpen = wa->isOpen_;
  const DispatchCallback cb = wa->cb_;
  void* const cbarg = wa->cbarg;
  WriteSlab().Free(wa);
  // Leave pairs with a successful Enter only. It precedes the callback, after which the stream may
  // be gone.
  if (isOpen) stream->Leave();
  cb(cbarg, result);
}

void writeAsync(InodePlus* stream, uint64_t pos, const iovec* iov, int numIov, uint32_t length,
                IdentityRef user, DispatchCallback cb, void* arg) {
  WriteSlab().Allocate()->Start(
      stream,
      {.startOff = pos, .iov = iov, .numIov = numIov, .length = length, .user = std::move(user)},
      pos == ~0ull, cb, arg);
}

void closeAsync(InodePlus* stream, bool flush, DispatchCallback cb, void* arg) {
  AsyncTaskExecutor::Run([stream, flush] { return stream->closeFile(flush); }, cb, arg);
}

}  // namespace vexa::fs
