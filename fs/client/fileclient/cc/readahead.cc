#include "fs/client/fileclient/cc/readahead.h"

#include <algorithm>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/pagepool.h"
#include "fs/common/thread.h"

namespace vexa::fs {

// ---- The window

namespace {

constexpr uint32_t kPieces = 2;
constexpr uint32_t kAhead = kPieces * ReadAheadWindow::kPiece;
constexpr uint32_t kFill = 64 * 1024;          // while reading ahead does the rest
constexpr uint32_t kFillWithout = 512 * 1024;  // while it doesn't

}  // namespace

std::array<uint64_t, 2> ReadAheadWindow::Next(uint64_t pos, uint64_t chunkSize) {
  std::array<uint64_t, 2> pieces = {};
  const uint64_t page = PageOf(pos);
  if (page == prevPage_ + 1) {
    hits_ = std::min(hits_ + 1, 1 << 16);
    inSequence_ = std::min(inSequence_ + 1, 1 << 16);
  } else if (page != prevPage_) {
    inSequence_ = 0;
  }
  prevPage_ = page;
  if (!enabled_ || hits_ <= 2 || pos % kFill != 0) return pieces;

  const uint64_t inChunk = chunkSize ? pos % chunkSize : pos;
  const bool farBehind = hits_ > 10 && raPos_ > pos + kAhead;  // the reader went back
  if (farBehind || (chunkSize && inChunk == 0)) raPos_ = pos;
  // The start of a chunk is often all that is wanted.
  if (pos < raPos_ || inChunk < kAhead) return pieces;
  for (uint32_t i = 0; i < kPieces; ++i) {
    const uint64_t start = pos + (i + 1) * kPiece;
    const bool staysInChunk = chunkSize == 0 || (start + kPiece - 1) / chunkSize == pos / chunkSize;
    if (staysInChunk) pieces[i] = start;
  }
  return pieces;
}

uint32_t ReadAheadWindow::FillSize(uint32_t length) const {
  // One who reads in small steps wants the next pages, too.
  if (inSequence_ >= 4) length = std::max(length, kFill);
  return std::min(length, enabled_ ? kFill : kFillWithout);
}

// ---- The threads

// Threads wait on it while the process exits.
RAList& g_raList = *new RAList;

void RAList::Start(int numThreads) {
  MutexLock lock(listMtx_);
  maxThreads_ = std::max(numThreads, 1);
}

void RAList::enq(RAWorker* work) {
  work->next = nullptr;
  MutexLock lock(listMtx_);
  if (++numQueued_ > numIdle_ && numThreads_ < maxThreads_) {
    const std::string name = "ReadAhead" + std::to_string(numThreads_);
    if (StartThread(name.c_str(), [this] { runner(); }) == 0) ++numThreads_;
  }
  if (numThreads_ == 0) {  // the system has none to give
    --numQueued_;
    lock.Unlock();
    work->Run();
    delete work;
    return;
  }
  (head_ ? tail_->next : head_) = work;
  tail_ = work;
  listCond_.NotifyOne();
}

void RAList::runner() {
  MutexLock lock(listMtx_);
  for (;;) {
    while (!head_) {
      ++numIdle_;
      listCond_.Wait(listMtx_);
      --numIdle_;
    }
    std::unique_ptr<RAWorker> work(head_);
    head_ = work->next;
    --numQueued_;
    lock.Unlock();
    work->Run();
    work.reset();
    lock.Lock();
  }
}

}  // namespace vexa::fs
