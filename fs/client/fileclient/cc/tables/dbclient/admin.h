// Administration of tables as the faces offer it, on top of create.h and attributes.h. The
// functions wait and act for the thread's user; they return 0 or an error.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/create.h"

namespace vexa::fs {

class ObjectStoreTableAttrs;
class S3BucketVnInfo;

// Creates a table at a path, in a directory that exists. Name and parent of `table` are found here.
// With split keys there is no extended error. EINVAL for a path that names no directory and entry.
int apiCommonCreateTable(VexClient& client, std::string_view path, NewTable table,
                         const std::vector<StringRef>& splitKeys, Fid* fid, ExtendedError* eerror);

// Makes it a table of the object store.
int apiCommonModifyTableAttrOLT(VexClient& client, const Fid& table, ExtendedError* eerror);
// Sets the time at which the table was prepared for deletion, if there is one.
int apiCommonUpdateObjectStoreAttrs(VexClient& client, const Fid& table,
                                    const ObjectStoreTableAttrs& attrs);
// Sets versions of the bucket, if the present ones are `verifyVnInfo`; null: whatever they are.
int apiCommonUpdateS3BucketVn(VexClient& client, const Fid& table, const S3BucketVnInfo& vnInfo,
                              const S3BucketVnInfo* verifyVnInfo);

}  // namespace vexa::fs
