/*
 * Keeps the first failure that concerns everybody and each user's latest refusal, numbered so that
 * a caller hears of it once.
 */
#include "fs/client/fileclient/cc/data/writeerrors.h"

namespace vexa::fs {

void WriteErrors::RecordForAll(int err) {
  int none = 0;
  ofAll_.compare_exchange_strong(none, err, std::memory_order_release);
}

void WriteErrors::Record(uint32_t uid, int err) {
  MutexLock lock(mtx_);
  ofUsers_[uid] = {err, ++count_};
}

int WriteErrors::Tell(uint32_t uid, uint32_t* told) const {
  MutexLock lock(mtx_);
  const auto known = ofUsers_.find(uid);
  // With `*told` at 2, refusal 3 is returned and noted; asked again, this gives 0.
  if (known == ofUsers_.end() || known->second.number <= *told) return 0;
  *told = known->second.number;
  return known->second.err;
}

void WriteErrors::Clear() {
  ofAll_.store(0, std::memory_order_release);
  MutexLock lock(mtx_);
  count_ = 0;
  ofUsers_.clear();
}

}  // namespace vexa::fs
