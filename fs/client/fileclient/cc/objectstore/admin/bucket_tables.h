// Tables in which the object store keeps its data about accounts, buckets and objects. The
// functions wait, act for the thread's user, and return 0 or an errno.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class TableAttr;
struct WalkResult;

// Finds a directory that was made for tables. `start` is where a relative path begins. ENOTDIR for
// a link, and EPERM when it belongs to neither root, the caller nor `service`: its owner could put
// links to somebody else's tables there.
int FindTableDir(VexClient& client, const std::string& path, const Fid* start, WalkResult* found,
                 uint32_t service = 0);

// Creates a table with one column family. Either may already exist. The last name of the path is
// the table's name in `dir`; the rest is only for traces, as it may lead elsewhere by now.
int createDBTable(VexClient& client, const Fid& dir, const std::string& path, const TableAttr& attr,
                  const std::string& family, Fid* fid);

struct BucketTables {
  Fid olt;  // lists the objects
  Fid odt;  // lists deleted objects
  Fid f2o;  // finds objects by their files
};
// `path`: of the directory, for traces.
int createBucketTables(VexClient& client, const Fid& dir, const std::string& path,
                       BucketTables* tables);

// Creates the table that lists a volume's buckets, if it is missing.
int CheckAndCreateVolBucketTable(VexClient& client, const std::string& volMountPath);

}  // namespace vexa::fs
