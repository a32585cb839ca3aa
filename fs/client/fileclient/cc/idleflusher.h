// What a client does a little later: it sends buffers that nobody has added to for some seconds,
// and updates of file times that would otherwise follow every read and write.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/waitlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class VexClntWriteBuffer;

enum InodeDeferredOpType : int { SETMTIME = 1, SETATIME = 2 };

// One for each client, which owns it. Its thread looks once a second.
//
// The two locks are never held together. idleListLock_ may be taken under InodeWrites::mtx_.
class IdleFlusherList {
 public:
  explicit IdleFlusherList(VexClient* client);
  ~IdleFlusherList();

  void StartIdleFlusherThread();
  // Sends everything that is left, then ends the thread. Before the client's inodes go.
  void StopAndFlush();

  // ---- Open buffers
  void Append(VexClntWriteBuffer* buffer);
  // False when the thread has taken it already and is about to queue it.
  bool Remove(VexClntWriteBuffer* buffer);

  // ---- Updates of times, sent as the user who caused them
  // At most one of a type waits for a file; another one is dropped.
  void EnqueueInodeDeferredOp(InodeRef inode, InodeDeferredOpType type, IdentityRef user);
  // Sends the waiting one now, if any, or waits for the thread that does. Before a sync or close.
  void RunInodeDeferredOp(Inode* inode, InodeDeferredOpType type);

 private:
  struct InodeDeferredOp;

  void RunIdleFlusher();

  VexClient* const client_;

  Mutex idleListLock_;
  VexClntWriteBuffer* head_ VEXA_GUARDED_BY(idleListLock_) = nullptr;  // oldest first
  VexClntWriteBuffer* tail_ VEXA_GUARDED_BY(idleListLock_) = nullptr;

  Mutex inodeDeferredOpListLock_;
  InodeDeferredOp* opHead_ VEXA_GUARDED_BY(inodeDeferredOpListLock_) = nullptr;
  InodeDeferredOp* opTail_ VEXA_GUARDED_BY(inodeDeferredOpListLock_) = nullptr;
  WaitList opDone_ VEXA_GUARDED_BY(inodeDeferredOpListLock_);
};

}  // namespace vexa::fs
