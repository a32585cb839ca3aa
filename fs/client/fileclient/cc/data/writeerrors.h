// Failures of a file's flushes that no writer was told of. Later writes and flushes return them,
// too, until all writers have closed the file. If a server refused the data, that concerns only the
// user who wrote it. Tables have FlushErrors.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Any thread may call it.
class WriteErrors {
 public:
  void RecordForAll(int err);  // the first one counts
  void Record(uint32_t uid, int err);

  // What concerns everybody.
  int ofAll() const { return ofAll_.load(std::memory_order_acquire); }
  // A user's refusal, if it came after the first `*told` ones of the file. Then `*told` becomes its
  // number.
  int Tell(uint32_t uid, uint32_t* told) const;
  // Of refusals so far.
  uint32_t count() const { return count_.load(std::memory_order_acquire); }

  void Clear();

 private:
  struct Refusal {
    int err = 0;
    uint32_t number = 0;
  };

  std::atomic<int> ofAll_{0};
  std::atomic<uint32_t> count_{0};
  mutable Mutex mtx_;                                          // innermost
  std::map<uint32_t, Refusal> ofUsers_ VEXA_GUARDED_BY(mtx_);  // by uid
};

}  // namespace vexa::fs
