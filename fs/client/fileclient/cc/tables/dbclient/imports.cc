#include "fs/client/fileclient/cc/tables/dbclient/imports.h"

#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

CallRoute Import(DBProg proc, const Fid& tablet, const char* name) {
  CallRoute route = Change(proc, tablet, name);
  route.staleIsAnswer = true;
  route.timeoutMs = 300'000;  // the server reads all rows
  return route;
}

}  // namespace

int SendSegmentImportRequest(VexClient& client, const Fid& tablet,
                             const ImportSegmentRequest& request, ImportSegmentResponse* reply) {
  const int err = CallFileServer(client, Import(ImportSegmentProc, tablet, "ImportSegmentProc"),
                                 request, reply);
  if (err) {
    TRACE(Client, ERROR, "ImportSegmentProc failed with error %s(%d) for fid %u.%u.%u",
          STRERROR(err), err, tablet.cid, tablet.cinum, tablet.uniq);
  }
  return err;
}

int SendBucketImportRequest(VexClient& client, const Fid& tablet,
                            const ImportBucketRequest& request, ImportBucketResponse* reply) {
  return CallFileServer(client, Import(ImportBucketProc, tablet, "ImportBucketProc"), request,
                        reply);
}

int SendKVStoreMultiOpDBRequest(VexClient& client, const Fid& file,
                                KvStoreMultiOpDBRequest* request, KvStoreMultiOpDBResponse* reply) {
  return CallTableServer(client,
                         {.procId = KvStoreMultiOpDBProc,
                          .fid = file,
                          .isUpdate = true,
                          .name = "KvStoreMultiOpDBProc"},
                         request, reply);
}

}  // namespace vexa::fs
