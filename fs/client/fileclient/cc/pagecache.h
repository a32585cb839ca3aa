// The pages of a file that one stream has read or is about to read.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/pagepool.h"
#include "fs/client/fileclient/cc/waitlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// A page belongs to the cache; whoever holds a reference may read its bytes once it is filled.
// Everything but the bytes is guarded by the cache's lock.
struct Page {
  // kFilling: on its way, held by the one who fills it. kValid: also after a failure, see `error`.
  enum State : uint8_t { kInvalid, kFilling, kValid };

  uint64_t pageId = 0;  // offset in the file / kPageSize
  uint8_t* base = nullptr;
  uint32_t validLen = 0;  // less than a page at the end of the file
  State state = kInvalid;
  bool inShm = false;
  bool isPrivate = false;  // of a single read; in no cache
  int ref = 0;
  int error = 0;  // why it couldn't be filled; a positive errno
  int64_t fetchedMs = 0;
  uint64_t version = 0;  // Inode::DataVersion::version before it was read
  WaitList filled;
  Page* lruPrev = nullptr;
  Page* lruNext = nullptr;
};

// Whether a page may still be used: for 3 seconds, and only while nobody here has changed it.
bool IsPageFresh(const Page& page, const Inode::DataVersion& now, int64_t nowMs);

// Consecutive pages that one request fills.
struct PageRun {
  uint64_t firstPageId = 0;
  std::vector<Page*> pages;
};

// Part of a stream, made at its first read. Pages get their memory when they are filled first.
// Functions that need the lock say so; none waits for a server.
class PageCache {
 public:
  static constexpr int kMaxRun = 65;  // a fill of 512 KiB that doesn't begin at a page

  explicit PageCache(int numPages);
  ~PageCache();  // no page is held

  Mutex& lock() VEXA_RETURN_CAPABILITY(cacheMtx_) { return cacheMtx_; }

  // What a reader of this range has to do next.
  struct Plan {
    enum Kind : uint8_t {
      kUse,     // `page` holds the first byte; it is referenced
      kWait,    // for `page`, which somebody else fills; then ask again
      kFill,    // the pages of `run`, which are now his to fill
      kNoRoom,  // wait for freed(); then ask again
    } kind = kNoRoom;
    Page* page = nullptr;
    PageRun run;
  };
  Plan Next(uint64_t offset, uint64_t length, const Inode::DataVersion& now)
      VEXA_REQUIRES(cacheMtx_);
  // The same for reading ahead: only pages that are absent, and only as far as there is room.
  PageRun TakeAbsent(uint64_t offset, uint64_t length) VEXA_REQUIRES(cacheMtx_);

  // Ends a fill: `bytes` of the run were read, or a negative errno. Wakes all who wait. The one who
  // filled it keeps a reference on `keep`.
  void Filled(const PageRun& run, int64_t bytes, const Inode::DataVersion& before,
              const Page* keep);

  void Drop(Page* page);
  // After a write to the range.
  void invalidateRange(uint64_t start, uint64_t end);

  WaitList& freed() VEXA_REQUIRES(cacheMtx_) { return freed_; }

 private:
  Mutex cacheMtx_;
  const int numPages_;
  std::unordered_map<uint64_t, std::unique_ptr<Page>> pages_ VEXA_GUARDED_BY(cacheMtx_);
  Page* lruHead_ VEXA_GUARDED_BY(cacheMtx_) = nullptr;  // nobody holds these; oldest last
  Page* lruTail_ VEXA_GUARDED_BY(cacheMtx_) = nullptr;
  WaitList freed_ VEXA_GUARDED_BY(cacheMtx_);
};

}  // namespace vexa::fs
