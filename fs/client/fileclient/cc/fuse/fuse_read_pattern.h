// How a mount reads its files. The kernel asks for a few pages at a time, in the order in which its
// readers need them. This order decides whether a read uses the stream's cached pages, with more
// fetched ahead, or goes past them.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_files.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// The rule, without I/O. It divides the file into windows of 1 MiB, and these into blocks of 128
// KiB. A window counts as read in order once all of its blocks have been read, in any order.
class ReadPattern {
 public:
  static constexpr uint32_t kBlock = 128 * 1024;
  static constexpr uint32_t kPiece = 256 * 1024;  // fetched at once,
  static constexpr int kPieces = 2;               // this many times

  struct Advice {
    bool skipCache = false;
    uint32_t fetch = 0;  // bytes to fetch ahead,
    uint64_t from = 0;
  };
  // For a read of at most a block at `offset`; `chunkSize` 0: the file has only one chunk. Never
  // fetches anything that reaches the next chunk.
  Advice Next(uint64_t offset, uint64_t chunkSize);

 private:
  Advice Unremarkable(uint64_t offset);
  Advice Undecided(uint64_t offset);
  Advice GoPastCache(uint64_t offset);
  // Whether the next fetch is for data that a reader of this window will soon need.
  bool IsAhead(uint64_t window) const;

  uint64_t expected_ = 0;   // the window that should be read at present
  uint16_t blocks_ = 0;     // read there and, in the upper half, in the next window
  int hits_ = 0;            // windows read in order
  int misses_ = 0;          // fewer with each window read in order
  uint64_t aheadFrom_ = 0;  // everything before this has been fetched
  bool skipCache_ = false;
};

// Part of a handle, made before its first read and released after the stream. Any thread may call
// it.
class FuseReads : public ReadAheadGuard {
 public:
  // The daemon's lock functions, called around each piece that is read ahead. One pair, or none.
  struct Locks {
    void (*lock)(uint64_t) = nullptr;
    void (*unlock)(uint64_t) = nullptr;
    FuseAsyncLockCbFunc* asyncLock = nullptr;
    FuseAsyncUnlockCbFunc* asyncUnlock = nullptr;
    uint64_t arg = 0;
  };

  // Sets the size of the stream's cache; with O_DIRECT and the like it has none.
  FuseReads(InodePlus* stream, int flags, const Locks& locks);
  ~FuseReads() override { EndSession(); }

  // Whether to read past the cache. Starts reading ahead. A read of several
  // blocks counts as that many reads, unless it is longer than a window.
  bool updateReadAhead(uint64_t offset, uint32_t length);
  bool raEnabled() const { return raEnabled_; }

  void Lock() override;
  void Unlock() override;

  // For the process: how many files can be read ahead at the same time.
  static void SetMaxRASessions(uint32_t count);

 private:
  // Takes one of the sessions if the file is worth it and one is left. Returns the pages that the
  // stream may keep.
  int BeginSession();
  void EndSession();
  bool UpdateForBlock(uint64_t offset);  // updateReadAhead for one block

  InodePlus* const stream_;
  const Locks locks_;
  bool raEnabled_ = false;

  Mutex raLock_;
  ReadPattern pattern_ VEXA_GUARDED_BY(raLock_);
};

// Makes a handle for an open file, as a mount uses it. `flags` are those of the open call.
hdfsFile NewFuseFile(std::unique_ptr<InodePlus> stream, int flags, const FuseReads::Locks& locks);

}  // namespace vexa::fs
