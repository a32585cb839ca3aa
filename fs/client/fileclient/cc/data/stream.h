// An open file as a program uses it: with a position, cached pages, and pages read ahead.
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

// Locked by threads that read ahead, around each piece.
class ReadAheadGuard {
 public:
  virtual ~ReadAheadGuard() = default;
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
};

// Belongs to the face that opened it. Several threads may use a stream. Closing waits for them, and
// later calls get EBADF. Reads and writes act for the user who opened the stream, and leave the
// thread's user as it was.
//
// Reads return the bytes read, which are fewer than wanted only at the end of the file; writes
// return the bytes written, which is all. After an error both return a negative errno, and the
// position stays.
//
// Lock order: streamMtx_, PageCache::cacheMtx_, Inode::sizeLock_. The first is held for a whole
// read or write at the position, also while it waits for servers.
class InodePlus {
 public:
  // `user`: null for the thread's.
  InodePlus(InodeRef inode, hdfsStreamType type, IdentityRef user);
  ~InodePlus();  // must be closed before

  // ---- At the stream's position, one at a time
  int64_t read(void* buffer, uint32_t length);
  int64_t write(const void* buffer, uint32_t length);
  int Seek(uint64_t pos);
  uint64_t Tell();

  // ---- Anywhere, in parallel
  int64_t pread(uint64_t pos, void* buffer, uint32_t length);  // past the cache
  int64_t pwrite(uint64_t pos, const void* buffer, uint32_t length);
  int64_t pwritev(uint64_t pos, const iovec* iov, int numIov, uint32_t length);
  // Through the cache, without moving the position or reading ahead. PagesRead gives pages instead
  // of copies.
  int64_t readll(uint64_t pos, void* buffer, uint32_t length);
  // Fetches whole pieces of `size` bytes into the cache, as far as there is room. Doesn't wait.
  void readAhead(uint64_t start, uint64_t end, uint32_t size);

  // 0 or an errno. flushBuffers hands the data to the servers, flushToDisk makes sure that it
  // lasts.
  int flushBuffers();
  int flushToDisk(const SyncOptions& options);
  // Ends the stream. 0, or the first error of the writes that were left.
  int closeFile(bool flush);

  // Keeps the stream from being closed until Leave(); false when it is closing. For several
  // operations that belong together; a single one does this by itself. After Leave() the stream
  // mustn't be touched.
  bool Enter();
  void Leave();

  Inode* inode() const { return inode_.get(); }  // null once closed
  VexClient& client() const { return client_; }
  hdfsStreamType type() const { return type_; }
  // The user for whom it reads and writes.
  IdentityRef user() const { return user_ ? user_ : ThreadUser(); }
  // How many bytes reads have returned; `local` of them came through this host's shared memory.
  struct BytesRead {
    uint64_t total = 0;
    uint64_t local = 0;
  };
  BytesRead bytesRead() const;

  // Size of the cache, to be set before the first read; 0: depends on the file's size and the type,
  // and on how much the caches of other streams have.
  std::atomic<int> cachePages{0};
  std::atomic<bool> skipCache{false};    // read past the cache: direct I/O of a mount
  std::atomic<bool> flushInline{false};  // send writes at once
  ReadAheadGuard* aheadGuard = nullptr;  // set before the first read; may be null

 private:
  friend class PReadWA;  // operations
  friend class ReadVWA;
  friend class WriteWA;
  friend class CloseStreamWA;
  friend struct StreamAhead;  // fills pages on a thread of g_raList
  friend void DropPages(InodePlus* stream, Page** pages, int count);

  PageCache& cache();
  void LetGoOfInode();

  // Without read-ahead when `window` is null.
  int64_t ReadCached(uint64_t pos, void* buffer, uint32_t length, ReadAheadWindow* window);
  // Returns the page that holds a byte, with a reference, and gives `former` back. Reads up to
  // `length` bytes if necessary.
  Page* MoveToPage(uint64_t pos, uint32_t length, const ReadStart& start, Page* former);
  // Fills pages that are the caller's to fill. It keeps its reference on the first `numKept`.
  // Waits.
  void Fill(PageRun& run, int numKept);
  void ReleasePages(Page** pages, int count);
  void CountRead(uint32_t bytes, uint32_t local);
  // Writes at the position, and moves it. Waits.
  int64_t WriteHere(WriteArgs args);
  // False when there is no room, or nothing to fetch.
  bool QueueReadAhead(uint64_t start, uint32_t length, bool mayReplace, const IdentityRef& user);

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
  int inUse_ VEXA_GUARDED_BY(exitMtx_) = 0;  // operations, also reads ahead
  bool exiting_ VEXA_GUARDED_BY(exitMtx_) = false;
  WaitList idle_ VEXA_GUARDED_BY(exitMtx_);

  std::atomic<PageCache*> pageCache_{nullptr};  // owned; made at the first read
};

}  // namespace vexa::fs
