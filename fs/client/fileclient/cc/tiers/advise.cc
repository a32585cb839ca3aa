/*
 * Sends advice about tier data to file servers. AdviseFidOp is a single request for a file id.
 * TieredFragAdviseWA works in steps: it opens the tier's file, advises on the fragment through it,
 * and then lets the file go and completes. Each path, failed or not, ends in Advised.
 */
#include "fs/client/fileclient/cc/tiers/advise.h"

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

int AdviseFidOp::Prepare(VexClient& client) {
  route = {.procId = AdviseFileProc, .fid = fid, .name = "AdviseFileProc"};
  auto& request = Messages<AdviseFileRequest, AdviseFileResponse>();
  // The number is passed on unchanged, so both enums must agree in their values.
  request.set_type(static_cast<AdviseFileType>(advice));
  fid.CopyTo(request.mutable_fid());
  request.set_offset(offset);
  request.set_count(length);
  return client.AddCredentials(request.mutable_creds());
}

int AdviseFidOp::Finish(VexClient&, int err) { return err; }

void TieredFragAdviseWA::Run(int) {
  open_.inode = inode;
  open_.fid = read->frag.fid;
  open_.ecStripeletSize = ecStripeletSize;
  Do<&TieredFragAdviseWA::Opened>(&open_);
}

void TieredFragAdviseWA::Opened(int err) {
  // Nothing was opened, but Advised still has to trace the error and complete the operation.
  if (err) return Advised(err);
  // The function uses this operation and `read`, so both must stay until the operation completes.
  DoWaiting<&TieredFragAdviseWA::Advised>([this] {
    AdviseOptions options = {.adviseFid = true};
    if (read->accessToken) {
      options.accessToken = read->accessToken->token;
      options.tokenExpiryTime = read->accessToken->expiryMs;
    }
    return AdviseFile(client(), open_.file.get(), Advice::kWillNeed, read->frag.offset,
                      read->frag.length, options);
  });
}

void TieredFragAdviseWA::Advised(int err) {
  // Released before Complete, after which the owner may reuse or destroy this operation.
  open_.file.reset();
  if (err) {
    const StripeletTokenFrag& frag = read->frag;
    TRACE(Client, DEBUG,
          "TieredFragAdvise failed for backend fid %u.%u.%u offset %lu length %u err %d",
          frag.fid.cid, frag.fid.cinum, frag.fid.uniq, frag.offset, frag.length, err);
  }
  Complete(err);
}

}  // namespace vexa::fs
