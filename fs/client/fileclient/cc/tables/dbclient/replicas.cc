/*
 * Adds, edits, removes and lists the replicas, indexes, change logs and upstreams of a table.
 * Changes run through TableChangeOp, which reports in `isUnsure` that an earlier try may have
 * taken effect. An error such as EEXIST or ENOENT is then checked, where possible, against what
 * the table has now, and counts as success if the change is already there. Lists go to the server
 * directly, apart from index lists, which can come from a cache on the open table.
 */
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <set>
#include <string>

#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/schemarefresh.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// Used only in the trace of TooMany. The limit itself is applied by the server, which answers
// E2BIG.
constexpr int kMaxReplicas = 64;

int FailedTable(const char* what, const Fid& table, int err) {
  TRACE(Client, ERROR, "%s failed, error %s(%d) for fid %u.%u.%u", what, STRERROR(err), err,
        table.cid, table.cinum, table.uniq);
  return err;
}

// Replaces the server's E2BIG by EINVAL, which is what callers get to see.
int TooMany(const char* what, const Fid& table, const char* things) {
  TRACE(Client, ERROR,
        "%s failed, number of %s exceeds the maximum supported value (%d). fid %u.%u.%u", what,
        things, kMaxReplicas, table.cid, table.cinum, table.uniq);
  return EINVAL;
}

// The class name in the descriptor tells an index or a change log from an ordinary replica. For
// the first two, the reason is taken from `support`, so that must be filled in before this is
// called. Without a known reason the text stays empty and only the number tells more.
void TraceFailedAdd(const TableReplicaDesc& desc, const Fid& table, const ReplicaSupport& support,
                    int err) {
  const DBInternalDefaults names;
  if (desc.replicaclassname() == names.replicaclassnameforsindex()) {
    const char* const why = support.siinfo == SI_NOT_SUPPORTED ? " not supported"
                            : support.siinfo == SI_INCL_FIELD_SPANS_MULTI_CF
                                ? "included field data may not span more than one column family"
                            : support.siinfo == SI_GATEWAYS_NOT_CONFIGURED
                                ? "gateways not configured or are unreachable"
                                : "";
    TRACE(Client, ERROR, "AddTableIndex failed, error %s(%d) for fid %u.%u.%u", why, err, table.cid,
          table.cinum, table.uniq);
  } else if (desc.replicaclassname() == names.replicaclassnameforchangelog()) {
    const char* const why = support.cloginfo == CLOG_NOT_SUPPORTED ? " not supported"
                            : support.cloginfo == CLOG_GATEWAYS_NOT_CONFIGURED
                                ? "gateways not configured"
                                : "";
    TRACE(Client, ERROR, "AddTableChangeLog failed, error %s(%d) for fid %u.%u.%u", why, err,
          table.cid, table.cinum, table.uniq);
  } else {
    FailedTable("AddTableReplica", table, err);
  }
}

// The functions below tell whether a change that was refused had been made before, by a try whose
// answer was lost.

bool IsRemoved(const auto& op, int err) { return err == ENOENT && op.isUnsure && !op.hasNoServer; }

// The qualifiers by family; none: all of them. Their order doesn't matter.
std::map<int32_t, std::set<std::string>> Columns(const auto& qualifiers) {
  // Maps and sets make the comparison independent of order and of repeats: family 1 with "a", "b"
  // equals family 1 with "b", "a". A family without qualifiers still gets an entry with an empty
  // set, so it differs from a family that isn't listed.
  std::map<int32_t, std::set<std::string>> columns;
  for (const Qualifier& q : qualifiers) {
    columns[q.family()].insert(q.qualifiers().begin(), q.qualifiers().end());
  }
  return columns;
}

