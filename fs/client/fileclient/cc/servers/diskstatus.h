// Size and use of the volume that holds a file, if it has a quota; else of the cluster. The object
// is an operation, which waits or calls back: steps.h.
#pragma once

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/servers/zuve_op.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"

namespace vexa::fs {

class DiskStatusWA : public AsyncOp<DiskStatusWA> {
 public:
  Fid fid;

  DiskStatus status;

 private:
  friend AsyncOp;
  void Run(int);
  void VolumeAnswered(int err);
  void ClusterAnswered(int err);

  ZuveOp ask_;
};

}  // namespace vexa::fs
