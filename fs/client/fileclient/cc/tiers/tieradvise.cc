/*
 * Advises file servers about tier data and waits for the outcome. AdviseFidOp sends one request
 * for a file id, while TieredFragAdvise opens the tier's file and advises on the fragment through
 * it. The first error ends the work and is returned.
 */
#include "fs/client/fileclient/cc/tiers/tieradvise.h"

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tiers/tierfile.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

int AdviseFidOp::Prepare(VexClient& client) {
  route = {.procId = AdviseFileProc, .fid = fid, .name = "AdviseFileProc"};
  auto& request = Messages<AdviseFileRequest, AdviseFileResponse>();
  // Relies on equal numbers in both enums, as nothing is translated.
  request.set_type(static_cast<AdviseFileType>(advice));
  fid.CopyTo(request.mutable_fid());
  request.set_offset(offset);
  request.set_count(length);
  return client.AddCredentials(request.mutable_creds());
}

int AdviseFidOp::Finish(VexClient&, int err) { return err; }

int TieredFragAdvise(VexClient& client, Inode* inode, const TierFragRead& read,
                     uint64_t ecStripeletSize) {
  const StripeletTokenFrag& frag = read.frag;
  // Holds the opened file until this function returns, so the file is there for the whole advice
  // call.
  OpenTierFileWA open;
  open.inode = inode;
  open.fid = frag.fid;
  open.ecStripeletSize = ecStripeletSize;
  int err = open.Wait(client);
  if (!err) {
    AdviseOptions options = {.adviseFid = true};
    // The token is optional; without one the options keep their defaults for it.
    if (read.accessToken) {
      options.accessToken = read.accessToken->token;
      options.tokenExpiryTime = read.accessToken->expiryMs;
    }
    err = AdviseFile(client, open.file.get(), Advice::kWillNeed, frag.offset, frag.length, options);
  }
  // Failures of opening and of advising both arrive here, and the trace doesn't tell them apart.
  if (err) {
    TRACE(Client, DEBUG,
          "TieredFragAdvise failed for backend fid %u.%u.%u offset %lu length %u err %d",
          frag.fid.cid, frag.fid.cinum, frag.fid.uniq, frag.offset, frag.length, err);
  }
  return err;
}

}  // namespace vexa::fs
