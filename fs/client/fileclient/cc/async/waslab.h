// Work areas of asynchronous operations: kept for reuse, and listed while they are in use, so that
// a stuck operation can be found from outside.
#pragma once

#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

// The beginning of every work area.
struct SlabWA {
  WADebugInfo dbgInfo;  // stamped at every step
  // Argument of the completion; leads from an operation to the one that waits for it.
  void* cbarg = nullptr;
  SlabWA* next = nullptr;
  SlabWA* prev = nullptr;
};

struct LiveOp {
  std::string slab;
  const void* wa = nullptr;
  const void* cbarg = nullptr;
  std::string fileName;  // the place of its last step
  int lineno = 0;
};

// Any thread may call it. Lives as long as the process.
class BaseWASlab {
 public:
  // Keep as many as the settings allow for reads and writes.
  static constexpr int kAsConfigured = -1;

  // `maxFree` is how many work areas are kept for the next operations.
  BaseWASlab(const char* name, int maxFree);

  // The operations under way in all slabs of the process; in each slab, the oldest first. They go
  // on meanwhile.
  static std::vector<LiveOp> Report();

  void SetMaxFreeCount(int count);

 protected:
  SlabWA* TakeFree();       // null when there is none; listed as live
  void List(SlabWA* wa);    // for a new work area
  bool Return(SlabWA* wa);  // false: the caller has to delete it

 private:
  void Append(SlabWA* wa) VEXA_REQUIRES(lock_);
  void Report(std::vector<LiveOp>* ops);

  const char* const name_;
  BaseWASlab* next_;  // in the list of all slabs

  Mutex lock_;  // innermost
  SlabWA* free_ VEXA_GUARDED_BY(lock_) = nullptr;
  SlabWA* liveHead_ VEXA_GUARDED_BY(lock_) = nullptr;
  SlabWA* liveTail_ VEXA_GUARDED_BY(lock_) = nullptr;
  int freeCount_ VEXA_GUARDED_BY(lock_) = 0;
  int maxFreeCount_ VEXA_GUARDED_BY(lock_);
};

//   static CWASlab<PReadWA> slab("pread");
//   PReadWA* wa = slab.Allocate();
//
// T derives from SlabWA and has Reset(), which drops what the last operation held.
template <typename T>
class CWASlab : public BaseWASlab {
  static_assert(std::is_base_of_v<SlabWA, T>);

 public:
  explicit CWASlab(const char* name, int maxFree = kAsConfigured) : BaseWASlab(name, maxFree) {}

  T* Allocate() {
    if (SlabWA* wa = TakeFree()) return static_cast<T*>(wa);
    T* wa = new T;
    List(wa);
    return wa;
  }
  void Free(T* wa) {
    wa->Reset();
    if (!Return(wa)) delete wa;
  }
};

}  // namespace vexa::fs
