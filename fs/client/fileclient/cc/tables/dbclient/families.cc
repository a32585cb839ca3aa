/*
 * Creates, changes, deletes and lists the column families of a table through its server. After a
 * successful change, the schema is refreshed if this client has the table open. Creating and
 * deleting use TableChangeOp, because a repeated request can run into the effect of its own first
 * attempt: EEXIST or ENOENT may then mean success. To decide this for a creation, HasFamily
 * compares the wanted family with the list from ListColumnFamily.
 */
#include "fs/client/fileclient/cc/tables/dbclient/families.h"

#include <cerrno>
#include <set>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/refusal.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

constexpr int kMaxFamilies = 64;

// Makes the change visible to users of the open table. Ignores errors, because the change has been
// made.
void RefreshOpenTable(VexClient& client, const Fid& fid) {
  // Looks only among the inodes the client already has. Without an inode, or without a Table on
  // it, there is no schema to refresh.
  const InodeRef inode = client.itab().Lookup(fid);
  Table* const table = inode ? Table::IfAny(*inode) : nullptr;
  if (table) table->schema().UpdateSchema();
}

// Whether the table has a family with this name and these settings. Its id is the server's choice.
bool HasFamily(VexClient& client, const Fid& table, const SchemaFamily& wanted) {
  ColumnFamilyScanResponse reply;
  // If the families can't be listed, the match is unproven, and the caller keeps its EEXIST.
  if (ListColumnFamily(client, table, false, false, &reply)) return false;
  for (const ColumnFamilyAttr& family : reply.cfattrlist()) {
    using Family = SchemaFamily;
    const Family& known = family.schfamily();
    if (known.name() != wanted.name()) continue;
    // As sets, so that order and duplicates don't count: 3, 1, 3 equals 1, 3.
    const auto tags = [](const Family& f) {
      const auto& ids = f.securitypolicyidtags().ids();
      return std::set<uint32_t>(ids.begin(), ids.end());
    };
    const auto same = SameSettings(wanted, known);
    // The first family with the name decides. Its policy tags matter only if the wanted family
    // specifies some; otherwise the ones the server has are accepted.
    return same(&Family::has_maxversions, &Family::maxversions) &&
           same(&Family::has_minversions, &Family::minversions) &&
           same(&Family::has_ttl, &Family::ttl) && same(&Family::has_inmemory, &Family::inmemory) &&
           same(&Family::has_compression, &Family::compression) &&
           (!wanted.has_securitypolicyidtags() || tags(wanted) == tags(known));
  }
  return false;
}

}  // namespace

int CreateColumnFamily(VexClient& client, const Fid& table, const std::string& name,
                       const ColumnFamilyAttr& family, ExtendedError* eerror) {
  ColumnFamilyCreateRequest request;
  table.CopyTo(request.mutable_table());
  *request.mutable_cfattr() = family;
  // Must come before the copy below, so that both places in the request have the name. It replaces
  // a name that `family` may have brought along.
  request.mutable_cfattr()->mutable_schfamily()->set_name(name);
  *request.mutable_schfamily() = request.cfattr().schfamily();
  TableChangeOp<ColumnFamilyCreateRequest, ColumnFamilyCreateResponse> op(
      Change(ColumnFamilyCreateProc, table, "ColumnFamilyCreateProc"), request);
  int err = op.Wait(client);
  // Comparing the settings keeps a family of the same name that someone else created differently
  // from passing as this one.
  if (err == EEXIST && op.isUnsure && HasFamily(client, table, request.schfamily())) err = 0;
  // The server's E2BIG reaches the caller as EINVAL, and `eerror` isn't touched.
  if (err == E2BIG) {
    TRACE(DB, ERROR,
          "ColumnFamilyCreate failed for column family %s, number of column families exceeds the "
          "maximum supported value (%d) for fid %u.%u.%u",
          name.c_str(), kMaxFamilies, table.cid, table.cinum, table.uniq);
    return EINVAL;
  }
  if (err) {
    return TakeExtendedError({"ColumnFamilyCreate", " for column family ", name.c_str()}, table,
                             err, op.reply, eerror);
  }
  RefreshOpenTable(client, table);
  return 0;
}

int ModifyColumnFamily(VexClient& client, const Fid& table, const std::string& name,
                       const ColumnFamilyAttr& family, SecurityPolicyOperation op,
                       ExtendedError* eerror) {
  if (!SecurityPolicyOperation_IsValid(op)) return EINVAL;
  ColumnFamilyModifyRequest request;
  ColumnFamilyModifyResponse reply;
  table.CopyTo(request.mutable_table());
  // Says which family to change. The name inside `family` is sent as it is, unlike in
  // CreateColumnFamily, which overwrites it.
  request.set_cfname(name);
  *request.mutable_schfamily() = family.schfamily();
  *request.mutable_cfattr() = family;
  // SPOP_NONE is expressed by leaving the field out.
  if (op != SPOP_NONE) request.set_securitypolicytagop(op);
  const int err = CallTableServer(
      client, Change(ColumnFamilyModifyProc, table, "ColumnFamilyModifyProc"), &request, &reply);
  if (err) {
    return TakeExtendedError({"ColumnFamilyModify", " for column family ", name.c_str()}, table,
                             err, reply, eerror);
  }
  RefreshOpenTable(client, table);
  return 0;
}

int DeleteColumnFamily(VexClient& client, const Fid& table, const std::string& name) {
  ColumnFamilyDeleteRequest request;
  table.CopyTo(request.mutable_table());
  request.set_cfname(name);
  TableChangeOp<ColumnFamilyDeleteRequest, ColumnFamilyDeleteResponse> op(
      Change(ColumnFamilyDeleteProc, table, "ColumnFamilyDeleteProc"), request);
  const int err = op.Wait(client);
  // If an earlier attempt may have deleted the family, ENOENT is the expected answer to the
  // repetition and counts as success. With hasNoServer set, or when the operation isn't unsure, it
  // remains an error.
  if (err && !(err == ENOENT && op.isUnsure && !op.hasNoServer)) {
    TRACE(Client, ERROR, "ColumnFamilyDelete failed for name %s, error %s(%d) for fid %u.%u.%u",
          name.c_str(), STRERROR(err), err, table.cid, table.cinum, table.uniq);
    return err;
  }
  RefreshOpenTable(client, table);
  return 0;
}

int ListColumnFamily(VexClient& client, const Fid& table, bool wantAces, bool wantBasicStats,
                     ColumnFamilyScanResponse* reply) {
  ColumnFamilyScanRequest request;
  table.CopyTo(request.mutable_table());
  request.set_wantaces(wantAces);
  request.set_wantbasicstats(wantBasicStats);
  const int err = CallTableServer(
      client, MasterFirst(ColumnFamilyScanProc, table, "ColumnFamilyScanProc"), &request, reply);
  if (err) {
    TRACE(Client, ERROR, "ColumnFamilyScan failed, error %s(%d) for fid %u.%u.%u", STRERROR(err),
          err, table.cid, table.cinum, table.uniq);
    return err;
  }
  // A reply may have its families only in the plain list. They are wrapped into the detailed one,
  // so that callers such as HasFamily need to read just one list: two plain entries become two
  // attributes with nothing but their schfamily set. If the detailed list has entries, it is left
  // as it is.
  if (reply->cfattrlist_size() == 0) {
    for (const SchemaFamily& family : reply->sflist()) {
      *reply->add_cfattrlist()->mutable_schfamily() = family;
    }
  }
  return 0;
}

}  // namespace vexa::fs
