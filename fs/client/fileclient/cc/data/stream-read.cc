// Reads of a stream that wait: through its pages, ahead of the reader, and past the cache.

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- Filling pages

int64_t InodePlus::ReadSettled(const ReadArgs& args, Inode::DataVersion* before) {
  Inode& inode = *args.inode;
  *before = inode.dataVersion();
  const bool hasWrites = inode.wbufCount.load(std::memory_order_acquire) != 0;
  if (hasWrites) {
    *before =
        inode.writes().CheckIfReadOverlapsWrite(args.startOff, args.startOff + args.length - 1);
  }
  ReadOutcome outcome;
  int64_t bytes = ReadRPC(*inode.client(), args, &outcome);
  if (hasWrites && bytes >= 0 && args.startOff + static_cast<uint64_t>(bytes) < inode.fileSize() &&
      outcome.eof) {
    // The file goes on: what makes it longer is still on its way.
    inode.writes().FlushBuffers();
    bytes = ReadRPC(*inode.client(), args, &outcome);
  }
  localBytesRead_.fetch_add(outcome.localBytesRead, std::memory_order_relaxed);
  return bytes;
}

void InodePlus::Fill(PageRun& run, int numKept) {
  iovec iov[PageRun::kMax];
  run.Describe(iov);
  const ReadArgs args = {.inode = inode_.get(),
                         .startOff = run.start(),
                         .length = run.length(),
                         .iov = iov,
                         .numIov = run.count,
                         .pages = iov};
  Inode::DataVersion before;
  const int64_t bytes = ReadSettled(args, &before);
  run.TakeBack(iov);
  if (bytes < 0) {
    TRACE(LibHdfsApi, ERROR, "StartOff %lu readSize %u error %ld", args.startOff, args.length,
          bytes);
  }
  cache().Filled(run, bytes, before, numKept);
}

Page* InodePlus::GetPage(uint64_t pos, uint32_t length, const ReadStart& start, Page* former) {
  PageCache& cache = this->cache();
  PageRun run;
  MutexLock lock(cache.lock());
  if (former) cache.Drop(former);
  for (;;) {
    Page* page;
    switch (cache.Find(pos, length, start, &page, &run)) {
      case PageCache::Next::kUse:
        return page;
      case PageCache::Next::kWait:
        page->filled.Wait(cache.lock());
        break;
      case PageCache::Next::kNoRoom:
        cache.freed().Wait(cache.lock());
        break;
      case PageCache::Next::kFill:
        lock.Unlock();
        Fill(run, 1);
        return run.pages[0];
    }
  }
}

// ---- Reading ahead

class StreamAhead : public RAWorker {
 public:
  // Counted in; see Enter.
  explicit StreamAhead(InodePlus* stream) : stream_(stream) {}
  ~StreamAhead() override { stream_->Leave(); }

  void Run() override {
    const ActAs as(user);
    ReadAheadGuard* const guard = stream_->aheadGuard;
    if (guard) guard->Lock();
    stream_->Fill(run, 0);
    if (guard) guard->Unlock();
  }

  IdentityRef user;
  PageRun run;

 private:
  InodePlus* const stream_;
};

bool InodePlus::QueueReadAhead(uint64_t start, uint32_t length, const IdentityRef& user) {
  if (start >= inode_->fileSize() || !Enter()) return false;
  auto work = std::make_unique<StreamAhead>(this);
  work->user = user;
  const ReadStart now(*inode_);
  PageCache& cache = this->cache();
  {
    MutexLock lock(cache.lock());
    if (!cache.TakeAbsent(start, length, now, &work->run)) return false;
  }
  g_raList.enq(work.release());
  return true;
}

void InodePlus::readAhead(uint64_t start, uint64_t end, uint32_t size) {
  if (!Enter()) return;
  const IdentityRef user = user_ ? user_ : ThreadUser();
  while (start + size <= end + 1 && QueueReadAhead(start, size, user)) start += size;
  Leave();
}

// ---- Reads

int64_t InodePlus::ReadCached(uint64_t pos, void* buffer, uint32_t length,
                              ReadAheadWindow* window) {
  const ActAs user(user_ ? user_ : ThreadUser());
  const uint64_t chunkSize = window ? inode_->chunkSize() : 0;
  const ReadStart start(*inode_);
  Page* page = nullptr;
  uint32_t done = 0;
  while (done < length) {
    const uint64_t at = pos + done;
    uint32_t fill = length - done;
    if (window) {
      window->MoveTo(at);
      for (ReadAheadWindow::Range piece; (piece = window->Next(chunkSize)).length > 0;) {
        if (QueueReadAhead(piece.start, piece.length, ThreadUser())) continue;
        window->Refused(piece);
        break;
      }
      fill = window->FillSize(fill);
    }
    page = GetPage(at, fill, start, page);
    const uint32_t inPage = OffsetInPage(at);
    const uint32_t left = page->validLen > inPage ? page->validLen - inPage : 0;
    const uint32_t part = std::min(left, length - done);
    if (part == 0) break;  // an error, or the end of the file
    memcpy(static_cast<uint8_t*>(buffer) + done, page->base + inPage, part);
    done += part;
  }
  if (!page) return 0;
  const int err = page->error;
  {
    MutexLock lock(cache().lock());
    cache().Drop(page);
  }
  if (err) {
    TRACE(LibHdfsApi, ERROR, "Read on file %s for page %lu failed with error %d",
          inode_->name()->c_str(), PageOf(pos + done), err);
    return -err;
  }
  totalBytesRead_.fetch_add(done, std::memory_order_relaxed);
  return done;
}

int64_t InodePlus::read(void* buffer, uint32_t length) {
  if (!Enter()) return -EBADF;
  int64_t bytes;
  {
    MutexLock lock(streamMtx_);
    bytes = ReadCached(curPos_, buffer, length, &window_);
    if (bytes > 0) curPos_ += static_cast<uint64_t>(bytes);
  }
  Leave();
  return bytes;
}

int64_t InodePlus::readll(uint64_t pos, void* buffer, uint32_t length) {
  if (!Enter()) return -EBADF;
  const int64_t bytes = ReadCached(pos, buffer, length, nullptr);
  Leave();
  return bytes;
}

int64_t InodePlus::pread(uint64_t pos, void* buffer, uint32_t length) {
  constexpr uint32_t kPiece = 131072;
  constexpr int kMaxIov = kPiece / kPageSize + 1;
  if (!Enter()) return -EBADF;
  const ActAs user(user_ ? user_ : ThreadUser());
  SecondaryFid memo;
  uint32_t done = 0;
  int64_t bytes = 0;
  while (done < length) {
    iovec iov[kMaxIov];
    const uint32_t piece = std::min(length - done, kPiece);
    const ReadArgs args = {
        .inode = inode_.get(),
        .startOff = pos + done,
        .length = piece,
        .iov = iov,
        .numIov = fillIov(iov, kMaxIov, static_cast<uint8_t*>(buffer) + done, pos + done, piece),
        .memo = &memo};
    Inode::DataVersion before;
    bytes = ReadSettled(args, &before);
    if (bytes > 0) done += static_cast<uint32_t>(bytes);
    if (bytes < piece) break;
  }
  if (bytes < 0) {
    TRACE(LibHdfsApi, ERROR, "Read failed for file %s, error: %s(%ld), startOff: %lu, length: %u",
          inode_->name()->c_str(), STRERROR(static_cast<int>(-bytes)), -bytes, pos, length);
  }
  totalBytesRead_.fetch_add(done, std::memory_order_relaxed);
  Leave();
  return bytes < 0 ? bytes : done;
}

}  // namespace vexa::fs
