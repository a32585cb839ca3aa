// Requests of tools that offload, purge or check a container. Each function sends its request with
// the credentials of the thread's user, waits, and returns 0 or an errno.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class ContainerGetInodesResponse;
class ContainerVcdListRequest;
class ContainerVcdListResponse;
class ContainerVcdStatsResponse;
class InodeIteratorCookie;
class InodeListMsg;
class SnapshotList;
class TieredAuditRequest;
class TieredAuditResponse;
class TieredDataPurgeRequest;

// ---- Stripelets, and stripes of a container group

struct StripeletResult {
  std::vector<Fid> fids;
  int firstFailure = 0;  // the first error of a single stripelet, in a call that succeeds
};
// Creates `count` new ones, or those with the given ids.
int CreateStripelets(VexClient& client, uint32_t cid, uint32_t count, StripeletResult* result);
int CreateStripelets(VexClient& client, uint32_t cid, const std::vector<Fid>& fids,
                     StripeletResult* result);
// All of them have to be in one container, and there must be at least one: else EINVAL.
int DeleteStripelets(VexClient& client, const std::vector<Fid>& fids, StripeletResult* result);

int ECAllocStripe(VexClient& client, RpcBinding* gateway, uint32_t containerGroup, uint32_t count,
                  std::vector<Fid>* stripes);
int ECDeleteStripe(VexClient& client, RpcBinding* gateway, uint32_t containerGroup,
                   const std::vector<Fid>& stripes);

// ---- The contents of a container. To get everything, ask for one page after the other.

int GetInodesLight(VexClient& client, uint32_t cid, uint32_t startInum, uint32_t count,
                   ContainerGetInodesResponse* page);
// The cookie then leads to the next page.
int GetInodes(VexClient& client, uint32_t cid, uint32_t snapCid, InodeIteratorCookie* cookie,
              InodeListMsg* page, bool* isLast);
int GetContainerVcdStats(VexClient& client, uint32_t cid, ContainerVcdStatsResponse* stats);
// Sent with the credentials that the caller has filled in.
int GetVcdListFromContainer(VexClient& client, const ContainerVcdListRequest& request,
                            ContainerVcdListResponse* page);
// Gets all of them. The last entry, with id 1, is the container itself.
int GetSnapshotList(VexClient& client, uint32_t cid, SnapshotList* snapshots);
int GetOffloadReadCookie(VexClient& client, uint32_t cid, uint64_t* cookie);

// ---- Purge and audit

// Sent as the caller has built it, credentials included. ESTALE when the server names stale
// containers.
int SendTieredDataPurgeReq(VexClient& client, uint32_t rwCid, const TieredDataPurgeRequest& request,
                           std::vector<uint32_t>* staleContainers);
int SendTieredAuditReq(VexClient& client, TieredAuditRequest* request, TieredAuditResponse* reply);

// ---- Containers of volumes and snapshots

// Gets a page of a volume's containers, from `*startCid` on, and sets that to where the next page
// begins.
int GetContainerList(VexClient& client, uint32_t volumeId, uint32_t count, bool needGatewayInfo,
                     uint32_t* startCid, zuve::VolumeContainersResponse* page);
// The container from which a snapshot's container was made; others are returned unchanged. 0 with
// an error.
uint32_t GetRWContainerId(VexClient& client, uint32_t cid, int* err);

}  // namespace vexa::fs
