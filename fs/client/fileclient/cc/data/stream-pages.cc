// Reads that hand out pages: what both roads share, and the one that waits.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/data/pagesout.h"
#include "fs/client/fileclient/cc/data/stream.h"

namespace vexa::fs {

bool PagesOut::Add(Page* page) {
  const uint32_t start = OffsetInPage(at());
  const uint32_t valid = page->validLen > start ? page->validLen - start : 0;
  const uint32_t part = std::min(valid, left());
  atEnd = part == left() || start + part < kPageSize;
  if (part == 0) return false;
  pages[count] = page;
  iov[count++] = {page->base + start, part};
  done += part;
  return true;
}

void PagesOut::AddPrivate(ReadArgs* args) {
  args->startOff = at();
  args->length = left();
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

void PagesOut::PrivateRead(const ReadArgs& args, int64_t bytes) {
  // Those behind the end of the file are handed out, too, without bytes.
  auto rest = static_cast<size_t>(std::max<int64_t>(bytes, 0));
  done += static_cast<uint32_t>(rest);
  const int first = count - args.numIov;
  for (int i = first; i < count; ++i) {
    const uint32_t start = i == first ? OffsetInPage(args.startOff) : 0;
    pages[i]->base = static_cast<uint8_t*>(iov[i].iov_base) - start;
    iov[i].iov_len = std::min(iov[i].iov_len, rest);
    rest -= iov[i].iov_len;
  }
  atEnd = true;
}

int InodePlus::AddCached(PagesOut* out) {
  const ReadStart start(*inode_);
  PageCache& cache = this->cache();
  PageRun run;
  int err = 0;
  while (!out->atEnd && !err) {
    Page* found;
    MutexLock lock(cache.lock());
    switch (cache.Find(out->at(), out->left(), start, &found, &run)) {
      case PageCache::Next::kWait:
        found->filled.Wait(cache.lock());
        continue;
      case PageCache::Next::kNoRoom:
        return 0;  // waiting while we hold pages ourselves could last for ever
      case PageCache::Next::kFill:
        lock.Unlock();
        Fill(run, run.count);
        break;
      case PageCache::Next::kUse:
        lock.Unlock();
        run.pages[0] = found;
        run.count = 1;
        break;
    }
    for (int i = 0; i < run.count; ++i) {
      Page* const page = run.pages[i];
      if (!err) err = page->error;
      if (err || out->atEnd || !out->Add(page)) {
        MutexLock drop(cache.lock());
        cache.Drop(page);
      }
    }
  }
  return err;
}

int64_t InodePlus::ReadPages(PagesOut* out, bool cached) {
  if (!Enter()) return -EBADF;
  const ActAs user(user_ ? user_ : ThreadUser());
  out->atEnd = out->length == 0;
  int64_t err = cached ? -AddCached(out) : 0;
  if (!err && !out->atEnd) {
    ReadArgs args = {.inode = inode_.get()};
    out->AddPrivate(&args);
    Inode::DataVersion before;
    const int64_t bytes = ReadSettled(args, &before);
    out->PrivateRead(args, bytes);
    err = std::min<int64_t>(bytes, 0);
  }
  if (err || out->done == 0) {
    ReleasePages(out->pages, out->count);
    out->count = 0;
    Leave();
    return err;
  }
  totalBytesRead_.fetch_add(out->done, std::memory_order_relaxed);
  return out->done;
}

void InodePlus::ReleasePages(Page** pages, int count) {
  int i = 0;
  if (count > 0 && !pages[0]->isPrivate) {
    PageCache& cache = this->cache();
    MutexLock lock(cache.lock());
    for (; i < count && !pages[i]->isPrivate; ++i) cache.Drop(pages[i]);
  }
  for (; i < count; ++i) FreePrivatePage(pages[i]);
  std::fill_n(pages, count, nullptr);  // a mount's daemon may give them back again
}

}  // namespace vexa::fs
