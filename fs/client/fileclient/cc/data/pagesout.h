// Reads that hand out pages instead of copying data. The code is in stream-pages.cc.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/readrpc.h"

namespace vexa::fs {

class InodePlus;

// The pages found so far for a range of a file, and their bytes. Pages of the cache come first. The
// reader owns their references, and the private pages. For one thread.
struct PagesOut {
  uint64_t pos = 0;
  uint32_t length = 0;
  iovec* iov = nullptr;  // both have room for PagesIn(pos, length)
  Page** pages = nullptr;

  int count = 0;
  uint32_t done = 0;   // bytes
  uint32_t local = 0;  // bytes that came through shared memory; see Page
  bool atEnd = false;  // everything is there, or the file ends here

  uint64_t at() const { return pos + done; }
  uint32_t left() const { return length - done; }

  // Adds the filled page with the next byte. False when it has no wanted bytes: then the caller
  // keeps it.
  bool Add(Page* page);

  // Adds private pages for the rest, which `args` is to read. PrivateRead takes the result.
  void AddPrivate(ReadArgs* args);
  void PrivateRead(const ReadArgs& args, int64_t bytes);
};

// An operation, which waits or calls back: async/steps.h. Its result is the number of bytes, or a
// negative errno. The pages stay until DropPages (stream_async.h), and closing waits for that.
// Without data there are no pages.
struct PagesRead {
  InodePlus* stream = nullptr;
  bool cached = true;  // false: past the cache, into private pages
  PagesOut out;

  int Wait(VexClient& client);
  void Start(VexClient& client, DispatchCallback cb, void* arg);
};

}  // namespace vexa::fs
