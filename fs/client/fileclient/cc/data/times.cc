/*
 * Decides when a file's access time is due for an update, and sends the requests that let servers
 * set access and modification times. A read goes through CheckAndUpdateAtime, which applies the
 * hourly rule and queues the work for the idle flusher. SetAtime and SetMtime block and run the
 * request operations, whose Finish copies the times in the reply to the inode if the client has it
 * in its table.
 */
#include "fs/client/fileclient/cc/data/times.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

int FillRequest(VexClient& client, const Fid& fid, SetattrRequest* request) {
  fid.CopyTo(request->mutable_node());
  request->set_needrespattrs(true);
  request->set_checkpermsforowner(true);
  return client.AddCredentials(request->mutable_creds());
}

void TakeTimes(VexClient& client, const Fid& fid, const SetattrResponse& reply) {
  if (!reply.has_attr()) return;
  // The reference keeps the inode while its times change. An inode that isn't in the table needs
  // no update.
  if (const InodeRef inode = client.itab().Lookup(fid)) inode->UpdateTimesFromMsg(reply.attr());
}

}  // namespace

bool BeginAtimeCheck(Inode* inode, int64_t nowMs) {
  constexpr int64_t kOnceInMs = 3600'000;
  int64_t last = inode->lastAtimeCheckMs.load(std::memory_order_relaxed);
  // Exactly an hour isn't enough: after a check at 1000, the next can begin at 3601001, not at
  // 3601000.
  if (nowMs - last <= kOnceInMs) return false;
  if (!inode->fattr().atimeUpdateNeeded || CidCache::isSnapShot(inode->primaryFid().cid)) {
    return false;
  }
  // Of several readers that saw the same last check, one wins the exchange and gets true, so the
  // update is queued once. A file refused above keeps its old check time.
  return inode->lastAtimeCheckMs.compare_exchange_strong(last, nowMs, std::memory_order_relaxed);
}

int UpdateAtimeOp::Prepare(VexClient& client) {
  route = {.procId = UpdateAtimeProc, .fid = fid, .isUpdate = true, .name = "UpdateAtimeProc"};
  auto& request = Messages<SetattrRequest, SetattrResponse>();
  request.mutable_sattr()->set_setserveratime(true);
  return FillRequest(client, fid, &request);
}

int UpdateAtimeOp::Finish(VexClient& client, int err) {
  // Times are taken whatever err is, unlike in UpdateMtimeOp; a reply without attributes changes
  // nothing.
  TakeTimes(client, fid, Reply<SetattrResponse>());
  if (err) {
    TRACE_FAILURE(Client, err, "Update Atime for fid %u.%u.%u Failed with err %d", fid.cid,
                  fid.cinum, fid.uniq, err);
  }
  return err;
}

int UpdateMtimeOp::Prepare(VexClient& client) {
  route = {.procId = SetattrSUProc,
           .oldProcId = SetattrProc,
           .fid = fid,
           .isUpdate = true,
           .name = "SetattrProc"};
  auto& request = Messages<SetattrRequest, SetattrResponse>();
  request.mutable_sattr()->set_setservermtime(true);
  // A change of mtime is a change of the inode too, so ctime moves along with it.
  request.mutable_sattr()->set_setserverctime(true);
  return FillRequest(client, fid, &request);
}

int UpdateMtimeOp::Finish(VexClient& client, int err) {
  if (err) {
    TRACE_FAILURE(Client, err, "Setting mtime for fid %u.%u.%u failed with err %d", fid.cid,
                  fid.cinum, fid.uniq, err);
  } else {
    TakeTimes(client, fid, Reply<SetattrResponse>());
  }
  return err;
}

void CheckAndUpdateAtime(VexClient& client, Inode* inode) {
  if (!BeginAtimeCheck(inode, clk::WallMs())) return;
  // The thread's user is passed along because the update runs later, outside this call.
  client.idleFlusher().EnqueueInodeDeferredOp(inode, SETATIME, ThreadUser());
}

void SetMtime(VexClient& client, Inode* inode) {
  UpdateMtimeOp op(inode->primaryFid());
  op.Wait(client);
}

void SetAtime(VexClient& client, Inode* inode) {
  const Fid& fid = inode->primaryFid();
  VexClntFileAttr attr;
  // Asks the server afresh, since another client may have updated the time already. ESTALE means
  // that the file is gone, which isn't worth a trace.
  const int err = GetAttr(client, fid, &attr);
  if (err && err != ESTALE) {
    TRACE_FAILURE(Client, err, "getattr failed: rpc error %s(%d) for file %u.%u.%u", STRERROR(err),
                  err, fid.cid, fid.cinum, fid.uniq);
  }
  if (err || !attr.atimeUpdateNeeded) return;
  UpdateAtimeOp op(fid);
  op.Wait(client);
}

}  // namespace vexa::fs
