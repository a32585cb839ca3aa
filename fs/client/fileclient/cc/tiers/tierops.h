// Moving the data of one file to the object tier or back, on request, and asking about such a job.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

namespace zuve {
enum FileTierOp : int;
enum FileTierOpStatus : int;
}  // namespace zuve

struct TierJobId {
  int64_t shaHigh = 0;
  int64_t shaLow = 0;
  int64_t uniq = 0;  // 0: no job
};

struct TierOpArgs {
  std::string path = {};   // as the gateway is told
  Inode* inode = nullptr;  // null: the file is found by its path
  zuve::FileTierOp op{};
  bool blocking = false;  // waits until the job has ended, up to an hour
  bool verbose = false;   // tells a person at the terminal how it goes
  TierJobId job = {};     // of an earlier request
};

struct TierOpResult {
  zuve::FileTierOpStatus status{};
  std::string message = {};  // what `status` means, in a line
  std::string gateway = {};  // "[address]:port" of the one that was asked
  bool hasJobState = false;  // the status is the gateway's word about the job
  int opcode = 0;            // of the request, or of the job when the gateway tells

  // From the answer to the request itself, unless the job was waited for.
  TierJobId job = {};
  int completedFids = 0;
  int failedFids = 0;
  int totalFids = 0;
};

// Waits for the gateway; asynchronous callers use AsyncTaskExecutor::Run. Acts for the thread's
// user.
TierOpResult TierOp(VexClient& client, const TierOpArgs& args);

int ZuveTransferStatusToErrno(int status);

}  // namespace vexa::fs
