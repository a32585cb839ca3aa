// Reads that hand out pages instead of copies.

#include <algorithm>
#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/data/pagesout.h"
#include "fs/client/fileclient/cc/data/settled_read.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"

namespace vexa::fs {

// Hands out the part of the page that the read still needs. False when there is none; the page
// then stays with the caller, who has to release it. A page that isn't valid up to its end marks
// the end of the file: with pages of 8 KiB, 100 bytes into a page with validLen 500 and 1000 bytes
// left, 400 bytes are added and atEnd is set.
bool PagesOut::Add(Page* page) {
  const uint32_t start = OffsetInPage(at());
  const uint32_t valid = page->validLen > start ? page->validLen - start : 0;
  const uint32_t part = std::min(valid, left());
  atEnd = part == left() || start + part < kPageSize;
  if (part == 0) return false;
  pages[count] = page;
  iov[count++] = {page->base + start, part};
  done += part;
  if (page->isLocal) local += part;
  return true;
}

void PagesOut::AddPrivate(ReadArgs* args) {
  args->startOff = at();
  args->length = left();
  // Taken before count grows, so this points at the first private piece. The read may replace
  // these pages by others.
  args->iov = args->pages = iov + count;
  args->numIov = PagesIn(args->startOff, args->length);
  const uint64_t end = args->startOff + args->length;
  for (uint64_t next = args->startOff; next < end;) {
    Page* const page = NewPrivatePage(PageOf(next));
    const uint32_t start = OffsetInPage(next);
    const auto part = static_cast<uint32_t>(std::min<uint64_t>(kPageSize - start, end - next));
    pages[count] = page;
    iov[count++] = {page->base + start, part};
    next += part;
  }
}

// Spreads the bytes read over the pieces of AddPrivate. With 10000 bytes, pages of 8 KiB and a
// start 100 bytes into the first, the pieces get 8092 and 1908 bytes, and later ones none. An
// error counts as 0 bytes.
void PagesOut::PrivateRead(const ReadArgs& args, int64_t bytes) {
  // Pages after the end of the file are handed out, too, but empty.
  auto rest = static_cast<size_t>(std::max<int64_t>(bytes, 0));
  done += static_cast<uint32_t>(rest);
  const int first = count - args.numIov;
  for (int i = first; i < count; ++i) {
    const uint32_t start = i == first ? OffsetInPage(args.startOff) : 0;
    // The read may have put another page into the piece, so the base is derived from where the
    // data is now.
    pages[i]->base = static_cast<uint8_t*>(iov[i].iov_base) - start;
    iov[i].iov_len = std::min(iov[i].iov_len, rest);
    rest -= iov[i].iov_len;
  }
  atEnd = true;
}

// ---- The read

class ReadVWA : public AsyncOp<ReadVWA> {
 public:
  static constexpr char kName[] = "readv";

  PagesRead* read = nullptr;

 private:
  friend AsyncOp;

  void Run(int) {
    if (!read->stream->Enter()) return Complete(-EBADF);
    out().atEnd = out().length == 0;
    start_.emplace(*read->stream->inode());
    settled_.read.args = {.inode = read->stream->inode()};
    GoOn(0);
  }

  void GoOn(int) {
    // Each step that waited or filled comes back here, and the cache is asked again for the first
    // byte that is still missing.
    while (!out().atEnd) {
      if (!read->cached) return ReadPrivate();
      PageCache& cache = read->stream->cache();
      Page* page;
      MutexLock lock(cache.lock());
      switch (cache.TakeNext(out().at(), out().left(), *start_, &page, &run_)) {
        case PageCache::Next::kWait:
          // If the page can be taken back from read-ahead, this read fills it itself instead of
          // waiting for its turn.
          if (!cache.TakeBack(page, &run_)) {
            return DoWaitIn<&ReadVWA::GoOn>(&page->filled, cache.lock());
          }
          lock.Unlock();
          return Fill<&ReadVWA::AheadFilled>();
        case PageCache::Next::kFill:
          lock.Unlock();
          return Fill<&ReadVWA::Filled>();
        case PageCache::Next::kNoRoom:
          // Others may wait for the pages that this read holds, so waiting here could last for
          // ever.
          lock.Unlock();
          return ReadPrivate();
        case PageCache::Next::kUse:
          lock.Unlock();
          if (const int err = Take(page)) return End(-err);
      }
    }
    End(0);
  }
  // Hands the page out, or gives it back.
  int Take(Page* page) {
    const int err = page->error;
    // Each page that isn't handed out is released here, so the caller of Take owes nothing.
    if (err || out().atEnd || !out().Add(page)) read->stream->ReleasePages(&page, 1);
    return err;
  }

