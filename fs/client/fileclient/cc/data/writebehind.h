// Writes whose callers go on before the bytes are in the file's buffers: those of the object-store
// gateway.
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

// A page of largePagePool, which is released once its bytes are taken.
struct PageWrite {
  uint64_t pos = 0;
  void* page = nullptr;
  uint32_t length = 0;
  IdentityRef user = {};
  DispatchCallback told = nullptr;  // tells the caller that it may go on
  void* arg = nullptr;
};

// Part of InodeWrites. Any thread may call it.
//
// A page is taken at once when there is room. Otherwise it waits, and one thread at a time
// takes the waiting pages in their order. mtx_ only guards the lists.
class WriteBehind {
 public:
  explicit WriteBehind(Inode* inode) : inode_(inode) {}

  // Calls `told` with 0 before it returns or, while more than kMaxTold pages wait, later. A failure
  // becomes the file's write error.
  void Write(PageWrite write);

  // A write that isn't finished when its caller goes on.
  struct UnderWay {
    uint64_t age = 0;
    ListLink<UnderWay> link;
  };
  // To be called before and after other writes.
  void Began(UnderWay* write);
  void Ended(UnderWay* write);

  // Waits until all present writes are in the buffers, or have failed. Blocks.
  void Await();
  bool hasWrites() const { return numUnderWay_.load(std::memory_order_acquire) > 0; }

 private:
  friend class AwaitWritesWA;  // flush.h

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
  // Lets a worker take the first waiting page, whose next byte is at `pos`.
  void TakeSoon(uint64_t pos);
  static void TakeFirst(void* behind, int err);

  void Add(UnderWay* write) VEXA_REQUIRES(mtx_);
  void Remove(UnderWay* write) VEXA_REQUIRES(mtx_);

  Inode* const inode_;
  GlobalDispatchWA worker_;
  std::atomic<int> numUnderWay_{0};  // changed under mtx_

  Mutex mtx_;
  // Waiting pages and other writes, oldest first.
  LinkedList<UnderWay, &UnderWay::link> underWay_ VEXA_GUARDED_BY(mtx_);
  uint64_t nextAge_ VEXA_GUARDED_BY(mtx_) = 0;
  LinkedList<Waiting, &Waiting::turn> waiting_ VEXA_GUARDED_BY(mtx_);
  Waiting* untold_ VEXA_GUARDED_BY(mtx_) = nullptr;  // the first page whose caller hasn't been told
  InodeRef held_ VEXA_GUARDED_BY(mtx_);              // keeps the file while a worker takes pages
  WaitList taken_ VEXA_GUARDED_BY(mtx_);             // woken when the oldest write has ended
};

}  // namespace vexa::fs
