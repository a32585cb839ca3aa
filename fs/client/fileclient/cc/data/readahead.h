// Reading before somebody asks. Streams that are read from front to back queue the pages that will
// be wanted next; a few threads of the process fill them.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/idlethreads.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// How much to read at once, and when to read ahead: without I/O, for one thread at a time.
class ReadAheadWindow {
 public:
  struct Range {
    uint64_t start = 0;
    uint32_t length = 0;
  };
  // The furthest. It takes several threads until a reader's step has become the next request; so
  // long, those on their way have to keep the network busy.
  static constexpr uint32_t kAhead = 4 << 20;

  // Whether reading ahead is worth while for the file.
  explicit ReadAheadWindow(bool enabled) : enabled_(enabled) {}

  // The reader goes on at `pos`.
  void MoveTo(uint64_t pos);
  // What to fetch ahead of him now; empty mostly. Ask again until it is: there can be several
  // pieces. None leaves its chunk.
  Range Next(uint64_t chunkSize);
  // There was no room for that piece.
  void Refused(const Range& piece) { raPos_ = piece.start; }

  // Bytes to fetch at once when a page is missing and the reader wants `length`.
  uint32_t FillSize(uint32_t length) const;

 private:
  const bool enabled_;
  uint64_t pos_ = 0;
  uint64_t raPos_ = 0;  // up to where pieces have been queued
  int inSequence_ = 0;  // pages since the last jump
};

// One piece of work. Whatever it works on has to stay until it is done.
struct RAWorker {
  virtual ~RAWorker() = default;
  virtual void Run() = 0;  // may wait for servers
  RAWorker* next = nullptr;
};

// One for the process. Any thread may queue.
class RAList {
 public:
  void Start(int numThreads);  // at most so many; they come when there is work for them
  void enq(RAWorker* work);    // owned by the list from now on

 private:
  void runner();

  Mutex listMtx_;
  IdleThreads idle_;
  RAWorker* head_ VEXA_GUARDED_BY(listMtx_) = nullptr;
  RAWorker* tail_ VEXA_GUARDED_BY(listMtx_) = nullptr;
  int maxThreads_ VEXA_GUARDED_BY(listMtx_) = 16;
  int numThreads_ VEXA_GUARDED_BY(listMtx_) = 0;
  int numQueued_ VEXA_GUARDED_BY(listMtx_) = 0;
};
extern RAList& g_raList;

}  // namespace vexa::fs
