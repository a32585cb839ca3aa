/*
 * Takes pages into the file's buffers at once if there is room, and otherwise lines them up for a
 * single worker that takes them in order. Write tells its caller to go on before a queued page is
 * taken, until too many wait; from then on the worker tells one more caller for each page it
 * finishes. TakeFirst and TakeSoon alternate until the line is empty, while `held_` keeps the file
 * alive. Other writes join the same list of ages through Began and Ended, so that Await can wait
 * for both kinds.
 */
#include "fs/client/fileclient/cc/data/writebehind.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

CWASlab<WriteBehind::Waiting>& WriteBehind::Slab() {
  constexpr int kKept = 64;
  static auto& slab = *new CWASlab<Waiting>("AsyncWrite", kKept);
  return slab;
}

// With EINPROGRESS the page stays with the write, and `done` says how far it got. In all other
// cases the page is released and 0 returned, even after a failure, which is recorded for the file
// instead.
int WriteBehind::Take(const PageWrite& write, bool mayWait, uint32_t* done) {
  const ActAs as(write.user);
  InodeWrites& writes = inode_->writes();
  const iovec iov = {write.page, write.length};
  const int err = writes.WriteSome(
      {.startOff = write.pos, .iov = &iov, .numIov = 1, .length = write.length}, mayWait, done);
  if (err == EINPROGRESS) return err;
  if (err) {
    TRACE_FAILURE(Client, err, "Write failed for file %s, error: %s(%d), off %lu, length %u",
                  inode_->name()->c_str(), STRERROR(err), err, write.pos, write.length);
    writes.RecordError(err);
  }
  const auto page = reinterpret_cast<uint64_t>(write.page);
  largePagePool.BulkFree(1, &page);
  return 0;
}

void WriteBehind::Write(PageWrite write) {
  const DispatchCallback told = write.told;
  void* const arg = write.arg;
  uint32_t done = 0;
  // If pages wait already, this one must line up behind them even if there is room by now, or the
  // writes would change places.
  if (OthersWait() || Take(write, false, &done) == EINPROGRESS) {
    Waiting* const waiting = Slab().Allocate();
    waiting->dbgInfo.Stamp();
    waiting->cbarg = arg;
    waiting->write = std::move(write);
    waiting->done = done;
    MutexLock lock(mtx_);
    waiting_.PushBack(waiting);
    Add(waiting);
    // The size includes this page: the 128th caller is told at once, the 129th has to wait.
    const bool isTold = waiting_.Size() <= kMaxTold;
    if (!isTold && !untold_) untold_ = waiting;
    const bool isFirst = !held_;
    // Also the sign that a worker is under way, so that `worker_` is never queued twice.
    if (isFirst) held_ = InodeRef::Share(inode_);
    lock.Unlock();
    if (isFirst) TakeSoon(waiting->write.pos + done);
    if (!isTold) return;
  }
  told(arg, 0);
}

void WriteBehind::TakeSoon(uint64_t pos) {
  constexpr int kAtOnce = 32;
  static ContainerLanes& lanes = *new ContainerLanes(kAtOnce);
  VexClient* const client = inode_->client();
  ChunkFid chunk;
  if (!client->fidmap().TryGetFidForOffset(inode_, pos, true, &chunk, nullptr)) {
    chunk.fid = inode_->primaryFid();  // its server makes the chunk
  }
  worker_.cb = &TakeFirst;
  worker_.arg = this;
  lanes.Run(client, chunk.fid.cid, &worker_);
}

void WriteBehind::TakeFirst(void* behind, int) {
  auto* const self = static_cast<WriteBehind*>(behind);
  InodeRef inode;  // released last: the file may go with it, and so may this object
  MutexLock lock(self->mtx_);
  // Usable without the lock, since only the worker removes pages and others append behind it. It
  // stays in the list during Take, so that OthersWait sends later writes to the end.
  Waiting* const first = self->waiting_.Front();
  lock.Unlock();
  self->Take(first->write, true, &first->done);
  lock.Lock();
  self->waiting_.Remove(first);
  self->Remove(first);
  DispatchCallback told = nullptr;
  void* arg = nullptr;
  if (Waiting* const next = self->untold_) {
    told = next->write.told;
    arg = next->write.arg;
    self->untold_ = self->waiting_.Next(next);
  }
  const Waiting* const second = self->waiting_.Front();
  const uint64_t pos = second ? second->write.pos + second->done : 0;
  // Moved out, not reset, so that the last reference can't destroy this object while its mutex is
  // held.
  if (!second) inode = std::move(self->held_);
  lock.Unlock();
  Slab().Free(first);
  // Called without the lock, because the callback may well start the next Write.
  if (told) told(arg, 0);
  // Has to be last: the next worker may finish and release the file before this one returns.
  if (second) self->TakeSoon(pos);
}

void WriteBehind::Add(UnderWay* write) {
  write->age = nextAge_++;
  underWay_.PushBack(write);
  ++numUnderWay_;
}

void WriteBehind::Remove(UnderWay* write) {
  const bool isOldest = underWay_.Front() == write;
  underWay_.Remove(write);
  --numUnderWay_;
  // Await looks only at the oldest write, so the end of a younger one can't change its condition.
  if (isOldest) taken_.WakeAll();
}

void WriteBehind::Began(UnderWay* write) {
  MutexLock lock(mtx_);
  Add(write);
}

void WriteBehind::Ended(UnderWay* write) {
  MutexLock lock(mtx_);
  Remove(write);
}

// Ignores writes that begin later, so a busy writer can't keep this waiting.
void WriteBehind::Await() {
  if (!hasWrites()) return;
  MutexLock lock(mtx_);
  // If this is 7, the wait ends once the oldest write left has age 7 or more, or none is left.
  const uint64_t age = nextAge_;
  while (!underWay_.Empty() && underWay_.Front()->age < age) taken_.Wait(mtx_);
}

bool WriteBehind::OthersWait() {
  MutexLock lock(mtx_);
  return !waiting_.Empty();
}

}  // namespace vexa::fs
