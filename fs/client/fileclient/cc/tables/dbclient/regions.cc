/*
 * Sends single commands to the server of one tablet: split, compact, merge and report statistics.
 * Each function fills a small request, and AskRegion adds the tablet's fid from the route and
 * waits for the reply. Commands that alter the tablet use a Change route, while the statistics use
 * MasterFirst. Errors are traced here and returned unchanged.
 */
#include "fs/client/fileclient/cc/tables/dbclient/regions.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// Takes the tablet from the route, so the server that is asked and the tablet named in the request
// can't differ.
template <typename Request, typename Reply>
int AskRegion(VexClient& client, const CallRoute& route, Request* request, Reply* reply) {
  route.fid.CopyTo(request->mutable_tablet());
  return CallTableServer(client, route, request, reply);
}

// Passes `err` through, 0 included, so a caller can wrap its call in it.
int Failed(const char* name, const Fid& tablet, int err) {
  if (err) {
    TRACE(Client, ERROR, "%s failed with error %s(%d) for region %u.%u.%u", name, STRERROR(err),
          err, tablet.cid, tablet.cinum, tablet.uniq);
  }
  return err;
}

}  // namespace

int SplitTableRegion(VexClient& client, const Fid& tablet, bool ignoreRegionTooSmallError) {
  TabletSplitRequest request;
  TabletSplitResponse reply;
  const int err =
      AskRegion(client, Change(TabletSplitProc, tablet, "TabletSplitProc"), &request, &reply);
  // EINVAL has other causes too, so the reply must also say that the region is too small. This
  // case returns before Failed and leaves no trace.
  if (err == EINVAL && ignoreRegionTooSmallError && reply.regiontoosmall()) return 0;
  return Failed("SplitTableRegion", tablet, err);
}

int PackTableRegion(VexClient& client, const Fid& tablet, ForcedCompactionType type) {
  // The enum has a fixed underlying type, so a caller can pass any int. Unknown values are refused
  // before a request is sent.
  if (!ForcedCompactionType_IsValid(type)) return EINVAL;
  TabletCompactRequest request;
  TabletCompactResponse reply;
  request.set_type(type);
  return Failed(
      "PackTableRegion", tablet,
      AskRegion(client, Change(TabletCompactProc, tablet, "TabletCompactProc"), &request, &reply));
}

int MergeTableRegion(VexClient& client, const Fid& tablet) {
  TabletMergeRequest request;
  TabletMergeResponse reply;
  return Failed(
      "MergeTableRegion", tablet,
      AskRegion(client, Change(TabletMergeProc, tablet, "TabletMergeProc"), &request, &reply));
}

int TabletStat(VexClient& client, const Fid& tablet, TabletStatResponse* reply) {
  TabletStatRequest request;
  const int err =
      AskRegion(client, MasterFirst(TabletStatProc, tablet, "TabletStatProc"), &request, reply);
  if (err) {
    TRACE(Client, ERROR, "TabletStat failed, error %s(%d), tablet %u.%u.%u", STRERROR(err), err,
          tablet.cid, tablet.cinum, tablet.uniq);
  }
  return err;
}

}  // namespace vexa::fs
