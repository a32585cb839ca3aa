// What a user may do with a file, and audit records of what failed here: see xattrs.h.

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// Describes the call: the file's fid both routes it and names the file to check. Credentials set
// in the operation take precedence over the client's own, so a right can be asked for on behalf of
// somebody else.
int PermissionOp::Prepare(VexClient& client) {
  route = {.procId = PermissionProc, .fid = fid, .name = "GetUserPermission"};
  auto& request = Messages<PermissionRequest, PermissionResponse>();
  fid.CopyTo(request.mutable_fid());
  request.set_access(static_cast<uint32_t>(asked));
  if (!creds) return client.AddCredentials(request.mutable_creds());
  *request.mutable_creds() = *creds;
  return 0;
}

int PermissionOp::Finish(VexClient& client, int err) {
  if (err) {
    TRACE_FAILURE(Client, err, "PermissionProc failed, error %s(%d), Fid %u.%u.%u", STRERROR(err),
                  err, fid.cid, fid.cinum, fid.uniq);
    return err;
  }
  // Set only on success. It may hold fewer bits than were asked for, so a return of 0 doesn't yet
  // mean that access is granted.
  granted = static_cast<int>(Reply<PermissionResponse>().access());
  return 0;
}

int hasAccess(VexClient& client, const Fid& fid, int accessBits) {
  // The file's writes needn't ask again.
  const bool isForWrites = accessBits & AccessModify && ThreadUser();
  const InodeRef file = isForWrites ? client.itab().Lookup(fid) : InodeRef();
  // Copied before the request, so the right is tied to the state the file had then and not to a
  // change made while the server answered.
  const VexClntFileAttr before = file ? file->fattr() : VexClntFileAttr();
  PermissionOp op(fid, accessBits);
  if (const int err = op.Wait(client)) return err;
  // A partial grant is a refusal: 6 asked and 4 granted gives EACCES.
  if (op.granted != accessBits) return EACCES;
  if (file) file->writes().RememberRight(before);
  return 0;
}

// The caller fills in the event; fid and credentials are added here. The errno returned is that of
// the audit call itself.
int DoExternalAudit(VexClient& client, const Fid& fid, ExternalAuditRequest* request) {
  fid.CopyTo(request->mutable_fid());
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  ExternalAuditResponse reply;
  return CallFileServer(
      client,
      {.procId = ExternalAuditProc, .fid = fid, .isUpdate = true, .name = "ExternalAuditProc"},
      *request, &reply);
}

}  // namespace vexa::fs
