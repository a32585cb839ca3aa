// Calls of the C table API for tables of the object store. They have no public form: the gateway
// reaches them through its tables of calls (objectstore/gateway.h).
#pragma once

#include "fs/client/fileclient/cc/libhbase/hbase.h"
#include "fs/common/fid.h"

namespace vexa::fs {
class ObjectStoreTableAttrs;
class S3BucketVnInfo;
}  // namespace vexa::fs

namespace vexa::db {

extern "C" {

// ---- Rows of objects. Reserved columns tell the server what is to become of the object: see
// MSIPutInfo. A deletion takes values for these columns only.

decltype(hb_put_create) vdb_put_create_msi, vdb_delete_create_msi;
// The server makes an id for the object's new version; the callback's result has it. Others than
// puts of objects stay as they are.
int32_t vdb_put_set_generate_versionid(hb_put_t put, bool generate);
// The row is changed only if it is newer than the snapshot.
int32_t vdb_put_set_minsnapid(hb_put_t put, uint64_t minsnapid);

// ---- What the object store keeps with a table. These wait for servers, as the handle's user.

int32_t vdb_client_get_objectstore_attrs(hb_client_t client, const fs::Fid* table,
                                         fs::ObjectStoreTableAttrs* attrs, bool forceRefresh);
// Only if `expected` are still the bucket's versions.
int32_t vdb_client_update_s3bucket_vn(hb_client_t client, const fs::Fid* table,
                                      const fs::S3BucketVnInfo* versions,
                                      const fs::S3BucketVnInfo* expected);
// Only when the table is to be deleted can be changed.
int32_t vdb_client_update_objectstore_attrs(hb_client_t client, const fs::Fid* table,
                                            const fs::ObjectStoreTableAttrs* attrs);
// The table tells where objects are.
int32_t vdb_admin_table_set_as_olt(hb_admin_t admin, const char* name_space,
                                   const char* table_name);
}

}  // namespace vexa::db
