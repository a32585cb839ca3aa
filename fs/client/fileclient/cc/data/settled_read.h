// What the reads of a stream are made of: one of file data that knows of writes. What was written
// here before has reached the servers when they are asked, and the file doesn't end before data
// that is still on its way. An operation: async/steps.h.
#pragma once

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

class SettledRead : public AsyncOp<SettledRead> {
 public:
  FileRead read;  // of an inode

  Inode::DataVersion before;  // of the data, when the read began

 private:
  friend AsyncOp;
  void Run(int);
  void ReadOnce(int);
  void Ended(int bytes);

  bool hasWrites_ = false;
};

}  // namespace vexa::fs
