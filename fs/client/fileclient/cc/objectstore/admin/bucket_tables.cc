/*
 * Finds and creates the tables of the object store so that a creation that broke off can simply be
 * repeated. createDBTable is the common step: it creates a table, or finds the one that has the
 * name, and then adds its column family. createBucketTables runs it for the three tables of a
 * bucket, and CheckAndCreateVolBucketTable for a volume's list of buckets. Lookups go past the
 * cache, and where a table or its directory is looked up, a link as the last name isn't followed.
 */
#include "fs/client/fileclient/cc/objectstore/admin/bucket_tables.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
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
  const int err = CreateColumnFamily(client, table, family, attr, nullptr);
  // An existing family is as good as a new one, which lets a repeated creation pass through here.
  if (err == 0 || err == EEXIST) return 0;
  TRACE(Client, ERROR, "failure while creating colummn family, path:%s, err:%d", path.c_str(), err);
  return err;
}

// EINVAL when something else has the name, also a link to a table.
static int FindTable(VexClient& client, const Fid& dir, const std::string& name, Fid* fid) {
  // With resolveLast off, a link is returned as itself. It then fails the isTable() test below,
  // whatever it points to.
  const LookupOptions options = {
      .startFid = &dir, .resolveLast = false, .needAttrs = true, .skipCache = true};
  WalkResult found;
  if (const int err = LookupFid(client, name, options, &found)) return err;
  *fid = found.fid;
  return found.attr.isTable() ? 0 : EINVAL;
}

int FindTableDir(VexClient& client, const std::string& path, const Fid* start, WalkResult* found,
                 uint32_t service) {
  const LookupOptions options = {
      .startFid = start, .resolveLast = false, .needAttrs = true, .skipCache = true};
  // The caller's uid is needed for the owner check, so if it can't be found, the lookup isn't even
  // tried.
  uint32_t caller = 0;
  int err = client.GetCallerUid(&caller);
  if (!err) err = LookupFid(client, path, options, found);
  const VexClntFileAttr& dir = found->attr;
  if (!err && (!dir.isDirectory() || dir.volAttr)) err = ENOTDIR;
  // For caller 1000 and service 500, a directory of uid 0, 500 or 1000 passes, and one of uid 1001
  // gives EPERM. With the default service of 0, only root and the caller remain.
  if (!err && dir.uid != 0 && dir.uid != caller && dir.uid != service) err = EPERM;
  if (err) {
    TRACE(Client, ERROR, "no directory for tables, path:%s, owner:%u, err:%d", path.c_str(),
          dir.uid, err);
  }
  return err;
}

int createDBTable(VexClient& client, const Fid& dir, const std::string& path, const TableAttr& attr,
                  const std::string& family, Fid* fid) {
  // "/a/b/user" gives "user". Without a slash, rfind() returns npos, npos + 1 wraps to 0, and the
  // whole path is the name.
  const NewTable table = {.name = path.substr(path.rfind('/') + 1),
                          .parent = dir,
                          .mode = 0644,
                          .attr = &attr,
                          .aces = &TableAces::default_instance()};
  int err = CreateTableRPC(client, table, fid, nullptr);
  // Losing a race or repeating a creation both end here. The fid of the existing table is used,
  // unless FindTable sees that the name belongs to something else.
  if (err == EEXIST) err = FindTable(client, dir, table.name, fid);
  if (err) {
    TRACE(Client, ERROR, "table create failed, path:%s, err:%d", path.c_str(), err);
    return err;
  }
  // Also done for a table that was found, since an earlier call may have stopped between the table
  // and its family.
  return AddFamily(client, path, *fid, family);
}

int createBucketTables(VexClient& client, const Fid& dir, const std::string& path,
                       BucketTables* tables) {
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
  // Stops at the first failure, with the fids of the later tables not set. A repeated call gets
  // the finished tables by lookup.
  for (const auto& table : all) {
    TableAttr attr;
    attr.set_enablesyncput(true);
    if (table.isOlt) attr.set_isolt(true);
    if (table.isMeta) attr.set_ismeta(true);
    const int err =
        createDBTable(client, dir, path + '/' + table.name, attr, table.family, table.fid);
    if (err) return err;
  }
  return 0;
}

int CheckAndCreateVolBucketTable(VexClient& client, const std::string& volMountPath) {
  const std::string& name = VexaClusterS3Defaults::default_instance().bucketstable();
  const std::string path = volMountPath + '/' + name;
  const std::string& family = S3ServerDefaults::default_instance().defaultcfname();
  WalkResult root;  // may belong to any administrator
  if (const int err = LookupFid(client, volMountPath, {.skipCache = true}, &root)) return err;
  // Most gateways may use the table, but not create it.
  Fid table;
  int err = FindTable(client, root.fid, name, &table);
  // Only a table that is really absent is created. Other errors, such as EINVAL for something else
  // of that name, go to the caller.
  if (err == ENOENT) {
    TableAttr attr;
    attr.set_enablesyncput(true);
    return createDBTable(client, root.fid, path, attr, family, &table);
  }
  if (err) return err;
  // A failed creation may have left the table without its family.
  ColumnFamilyScanResponse families;
  err = ListColumnFamily(client, table, false, false, &families);
  // The condition covers both `err` and the list: a failed scan returns its error, and a table
  // with at least one family returns 0. Only an empty list leads to AddFamily.
  return err || !families.cfattrlist().empty() ? err : AddFamily(client, path, table, family);
}

}  // namespace vexa::fs
