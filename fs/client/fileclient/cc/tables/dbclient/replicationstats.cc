// Each server with parts of a table knows what still has to be sent from them to the replicas.
#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/server/db/repl/activity.h"

namespace vexa::fs {
namespace {

struct AskedContainer {
  uint32_t cid;
  int err = 0;
  TableReplicaStatsResponse reply = {};
};

void Ask(VexClient& client, const Fid& table, AskedContainer* container) {
  TableReplicaStatsRequest request;
  request.set_cid(container->cid);
  table.CopyTo(request.mutable_tablefid());
  container->err = CallTableServer(
      client,
      MasterFirst(TableReplicaStatsProc, Fid(container->cid, 0, 0), "TableReplicaStatsProc"),
      &request, &container->reply);
  if (container->err) {
    TRACE(Client, ERROR, "TableReplicaStatsProc failed error %s(%d) on cid %u",
          STRERROR(container->err), container->err, container->cid);
  }
}

}  // namespace

int GetTableReplicationStats(VexClient& client, const Fid& table, TableActivity* report) {
  uint32_t next = 0;
  for (;;) {
    zuve::VolumeContainersResponse page;
    if (const int err = ListVolumeContainers(client, table.cid, next, &page)) return err;
    std::vector<AskedContainer> containers;
    for (const zuve::ContainerInfo& info : page.containers()) {
      const auto cid = static_cast<uint32_t>(info.containerid());
      if (cid < next || cid == UINT32_MAX) return EPROTO;
      next = cid + 1;
      // This saves the requests below from looking up their servers.
      client.cidCache().AddContainerInfo(cid, info, {.from = "GetTableReplicationStats"});
      // The list of replicas already has the statistics of the table's own container.
      if (cid != table.cid) containers.push_back({.cid = cid});
    }
    AllAtOnce(&containers, [&](AskedContainer& container) { Ask(client, table, &container); });
    for (const AskedContainer& container : containers) {
      if (container.err) return container.err;
      MergeTableActivityReports(container.reply.treport(), report);
    }
    if (!page.hasmorecontainers()) return 0;
    if (page.containers().empty()) return EPROTO;
  }
}

}  // namespace vexa::fs
