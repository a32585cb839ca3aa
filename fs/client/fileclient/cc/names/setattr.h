// Changes attributes. The functions wait for servers, act for the thread's user, and return 0 or an
// errno.
#pragma once

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// The request, blocking or asynchronous. A change of the size has to take its place in the order of
// the file's writes. SetAttr sees to that; callers that can't wait run it on a worker.
class SetAttrOp : public FileServerOp {
 public:
  SetAttrOp() = default;
  explicit SetAttrOp(const Fid& f) : fid(f) {}

  Fid fid;
  VexClntFileAttr attr;     // in: `mask` and what it selects; out: all of the file's attributes
  bool checkOwner = false;  // a truncation also needs the owner's own permission

 protected:
  int Prepare(VexClient& client) override;
  // Refreshes the inode. A new size, owner or mode makes cached pages outdated.
  int Finish(VexClient& client, int err) override;

 private:
  uint32_t mask_ = 0;  // as asked for
  uint64_t size_ = 0;
};

// A mount leaves the owner's permission to the kernel.
bool SkipOwnerAccessCheck(VexClient& client, uint32_t mask);

// `flush`: send the file's buffers first, even if its size stays. With an empty mask, it only fills
// in `after`, which may be null.
int SetAttr(VexClient& client, const Fid& fid, const VexClntFileAttr& attr, bool checkOwner,
            bool flush, VexClntFileAttr* after);

// For when another client has cut the file: flushes, then sets the new size here without telling
// servers.
int LocalTruncate(VexClient& client, const Fid& fid, uint64_t size);

}  // namespace vexa::fs
