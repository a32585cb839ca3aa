/*
 * Creates tables, and finds out what happened when the outcome of a request is unsure. Without
 * split keys, one request creates the table under its name. With them, the table is first created
 * without a directory entry, then gets its further tablets in key order, and is connected to its
 * name last. After an unsure operation, the code looks up what exists now and counts it as success
 * if it matches what was requested.
 */
#include "fs/client/fileclient/cc/tables/dbclient/create.h"

#include <cerrno>

#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/dbclient/refusal.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Holds what both ways of creating have in common. The callers add the name and the file
// attributes, because a table created as an orphan isn't given its name here.
TableCreateRequest RequestFor(const NewTable& table) {
  TableCreateRequest request;
  table.parent.CopyTo(request.mutable_parent());
  if (table.attr) *request.mutable_tattr() = *table.attr;
  if (table.aces) *request.mutable_tableaces() = *table.aces;
  return request;
}

void SetAudit(int auditValue, SetattrMsg* sattr) {
  // With -1 the field stays unset, which differs from false: only then can the directory's setting
  // apply. 1 gives true, and other values give false.
  if (auditValue != -1) sattr->set_audit(auditValue == 1);
}

// What the name leads to now.
int FindNow(VexClient& client, const Fid& parent, const std::string& name, WalkResult* found) {
  // A cached entry could be older than the request whose outcome is in question.
  return LookupFid(client, name, {.startFid = &parent, .resolveLast = false, .skipCache = true},
                   found);
}

// Whether the name leads to the table that was created with these times.
bool FindMade(VexClient& client, const NewTable& table, uint64_t stamp, Fid* fid) {
  WalkResult found;
  // A failed lookup proves nothing, so it counts as "not found" and the caller keeps its original
  // error.
  if (FindNow(client, table.parent, table.name, &found)) return false;
  const VexClntFileAttr& attr = found.attr;
  // The name alone isn't enough, since someone else may have created a table with it. Both times
  // must equal the stamp that was sent.
  if (!attr.isTable() || attr.mtime != stamp || attr.atime != stamp) return false;
  *fid = found.fid;
  return true;
}

// Adds a tablet. `cid`: the container of the tablet before it on entry, its own on return.
int CraftTablet(VexClient& client, const Fid& parent, TabletCraftRequest* request, uint32_t* cid) {
  request->set_prevcid(*cid);
  TableChangeOp<TabletCraftRequest, TabletCraftResponse> op(
      Change(TabletCraftProc, parent, "TabletCraftProc"), *request);
  const int err = op.Wait(client);
  if (err == 0) {
    *cid = op.reply.tablet().cid();
    return 0;
  }
  TabletLookupResponse known;
  // An earlier attempt may have added the tablet although the operation ended with an error. The
  // order of the conditions matters: the lookup is made only when unsure, and its reply is read
  // only if it succeeded. A tablet that has the start key but another end key isn't the requested
  // one, so the error stands.
  if (!op.isUnsure || GetTabletsRPC(client, request->table(), request->startkey(), 1, &known) ||
      known.desc(0).startkey() != request->startkey() ||
      known.desc(0).endkey() != request->endkey()) {
    return err;
  }
  *cid = known.desc(0).fid().cid();
  return 0;
}

}  // namespace

int CreateTableRPC(VexClient& client, const NewTable& table, Fid* fid, ExtendedError* eerror) {
  TableCreateRequest request = RequestFor(table);
  request.set_name(table.name);
  // A reference into the request: the owner, mode and times set below must be in place before the
  // operation is made from it.
  SetattrMsg& sattr = *request.mutable_sattr();
  sattr.set_mode(table.mode);
  SetAudit(table.auditValue, &sattr);
  int err =
      client.AddCredentials(request.mutable_creds(), {.username = table.user, .owner = &sattr});
  if (err) return err;
  // If the answer is lost, the table can be recognised by these times.
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  // In milliseconds: 5 s and husec 1234 give 5000 + 123 = 5123. Widened before multiplying,
  // because the seconds of a present-day time times 1000 don't fit into 32 bits.
  const uint64_t stamp = uint64_t{sec} * 1000 + husec / 10;
  SetFileTimeMsg(stamp, sattr.mutable_mtime());
  SetFileTimeMsg(stamp, sattr.mutable_atime());
  TableChangeOp<TableCreateRequest, TableCreateResponse> op(
      Change(TableCreateProc, table.parent, "TableCreateProc"), request);
  err = op.Wait(client);
  // EEXIST can be the answer to a repetition of a request that had already succeeded. If the
  // operation isn't unsure, the name was taken by another entry, and the error is real.
  if (err == EEXIST && op.isUnsure && FindMade(client, table, stamp, fid)) return 0;
  if (err) {
    return TakeExtendedError({"CreateTable", " for table ", table.name.c_str()}, table.parent, err,
                             op.reply, eerror);
  }
  // Without a child there is no fid to return, so an otherwise successful reply is an error too.
  if (!op.reply.has_child()) return EPROTO;
  *fid = op.reply.child();
  return 0;
}

