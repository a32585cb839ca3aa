#include "fs/client/fileclient/cc/objectstore/admin/bucket_tables.h"

#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/admin.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/msicommon.pb.h"
#include "fs/proto/zuves3server.pb.h"

namespace vexa::fs {

static int AddFamily(VexClient& client, const std::string& path, const Fid& table,
                     const std::string& family) {
  ColumnFamilyAttr attr;
  attr.mutable_schfamily()->set_compression(FCT_OFF);
  const int err = std::abs(CreateColumnFamily(client, table, family, attr, nullptr));
  if (err == 0 || err == EEXIST) return 0;
  TRACE(Client, ERROR, "failure while creating colummn family, path:%s, err:%d", path.c_str(), err);
  return err;
}

int createDBTable(VexClient& client, const std::string& path, const TableAttr& attr,
                  const std::string& family, Fid* fid) {
  // Errors of tables may be negative, which would look like the result of a volume command.
  int err = std::abs(apiCommonCreateTable(
      client, path, {.mode = 0644, .attr = &attr, .aces = &TableAces::default_instance()}, {}, fid,
      nullptr));
  if (err == EEXIST) {
    WalkResult found;
    err = LookupFid(client, path, {.skipCache = true}, &found);
    *fid = found.fid;
  }
  if (err) {
    TRACE(Client, ERROR, "table create failed, path:%s, err:%d", path.c_str(), err);
    return err;
  }
  return AddFamily(client, path, *fid, family);
}

int createBucketTables(VexClient& client, const std::string& bucketDir, BucketTables* tables) {
  const auto& names = VexaClusterDefaults::default_instance();
  const auto& families = MSIDefaults::default_instance();
  const struct {
    const std::string& name;
    const std::string& family;
    bool isOlt, isMeta;
    Fid* fid;
  } all[] = {
      {names.s3oltname(), families.defaultoltcfname(), true, true, &tables->olt},
      {names.s3odtname(), families.defaults3cfname(), false, false, &tables->odt},
      {names.s3f2oname(), families.defaults3cfname(), false, true, &tables->f2o},
  };
  for (const auto& table : all) {
    TableAttr attr;
    attr.set_enablesyncput(true);
    if (table.isOlt) attr.set_isolt(true);
    if (table.isMeta) attr.set_ismeta(true);
    const std::string path = bucketDir + '/' + table.name;
    if (const int err = createDBTable(client, path, attr, table.family, table.fid)) return err;
  }
  return 0;
}

int CheckAndCreateVolBucketTable(VexClient& client, const std::string& volMountPath) {
  const std::string path =
      volMountPath + '/' + VexaClusterS3Defaults::default_instance().bucketstable();
  const std::string& family = S3ServerDefaults::default_instance().defaultcfname();
  // Most gateways may use the table, but not create it.
  WalkResult found;
  int err = LookupFid(client, path, {.skipCache = true}, &found);
  if (err == ENOENT) {
    TableAttr attr;
    attr.set_enablesyncput(true);
    return createDBTable(client, path, attr, family, &found.fid);
  }
  if (err) return err;
  // A failed creation may have left the table without its family.
  ColumnFamilyScanResponse families;
  err = std::abs(ListColumnFamily(client, found.fid, false, false, &families));
  return err || !families.cfattrlist().empty() ? err : AddFamily(client, path, found.fid, family);
}

}  // namespace vexa::fs
