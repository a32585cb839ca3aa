// Keeps servers from storing the rows of an idempotent producer twice: each partition gets an id,
// and each batch a number. Servers remember the latest numbers.
#pragma once

#include <cstdint>
#include <set>

namespace vexa::fs {

// Part of a send buffer, and guarded by its lock.
struct ProducerInfo {
  int32_t producerID_ = 0;
  uint32_t windowSize_ = 0;  // how many batches may be on their way at a time
  int64_t seqNum_ = 0;       // of the next batch
  int64_t windowMinWM_ = 0;  // of the oldest batch on its way
  std::set<int64_t> done_ = {};
  bool expired_ = false;  // the server has forgotten the id

  // How many batches may leave. None follow until the first one is done, as it makes the id known.
  int64_t Room() const {
    if (seqNum_ > 0 && windowMinWM_ == 0) return 0;
    return windowMinWM_ + windowSize_ - seqNum_;
  }
  void Complete(int64_t seqNum) {
    done_.insert(seqNum);
    while (done_.erase(windowMinWM_)) ++windowMinWM_;
  }
};

}  // namespace vexa::fs
