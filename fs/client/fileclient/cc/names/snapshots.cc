// Snapshots of volumes: see volumes.h.

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// A number that no other create will use.
static uint64_t NewVerifier() {
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  // The widening comes before the shift, because 31 places in 32 bits would keep only the lowest
  // bit of `sec`. With `sec` 2 and `husec` 5, the result is 4294967296 + 5 = 4294967301.
  return (uint64_t{sec} << 31) + husec;
}

int createSnapshot(VexClient& client, const SnapshotArgs& args) {
  SnapVolumeV2Request request;
  request.set_snapname(args.snapshotName);
  request.set_volid(args.volId);
  request.set_rwrootcid(args.rootCid);
  request.set_ismirrorsnapshot(args.isMirror);
  if (args.isMirror) request.set_matchfeaturelist(false);
  // An expiration time of 0 is left out of the message altogether instead of being sent as a
  // value.
  if (args.expirationTime) request.set_expirationtime(args.expirationTime);
  request.set_verifier(NewVerifier());
  // Credentials from the caller are copied whole, and `username` and `clusterOps` then have no
  // effect. Otherwise they are built here, and a failure ends the call before anything is sent.
  if (args.creds) {
    *request.mutable_creds() = *args.creds;
  } else if (const int err = client.AddCredentials(
                 request.mutable_creds(),
                 {.username = args.username, .clusterOps = args.clusterOps})) {
    return err;
  }

  // An existing snapshot counts as somebody else's, so the answer's details aren't read.
  SnapVolumeResponse reply;
  // The call is routed by the volume's root container alone, so the other two parts of the fid are
  // 0.
  const int err = CallFileServer(client,
                                 {.procId = SnapVolumeV2Proc,
                                  .fid = {args.rootCid, 0, 0},
                                  .isUpdate = true,
                                  .name = "SnapVolumeV2Proc"},
                                 request, &reply);
  if (err) {
    TRACE_FAILURE(Client, err, "Snapshot create failed for Volume %s, snapshot %s, error %d",
                  args.volName.c_str(), args.snapshotName.c_str(), err);
  }
  return err;
}

}  // namespace vexa::fs
