// Reading before somebody asks. Streams that are read from front to back queue the pages that will
// be wanted next; a few threads of the process fill them.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/pagecache.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class InodePlus;

// When to read ahead, and how far: without I/O, for one thread at a time.
class ReadAheadWindow {
 public:
  struct Range {
    uint64_t start = 0;
    uint64_t length = 0;
  };
  // The next read begins at `pos`. Returns what to fetch ahead, an empty range mostly.
  Range Next(uint64_t pos, uint64_t chunkSize);
  // Bytes to fetch at once when a page is missing.
  uint32_t fillSize() const { return sequential_ ? kSequentialFill : kRandomFill; }

 private:
  static constexpr uint32_t kSequentialFill = 64 * 1024;
  static constexpr uint32_t kRandomFill = 512 * 1024;

  uint64_t prevPage_ = 0;
  uint64_t raPos_ = 0;  // up to where pages have been queued
  int hits_ = 0;
  bool sequential_ = false;
};

// One piece of work. The stream counts its own and stays until they are done.
struct RAWorker {
  virtual ~RAWorker() = default;
  virtual void Run() = 0;  // may wait for servers
  IdentityRef user;        // for whom
  RAWorker* next = nullptr;
};

// One for the process. Any thread may queue.
class RAList {
 public:
  void Start(int numThreads);  // once; later calls do nothing
  void enq(RAWorker* work);    // owned by the list

 private:
  void runner();

  Mutex listMtx_;
  CondVar listCond_;
  RAWorker* head_ VEXA_GUARDED_BY(listMtx_) = nullptr;
  RAWorker* tail_ VEXA_GUARDED_BY(listMtx_) = nullptr;
  bool started_ VEXA_GUARDED_BY(listMtx_) = false;
};
extern RAList g_raList;

}  // namespace vexa::fs