int CreatePreSplitTableRPC(VexClient& client, const NewTable& table,
                           const std::vector<StringRef>& splitKeys, Fid* fid) {
  SetattrMsg sattr;
  CredentialsMsg creds;  // only needed to find the owner
  sattr.set_mode(table.mode);
  int err = client.AddCredentials(&creds, {.username = table.user, .owner = &sattr});
  if (err) return err;
  Fid made;
  err = CreatePreSplitOrphanTable(client, table, sattr, splitKeys, &made);
  if (err) return err;
  // Comes last, so that the name never leads to a table that still lacks tablets. If it fails,
  // `fid` isn't set.
  err = DirConnectTable(client, table.parent, table.name, made);
  if (err) return err;
  *fid = made;
  return 0;
}

int CreatePreSplitOrphanTable(VexClient& client, const NewTable& table, const SetattrMsg& sattr,
                              const std::vector<StringRef>& splitKeys, Fid* fid) {
  const Fid& parent = table.parent;
  // Checks all keys before the first request, so a bad list leaves nothing behind on the servers.
  // The first key is compared with an empty one, which refuses an empty first key. Equal
  // neighbours fail as well: "b", "d", "d" stops at index 2.
  for (size_t i = 0; i < splitKeys.size(); ++i) {
    const StringRef before = i == 0 ? StringRef() : splitKeys[i - 1];
    if (before.lt(splitKeys[i])) continue;
    TRACE(Client, ERROR,
          "CreatePreSplitTable tableName %s, pfid %u.%u.%u splitKeys not sorted, key at idx %ld <= "
          "key at idx %ld",
          table.name.c_str(), parent.cid, parent.cinum, parent.uniq, static_cast<long>(i),
          static_cast<long>(i) - 1);
    return EINVAL;
  }
  const auto failed = [&](const char* step, int err) {
    TRACE(Client, ERROR, "%s failed tableName %s, pfid %u.%u.%u, error = %d", step,
          table.name.c_str(), parent.cid, parent.cinum, parent.uniq, err);
    return err;
  };

  TableCreateRequest request = RequestFor(table);
  TableCreateResponse reply;
  request.set_skipdirconnect(true);
  *request.mutable_sattr() = sattr;
  SetAudit(table.auditValue, request.mutable_sattr());
  if (!splitKeys.empty()) {
    // The first tablet is created together with the table and ends at the first split key. With
    // the keys "g" and "p", it covers what is before "g"; the loop below adds "g" to "p", and then
    // "p" without an end.
    request.set_endkeyforinitialtablet(splitKeys[0].data(), splitKeys[0].size());
  }
  int err =
      CallTableServer(client, Change(TableCreateProc, parent, "TableCreateProc"), &request, &reply);
  // Turned into an error here, because the steps below need the child's fid.
  if (err == 0 && !reply.has_child()) err = EPROTO;
  if (err) return failed("CreateTable", err);

  TabletCraftRequest tablet;
  *tablet.mutable_table() = reply.child();
  if (table.attr) *tablet.mutable_tattr() = *table.attr;
  // Passed along from tablet to tablet: CraftTablet sends it as the previous container and
  // replaces it with the new tablet's.
  uint32_t cid = reply.tablet().cid();
  for (size_t i = 0; i < splitKeys.size(); ++i) {
    tablet.set_startkey(splitKeys[i].data(), splitKeys[i].size());
    if (i + 1 < splitKeys.size()) {
      tablet.set_endkey(splitKeys[i + 1].data(), splitKeys[i + 1].size());
    } else {
      // The message is reused for each tablet, so it still has the end key of the round before.
      // The last tablet must have none.
      tablet.clear_endkey();
    }
    err = CraftTablet(client, parent, &tablet, &cid);
    if (err) return failed("CreateTablet", err);
  }
  *fid = reply.child();
  return 0;
}

int DirConnectTable(VexClient& client, const Fid& parent, const std::string& name,
                    const Fid& table) {
  DirConnectRequest request;
  parent.CopyTo(request.mutable_parent());
  table.CopyTo(request.mutable_child());
  request.set_name(name);
  const CallRoute route = {
      .procId = DirConnectProc, .fid = parent, .isUpdate = true, .name = "DirConnectProc"};
  TableChangeOp<DirConnectRequest, DirConnectResponse> op(route, request);
  int err = op.Wait(client);
  // The fid is known here, so comparing it is enough and no time stamp is needed. If the name
  // already leads to this table, the connection was made, whatever error the operation reported.
  if (op.isUnsure) {
    WalkResult found;
    if (FindNow(client, parent, name, &found) == 0 && found.fid == table) err = 0;
  }
  if (err) {
    TRACE(Client, ERROR, "DirConnect failed for table %s, pfid %u.%u.%u, error = %d", name.c_str(),
          parent.cid, parent.cinum, parent.uniq, err);
  }
  return err;
}

}  // namespace vexa::fs
