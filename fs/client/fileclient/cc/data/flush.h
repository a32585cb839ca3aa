// Waits for written data without keeping a thread. Each object is an operation, which waits or
// calls back: async/steps.h. The caller keeps the inode until the end.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

// Waits until everything that is written to a range by now has arrived, or has failed. Reads begin
// with it.
class AwaitWritesWA : public AsyncOp<AwaitWritesWA> {
 public:
  Inode* inode = nullptr;
  uint64_t start = 0;
  uint64_t end = ~0ull;  // after the last byte

  // Before the wait for buffers:
  Inode::DataVersion before;  // the data's version
  uint64_t size = 0;          // the file's size; not less than what was written by then

 private:
  friend AsyncOp;
  void Run(int);
  void AwaitBehind(int);
  void LookAtBuffers();
  void AwaitBuffers(int);

  uint64_t age_ = 0;
};

// InodeWrites::FlushBuffers for the whole file or, with `closes`, FinishFile.
class FlushFileWA : public AsyncOp<FlushFileWA> {
 public:
  Inode* inode = nullptr;
  bool closes = false;
  bool flush = true;  // only with `closes`

  int Wait(VexClient&);

 private:
  friend AsyncOp;
  void Run(int);
  void Arrived(int);
  void SendTimes(bool mtime);
  void TimesSent(int err);

  int err_ = 0;
  AwaitWritesWA await_;
};

}  // namespace vexa::fs
