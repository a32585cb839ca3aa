/*
 * Asks about the volume of fid.cid and, if the answer is ENOENT, about the cluster; `status` is
 * filled only on success, and another error of the first question ends the operation.
 */
#include "fs/client/fileclient/cc/servers/diskstatus.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

void DiskStatusWA::Run(int) {
  ask_.Set<zuve::VolumeLookupResponse>(zuve::VolumeLookupProc, VolumeLookupRequestOf(fid.cid),
                                       {.tellWhy = true});
  Do<&DiskStatusWA::VolumeAnswered>(&ask_);
}

void DiskStatusWA::VolumeAnswered(int err) {
  if (err == ENOENT) {
    // The same ask_ serves again, since nothing of the first answer is needed. Completion is left
    // to ClusterAnswered.
    ask_.Set<zuve::ClusterInfoResponse>(zuve::ClusterInfoProc,
                                        ClusterInfoRequestOf(client(), /*diskUsageOnly=*/true),
                                        {.tellWhy = true});
    return Do<&DiskStatusWA::ClusterAnswered>(&ask_);
  }
  if (!err) status = DiskStatusFrom(ask_.Reply<zuve::VolumeLookupResponse>());
  Complete(err);
}

void DiskStatusWA::ClusterAnswered(int err) {
  if (!err) status = DiskStatusFrom(ask_.Reply<zuve::ClusterInfoResponse>());
  Complete(err);
}

}  // namespace vexa::fs
