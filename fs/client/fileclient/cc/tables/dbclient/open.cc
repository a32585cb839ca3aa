#include "fs/client/fileclient/cc/tables/dbclient/open.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// Looks up the path, and calls `use` with the result. Always asks the servers, because callers
// change what is found, and a remembered file may have been moved. If it disappears before `use` is
// done, the path is looked up once more. Returns the result of `use`, or the error of the look-up.
template <typename F>
int LookupAnd(VexClient& client, std::string_view path, WalkResult* found, F use) {
  for (bool isSecondTry = false;; isSecondTry = true) {
    *found = {};
    if (const int err = LookupFid(client, path, {.skipCache = true}, found)) return err;
    const int err = use();
    if (isSecondTry || (err != ESTALE && err != ENOENT)) return err;
    client.itab().Invalidate(found->fid);
  }
}

}  // namespace

InodeRef OpenTable(VexClient& client, std::string_view path, std::string* trailPath, int* err,
                   NamePlace* place) {
  WalkResult found;
  InodeRef table;
  *err = LookupAnd(client, path, &found, [&] {
    int error = 0;
    table = OpenTableWithFid(client, found.fid, &found.attr, false, &error);
    return error;
  });
  if (table) {
    table->SetName(std::string(path));
    if (place) *place = std::move(found.place);
    return table;
  }
  if (trailPath) *trailPath = std::move(found.trailPath);
  if (found.err == 0) {  // a missing name isn't worth a trace
    const Fid& fid = found.fid;
    TRACE(Client, ERROR,
          "OpenTable failed for path %.*s, OpenTableWithFid error %s(%d) for fid %u.%u.%u",
          static_cast<int>(path.size()), path.data(), STRERROR(*err), *err, fid.cid, fid.cinum,
          fid.uniq);
  }
  return {};
}

InodeRef OpenTableWithFid(VexClient& client, const Fid& fid, const VexClntFileAttr* attr,
                          bool forceRefresh, int* err) {
  VexClntFileAttr fetched;
  if (!attr || !attr->valid) {
    *err = GetAttr(client, fid, &fetched);
    if (*err == ESTALE || *err == ENOENT) return {};
    attr = &fetched;
  }
  if (!attr->isTable()) {
    *err = EINVAL;
    return {};
  }
  // The inode is updated by every reply, so its attributes are at least as new.
  InodeRef inode = client.itab().CreateOrKeep(fid, *attr);
  if (!inode) {
    *err = ENFILE;
    return {};
  }
  *err = Table::Of(*inode).schema().UseCachedOrGetSchema(forceRefresh);
  if (*err) {
    TRACE(Client, ERROR, "Failed to update schema information for table fid = %u.%u.%u, error = %d",
          fid.cid, fid.cinum, fid.uniq, *err);
    return {};
  }
  return inode;
}

int GetParentFid(VexClient& client, std::string_view path, Fid* parent, VexClntFileAttr* attr) {
  std::string_view directory, name;
  if (!SplitPath(path, &directory, &name) || directory.empty()) return EINVAL;
  WalkResult found;
  const int err = LookupAnd(client, directory, &found, [&] {
    return found.attr.valid ? 0 : GetAttr(client, found.fid, &found.attr);
  });
  if (err) {
    TRACE(Client, ERROR, "GetParentFid failed for path %.*s, %s error %s(%d) for fid %u.%u.%u",
          static_cast<int>(path.size()), path.data(), found.err ? "LookupFid" : "Gettatr failed",
          STRERROR(err), err, found.fid.cid, found.fid.cinum, found.fid.uniq);
    return err;
  }
  *parent = found.fid;
  *attr = std::move(found.attr);
  return 0;
}

int RefreshTableAttrs(Inode* table) {
  VexClient& client = *table->client();
  VexClntFileAttr attr;
  if (const int err = GetAttr(client, table->primaryFid(), &attr, true)) return err;
  if (table->NeedsWireEncryption()) return 0;
  // Otherwise, the table's security policies may ask for encryption.
  GetTableSchemaResponse reply;
  const int err = GetTableAttr(client, table->primaryFid(), false, false, &reply);
  if (err == 0) Table::Of(*table).schema().setTableAttr(reply.attr());
  return err;
}

}  // namespace vexa::fs
