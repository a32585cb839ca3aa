// Work areas of asynchronous writes and flushes: see inodewrite.h. What need not wait is done on
// the caller's queue; the rest goes on a thread that may.
#pragma once

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/inodewrite.h"

namespace vexa::fs {

struct BufferedWriteWA : SlabWA {
  AsyncTask task;
  VexClient* client = nullptr;
  Inode* inode = nullptr;  // the caller holds it
  WriteArgs args;          // the data stays where it is until the completion
  int qid = 0;             // of the caller
  DispatchCallback cb = nullptr;

  void Reset() { args = {}; }
};

struct FlushBuffersWA : SlabWA {
  AsyncTask task;
  Inode* inode = nullptr;
  uint64_t flushToPos = 0;
  int qid = 0;
  DispatchCallback cb = nullptr;

  void Reset() {}
};

}  // namespace vexa::fs
