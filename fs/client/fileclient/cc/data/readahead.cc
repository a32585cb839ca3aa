#include "fs/client/fileclient/cc/data/readahead.h"

#include <algorithm>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/common/thread.h"

namespace vexa::fs {

// ---- The window

namespace {

constexpr uint32_t kPiece = 512 * 1024;
constexpr uint32_t kFill = 64 * 1024;  // for pages that are missing although data is read ahead
constexpr int kStart = 64;             // pages in sequence before reading ahead begins
constexpr int kSmallSteps = 4;         // pages in sequence that show a reader with small steps

}  // namespace

ReadAheadWindow::Range ReadAheadWindow::MoveTo(uint64_t pos) {
  const uint64_t page = PageOf(pos), former = PageOf(pos_);
  uint64_t end = std::max(raPos_, pos_ + FillSize(0));
  pos_ = pos;
  if (page == former) return {};
  if (page == former + 1) {
    inSequence_ = std::min(inSequence_ + 1, kStart);
    return {};
  }
  const uint64_t start = (former + 1) * kPageSize;
  const bool skips = start < pos && pos < end;
  // A skip isn't a new start if it is shorter than what was read before it.
  if (!skips || page - former > static_cast<uint64_t>(inSequence_)) start_ = pos;
  inSequence_ = 0;
  if (skips) {
    end = page * kPageSize;
  } else {
    raPos_ = 0;
  }
  return {start, static_cast<uint32_t>(end - std::min(start, end))};
}

ReadAheadWindow::Range ReadAheadWindow::Next(uint64_t chunkSize, uint64_t most) {
  if (!enabled_ || inSequence_ < kStart) return {};
  // The reader itself fetches what it needs right now.
  if (raPos_ < pos_) raPos_ = (pos_ / kFill + 1) * kFill;
  if (raPos_ > pos_ + std::clamp<uint64_t>(most, kPiece, kAhead) - kPiece) return {};
  uint64_t length = kPiece - raPos_ % kPiece;
  if (chunkSize) length = std::min(length, chunkSize - raPos_ % chunkSize);
  const Range piece = {raPos_, static_cast<uint32_t>(length)};
  raPos_ = (PageOf(raPos_ + length - 1) + 1) * kPageSize;  // the last page is fetched whole
  return piece;
}

bool ReadAheadWindow::MayReplace(const Range& piece) const {
  const uint64_t come = pos_ - start_;
  return piece.start < start_ + 2 * (come < 2 * kPiece ? kPiece : come);
}

uint32_t ReadAheadWindow::FillSize(uint32_t length) const {
  if (raPos_ > pos_) return kFill;
  if (inSequence_ >= kSmallSteps) length = std::max(length, kFill);
  return std::min(length, kPiece);
}

// ---- The threads

// Threads wait on it while the process exits.
RAList& g_raList = *new RAList;

void RAList::Start(int numThreads) {
  MutexLock lock(listMtx_);
  maxThreads_ = std::max(numThreads, 1);
}

void RAList::enq(RAWorker* work) {
  MutexLock lock(listMtx_);
  if (static_cast<int>(queue_.Size()) >= idle_.count() && numThreads_ < maxThreads_) {
    const std::string name = "ReadAhead" + std::to_string(numThreads_);
    if (StartThread(name.c_str(), [this] { runner(); }) == 0) ++numThreads_;
  }
  queue_.PushBack(work);
  const bool wakes = idle_.BeginWaking();
  lock.Unlock();
  if (wakes) idle_.Wake();
}

bool RAList::Take(RAWorker* work) {
  MutexLock lock(listMtx_);
  if (!queue_.Contains(work)) return false;
  queue_.Remove(work);
  return true;
}

void RAList::runner() {
  MutexLock lock(listMtx_);
  for (;;) {
    while (queue_.Empty()) idle_.Wait(listMtx_);
    std::unique_ptr<RAWorker> work(queue_.PopFront());
    const bool wakes = !queue_.Empty() && idle_.BeginWaking();
    lock.Unlock();
    if (wakes) idle_.Wake();
    work->Run();
    work.reset();
    lock.Lock();
  }
}

}  // namespace vexa::fs
