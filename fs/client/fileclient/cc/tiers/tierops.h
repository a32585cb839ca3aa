// Moves the data of one file to the object tier or back, and asks about such a job.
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
  std::string path = {};   // the path for the gateway
  Inode* inode = nullptr;  // null: the file is found by its path
  zuve::FileTierOp op{};
  bool blocking = false;  // waits until the job has ended, up to an hour
  bool verbose = false;   // prints the progress for a person at the terminal
  TierJobId job = {};     // of an earlier request
};

struct TierOpResult {
  zuve::FileTierOpStatus status{};
  std::string message = {};  // explains `status` in a line
  std::string gateway = {};  // "[address]:port" of the one that was asked
  bool hasJobState = false;  // `status` is what the gateway says about the job
  int opcode = 0;            // of the request, or of the job if the gateway names it

  // From the answer to the request itself; not set after waiting for the job.
  TierJobId job = {};
  int completedFids = 0;
  int failedFids = 0;
  int totalFids = 0;
};

// Waits for the gateway, so asynchronous callers use AsyncTaskExecutor::Run. Acts for the thread's
// user.
TierOpResult TierOp(VexClient& client, const TierOpArgs& args);

int ZuveTransferStatusToErrno(int status);

}  // namespace vexa::fs
