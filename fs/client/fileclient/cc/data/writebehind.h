// Writes of a file whose callers go on before their bytes are in its buffers: those of the
// object-store gateway.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// A page of largePagePool, which goes back there once its bytes are taken.
struct PageWrite {
  uint64_t pos = 0;
  void* page = nullptr;
  uint32_t length = 0;
  IdentityRef user = {};
  DispatchCallback told = nullptr;  // the caller's, who may go on
  void* arg = nullptr;
};

// Part of InodeWrites. Any thread may call it.
//
// A page is taken at once when there is room. Otherwise it waits, and one thread takes those that
// do, in the order in which they were given. mtx_ is held for the list only.
class WriteBehind {
 public:
  explicit WriteBehind(Inode* inode) : inode_(inode) {}

  // Tells the caller, with 0, before it returns; or later, while more than kMaxTold pages wait.
  // What fails is the file's write error.
  void Write(PageWrite write);

  // One that goes on without its caller.
  struct UnderWay {
    uint64_t age = 0;
    ListLink<UnderWay> link;
  };
  // Around other writes.
  void Began(UnderWay* write);
  void Ended(UnderWay* write);

  // Until those that there are now are in the buffers, or have failed. Blocks.
  void Await();
  bool hasWrites() const { return numUnderWay_.load(std::memory_order_acquire) > 0; }

 private:
  static constexpr int kMaxTold = 128;

  struct Waiting : SlabWA, UnderWay {
    PageWrite write;
    uint32_t done = 0;
    ListLink<Waiting> turn;
    void Reset() { write = {}; }
  };
  static CWASlab<Waiting>& Slab();

  bool OthersWait();
  int Take(const PageWrite& write, bool mayWait, uint32_t* done);
  static void TakeWaiting(void* behind, int err);  // on a worker

  void Add(UnderWay* write) VEXA_REQUIRES(mtx_);
  void Remove(UnderWay* write) VEXA_REQUIRES(mtx_);

  Inode* const inode_;
  GlobalDispatchWA worker_;
  std::atomic<int> numUnderWay_{0};  // changed under mtx_

  Mutex mtx_;
  // Those that wait, and others, the oldest first.
  LinkedList<UnderWay, &UnderWay::link> underWay_ VEXA_GUARDED_BY(mtx_);
  uint64_t nextAge_ VEXA_GUARDED_BY(mtx_) = 0;
  LinkedList<Waiting, &Waiting::turn> waiting_ VEXA_GUARDED_BY(mtx_);
  int numWaiting_ VEXA_GUARDED_BY(mtx_) = 0;
  Waiting* untold_ VEXA_GUARDED_BY(mtx_) = nullptr;  // the first of them whose caller still waits
  InodeRef held_ VEXA_GUARDED_BY(mtx_);              // while a worker has them
  WaitList taken_ VEXA_GUARDED_BY(mtx_);             // woken when the oldest has ended
};

}  // namespace vexa::fs
