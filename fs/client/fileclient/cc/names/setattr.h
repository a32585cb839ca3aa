// Changes of attributes. The functions wait for servers; they act for the thread's user and return
// 0 or an errno.
#pragma once

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// The request, for both roads. One that changes the size has to take its turn among the file's
// writes: SetAttr sees to that, and whoever can't wait runs it on a worker.
class SetAttrOp : public FileServerOp {
 public:
  SetAttrOp() = default;
  explicit SetAttrOp(const Fid& f) : fid(f) {}

  Fid fid;
  VexClntFileAttr attr;     // in: `mask` and what it selects. Out: all of the file's
  bool checkOwner = false;  // a truncation also needs the owner's own permission

 protected:
  int Prepare(VexClient& client) override;
  // Refreshes the inode; a new size, owner or mode makes cached pages old.
  int Finish(VexClient& client, int err) override;

 private:
  uint32_t mask_ = 0;  // as asked for
  uint64_t size_ = 0;
};

// A mount leaves the owner's permission to the kernel.
bool SkipOwnerAccessCheck(VexClient& client, uint32_t mask);

// `flush`: send the file's buffers first, also when its size stays. With an empty mask only `after`
// is filled. `after` may be null.
int SetAttr(VexClient& client, const Fid& fid, const VexClntFileAttr& attr, bool checkOwner,
            bool flush, VexClntFileAttr* after);

// Another client has cut the file: flushes, then takes over the new size without telling servers.
int LocalTruncate(VexClient& client, const Fid& fid, uint64_t size);

}  // namespace vexa::fs
