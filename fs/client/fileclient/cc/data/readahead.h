// Reads data before it is asked for. Streams that are read from front to back queue the next pages;
// a few threads of the process fill them.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/idlethreads.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Decides how much to read at once, and when to read ahead. No I/O; for one thread at a time.
class ReadAheadWindow {
 public:
  struct Range {
    uint64_t start = 0;
    uint32_t length = 0;
  };
  // How far to read ahead. A fast network needs many requests on their way, because several
  // threads have to run before the reader's progress leads to the next one.
  static constexpr uint32_t kAhead = 4 << 20;

  // Whether reading ahead is worth while for the file.
  explicit ReadAheadWindow(bool enabled) : enabled_(enabled) {}

  // The reader continues at `pos`. Returns the pages that it leaves unread, although they may have
  // been fetched; mostly none.
  Range MoveTo(uint64_t pos);
  // What to fetch ahead of the reader now; mostly empty. Ask again until it is, as there can be
  // several pieces. A piece never crosses the end of its chunk, and none begins where there is no
  // room, more than `most` bytes ahead.
  Range Next(uint64_t chunkSize, uint64_t most = kAhead);
  // Whether the piece may replace pages that were left unread. That depends on how far the reader
  // has come since its last jump, so that readers that jump often don't fetch much in vain.
  bool MayReplace(const Range& piece) const;
  // There was no room for this piece.
  void Refused(const Range& piece) { raPos_ = piece.start; }

  // Bytes to fetch at once when a page is missing and the reader wants `length`.
  uint32_t FillSize(uint32_t length) const;

 private:
  const bool enabled_;
  uint64_t pos_ = 0;
  uint64_t start_ = 0;  // where it went after the last jump; short skips don't count
  uint64_t raPos_ = 0;  // pieces have been queued up to here
  int inSequence_ = 0;  // pages since the last jump
};

// A piece of work. Whatever it uses must stay until it is done.
struct RAWorker {
  virtual ~RAWorker() = default;
  virtual void Run() = 0;  // may wait for servers
  ListLink<RAWorker> link;
};

// One for the process. Any thread may add work.
class RAList {
 public:
  void Start(int numThreads);  // the most; they start when there is work
  void enq(RAWorker* work);    // the list owns it from now on
  // Gives the work back, unless a thread has begun it. All threads may be waiting for a silent
  // server, so whoever needs the result does the work instead.
  bool Take(RAWorker* work);

 private:
  void runner();

  Mutex listMtx_;  // innermost
  IdleThreads idle_;
  LinkedList<RAWorker, &RAWorker::link> queue_ VEXA_GUARDED_BY(listMtx_);
  int maxThreads_ VEXA_GUARDED_BY(listMtx_) = 16;
  int numThreads_ VEXA_GUARDED_BY(listMtx_) = 0;
};
extern RAList& g_raList;

}  // namespace vexa::fs
