/*
 * Turns requests about containers, stripelets, stripes and tiered data into plain functions that
 * return 0 or an error. Calls to file servers pass through Ask, directly or by way of
 * AskWithCreds, and are routed by a fid that often names just a container. Stripes go through
 * AskGateway over a binding that the caller supplies, and container lookups go to client.zuve().
 * No state is kept between calls: where a listing has pages, the caller holds the position, except
 * in GetSnapshotList, which gathers them itself.
 */
#include "fs/client/fileclient/cc/tiers/tiertools.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/sorngateway.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {
namespace {

// Sends the request as it is, without adding credentials. A failure is logged with the route's
// name and fid and handed on.
template <typename Request, typename Reply>
int Ask(VexClient& client, const CallRoute& route, const Request& request, Reply* reply) {
  const int err = CallFileServer(client, route, request, reply);
  if (err) {
    TRACE(Client, ERROR, "%s failed with err %d for fid %u.%u.%u", route.name, err, route.fid.cid,
          route.fid.cinum, route.fid.uniq);
  }
  return err;
}

// Writes the credentials into the caller's request. If that fails, nothing is sent, and nothing is
// logged here.
template <typename Request, typename Reply>
int AskWithCreds(VexClient& client, const CallRoute& route, Request* request, Reply* reply) {
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  return Ask(client, route, *request, reply);
}

template <typename Msgs>
std::vector<Fid> FidsOf(const Msgs& msgs) {
  return {msgs.begin(), msgs.end()};
}

template <typename Msgs>
void AddFids(const std::vector<Fid>& fids, Msgs* msgs) {
  for (const Fid& fid : fids) fid.CopyTo(msgs->Add());
}

// Creation and deletion share this. The result is emptied first, so after a failed call it holds
// no fids from an earlier one. The first failure status is passed on in the result and not merged
// into the return value, so a caller has to look at both.
template <typename Reply, typename Request>
int SendStripelets(VexClient& client, uint16_t procId, const char* name, const Fid& fid,
                   Request* request, StripeletResult* result) {
  Reply reply;
  const int err = AskWithCreds(
      client,
      {.procId = procId, .fid = fid, .isUpdate = true, .forceSoftMount = true, .name = name},
      request, &reply);
  *result = {};
  if (!err) *result = {FidsOf(reply.stripeletfids()), reply.firstfailurestatus()};
  return err;
}

int CreateStripelets(VexClient& client, CreateStripeletRequest* request, StripeletResult* result) {
  CredentialsMsg user;
  if (const int err = client.AddCredentials(&user)) return err;
  SetattrMsg& attr = *request->mutable_sattr();
  attr.set_mode(0666);
  attr.set_uid(user.uid());
  // The user's first group is taken; without any groups it is 0.
  attr.set_gid(user.gids().empty() ? 0 : user.gids(0));
  attr.set_cancompress(false);
  return SendStripelets<CreateStripeletResponse>(client, CreateStripeletProc, "CreateStripeletProc",
                                                 Fid(request->cid(), 0, 0), request, result);
}

// The gateway's counterpart of AskWithCreds: it fills in the container group and the credentials,
// so callers set only what is special to their request. The lambda gives MakeRpcBindingCall the
// status inside the reply.
template <typename Request, typename Reply>
int AskGateway(VexClient& client, RpcBinding* gateway, uint16_t procId, uint32_t containerGroup,
               Request* request, Reply* reply) {
  request->set_containergroupid(containerGroup);
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  return MakeRpcBindingCall(
      gateway, SORNGatewayServerProgramId, procId, *request, reply,
      [](const MessageLite& r) -> int { return static_cast<const Reply&>(r).status(); });
}

}  // namespace

// ---- Stripelets and stripes

int CreateStripelets(VexClient& client, uint32_t cid, uint32_t count, StripeletResult* result) {
  CreateStripeletRequest request;
  request.set_cid(cid);
  request.set_numstripelets(count);
  return CreateStripelets(client, &request, result);
}

int CreateStripelets(VexClient& client, uint32_t cid, const std::vector<Fid>& fids,
                     StripeletResult* result) {
  CreateStripeletRequest request;
  request.set_cid(cid);
  // The fids themselves say which stripelets are wanted, so the count is 0 here and not their
  // number.
  request.set_numstripelets(0);
  AddFids(fids, request.mutable_stripeletfids());
  return CreateStripelets(client, &request, result);
}

int DeleteStripelets(VexClient& client, const std::vector<Fid>& fids, StripeletResult* result) {
  // The route below is taken from fids[0], so there has to be one.
  if (fids.empty()) return EINVAL;
  DeleteStripeletRequest request;
  for (const Fid& fid : fids) {
    // One call goes to one container. As this is checked before sending, a mixed list deletes
    // nothing: with containers 7, 7 and 8, the third fid ends it with EINVAL. `result` is not
    // touched then.
    if (fid.cid != fids[0].cid) return EINVAL;
    fid.CopyTo(request.add_stripelets()->mutable_fid());
  }
  return SendStripelets<DeleteStripeletResponse>(client, DeleteStripeletProc, "DeleteStripeletProc",
                                                 fids[0], &request, result);
}

