// Tables in which the object store keeps what it knows of accounts, buckets and objects. The
// functions wait and act for the thread's user; they return 0 or an errno.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class TableAttr;

// With one column family. What is there already of both will do.
int createDBTable(VexClient& client, const std::string& path, const TableAttr& attr,
                  const std::string& family, Fid* fid);

struct BucketTables {
  Fid olt;  // lists the objects
  Fid odt;  // deleted ones
  Fid f2o;  // leads from files to objects
};
int createBucketTables(VexClient& client, const std::string& bucketDir, BucketTables* tables);

// The list of buckets in a volume that has some.
int CheckAndCreateVolBucketTable(VexClient& client, const std::string& volMountPath);

}  // namespace vexa::fs
