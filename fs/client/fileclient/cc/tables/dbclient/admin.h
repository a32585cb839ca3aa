// Administration of tables as the APIs offer it, based on create.h and attributes.h. The functions
// wait and act for the thread's user; they return 0 or an error.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/create.h"

namespace vexa::fs {

class ObjectStoreTableAttrs;
class S3BucketVnInfo;

// Creates a table at a path, in an existing directory. Sets the name and parent of `table` itself.
// With split keys there is no extended error. EINVAL unless the path names a directory and an entry
// in it.
int apiCommonCreateTable(VexClient& client, std::string_view path, NewTable table,
                         const std::vector<StringRef>& splitKeys, Fid* fid, ExtendedError* eerror);

// Marks the table as one of the object store.
int apiCommonModifyTableAttrOLT(VexClient& client, const Fid& table, ExtendedError* eerror);
// Sets the time at which the table was prepared for deletion, if `attrs` have one.
int apiCommonUpdateObjectStoreAttrs(VexClient& client, const Fid& table,
                                    const ObjectStoreTableAttrs& attrs);
// Sets the bucket's versions, but only if the present ones are `verifyVnInfo`, unless that is null.
int apiCommonUpdateS3BucketVn(VexClient& client, const Fid& table, const S3BucketVnInfo& vnInfo,
                              const S3BucketVnInfo* verifyVnInfo);

}  // namespace vexa::fs
