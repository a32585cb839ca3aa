#include "fs/client/fileclient/cc/async/waslab.h"

#include <atomic>

#include "fs/client/fileclient/cc/config/options.h"

namespace vexa::fs {

// Slabs are never removed.
static std::atomic<BaseWASlab*> slabs{nullptr};

BaseWASlab::BaseWASlab(const char* name, int maxFree)
    : name_(name),
      next_(slabs.load()),
      maxFreeCount_(maxFree == kAsConfigured ? clientInitParams->maxRWClientSlabBufs : maxFree) {
  while (!slabs.compare_exchange_weak(next_, this)) {
  }
}

std::vector<LiveOp> BaseWASlab::Report() {
  std::vector<LiveOp> ops;
  for (BaseWASlab* slab = slabs.load(); slab; slab = slab->next_) slab->Report(&ops);
  return ops;
}

// Owners update their work areas while they are read here. File names are constants, so the worst
// result is a file name with the line of another one.
#if defined(__SANITIZE_THREAD__)
__attribute__((no_sanitize("thread")))
#endif
void BaseWASlab::Report(std::vector<LiveOp>* ops) {
  MutexLock lock(lock_);
  for (const SlabWA* wa = liveHead_; wa; wa = wa->next) {
    const char* const file = wa->dbgInfo.fileName;
    if (wa->dbgInfo.stackValid && file) {
      ops->push_back({name_, wa, wa->cbarg, file, wa->dbgInfo.lineno});
    }
  }
}

void BaseWASlab::SetMaxFreeCount(int count) {
  MutexLock lock(lock_);
  maxFreeCount_ = count;
}

void BaseWASlab::Append(SlabWA* wa) {
  wa->next = nullptr;
  wa->prev = liveTail_;
  (liveTail_ ? liveTail_->next : liveHead_) = wa;
  liveTail_ = wa;
}

SlabWA* BaseWASlab::TakeFree() {
  MutexLock lock(lock_);
  SlabWA* const wa = free_;
  if (!wa) return nullptr;
  free_ = wa->next;
  --freeCount_;
  Append(wa);
  return wa;
}

void BaseWASlab::List(SlabWA* wa) {
  MutexLock lock(lock_);
  Append(wa);
}

bool BaseWASlab::Return(SlabWA* wa) {
  MutexLock lock(lock_);
  (wa->prev ? wa->prev->next : liveHead_) = wa->next;
  (wa->next ? wa->next->prev : liveTail_) = wa->prev;
  if (freeCount_ >= maxFreeCount_) return false;
  wa->next = free_;
  free_ = wa;
  ++freeCount_;
  return true;
}

}  // namespace vexa::fs
