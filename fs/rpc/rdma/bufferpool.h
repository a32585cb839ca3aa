// Memory for the messages of one ONC client: 512 buffers of 4 KiB in one piece, which its device
// can register as a whole. Only queue 28 uses it.
#pragma once

#include <cstdint>

#include "fs/rpc/rdma/queuepair.h"

namespace vexa::fs {

// A buffer, and the receive that is posted for it.
struct RdmaBuffer : RdmaWrId {
  static constexpr uint32_t size = 4096;

  uint8_t* data = nullptr;
  uint32_t dataLen = 0;  // that has arrived
  RdmaBuffer* next = nullptr;
};

class RdmaBufferPool {
 public:
  static constexpr uint32_t numOfbufs = 512;
  static constexpr uint64_t poolSize = uint64_t{numOfbufs} * RdmaBuffer::size;

  // Null when there is no memory.
  static RdmaBufferPool* Allocate();
  RdmaBufferPool(const RdmaBufferPool&) = delete;
  RdmaBufferPool& operator=(const RdmaBufferPool&) = delete;

  // Null when all are in use.
  RdmaBuffer* Take();
  void Return(RdmaBuffer* buffer);

  uint8_t* poolData() const { return buffers_[0].data; }
  uint32_t availBufs() const { return availBufs_; }

  RdmaBufferPool* next = nullptr;  // in the list of unused pools

 private:
  explicit RdmaBufferPool(uint8_t* memory);

  RdmaBuffer buffers_[numOfbufs];
  RdmaBuffer* head_ = nullptr;
  uint32_t availBufs_ = 0;
};

}  // namespace vexa::fs
