// Tables in which the object store keeps its data about accounts, buckets and objects. The
// functions wait, act for the thread's user, and return 0 or an errno.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class TableAttr;

// Creates a table with one column family. Either may already exist.
int createDBTable(VexClient& client, const std::string& path, const TableAttr& attr,
                  const std::string& family, Fid* fid);

struct BucketTables {
  Fid olt;  // lists the objects
  Fid odt;  // lists deleted objects
  Fid f2o;  // finds objects by their files
};
int createBucketTables(VexClient& client, const std::string& bucketDir, BucketTables* tables);

// Creates the table that lists a volume's buckets, if it is missing.
int CheckAndCreateVolBucketTable(VexClient& client, const std::string& volMountPath);

}  // namespace vexa::fs
