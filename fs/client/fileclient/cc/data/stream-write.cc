// Writes of a stream, and syncs. The stream's cached pages notice a write by the inode's data
// version.

#include <cerrno>

#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Takes a result that is a byte count or a negative errno, and turns the sign for the log: -5 is
// reported as error 5, while 0 and positive counts leave no trace.
static void TraceFailure(const Inode& inode, int64_t written) {
  if (written >= 0) return;
  TRACE_FAILURE(LibHdfsApi, static_cast<int>(-written), "write failed, file %s, error: %s(%ld)",
                inode.name()->c_str(), STRERROR(static_cast<int>(-written)), -written);
}

int64_t InodePlus::WriteHere(WriteArgs args) {
  // Held from reading the position until it has moved, so that two writers can't start at the same
  // offset. At position 100, a result of 50 moves it to 150; -5 leaves it at 100.
  MutexLock lock(streamMtx_);
  args.startOff = curPos_;
  const int64_t written = inode_->writes().WriteBuffered(args);
  if (written > 0) curPos_ += static_cast<uint64_t>(written);
  TraceFailure(*inode_, written);
  return written;
}

int64_t InodePlus::write(const void* buffer, uint32_t length) {
  // Each successful Enter() needs its Leave(), or inUse_ never falls to 0 and closing waits for
  // ever.
  if (!Enter()) return -EBADF;
  const iovec iov = {const_cast<void*>(buffer), length};
  const int64_t written = WriteHere(
      {.iov = &iov, .numIov = 1, .length = length, .flushInline = flushInline, .user = user_});
  Leave();
  return written;
}

// Only wraps the buffer in one iovec; pwritev does the Enter() and Leave(), and its -EBADF is
// passed on.
int64_t InodePlus::pwrite(uint64_t pos, const void* buffer, uint32_t length) {
  const iovec iov = {const_cast<void*>(buffer), length};
  return pwritev(pos, &iov, 1, length);
}

int64_t InodePlus::pwritev(uint64_t pos, const iovec* iov, int numIov, uint32_t length) {
  if (!Enter()) return -EBADF;
  // Takes no streamMtx_, so it neither moves curPos_ nor waits for a read or write at the
  // position.
  const int64_t written = inode_->writes().WriteBuffered({.startOff = pos,
                                                          .iov = iov,
                                                          .numIov = numIov,
                                                          .length = length,
                                                          .flushInline = flushInline,
                                                          .user = user_});
  TraceFailure(*inode_, written);
  Leave();
  return written;
}

int InodePlus::flushBuffers() {
  // Positive here, because syncs return 0 or an errno, whereas the writes above return it negated.
  if (!Enter()) return EBADF;
  const ActAs as(user());
  const int err = FlushBuffers(*inode_);
  Leave();
  return err;
}

int InodePlus::flushToDisk(const SyncOptions& options) {
  if (!Enter()) return EBADF;
  const ActAs as(user());
  const int err = SyncFileAndConfirm(client_, inode_.get(), options);
  Leave();
  return err;
}

}  // namespace vexa::fs
