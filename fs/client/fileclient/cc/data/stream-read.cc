// Reads of a stream: through its pages, ahead of the reader, and past the cache.

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <memory>
#include <optional>

#include "fs/client/fileclient/cc/async/together.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/settled_read.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"

namespace vexa::fs {

// ---- Filling pages

// The gateway reads objects only when they are complete.
static bool HasWrites(const Inode& inode) {
  InodeWrites* const writes = inode.writesIfAny();
  // In this order, as writes move from the one to the other.
  if (!writes ||
      (!writes->behind().hasWrites() && inode.wbufCount.load(std::memory_order_acquire) == 0)) {
    return false;
  }
  return !(g_isZelk && inode.isS3Object());
}

void SettledRead::Run(int) {
  const ReadArgs& args = read.args;
  writes_.size = args.inode->fileSize();
  before = args.inode->dataVersion();
  hasWrites_ = HasWrites(*args.inode) || args.inode->fileSize() != writes_.size;
  if (!hasWrites_) return ReadOnce(0);
  writes_.inode = args.inode;
  writes_.start = args.startOff;
  writes_.end = args.startOff + args.length;
  Do<&SettledRead::Settled>(&writes_);
}

void SettledRead::Settled(int) {
  before = writes_.before;
  ReadOnce(0);
}

void SettledRead::ReadOnce(int) { Do<&SettledRead::Ended>(&read); }

void SettledRead::Ended(int bytes) {
  if (bytes < 0) return Complete(bytes);
  const Inode& inode = *read.args.inode;
  const uint64_t start = read.args.startOff, end = start + static_cast<uint64_t>(bytes);
  const uint64_t size = inode.fileSize();
  if (hasWrites_ && read.outcome.eof && end < std::min(size, writes_.size)) {
    // The file is longer than that, but the data is still on its way.
    hasWrites_ = false;
    writes_.start = 0;
    writes_.end = ~0ull;
    return Do<&SettledRead::ReadOnce>(&writes_);
  }
  if (end > writes_.size && size > writes_.size && inode.dataVersion().version != before.version) {
    // Later writes have made the file longer, and may have arrived in any order.
    bytes = static_cast<int>(std::max(start, writes_.size) - start);
    read.outcome.eof = true;
    read.outcome.localBytesRead =
        std::min(read.outcome.localBytesRead, static_cast<uint32_t>(bytes));
  }
  Complete(bytes);
}

void InodePlus::Fill(PageRun& run, int numKept) {
  iovec iov[PageRun::kMax];
  run.Describe(iov);
  SettledRead fill;
  fill.read.args = {.inode = inode_.get(),
                    .startOff = run.start(),
                    .length = run.length(),
                    .iov = iov,
                    .numIov = run.count,
                    .pages = iov};
  const int bytes = fill.Wait(client_);
  run.TakeBack(iov);
  cache().Filled(run, {bytes, fill.read.outcome.localBytesRead}, fill.before, numKept);
}

Page* InodePlus::MoveToPage(uint64_t pos, uint32_t length, const ReadStart& start, Page* former) {
  PageCache& cache = this->cache();
  PageRun run;
  MutexLock lock(cache.lock());
  if (former) cache.Drop(former);
  for (;;) {
    Page* page;
    switch (cache.TakeNext(pos, length, start, &page, &run)) {
      case PageCache::Next::kUse:
        return page;
      case PageCache::Next::kWait:
        if (cache.TakeBack(page, &run)) {
          lock.Unlock();
          Fill(run, 0);
          lock.Lock();
        } else {
          page->filled.Wait(cache.lock());
        }
        break;
      case PageCache::Next::kNoRoom:
        if (!cache.DropAhead()) cache.freed().Wait(cache.lock());
        break;
      case PageCache::Next::kFill:
        lock.Unlock();
        Fill(run, 1);
        page = run.pages[0];
        if (page->error != EIO || run.count == 1) return page;
        // Perhaps only later pages are damaged.
        length = 1;
        lock.Lock();
        cache.Drop(page);
        break;
    }
  }
}

// ---- Reading ahead

struct StreamAhead : PagesAhead {
  ~StreamAhead() override {
    if (stream) stream->Leave();
  }

  void Run() override {
    const ActAs as(user);
    ReadAheadGuard* const guard = stream->aheadGuard;
    if (guard) guard->Lock();
    stream->Fill(run, 0);
    if (guard) guard->Unlock();
  }