// Leaves out what the server decides on: its state, numbers and the source's fid.
bool IsSameReplica(const TableReplicaDesc& wanted, const TableReplicaDesc& known,
                   bool setsColumns) {
  using Desc = TableReplicaDesc;
  // Each setting is compared through its has-function and its getter together, so a new field of
  // the descriptor has to be added to the list below to be noticed. Qualifiers count only if the
  // change was meant to set them.
  const auto same = SameSettings(wanted, known);
  const auto sameChanges = SameSettings(wanted.cdcinfo(), known.cdcinfo());
  return same(&Desc::has_clustername, &Desc::clustername) &&
         same(&Desc::has_tablepath, &Desc::tablepath) &&
         same(&Desc::has_tableuuid, &Desc::tableuuid) &&
         same(&Desc::has_topicname, &Desc::topicname) &&
         same(&Desc::has_replicaclassname, &Desc::replicaclassname) &&
         same(&Desc::has_ispaused, &Desc::ispaused) && same(&Desc::has_throttle, &Desc::throttle) &&
         same(&Desc::has_encryptonwire, &Desc::encryptonwire) &&
         same(&Desc::has_compressonwire, &Desc::compressonwire) &&
         same(&Desc::has_external, &Desc::external) &&
         same(&Desc::has_synchronous, &Desc::synchronous) &&
         same(&Desc::has_indexedfields, &Desc::indexedfields) &&
         same(&Desc::has_numfeeds, &Desc::numfeeds) &&
         same(&Desc::has_propagateexistingdata, &Desc::propagateexistingdata) &&
         (!setsColumns || Columns(wanted.qualifiers()) == Columns(known.qualifiers())) &&
         sameChanges(&CDCInfo::has_version, &CDCInfo::version) &&
         sameChanges(&CDCInfo::has_prevdatatype, &CDCInfo::prevdatatype) &&
         sameChanges(&CDCInfo::has_newdatatype, &CDCInfo::newdatatype) &&
         (!wanted.has_cdcinfo() ||
          Columns(wanted.cdcinfo().includefields()) == Columns(known.cdcinfo().includefields()));
}

// Whether the table has this replica with these settings. Then `vn` is the schema version.
bool HasReplica(VexClient& client, const Fid& table, const TableReplicaDesc& wanted,
                bool setsColumns, uint64_t* vn) {
  // Failing to read either list counts as "not found". The caller then reports its original error
  // instead of a success nobody could confirm.
  ColumnFamilyScanResponse schema;
  TableReplicaListResponse list;
  if (ListColumnFamily(client, table, false, false, &schema) ||
      ListTableReplicas(client, table, {.schemaVersion = schema.version()}, &list)) {
    return false;
  }
  *vn = schema.version();
  for (const TableReplicaDesc& known : list.replicas()) {
    // Relies on the order of the enum: all states from the first to the second, both included,
    // belong to a removal. A replica in one of them mustn't confirm an add, since it will soon be
    // gone.
    if (known.rstate() >= REPLICA_STATE_DELETING_CURSORS &&
        known.rstate() <= REPLICA_STATE_SHUTDOWN) {
      continue;  // it is being removed
    }
    if (IsSameReplica(wanted, known, setsColumns)) return true;
  }
  return false;
}

// The same for an upstream.
bool HasUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& wanted,
                 uint64_t* vn) {
  // As for replicas, an error while reading means "not found", so that a lost answer is never
  // taken for success without proof.
  ColumnFamilyScanResponse schema;
  TableUpstreamListResponse list;
  if (ListColumnFamily(client, table, false, false, &schema) ||
      ListTableUpstreams(client, table, &list)) {
    return false;
  }
  *vn = schema.version();
  for (const TableUpstreamDesc& known : list.upstreams()) {
    using Desc = TableUpstreamDesc;
    const auto same = SameSettings(wanted, known);
    if (same(&Desc::has_clustername, &Desc::clustername) &&
        same(&Desc::has_tablepath, &Desc::tablepath) &&
        same(&Desc::has_tableuuid, &Desc::tableuuid) &&
        same(&Desc::has_ispaused, &Desc::ispaused) &&
        same(&Desc::has_multiversion, &Desc::multiversion) &&
        same(&Desc::has_replicaidxinupstream, &Desc::replicaidxinupstream)) {
      return true;
    }
  }
  return false;
}

}  // namespace

// ---- Replicas

int AddTableReplica(VexClient& client, const Fid& table, const TableReplicaDesc& desc,
                    const TableReplAutoSetupInfo* ainfo, uint64_t* vn, ReplicaSupport* support) {
  TableReplicaAddRequest request;
  table.CopyTo(request.mutable_tablefid());
  *request.mutable_desc() = desc;
  // Overwrites whatever source the caller's descriptor names; the source is always the table the
  // request is for.
  table.CopyTo(request.mutable_desc()->mutable_srctablefid());
  if (ainfo) {
    *request.mutable_autosetupinfo() = *ainfo;
    // The user name in the set-up information isn't sent to the server; only this copy loses it,
    // not the caller's structure.
    request.mutable_autosetupinfo()->clear_repluser();
  }
  // A replica that starts out replicating needs no copy of existing data. Any other initial state
  // goes to the procedure that also arranges a copy.
  const bool isPlain = desc.rstate() == REPLICA_STATE_REPLICATING;
  TableChangeOp<TableReplicaAddRequest, TableReplicaAddResponse> op(
      Change(isPlain ? TableReplicaAddProc : TableReplicaAddWithCopyProc, table, "TableReplicaAdd"),
      request);
  const int err = op.Wait(client);
  const TableReplicaAddResponse& reply = op.reply;
  // Filled in on failure as well, because the trace below and the caller look there for the
  // reason. A field the server left out counts as not supported.
  support->dcinfo = reply.has_dcinfo() ? reply.dcinfo() : DC_NOT_SUPPORTED;
  support->cloginfo = reply.has_cloginfo() ? reply.cloginfo() : CLOG_NOT_SUPPORTED;
  support->siinfo = reply.has_siinfo() ? reply.siinfo() : SI_NOT_SUPPORTED;
  // EEXIST is a success only if an earlier try may have added the replica and the table now has
  // one with the same settings. Indexes aren't checked this way and keep their EEXIST. If the
  // check fails, control falls through to the last branch, which traces and returns the error.
  if (err == 0) {
    *vn = reply.schemavn();
  } else if (err == EEXIST && op.isUnsure && !desc.has_siinfo() &&
             (isPlain || reply.has_dcinfo()) && HasReplica(client, table, desc, true, vn)) {
    // Without `dcinfo`, the caller couldn't know who has to copy the data.
    return 0;
  } else if (err == E2BIG) {
    return desc.has_siinfo() ? TooMany("AddTableIndex", table, "indexes")
                             : TooMany("AddTableReplica", table, "replicas");
  } else {
    TraceFailedAdd(desc, table, *support, err);
  }
  return err;
}

