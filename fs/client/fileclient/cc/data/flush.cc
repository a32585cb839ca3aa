#include "fs/client/fileclient/cc/data/flush.h"

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/writebehind.h"

namespace vexa::fs {

// ---- Buffers

void AwaitWritesWA::Run(int) {
  InodeWrites* const writes = inode->writesIfAny();
  if (!writes) {
    before = inode->dataVersion();
    return Complete(0);
  }
  WriteBehind& behind = writes->behind();
  if (!behind.hasWrites()) return LookAtBuffers();
  {
    MutexLock lock(behind.mtx_);
    age_ = behind.nextAge_;
  }
  AwaitBehind(0);
}

void AwaitWritesWA::AwaitBehind(int) {
  WriteBehind& behind = inode->writes().behind();
  {
    MutexLock lock(behind.mtx_);
    if (!behind.underWay_.Empty() && behind.underWay_.Front()->age < age_) {
      return DoWaitIn<&AwaitWritesWA::AwaitBehind>(&behind.taken_, behind.mtx_);
    }
  }
  LookAtBuffers();
}

void AwaitWritesWA::LookAtBuffers() {
  InodeWrites& writes = inode->writes();
  {
    MutexLock lock(writes.mtx_);
    before = inode->dataVersion();
    age_ = writes.nextAge_;
  }
  AwaitBuffers(0);
}

void AwaitWritesWA::AwaitBuffers(int) {
  InodeWrites& writes = inode->writes();
  {
    MutexLock lock(writes.mtx_);
    if (writes.PushOut({start, end}, age_)) {
      return DoWaitIn<&AwaitWritesWA::AwaitBuffers>(&writes.arrived_, writes.mtx_);
    }
  }
  Complete(0);
}

// ---- Files

namespace {

// For updates of file times, which wait for servers.
constexpr int kTimesAtOnce = 16;
ContainerLanes& timeLanes = *new ContainerLanes(kTimesAtOnce);

}  // namespace

int FlushFileWA::Wait(VexClient&) {
  return closes ? FinishFile(inode, flush) : FlushBuffers(*inode);
}

void FlushFileWA::Run(int) {
  err_ = 0;
  InodeWrites* const writes = inode->writesIfAny();
  if (!writes) return MtimeSet(0);
  if (!flush) {
    writes->FlushBuffersNoWait();  // buffers keep the file alive
    return MtimeSet(0);
  }
  await_.inode = inode;
  Do<&FlushFileWA::Arrived>(&await_);
}

void FlushFileWA::Arrived(int) {
  err_ = inode->writes().wbufErr();
  IdleFlusherList& times = client().idleFlusher();
  if (!times.HasInodeDeferredOp(inode, SETMTIME)) return MtimeSet(0);
  DoWaitingIn<&FlushFileWA::MtimeSet>(&timeLanes, inode->primaryFid().cid, [this] {
    client().idleFlusher().RunInodeDeferredOp(inode, SETMTIME);
    return 0;
  });
}

void FlushFileWA::MtimeSet(int) {
  IdleFlusherList& times = client().idleFlusher();
  if (!closes || !times.HasInodeDeferredOp(inode, SETATIME)) return AtimeSet(0);
  DoWaitingIn<&FlushFileWA::AtimeSet>(&timeLanes, inode->primaryFid().cid, [this] {
    client().idleFlusher().RunInodeDeferredOp(inode, SETATIME);
    return 0;
  });
}

void FlushFileWA::AtimeSet(int) { Complete(err_); }

}  // namespace vexa::fs
