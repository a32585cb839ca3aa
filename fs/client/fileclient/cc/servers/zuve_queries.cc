#include "fs/client/fileclient/cc/servers/zuve_queries.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

// ---- Sizes

static DiskStatus FromMb(uint64_t capacityMb, uint64_t usedMb) {
  return {capacityMb << 20, std::min(usedMb, capacityMb) << 20};
}

DiskStatus DiskStatusFrom(const zuve::ClusterInfoResponse& reply) {
  return FromMb(reply.clustercapacitysizemb(), reply.clusteroccupiedsizemb());
}

DiskStatus DiskStatusFrom(const zuve::VolumeLookupResponse& reply) {
  const zuve::VolumeInfo& volume = reply.volinfo();
  if (volume.volproperties().volumequotasizemb() == 0) {
    return FromMb(reply.clustercapacitysizemb(), reply.clusteroccupiedsizemb());
  }
  const auto mb = [](int64_t size) { return static_cast<uint64_t>(std::max<int64_t>(size, 0)); };
  const zuve::VolumeQuotaInfo& quota = volume.volquota();
  return FromMb(mb(quota.volumequotasizemb()), mb(quota.volumeusedsizemb()));
}

zuve::ClusterInfoRequest ClusterInfoRequestOf(const VexClient& client, bool diskUsageOnly) {
  zuve::ClusterInfoRequest request;
  request.set_diskusageonly(diskUsageOnly);
  request.set_iptype(IPTypeOf(client.clientClass()));
  return request;
}

zuve::VolumeLookupRequest VolumeLookupRequestOf(uint32_t cid) {
  zuve::VolumeLookupRequest request;
  request.set_rootcid(static_cast<int32_t>(cid));
  request.set_needclusterinfo(true);
  return request;
}

int GetClusterInfo(VexClient& client, bool diskUsageOnly, zuve::ClusterInfoResponse* reply) {
  zuve::ClusterInfoRequest request = ClusterInfoRequestOf(client, diskUsageOnly);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  return client.zuve().Call(zuve::ClusterInfoProc, request, reply, {.tellWhy = true});
}

int GetDiskStatus(VexClient& client, DiskStatus* status) {
  zuve::ClusterInfoResponse reply;
  const int err = GetClusterInfo(client, true, &reply);
  if (!err) *status = DiskStatusFrom(reply);
  return err;
}

// ---- Volumes, snapshots, tiers

int LookupVolume(VexClient& client, const std::string& name, zuve::VolumeLookupResponse* reply) {
  zuve::VolumeLookupRequest request;
  request.set_volumename(name);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  return client.zuve().Call(zuve::VolumeLookupProc, request, reply, {.retryAgain = true});
}

int IsMirrorVolume(VexClient& client, uint32_t cid, bool* isMirror) {
  if (cid == 0) return 0;
  zuve::VolumeLookupRequest request = VolumeLookupRequestOf(cid);
  zuve::VolumeLookupResponse reply;
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  const int err = client.zuve().Call(zuve::VolumeLookupProc, request, &reply, {.tellWhy = true});
  if (!err) *isMirror = reply.volinfo().volproperties().ismirrorvol();
  return err;
}

int ListVolumeContainers(VexClient& client, uint32_t nameCid, uint32_t startCid,
                         zuve::VolumeContainersResponse* reply) {
  zuve::VolumeContainersRequest request;
  request.set_namecontainer(static_cast<int32_t>(nameCid));
  request.set_startcontainerid(static_cast<int32_t>(startCid));
  request.set_iptype(IPTypeOf(client.clientClass()));
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  const int err =
      client.zuve().Call(zuve::VolumeContainersMapProc, request, reply, {.tellWhy = true});
  if (err) {
    TRACE_FAILURE(Cidcache, err, "ListVolumeContainers failed, error %s(%d) for cid %u",
                  STRERROR(err), err, nameCid);
  }
  return err;
}

int GetTierProps(VexClient& client, uint32_t tierId, zuve::TierLookupResponse* reply) {
  zuve::TierLookupRequest request;
  request.set_tierid(static_cast<int32_t>(tierId));
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  return client.zuve().Call(zuve::TierLookupProc, request, reply, {.retryAgain = true});
}

// ---- The coordination service

std::string GetZkConnectString(VexClient& client) {
  zuve::GetZkConnectStringRequest request;
  zuve::GetZkConnectStringResponse reply;
  request.set_iptype(IPTypeOf(client.clientClass()));
  if (client.AddCredentials(request.mutable_creds())) return "";
  const int err = client.zuve().Call(zuve::GetZkConnectStringProc, request, &reply,
                                     {.oldZuveIsAnswer = true, .tellWhy = true});
  if (!err && reply.has_zkconnectstring()) return reply.zkconnectstring();
  // Older clusters tell it with their other properties, some only when asked for all of them.
  for (const bool diskUsageOnly : {true, false}) {
    zuve::ClusterInfoResponse info;
    if (!GetClusterInfo(client, diskUsageOnly, &info) && info.has_zkconnectstring()) {
      return info.zkconnectstring();
    }
  }
  return "";
}

// ---- Users

static int TraceUserError(int err, const std::string& who) {
  if (err == EOPNOTSUPP) {
    TRACE(Cidcache, ERROR, "Client asked to resolve users at ZUVE, but config is disabled");
  } else if (err) {
    TRACE(Cidcache, ERROR, "GetUserInfoFromZUVE failed, could not get userinfo for %s, error %d",
          who.c_str(), err);
  }
  return err;
}

int GetUserCredsFromZUVE(VexClient& client, const char* username, const char* groupname,
                         uint32_t* uid, uint32_t* gid) {
  zuve::ResolveCredsRequest request;
  zuve::ResolveCredsResponse reply;
  // Filling in complete credentials could need this very request.
  request.mutable_creds()->set_uid(getuid());
  if (username) request.set_username(username);
  if (groupname) request.set_groupname(groupname);
  const int err = client.zuve().Call(zuve::ResolveCredsProc, request, &reply, {.retryAgain = true});
  if (err) {
    return TraceUserError(
        err, username ? std::string("user ") + username : std::string("group ") + groupname);
  }
  if (username) *uid = reply.uid();
  if (groupname) *gid = reply.gid();
  return 0;
}

int GetUserInfoFromZUVE(VexClient& client, const char* username, uint32_t uid, uint32_t* foundUid,
                        UserInfo* user, uint32_t limitMs) {
  zuve::ResolveUserRequest request;
  zuve::ResolveUserResponse reply;
  if (username) {
    request.set_username(username);
  } else {
    request.set_uid(static_cast<int32_t>(uid));
  }
  const UidCache::Moment asked = client.uidCache().Now();
  const int err =
      client.zuve().Call(zuve::ResolveUserProc, request, &reply,
                         {.retryServerBusy = true, .tellWhy = true, .limitMs = limitMs});
  if (err) return TraceUserError(err, "user " + (username ? username : std::to_string(uid)));
  const CredentialsMsg& creds = reply.creds();
  if (!creds.has_uid() || creds.gids().empty()) return ENOENT;
  *foundUid = creds.uid();
  user->gids.assign(creds.gids().begin(), creds.gids().end());
  user->userName = creds.username();
  user->encryptedImpersonationMsg = creds.encryptedimpersonationmsg();
  // Requests prefer the cache's message, so it mustn't be older than the one that a handle gets.
  if (client.resolveUserAtZUVE()) {
    client.uidCache().Keep(*foundUid, std::make_shared<UserInfo>(*user), asked);
  }
  return 0;
}

}  // namespace vexa::fs
