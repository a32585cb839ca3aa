// Size and use of a volume or the cluster without waiting; zuve_queries.h has the blocking form.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/async/zuvecomms.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/zuve_queries.h"

namespace vexa::fs {

// The caller keeps it until the completion has run.
struct DiskStatusWA {
  WADebugInfo dbgInfo;
  ZuveCallWA zuveWA;
  VexClient* client = nullptr;
  IdentityRef user;
  DiskStatus* status = nullptr;
  std::unique_ptr<MessageLite> request;
  std::unique_ptr<MessageLite> reply;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
};

// As GetDiskStatusForFid. `user` is null for the thread's. The completion runs once, on the queue
// of the calling thread, with 0 and `status` filled, or an errno; not before this has returned.
void GetDiskStatusForFidAsync(VexClient& client, const Fid& fid, DiskStatus* status,
                              IdentityRef user, DispatchCallback cb, void* arg, DiskStatusWA* wa);

}  // namespace vexa::fs
