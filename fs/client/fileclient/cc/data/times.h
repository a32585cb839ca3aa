// Access and modification times. Servers set them from their own clocks. The client only tells them
// when to do it, and not at every read or write.
#pragma once

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// ---- The rules, without I/O ------------------------------------------------------------------

// True when a read has to check the access time now: at most once an hour for a file, and never in
// a snapshot. Reads after it needn't.
bool BeginAtimeCheck(Inode* inode, int64_t nowMs);

// ---- Requests, blocking and asynchronous -----------------------------------------------------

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

// To be called before a read. Never waits: the idle flusher does the update.
void CheckAndUpdateAtime(VexClient& client, Inode* inode);

// Set the time now, as the thread's user. They wait for servers; failures are only traced.
void SetMtime(VexClient& client, Inode* inode);
void SetAtime(VexClient& client, Inode* inode);  // if the server still needs it

}  // namespace vexa::fs