int ECAllocStripe(VexClient& client, RpcBinding* gateway, uint32_t containerGroup, uint32_t count,
                  std::vector<Fid>* stripes) {
  sorngateway::CGAllocStripeRequest request;
  sorngateway::CGAllocStripeResponse reply;
  request.set_numstripes(count);
  const int err =
      AskGateway(client, gateway, sorngateway::CGAllocStripeProc, containerGroup, &request, &reply);
  // Cleared on failure, too, so that old stripes can't be taken for new ones.
  stripes->clear();
  if (!err) *stripes = FidsOf(reply.stripeids());
  return err;
}

int ECDeleteStripe(VexClient& client, RpcBinding* gateway, uint32_t containerGroup,
                   const std::vector<Fid>& stripes) {
  sorngateway::CGDeleteStripeRequest request;
  sorngateway::CGDeleteStripeResponse reply;
  AddFids(stripes, request.mutable_stripeids());
  return AskGateway(client, gateway, sorngateway::CGDeleteStripeProc, containerGroup, &request,
                    &reply);
}

// ---- The contents of a container

int GetInodesLight(VexClient& client, uint32_t cid, uint32_t startInum, uint32_t count,
                   ContainerGetInodesResponse* page) {
  ContainerGetInodesRequest request;
  Fid(cid, 0, 0).CopyTo(request.mutable_containerfid());
  // The caller has to move startInum on from page to page.
  request.set_startinum(startInum);
  request.set_count(count);
  request.set_islight(true);
  return AskWithCreds(client,
                      {.procId = ContainerGetInodesProc,
                       .fid = Fid(cid, 0, 0),
                       .isUpdate = true,
                       .name = "ContainerGetInodesProc"},
                      &request, page);
}

int GetInodes(VexClient& client, uint32_t cid, uint32_t snapCid, InodeIteratorCookie* cookie,
              InodeListMsg* page, bool* isLast) {
  GetInodeAttributesRequest request;
  GetInodeAttributesResponse reply;
  request.set_cid(cid);
  request.set_snapcid(snapCid);
  // A fresh cookie has no inum and is left out of the request. Later calls send back the one that
  // the previous reply has put there.
  if (cookie->has_inum()) *request.mutable_cookie() = *cookie;
  const int err = Ask(
      client,
      {.procId = GetInodeAttributesProc, .fid = Fid(cid, 0, 0), .name = "GetInodeAttributesProc"},
      request, &reply);
  if (err) return err;
  // Reached only on success. After an error the cookie still names the same page, so the call can
  // be repeated. Swapping saves copying the list.
  page->Swap(reply.mutable_inodelist());
  cookie->Swap(reply.mutable_cookie());
  *isLast = reply.eod();
  return 0;
}

int GetContainerVcdStats(VexClient& client, uint32_t cid, ContainerVcdStatsResponse* stats) {
  ContainerVcdStatsRequest request;
  request.set_cid(cid);
  // Done first because a failure to add credentials returns before there is a reply, and old
  // numbers would remain.
  stats->Clear();
  return AskWithCreds(
      client,
      {.procId = ContainerVcdStatsProc, .fid = Fid(cid, 0, 0), .name = "ContainerVcdStatsProc"},
      &request, stats);
}

int GetVcdListFromContainer(VexClient& client, const ContainerVcdListRequest& request,
                            ContainerVcdListResponse* page) {
  // The caller has to fill in the request completely; here just its cid is read, for the route.
  return Ask(client,
             {.procId = ContainerVcdListProc,
              .fid = Fid(request.cid(), 0, 0),
              .isUpdate = true,
              .name = "ContainerVcdListProc"},
             request, page);
}

// Appends to `snapshots` without clearing it. If a later page fails, the entries of earlier pages
// are already in there, so the list is complete only when 0 is returned.
int GetSnapshotList(VexClient& client, uint32_t cid, SnapshotList* snapshots) {
  GetSnapshotListRequest request;
  GetSnapshotListResponse reply;
  request.set_cid(cid);
  do {
    // After the swap below, the reply holds the cookie of the previous request, which must not
    // pass for a new one.
    reply.Clear();
    const int err =
        Ask(client,
            {.procId = GetSnapshotListProc, .fid = Fid(cid, 0, 0), .name = "GetSnapshotListProc"},
            request, &reply);
    if (err) return err;
    for (const SnapCidInfo& snapshot : reply.snapshotlist().snapshotinfo()) {
      *snapshots->add_snapshotinfo() = snapshot;
    }
    // Without a new position, the same page would come for ever.
    if (!reply.eod() && (!reply.has_cookie() || reply.cookie().SerializeAsString() ==
                                                    request.cookie().SerializeAsString())) {
      return EPROTO;
    }
    request.mutable_cookie()->Swap(reply.mutable_cookie());
  } while (!reply.eod());

  // The container itself goes in last, as snapshot 1 with its own cid, so there is an entry even
  // if the server lists no snapshots.
  SnapCidInfo& own = *snapshots->add_snapshotinfo();
  own.set_snapid(1);
  own.set_snapcid(cid);
  // These come from the last page, which the reply still holds after the loop.
  snapshots->set_rwtxminvn(reply.snapshotlist().rwtxminvn());
  snapshots->set_rwtxmaxvn(reply.snapshotlist().rwtxmaxvn());
  return 0;
}

