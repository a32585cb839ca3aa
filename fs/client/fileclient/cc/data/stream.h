// An open file as a program uses it: with a position, pages that were read, and pages read ahead.
#pragma once

#include <atomic>
#include <memory>

#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/readahead.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class PageCache;
struct Page;
struct PageRun;
struct WriteArgs;
struct ReadStart;

enum hdfsStreamType : int {
  UNINITIALIZED = 0,
  INPUT_STREAM = 1,
  OUTPUT_STREAM = 2,
  READ_WRITE_STREAM = 3,
};

// Held by threads that read ahead, around each piece.
class ReadAheadGuard {
 public:
  virtual ~ReadAheadGuard() = default;
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
};

// Belongs to the face that opened it. Several threads may use one stream; closing it waits for
// them, and whoever comes later gets EBADF. Reads and writes act for the user who opened the
// stream, and leave the thread's user as it was.
//
// Reads return the bytes read, which are fewer than wanted only at the end of the file; writes
// those written, which is all. Otherwise both return a negative errno, and the position stays.
//
// Lock order: streamMtx_, PageCache::cacheMtx_, Inode::sizeLock_. The first is held for a whole
// read or write at the position, also while it waits for servers.
class InodePlus {
 public:
  // `user` null: the thread's.
  InodePlus(InodeRef inode, hdfsStreamType type, IdentityRef user);
  ~InodePlus();  // closed before

  // ---- At the stream's position, one at a time
  int64_t read(void* buffer, uint32_t length);
  int64_t write(const void* buffer, uint32_t length);
  int Seek(uint64_t pos);
  uint64_t Tell();

  // ---- Anywhere; in parallel
  int64_t pread(uint64_t pos, void* buffer, uint32_t length);  // past the cache
  int64_t pwrite(uint64_t pos, const void* buffer, uint32_t length);
  int64_t pwritev(uint64_t pos, const iovec* iov, int numIov, uint32_t length);
  // Through the cache, without moving the position or reading ahead. For pages instead of copies:
  // PagesRead.
  int64_t readll(uint64_t pos, void* buffer, uint32_t length);
  // Fetches whole pieces of `size` bytes into the cache, as far as there is room. Doesn't wait.
  void readAhead(uint64_t start, uint64_t end, uint32_t size);

  // 0 or an errno. flushBuffers hands the data to the servers, flushToDisk makes it last.
  int flushBuffers();
  int flushToDisk(const SyncOptions& options);
  // Ends the stream. 0, or the first error of what was still to be written.
  int closeFile(bool flush);

  // Keeps the stream from being closed, or says that it is closing. For several operations that
  // belong together; each of them does so by itself. Leave() is the last touch.
  bool Enter();
  void Leave();

  Inode* inode() const { return inode_.get(); }  // null once closed
  VexClient& client() const { return client_; }
  hdfsStreamType type() const { return type_; }
  // For whom its reads and writes act.
  IdentityRef user() const { return user_ ? user_ : ThreadUser(); }
  // Handed out so far; `local` of them came through this host's shared memory.
  struct BytesRead {
    uint64_t total = 0;
    uint64_t local = 0;
  };
  BytesRead bytesRead() const;

  // Pages of the cache, before the first read; 0: by the file's size and the type.
  std::atomic<int> cachePages{0};
  std::atomic<bool> skipCache{false};    // read past the cache: direct I/O of a mount
  std::atomic<bool> flushInline{false};  // send writes at once
  ReadAheadGuard* aheadGuard = nullptr;  // before the first read; may be null

 private:
  friend class PReadWA;  // operations
  friend class ReadVWA;
  friend class WriteWA;
  friend class StreamAhead;  // a fill on a thread of g_raList
  friend void DropPages(InodePlus* stream, Page** pages, int count);

  PageCache& cache();
  void LetGoOfInode();

  // Without read-ahead when `window` is null.
  int64_t ReadCached(uint64_t pos, void* buffer, uint32_t length, ReadAheadWindow* window);
  // The page that holds a byte, referenced; `former` goes back. Fills up to `length` bytes if need
  // be.
  Page* GetPage(uint64_t pos, uint32_t length, const ReadStart& start, Page* former);
  // Pages that are the caller's to fill; he keeps his reference on the first `numKept`. Waits.
  void Fill(PageRun& run, int numKept);
  void ReleasePages(Page** pages, int count);
  void CountRead(uint32_t bytes, uint32_t local);
  // At the position, which moves. Waits.
  int64_t WriteHere(WriteArgs args);
  // False when there is no room, or nothing to fetch.
  bool QueueReadAhead(uint64_t start, uint32_t length, const IdentityRef& user);

  InodeRef inode_;
  VexClient& client_;
  const hdfsStreamType type_;
  const IdentityRef user_;
  const bool readsAhead_;
  std::atomic<uint64_t> totalBytesRead_{0};
  std::atomic<uint64_t> localBytesRead_{0};

  Mutex streamMtx_;
  uint64_t curPos_ VEXA_GUARDED_BY(streamMtx_) = 0;
  ReadAheadWindow window_ VEXA_GUARDED_BY(streamMtx_);

  Mutex exitMtx_;                            // innermost
  int inUse_ VEXA_GUARDED_BY(exitMtx_) = 0;  // operations, also those reading ahead
  bool exiting_ VEXA_GUARDED_BY(exitMtx_) = false;
  WaitList idle_ VEXA_GUARDED_BY(exitMtx_);

  std::atomic<PageCache*> pageCache_{nullptr};  // owned; made at the first read
};

}  // namespace vexa::fs
