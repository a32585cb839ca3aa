// The tier's own files, which hold the offloaded data. They are on file servers, like any others.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/names/open.h"

namespace vexa::fs {

// Finds such a file and its attributes. Attributes are asked for only when they aren't fresh; other
// callers that need them wait for the same answer. ENODEV when the file's container is out of
// reach, ENOENT when the file is smaller than those of an erasure-coded tier are.
class OpenTierFileWA : public AsyncOp<OpenTierFileWA> {
 public:
  Inode* inode = nullptr;  // the file whose data it has; the caller holds it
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
