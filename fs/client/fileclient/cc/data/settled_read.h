// Reads file data for a stream, and takes unfinished writes into account: what was written here
// before reaches the servers first, and the file doesn't end before data that is still on its way.
// An operation: async/steps.h. The code is in stream-read.cc.
#pragma once

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/flush.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

class SettledRead : public AsyncOp<SettledRead> {
 public:
  FileRead read;  // from an inode

  Inode::DataVersion before;  // version of the data when the read began

 private:
  friend AsyncOp;
  void Run(int);
  void Settled(int);
  void ReadOnce(int);
  void Ended(int bytes);

  AwaitWritesWA writes_;
  bool hasWrites_ = false;
};

}  // namespace vexa::fs
