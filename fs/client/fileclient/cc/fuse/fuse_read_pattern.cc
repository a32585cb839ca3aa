/*
 * Decides for the reads of a mounted file whether they use the stream's cached pages, and what to
 * fetch before the reader gets there. FuseReads splits a read into blocks and passes them to
 * ReadPattern under raLock_; it then hands the advice to the stream without that lock. A
 * process-wide counter limits how many handles do this at once. A handle takes its session when it
 * is made and returns it at its end; without one, the pattern isn't asked and updateReadAhead
 * answers that the cache is to be skipped.
 */
#include "fs/client/fileclient/cc/fuse/fuse_read_pattern.h"

#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"

namespace vexa::fs {

// ---- The rule

namespace {

constexpr int kWindowBits = 20;
constexpr int kInOrder = 2;            // windows in order that show a sequential reader
constexpr uint64_t kWindowsAhead = 3;  // fewer would keep the reader waiting
constexpr int kMaxMisses = 3;          // more mean that the reader isn't sequential
constexpr int kManyBlocks = 3;         // if more of a window were read, all of it will be

// How much to fetch from `from` on.
uint32_t LengthAhead(uint64_t offset, uint64_t from, uint64_t chunkSize) {
  constexpr uint32_t kMost = ReadPattern::kPieces * ReadPattern::kPiece;
  if (chunkSize == 0) return kMost;
  uint32_t length = 0;
  // A piece is taken only if the byte after it is still in the reader's chunk. With chunks of 64
  // MiB, a reader in the first one and `from` at 63.5 MiB, the piece up to 63.75 MiB is taken, but
  // the one that ends at 64 MiB isn't.
  while (length < kMost &&
         (from + length + ReadPattern::kPiece) / chunkSize == offset / chunkSize) {
    length += ReadPattern::kPiece;
  }
  return length;
}

}  // namespace

ReadPattern::Advice ReadPattern::Next(uint64_t offset, uint64_t chunkSize) {
  const uint64_t window = offset >> kWindowBits;
  // An offset of 1.25 MiB is in window 1, block 2.
  const int block = static_cast<int>(offset / kBlock % 8);
  if (window != expected_) {
    if (window == expected_ + 1) {
      // Early reads of the next window are kept in the upper half, so that they count once that
      // window is the expected one.
      blocks_ |= static_cast<uint16_t>(0x100 << block);
    } else if (window + 1 != expected_) {
      ++misses_;
    }
    return Unremarkable(offset);
  }
  const auto bit = static_cast<uint16_t>(1 << block);
  if (blocks_ & bit) return Unremarkable(offset);
  blocks_ |= bit;
  const auto present = static_cast<uint8_t>(blocks_);
  if (present == 0xff) {
    // The window is complete, but if more than two blocks of the next one came before its last
    // block, it counts as a miss. So 0x03ff is a hit and 0x07ff a miss; both move on to the next
    // window.
    const int early = std::popcount<uint16_t>(blocks_ >> 8);
    if (early > 2) {
      ++misses_;
    } else {
      misses_ = std::max(misses_ - 1, 0);
      ++hits_;
    }
    blocks_ >>= 8;
    ++expected_;
    // `expected_` has already moved on here. After window 0 it is 1, and the mark goes to 2 MiB:
    // the reader is about to enter window 1 itself, so fetching that would come too late.
    if (!IsAhead(expected_ + 1)) aheadFrom_ = (expected_ + 1) << kWindowBits;
    if (hits_ >= kInOrder) skipCache_ = false;
    return Undecided(offset);
  }
  // The fourth to the seventh new block of a window can each start a fetch. At up to 512 KiB each,
  // the mark moves faster than the reader until IsAhead stops it.
  if (std::popcount(present) <= kManyBlocks) return Unremarkable(offset);
  if (hits_ < kInOrder) return Undecided(offset);
  skipCache_ = false;
  if (misses_ > kMaxMisses) return GoPastCache(offset);
  if (!IsAhead(window)) return {};
  const uint32_t length = LengthAhead(offset, aheadFrom_, chunkSize);
  // The old mark is where this fetch starts, and the new one is where it ends, so the next fetch
  // continues without overlap. A length of 0 leaves the mark in place.
  return {.fetch = length, .from = std::exchange(aheadFrom_, aheadFrom_ + length)};
}

bool ReadPattern::IsAhead(uint64_t window) const {
  const uint64_t ahead = aheadFrom_ >> kWindowBits;
  return ahead >= window && ahead <= window + kWindowsAhead;
}

ReadPattern::Advice ReadPattern::Unremarkable(uint64_t offset) {
  if (hits_ >= kInOrder) skipCache_ = false;
  return Undecided(offset);
}

ReadPattern::Advice ReadPattern::Undecided(uint64_t offset) {
  return misses_ > kMaxMisses ? GoPastCache(offset) : Advice{.skipCache = skipCache_};
}

ReadPattern::Advice ReadPattern::GoPastCache(uint64_t offset) {
  if (offset % (1 << kWindowBits) == 0) {  // perhaps a new start
    // The window that starts here isn't counted itself. After a read at 5 MiB, window 6 is
    // expected, and two windows in order are needed before the cache is used again.
    blocks_ = 0;
    hits_ = misses_ = 0;
    expected_ = (offset >> kWindowBits) + 1;
  }
  skipCache_ = true;
  return {.skipCache = true};
}

// ---- Sessions

namespace {

std::atomic<uint32_t> maxRASessions{0};
std::atomic<uint32_t> curRASessions{0};

// Takes a session, if one is left.
bool canReadAhead() {
  uint32_t count = curRASessions.load(std::memory_order_relaxed);
  while (count < maxRASessions.load(std::memory_order_relaxed)) {
    // Two handles can't both take the last session. When the exchange fails, `count` holds the
    // present value, and the limit is checked again.
    if (curRASessions.compare_exchange_weak(count, count + 1)) return true;
  }
  return false;
}

}  // namespace

void FuseReads::SetMaxRASessions(uint32_t count) { maxRASessions = count; }

FuseReads::FuseReads(InodePlus* stream, int flags, const Locks& locks)
    : stream_(stream), locks_(locks) {
  if (locks.lock || locks.asyncLock) stream->aheadGuard = this;
  if (!(flags & (O_DIRECT | O_DSYNC | O_SYNC))) {
    const int pages = BeginSession();
    if (CanAllocCachedPages(pages)) {
      stream->cachePages = pages;
      return;
    }
    // No room for the pages: the session goes back for another file, and the stream works without
    // a cache as with O_DIRECT.
    EndSession();
  }
  stream->skipCache = true;
  stream->flushInline = true;
}

void FuseReads::EndSession() {
  // The constructor may have ended the session before the destructor does, so the flag makes sure
  // that it is counted down only once.
  if (std::exchange(raEnabled_, false)) --curRASessions;
}

int FuseReads::BeginSession() {
  constexpr uint64_t kSmallFile = 8 << 20;
  constexpr int kPages = 1024;
  const Inode& inode = *stream_->inode();
  const bool wantsSession = stream_->type() == READ_WRITE_STREAM ||
                            (stream_->type() == INPUT_STREAM && inode.fileSize() > kSmallFile);
  raEnabled_ = wantsSession && canReadAhead();
  if (!raEnabled_) return PageRun::kMax;
  const uint64_t chunkSize = inode.chunkSize();
  if (chunkSize == 0 || chunkSize > CoreSite().fuseChunkSize) return kPages;
  return std::max(kPages, static_cast<int>(chunkSize / (kPageSize / 2)) + 1);  // two chunks
}

bool FuseReads::updateReadAhead(uint64_t offset, uint32_t length) {
  if (!raEnabled_) return true;
  if (length > (1u << kWindowBits)) length = 0;  // as one block
  bool skipCache;
  uint32_t seen = 0;
  do {
    // A read of 300 KiB at 0 updates the blocks at 0, 128 and 256 KiB, and the answer for the last
    // one holds for the whole read.
    skipCache = UpdateForBlock(offset + seen);
    seen += ReadPattern::kBlock;
  } while (seen < length);
  return skipCache;
}

bool FuseReads::UpdateForBlock(uint64_t offset) {
  ReadPattern::Advice advice;
  {
    MutexLock lock(raLock_);
    advice = pattern_.Next(offset, stream_->inode()->chunkSize());
    stream_->skipCache = advice.skipCache;
  }
  if (advice.fetch > 0) {
    // The end is inclusive: 512 KiB from 2 MiB on are the bytes 2097152 to 2621439.
    stream_->readAhead(advice.from, advice.from + advice.fetch - 1, ReadPattern::kPiece);
  }
  return advice.skipCache;
}

// ---- The daemon's locks. Threads that read ahead may wait for them.

void FuseReads::Lock() {
  if (locks_.asyncLock) {
    SyncWrapper locked;
    FuseLockWA wa = {};
    locks_.asyncLock(locks_.arg, &SyncWrapper::Signal, &locked, &wa);
    // `locked` and `wa` live on this stack, so this mustn't return before the daemon has signalled
    // that the lock is held.
    locked.Wait();
  } else {
    locks_.lock(locks_.arg);
  }
}

void FuseReads::Unlock() {
  if (locks_.asyncLock) {
    if (locks_.asyncUnlock) locks_.asyncUnlock(locks_.arg);
  } else if (locks_.unlock) {
    locks_.unlock(locks_.arg);
  }
}

// ---- Handles

hdfsFile NewFuseFile(std::unique_ptr<InodePlus> stream, int flags, const FuseReads::Locks& locks) {
  if (flags & O_APPEND && stream->type() & OUTPUT_STREAM) {
    stream->Seek(stream->inode()->fileSize());
  }
  // FuseReads keeps a plain pointer to the stream. It stays valid below, as moving the unique_ptr
  // doesn't move the stream.
  auto reads = std::make_unique<FuseReads>(stream.get(), flags, locks);
  return new hdfsFile_internal{.reads = std::move(reads), .file = std::move(stream)};
}

}  // namespace vexa::fs
