// Questions to the ZUVE whose answers aren't cached. Each sends one request with the calling
// thread's credentials, and may wait until a ZUVE answers. They return 0 or an errno.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

struct UserInfo;  // uid_cache.h

struct DiskStatus {
  uint64_t capacity = 0;  // bytes
  uint64_t used = 0;
};

// Build a request, without credentials, and interpret its reply. DiskStatusWA uses them, too.
zuve::ClusterInfoRequest ClusterInfoRequestOf(const VexClient& client, bool diskUsageOnly);
zuve::VolumeLookupRequest VolumeLookupRequestOf(uint32_t cid);
DiskStatus DiskStatusFrom(const zuve::ClusterInfoResponse& reply);
DiskStatus DiskStatusFrom(const zuve::VolumeLookupResponse& reply);

int GetDiskStatus(VexClient& client, DiskStatus* status);  // of the cluster

int GetClusterInfo(VexClient& client, bool diskUsageOnly, zuve::ClusterInfoResponse* reply);
// The address of the coordination service; empty when the cluster doesn't tell it.
std::string GetZkConnectString(VexClient& client);

int LookupVolume(VexClient& client, const std::string& name, zuve::VolumeLookupResponse* reply);
int IsMirrorVolume(VexClient& client, uint32_t cid, bool* isMirror);
// One page of the list, beginning with container `startCid`; `nameCid` is the container with the
// volume's names.
int ListVolumeContainers(VexClient& client, uint32_t nameCid, uint32_t startCid,
                         zuve::VolumeContainersResponse* reply);
int GetTierProps(VexClient& client, uint32_t tierId, zuve::TierLookupResponse* reply);

// The ids of a user and a group, each only if its name is given.
int GetUserCredsFromZUVE(VexClient& client, const char* username, const char* groupname,
                         uint32_t* uid, uint32_t* gid);
// Finds a user by name, or by uid if `username` is null. ENOENT for a user without groups. For
// `limitMs`: ZuveRules.
int GetUserInfoFromZUVE(VexClient& client, const char* username, uint32_t uid, uint32_t* foundUid,
                        UserInfo* user, uint32_t limitMs = 0);

}  // namespace vexa::fs
