/*
 * Keeps the state that a stream's operations share: its inode, use count, read counters, position
 * and page cache. The constructor reports the opening to the inode, and LetGoOfInode reports the
 * closing and drops the reference. In between, operations are bracketed by Enter and Leave, and
 * the last one out wakes those waiting on idle_. The cache is made on demand without a lock.
 */
#include "fs/client/fileclient/cc/data/stream.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagecache.h"

namespace vexa::fs {
namespace {

// The limit is 8 MiB, and a file of exactly 8388608 bytes is still small. The constructor asks
// once, so later growth of the file changes nothing.
bool WantsReadAhead(const Inode& inode, hdfsStreamType type) {
  constexpr uint64_t kSmallFile = 8 << 20;
  return type == READ_WRITE_STREAM || (type == INPUT_STREAM && inode.fileSize() > kSmallFile);
}

}  // namespace

// Members are initialized in the order of their declaration in the class: client_ needs inode_,
// since the parameter has been moved from, and window_ needs readsAhead_. Keep that order there.
InodePlus::InodePlus(InodeRef inode, hdfsStreamType type, IdentityRef user)
    : inode_(std::move(inode)),
      client_(*inode_->client()),
      type_(type),
      user_(user ? std::move(user) : ThreadUser()),
      readsAhead_(WantsReadAhead(*inode_, type)),
      window_(readsAhead_) {
  inode_->Opened(type_ & OUTPUT_STREAM);
}

InodePlus::~InodePlus() {
  delete pageCache_.load(std::memory_order_relaxed);
  // Null if LetGoOfInode() has already run, so that the inode isn't told of the closing twice.
  if (inode_) LetGoOfInode();
}

void InodePlus::LetGoOfInode() {
  inode_->Closed(type_ & OUTPUT_STREAM);
  inode_.reset();
}

bool InodePlus::Enter() {
  MutexLock lock(exitMtx_);
  if (exiting_) return false;
  ++inUse_;
  return true;
}

void InodePlus::Leave() {
  MutexLock lock(exitMtx_);
  if (--inUse_ == 0) idle_.WakeAll();
}

// In this order, so that other threads never see more local bytes than bytes.
void InodePlus::CountRead(uint32_t bytes, uint32_t local) {
  totalBytesRead_.fetch_add(bytes, std::memory_order_relaxed);
  if (local) localBytesRead_.fetch_add(local, std::memory_order_release);
}

InodePlus::BytesRead InodePlus::bytesRead() const {
  // The acquire pairs with the release in CountRead and so brings along the total added before it.
  // With the total loaded first, a read in between could give 0 in total but 100 local.
  const uint64_t local = localBytesRead_.load(std::memory_order_acquire);
  return {.total = totalBytesRead_.load(std::memory_order_relaxed), .local = local};
}

PageCache& InodePlus::cache() {
  PageCache* cache = pageCache_.load(std::memory_order_acquire);
  if (cache) return *cache;
  constexpr int kUsual = PageCache::PagesFor(ReadAheadWindow::kAhead);
  constexpr int kFew = PageCache::PagesFor(1 << 20);
  int pages = cachePages.load(std::memory_order_relaxed);
  if (!pages) pages = !readsAhead_ ? PageRun::kMax : AreManyPagesInUse() ? kFew : kUsual;
  auto* const made = new PageCache(pages);
  // Several first reads may get here together. The loser's exchange puts the winner's pointer into
  // `cache`, so it deletes its own and returns that one.
  if (pageCache_.compare_exchange_strong(cache, made, std::memory_order_acq_rel)) return *made;
  delete made;
  return *cache;
}

int InodePlus::Seek(uint64_t pos) {
  if (!Enter()) return EBADF;
  {
    // The inner block unlocks before Leave(), after which the stream may be destroyed, mutex
    // included.
    MutexLock lock(streamMtx_);
    curPos_ = pos;
  }
  Leave();
  return 0;
}

uint64_t InodePlus::Tell() {
  MutexLock lock(streamMtx_);
  return curPos_;
}

}  // namespace vexa::fs
