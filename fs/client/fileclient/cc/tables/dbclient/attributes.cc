/*
 * Reads and changes a table's attributes, with one CallTableServer call per function. The two
 * reads differ in their route: one asks the master first, the other any replica. ModifyTableAttr
 * copies only the given parts of a TableAttrChange into its request. A successful GetTableAttr
 * also updates what the client object knows about supported features.
 */
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/dbclient/refusal.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

int FetchOpenTableAttrs(VexClient& client, const Fid& table, bool wantBasicAttrs,
                        bool wantBasicStats, GetTableOpenAttrsResponse* reply) {
  GetTableOpenAttrsRequest request;
  table.CopyTo(request.mutable_table());
  request.set_wantbasicattrs(wantBasicAttrs);
  request.set_wantbasicstats(wantBasicStats);
  const int err = CallTableServer(
      client, MasterFirst(GetTableOpenAttrsProc, table, "GetTableOpenAttrsProc"), &request, reply);
  if (err) {
    TRACE(Client, ERROR, "FetchOpenTableAttrs failed for fid %u.%u.%u", table.cid, table.cinum,
          table.uniq);
  }
  return err;
}

int GetTableAttr(VexClient& client, const Fid& table, bool wantUpstreams, bool wantLcFields,
                 GetTableSchemaResponse* reply) {
  GetTableSchemaRequest request;
  table.CopyTo(request.mutable_table());
  request.set_wantcfs(false);
  request.set_wantattr(true);
  // wantLcFields takes precedence: if both flags are true, replicas are requested, but neither
  // access expressions nor upstreams.
  request.set_wantaces(!wantLcFields);
  if (wantLcFields) request.set_wantreplicas(true);
  request.set_wantupstreams(wantUpstreams && !wantLcFields);
  const int err = CallTableServer(
      client, AnyReplica(GetTableSchemaProc, table, "GetTableSchemaProc"), &request, reply);
  if (err) {
    TRACE(Client, ERROR, "GetTableAttr failed for table error %s(%d) for fid %u.%u.%u",
          STRERROR(err), err, table.cid, table.cinum, table.uniq);
    return err;
  }
  // These belong to the client, not to the table, so each successful reply overwrites them. After
  // an error they keep their values.
  client.dbStreamsV6SupportEnabled = reply->dbstreamsv6supportenabled();
  client.dbStreamsV6dot1SupportEnabled = reply->dbstreamsv6dot1supportenabled();
  // Callers find the fid they asked for in the reply, whatever the server put there.
  table.CopyTo(reply->mutable_tablefid());
  return 0;
}

int ModifyTableAttr(VexClient& client, const Fid& table, const TableAttrChange& change,
                    uint64_t* vn, ExtendedError* eerror) {
  // An enum variable can hold a number that is none of its named values; such a one is refused
  // before a request is built.
  if (!SecurityPolicyOperation_IsValid(change.op)) return EINVAL;
  AttrModifyRequest request;
  AttrModifyResponse reply;
  table.CopyTo(request.mutable_table());
  if (change.attr) *request.mutable_attr() = *change.attr;
  // Expressions of either kind are enough. A message without any is treated like null and left out
  // of the request.
  if (change.aces && change.aces->aces_size() + change.aces->defaultcolumnfamilyaces_size() > 0) {
    *request.mutable_tableaces() = *change.aces;
  }
  if (change.genUuid) request.set_genuuid(true);
  if (change.op != SPOP_NONE) request.set_securitypolicytagop(change.op);
  if (change.verifyVnInfo) *request.mutable_verifys3bucketvninfo() = *change.verifyVnInfo;
  const int err =
      CallTableServer(client, Change(AttrModifyProc, table, "AttrModifyProc"), &request, &reply);
  if (err == 0) {
    *vn = reply.vn();
    return 0;
  }
  // Has its own explanation in the trace and returns early, so `eerror` isn't touched for this
  // error.
  if (err == EOPNOTSUPP) {
    TRACE(Client, ERROR,
          "ModifyTableAttr failed, cannot change table type, it can be set only at table "
          "creation.\n error %s(%d) for fid %u.%u.%u",
          STRERROR(err), err, table.cid, table.cinum, table.uniq);
    return err;
  }
  return TakeExtendedError({"ModifyTableAttr"}, table, err, reply, eerror);
}

}  // namespace vexa::fs
