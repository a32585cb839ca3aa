/*
 * Hands out the pages of a file and picks which one is reused next. A reader calls TakeNext under
 * the lock, then uses a page, waits for one, or fills a run and ends it with Filled; work that
 * reads ahead gets its run from TakeAbsent. A reference keeps a page out of `used_` and `ahead_`,
 * where Take looks for pages to reuse.
 */
#include "fs/client/fileclient/cc/data/pagecache.h"

#include <algorithm>

#include "fs/common/clock.h"

namespace vexa::fs {

static constexpr int64_t kFreshMs = 3000;

Page* NewPrivatePage(uint64_t pageId) {
  auto* const page = new Page;
  page->pageId = pageId;
  page->base = AllocOnePage();
  page->isPrivate = true;
  return page;
}

void FreePrivatePage(Page* page) {
  FreeOnePage(page->base);
  delete page;
}

// The age counts from the end of the fill: a page filled at 1000 ms serves reads that begin up to
// 4000 ms. A page that ends at or below `minSeen` is accepted whatever its version.
bool IsPageFresh(const Page& page, const ReadStart& start) {
  if (page.state != Page::kValid || page.error || start.ms - page.filledMs > kFreshMs) return false;
  return (page.pageId + 1) * kPageSize <= start.data.minSeen || page.version >= start.data.version;
}

PageCache::PageCache(int numPages)
    : numPages_(static_cast<size_t>(std::max(numPages, 1))), table_(numPages_) {}

PageCache::~PageCache() {
  for (const auto& page : pages_) FreeOnePage(page->base);
}

Page* PageCache::Lookup(uint64_t pageId) {
  Page* page = Bucket(pageId);
  while (page && page->pageId != pageId) page = page->hashNext;
  return page;
}

// Call it before `pageId` changes, since that leads to the chain. Whoever holds the page keeps it;
// Release then puts it first in line for reuse.
void PageCache::Unlist(Page* page) {
  if (!page->isListed) return;
  Page** link = &Bucket(page->pageId);
  while (*link != page) link = &(*link)->hashNext;
  *link = page->hashNext;
  page->isListed = false;
}

// Prefers a read page, if more than 32 are kept or all `numPages_` exist, then new memory, then a
// page filled ahead. Reading ahead gets the last kind only if it was left unread or is older than
// 3 seconds.
Page* PageCache::Take(const ReadStart& start, bool forReadAhead) {
  Page* page = nullptr;
  if (used_.Size() > kKeptAfterUse || (!used_.Empty() && pages_.size() >= numPages_)) {
    page = used_.PopFront();
  } else if (pages_.size() < numPages_) {
    page = pages_.emplace_back(std::make_unique<Page>()).get();
    page->base = AllocOnePage();
  } else if (!ahead_.Empty() && (!forReadAhead || ahead_.Front()->isLeft ||
                                 start.ms - ahead_.Front()->filledMs > kFreshMs)) {
    page = ahead_.PopFront();
  }
  if (page) Unlist(page);
  return page;
}

void PageCache::TakeRun(uint64_t offset, uint32_t length, const ReadStart& start, PagesAhead* ahead,
                        PageRun* run) {
  const int wanted = std::min(PagesIn(offset, length), PageRun::kMax);
  run->firstPageId = PageOf(offset);
  for (run->count = 0; run->count < wanted; ++run->count) {
    const uint64_t pageId = run->firstPageId + static_cast<uint64_t>(run->count);
    if (Page* const old = Lookup(pageId)) {
      // Ends the run here, so that it has no gaps and nothing that is present or on its way is
      // read again.
      if (old->state == Page::kFilling || IsPageFresh(*old, start)) break;
      Unlist(old);
    }
    Page* const page = Take(start, ahead != nullptr);
    if (!page) break;
    page->pageId = pageId;
    page->state = Page::kFilling;
    page->isLeft = false;
    page->ahead = ahead;
    page->ref = 1;
    page->isListed = true;
    page->hashNext = Bucket(pageId);
    Bucket(pageId) = page;
    run->pages[run->count] = page;
  }
}

PageCache::Next PageCache::TakeNext(uint64_t offset, uint32_t length, const ReadStart& start,
                                    Page** page, PageRun* run) {
  Page* const present = Lookup(PageOf(offset));
  *page = present;
  if (present && present->state == Page::kFilling) return Next::kWait;
  if (present && IsPageFresh(*present, start)) {
    // The first reference takes the page out of its list, so that Take can't reuse it.
    if (present->ref++ == 0) LinkedList<Page, &Page::lruLink>::Unlink(present);
    return Next::kUse;
  }
  TakeRun(offset, length, start, nullptr, run);
  return run->count > 0 ? Next::kFill : Next::kNoRoom;
}

bool PageCache::TakeAbsent(uint64_t offset, uint32_t length, const ReadStart& start,
                           bool mayReplace, PagesAhead* work) {
  // Left pages go to the front of the list and others to the back, so the first one tells whether
  // there are any.
  if (!mayReplace && !ahead_.Empty() && ahead_.Front()->isLeft) return false;
  TakeRun(offset, length, start, work, &work->run);
  return work->run.count > 0;
}

// Filled doesn't clear `ahead`, so it is followed only while the page is being filled. On success
// the work is deleted, and the pages' references pass to the caller with the run.
bool PageCache::TakeBack(Page* page, PageRun* run) {
  // The work exists until its pages are filled.
  if (page->state != Page::kFilling || !page->ahead || !g_raList.Take(page->ahead)) return false;
  const std::unique_ptr<PagesAhead> work(page->ahead);
  *run = work->run;
  for (int i = 0; i < run->count; ++i) run->pages[i]->ahead = nullptr;
  return true;
}

bool PageCache::DropAhead() {
  bool found = false;
  PageRun run;
  for (const auto& page : pages_) {
    // The first page found brings back its whole run; the others then have no `ahead` and are
    // skipped.
    if (!TakeBack(page.get(), &run)) continue;
    found = true;
    for (int i = 0; i < run.count; ++i) {
      Unlist(run.pages[i]);
      Release(run.pages[i], false);
    }
  }
  return found;
}

void PageCache::LeaveUnread(uint64_t offset, uint32_t length) {
  const uint64_t first = PageOf(offset);
  for (uint64_t id = first; id < first + PagesIn(offset, length); ++id) {
    Page* const page = Lookup(id);
    if (!page) continue;
    page->isLeft = true;
    if (!ahead_.Contains(page)) continue;
    ahead_.Remove(page);
    // Pages 4, 5 and 6 end up as 6, 5, 4, so the farthest is reused first.
    ahead_.PushFront(page);
  }
}

void PageCache::Filled(const PageRun& run, const Fill& fill, const Inode::DataVersion& before,
                       int numKept) {
  const int64_t nowMs = clk::MonoMs();
  int64_t left = std::max<int64_t>(fill.bytes, 0);
  MutexLock lock(cacheMtx_);
  for (int i = 0; i < run.count; ++i) {
    Page* const page = run.pages[i];
    // If three pages get one page and 100 bytes, their valid lengths are kPageSize, 100 and 0.
    page->validLen = static_cast<uint32_t>(std::min<int64_t>(left, kPageSize));
    left -= page->validLen;
    page->error = fill.bytes < 0 ? static_cast<int>(-fill.bytes) : 0;
    page->isLocal = fill.bytes > 0 && fill.localBytes == fill.bytes;
    page->state = Page::kValid;
    // The version from before the read, so that a change made during the fill isn't hidden from
    // later reads.
    page->version = before.version;
    page->filledMs = nowMs;
    page->filled.WakeAll();
    if (i >= numKept) Release(page, false);
  }
}

void PageCache::Release(Page* page, bool used) {
  if (--page->ref > 0) return;
  if (!page->isListed) {
    page->state = Page::kInvalid;
    used_.PushFront(page);
  } else if (used) {
    used_.PushBack(page);
  } else if (page->isLeft) {
    ahead_.PushFront(page);
  } else {
    ahead_.PushBack(page);
  }
  freed_.WakeAll();
}

}  // namespace vexa::fs
