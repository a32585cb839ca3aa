// Access and modification times. Servers set them from their own clocks; the client only says when,
// and not with every read or write.
#pragma once

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// ---- The rules, without I/O ------------------------------------------------------------------

// Whether a reader should look now: at most once an hour for a file, and never in a snapshot.
// Marks the inode as looked at.
bool ShouldCheckAtime(Inode* inode, int64_t nowMs);

// ---- Requests, for both roads ----------------------------------------------------------------

class UpdateAtimeOp : public FileServerOp {
 public:
  explicit UpdateAtimeOp(const Fid& f) : fid(f) {}

  Fid fid;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

class UpdateMtimeOp : public FileServerOp {
 public:
  explicit UpdateMtimeOp(const Fid& f) : fid(f) {}

  Fid fid;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// ----------------------------------------------------------------------------------------------

// Before a read. Never waits: what is due is left to the idle flusher.
void CheckAndUpdateAtime(VexClient& client, Inode* inode);

// Now, as the thread's user; failures are only traced. Wait for servers.
void SetMtime(VexClient& client, Inode* inode);
void SetAtime(VexClient& client, Inode* inode);  // if the server still wants it

}  // namespace vexa::fs
