// Work areas of asynchronous writes and flushes: see inodewrite.h. What need not wait is done at
// once; the rest goes on a thread that may.
#pragma once

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"

namespace vexa::fs {

struct BufferedWriteWA {
  Inode* inode = nullptr;  // the caller holds it
  WriteArgs args;
  uint32_t done = 0;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
  int qid = 0;  // of the caller
  int instance = 0;
  AsyncTask task;
  GlobalDispatchWA globWA;
};

struct FlushBuffersWA {
  Inode* inode = nullptr;  // the caller holds it
  uint64_t flushToPos = 0;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
  int qid = 0;
  int instance = 0;
  AsyncTask task;
  GlobalDispatchWA globWA;
};

}  // namespace vexa::fs
