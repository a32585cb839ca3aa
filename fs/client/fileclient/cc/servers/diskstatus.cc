#include "fs/client/fileclient/cc/servers/diskstatus.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

void DiskStatusWA::Run(int) {
  Ask<&DiskStatusWA::VolumeAnswered, zuve::VolumeLookupResponse>(zuve::VolumeLookupProc,
                                                                 VolumeLookupRequestOf(fid.cid));
}

void DiskStatusWA::VolumeAnswered(int err) {
  if (err == ENOENT) {
    return Ask<&DiskStatusWA::ClusterAnswered, zuve::ClusterInfoResponse>(
        zuve::ClusterInfoProc, ClusterInfoRequestOf(client(), /*diskUsageOnly=*/true));
  }
  if (!err) status = DiskStatusFrom(static_cast<const zuve::VolumeLookupResponse&>(*reply_));
  Complete(err);
}

void DiskStatusWA::ClusterAnswered(int err) {
  if (!err) status = DiskStatusFrom(static_cast<const zuve::ClusterInfoResponse&>(*reply_));
  Complete(err);
}

template <void (DiskStatusWA::*kStep)(int err), typename Reply, typename Request>
void DiskStatusWA::Ask(uint16_t procId, Request message) {
  auto request = std::make_unique<Request>(std::move(message));
  CredentialsMsg* const creds = request->mutable_creds();
  request_ = std::move(request);
  reply_ = std::make_unique<Reply>();
  const ZuveRequest call = {.procId = procId,
                            .request = request_.get(),
                            .reply = reply_.get(),
                            .status = &ZuveClient::StatusOf<Reply>,
                            .rules = {.tellWhy = true}};
  // Credentials may take a question about the user.
  if (waits() || client().MustAskForUser(user().get())) {
    return DoWaiting<kStep>([this, call, creds] {
      const int err = client().AddCredentials(creds);
      return err ? err : client().zuve().Call(call);
    });
  }
  if (const int err = client().AddCredentials(creds)) return Post<kStep>(err);
  client().zuve().CallAsync(call, Next<kStep>(), this, &zuve_);
}

}  // namespace vexa::fs