// This is more than a query: it sends ContainerInitiateOffloadProc as an update. `cookie` is
// written only on success.
int GetOffloadReadCookie(VexClient& client, uint32_t cid, uint64_t* cookie) {
  ContainerInitiateOffloadRequest request;
  ContainerInitiateOffloadResponse reply;
  request.set_cid(cid);
  const int err = AskWithCreds(client,
                               {.procId = ContainerInitiateOffloadProc,
                                .fid = Fid(cid, 0, 0),
                                .isUpdate = true,
                                .name = "ContainerInitiateOffloadProc"},
                               &request, &reply);
  if (!err) *cookie = reply.cookie();
  return err;
}

// ---- Purge and audit

int SendTieredDataPurgeReq(VexClient& client, uint32_t rwCid, const TieredDataPurgeRequest& request,
                           std::vector<uint32_t>* staleContainers) {
  // The route keeps rwCid as its container; the first vcd list, if there is one, adds cinum and
  // uniq. With rwCid 7 and a first fid of 9.40.2, the route is 7.40.2.
  Fid fid(rwCid, 0, 0);
  if (!request.vcdlists().empty()) {
    fid.cinum = request.vcdlists(0).fid().cinum();
    fid.uniq = request.vcdlists(0).fid().uniq();
  }
  TieredDataPurgeResponse reply;
  const int err = Ask(
      client,
      {.procId = TieredDataPurgeProc, .fid = fid, .isUpdate = true, .name = "TieredDataPurgeProc"},
      request, &reply);
  // Replaces the caller's list even when the call has failed. An error of the call itself is
  // returned first; otherwise a list that isn't empty turns success into ESTALE.
  staleContainers->assign(reply.stalecontainers().begin(), reply.stalecontainers().end());
  if (err || staleContainers->empty()) return err;
  TRACE(Client, ERROR,
        "TieredDataPurgeProc returned stale containers,  Marking error for current request as "
        "ESTALE");
  return ESTALE;
}

int SendTieredAuditReq(VexClient& client, TieredAuditRequest* request, TieredAuditResponse* reply) {
  // The filelet decides the route if the request names one, otherwise the primary file does.
  const Fid fid = request->has_fileletfid() ? request->fileletfid() : request->primaryfid();
  return AskWithCreds(
      client, {.procId = TieredAuditProc, .fid = fid, .isUpdate = true, .name = "TieredAuditProc"},
      request, reply);
}

// ---- Containers

int GetContainerList(VexClient& client, uint32_t volumeId, uint32_t count, bool needGatewayInfo,
                     uint32_t* startCid, zuve::VolumeContainersResponse* page) {
  zuve::VolumeContainersRequest request;
  request.set_volumeid(static_cast<int32_t>(volumeId));
  request.set_startcontainerid(static_cast<int32_t>(*startCid));
  request.set_numcontainers(static_cast<int32_t>(count));
  if (needGatewayInfo) request.set_needsorngwinfo(true);
  const int err = client.zuve().Call(zuve::VolumeContainersMapProc, request, page,
                                     {.needsMaster = needGatewayInfo});
  // The next call begins after the last container of this page: if that is 2049, at 2050. An empty
  // page leaves startCid as it is, so a caller that loops has to stop there.
  if (!err && !page->containers().empty()) {
    *startCid = static_cast<uint32_t>(page->containers().rbegin()->containerid()) + 1;
  }
  return err;
}

uint32_t GetRWContainerId(VexClient& client, uint32_t cid, int* err) {
  const VexaClusterDefaults& defaults = VexaClusterDefaults::default_instance();
  *err = 0;
  // The lower bound is outside the range and the upper one inside: snapcontainermin itself is
  // returned as it came, while snapcontainermin + 1 and snapcontainermax are looked up.
  if (cid <= defaults.snapcontainermin() || cid > defaults.snapcontainermax()) return cid;

  zuve::ContainerLookupRequest request;
  zuve::ContainerLookupResponse reply;
  request.add_containerid(static_cast<int32_t>(cid));
  request.set_ipv6support(true);
  *err = client.AddCredentials(request.mutable_creds());
  if (!*err) *err = client.zuve().Call(zuve::ContainerLookupProc, request, &reply);
  if (*err) {
    TRACE(Client, ERROR, "ContainerLookupProc failed with err %d, cid: %u", *err, cid);
  } else if (reply.containers().empty() || !reply.containers(0).has_rwcontainerid()) {
    *err = ENOENT;
  }
  // The return value is 0 after an error, including the ENOENT for a reply that names no
  // read-write container, so callers have to check *err.
  return *err ? 0 : static_cast<uint32_t>(reply.containers(0).rwcontainerid());
}

}  // namespace vexa::fs
