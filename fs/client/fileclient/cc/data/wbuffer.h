// Written data of a file that will be sent as one request.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "fs/client/fileclient/cc/async/turns.h"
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
  uint64_t endOffset = 0;  // in the chunk, after the last byte
  uint32_t fileBytes = 0;
  uint32_t wireLen = 0;
};
constexpr uint32_t kMaxBufferedBytes = 512 * 1024;

// Whether the buffer must be sent before these bytes, which lie in one cluster, can be added.
// `endsAtBlocks`: blocks of 8 KiB can't be completed later.
bool FlushRequired(const BufferFill& fill, const ChunkSlice& slice, bool endsAtBlocks);
// Whether waiting for more data is no use.
bool IsFull(const BufferFill& fill);

// ----------------------------------------------------------------------------------------------

// What all bytes of a buffer have in common.
struct WrittenAs {
  IdentityRef user = {};
  std::optional<uint8_t> compressorType = {};  // see WriteArgs
};

// The states of a buffer, and who may touch it:
//   kFilling  a writer, without any lock
//   kOpen     InodeWrites: the one buffer of the file that takes more data
//   kHeld     InodeWrites: complete, but an older one that overlaps it has to arrive first
//   kQueued   InodeWrites, until a WriteTurn comes
//   kSent     one flusher
//   kInline   a writer that sends it itself, and so learns of a failure; all bytes are its own
//   kCut      nobody: it stands for a change of the file's size, see InodeWrites::Cut
// InodeWrites knows its place in the file all the time. Afterwards it goes back to a pool.
class VexClntWriteBuffer {
 public:
  // Takes a buffer from the pool for data that begins at `pos`. Null when the user has no
  // credentials or the chunk can't be found or made, with an errno; EINPROGRESS when this would
  // have to wait for a server, and `mayWait` is false.
  static VexClntWriteBuffer* Allocate(Inode* inode, uint64_t pos, const ChunkSlice& slice,
                                      const WrittenAs& writtenAs, bool mayWait, int* err);
  ~VexClntWriteBuffer();

  // How many are in use in the process.
  static int NumUsed();

  // Sends the data, after ESTALE once more with the chunk's new id, and reports to InodeWrites.
  int FlushWrite();
  void Free();

 private:
  friend class InodeWrites;
  enum State : uint8_t { kFilling, kOpen, kHeld, kQueued, kSent, kInline, kCut };

  VexClntWriteBuffer();
  // Takes an empty one from the pool.
  static VexClntWriteBuffer* Take(Inode* inode);
  BufferFill fill() const;
  int Send();
  int SendAsLzf();

  InodeRef inode_;  // keeps the file alive until the data has arrived
  WrittenAs writtenAs_;
  std::unique_ptr<CredentialsMsg> creds_;
  Fid fid_;  // of the chunk
  uint64_t chunkIdx_ = 0;
  bool inPrimaryFid_ = false;
  WriteBlocks blocks_;

  // Guarded by InodeWrites::mtx_.
  State state_ = kFilling;
  bool wanted_ = false;      // somebody waits for it: it takes no more data
  bool isUrgent_ = false;    // it needn't go behind the data of files that nobody waits for
  bool mayOverlap_ = false;  // there may have been an older buffer in its range
  uint64_t age_ = 0;         // how many buffers the file had before it
  uint64_t start_ = 0;       // in the file; includes bytes that are just being written
  uint64_t end_ = 0;
  int64_t openedMs_ = 0;
  ListLink<VexClntWriteBuffer> link_;
};

// Each queued buffer gets a turn in the write queue. Turns may overtake each other, so each sends
// the file's oldest data for its container. Otherwise the file would have a gap if the process died
// then.
class WriteTurn : public WriteBuffer {
 public:
  WriteTurn(Inode* inode, uint32_t cid, bool isUrgent)
      : inode_(InodeRef::Share(inode)), cid_(cid), isUrgent_(isUrgent) {}

  Target ChooseTarget() override {
    return {inode_->client(), isUrgent_ ? Turns::Urgent(cid_) : cid_};
  }
  int FlushWrite(JniEnvSlot env) override;
  void Free(JniEnvSlot env) override { delete this; }

 private:
  InodeRef inode_;
  const uint32_t cid_;
  const bool isUrgent_;
};

}  // namespace vexa::fs
