// Work that a client does a little later: it sends buffers that nothing was added to for some
// seconds, and updates of file times that would otherwise follow every read and write.
#pragma once

#include <atomic>
#include <list>
#include <map>
#include <utility>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

enum InodeDeferredOpType : int { SETMTIME = 1, SETATIME = 2 };

// One for each client, which owns it. One of the client's threads runs it once a second.
//
// The two locks are never held together.
class IdleFlusherList {
 public:
  explicit IdleFlusherList(VexClient* client) : client_(client) {}

  void StartIdleFlusherThread();
  // Sends everything that is left. Call it after the thread has ended, and before the client's
  // inodes are released.
  void StopAndFlush();

  // ---- Files with written data that the servers don't have

  // Lists a file from its first buffer until the last one has arrived.
  void Append(InodeWrites* writes);
  void Remove(InodeWrites* writes);
  // Buffers keep their inodes, and so the client, until they are back in the pool.
  void BufferTaken() { numBuffers_.fetch_add(1, std::memory_order_relaxed); }
  void BufferGone() { numBuffers_.fetch_sub(1, std::memory_order_release); }

  // ---- Updates of times, sent as the user who caused them. At most one of each type waits for a
  // file

  void EnqueueInodeDeferredOp(Inode* inode, InodeDeferredOpType type, IdentityRef user);
  // Sends the waiting update at once, if any, and waits for one that is on its way. For syncs and
  // closes.
  void RunInodeDeferredOp(Inode* inode, InodeDeferredOpType type);
  bool HasInodeDeferredOp(Inode* inode, InodeDeferredOpType type);  // waiting or on its way

 private:
  using OpKey = std::pair<const Inode*, InodeDeferredOpType>;
  struct InodeDeferredOp {
    InodeRef inode;
    InodeDeferredOpType type;
    IdentityRef user;
    int64_t dueMs;
    bool hasJob = false;  // see RunDueOps
  };
  using OpList = std::list<InodeDeferredOp>;

  void FlushIdle(int64_t nowMs);
  // Gives the updates that are due to jobs, so that those for a silent server hold up nothing else.
  void RunDueOps(int64_t nowMs);
  bool IsRunning(const Inode* inode, InodeDeferredOpType type)
      VEXA_REQUIRES(inodeDeferredOpListLock_);
  // Takes the operation out, runs it without the lock, and takes the lock again.
  void Process(OpList::iterator op) VEXA_REQUIRES(inodeDeferredOpListLock_);

  VexClient* const client_;
  std::atomic<int> numBuffers_{0};

  Mutex idleListLock_;  // innermost
  LinkedList<InodeWrites, &InodeWrites::pendingLink_> pending_ VEXA_GUARDED_BY(idleListLock_);

  Mutex inodeDeferredOpListLock_;
  OpList ops_ VEXA_GUARDED_BY(inodeDeferredOpListLock_);  // waiting updates, oldest first
  std::map<OpKey, OpList::iterator> waiting_ VEXA_GUARDED_BY(inodeDeferredOpListLock_);
  OpList running_ VEXA_GUARDED_BY(inodeDeferredOpListLock_);
  int numJobs_ VEXA_GUARDED_BY(inodeDeferredOpListLock_) = 0;
  WaitList opDone_ VEXA_GUARDED_BY(inodeDeferredOpListLock_);
};

}  // namespace vexa::fs
