// How a mount reads its files. The kernel asks for a few pages at a time, in the order in which its
// readers produce them; by that, some reads go through the pages that a stream keeps, with more
// fetched ahead, and others past them.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_files.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// The rule, without I/O. It looks at the file in windows of 1 MiB, and in these at blocks of 128
// KiB: a window whose blocks have all been read, in whatever order, was read in order.
class ReadPattern {
 public:
  static constexpr uint32_t kBlock = 128 * 1024;
  static constexpr uint32_t kPiece = 256 * 1024;  // what is fetched at once,
  static constexpr int kPieces = 2;               // so many times

  struct Advice {
    bool skipCache = false;
    uint32_t fetch = 0;  // bytes ahead, from here:
    uint64_t from = 0;
  };
  // Somebody reads a block, or less, at `offset` in a file with such chunks, or with one (0).
  // Nothing that reaches the next chunk is fetched.
  Advice Next(uint64_t offset, uint64_t chunkSize);

 private:
  Advice Unremarkable(uint64_t offset);
  Advice Undecided(uint64_t offset);
  Advice GoPastCache(uint64_t offset);
  // Whether the next fetch goes where a reader of this window soon will be.
  bool IsAhead(uint64_t window) const;

  uint64_t expected_ = 0;   // the window that should be read now
  uint16_t blocks_ = 0;     // read in it and, in the upper half, already in the next one
  int hits_ = 0;            // windows read in order
  int misses_ = 0;          // fewer with each of them
  uint64_t aheadFrom_ = 0;  // what comes before has been fetched
  bool skipCache_ = false;
};

// Part of a handle, made before its first read; goes after the stream. Any thread.
class FuseReads : public ReadAheadGuard {
 public:
  // The daemon's, called around each piece that is read ahead. One pair, or none.
  struct Locks {
    void (*lock)(uint64_t) = nullptr;
    void (*unlock)(uint64_t) = nullptr;
    FuseAsyncLockCbFunc* asyncLock = nullptr;
    FuseAsyncUnlockCbFunc* asyncUnlock = nullptr;
    uint64_t arg = 0;
  };

  // Settles with how many pages the stream reads; with O_DIRECT and the like it has none.
  FuseReads(InodePlus* stream, int flags, const Locks& locks);
  ~FuseReads() override { EndSession(); }

  // Whether to read past the cache. Starts reading ahead. A long read counts like several of one
  // block.
  bool updateReadAhead(uint64_t offset, uint32_t length);
  bool raEnabled() const { return raEnabled_; }

  void Lock() override;
  void Unlock() override;

  // Of the process: so many files can be read ahead at the same time.
  static void SetMaxRASessions(uint32_t count);

 private:
  int CacheSize();
  bool BlockIsRead(uint64_t offset);
  void EndSession();

  InodePlus* const stream_;
  const Locks locks_;
  bool raEnabled_ = false;

  Mutex raLock_;  // innermost
  ReadPattern pattern_ VEXA_GUARDED_BY(raLock_);
};

// A handle for an open file, as a mount uses it. `flags` are those of the open call.
hdfsFile NewFuseFile(std::unique_ptr<InodePlus> stream, int flags, const FuseReads::Locks& locks);

}  // namespace vexa::fs
