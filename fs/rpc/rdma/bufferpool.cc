/*
 * Cuts one anonymous mapping into buffers of equal size and keeps the unused ones in a list that
 * is linked through the buffers themselves. The server has a similar list of unused pools and
 * takes from it before it maps a new one. Neither list has a lock, so callers must not use the
 * same pool, or the server's list, from two threads at once.
 */
#include "fs/rpc/rdma/bufferpool.h"

#include <sys/mman.h>

#include <new>

#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {
namespace {

// At 2 MiB for each pool, that is 8 GiB at most. Pools that were put back still count, since they
// keep their memory.
constexpr int kMaxPools = 4096;  // of a server

}  // namespace

RdmaBufferPool* RdmaBufferPool::Allocate() {
  void* const memory =
      mmap(nullptr, poolSize, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  auto* const pool = new (std::nothrow) RdmaBufferPool(static_cast<uint8_t*>(memory));
  if (!pool) munmap(memory, poolSize);
  return pool;
}

RdmaBufferPool::RdmaBufferPool(uint8_t* memory) {
  // Counting down puts buffer 0 at the head, so a new pool hands out its buffers by ascending
  // address. Return also brings availBufs_ up to numOfbufs.
  for (uint32_t i = numOfbufs; i-- > 0;) {
    buffers_[i].wrIdType = RdmaWrId::RdmaBuf;
    buffers_[i].data = memory + uint64_t{i} * RdmaBuffer::size;
    Return(&buffers_[i]);
  }
}

RdmaBuffer* RdmaBufferPool::Take() {
  RdmaBuffer* const buffer = head_;
  if (!buffer) return nullptr;
  head_ = buffer->next;
  --availBufs_;
  return buffer;
}

void RdmaBufferPool::Return(RdmaBuffer* buffer) {
  buffer->next = head_;
  head_ = buffer;
  ++availBufs_;
}

RdmaBufferPool* RdmaServer::GetRdmaBufferPool() {
  if (RdmaBufferPool* const pool = freeRdmaBufferPoolHead) {
    freeRdmaBufferPoolHead = pool->next;
    return pool;
  }
  RdmaBufferPool* const pool = numPools < kMaxPools ? RdmaBufferPool::Allocate() : nullptr;
  if (pool) {
    ++numPools;
  } else {
    RDMATRACE(ERROR, "Failed to AllocateRdmaBufferPool");
  }
  return pool;
}

void RdmaServer::PutRdmaBufferPool(RdmaBufferPool* pool) {
  pool->next = freeRdmaBufferPoolHead;
  freeRdmaBufferPoolHead = pool;
}

}  // namespace vexa::fs
