#include "fs/client/fileclient/cc/data/sync.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Adds the credentials, sends an update and waits.
template <typename Request, typename Reply>
int Send(VexClient& client, uint16_t procId, const char* name, const Fid& fid, Request* request,
         Reply* reply) {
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

int Flush(Inode* inode) {
  return inode->extension(Inode::kWrites) ? inode->writes().FlushBuffers() : 0;
}

}  // namespace

int SyncFile(VexClient& client, Inode* inode) {
  if (const int err = Flush(inode)) return err;
  const auto sync = [&](const Fid& fid) {
    SyncFileRequest request;
    SyncFileResponse reply;
    fid.CopyTo(request.mutable_node());
    request.set_invalcache(false);
    request.set_needrespattrs(false);
    return Send(client, SyncFileProc, "SyncFileProc", fid, &request, &reply);
  };
  const int err = LayoutOf(*inode).dataInPrimaryFid ? sync(inode->primaryFid()) : 0;
  return err ? err : ForEachChunk(client, inode, sync);
}

int SyncFileAndConfirm(VexClient& client, Inode* inode, const SyncOptions& options) {
  if (const int err = Flush(inode)) return err;
  const FileLayout layout = LayoutOf(*inode);
  for (Fid gone;;) {
    // The chunk that confirms the file comes last.
    Fid first = inode->primaryFid();
    if (layout.chunkSize != 0 && !layout.dataInPrimaryFid) {
      ChunkFid chunk;
      const int err = client.fidmap().GetFidForOffset(inode, 0, false, &chunk, nullptr);
      if (err) return err;
      if (!chunk.eof && chunk.fid.cid != 0) first = chunk.fid;
    }
    int err = ForEachChunk(client, inode, [&](const Fid& fid) {
      if (fid == first) return 0;
      SyncFileAndConfirmRequest request;
      SyncFileAndConfirmResponse reply;
      fid.CopyTo(request.mutable_fid());
      return Send(client, SyncFileAndConfirmProc, "SyncFileAndConfirmProc", fid, &request, &reply);
    });
    if (err == 0) err = SyncFileAndConfirm(client, first, options);
    if (err != ESTALE || first == inode->primaryFid() || first == gone) return err;
    gone = first;
    client.fidmap().ClearEntryForOffset(inode, 0);
  }
}

int SyncFileAndConfirm(VexClient& client, const Fid& fid, const SyncOptions& options) {
  SyncFileAndConfirmRequest request;
  SyncFileAndConfirmResponse reply;
  fid.CopyTo(request.mutable_fid());
  request.set_needrespattrs(options.after != nullptr);
  request.set_confirmcreate(options.confirmCreate);
  if (options.verifyParent) options.verifyParent->CopyTo(request.mutable_verifyparent());
  if (options.verifyBlocks) request.set_verifynumlogicalblocks(options.verifyBlocks);
  if (options.setattr) *request.mutable_sattr() = *options.setattr;
  if (options.rangeSync) {
    request.set_minoff(options.minOff);
    request.set_maxoff(options.maxOff);
  }
  const int64_t beganNs = clk::MonoNs();
  const int err =
      Send(client, SyncFileAndConfirmProc, "SyncFileAndConfirmProc", fid, &request, &reply);
  if (err == 0 && options.after && reply.has_postopattr()) {
    GetAttrFromMsg(reply.postopattr(), beganNs, options.after);
    client.itab().Update(fid, reply.postopattr(), beganNs);
  }
  return err;
}

// ---- Files without a name

int CreateDanglingWithTimeout(VexClient& client, uint32_t cid, FileSubType subType,
                              uint64_t chunkSize, const Fid* parent, const CredentialsMsg* creds,
                              Fid* fid) {
  constexpr uint32_t kLifetimeSecs = 7200;
  CreateDanglingWithTimeoutRequest request;
  CreateDanglingWithTimeoutResponse reply;
  if (creds) {
    *request.mutable_creds() = *creds;
  } else if (const int err = client.AddCredentials(request.mutable_creds())) {
    TRACE(Client, ERROR, "Error in adding creds %d", err);
    return err;
  }
  if (request.creds().gids().empty()) return EINVAL;
  request.set_cid(cid);
  request.set_ftype(FTRegular);
  request.set_fsubtype(subType);
  request.set_deleteaftersecs(kLifetimeSecs);
  request.set_deleteflags(DeleteTypeMe);
  request.set_needrespattrs(false);
  if (parent) parent->CopyTo(request.mutable_parent());
  SetattrMsg& attr = *request.mutable_sattr();
  attr.set_mode(0666);
  attr.set_uid(request.creds().uid());
  attr.set_gid(request.creds().gids(0));
  attr.set_chunksize(chunkSize);
  attr.set_cancompress(subType != FSTRegNoParent);
  if (attr.cancompress()) attr.set_compressortype(CompressionType::LZ4);

  const int err = CallFileServer(client,
                                 {.procId = CreateDanglingWithTimeoutProc,
                                  .fid = {cid, 0, 0},
                                  .isUpdate = true,
                                  .name = "CreateDanglingWithTimeoutProc"},
                                 request, &reply);
  if (err) {
    TRACE(Client, ERROR, "CreateDanglingWithTimeoutProc failed with error %s(%d) for cid %u",
          STRERROR(err), err, cid);
    return err;
  }
  *fid = reply.child();
  return 0;
}

int CreateConfirm(VexClient& client, const Fid& fid) {
  CreateConfirmRequest request;
  CreateConfirmResponse reply;
  fid.CopyTo(request.mutable_childfid());
  request.set_ftype(FTRegular);
  return Send(client, CreateConfirmProc, "CreateConfirmProc", fid, &request, &reply);
}

int DeleteDangling(VexClient& client, const Fid& fid, uint64_t minSnapId) {
  DeleteDanglingRequest request;
  DeleteDanglingResponse reply;
  fid.CopyTo(request.mutable_childfid());
  request.set_ftype(FTRegular);
  request.set_needsconfirm(false);
  request.set_minsnapid(minSnapId);
  return Send(client, DeleteDanglingProc, "DeleteDanglingProc", fid, &request, &reply);
}

}  // namespace vexa::fs
