// The end of a stream.

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/flush.h"
#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"

namespace vexa::fs {

// Closes a stream in steps: marks it as exiting, drops queued read-ahead, waits for its users,
// frees the cache, then flushes the file and lets go of the inode. A second close gets EBADF.
class CloseStreamWA : public AsyncOp<CloseStreamWA> {
 public:
  static constexpr char kName[] = "close";
  static constexpr int kKeep = 0;

  InodePlus* stream = nullptr;
  bool flush = false;

 private:
  friend AsyncOp;

  void Run(int) {
    if (!BeginExit()) return Complete(EBADF);
    if (PageCache* const cache = stream->pageCache_.load(std::memory_order_acquire)) {
      MutexLock lock(cache->lock());
      cache->DropAhead();
    }
    AwaitUsers(0);
  }
  bool BeginExit() {
    MutexLock lock(stream->exitMtx_);
    return !std::exchange(stream->exiting_, true);
  }
  void AwaitUsers(int) {
    {
      // Runs again after each wake-up, so the count is checked anew. Pages handed out by a read
      // keep the stream in use until DropPages.
      MutexLock lock(stream->exitMtx_);
      if (stream->inUse_ > 0) {
        return DoWaitIn<&CloseStreamWA::AwaitUsers>(&stream->idle_, stream->exitMtx_);
      }
    }
    // Only now does nobody use the pages any more. The exchange leaves null behind.
    delete stream->pageCache_.exchange(nullptr);
    finish_.inode = stream->inode();
    finish_.closes = true;
    finish_.flush = flush;
    Do<&CloseStreamWA::Finished>(&finish_);
  }
  void Finished(int err) {
    // The flush works on the inode, so the stream lets go of it only afterwards, even if the flush
    // failed.
    stream->LetGoOfInode();
    Complete(err);
  }

  FlushFileWA finish_;
};

int InodePlus::closeFile(bool flush) {
  const ActAs as(user());
  CloseStreamWA close;
  close.stream = this;
  close.flush = flush;
  return close.Wait(client_);
}

void closeAsync(InodePlus* stream, bool flush, DispatchCallback cb, void* arg) {
  const ActAs as(stream->user());
  CloseStreamWA* const close = CloseStreamWA::New();
  close->stream = stream;
  close->flush = flush;
  close->Start(stream->client(), cb, arg);
}

}  // namespace vexa::fs