  IdentityRef user;
  InodePlus* stream = nullptr;  // entered
};

bool InodePlus::QueueReadAhead(uint64_t start, uint32_t length, bool mayReplace,
                               const IdentityRef& user) {
  if (start >= inode_->fileSize()) return false;
  auto work = std::make_unique<StreamAhead>();
  work->user = user;
  const ReadStart now(*inode_);
  PageCache& cache = this->cache();
  MutexLock lock(cache.lock());
  if (!Enter()) return false;  // or it would come after DropAhead in closeFile
  work->stream = this;
  if (!cache.TakeAbsent(start, length, now, mayReplace, work.get())) return false;
  g_raList.enq(work.release());
  return true;
}

void InodePlus::readAhead(uint64_t start, uint64_t end, uint32_t size) {
  if (!Enter()) return;
  const IdentityRef as = user();
  while (start + size <= end + 1 && QueueReadAhead(start, size, true, as)) start += size;
  Leave();
}

// ---- Reads

int64_t InodePlus::ReadCached(uint64_t pos, void* buffer, uint32_t length,
                              ReadAheadWindow* window) {
  const ActAs as(user());
  const uint64_t chunkSize = window ? inode_->chunkSize() : 0;
  const ReadStart start(*inode_);
  Page* page = nullptr;
  uint32_t done = 0, local = 0;
  while (done < length) {
    const uint64_t at = pos + done;
    uint32_t fill = length - done;
    if (window) {
      if (const ReadAheadWindow::Range left = window->MoveTo(at); left.length > 0) {
        MutexLock lock(cache().lock());
        cache().LeaveUnread(left.start, left.length);
      }
      for (ReadAheadWindow::Range piece;
           (piece = window->Next(chunkSize, cache().MostAhead())).length > 0;) {
        const bool mayReplace = window->MayReplace(piece);
        if (QueueReadAhead(piece.start, piece.length, mayReplace, ThreadUser())) continue;
        window->Refused(piece);
        break;
      }
      fill = window->FillSize(fill);
    }
    page = MoveToPage(at, fill, start, page);
    const uint32_t inPage = OffsetInPage(at);
    const uint32_t left = page->validLen > inPage ? page->validLen - inPage : 0;
    const uint32_t part = std::min(left, length - done);
    if (part == 0) break;  // error, or end of the file
    memcpy(static_cast<uint8_t*>(buffer) + done, page->base + inPage, part);
    done += part;
    if (page->isLocal) local += part;
  }
  if (!page) return 0;
  const int err = page->error;
  {
    MutexLock lock(cache().lock());
    cache().Drop(page);
  }
  if (err) return -err;
  CountRead(done, local);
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

// ---- Past the cache

// Reads piece after piece. A read of several pieces has helpers, which take them at the same time.
class PReadWA : public AsyncOp<PReadWA> {
 public:
  static constexpr char kName[] = "pread";
  void Reset() {
    lookup_.reset();
    helpers_.reset();
  }

  InodePlus* stream = nullptr;
  uint64_t pos = 0;
  uint32_t length = 0;
  uint8_t* buffer = nullptr;

 private:
  friend AsyncOp;
  static constexpr uint32_t kPiece = 131072;
  static constexpr uint32_t kTierPiece = 4 * kPiece;  // as the tier takes longer to answer
  static constexpr int kMaxIov = kTierPiece / kPageSize + 1;
  static constexpr int kMostHelpers = 16;
  static constexpr int kMostPieces = 64;

  // How many helpers a large read may have at present: all such reads share kMostPieces, as
  // everything else in the process would wait behind more of them. A server with few reads still
  // has its part of them, as those of the others may hang.
  int Share() const {
    const int reads = std::min(numLarge_.load(), numServers_ * largeOf_[whole_->server_]);
    return std::clamp(kMostPieces / std::max(reads, 1), 1, kMostHelpers);
  }

  void Run(int) {
    if (whole_ == this) {
      if (length > INT_MAX) return Complete(-EINVAL);
      if (!stream->Enter()) return Complete(-EBADF);
      next_ = 0;
    }
    memo_ = {};
    local_ = 0;
    settled_.read.args = {.inode = stream->inode(), .iov = iov_, .memo = &memo_};
    if (whole_ != this || length <= PieceSize() || NumPieces() < 2) return GoOn();
    // The file's first bytes may lie elsewhere, so the second piece tells the server.
    Inode* const inode = stream->inode();
    lookup_.emplace();
    lookup_->inode = inode;
    lookup_->offset = pos + PieceSize();
    if (SliceAt(LayoutOf(*inode), pos, 1).inPrimaryFid &&
        !client().fidmap().TryGetFidForOffset(inode, lookup_->offset, false, &lookup_->chunk,
                                              nullptr)) {
      // These bytes can be read at once, while others are looked up.
      lookup_->chunk.fid = inode->primaryFid();
      return StartHelpers(0);
    }
    Do<&PReadWA::StartHelpers>(&*lookup_);
  }
  uint32_t PieceSize() const { return stream->inode()->isOffloaded ? kTierPiece : kPiece; }

  void GoOn() {
    const uint32_t size = PieceSize();
    if (place_ >= Share()) {  // more reads have begun
      done_ = length;
      return End(0);
    }
    done_ = std::min(whole_->next_.fetch_add(size, std::memory_order_relaxed), length);
    if (done_ == length) return End(0);
    ReadArgs& args = settled_.read.args;
    args.startOff = pos + done_;
    args.length = std::min(length - done_, size);
    args.numIov = fillIov(iov_, kMaxIov, buffer + done_, args.startOff, args.length);
    Do<&PReadWA::PieceRead>(&settled_);
  }
  void PieceRead(int bytes) {
    if (bytes > 0) {
      done_ += static_cast<uint32_t>(bytes);
      local_ += settled_.read.outcome.localBytesRead;
    }
    if (bytes == static_cast<int>(settled_.read.args.length)) return GoOn();
    whole_->next_ = length;  // the read ends here, so later pieces aren't needed
    End(std::min(bytes, 0));
  }

  int NumPieces() const {
    const uint64_t size = stream->inode()->fileSize();
    const uint64_t present = std::min<uint64_t>(length, size - std::min(pos, size));
    return static_cast<int>((present + PieceSize() - 1) / PieceSize());
  }
  void StartHelpers(int) {  // an error comes again with its piece
    // Servers that aren't known yet count as one.
    const ServerChoice server = client().cidCache().TryGetBinding(lookup_->chunk.fid.cid, false);
    server_ = (client().clusterId() + static_cast<size_t>(server.serverId)) % largeOf_.size();
    ++numLarge_;
    if (largeOf_[server_]++ == 0) ++numServers_;
    helpers_ = std::make_unique<Together<PReadWA>>();
    const int count = std::clamp(NumPieces(), 1, Share());
    for (int i = 0; i < count; ++i) {
      PReadWA& helper = helpers_->ops.emplace_back();
      helper.place_ = i;
      helper.stream = stream;
      helper.pos = pos;
      helper.length = length;
      helper.buffer = buffer;
      helper.whole_ = this;
    }
    Do<&PReadWA::Helped>(helpers_.get());
  }
  // The first piece that was short or failed ends the read, whatever later ones have got.
  void Helped(int) {
    done_ = length;
    int err = 0;
    for (const PReadWA& helper : helpers_->ops) {
      local_ += helper.local_;
      if (helper.done_ >= done_) continue;
      done_ = helper.done_;
      err = helper.err_;
    }
    local_ = std::min(local_, done_);
    End(err);
  }

  void End(int err) {
    err_ = err;
    if (whole_ != this) return Complete(0);
    if (helpers_) {
      --numLarge_;
      if (--largeOf_[server_] == 0) --numServers_;
    }
    if (!err) stream->CountRead(done_, local_);
    stream->Leave();
    Complete(err ? err : static_cast<int>(done_));
  }

  static inline std::atomic<int> numLarge_{0};                // reads with helpers
  static inline std::atomic<int> numServers_{0};              // that they ask
  static inline std::array<std::atomic<int>, 4096> largeOf_;  // of each server; few share a place

  size_t server_ = 0;              // its place in largeOf_
  PReadWA* whole_ = this;          // whose pieces it reads
  int place_ = 0;                  // among the helpers
  std::atomic<uint32_t> next_{0};  // the first piece that nobody has taken
  std::unique_ptr<Together<PReadWA>> helpers_;
  uint32_t done_ = 0;  // where the present piece begins or, at the end, where the read ended
  uint32_t local_ = 0;
  int err_ = 0;
  std::optional<GetFidForOffsetWA> lookup_;  // only large reads need it
  SecondaryFid memo_;
  SettledRead settled_;
  iovec iov_[kMaxIov];
};

int64_t InodePlus::pread(uint64_t pos, void* buffer, uint32_t length) {
  const ActAs as(user());
  PReadWA read;
  read.stream = this;
  read.pos = pos;
  read.length = length;
  read.buffer = static_cast<uint8_t*>(buffer);
  return read.Wait(client_);
}

void preadAsync(InodePlus* stream, const StreamRead& what, void* buffer, DispatchCallback cb,
                void* arg) {
  const ActAs as(what.user ? what.user : stream->user());
  PReadWA* const read = PReadWA::New();
  read->stream = stream;
  read->pos = what.pos;
  read->length = what.length;
  read->buffer = static_cast<uint8_t*>(buffer);
  read->Start(stream->client(), cb, arg);
}

}  // namespace vexa::fs
