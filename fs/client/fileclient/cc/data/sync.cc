/*
 * Sends the requests that make a file's data durable or that create, confirm and delete files
 * without a name, and blocks until they are answered. The simple requests are built here and go
 * through Send, which adds credentials and traces failures. The others fill in an operation from
 * syncfile.h and run it with Wait, so that blocking and asynchronous callers share one
 * implementation. Results are 0 or an errno.
 */
#include "fs/client/fileclient/cc/data/sync.h"

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/syncfile.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/compressor.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Adds the credentials, sends an update request and waits.
template <typename Request, typename Reply>
int Send(VexClient& client, uint16_t procId, const char* name, const Fid& fid, Request* request,
         Reply* reply) {
  // Without credentials nothing is sent, but the failure is traced like one from the server.
  int err = client.AddCredentials(request->mutable_creds());
  if (err == 0) {
    err = CallFileServer(client, {.procId = procId, .fid = fid, .isUpdate = true, .name = name},
                         *request, reply);
  }
  if (err) {
    TRACE_FAILURE(Client, err, "%s, failed for fid %u.%u.%u, error %d(%s)", name, fid.cid,
                  fid.cinum, fid.uniq, err, STRERROR(err));
  }
  return err;
}

}  // namespace

int SyncFile(VexClient& client, Inode* inode) {
  // Buffered data has to reach the servers first, or the sync wouldn't cover it. A failed flush
  // ends the call.
  if (const int err = FlushBuffers(*inode)) return err;
  const auto sync = [&](const Fid& fid) {
    SyncFileRequest request;
    SyncFileResponse reply;
    fid.CopyTo(request.mutable_node());
    request.set_invalcache(false);
    request.set_needrespattrs(false);
    return Send(client, SyncFileProc, "SyncFileProc", fid, &request, &reply);
  };
  // The file's own id is synced only if it holds data, and the chunks follow only if that went
  // well.
  const int err = LayoutOf(*inode).dataInPrimaryFid ? sync(inode->primaryFid()) : 0;
  return err ? err : ForEachChunk(client, inode, sync);
}

int SyncFileAndConfirm(VexClient& client, Inode* inode, const SyncOptions& options) {
  SyncFileWA sync;
  sync.inode = inode;
  sync.options = options;
  return sync.Wait(client);
}

int SyncFileAndConfirm(VexClient& client, const Fid& fid, const SyncOptions& options) {
  SyncAndConfirmOp op;
  op.fid = fid;
  op.options = &options;
  // Attributes are requested only if there is somewhere to put them.
  op.needAttrs = options.after != nullptr;
  return op.Wait(client);
}

// ---- Files without a name

int CreateDanglingWithTimeout(VexClient& client, uint32_t cid, FileSubType subType,
                              uint64_t chunkSize, const Fid* parent, const CredentialsMsg* creds,
                              Fid* fid) {
  CreateDanglingOp op;
  op.cid = cid;
  op.subType = subType;
  if (parent) op.parent = *parent;
  op.chunkSize = chunkSize;
  // OFF makes Prepare send "can't compress" without a type; LZ4 sends both the permission and the
  // type.
  op.compressor = subType == FSTRegNoParent ? CompressionType::OFF : CompressionType::LZ4;
  op.creds = creds;
  const int err = op.Wait(client);
  // On failure the caller's fid keeps its old value.
  if (!err) *fid = op.fid;
  return err;
}

int CreateConfirm(VexClient& client, const Fid& fid) {
  CreateConfirmRequest request;
  CreateConfirmResponse reply;
  fid.CopyTo(request.mutable_childfid());
  request.set_ftype(FTRegular);
  return Send(client, CreateConfirmProc, "CreateConfirmProc", fid, &request, &reply);
}

int DeleteDangling(VexClient& client, const Fid& fid, uint64_t minSnapId) {
  DeleteDanglingOp op;
  op.fid = fid;
  op.minSnapId = minSnapId;
  return op.Wait(client);
}

}  // namespace vexa::fs
