// Finds the chunk that holds an offset of a file, and creates it if necessary. The object is an
// operation, which waits or calls back: async/steps.h. For known chunks, the map answers at once:
// Fidmap::TryGetFidForOffset.
//
// The code is in fidmap.cc.
#pragma once

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/fidmap.h"

namespace vexa::fs {

class GetFidForOffsetWA : public AsyncOp<GetFidForOffsetWA> {
 public:
  Inode* inode = nullptr;  // the caller holds it
  uint64_t offset = 0;
  bool isUpdate = false;
  SecondaryFid* memo = nullptr;  // may be null

  ChunkFid chunk;

 private:
  friend AsyncOp;
  void Run(int);
  void Filled(int);
  void Fetched(int err);
  void Allocated(int err);
  void Found(int err);

  uint64_t chunkIdx_ = 0;
  FetchFidsOp fetch_;
  AllocateFidOp allocate_;
};

}  // namespace vexa::fs
