#include "fs/client/fileclient/cc/tables/dbclient/create.h"

#include <cerrno>

#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/refusal.h"
#include "fs/client/fileclient/cc/tables/dbclient/tablecall.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

TableCreateRequest RequestFor(const NewTable& table) {
  TableCreateRequest request;
  table.parent.CopyTo(request.mutable_parent());
  if (table.attr) *request.mutable_tattr() = *table.attr;
  if (table.aces) *request.mutable_tableaces() = *table.aces;
  return request;
}

void SetAudit(int auditValue, SetattrMsg* sattr) {
  if (auditValue != -1) sattr->set_audit(auditValue == 1);
}

// Gives a table its name.
class DirConnectOp : public FileServerOp {
 public:
  DirConnectOp(const Fid& parent, const std::string& name, const Fid& table)
      : parent_(parent), name_(name), table_(table) {}

  // Of EEXIST: an earlier try may have succeeded whose answer was lost.
  bool isUnsure = false;

 protected:
  int Prepare(VexClient& client) override {
    route = {.procId = DirConnectProc,
             .fid = parent_,
             .isUpdate = true,
             .negateLookupErr = true,
             .name = "DirConnectProc"};
    auto& request = Messages<DirConnectRequest, DirConnectResponse>();
    parent_.CopyTo(request.mutable_parent());
    table_.CopyTo(request.mutable_child());
    request.set_name(name_);
    return client.AddCredentials(request.mutable_creds());
  }
  int Finish(VexClient&, int err) override {
    isUnsure = err == EEXIST && mayBeDone();
    return err;
  }

 private:
  const Fid parent_;
  const std::string& name_;
  const Fid table_;
};

}  // namespace

int CreateTableRPC(VexClient& client, const NewTable& table, Fid* fid, ExtendedError* eerror) {
  TableCreateRequest request = RequestFor(table);
  TableCreateResponse reply;
  request.set_name(table.name);
  SetattrMsg& sattr = *request.mutable_sattr();
  sattr.set_mode(table.mode);
  SetAudit(table.auditValue, &sattr);
  int err =
      client.AddCredentials(request.mutable_creds(), {.username = table.user, .owner = &sattr});
  if (err) return err;
  err = CallFileServer(client, Change(TableCreateProc, table.parent, "TableCreateProc"), request,
                       &reply);
  if (err) {
    return TakeExtendedError({"CreateTable", " for table ", table.name.c_str()}, table.parent, err,
                             reply, eerror);
  }
  if (!reply.has_child()) return EPROTO;
  *fid = reply.child();
  return 0;
}

int CreatePreSplitTableRPC(VexClient& client, const NewTable& table,
                           const std::vector<StringRef>& splitKeys, Fid* fid) {
  SetattrMsg sattr;
  CredentialsMsg creds;  // only the owner is wanted
  sattr.set_mode(table.mode);
  int err = client.AddCredentials(&creds, {.username = table.user, .owner = &sattr});
  if (err) return err;
  Fid made;
  err = CreatePreSplitOrphanTable(client, table, sattr, splitKeys, &made);
  if (err) return err;
  err = DirConnectTable(client, table.parent, table.name, made);
  if (err) return err;
  *fid = made;
  return 0;
}

int CreatePreSplitOrphanTable(VexClient& client, const NewTable& table, const SetattrMsg& sattr,
                              const std::vector<StringRef>& splitKeys, Fid* fid) {
  const Fid& parent = table.parent;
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
    request.set_endkeyforinitialtablet(splitKeys[0].data(), splitKeys[0].size());
  }
  int err =
      CallTableServer(client, Change(TableCreateProc, parent, "TableCreateProc"), &request, &reply);
  if (err == 0 && !reply.has_child()) err = EPROTO;
  if (err) return failed("CreateTable", err);

  TabletCraftRequest tablet;
  *tablet.mutable_table() = reply.child();
  if (table.attr) *tablet.mutable_tattr() = *table.attr;
  tablet.set_prevcid(reply.tablet().cid());
  for (size_t i = 0; i < splitKeys.size(); ++i) {
    TabletCraftResponse crafted;
    tablet.set_startkey(splitKeys[i].data(), splitKeys[i].size());
    if (i + 1 < splitKeys.size()) {
      tablet.set_endkey(splitKeys[i + 1].data(), splitKeys[i + 1].size());
    } else {
      tablet.clear_endkey();
    }
    err = CallTableServer(client, Change(TabletCraftProc, parent, "TabletCraftProc"), &tablet,
                          &crafted);
    if (err) return failed("CreateTablet", err);
    tablet.set_prevcid(crafted.tablet().cid());
  }
  *fid = reply.child();
  return 0;
}

int DirConnectTable(VexClient& client, const Fid& parent, const std::string& name,
                    const Fid& table) {
  DirConnectOp op(parent, name, table);
  int err = op.Wait(client);
  if (op.isUnsure) {
    WalkResult found;
    const LookupOptions options = {.startFid = &parent, .resolveLast = false, .skipCache = true};
    if (LookupFid(client, name, options, &found) == 0 && found.fid == table) err = 0;
  }
  if (err) {
    TRACE(Client, ERROR, "DirConnect failed for table %s, pfid %u.%u.%u, error = %d", name.c_str(),
          parent.cid, parent.cinum, parent.uniq, err);
  }
  return err;
}

}  // namespace vexa::fs
