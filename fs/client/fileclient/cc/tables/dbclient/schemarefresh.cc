/*
 * Asks table servers to reach a given schema version, for one tablet or for a whole table. The
 * whole-table form walks the tablet list page by page and sends the requests of one page together.
 */
#include "fs/client/fileclient/cc/tables/dbclient/schemarefresh.h"

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

int SchemaRefresh(VexClient& client, const Fid& tablet, uint64_t vn) {
  SchemaRefreshRequest request;
  SchemaRefreshResponse reply;
  tablet.CopyTo(request.mutable_tablet());
  request.set_vn(vn);
  bool hasNoServer = false;
  CallRoute route = MasterFirst(SchemaRefreshProc, tablet, "SchemaRefreshProc");
  route.hasNoServer = &hasNoServer;
  const int err = CallTableServer(client, route, &request, &reply);
  // Tested before the error is traced: a snapshot or mirror without a server counts as success,
  // while other volumes still report the failure.
  if (hasNoServer && client.cidCache().IsSnapOrMirror(tablet.cid)) return 0;
  if (err) {
    TRACE(DB, ERROR, "SchemaRefresh failed, error %s(%d) for fid %u.%u.%u", STRERROR(err), err,
          tablet.cid, tablet.cinum, tablet.uniq);
  }
  return err;
}

void RefreshSchemaOnAllTablets(VexClient& client, const Fid& table, uint64_t vn) {
  constexpr uint32_t kPage = 1000;
  std::string key;
  do {
    TabletLookupResponse page;
    if (GetTabletsRPC(client, table, key, kPage, &page) != 0) return;
    std::vector<Fid> tablets;
    for (const TabletDesc& tablet : page.desc()) tablets.push_back(tablet.fid());
    AllAtOnce(&tablets, [&](const Fid& tablet) { SchemaRefresh(client, tablet, vn); });
    // The end key is exclusive, so it is where the next page starts. The table's last tablet has
    // an empty one, which ends the loop.
    key = page.desc().rbegin()->endkey();
  } while (!key.empty());
}

}  // namespace vexa::fs
