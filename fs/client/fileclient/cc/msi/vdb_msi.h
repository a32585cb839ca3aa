// Calls of the C table API for tables of the object store. They have no public form; the gateway
// gets them in its tables of functions (objectstore/gateway.h). The code is in mutations.cc and
// attributes.cc.
#pragma once

#include "fs/client/fileclient/cc/libhbase/hbase.h"
#include "fs/common/fid.h"

namespace vexa::fs {
class ObjectStoreTableAttrs;
class S3BucketVnInfo;
}  // namespace vexa::fs

namespace vexa::db {

extern "C" {

// ---- Rows of objects. Reserved columns tell the server what to do with the object: see
// MSIPutInfo. A deletion takes values only for these columns.

decltype(hb_put_create) vdb_put_create_msi, vdb_delete_create_msi;
// Lets the server make an id for the object's new version, which the callback's result contains.
// Has no effect on mutations that aren't puts of objects.
int32_t vdb_put_set_generate_versionid(hb_put_t put, bool generate);
// Changes the row only if it is newer than the snapshot.
int32_t vdb_put_set_minsnapid(hb_put_t put, uint64_t minsnapid);

// ---- Attributes of tables for the object store. These wait for servers, as the handle's user.

int32_t vdb_client_get_objectstore_attrs(hb_client_t client, const fs::Fid* table,
                                         fs::ObjectStoreTableAttrs* attrs, bool forceRefresh);
// Updates them only if `expected` are still the bucket's versions.
int32_t vdb_client_update_s3bucket_vn(hb_client_t client, const fs::Fid* table,
                                      const fs::S3BucketVnInfo* versions,
                                      const fs::S3BucketVnInfo* expected);
// Can only change the time when the table is to be deleted.
int32_t vdb_client_update_objectstore_attrs(hb_client_t client, const fs::Fid* table,
                                            const fs::ObjectStoreTableAttrs* attrs);
// Marks the table as one that tells where objects are.
int32_t vdb_admin_table_set_as_olt(hb_admin_t admin, const char* name_space,
                                   const char* table_name);
}

}  // namespace vexa::db