int EditTableReplica(VexClient& client, const Fid& table, const ReplicaName& name, bool allowAllCfs,
                     const TableReplicaDesc& desc, uint64_t* vn) {
  TableReplicaEditRequest request;
  table.CopyTo(request.mutable_tablefid());
  request.set_replicaclustername(name.cluster);
  request.set_replicatablepath(name.path);
  // A topic is sent only if there is one, so that the server can tell a missing topic from an
  // empty one.
  if (!name.topic.empty()) request.set_replicatopicname(name.topic);
  request.set_allowallcfs(allowAllCfs);
  *request.mutable_replica() = desc;
  TableChangeOp<TableReplicaEditRequest, TableReplicaEditResponse> op(
      Change(TableReplicaEditProc, table, "TableReplicaEditProc"), request);
  // After a rename from "/a" to "/b" whose answer was lost, the next try finds no "/a" and gets
  // ENOENT. Finding "/b" with the wanted settings proves that the first try worked. Without a new
  // path, ENOENT can't come from the edit itself and stays an error. Columns are compared only if
  // the edit sets them.
  const int err = op.Wait(client);
  // It has another path now.
  if (err == ENOENT && op.isUnsure && desc.has_tablepath() &&
      HasReplica(client, table, desc, allowAllCfs || !desc.qualifiers().empty(), vn)) {
    return 0;
  }
  if (err) return FailedTable("EditTableReplica", table, err);
  *vn = op.reply.schemavn();
  return 0;
}

int RemoveTableReplica(VexClient& client, const Fid& table, const TableReplicaDesc& desc) {
  TableReplicaRemoveRequest request;
  table.CopyTo(request.mutable_tablefid());
  *request.mutable_desc() = desc;
  TableChangeOp<TableReplicaRemoveRequest, TableReplicaRemoveResponse> op(
      Change(TableReplicaRemoveProc, table, "TableReplicaRemoveProc"), request);
  const int err = op.Wait(client);
  // ENOENT after an unsure try means that the first one removed it, so the caller gets 0. On a
  // first and only try it's a real error: there was nothing to remove.
  if (err == 0 || IsRemoved(op, err)) return 0;
  return FailedTable(desc.has_siinfo() ? "RemoveTableIndex" : "RemoveTableReplica", table, err);
}

// ---- Lists

namespace {

// Replaces the statuses in the list by those of all servers. Only the table's own server knows how
// much of a table has been copied.
int RefreshStats(VexClient& client, const Fid& table, TableReplicaListResponse* reply) {
  TableActivity report;
  if (const int err = GetTableReplicationStats(client, table, &report)) return err;
  auto& statuses = *report.mutable_replicastatuses();
  // Starts from the collected report and puts the own server's copy progress and errors into it.
  // With replicas 1 and 2 in the report and 2 and 3 in the list, the result has 1, 2 and 3: 1 as
  // reported, 2 combined, and 3 with only its index, progress and errors.
  for (const TableReplicaStatus& own : reply->replicastatus()) {
    auto known = std::find_if(statuses.begin(), statuses.end(), [&](const auto& status) {
      return status.replicaidx() == own.replicaidx();
    });
    TableReplicaStatus* const status = known == statuses.end() ? statuses.Add() : &*known;
    status->set_replicaidx(own.replicaidx());
    status->set_copytablecompletionpct(own.copytablecompletionpct());
    status->mutable_eerrors()->MergeFrom(own.eerrors());
  }
  // Reached only after the report has come, so on an error the list keeps the statuses it had.
  reply->mutable_replicastatus()->Swap(&statuses);
  return 0;
}

}  // namespace

