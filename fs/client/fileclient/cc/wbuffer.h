// Written data of one file that will be sent as one request.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/writequeue.h"
#include "fs/client/fileclient/cc/writerpc.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- When a buffer is full, without I/O ------------------------------------------------------

struct BufferFill {
  Fid fid;                 // of the chunk
  uint64_t endOffset = 0;  // in the chunk, behind the last byte
  uint32_t fileBytes = 0;
  uint32_t wireLen = 0;
  int numPieces = 0;
  uint32_t unalignedBytes = 0;  // of a block of 8 KiB that isn't complete yet
};
// Whether the buffer has to go before these bytes can be added.
bool FlushRequired(const BufferFill& fill, const Fid& fid, uint64_t offset, uint32_t length);

// ----------------------------------------------------------------------------------------------

// States, and who may touch it:
//   open      InodeWrites, under its lock: the one buffer of the file that takes more data
//   queued    the write queue, then one flusher; from now on the data doesn't change
//   clean     nobody: Free gives it back to the pool
class VexClntWriteBuffer : public WriteBuffer {
 public:
  static constexpr uint32_t ClusterSize = 65536;  // added at a time
  static constexpr uint32_t kMaxFileBytes = 524288;

  // From the pool. `fid` and `offset` say where in which chunk the data begins.
  static VexClntWriteBuffer* Allocate(Inode* inode, const Fid& fid, uint64_t offset,
                                      uint64_t offsetInPrimary, IdentityRef user);

  // Bytes that follow what is there; they don't cross a cluster of the chunk. True when the buffer
  // should go now.
  bool AddCluster(const iovec* iov, int numIov, uint32_t length, bool lastOfWrite);

  // Sends it, once more after ESTALE with the chunk's new id, and reports to InodeWrites.
  int FlushWrite(JniEnvSlot env) override;
  void Free(JniEnvSlot env) override;

  uint64_t startPos() const { return offsetInPrimary_; }
  uint64_t endPos() const;  // behind the last byte
  bool IsEmpty() const { return startPos() == endPos(); }
  const BufferFill& fill() const { return fill_; }

 private:
  friend class InodeWrites;
  friend class IdleFlusherList;

  VexClntWriteBuffer();

  InodeRef inode_;  // keeps the file until the data has arrived
  IdentityRef user_;
  Fid fid_;
  uint64_t offset_ = 0;
  uint64_t offsetInPrimary_ = 0;
  BufferFill fill_;
  WriteBlocks blocks_;
  uint8_t* prebuf_ = nullptr;  // the incomplete block at the end; made when there is one

  enum State : uint8_t { kOpen, kQueued, kClean } state_ = kOpen;
  VexClntWriteBuffer* next_ = nullptr;  // of the file's buffers, by position
  VexClntWriteBuffer* prev_ = nullptr;
  VexClntWriteBuffer* idleNext_ = nullptr;  // IdleFlusherList
  VexClntWriteBuffer* idlePrev_ = nullptr;
  int64_t openedMs_ = 0;
  bool inIdleFlusherList_ = false;
};

}  // namespace vexa::fs
