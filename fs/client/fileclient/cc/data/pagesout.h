// Reads that hand out pages instead of copying data.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/readrpc.h"

namespace vexa::fs {

class InodePlus;

// The pages that have been found so far for a range of a file, and their bytes. Those of the cache
// come first; their references, like the private pages, belong to the reader. For one thread.
struct PagesOut {
  uint64_t pos = 0;
  uint32_t length = 0;
  iovec* iov = nullptr;  // both have room for PagesIn(pos, length)
  Page** pages = nullptr;

  int count = 0;
  uint32_t done = 0;   // bytes
  uint32_t local = 0;  // of them: see Page
  bool atEnd = false;  // all is there, or the file ends here

  uint64_t at() const { return pos + done; }
  uint32_t left() const { return length - done; }

  // The filled page with the next byte. False when it has none that is wanted: then it stays the
  // caller's.
  bool Add(Page* page);

  // The rest in private pages, for `args` to read; then what became of it.
  void AddPrivate(ReadArgs* args);
  void PrivateRead(const ReadArgs& args, int64_t bytes);
};

// An operation, which waits or calls back: async/steps.h. Its result is the number of bytes, or a
// negative errno. The pages stay until DropPages (stream_async.h), for which closing waits; there
// are none without data.
struct PagesRead {
  InodePlus* stream = nullptr;
  bool cached = true;  // false: past the cache, in pages of their own
  PagesOut out;

  int Wait(VexClient& client);
  void Start(VexClient& client, DispatchCallback cb, void* arg);
};

}  // namespace vexa::fs
