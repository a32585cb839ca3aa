// Written data of one file that will be sent as one request.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/data/writerpc.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/linkedlist.h"

namespace vexa::fs {

// ---- When a buffer is full, without I/O ------------------------------------------------------

struct BufferFill {
  uint64_t chunkIdx = 0;
  bool inPrimaryFid = false;
  uint64_t endOffset = 0;  // in the chunk, behind the last byte
  uint32_t fileBytes = 0;
  uint32_t wireLen = 0;
};
constexpr uint32_t kMaxBufferedBytes = 512 * 1024;

// Whether the buffer has to go before these bytes, of one cluster, can be added.
// `endsAtBlocks`: blocks of 8 KiB may not be completed later.
bool FlushRequired(const BufferFill& fill, const ChunkSlice& slice, bool endsAtBlocks);
// Whether there is no use in waiting for more.
bool IsFull(const BufferFill& fill);

// ----------------------------------------------------------------------------------------------

// What all bytes of a buffer have in common.
struct WrittenAs {
  IdentityRef user = {};
  std::optional<uint8_t> compressorType = {};  // see WriteArgs
};

// Where it is, and who may touch it:
//   kFilling  a writer, without any lock
//   kOpen     InodeWrites: the one buffer of the file that takes more data
//   kHeld     InodeWrites: complete, but an older one that overlaps it has to arrive first
//   kQueued   the write queue, then one flusher
//   kInline   a writer who sends it himself, so that he learns of a failure; all of it is his
//   kCut      nobody: it stands for a change of the file's size, see InodeWrites::Cut
// InodeWrites knows its place in the file all the time. Afterwards it goes back to a pool.
class VexClntWriteBuffer : public WriteBuffer {
 public:
  // Takes one from the pool for data that begins there. Null with an errno when its user can't be
  // told to servers, or the chunk can't be had; or EINPROGRESS when somebody has to be asked and
  // the caller can't wait.
  static VexClntWriteBuffer* Allocate(Inode* inode, uint64_t pos, const ChunkSlice& slice,
                                      const WrittenAs& writtenAs, bool mayWait, int* err);
  ~VexClntWriteBuffer() override;

  // How many there are outside of the pool, in the process.
  static int NumUsed();

  // Sends it, again after ESTALE with the chunk's new id, and reports to InodeWrites.
  int FlushWrite(JniEnvSlot env) override;
  void Free(JniEnvSlot env) override;

 private:
  friend class InodeWrites;
  enum State : uint8_t { kFilling, kOpen, kHeld, kQueued, kInline, kCut };

  VexClntWriteBuffer();
  // An empty one from the pool.
  static VexClntWriteBuffer* Take(Inode* inode);
  BufferFill fill() const;
  int Send();

  InodeRef inode_;  // keeps the file until the data has arrived
  WrittenAs writtenAs_;
  std::unique_ptr<CredentialsMsg> creds_;
  Fid fid_;  // of the chunk
  uint64_t chunkIdx_ = 0;
  bool inPrimaryFid_ = false;
  WriteBlocks blocks_;

  // Guarded by InodeWrites::mtx_.
  State state_ = kFilling;
  bool wanted_ = false;      // somebody waits for it: no more data after this
  bool mayOverlap_ = false;  // an older one, when it was made
  uint64_t age_ = 0;         // the number of buffers that the file had before
  uint64_t start_ = 0;       // in the file, as will be when the writer is done
  uint64_t end_ = 0;
  int64_t openedMs_ = 0;
  ListLink<VexClntWriteBuffer> link_;
};

}  // namespace vexa::fs
