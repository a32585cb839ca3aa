#include "fs/client/fileclient/cc/async/diskstatus.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

namespace {

void Finish(void* arg, int err) {
  auto* const wa = static_cast<DiskStatusWA*>(arg);
  wa->request = nullptr;
  wa->reply = nullptr;
  wa->user = nullptr;
  wa->cb(wa->cbarg, err);
}

// Fills the credentials and sends the request that `wa` holds.
template <typename Request, typename Reply>
void Ask(DiskStatusWA* wa, uint16_t procId, DispatchCallback next) {
  wa->dbgInfo.Stamp();
  auto* const request = static_cast<Request*>(wa->request.get());
  wa->reply = std::make_unique<Reply>();
  if (const int err = wa->client->AddCredentials(request->mutable_creds(), {.user = wa->user})) {
    TRACE(Client, ERROR, "Disk status: no credentials, error %d", err);
    GlobalDispatch::ExecuteAt(MyCpuQid(), &Finish, wa, err, &wa->zuveWA.globWA);
    return;
  }
  wa->client->zuve().CallAsync({.procId = procId,
                                .request = request,
                                .reply = wa->reply.get(),
                                .status = &ZuveClient::StatusOf<Reply>,
                                .rules = {.tellWhy = true}},
                               next, wa, &wa->zuveWA);
}

void ClusterAnswered(void* arg, int err) {
  auto* const wa = static_cast<DiskStatusWA*>(arg);
  if (!err) {
    *wa->status = DiskStatusFrom(static_cast<const zuve::ClusterInfoResponse&>(*wa->reply));
  }
  Finish(wa, err);
}

void VolumeAnswered(void* arg, int err) {
  auto* const wa = static_cast<DiskStatusWA*>(arg);
  if (err == ENOENT) {
    wa->request = std::make_unique<zuve::ClusterInfoRequest>(
        ClusterInfoRequestOf(*wa->client, /*diskUsageOnly=*/true));
    Ask<zuve::ClusterInfoRequest, zuve::ClusterInfoResponse>(wa, zuve::ClusterInfoProc,
                                                             &ClusterAnswered);
    return;
  }
  if (!err) {
    *wa->status = DiskStatusFrom(static_cast<const zuve::VolumeLookupResponse&>(*wa->reply));
  }
  Finish(wa, err);
}

}  // namespace

void GetDiskStatusForFidAsync(VexClient& client, const Fid& fid, DiskStatus* status,
                              IdentityRef user, DispatchCallback cb, void* arg, DiskStatusWA* wa) {
  wa->client = &client;
  wa->user = user ? std::move(user) : ThreadUser();
  wa->status = status;
  wa->cb = cb;
  wa->cbarg = arg;
  wa->request = std::make_unique<zuve::VolumeLookupRequest>(VolumeLookupRequestOf(fid.cid));
  Ask<zuve::VolumeLookupRequest, zuve::VolumeLookupResponse>(wa, zuve::VolumeLookupProc,
                                                             &VolumeAnswered);
}

}  // namespace vexa::fs
