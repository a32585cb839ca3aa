/*
 * Waits for a file's data in asynchronous steps. AwaitWritesWA first lets the writes behind pass,
 * then notes version, size and age, and then waits for older buffers that meet the range.
 * FlushFileWA builds on it: it picks up the file's write error and then sends updates of file
 * times that are due. Both waits compare with an age taken beforehand, so later writes can't
 * prolong them.
 */
#include "fs/client/fileclient/cc/data/flush.h"

#include <algorithm>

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
    size = inode->fileSize();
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
    // If nextAge_ was 7, this waits while the front entry has an age of 6 or less. Check and wait
    // share one lock, so no wake-up is lost between them.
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
    // New buffers change version, size and age under this lock, so the three values fit together.
    before = inode->dataVersion();
    size = std::max(inode->fileSize(), writes.maxEnd_);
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
  if (!writes) return SendTimes(false);
  // Without a flush the data is just sent off, and a waiting update of the modification time stays
  // deferred.
  if (!flush) {
    writes->FlushBuffersNoWait();  // buffers keep the file alive
    return SendTimes(false);
  }
  await_.inode = inode;
  Do<&FlushFileWA::Arrived>(&await_);
}

void FlushFileWA::Arrived(int) {
  // The wait itself reports no failure; errors of the data are kept with the file.
  err_ = inode->writes().wbufErr();
  SendTimes(true);
}

void FlushFileWA::SendTimes(bool mtime) {
  // An update already on its way counts, too, as the caller has to wait for it. If there is none,
  // no lane is needed.
  IdleFlusherList& times = client().idleFlusher();
  const bool isDue = (mtime && times.HasInodeDeferredOp(inode, SETMTIME)) ||
                     (closes && times.HasInodeDeferredOp(inode, SETATIME));
  if (!isDue) return Complete(err_);
  DoWaitingIn<&FlushFileWA::TimesSent>(&timeLanes, inode->primaryFid().cid, [this, mtime] {
    IdleFlusherList& list = client().idleFlusher();
    if (mtime) list.RunInodeDeferredOp(inode, SETMTIME);
    if (closes) list.RunInodeDeferredOp(inode, SETATIME);
    // The updates return no result, so the error of the data is passed on.
    return err_;
  });
}

void FlushFileWA::TimesSent(int err) { Complete(err); }

}  // namespace vexa::fs
