// The pages of a file that a stream has read, or is about to read.
#pragma once

#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/data/readahead.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/common/clock.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct PagesAhead;

// A page belongs to the cache. The bytes of a filled page may be read by anyone with a reference.
// Everything else is guarded by the cache's lock.
struct Page {
  // kFilling: being read, held by the thread that fills it. kValid: also after a failure, see
  // `error`.
  enum State : uint8_t { kInvalid, kFilling, kValid };

  uint64_t pageId = 0;  // offset in the file / kPageSize
  uint8_t* base = nullptr;
  uint32_t validLen = 0;  // less than a page at the end of the file
  State state = kInvalid;
  bool isPrivate = false;  // for a single read; in no cache
  bool isListed = false;   // in the table; replaced pages that are still held aren't
  bool isLocal = false;    // all of its data came through this host's shared memory
  bool isLeft = false;     // its reader has gone elsewhere
  int ref = 0;
  int error = 0;  // why it couldn't be filled; a positive errno
  int64_t filledMs = 0;
  uint64_t version = 0;  // Inode::DataVersion::version before it was read
  WaitList filled;
  PagesAhead* ahead = nullptr;  // the queued work that will fill it, if any
  Page* hashNext = nullptr;
  ListLink<Page> lruLink;
};

// A page that is in no cache.
Page* NewPrivatePage(uint64_t pageId);
void FreePrivatePage(Page* page);

// When a read began.
struct ReadStart {
  explicit ReadStart(const Inode& inode) : data(inode.dataVersion()), ms(clk::MonoMs()) {}

  Inode::DataVersion data;
  int64_t ms;
};

// Whether a read that began at `start` may use the page: for 3 seconds, and only if nothing here
// had changed its data by then. So writes needn't tell any cache. A page that couldn't be filled is
// only used by the reads that hold it already.
bool IsPageFresh(const Page& page, const ReadStart& start);

// Consecutive pages that one request fills.
struct PageRun {
  static constexpr int kMax = 65;  // a fill of 512 KiB that doesn't begin at a page

  uint64_t start() const { return firstPageId * kPageSize; }
  uint32_t length() const { return static_cast<uint32_t>(count) * kPageSize; }
  void Describe(iovec* iov) const {
    for (int i = 0; i < count; ++i) iov[i] = {pages[i]->base, kPageSize};
  }
  // Takes over the pages' memory, which may have been exchanged while they were filled.
  void TakeBack(const iovec* iov) {
    for (int i = 0; i < count; ++i) pages[i]->base = static_cast<uint8_t*>(iov[i].iov_base);
  }

  uint64_t firstPageId = 0;
  int count = 0;
  Page* pages[kMax];
};

// Fills pages ahead of their reader.
struct PagesAhead : RAWorker {
  PageRun run;
};

// Part of a stream, made at its first read. Pages get their memory when they are first used.
// Functions that need the lock say so; none waits for a server.
class PageCache {
 public:
  explicit PageCache(int numPages);
  ~PageCache();  // all pages must have been given back

  // The pages that it takes to read this far ahead, and how far there is room to.
  static constexpr int PagesFor(uint32_t ahead) { return ahead / kPageSize + kKeptAfterUse; }
  uint64_t MostAhead() const {
    return numPages_ > kKeptAfterUse ? (numPages_ - kKeptAfterUse) * kPageSize : 0;
  }

  Mutex& lock() VEXA_RETURN_CAPABILITY(cacheMtx_) { return cacheMtx_; }

  enum class Next {
    kUse,     // `page` holds the first byte; it is referenced
    kWait,    // for `page`, which is being filled; then ask again
    kFill,    // `run`, whose pages the caller has to fill
    kNoRoom,  // wait for freed(); then ask again
  };
  // Takes what a reader of this range needs next, and says what the reader has to do with it.
  Next TakeNext(uint64_t offset, uint32_t length, const ReadStart& start, Page** page, PageRun* run)
      VEXA_REQUIRES(cacheMtx_);
  // The same for reading ahead: takes only missing pages, and pushes out no pages that still wait
  // for their reader; those that were left unread only with `mayReplace`. False when there is none.
  // Queue the work before unlocking.
  bool TakeAbsent(uint64_t offset, uint32_t length, const ReadStart& start, bool mayReplace,
                  PagesAhead* work) VEXA_REQUIRES(cacheMtx_);
  // Call it before waiting for a page. If no thread has begun to read it ahead, the caller gets the
  // run to fill.
  bool TakeBack(Page* page, PageRun* run) VEXA_REQUIRES(cacheMtx_);
  // Gives up everything that no thread has begun to read ahead. False when there is nothing.
  bool DropAhead() VEXA_REQUIRES(cacheMtx_);
  // The reader of these pages has gone elsewhere. They stay until others take their place.
  void LeaveUnread(uint64_t offset, uint32_t length) VEXA_REQUIRES(cacheMtx_);

  // Ends a fill, and wakes everyone who waits for it. The caller keeps its reference on the first
  // `numKept` pages.
  struct Fill {
    int64_t bytes = 0;  // bytes read into the run, or a negative errno
    uint32_t localBytes = 0;
  };
  void Filled(const PageRun& run, const Fill& fill, const Inode::DataVersion& before, int numKept);

  // Gives back a reference.
  void Drop(Page* page) VEXA_REQUIRES(cacheMtx_) { Release(page, true); }

  WaitList& freed() VEXA_REQUIRES(cacheMtx_) { return freed_; }

 private:
  // How many pages stay for other readers after they were read, if there is room.
  static constexpr int kKeptAfterUse = 32;

  Page*& Bucket(uint64_t pageId) VEXA_REQUIRES(cacheMtx_) { return table_[pageId % table_.size()]; }
  Page* Lookup(uint64_t pageId) VEXA_REQUIRES(cacheMtx_);
  void Unlist(Page* page) VEXA_REQUIRES(cacheMtx_);
  // A page that isn't needed; null when there is none.
  Page* Take(const ReadStart& start, bool forReadAhead) VEXA_REQUIRES(cacheMtx_);
  void TakeRun(uint64_t offset, uint32_t length, const ReadStart& start, PagesAhead* ahead,
               PageRun* run) VEXA_REQUIRES(cacheMtx_);
  void Release(Page* page, bool used) VEXA_REQUIRES(cacheMtx_);

  Mutex cacheMtx_;
  const size_t numPages_;
  std::vector<std::unique_ptr<Page>> pages_ VEXA_GUARDED_BY(cacheMtx_);
  std::vector<Page*> table_ VEXA_GUARDED_BY(cacheMtx_);  // by number, in chains
  // Pages without references, next to be reused first: those that were read, and those that were
  // filled ahead.
  LinkedList<Page, &Page::lruLink> used_ VEXA_GUARDED_BY(cacheMtx_);
  LinkedList<Page, &Page::lruLink> ahead_ VEXA_GUARDED_BY(cacheMtx_);
  WaitList freed_ VEXA_GUARDED_BY(cacheMtx_);
};

}  // namespace vexa::fs