  template <void (ReadVWA::*kStep)(int bytes)>
  void Fill() {
    run_.Describe(iov_);
    ReadArgs& args = settled_.read.args;
    args.startOff = run_.start();
    args.length = run_.length();
    args.iov = args.pages = iov_;
    args.numIov = run_.count;
    Do<kStep>(&settled_);
  }
  void Filled(int bytes) {
    // All pages of the run stay held for this read, so the loop has to go through each of them,
    // even after an error, before the read may end.
    EndFill(bytes, run_.count);
    for (int i = 0; i < run_.count; ++i) Take(run_.pages[i]);
    if (bytes < 0) return End(bytes);
    GoOn(0);
  }
  // The run may begin before the pages that this read needs.
  void AheadFilled(int bytes) {
    // Keeps none of the pages and leaves errors to the cache; GoOn looks up the wanted page anew.
    EndFill(bytes, 0);
    GoOn(0);
  }
  void EndFill(int bytes, int numKept) {
    // Comes before Filled, as the read may have exchanged the pages in iov_.
    run_.TakeBack(iov_);
    read->stream->cache().Filled(run_, {bytes, settled_.read.outcome.localBytesRead},
                                 settled_.before, numKept);
  }

  // Reads the rest into private pages: the cache has no room, or isn't wanted.
  void ReadPrivate() {
    out().AddPrivate(&settled_.read.args);
    Do<&ReadVWA::PrivateRead>(&settled_);
  }
  void PrivateRead(int bytes) {
    out().PrivateRead(settled_.read.args, bytes);
    out().local += settled_.read.outcome.localBytesRead;
    End(std::min(bytes, 0));
  }

  // With data, the stream stays entered and the pages stay held until DropPages, so a close waits
  // for that. On an error or at the end of the file, both are given back here, including pages
  // that earlier steps had added.
  void End(int err) {
    InodePlus* const stream = read->stream;
    if (err || out().done == 0) {
      stream->ReleasePages(out().pages, out().count);
      out().count = 0;
      stream->Leave();
      return Complete(err);
    }
    stream->CountRead(out().done, out().local);
    Complete(static_cast<int>(out().done));
  }

  PagesOut& out() { return read->out; }

  std::optional<ReadStart> start_;
  SettledRead settled_;
  PageRun run_;
  iovec iov_[PageRun::kMax];
};

int PagesRead::Wait(VexClient& client) {
  const ActAs as(stream->user());
  ReadVWA wa;
  wa.read = this;
  return wa.Wait(client);
}

// The operation keeps a pointer to this object and puts the result into it, so it has to live
// until the callback.
void PagesRead::Start(VexClient& client, DispatchCallback cb, void* arg) {
  const ActAs as(stream->user());
  ReadVWA* const wa = ReadVWA::New();
  wa->read = this;
  wa->Start(client, cb, arg);
}

// Relies on cached pages coming before private ones, which holds since a private read is the last
// step of a read. The lock is needed for the cached ones only.
void InodePlus::ReleasePages(Page** pages, int count) {
  int i = 0;
  if (count > 0 && !pages[0]->isPrivate) {
    PageCache& cache = this->cache();
    MutexLock lock(cache.lock());
    for (; i < count && !pages[i]->isPrivate; ++i) cache.Drop(pages[i]);
  }
  for (; i < count; ++i) FreePrivatePage(pages[i]);
  std::fill_n(pages, count, nullptr);  // a mount's daemon may release them twice
}

void DropPages(InodePlus* stream, Page** pages, int count) {
  // A read without data has already left the stream, and a second release finds null: leaving
  // again would upset the count of users that a close waits for.
  if (count == 0 || !pages[0]) return;
  stream->ReleasePages(pages, count);
  stream->Leave();
}

}  // namespace vexa::fs