int ListTableReplicas(VexClient& client, const Fid& table, const ReplicaListOptions& options,
                      TableReplicaListResponse* reply) {
  InodeRef inode;
  // The cache is keyed by the user and by whether the check of read permissions is skipped,
  // because both can change which fields the server shows.
  IndexListKey user = {.skipFieldsReadPermCheck = options.skipFieldsReadPermCheck};
  if (options.getSindexes) {
    int err = client.GetCallerUid(&user.uid);
    if (err) return err;
    inode = OpenTableWithFid(client, table, nullptr, false, &err);  // without it, nothing is cached
    // Statistics go out of date at once, so a request for them always goes to the server.
    if (inode && !options.wantStats &&
        Table::Of(*inode).indexes().GetCachedIndexInfo(user, reply)) {
      return 0;
    }
  }
  // Must be read before the request is sent. If the cache is cleared while the request is under
  // way, the count no longer matches, and the cache can tell that this reply may be older than the
  // clearing.
  const int clears = inode ? Table::Of(*inode).indexes().numClears() : 0;
  TableReplicaListRequest request;
  table.CopyTo(request.mutable_tablefid());
  if (options.wantStats) request.set_wantstats(true);
  request.set_getsindexes(options.getSindexes);
  request.set_schemavn(options.schemaVersion);
  request.set_skipfieldsreadpermcheck(options.skipFieldsReadPermCheck);
  request.set_siversion(SIndexInfo::v6dot1);
  request.set_getcompactinfo(options.getCompactInfo);
  int err = CallTableServer(
      client, MasterFirst(TableReplicaListProc, table, "TableReplicaListProc"), &request, reply);
  if (err)
    return FailedTable(options.getSindexes ? "ListTableIndexes" : "ListTableReplicas", table, err);
  if (inode) Table::Of(*inode).indexes().UpdateIndexInfoCache(user, *reply, clears);
  // The servers of all tablets are asked only if the caller wants fresh statistics, and not for a
  // snapshot or mirror. Otherwise the statuses from the table's own server are enough.
  if (!options.refreshNow || !options.wantStats || client.cidCache().IsSnapOrMirror(table.cid)) {
    return 0;
  }
  err = RefreshStats(client, table, reply);
  if (err) {
    FailedTable(options.getSindexes ? "GetTableIndexStats" : "GetTableReplicationStats", table,
                err);
  }
  // On an error here, the list in `reply` is still complete; only its statuses weren't refreshed.
  return err;
}

// ---- Upstreams

int ListTableUpstreams(VexClient& client, const Fid& table, TableUpstreamListResponse* reply) {
  TableUpstreamListRequest request;
  table.CopyTo(request.mutable_tablefid());
  const int err = CallTableServer(
      client, MasterFirst(TableUpstreamListProc, table, "TableUpstreamListProc"), &request, reply);
  return err ? FailedTable("ListTableUpstreams", table, err) : 0;
}

int AddTableUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& desc,
                     uint64_t* vn) {
  TableUpstreamAddRequest request;
  table.CopyTo(request.mutable_tablefid());
  *request.mutable_desc() = desc;
  TableChangeOp<TableUpstreamAddRequest, TableUpstreamAddResponse> op(
      Change(TableUpstreamAddProc, table, "TableUpstreamAddProc"), request);
  const int err = op.Wait(client);
  if (err == E2BIG) return TooMany("AddTableUpstream", table, "upstreams");
  // Both ways to succeed go on below with `vn` set: from the reply, or by HasUpstream when an
  // earlier try had already added this upstream.
  if (err == 0) {
    *vn = op.reply.schemavn();
  } else if (err != EEXIST || !op.isUnsure || !HasUpstream(client, table, desc, vn)) {
    return FailedTable("AddTableUpstream", table, err);
  }
  // Runs after a confirmed earlier try too, since that try's answer was lost before this step. The
  // result of the refresh isn't part of the return value: the upstream exists by now.
  RefreshSchemaOnAllTablets(client, table, *vn);
  return 0;
}

int RemoveTableUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& desc) {
  TableUpstreamRemoveRequest request;
  table.CopyTo(request.mutable_tablefid());
  *request.mutable_desc() = desc;
  TableChangeOp<TableUpstreamRemoveRequest, TableUpstreamRemoveResponse> op(
      Change(TableUpstreamRemoveProc, table, "TableUpstreamRemoveProc"), request);
  const int err = op.Wait(client);
  // An upstream that an unsure earlier try already removed counts as removed, just as for
  // replicas.
  return err == 0 || IsRemoved(op, err) ? 0 : FailedTable("RemoveTableUpstream", table, err);
}

}  // namespace vexa::fs
