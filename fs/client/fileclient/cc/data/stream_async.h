// Reads, writes and closes of a stream for callers that can't wait: mounts and the object-store
// gateway. They follow the rules of stream.h, and share its pages and buffers.
//
// Every completion runs exactly once, on the queue of the thread that started the operation, and
// not before the function has returned. It gets what the blocking form returns. Buffers must stay
// valid until then.
//
// preadAsync is in stream-read.cc, DropPages in stream-pages.cc, closeAsync in stream-close.cc.
#pragma once

#include "fs/client/fileclient/cc/data/pagecache.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

struct StreamRead {
  uint64_t pos = 0;
  uint32_t length = 0;
  IdentityRef user = {};  // null: the stream's
};

// Reads into the caller's memory, past the cache.
void preadAsync(InodePlus* stream, const StreamRead& what, void* buffer, DispatchCallback cb,
                void* arg);

// Releases all pages of one PagesRead (pagesout.h) at once. The stream may be gone afterwards.
void DropPages(InodePlus* stream, Page** pages, int count);

// Writes at `pos`, or with ~0 at the stream's position. Completes when the bytes are buffered; with
// `flushInline`, when the servers have them.
void writeAsync(InodePlus* stream, uint64_t pos, const iovec* iov, int numIov, uint32_t length,
                IdentityRef user, DispatchCallback cb, void* arg, bool flushInline = false);

// The completion may free the stream.
void closeAsync(InodePlus* stream, bool flush, DispatchCallback cb, void* arg);

}  // namespace vexa::fs
