// The tier's own files, in which offloaded data lies. File servers have them, like any others.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/names/open.h"

namespace vexa::fs {

// Finds one and its attributes. Those are asked for once while they are fresh, and whoever needs
// them meanwhile waits for that answer. ENODEV when its container is out of reach, ENOENT when it
// is smaller than an erasure-coded tier's files are.
class OpenTierFileWA : public AsyncOp<OpenTierFileWA> {
 public:
  Inode* inode = nullptr;  // whose data it has; the caller holds it
  Fid fid;
  uint64_t ecStripeletSize = 0;  // 0: the tier isn't erasure coded

  InodeRef file;

 private:
  friend AsyncOp;
  void Run(int);
  void GotAttrs(int err);
  int Open(const VexClntFileAttr& attr);

  GetAttrOp attrs_;
};

}  // namespace vexa::fs
