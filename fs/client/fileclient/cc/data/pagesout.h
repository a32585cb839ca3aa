// What a read hands out instead of copying data.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/readrpc.h"

namespace vexa::fs {

// The pages that have been found so far for a range of a file, and their bytes. Those of the cache
// come first; their references, like the private pages, belong to the reader. For one thread.
struct PagesOut {
  uint64_t pos = 0;
  uint32_t length = 0;
  iovec* iov = nullptr;  // both have room for PagesIn(pos, length)
  Page** pages = nullptr;

  int count = 0;
  uint32_t done = 0;   // bytes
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

}  // namespace vexa::fs
