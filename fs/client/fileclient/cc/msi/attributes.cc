// Attributes of tables for the object store.

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/config/table_mapping.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/client/fileclient/cc/msi/vdb_msi.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/admin.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Opens the table as the client's user, and calls `use` with it.
template <typename F>
int WithTable(hb_client_t handle, const Fid& fid, bool forceRefresh, F use) {
  // The handle is used unchecked, so the public functions test it for null before they come here.
  const VexaDBConnectionHandle& connection = *static_cast<VexaDBClientHandle*>(handle)->vdbConn;
  // Has to live until `use` has returned, so that both the open and the work on the table run as
  // this user.
  const AsUserOf user(connection);
  // Whatever the reason for the failure, the caller sees EACCES.
  if (user.err()) return EACCES;
  int err = 0;
  const InodeRef table = OpenTableWithFid(*connection.vexClient, fid, nullptr, forceRefresh, &err);
  if (!table) {
    TRACE(LibHbaseApi, ERROR, "OpenTable failed with error %s(%d), fid %u.%u.%u", STRERROR(err),
          err, fid.cid, fid.cinum, fid.uniq);
    return err;
  }
  // The reference keeps the table open only during this call, so `use` must not store the Table.
  // Its result becomes the result of the function.
  return use(Table::Of(*table));
}

// Makes the change visible to this client at once.
int Changed(Table& table, int err) {
  // Skipped after a failure, when there is no new state to fetch. The error passes through
  // unchanged, and a refresh never alters the result.
  if (!err) table.schema().UpdateSchema();
  return err;
}

template <typename F>
int ChangeAttrs(hb_client_t client, const Fid& fid, const char* what, F change) {
  // `change` gets the cluster client of the opened table and returns 0 or an errno. It runs before
  // Changed is entered, so the schema is updated after the change. A failed open is traced in
  // WithTable and never reaches the trace below, which reports `what` as the thing that couldn't
  // be updated.
  return WithTable(client, fid, false, [&](Table& table) {
    const int err = Changed(table, change(table.client()));
    if (err) {
      TRACE(LibHbaseApi, ERROR, "Failed to update %s, error %s(%d), fid %u.%u.%u", what,
            STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
    }
    return err;
  });
}

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

int32_t vexa::db::vdb_client_get_objectstore_attrs(hb_client_t client, const Fid* table,
                                                   ObjectStoreTableAttrs* attrs,
                                                   bool forceRefresh) {
  // The pointers are tested before anything else, since *table is dereferenced already in the call
  // of WithTable.
  if (const int err = FirstFault({{!client, "client handle is NULL"},
                                  {!table, "tableFid is NULL"},
                                  {!attrs, "attrs ptr is NULL"}})) {
    return err;
  }
  return WithTable(client, *table, forceRefresh, [&](Table& open) {
    SchemaRef schema;
    // attrs is written only after the schema was obtained, so on an error the caller's struct
    // keeps its old content.
    if (const int err = GetSchema(&open, &schema)) return err;
    schema->FillObjectStoreTableAttrs(attrs);
    return 0;
  });
}

int32_t vexa::db::vdb_client_update_s3bucket_vn(hb_client_t client, const Fid* table,
                                                const S3BucketVnInfo* versions,
                                                const S3BucketVnInfo* expected) {
  if (const int err = FirstFault({{!client, "client handle is NULL"},
                                  {!table, "tableFid is NULL"},
                                  {!versions || !expected, "vnInfo is NULL"}})) {
    return err;
  }
  // Capturing by reference works because the lambda runs before this function returns. The update
  // addresses the table by its fid, while the table opened by ChangeAttrs supplies the client and
  // gets the schema refresh.
  return ChangeAttrs(client, *table, "s3BucketVn", [&](VexClient& cluster) {
    return apiCommonUpdateS3BucketVn(cluster, *table, *versions, expected);
  });
}

int32_t vexa::db::vdb_client_update_objectstore_attrs(hb_client_t client, const Fid* table,
                                                      const ObjectStoreTableAttrs* attrs) {
  if (const int err = FirstFault({{!client, "client handle is NULL"},
                                  {!table, "tableFid is NULL"},
                                  {!attrs, "attrs is NULL"}})) {
    return err;
  }
  // Takes the same path as the bucket versions above, but without an expected state: the caller
  // passes only the new attributes.
  return ChangeAttrs(client, *table, "objectStoreAttrs", [&](VexClient& cluster) {
    return apiCommonUpdateObjectStoreAttrs(cluster, *table, *attrs);
  });
}

// Works by name instead of fid, so it can't use WithTable and repeats its steps: act as the user,
// open, change, refresh. The unnamed second argument is ignored.
int32_t vexa::db::vdb_admin_table_set_as_olt(hb_admin_t admin, const char*,
                                             const char* table_name) {
  if (const int err =
          FirstFault({{!admin, "admin handle is NULL"}, {!table_name, "tableName is NULL"}})) {
    return err;
  }
  const std::optional<std::string> path = getTablePath(table_name);
  // Reported before the connection is touched, so a name without a path has no side effects.
  if (!path) {
    TRACE(LibHbaseApi, ERROR, "Table %s could not be interpretted as Vexa Table", table_name);
    return EINVAL;
  }
  VexaDBConnectionHandle& connection = *static_cast<VexaDBAdminHandle*>(admin)->vdbConn;
  const AsUserOf user(connection);
  if (user.err()) return EACCES;
  // Comes before the open and the change, so the connection's entry for this path is expired even
  // if one of those fails.
  connection.tables.expireTable(*path);
  int err = 0;
  const InodeRef table = OpenTable(*connection.vexClient, *path, nullptr, &err);
  if (!table) {
    TRACE(LibHbaseApi, ERROR, "Could not open table %s. err = %s(%d)", path->c_str(), STRERROR(err),
          err);
    return err;
  }
  // The change goes to the fid of the table just opened, not to the path again, so the table
  // changed and the one whose schema is refreshed are the same.
  err = Changed(Table::Of(*table),
                apiCommonModifyTableAttrOLT(*connection.vexClient, table->primaryFid(), nullptr));
  if (err) {
    TRACE(LibHbaseApi, ERROR, "Failed to set OLT on table %s, err: %s(%d)", path->c_str(),
          STRERROR(err), err);
  }
  return err;
}
