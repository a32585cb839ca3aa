/*
 * Starts buffered writes and flushes that report their result by callback. Begin notes the
 * caller's queue and instance in the work area, and Complete sends the result back there. A write
 * first runs without waiting; if that isn't enough, a worker goes on from the count in the same
 * work area. The work area holds all the state, so it has to stay until the callback.
 */
#include "fs/client/fileclient/cc/data/filewrite.h"

#include <cerrno>
#include <climits>
#include <utility>

#include "fs/rpc/dispatch.h"

namespace vexa::fs {
namespace {

template <typename WA>
void Begin(WA* wa, Inode* inode, DispatchCallback cb, void* arg) {
  wa->inode = inode;
  wa->cb = cb;
  wa->cbarg = arg;
  wa->qid = MyCpuQid();
  wa->instance = MyInstance();
}

// The completion may free the work area.
template <typename WA>
void Complete(WA* wa, int result) {
  GlobalDispatch::ExecuteAtInstance(wa->instance, wa->qid, wa->cb, wa->cbarg, result, &wa->globWA);
}

void EndWrite(BufferedWriteWA* wa, int err) {
  // Nothing may touch the work area after Complete, so the reference to the user goes first.
  wa->args.user.reset();
  Complete(wa, err ? -err : static_cast<int>(wa->done));
}

void WriteOnWorker(void* arg, int) {
  auto* const wa = static_cast<BufferedWriteWA*>(arg);
  // WriteSome skips the bytes counted in done, so what the first attempt took isn't written twice.
  EndWrite(wa, wa->inode->writes().WriteSome(wa->args, true, &wa->done));
}

void FlushOnWorker(void* arg, int) {
  auto* const wa = static_cast<FlushBuffersWA*>(arg);
  Complete(wa, wa->inode->writes().FlushBuffers(wa->flushToPos));
}

}  // namespace

void WriteBufferedAsync(Inode* inode, const WriteArgs& args, DispatchCallback cb, void* arg,
                        BufferedWriteWA* wa) {
  Begin(wa, inode, cb, arg);
  wa->args = args;
  wa->done = 0;
  const int err =
      args.length > INT_MAX ? EINVAL : inode->writes().WriteSome(args, false, &wa->done);
  // Any other result is final, success included.
  if (err != EINPROGRESS) {
    EndWrite(wa, err);
    return;
  }
  wa->task.Init(&WriteOnWorker, wa);
  AsyncTaskExecutor::SubmitTask(&wa->task);
}

void FlushBuffersAsync(Inode* inode, uint64_t flushToPos, DispatchCallback cb, void* arg,
                       FlushBuffersWA* wa) {
  Begin(wa, inode, cb, arg);
  // A file without this extension has no buffers to wait for.
  if (!inode->extension(Inode::kWrites)) {
    Complete(wa, 0);
    return;
  }
  wa->flushToPos = flushToPos;
  wa->task.Init(&FlushOnWorker, wa);
  AsyncTaskExecutor::SubmitTask(&wa->task);
}

}  // namespace vexa::fs
